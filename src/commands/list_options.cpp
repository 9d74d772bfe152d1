// The listing of the scene's options.
#include "commands/listing.h"
#include "core/colour.h"
#include "core/output.h"
#include "geometry/listing.h"
#include "materials/textures.h"
#include "render/render.h"
#include "scene/scene.h"

namespace qv {
namespace {

// Prints the scene's option values as one indented report, which list_options() builds by calling
// a helper for each group of settings. Small printers join a label to a flag, a token's word or a
// colour. Many items begin with a newline and leave their own line open, so the line breaks depend
// on the order of the calls. A section that ends with a newline is followed by a label that may
// start with a tab alone.
void print_flag(const char *label, bool flag) {
  print_text("%s%s", label, on_off(flag));
}

void print_word(const char *label, Code code) {
  // Passing the label through "%s" keeps a percent sign in it from being read as a format. The
  // word needs a call of its own because print_token_word() prints it directly.
  print_text("%s", label);
  print_token_word(code);
}

void print_colour_of(const char *label, const QvRgba &colour) {
  print_text("%s", label);
  print_colour4(colour, false);
}

// Accepts whatever can be tested and dereferenced like a pointer, and gives an empty string for
// null. The result points into the entity's own name, so use it before that entity is changed or
// deleted.
const char *name_of(const auto &entity) {
  return entity ? entity->name.c_str() : "";
}

void print_auto_maps(const SceneOptions &o) {
  print_text("\n\tAutomatic reflection map global parameters:\n");
  print_flag("\t\tCompute reflection maps enable is ", o.compute_autoreflectmaps);
  print_text("\n\t\tMaximum number of times to render each auto-reflect instance = %d\n",
             o.autoreflectmap_render_count);
  print_flag("\t\tConfirm automatic reflection maps is ", o.confirm_autoreflectmaps);
  print_text("\n");
  // Both calls end with a complete line, so list_options() goes on with a label that has no
  // leading newline.
  list_auto_map_options(qk_autocubenvmap);
  list_auto_map_options(qk_autoreflectmap);
}

void print_background(const SceneOptions::Background &background) {
  print_flag("\n\tBackground colouring is ", background.colouring);
  // The scheme's details are printed even when colouring is off. A scheme without a case here adds
  // nothing after the colouring line.
  switch (background.scheme) {
    case tok::COLOUR:
      print_colour_of("\n\t\tBackground colour is the constant colour ", background.colour);
      break;
    case tok::GRADIENT:
      print_text("\n\t\tBackground colour is a linear gradient:");
      print_colour_of("\n\t\t\tTop color = ", background.top);
      print_colour_of("\n\t\t\tTop horizon color = ", background.top_horizon);
      print_colour_of("\n\t\t\tBottom horizon color = ", background.bottom_horizon);
      print_colour_of("\n\t\t\tBottom color = ", background.bottom);
      // The two horizon flags are shown beside the colours, not used to filter them, so a horizon
      // colour is listed even when its flag is off.
      print_flag("\n\t\t\tTop horizon colour enable is ", background.top_horizon_enabled);
      print_flag("\n\t\t\tBottom horizon colour enable is ", background.bottom_horizon_enabled);
      print_text("\n\t\t\tHorizon position is %g\n", background.horizon);
      break;
    case tok::PATTERN:
      print_word("\n\t\tBackground colour is the pattern: ", background.pattern);
      print_colour_of("\n\t\t\tColor 1 = ", background.pattern_colour1);
      print_colour_of("\n\t\t\tColor 2 = ", background.pattern_colour2);
      print_text("\n\t\t\tX repeat factor = %g", background.x_repeat);
      print_text("\n\t\t\tY repeat factor = %g", background.y_repeat);
      break;
    case tok::SURFACE:
      print_text("\n\t\tBackground colour taken from surface \"%s\" options",
                 name_of(background.surface));
      break;
    case tok::COLOURMAP:
      print_text("\n\t\tBackground colour taken from colourmap \"%s\" options",
                 name_of(background.colour_map));
      // name_of() copes with a missing map, but the interpolation is read through the pointer, so
      // it needs its own test.
      if (background.colour_map) {
        print_word("\n\t\tInterpolation type is ", background.colour_map->interpolation);
      }
      break;
  }
}

void print_device(const SceneOptions &o) {
  // Fetched once for the cases that write to a file; the debug, user-defined and default cases
  // leave it unused.
  const char *file = o.device_file_name.c_str();
  print_text("\n\tDevice:\n");
  switch (o.display_mode) {
    case tok::DEBUG:
      print_text("\t\tDebug mode");
      break;
    case tok::DXFLINES:
      print_text("\t\tDXF 2D Lines file: %s", file);
      break;
    case tok::IRISIMG:
      print_text("\t\tIris 'IMG' file format output to file: %s", file);
      break;
    case tok::POLYFILE:
      print_text("\t\tPolygon output file: %s.\n\t\tFormat: ", file);
      print_text("Quivex Polygon/Normal/Colour object data.");
      break;
    case tok::POSTSCRIPT:
      print_text("\t\tPostscript file: %s", file);
      break;
    case tok::RASTER:
      print_text("\t\tRaster output to file: %s", file);
      break;
    case tok::USERDEFINED:
      print_text("\t\tUser defined video driver(s):\n");
      // Drivers belong to the scene and not to its options, hence g_scene here instead of the
      // parameter. The loop prints them all, without marking which one is in use.
      for (const OutputDriver &driver : g_scene->output_drivers) {
        const char *description = driver.record.description;
        print_text("\t\t\tHandle name = \"%s\"\n", driver.name.c_str());
        // The description may be null, and null must not reach "%s".
        print_text("\t\t\tDriver description = \"%s\"\n", description ? description : "");
      }
      break;
    default:
      print_text("\t\tInternal Error, unknown device!");
  }
}

void print_fog(const SceneOptions::Fog &fog) {
  // The early return hides the fog values while fog is off. The Enabled line further down is
  // therefore reached only with the flag set.
  if (!fog.enabled) {
    print_text("\n\tFog option disabled.");
    return;
  }
  print_text("\n\tFog options:");
  print_word("\n\t\tType = ", fog.type);
  print_flag("\n\t\tEnabled = ", fog.enabled);
  print_colour_of("\n\t\tFog colour = ", fog.colour);
  print_text("\n\t\tNear distance = %g\n\t\tNear blend = %g", fog.near_distance, fog.near_blend);
  print_text("\n\t\tFar distance = %g\n\t\tFar blend = %g", fog.far_distance, fog.far_blend);
  print_flag("\n\t\tBackground fogged flag is ", fog.fog_background);
  print_flag("\n\t\tUse background colour flag is ", fog.use_background_colour);
}

void print_mist(const SceneOptions::Mist &mist) {
  // Works as for fog: one line when disabled, and the full set of values only when enabled.
  if (!mist.enabled) {
    print_text("\n\tMist option disabled.");
    return;
  }
  print_text("\n\tMist options:");
  print_flag("\n\t\tEnabled = ", mist.enabled);
  print_colour_of("\n\t\tMist colour = ", mist.colour);
  print_text("\n\t\tLength-to-density (distance) = %g", mist.distance);
  print_text("\n\t\tZero altitude = %g", mist.base_altitude);
  print_text("\n\t\tVertical scale = %g", mist.thickness);
  print_flag("\n\t\tBackground misted flag is ", mist.mist_background);
  // The axis is stored as a token code, so it is printed as a word and not as a number.
  print_word("\n\t\tUp axis is:  ", mist.up_axis);
  print_flag("\n\t\tUse background colour flag is ", mist.use_background_colour);
}

void print_lines(const SceneOptions &o) {
  print_flag("\n\tLine clipping is ", o.line_clipping);
  print_text("\n\tLine style (wireframe only): ");
  // The dash length matters only for dashed lines. With pixels_per_dash = 4 the line ends in
  // "Dashed. 4 pixels per dash."
  if (o.dashed_lines) {
    print_text("Dashed. %d pixels per dash.", o.pixels_per_dash);
  } else {
    print_text("Solid");
  }
}

void print_render_level(const SceneOptions &o) {
  print_text("\n\tRendering level is ");
  // Each level prints only the settings listed under it, so the deferred mode shows for the two
  // scanline levels and the polygon limit for IRISPIPE. A level without a case leaves just the
  // heading.
  switch (o.render_level) {
    case tok::WIREFRAME:
      print_text("Wireframe");
      break;
    case tok::HIDDENRAS:
      print_text("Scanline hidden line removal, output rasterized");
      print_flag("\n\t\tDeferred rendering mode = ", o.deferred);
      break;
    case tok::ZSCANLINE:
      print_text("Z-Scanline hidden surface removal");
      print_flag("\n\t\tDeferred rendering mode = ", o.deferred);
      break;
    case tok::IRISPIPE:
      print_text("IRIS graphics pipeline. Maximum polygons = %d", o.irispipe_max_polygons);
      break;
    case tok::CUSTOM:
      print_text("User-defined renderer.");
      break;
    case tok::PAINTERS:
    case tok::ZBUFFER:
      // The painter's level is tested first, so zbuffer_cheap picks the text only for ZBUFFER:
      // true gives the 16-bit wording, false the floating-point one. Both levels then share the
      // outline and depth map lines.
      print_text("%s", o.render_level == tok::PAINTERS ? "Painter's algorithm (using zbuffer code)"
                       : o.zbuffer_cheap               ? "16-bit Z-buffer:"
                                                       : "Floating-point Z-buffer:");
      print_flag("\n\t\tPolygon outline mode is ", o.zbuffer_outline);
      print_colour_of("\n\t\tDefault outline colour is ", o.outline_colour);
      // The file name is shown only when a depth map is enabled, even if one is stored.
      if (o.depth_map_enabled) {
        print_text("\n\t\tDepth map file generated. Filename = %s", o.depth_map_file.c_str());
      }
      break;
  }
}

void print_resolution(const SceneOptions &o) {
  print_text("\n\tResolution of output device (if no camera override):");
  // For PostScript the stored X and Y values are not shown; the text names a file in their place.
  if (o.display_mode == tok::POSTSCRIPT) {
    print_text(" Defined in 'qzps.pro'.");
  } else {
    print_text(" X = %d, Y = %d", o.resolution_x, o.resolution_y);
  }
}

// Returns string literals, so the caller may keep the pointer without owning it. A code outside
// the four cases still gives printable text, never null.
const char *shading_text(Code shading) {
  switch (shading) {
    case tok::OFF:
      return "none, original colours displayed";
    case tok::FLAT_SHADING:
      return "flat, one shade calculated per polygon";
    case tok::GOURAUD_SHADING:
      return "gouraud, vertex colours interpolated across polygon";
    case tok::SMOOTH_SHADING:
      return "smooth, each pixel shaded individually";
    default:
      return "<<Unknown Option>>";
  }
}

void print_shadows(const SceneOptions &o) {
  const ShadowMapSettings &map = o.shadowmap;
  // The shadowmap values below are listed whether or not shadows are on.
  print_flag("\n\tShadows are ", o.shadows);
  print_text("\n\tShadowmap global parameters:\n\t\tXY Resolution = %d\n", map.resolution);
  print_word("\t\tCulling override: ", map.culling_override);
  print_text("\n\t\tAmbient Attenuation = %g\n", map.ambient_attenuation);
  print_text("\t\tNumber of Samples = %d\n", map.samples);
  print_text("\t\tRes Factor = %g\n", map.res_factor);
  print_text("\t\tBias0 = %g, Bias1 = %g\n", map.bias0, map.bias1);
  print_text("\t\tMinimum Samples = %d\n", map.min_samples);
  // Ends its line, which is why the bounding box label that follows in list_options() starts with
  // a tab and no newline.
  print_text("\t\tMinimum Size = %g\n", map.min_size);
}

// Serves normals and tangents alike. When disabled, only the flag is printed; when enabled with
// scale 0.5, the same line goes on with ". Scale = 0.5, colour = " and the colour.
void print_shown_vectors(const char *label, bool enabled, float scale, const QvRgba &colour) {
  print_flag(label, enabled);
  if (!enabled) return;
  print_text(". Scale = %g, colour = ", scale);
  print_colour4(colour, false);
}

void print_solarize(const SceneOptions &o) {
  print_word("\n\tSolarize is ", o.solarize);
  // The mode has been printed by now, so it appears even without a map. The return also guards the
  // two reads through solarize_map below.
  if (!o.solarize_map) {
    print_text(". No colour map selected.");
    return;
  }
  print_text(". Colour map name = %s.\n", o.solarize_map->name.c_str());
  print_word("\t\tInterpolation type is ", o.solarize_map->interpolation);
}

void print_subdivisions(const SceneOptions::Subdivisions &s) {
  // One flag governs both NURB patches and plain patches, so its text is fetched once and printed
  // on both lines.
  const char *triangles = on_off(s.triangles);
  print_text("\n\tSubdivisions:");
  print_text("\n\t\tCone: %d\n\t\tCylinder: %d\n\t\tDisc: %d", s.cone, s.cylinder, s.disc);
  print_text("\n\t\tGenCyl:  Path = %d,\n\t\t         Contour = %d", s.gencyl_path,
             s.gencyl_contour);
  print_text("\n\t\tNURB Patch: u = %d, v = %d. Triangulation is %s", s.nurb_u, s.nurb_v,
             triangles);
  print_text("\n\t\tPatch: u = %d v = %d. Triangulation is %s", s.patch_u, s.patch_v, triangles);
  print_text("\n\t\tRevolve: Rotation = %d,\n\t\t         Spline = %d", s.revolve_rotation,
             s.revolve_spline);
  print_text("\n\t\tSphere: u = %d, v = %d", s.sphere_u, s.sphere_v);
  print_text("\n\t\tSuperquadric: u = %d, v = %d", s.superquadric_u, s.superquadric_v);
  print_text("\n\t\tSweptCyl: %d", s.swept_cylinder);
}

void print_texturing(const SceneOptions &o) {
  print_text("\n\tTexturing sub-options:");
  print_flag("\n\t\tTexturing enable is ", o.texturing);
  print_flag("\n\t\tPreload textures toggle is ", o.preload_textures);
  print_flag("\n\t\tCompress MIPmap toggle is ", o.compress_mipmaps);
  print_flag("\n\t\tSavemipmap toggle is ", o.save_mipmaps);
  print_flag("\n\t\tUse postage stamp image toggle is ", o.use_postage_stamps);
  print_word("\n\t\tTexture filter override = ", o.filter_override);
  // The pyramid and clamp settings are listed only when the filter override is EWA; for other
  // filters the section ends here.
  if (o.filter_override != tok::EWA) return;
  if (o.ewa_pyramid) print_text("\n\t\t\tOn a texture pyramid.");
  // The clamp is a number that doubles as its own switch: 0 prints nothing, while 8 prints "With
  // clamping set to 8."
  if (o.ewa_clamp) print_text("\n\t\t\tWith clamping set to %d.", o.ewa_clamp);
}

void print_record_sizes() {
  // The cast matches "%d", which expects an int, while size_t is wider on 64-bit platforms.
  const auto print_size = [](const char *record, size_t bytes) {
    print_text("\n\t(Size of a %s: %d bytes)", record, static_cast<int>(bytes));
  };
  print_size("Comm_Type node", sizeof(Entity));
  // This size and the segment's come from functions, not from sizeof on a type named here. All of
  // them are sizes of the record alone, without memory it points to, such as long names or list
  // contents.
  print_size("Data_Type node", polygon_datum_size());
  print_size("Surface_Type struct", sizeof(Surface));
  print_size("Camera_Type struct", sizeof(Camera));
  print_size("Segment struct", segment_size());
}

}  // namespace

void list_options() {
  // The scene pointer is dereferenced without a test, so a scene must exist before this is called.
  const Scene &scene = *g_scene;
  const SceneOptions &o = scene.opt;
  print_text("\nCurrent option defaults:\n");
  print_flag("\n\tAnti-alias option is ", o.antialias);
  print_text("\n\t\tX & Y resolution oversample factors = %d, %d.", o.oversample_x, o.oversample_y);
  print_auto_maps(o);
  print_flag("\tAxes display is ", o.axes);
  // Continues the line of the flag above, and only when the axes are shown.
  if (o.axes) print_text(". Scale factor is %g", o.axes_scale);
  print_background(o.background);
  print_flag("\n\tBounding box clipping is ", o.boundingbox_clipping);
  print_flag("\n\tBump mapping enable (for true U,V tangent bumping) is ", o.bump_mapping);
  print_flag("\n\tClipping (view volume clipping) is ", o.clipping);
  print_flag("\n\tClose device is ", o.close_device);
  print_flag("\n\tConfirm overwrites is ", o.confirm_overwrites);
  print_flag("\n\tConfirm shadowmap generation is ", o.confirm_shadowmaps);
  print_word("\n\tCulling: ", o.culling);
  print_device(o);
  print_flag("\n\tErase display is ", o.erase_display);
  print_filter_options();
  print_flag("\n\tFast preview rendering mode = ", o.preview_mode);
  print_word("\n\tField rendering is ", o.field);
  print_fog(o.fog);
  print_lines(o);
  print_mist(o.mist);
  // Quiet mode is kept on the scene itself, unlike the options around it.
  print_flag("\n\tQuiet mode is ", scene.quiet);
  print_text("\n\tRay tracing parameters:");
  print_text("\n\t\tMax reflect ray depth = %d", o.max_reflect_depth);
  print_text("\n\t\tMax refract ray depth = %d", o.max_refract_depth);
  print_render_level(o);
  print_resolution(o);
  print_text("\n\tShading type: %s", shading_text(o.shading));
  print_shadows(o);
  print_flag("\tShow bounding boxes is ", o.show_bounding_boxes);
  print_shown_vectors("\n\tShow normals is ", o.show_normals, o.normal_scale, o.normal_colour);
  print_shown_vectors("\n\tShow tangents is ", o.show_tangents, o.tangent_scale, o.tangent_colour);
  print_flag("\n\tShow polygons is ", o.show_polygons);
  print_flag("\n\tSingle stepping of the pipeline is ", o.single_step);
  print_solarize(o);
  print_subdivisions(o.subdivisions);
  print_texturing(o);
  print_flag("\n\tTransparency enable is ", o.transparency);
  print_record_sizes();
  // Closes the last size line, since print_size() puts its newline in front of the text and not
  // after it.
  print_text("\n");
}

}  // namespace qv
