// The view of a camera: the coordinate spaces and the matrices between them.
//
// Primitive space, world, eye space (x right, y up, z away from the eye) and normalised device
// space (x and y 0 to 1 across the image, and a depth that grows evenly across it).
#pragma once

#include <algorithm>
#include <string>

#include "core/maths.h"
#include "image/resolution.h"

namespace qv {

/// How an attached camera or light follows its instance: along its whole path from "world", or by
/// the instance's own matrix only.
enum class Follow { path, own_matrix };

/// The matrix that carries what is attached to a node into the world. False when the node's path
/// was wanted and it is not below "world": then it is the node's own matrix, and the caller
/// reports.
bool node_world_matrix(const HierarchyNode &node, Follow follow, QdMatrix &out);

struct MirrorPlane {
  QdVector point;
  QdVector normal;  ///< unit length
};

/// A camera as it stands in the world.
struct PlacedCamera {
  PlacedCamera() = default;
  PlacedCamera(std::string_view name, const Camera::Settings &settings, Follow follow);
  PlacedCamera(const Camera &camera, Follow follow)
      : PlacedCamera(camera.name, camera.settings, follow) {}

  std::string name;  ///< for reports
  Camera::Settings settings;
  QdVector look_from = {}, look_at = {}, look_up = {};
};

/// A plane through a matrix.
MirrorPlane transform_plane(const MirrorPlane &plane, const QdMatrix &matrix);

struct View {
  /// Takes the place of the camera, and mirrors the world at a plane or else as the camera asks
  /// for. False after a report when the camera's eye vectors make no view: then it stays where it
  /// was.
  bool look_through(const PlacedCamera &camera, const ImageSize &image, Follow follow,
                    const MirrorPlane *mirror = nullptr);
  /// Projects into an image. To be called after the former.
  void project_into(const Camera::Settings &camera, const ImageSize &image);

  /// Takes a point of eye space to the image. The eye depth must not be 0 in perspective.
  QvPoint to_ndc(const QvPoint &eye) const;
  /// True for an eye depth that to_ndc must not be given. Clipped polygons never have one; another
  /// polygon that does is dropped.
  bool is_too_close(float eye_z) const {
    return perspective && !(std::abs(eye_z) >= std::min(0.001f, hither / 2));
  }

  QdMatrix world_to_eye = {}, eye_to_world = {};
  QdMatrix world_to_ndc = {}, eye_to_ndc = {}, ndc_to_eye = {};  // the divisor is in column 2
  QdMatrix texture_to_ndc = {}, ndc_to_texture = {};             ///< of one polygon

  bool perspective = true;
  float hither = 0.1f, yon = 100000, window_distance = 10;
  /// In perspective the depth is factor / z: a float close to 0 tells far things apart. Only with
  /// the offset does it run from 0 at the near plane to 1 at the far one.
  float depth_factor = 0, depth_offset = 0;
  float x_scale = 1, y_scale = 1, x_offset = 0, y_offset = 0;
};

/// A primitive's space as the eye sees it.
struct PrimitiveView {
  PrimitiveView() = default;
  PrimitiveView(const View &view, const QdMatrix &to_world, const QdMatrix &from_world);

  QdMatrix to_eye = {}, from_eye = {};
  bool mirrored = false;  ///< by the camera or the instance: what turned left turns right
};

/// The view that was current last: of a pass that has ended, or of a camera that was moved. It is
/// what the matrices are listed of, and where a pass begins whose camera sees nothing.
const View &last_view();
void remember_view(const View &view, const PrimitiveView &last_primitive = {});

/// A part of the camera's window, in eye units from the line of sight.
struct WindowPart {
  float left, bottom, right, top;
};
/// Where a part of the picture lies in the window, or beside it when the camera's viewport doesn't
/// reach there.
WindowPart window_part(const Camera::Settings &camera, const ImageSize &image,
                       const Viewport &picture_part);

/// The window's scale factors by which the camera's form fits an image of that aspect.
struct FormScale {
  float x = 1, y = 1;
};
FormScale compute_camera_form_scale(const Camera::Settings &camera, float image_aspect);

}  // namespace qv
