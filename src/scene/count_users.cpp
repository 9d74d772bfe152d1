// Who uses the surfaces, textures and colour maps of a scene, counted anew: a host that jumps out
// of a callback leaves references on the stack that are never given back. A new place for such
// references belongs here too; each test compares the counts at its end.
#include "scene/scene.h"

namespace qv {
namespace {

void count(const SceneOptions &options) {
  options.background.surface.count_again();
  options.background.colour_map.count_again();
  options.solarize_map.count_again();
}

void count(const SurfaceSettings &surface) {
  surface.colour_map.count_again();
  if (surface.spherical_map) surface.spherical_map->texture.count_again();
  for (const TextureLayer &layer : surface.layers) layer.texture.count_again();
}

}  // namespace

void count_users(Scene &scene) {
  for (ColourMap &map : scene.colour_maps) map.users = 0;
  for (Texture &texture : scene.textures) texture.users = 0;
  for (Surface &surface : scene.surfaces) surface.users = 0;

  count(scene.opt);
  for (const Texture &texture : scene.textures) texture.pattern.colour_map.count_again();
  for (const Surface &surface : scene.surfaces) count(surface);
  for (const Instance &instance : scene.instances) instance.surface.count_again();
  for (const Object &object : scene.objects) {
    object.surface.count_again();
    for (const auto &primitive : object.primitives) primitive->count_surfaces();
  }
}

}  // namespace qv
