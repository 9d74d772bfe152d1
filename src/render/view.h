// The view of the current pass: the coordinate spaces and the matrices between them.
//
// Primitive space, world, eye space (x right, y up, z away from the eye) and normalised device space
// (x and y 0 to 1 across the image, depth 0 at the near and 1 at the far plane).
#pragma once

#include <algorithm>
#include <span>

#include "core/maths.h"
#include "scene/light.h"

namespace qv {

struct ViewState {
  QdMatrix primitive_to_eye = {}, eye_to_primitive = {};
  bool mirrored = false;  ///< by the camera or the instance: what turned left turns right
  QdMatrix world_to_eye = {}, eye_to_world = {};
  QdMatrix world_to_ndc = {}, eye_to_ndc = {}, ndc_to_eye = {};  // the divisor is in column 2
  QdMatrix texture_to_ndc = {}, ndc_to_texture = {};

  bool perspective = true;
  float hither = 0.1f, yon = 100000, window_distance = 10;
  float depth_factor = 0, depth_offset = 0;  ///< depth = factor / z + offset
  float x_scale = 1, y_scale = 1, x_offset = 0, y_offset = 0;
  QdVector eye_up = {0, 1, 0};  ///< the world's y axis in eye space
};
extern ViewState g_view;

/// How an attached camera or light follows its instance: along its whole path from "world", or by
/// the instance's own matrix only.
enum class Follow { path, own_matrix };

struct EyeOptions {
  Follow follow = Follow::path;
  bool eye_to_world = true;
  bool lights = true;
  bool environment_maps = true;
};

/// Places a camera in the world and makes its view current.
void setup_eye(Camera_Type &camera, const EyeOptions &options);
/// True when eye, target and up vector make a view; reports otherwise.
bool check_eye(const Camera_Type::Settings &camera);
void setup_view_mapping(const Camera_Type &camera);
void set_instance_view_matrices(const QdMatrix &primitive_to_world,
                                const QdMatrix &world_to_primitive);

/// Takes a point of eye space to the image. The eye depth must not be 0 in perspective.
QvPoint ToNdcSpace(const QvPoint &eye);

/// True for an eye depth that ToNdcSpace must not be given. Clipped polygons never have one; another
/// polygon that does is dropped.
inline bool too_close_to_project(float eye_z) {
  return g_view.perspective && !(std::abs(eye_z) >= std::min(0.001f, g_view.hither / 2));
}

/// The window's scale factors by which the camera's form fits an image of that aspect.
struct FormScale {
  float x = 1, y = 1;
};
FormScale compute_camera_form_scale(const Camera_Type::Settings &camera, float image_aspect);

/// The matrix that carries what is attached to a node into the world. False when the node's path
/// was wanted and it is not below "world": then it is the node's own matrix, and the caller reports.
bool node_world_matrix(const HierarchyNode &node, Follow follow, QdMatrix &out);

/// Brings every enabled light into eye space.
void xform_lights_to_eye_space(Follow follow);

/// Recomputes the output resolution; closes the output devices when it has changed.
void check_camera_resolution_change();

}  // namespace qv
