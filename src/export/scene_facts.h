// What several formats write about a scene beside its meshes, in world space.
#pragma once

#include <vector>

#include "scene/scene.h"

namespace qv {

/// True for the names of entities that the library makes for itself. They are not exported.
bool is_reserved_name(std::string_view name);

/// The surfaces that something refers to, and "default", in the order of the scene.
std::vector<const Surface *> surfaces_in_use();

inline const QvRgba &ambient_colour(const Surface &surface) {
  return surface.use_ambient_colour ? surface.ambient_colour : surface.colour;
}
inline const QvRgba &specular_colour(const Surface &surface) {
  return surface.use_specular_colour ? surface.specular_colour : surface.colour;
}

/// The active camera where it is in the world.
struct CameraFacts {
  const Camera &camera;
  QdVector look_from, look_at, look_up;
  QdMatrix world_to_eye;
  float window_width, window_height;  ///< of the camera, fitted to the image
  int image_width, image_height;      ///< pixels
  float pixel_aspect;
};
/// As of the start of the export.
CameraFacts active_camera_facts();

/// A light where it is in the world, with what carries it.
struct LightFacts {
  QdVector position;  ///< of a point or spot light
  QdVector target;    ///< of a spot light
  QdVector
      direction;  ///< the way that the light of a directional or spot light goes; a unit vector
};
LightFacts light_facts(const Light &light);

}  // namespace qv
