/*
 * Works out what textures and reflected maps add to a surface, and keeps the result for later
 * polygons. A request is compared with the previous one, then looked up in the map, and only a new
 * key leads to a build. Null is stored like any other result, so a plain surface is not examined
 * again. Keys hold addresses, so surfaces and places must stay where they are as long as the cache
 * is used.
 */
#include "render/finish.h"

#include "render/pass.h"

namespace qv {
namespace {

/// What has been rendered for an instance is seen on it alone.
bool has_automatic_map(const Surface &surface) {
  return (surface.cubical_map && surface.cubical_map->automatic) ||
         (surface.reflect_map && surface.reflect_map->automatic);
}

// The pointers lead into the instance's own data. Without a place or an instance both stay null.
ReflectionMaps::Automatic automatic_maps(const PrimitivePlace *place) {
  if (!place || !place->instance) return {};
  const auto &faces = place->instance->auto_cube_map.faces;
  const auto &picture = place->instance->auto_reflect_map.picture;
  return {faces ? &*faces : nullptr, picture ? &*picture : nullptr};
}

}  // namespace

const Finish *Finishes::of(const Surface &surface, const PrimitivePlace &place,
                           uint16_t texture_kinds) {
  Key key = {&surface, &place, texture_kinds};
  if (key == last_key_) return last_;
  // Stored before the place is taken out below, or the next request with the same arguments would
  // not match.
  last_key_ = key;
  // Images look the same everywhere.
  if (!surface.has_pattern_layer() && !has_automatic_map(surface)) key.place = nullptr;
  auto [found, is_new] = finishes_.try_emplace(key);
  if (is_new) found->second = make(key);
  return last_ = found->second.get();
}

std::unique_ptr<Finish> Finishes::make(const Key &key) const {
  const Surface &surface = *key.surface;
  const View &view = pass_.view;
  // For shadow maps only the holes matter that images make.
  const bool casts_only = pass_.options.render_level == tok::SHADOWMAP;
  auto finish = std::make_unique<Finish>();
  if (key.texture_kinds) {
    PrimitiveView primitive;
    if (key.place) primitive = {view, key.place->object_to_world, key.place->world_to_object};
    const auto &up = view.world_to_eye.m[1];
    finish->textures.emplace(
        surface,
        PatternSpaces{.world_to_eye = view.world_to_eye,
                      .eye_to_world = view.eye_to_world,
                      .eye_up = {up[0], up[1], up[2]},
                      .eye_to_primitive = &primitive.from_eye},
        TextureLayers::Use{.images = (key.texture_kinds & kImageTextures) != 0,
                           .patterns = (key.texture_kinds & kPatternTextures) != 0,
                           .opacity = pass_.options.transparency || casts_only,
                           .opacity_only = casts_only});
    // For a shadow map, layers without images count as none.
    if (finish->textures->empty() || (casts_only && !finish->textures->has_images())) {
      finish->textures.reset();
    }
  }
  if (casts_only) return finish->textures ? std::move(finish) : nullptr;
  finish->reflections.emplace(surface, view.eye_to_world, view.perspective,
                              automatic_maps(key.place));
  // Emptied so that the test below sees only reflections that have something to show.
  if (finish->reflections->empty()) finish->reflections.reset();
  return finish->textures || finish->reflections ? std::move(finish) : nullptr;
}

}  // namespace qv
