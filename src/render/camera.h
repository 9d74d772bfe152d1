// What commands, scripts, scene files and the passes of a render do with cameras.
#pragma once

#include <span>
#include <string_view>

#include "render/view.h"
#include "scene/camera.h"

namespace qv {

/// The least focal length, window size and near clipping distance.
inline constexpr float kSmallestCameraValue = 1e-5f;

/// A new camera; null after a report when the name is taken.
Camera_Type *alloc_camera(std::string_view name, const Camera_Type::Settings &settings);

/// Ends a definition: gives the settings to the camera of that name, or to a new one. Eye vectors
/// that make no view are reported, and give way to the camera's old ones or to the default ones.
void store_camera(std::string_view name, Camera_Type::Settings settings, bool activate);

// --- settings with checks: a refused change is reported and changes nothing ---------------------

bool set_camera_viewport(Camera_Type::Settings &camera, const QvCameraViewport &viewport);

/// WINDOW: the width, or width and height. WINDOW2: the field of view in degrees and, if given, the
/// window's aspect ratio.
bool change_window_values(Camera_Type::Settings &camera, Code kind, std::span<const float> values);

/// Up to six values: subpixel x and y, lens x and y, focal distance, fstop. One out of range is
/// passed over.
void change_drt_values(Camera_Type::Settings &camera, std::span<const float> values);

/// The camera's jitter, made when it has none.
QvDrtParams &QV_Alloc_DRT_Struct(Camera_Type::Settings &camera);

/// The object or instance that is to carry a mirror plane; null after a report.
HierarchyNode *find_mirror_carrier(Code kind, std::string_view name);

bool change_camera_invert_params(Camera_Type::Settings &camera, const QvCameraInvert &invert);
/// Switches the mirror only, with the default plane when the camera has none yet.
void enable_camera_invert(Camera_Type::Settings &camera, bool enabled);

/// True for unit vectors less than about 10 degrees apart or opposed.
bool are_nearly_parallel(const QdVector &a, const QdVector &b);

/// The unit directions that span a mirror plane; false when one of its points lies on the origin.
bool mirror_directions(const QvCameraInvert &invert, QdVector &x, QdVector &y);

// --- moving the eye -----------------------------------------------------------------------------

/// Moves LOOK_FROM, LOOK_AT or BOTH. The offset counts to the right, up and away from the point
/// looked at. An eye that would come too close to that point stays.
void dolly_camera(Camera_Type::Settings &camera, Code which, const QdVector &offset);

/// Turns the eye and its direction about a point, by a rotation in the camera's own frame.
void rotate_camera_eye(Camera_Type::Settings &camera, const QdMatrix &rotation,
                       const QdVector &pivot);

/// Moves eye and target LEFT, RIGHT, UP, DOWN, IN or OUT and sets the view up, unless the new eye
/// is refused.
void eyetrans(Camera_Type &camera, float distance, Follow follow, Code direction);

/// Turns the camera LEFT, RIGHT, UP, DOWN, CW or CCW by degrees, in place or about a pivot, and
/// sets the view up.
void eyerot(Camera_Type &camera, float angle, Follow follow, Code direction, const QdVector *pivot);

/// Gives the active camera eye vectors of world space.
void eye_to_world(Follow follow, const QdVector &look_from, const QdVector &look_at,
                  const QdVector &look_up);

// --- listings -----------------------------------------------------------------------------------

void print_camera(const Camera_Type &camera);
void print_active_camera_eye(const Camera_Type::Settings &camera);

}  // namespace qv
