// What textures and reflected maps make of a surface on a primitive, worked out once in a pass.
#pragma once

#include <map>
#include <memory>
#include <optional>

#include "materials/reflection_maps.h"
#include "materials/texture_layers.h"
#include "render/method.h"

namespace qv {

struct Finish {
  std::optional<TextureLayers> textures;
  std::optional<ReflectionMaps> reflections;

  bool reads_texture_places() const { return textures && textures->has_images(); }
  bool changes_opacity() const { return textures && textures->has_opacities(); }
};

/// Those of a pass.
class Finishes {
 public:
  explicit Finishes(const RenderPass &pass) : pass_(pass) {}

  /// They last as long as the pass. Null for a surface that has neither textures nor maps to show.
  /// `texture_kinds` are those that the polygon can have.
  const Finish *of(const Surface &surface, const PrimitivePlace &place, uint16_t texture_kinds);

 private:
  struct Key {
    const Surface *surface = nullptr;
    const PrimitivePlace *place = nullptr;
    uint16_t texture_kinds = 0;

    auto operator<=>(const Key &) const = default;
  };
  std::unique_ptr<Finish> make(const Key &key) const;

  const RenderPass &pass_;
  std::map<Key, std::unique_ptr<Finish>> finishes_;
  Key last_key_;
  const Finish *last_ = nullptr;
};

}  // namespace qv
