// The environment and reflection maps of Qv_Surface and Qv_Inquire_Surface.
#include "materials/surface_groups.h"
#include "materials/surface_settings.h"
#include "materials/texture_image.h"
#include "materials/textures.h"
#include "scene/scene.h"

namespace qv {
namespace {

// The codes index CubeMapSettings::faces directly, in the command and in the inquiry, so they must
// stay within that array.
constexpr TokenCode kFaces[] = {{kw_front, 0}, {kw_back, 1}, {kw_left, 2},
                                {kw_right, 3}, {kw_top, 4},  {kw_bottom, 5}};

// --- settings that command and inquiry share -----------------------------------------------------

/// `map` is a cubical or a reflection map, `sampling` that of its images.
void image_map_settings(auto &s, auto &map, auto &sampling) {
  s.flag(kw_enabled, map.enabled);
  s.enabled(kw_automatic, map.automatic);
  s.unit(kw_reflectcoeff, map.reflection);
  // sampling is passed apart from the map because a cubical map has one per face but takes a
  // single filter for all six.
  s.filter(kw_filter, sampling);
}

void spherical_map_settings(auto &s, auto &map) {
  s.flag(kw_enabled, map.enabled);
  s.unit(kw_reflectcoeff, map.reflection);
  s.scale(kw_uscale, map.u_scale);
  s.scale(kw_vscale, map.v_scale);
  s.real(kw_uoffset, map.u_offset);
  s.real(kw_voffset, map.v_offset);
}

// --- images --------------------------------------------------------------------------------------

bool parse_image(Args &args, ImageMapping &mapping) {
  static constexpr TokenCode kTypes[] = {
      {kw_tiff, tok::TIFFIMG}, {kw_targa, tok::TARGA}, {kw_gif, tok::GIF},   {kw_flic, tok::FLIC},
      {kw_jpeg, tok::JPEG},    {kw_bmp, tok::BMP},     {kw_iff, tok::IFFIMG}};
  Code type;
  const char *file;
  // Both arguments are read before the mapping is touched, so a failure here leaves its image as
  // it was.
  if (!args.parse_code(kTypes, type) || !args.parse_filename(true, file)) return false;
  attach_texture_image(mapping, file, type);
  return true;
}

// Answers twice, type then file name. Without an image the answers are qk_tiff and null, so only
// the null name tells that there is none.
bool answer_image(Args &args, const ImageMapping &mapping) {
  const TextureImage *image = mapping.image.get();
  return args.answer(image ? image_type_token(image->type) : qk_tiff) &&
         args.answer<const char *>(image ? image->file_name.c_str() : nullptr);
}

/// Switches a map off that has nothing to show, after its report.
template <class Map>
void check_image(Args &args, Map &map, bool has_image, ReportLabel<const char *> label) {
  // An automatic map needs no image of its own, so it stays on without one.
  if (!map.enabled || map.automatic || has_image) return;
  map.enabled = false;
  report(Severity::error, label, args.caller());
}

}  // namespace

void rotation_settings(SettingParser &s, std::optional<QdMatrix> &rotation) {
  s.at(kw_rotate, [&] {
    Code axis;
    float angle;
    if (!s.args.parse_axis(axis) || !s.args.parse_float(angle)) return false;
    turn_surroundings(rotation, axis, angle);
    return true;
  });
  s.at(kw_resetmatrix, [&] {
    // A rotation that was set becomes the identity rather than empty; one never set stays empty.
    // inquire_spherical_map() answers both with the identity.
    if (rotation) rotation = kIdentity;
    return true;
  });
}

// --- Qv_Surface ----------------------------------------------------------------------------------

bool set_cubical_map(Args &args, std::optional<CubeMapSettings> &block) {
  if (!block) block.emplace();
  CubeMapSettings &map = *block;
  // These two change when the group is complete.
  const bool was_enabled = map.enabled;
  // Face 0 stands for all six. Working on a copy keeps the filter out of the map when the group
  // fails; when no filter is named, set_sampling() gets the old value back. Of the settings
  // written directly, only enabled is restored after a failure: a reflection or an image already
  // read stays.
  Code sampling = map.faces[0].sampling;
  const bool complete = visit_settings<SettingParser>(args, [&](SettingParser &s) {
    image_map_settings(s, map, sampling);
    s.at(kw_textureimage, [&] {
      if (Args::is_marker(args.peek())) return true;
      Code face;
      return args.parse_code(kFaces, face) && parse_image(args, map.faces[face]);
    });
    s.at(kw_loadfromcubfile, [&] {
      const char *file;
      if (!args.parse_filename(false, file)) return false;
      load_cube_list(map, file);
      return true;
    });
  });
  if (!complete) {
    map.enabled = was_enabled;
    return false;
  }
  // Waits for the end of the group, so that it doesn't matter whether the filter or the images
  // were named first.
  map.set_sampling(sampling);
  check_image(args, map, map.has_image(), "ERR_CUBICALENVMAP_2D");
  return true;
}

bool set_reflect_map(Args &args, std::optional<ReflectMapSettings> &block) {
  if (!block) block.emplace();
  ReflectMapSettings &map = *block;
  const bool was_enabled = map.enabled;
  const bool complete = visit_settings<SettingParser>(args, [&](SettingParser &s) {
    // With a single mapping no copy is made: the filter goes straight into it and stays even if
    // the group fails later.
    image_map_settings(s, map, map.mapping.sampling);
    s.at(kw_textureimage,
         [&] { return Args::is_marker(args.peek()) || parse_image(args, map.mapping); });
  });
  if (!complete) {
    map.enabled = was_enabled;
    return false;
  }
  check_image(args, map, map.mapping.image != nullptr, "ERR_REFLECTMAP_2D");
  return true;
}

bool set_spherical_map(Args &args, std::optional<SphereMapSettings> &block) {
  if (!block) block.emplace();
  SphereMapSettings &map = *block;
  const bool was_enabled = map.enabled;
  const bool complete = visit_settings<SettingParser>(args, [&](SettingParser &s) {
    spherical_map_settings(s, map);
    rotation_settings(s, map.rotation);
    s.at(kw_texturelink, [&] {
      const char *name;
      if (!args.parse_handle_name(name)) return false;
      // An unknown name gives null, which is reported after the group if the map is on.
      map.texture = g_scene->textures.find(name);
      return true;
    });
  });
  if (!complete) {
    map.enabled = was_enabled;
    return false;
  }
  // Only a map that is on is checked. A missing texture switches it off but lets the command go
  // on; a procedural one is also forgotten and ends the command.
  if (!map.enabled) return true;
  if (!map.texture) {
    map.enabled = false;
    report(Severity::error, "ERR_SPHENVMAP_2D", args.caller());
  } else if (map.texture->procedural) {
    map.enabled = false;
    map.texture = nullptr;
    report(Severity::error, "ERR_SPHENVMAP_3D", args.caller());
    return false;
  }
  return true;
}

// --- Qv_Inquire_Surface --------------------------------------------------------------------------

bool inquire_cubical_map(Args &args, const CubeMapSettings &map) {
  return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
    // Face 0 answers for all, as set_cubical_map() also starts from it and sets one filter for the
    // six.
    image_map_settings(s, map, map.faces[0].sampling);
    s.at(kw_textureimage, [&] {
      Code face;
      return args.parse_code(kFaces, face) && answer_image(args, map.faces[face]);
    });
  });
}

bool inquire_reflect_map(Args &args, const ReflectMapSettings &map) {
  return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
    image_map_settings(s, map, map.mapping.sampling);
    s.at(kw_textureimage, [&] { return answer_image(args, map.mapping); });
  });
}

bool inquire_spherical_map(Args &args, const SphereMapSettings &map) {
  return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
    spherical_map_settings(s, map);
    s.at(kw_matrix, [&] { return args.answer(map.rotation.value_or(kIdentity)); });
    s.at(kw_texturelink, [&] {
      return args.answer<const char *>(map.texture ? map.texture->name.c_str() : nullptr);
    });
  });
}

}  // namespace qv
