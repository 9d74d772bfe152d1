// The texture layers of a surface. They are applied in their order, each to what the previous ones
// have left.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "scene/texture.h"

namespace qv {

/// How a texture's sample becomes a number: sample * multiplier + bias.
struct LayerScale {
  Code source = tok::RGB;  ///< RGB: the luminance of the sample's colour; ALPHACHAN: its alpha
  float multiplier = 1, bias = 0;

  bool operator==(const LayerScale &) const = default;
};

/// A shading coefficient that the layer may change.
struct LayerNumber : LayerScale {
  bool enabled = false;
  float mix = 0;  ///< the share of the previous value that survives

  bool operator==(const LayerNumber &) const = default;
};

struct LayerOpacity : LayerNumber {
  bool inverted = false;  ///< the texture tells the transparency

  bool operator==(const LayerOpacity &) const = default;
};

/// A colour that the layer may change.
struct LayerColour {
  bool enabled = false;
  Code source = tok::RGB;  ///< RGB or ALPHACHAN, which gives greys
  std::array<float, 3> multiplier = {1, 1, 1}, bias = {};
  float blend = 1;       ///< the share of the texture in the new colour
  Code mask = tok::OFF;  ///< what the share is multiplied by: OFF, RGB for the luminance, ALPHACHAN

  bool operator==(const LayerColour &) const = default;
};

struct TextureLayer {
  std::string name;  ///< unique among the surface's layers
  bool enabled = true;
  TextureRef texture;

  // Of an image texture. Its u at a sample is (u - u_offset) * u_scale.
  float u_scale = 1, v_scale = 1;
  float u_offset = 0, v_offset = 0;

  // Of a procedural texture.
  std::optional<TextureTransform> transform;
  bool in_world = false;  ///< else the pattern stays with the primitive

  LayerColour colour = {.enabled = true}, ambient_colour, specular_colour, luminous_colour;
  LayerNumber diffuse, ambient, specular, luminous, reflect;
  LayerOpacity face_opacity, reflect_opacity;
  bool bump = false;
  LayerScale bump_u = {.multiplier = 0.2f}, bump_v = {.multiplier = 0.2f};

  bool matting = false;  ///< kept for scene files and listings
  QvRgba matte_colour = {};

  /// The layer and its texture are both switched on.
  bool is_active() const { return enabled && texture && texture->enabled; }

  bool operator==(const TextureLayer &) const = default;
};
using SurfaceLayers = std::vector<TextureLayer>;

// What layers can change, in the order of scene files and listings.

template <class Layer>
auto layer_colours(Layer &layer) {
  return std::array{&layer.colour, &layer.ambient_colour, &layer.specular_colour,
                    &layer.luminous_colour};
}
template <class Layer>
auto layer_coefficients(Layer &layer) {
  return std::array{&layer.diffuse, &layer.ambient, &layer.specular, &layer.luminous,
                    &layer.reflect};
}
template <class Layer>
auto layer_scales(Layer &layer) {
  using Scale = std::conditional_t<std::is_const_v<Layer>, const LayerScale, LayerScale>;
  return std::array<Scale *, 9>{&layer.diffuse,  &layer.ambient,      &layer.specular,
                                &layer.luminous, &layer.reflect,      &layer.bump_u,
                                &layer.bump_v,   &layer.face_opacity, &layer.reflect_opacity};
}
template <class Layer>
auto layer_mixes(Layer &layer) {
  return std::array{&layer.diffuse.mix,        &layer.ambient.mix,  &layer.luminous.mix,
                    &layer.reflect.mix,        &layer.specular.mix, &layer.face_opacity.mix,
                    &layer.reflect_opacity.mix};
}
/// The switches, from the lowest of their bits up.
template <class Layer>
auto layer_switches(Layer &layer) {
  return std::array{&layer.colour.enabled,           &layer.bump,
                    &layer.face_opacity.inverted,    &layer.face_opacity.enabled,
                    &layer.reflect_opacity.inverted, &layer.reflect_opacity.enabled,
                    &layer.ambient_colour.enabled,   &layer.specular_colour.enabled,
                    &layer.luminous_colour.enabled,  &layer.diffuse.enabled,
                    &layer.ambient.enabled,          &layer.luminous.enabled,
                    &layer.specular.enabled,         &layer.reflect.enabled};
}

/// The layer of that name, or null. Reports nothing.
TextureLayer *find_layer(SurfaceLayers &layers, std::string_view name);

// These answer false after a report, and have then changed nothing.

/// Appends a layer that shows the named texture.
bool add_texture_layer(SurfaceLayers &layers, TextureLayer layer, std::string_view texture);
bool link_layer_texture(TextureLayer &layer, std::string_view texture);
bool remove_surface_layer(SurfaceLayers &layers, std::string_view name);
bool rename_surface_layer(SurfaceLayers &layers, std::string_view old_name,
                          std::string_view new_name);
/// Moves a layer one place up (-1) or down (1), if there is one. Answers its new place.
TextureLayer &move_surface_layer(SurfaceLayers &layers, TextureLayer &layer, int step);

}  // namespace qv
