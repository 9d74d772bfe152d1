// The options of a scene in scene files.
#include <utility>

#include "commands/scene_file.h"
#include "core/choices.h"
#include "core/report.h"
#include "materials/textures.h"
#include "render/background_scheme.h"
#include "scene/bdf_fields.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {

namespace {

constexpr char kCaller[] = "QV_Read_BDF_Options()";

// --- sub-blocks ----------------------------------------------------------------------------------

void write_colour_map(BdfWriter &file, const ColourMap &map) {
  file.string(10, map.name);
  file.shorts(14, map.interpolation != tok::LINEAR);
}

void gradient_fields(auto &f, auto &background) {
  f.colour(2390, background.top);
  f.colour(2391, background.top_horizon);
  f.colour(2392, background.bottom_horizon);
  f.colour(2393, background.bottom);
  f.flag(2394, background.top_horizon_enabled);
  f.flag(2395, background.bottom_horizon_enabled);
  f.real(2396, background.horizon);
}

void pattern_fields(auto &f, auto &background) {
  f.code(2325, background.pattern, kBackgroundPatterns, tok::TYPE1);
  f.colour(2321, background.pattern_colour1);
  f.colour(2322, background.pattern_colour2);
  f.real(2323, background.x_repeat);
  f.real(2324, background.y_repeat);
}

// Beside the common fields only what the scheme in force needs is written, so settings of the
// other schemes don't reach the file. Plain COLOUR gets by with the colour itself.
void background_fields(BdfFieldWriter &f, const SceneOptions::Background &background) {
  f.flag(13, background.colouring);
  f.colour(2163, background.colour);
  f.code(2164, background.scheme, kBackgroundSchemes, tok::COLOUR);
  switch (background.scheme) {
    case tok::SURFACE:
      if (background.surface) f.file().string(7, background.surface->name);
      break;
    case tok::COLOURMAP:
      if (background.colour_map) write_colour_map(f.file(), *background.colour_map);
      break;
    case tok::PATTERN:
      pattern_fields(f, background);
      break;
    case tok::GRADIENT:
      gradient_fields(f, background);
      break;
  }
}

// Runs once for each opcode of the block, so `scheme` stays 0 except in the call for 2164. With a
// gradient, that call switches to GRADIENT and later calls take the colours; with a surface, it
// switches nothing, and the call for 7 does so once the name is known.
void background_fields(BdfFieldReader &f, SceneOptions::Background &background) {
  f.flag(13, background.colouring);
  f.colour(2163, background.colour);
  Code scheme = 0;
  f.code(2164, scheme, kBackgroundSchemes, 0);
  // The name that follows switches to the other two.
  if (scheme && scheme != tok::SURFACE && scheme != tok::COLOURMAP) update_background_type(scheme);
  if (f.at(7)) {
    // The file's name for the surface goes through translate_name, which gives the one to use in
    // this scene.
    update_background_type(tok::SURFACE, translate_name(tok::SURFACE, f.file().read_string()));
  }
  if (f.at(10)) update_background_type(tok::COLOURMAP, f.file().read_string());
  // The value has no use here, but it must be consumed, or the reader would take its bytes for the
  // next opcode.
  if (f.at(14)) f.file().read_short();
  pattern_fields(f, background);
  gradient_fields(f, background);
}

void mist_fields(auto &f, auto &mist) {
  f.flag(13, mist.enabled);
  f.colour(2165, mist.colour);
  f.flag(2166, mist.use_background_colour);
  f.flag(2167, mist.mist_background);
  f.code(2168, mist.up_axis, kAxes, tok::Y_AXIS);
  f.real(2169, mist.thickness);
  // Stored beside the thickness and not worked out from it, as with the distance below; code that
  // sets one in the scene has to keep the other in step.
  f.real(2170, mist.inverse_thickness);
  f.real(2171, mist.base_altitude);
  f.real(2172, mist.inverse_distance);
  f.real(2173, mist.distance);
}

void fog_fields(auto &f, auto &fog) {
  f.flag(13, fog.enabled);
  f.colour(2174, fog.colour);
  f.flag(2175, fog.use_background_colour);
  f.flag(2176, fog.fog_background);
  f.code(2177, fog.type, kFogTypes, tok::LINEAR);
  f.real(2178, fog.near_distance);
  f.real(2179, fog.far_distance);
  f.real(2180, fog.near_blend);
  f.real(2181, fog.far_blend);
}

void shadowmap_fields(BdfFieldWriter &f, const ShadowMapSettings &params) {
  write_bdf_shadow_map_settings(f.file(), params);
}

void shadowmap_fields(BdfFieldReader &f, ShadowMapSettings &params) {
  f.other([&](BdfReader &file, uint16_t opcode) {
    return read_bdf_shadow_map_setting(file, opcode, params);
  });
}

void solarize_fields(BdfFieldWriter &f, const SceneOptions &o) {
  f.number(13, o.solarize);
  if (o.solarize_map) write_colour_map(f.file(), *o.solarize_map);
}

void solarize_fields(BdfFieldReader &f, SceneOptions &o) {
  if (f.at(13)) {
    // Checked by hand, so that a value other than ON or OFF is reported and leaves the old setting
    // in force.
    const Code solarize = f.file().read_short();
    if (solarize == tok::ON || solarize == tok::OFF) {
      o.solarize = solarize;
    } else {
      f.file().report_bad_value();
    }
  }
  if (f.at(10)) {
    const std::string name = f.file().read_string();
    // An empty name asks for the map "none". The exchange sets the field to null before the call,
    // so the old map is handed over as an argument and the scene doesn't point to it during the
    // lookup.
    o.solarize_map =
        find_or_load_colormap(name.empty() ? "none" : name, std::exchange(o.solarize_map, nullptr));
  }
  if (f.at(14)) f.file().read_short();
}

// --- the whole block -----------------------------------------------------------------------------

void subdivision_fields(auto &f, auto &s) {
  f.number(2144, s.cone, 1);
  f.number(2145, s.cylinder, 1);
  f.number(2146, s.disc, 1);
  f.number(2147, s.nurb_u, 1);
  f.number(2148, s.nurb_v, 1);
  f.number(2149, s.patch_u, 1);
  f.number(2150, s.patch_v, 1);
  f.number(2151, s.sphere_u, 1);
  f.number(2152, s.sphere_v, 1);
  f.number(2153, s.swept_cylinder, 1);
  f.flag(2154, s.triangles);
  f.number(2155, s.revolve_rotation, 1);
  f.number(2156, s.revolve_spline, 1);
  f.number(2157, s.gencyl_path, 1);
  f.number(2158, s.gencyl_contour, 1);
  f.number(2159, s.superquadric_u, 1);
  f.number(2160, s.superquadric_v, 1);
}

// One list serves both directions. With a BdfFieldWriter it runs once and passes over the fields
// in this order. With a BdfFieldReader it runs once per opcode, and the line with the matching
// number takes the value: for 2125 that is o.clipping. An opcode must therefore stay unique within
// its block. Sub-blocks have numbers of their own, which is why 13 can be the switch of the axes,
// the mist and the fog alike.
void option_fields(auto &f, auto &scene) {
  auto &o = scene.opt;
  f.flag(2123, o.boundingbox_clipping);
  f.flag(2124, o.bump_mapping);
  f.flag(2125, o.clipping);
  f.flag(2126, o.close_device);
  f.flag(2331, o.confirm_overwrites);
  f.flag(2127, o.dashed_lines);
  f.number(2128, o.pixels_per_dash, 0);
  f.flag(2129, o.erase_display);
  f.culling(2130, o.culling);
  f.flag(2338, o.fast_wireframe);
  f.code(2131, o.field, kFields, tok::OFF);
  f.flag(2132, o.line_clipping);
  f.flag(2367, o.preview_mode);
  f.flag(2368, o.deferred);
  // Lives in the scene and not in opt, so read_bdf_options has to save and restore it separately.
  f.flag(2133, scene.quiet);
  f.code_or(2134, o.render_level, kRenderLevels, tok::ZSCANLINE);
  f.flag(2135, o.save_mipmaps);
  f.flag(2319, o.compress_mipmaps);
  f.flag(2320, o.preload_textures);
  f.code(2191, o.filter_override, kFilterOverrides, tok::DISABLED);
  f.flag(2192, o.ewa_pyramid);
  f.number(2193, o.ewa_clamp, 0);
  f.code(2136, o.shading, kShadings, tok::OFF);
  f.flag(2137, o.show_bounding_boxes);
  f.flag(2138, o.show_polygons);
  f.flag(2139, o.single_step);
  f.flag(2140, o.texturing);
  f.flag(2141, o.transparency);
  f.number(2142, o.resolution_x);
  f.number(2143, o.resolution_y);
  subdivision_fields(f, o.subdivisions);

  f.block(kCaller, 1032,
          [&](auto &b) { antialias_fields(b, o.antialias, o.oversample_x, o.oversample_y); });
  f.block(kCaller, 1040, [&](auto &b) {
    b.flag(13, o.axes);
    b.real(2182, o.axes_scale, 0);
  });
  f.block(kCaller, 1094, [&](auto &b) {
    b.flag(2371, o.compute_autoreflectmaps);
    b.flag(2370, o.confirm_autoreflectmaps);
    b.number(2398, o.autoreflectmap_render_count, 1);
    // Shared with block 1098: the same opcodes fill either map, and the enclosing block tells
    // which.
    automap_fields(b, o.auto_reflect_map);
  });
  f.block(kCaller, 1098, [&](auto &b) { automap_fields(b, o.auto_cube_map); });
  f.block(kCaller, 1034, [&](auto &b) { background_fields(b, o.background); });
  f.block(kCaller, 1036, [&](auto &b) { mist_fields(b, o.mist); });
  f.block(kCaller, 1038, [&](auto &b) { fog_fields(b, o.fog); });
  f.block(kCaller, 1042, [&](auto &b) {
    b.flag(13, o.shadows);
    b.flag(2355, o.confirm_shadowmaps);
  });
  f.block(kCaller, 1088, [&](auto &b) { shadowmap_fields(b, o.shadowmap); });
  f.block(kCaller, 1044, [&](auto &b) {
    b.flag(13, o.show_normals);
    b.real(2183, o.normal_scale, FLT_TRUE_MIN);
    b.colour(2184, o.normal_colour);
  });
  f.block(kCaller, 1046, [&](auto &b) {
    b.flag(13, o.show_tangents);
    b.real(2185, o.tangent_scale, FLT_TRUE_MIN);
    b.colour(2186, o.tangent_colour);
  });
  f.block(kCaller, 1048, [&](auto &b) { solarize_fields(b, o); });
}

}  // namespace

