// Moving the eye of a camera.
#pragma once

#include "render/view.h"
#include "scene/camera.h"

namespace qv {

/// Moves LOOK_FROM, LOOK_AT or BOTH. The offset counts to the right, up and away from the point
/// looked at. An eye that would come too close to that point stays.
void dolly_camera(Camera::Settings &camera, Code which, const QdVector &offset);

/// Turns the eye and its direction about a point, by a rotation in the camera's own frame.
void rotate_camera_eye(Camera::Settings &camera, const QdMatrix &rotation, const QdVector &pivot);

/// Moves eye and target LEFT, RIGHT, UP, DOWN, IN or OUT and sets the view up, unless the new eye
/// is refused.
void eyetrans(Camera &camera, float distance, Follow follow, Code direction);

/// Turns the camera LEFT, RIGHT, UP, DOWN, CW or CCW by degrees, in place or about a pivot, and
/// sets the view up, unless the new eye is refused.
void eyerot(Camera &camera, float angle, Follow follow, Code direction, const QdVector *pivot);

}  // namespace qv
