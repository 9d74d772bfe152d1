// Camera records.
#pragma once

#include <optional>

#include "scene/hierarchy.h"

namespace qv {

struct QvCameraViewport {
  float left = 0, bottom = 0, right = 1, top = 1;  ///< of the output image, 0 to 1
};

/// Jitter for renders that are averaged by the host: inside a pixel and over the lens.
struct QvDrtParams {
  float subpixel_x = 0, subpixel_y = 0;  ///< pixels of the output image
  float window_x = 0, window_y = 0;      ///< eye units on the projection plane
  float lens_x = 0, lens_y = 0;          ///< -1 to 1 across the lens
  float focal_distance = 1;
  float fstop = 8;
};

/// The plane that the picture is mirrored at, through `origin` and the two points.
struct QvCameraInvert {
  bool enabled = false;
  QdVector origin = {0, 0, 0}, x_point = {1, 0, 0}, y_point = {0, 1, 0};
  HierarchyNode *attached_to = nullptr;  ///< the object or instance whose matrix carries the points
};

struct Camera_Type : Comm_Type {
  explicit Camera_Type(std::string name) : Comm_Type(tok::CAMERA, std::move(name)) {}

  /// Everything but the name, so that a command can edit a copy and commit it.
  struct Settings {
    QvInstance *attached_instance = nullptr;  ///< the eye vectors are in its coordinates
    bool bdf_overwrite = false;
    bool bdf_save = true;
    Code projection = tok::PERSPECTIVE;
    int16_t resolution_override_x = 0, resolution_override_y = 0;
    float pixel_aspect_override = -1;
    float form_aspect_ratio = 1;
    Code form_mapping_type = tok::TYPE3;  ///< TYPE1 to TYPE5
    QdVector look_from = {10, 10, 10}, look_at = {0, 0, 0}, look_up = {0, 1, 0};
    float twist = 0;  ///< degrees
    float window_width = 10, window_height = 10, window_distance = 10;
    float hither = 0.1f, yon = 100000;
    float reserved_a = 5, reserved_b = 1;  ///< only carried to and from scene files
    std::optional<QvCameraViewport> viewport;
    std::optional<QvDrtParams> drt;
    std::optional<QvCameraInvert> invert;
  } settings;

  /// The eye vectors in world coordinates, as of the latest setup_eye.
  QdVector world_look_from = {}, world_look_at = {}, world_look_up = {};
};

}  // namespace qv
