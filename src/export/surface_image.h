// The images that surfaces show, as other formats can take them.
#pragma once

#include <optional>
#include <vector>

#include "scene/surface.h"

namespace qv {

/// What an image changes, and how much of it; nothing for what it leaves alone.
struct ImageStrengths {
  std::optional<float> colour = {}, diffuse = {}, specular_colour = {}, luminous = {}, bump = {};
  std::optional<float> face_opacity = {}, reflect_opacity = {};
};

struct SurfaceImage {
  const Texture &texture;  ///< an enabled image texture
  float u_repeat = 1, v_repeat = 1;
  float u_offset = 0, v_offset = 0;
  ImageStrengths strength = {};
};

/// The images of all enabled layers, in their order.
std::vector<SurfaceImage> surface_images(const Surface &surface);

enum class ImageUse { any, diffuse_colour };

/// The image of the first enabled layer that is used so.
std::optional<SurfaceImage> surface_image(const Surface &surface, ImageUse use = ImageUse::any);

/// The surroundings on a sphere that the surface shows; null without an image of them.
const SphereMapSettings *surface_surroundings(const Surface &surface);

}  // namespace qv
