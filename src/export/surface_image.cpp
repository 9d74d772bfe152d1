/*
 * Reduces the texture layers of a surface to the image textures that an exporter can name in a
 * file. surface_images() filters and converts the layers, and surface_image() picks the first
 * fitting one from its result. Surroundings pass the same test for an image.
 */
#include "export/surface_image.h"

namespace qv {

// An empty strength means that the layer leaves the property alone; an enabled one of 0 still has
// a value.
static ImageStrengths strengths_of(const TextureLayer &layer) {
  const auto strength = [](bool enabled, float value) {
    return enabled ? std::optional(value) : std::nullopt;
  };
  const auto multiplier = [&](const LayerNumber &number) {
    return strength(number.enabled, number.multiplier);
  };
  return {.colour = strength(layer.colour.enabled, layer.colour.blend),
          .diffuse = multiplier(layer.diffuse),
          .specular_colour = strength(layer.specular_colour.enabled, layer.specular_colour.blend),
          .luminous = multiplier(layer.luminous),
          .bump = strength(layer.bump, layer.bump_u.multiplier),
          .face_opacity = multiplier(layer.face_opacity),
          .reflect_opacity = multiplier(layer.reflect_opacity)};
}

std::vector<SurfaceImage> surface_images(const Surface &surface) {
  std::vector<SurfaceImage> images;
  for (const TextureLayer &layer : surface.layers) {
    // Callers use mapping.image without a test of their own, so a layer without an image must not
    // get through.
    if (!layer.is_active() || layer.texture->procedural || !layer.texture->mapping.image) continue;
    images.push_back({.texture = *layer.texture,
                      .u_repeat = layer.u_scale,
                      .v_repeat = layer.v_scale,
                      .u_offset = layer.u_offset,
                      .v_offset = layer.v_offset,
                      .strength = strengths_of(layer)});
  }
  return images;
}

std::optional<SurfaceImage> surface_image(const Surface &surface, ImageUse use) {
  for (const SurfaceImage &image : surface_images(surface)) {
    // The result is a copy, but its texture still refers to the one of the layer.
    if (use == ImageUse::any || image.strength.colour) return image;
  }
  return std::nullopt;
}

const SphereMapSettings *surface_surroundings(const Surface &surface) {
  const auto &map = surface.spherical_map;
  if (!map || !map->enabled || !map->texture) return nullptr;
  // The pointer leads to the surface's own settings and lasts no longer than they do.
  return !map->texture->procedural && map->texture->mapping.image ? &*map : nullptr;
}

}  // namespace qv