void write_bdf_options(BdfWriter &file) {
  const BdfWriter::Block block(file, 1030);
  BdfFieldWriter fields(file);
  option_fields(fields, std::as_const(*g_scene));
}

bool read_bdf_options(BdfReader &file) {
  Scene &scene = *g_scene;
  // The fields go straight into the live scene, so this copy is the way back if the block fails.
  const SceneOptions before = scene.opt;
  const bool quiet_before = scene.quiet;
  const bool read = file.read_block(kCaller, 1030, [&](uint16_t opcode) {
    // The three longs are read past and the answer is true, as for a known field; option_fields
    // has no line for 2187, so found() would be false.
    if (opcode == 2187) {  // of old files, without a use
      for (int i = 0; i < 3; ++i) file.read_long();
      return true;
    }
    BdfFieldReader field(file, opcode);
    option_fields(field, scene);
    return field.found();
  });
  if (read) {
    SceneOptions &o = scene.opt;
    // x and y arrive as separate fields and can be judged only together: on the way from 640 by
    // 480 to 800 by 600 the scene passes through 800 by 480. A bad pair is reported and both old
    // values return, but the block still counts as read.
    if (!is_resolution(o.resolution_x, o.resolution_y)) {
      report(Severity::error, "ERR_BDF_VALUE", kCaller, 2143, file.path());
      o.resolution_x = before.resolution_x;
      o.resolution_y = before.resolution_y;
    }
  } else {
    // A failure part way puts back all of opt and quiet, including the fields that were read well
    // before it.
    scene.opt = before;
    scene.quiet = quiet_before;
  }
  return read;
}

}  // namespace qv
