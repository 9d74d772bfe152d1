#include "render/finish.h"

#include "render/pass.h"

namespace qv {

const Finish *Finishes::of(const Surface &surface, const PrimitivePlace &place,
                           uint16_t texture_kinds) {
  Key key = {&surface, &place, texture_kinds};
  if (key == last_key_) return last_;
  last_key_ = key;
  if (!surface.has_pattern_layer()) key.place = nullptr;  // images look the same everywhere
  auto [found, is_new] = finishes_.try_emplace(key);
  if (is_new) found->second = make(key);
  return last_ = found->second.get();
}

std::unique_ptr<Finish> Finishes::make(const Key &key) const {
  const Surface &surface = *key.surface;
  const View &view = pass_.view;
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
                           .opacity = pass_.options.transparency});
    if (finish->textures->empty()) finish->textures.reset();
  }
  finish->reflections.emplace(surface, view.eye_to_world, ReflectionMaps::Automatic{});
  if (finish->reflections->empty()) finish->reflections.reset();
  return finish->textures || finish->reflections ? std::move(finish) : nullptr;
}

}  // namespace qv
