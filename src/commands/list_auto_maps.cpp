// Listings of the settings of automatic environment and reflection maps.
#include "commands/listing.h"
#include "core/output.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// What the scene's settings and those of an instance print alike, behind that many tabs.
void print_map_image(const AutoMapSettings &map, int tabs) {
  // The string must stay alive for the whole function, since `in` points into its buffer. With
  // tabs = 2 each line starts with two tabs, and the over-sampling line gets one more.
  const std::string indent(tabs, '\t');
  const char *in = indent.c_str();
  print_text("%sAnti-alias override enable toggle is ", in);
  if (map.antialias_override) {
    print_text("%s\n%s\tOver-sampling values = %d,%d\n", on_off(map.antialias), in,
               map.oversample_x, map.oversample_y);
  } else {
    print_text("'Disabled'\n");
  }
  print_text("%sCulling override mode is ", in);
  print_token_word(map.culling_override);
  // The leading newline ends the culling line, which print_token_word() left open.
  print_text("\n%sFrame skip count = %d\n", in, map.frame_count);
  print_text("%sImage resolution = %d\n", in, map.image_resolution);
}

// Prints one line when the override is off and two when it is on, the second giving the flag. The
// flag's value is thus hidden while it has no override.
void print_global_override(const char *what, bool override, bool flag) {
  print_text("\t\t%s enable override toggle is ", what);
  if (override) {
    print_text("'on'\n\t\t%s enable toggle is %s\n", what, on_off(flag));
  } else {
    print_text("'Disabled'\n");
  }
}

// Unlike the global form, one line carries both facts: 'Disabled' means no override, and other
// text is the state of the flag itself. With override true and flag false it prints on_off(false).
void print_local_override(const char *what, bool override, bool flag) {
  print_text("\t\t\t\t%s enable override toggle is %s\n", what,
             override ? on_off(flag) : "'Disabled'");
}

// A template, so that the cube and the reflection settings can share it. It needs only the members
// settings, use_global_values and disabled_instances.
void print_local_settings(const auto &map) {
  const AutoMapSettings &settings = map.settings;
  print_local_override("Shadow", settings.shadows_override, settings.shadows);
  print_local_override("Texture", settings.texture_override, settings.texture);
  print_text("\t\t\t\tUse global values is %s\n", on_off(map.use_global_values));
  if (map.disabled_instances.empty()) {
    print_text("\t\t\t\tThere are no disabled instances currently associated with the instance.\n");
    return;
  }
  print_text("\t\t\t\tDisabled instances:\n");
  for (const Instance *other : map.disabled_instances) {
    print_text("\t\t\t\t\t%s:\n", other->name.c_str());
  }
}

}  // namespace

void list_auto_map_options(QdToken kind) {
  const SceneOptions &opt = g_scene->opt;
  const bool is_cube = kind == qk_autocubenvmap;
  // Kinds other than these two print nothing, so past this line a false is_cube means a reflection
  // map.
  if (!is_cube && kind != qk_autoreflectmap) return;
  const AutoMapSettings &map = is_cube ? opt.auto_cube_map : opt.auto_reflect_map;
  print_text("\tGlobal options for automatic %s maps:\n",
             is_cube ? "cubical environment" : "planar reflectance");
  print_map_image(map, 2);
  print_global_override("Shadow", map.shadows_override, map.shadows);
  print_global_override("Texture", map.texture_override, map.texture);
}

void list_auto_maps(const Instance &instance) {
  const AutoCubeMap &cube = instance.auto_cube_map;
  print_text("\t\t\tAutomatic cubical environment map local options:\n");
  print_map_image(cube.settings, 4);
  // Only the cube map prints an origin offset, which is why it stands here and not in the shared
  // helpers.
  const QdVector &offset = cube.origin_offset;
  print_text("\t\t\t\tOrigin offset = (%g, %g, %g)\n", offset.x, offset.y, offset.z);
  print_local_settings(cube);

  print_text("\t\t\tAutomatic planar reflectance map local options:\n");
  print_map_image(instance.auto_reflect_map.settings, 4);
  print_local_settings(instance.auto_reflect_map);
}

}  // namespace qv
