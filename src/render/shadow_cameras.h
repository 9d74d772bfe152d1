// Where the shadow maps of lights are rendered from.
#pragma once

#include <optional>

#include "render/view.h"
#include "scene/light.h"

namespace qv {

/// Sees the whole cone of a spot light.
Camera::Settings spot_shadow_camera(const Light &light);

/// One of the six views of a point light: +x -x +y -y +z -z. None when the box is not in it.
std::optional<Camera::Settings> point_shadow_camera(const Light &light, int face,
                                                    const BoundingBox &casters);

/// Sees a box along a directional light.
Camera::Settings directional_shadow_camera(const Light &light, const BoundingBox &casters);

/// The same camera, closer around the part of its image that holds depths. None when it fits
/// already.
std::optional<Camera::Settings> fitted_shadow_camera(const Camera::Settings &camera,
                                                     const ShadowMapImage &image);

}  // namespace qv
