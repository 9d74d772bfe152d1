/*
 * Turns an eye point, a target and an up vector into three perpendicular unit axes, or reports the
 * first reason why they make no view.
 */
#include "scene/eye_axes.h"

#include "scene/camera.h"

namespace qv {

// Expects unit vectors, whose dot product is the cosine of their angle. The absolute value makes
// opposite directions count as parallel too, so 175 degrees is refused like 5.
bool are_nearly_parallel(const QdVector &a, const QdVector &b) {
  constexpr float kCosine = 0.9848f;         // 10 degrees
  return !(std::abs(dot(a, b)) <= kCosine);  // this way round also for a NaN
}

bool find_eye_axes(const QdVector &from, const QdVector &at, QdVector up, const char *caller,
                   const EyeLabels &labels, EyeAxes &axes) {
  QdVector ahead = at - from;
  if (vector_normalize_length(up) < 0) {
    report(Severity::error, labels.no_up, caller);
  } else if (vector_normalize_length(ahead) < 0) {
    report(Severity::error, labels.no_direction, caller);
  } else if (are_nearly_parallel(ahead, up)) {
    report(Severity::error, labels.up_along_sight, caller);
  } else {
    // The angle is above 10 degrees here, so this length is at least about 0.17 and can be
    // normalized.
    QdVector right = cross(ahead, up);
    vector_normalize_length(right);
    axes = {right, cross(right, ahead), ahead};
    return true;
  }
  return false;
}

bool check_eye(const Camera::Settings &camera) {
  constexpr EyeLabels kLabels = {"ERR_EYEVECTOOSHORT_2", "ERR_EYE2CLOSE2COE_2",
                                 "ERR_EYEUP2CLOSE2SV_2"};
  EyeAxes axes;
  return find_eye_axes(camera.look_from, camera.look_at, camera.look_up, "check_eye()", kLabels,
                       axes);
}

}  // namespace qv
