// Where the shadow maps of lights are rendered from.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "render/shadow_scene.h"
#include "render/view.h"
#include "scene/light.h"

namespace qv {

/// The cameras of one shadow map.
class ShadowCameras {
 public:
  /// For a map of those settings, with pictures `size` pixels wide and high.
  ShadowCameras(const Light &light, const ShadowScene &scene, const ShadowMapSettings &settings,
                int size);

  /// False when nothing throws a shadow.
  bool any_casters() const { return !casters_.empty(); }

  /// Sees all that throws shadows, or a spot light's cone. None when one picture can't, as for a
  /// lamp in the middle of a room.
  std::optional<Camera::Settings> widest() const;

  /// The same camera, closer to the things that are small in its picture. None when that is not
  /// worth a picture.
  std::optional<Camera::Settings> closer(const Camera::Settings &camera) const;

  /// One of the six views around a lamp: +x -x +y -y +z -z. None when nothing in it throws a
  /// shadow.
  std::optional<Camera::Settings> face(int number) const;

 private:
  void stand_before_scene(const ShadowScene &scene);
  void stand_at_lamp(const ShadowScene &scene);
  std::optional<float> cone_window() const;
  bool frame(Camera::Settings &camera, std::span<const BoxCorners> boxes) const;

  const Light &light_;
  const LightSource source_;
  const std::vector<BoxCorners> casters_;
  float margin_;  ///< by which a window is larger than what it shows
  float least_window_ = kSmallestCameraValue;
  Camera::Settings camera_;  ///< stands right, and looks at the middle of what throws shadows
};

}  // namespace qv
