// Qv_Manipulate_Camera, and what else moves a camera in its own frame.
#include "render/camera_manipulation.h"
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/render.h"

namespace qv {
namespace {

using Settings = Camera::Settings;

/// x to the right, y up and z back, away from the point looked at.
struct CameraFrame {
  // Unit vectors at right angles to each other once set() has answered true; before that they must
  // not be used.
  QdVector right, up, back;
  float distance;  ///< from the eye to the point looked at

  /// False when the eye vectors span no frame.
  bool set(const Settings &camera) {
    // Holds the up vector only for the moment, until the cross product below replaces it. With the
    // eye at (0, 0, 5), the target at the origin and y up, back is (0, 0, 1), right is (1, 0, 0)
    // and up is (0, 1, 0).
    right = camera.look_up;
    distance = vector_direction_distance(camera.look_from, camera.look_at, back);
    if (distance < 0 || vector_normalize_length(right) < 0) return false;
    right = cross(right, back);
    constexpr float kParallel = 1e-6f;  // as the sine of the angle
    // Both factors are unit vectors, so the length of their product is that sine. It vanishes when
    // the camera looks along its own up vector, and then no direction is left for right.
    if (vector_normalize_length(right) < kParallel) return false;
    // Needs no normalizing, being the product of two perpendicular unit vectors. It also
    // straightens an up vector that leaned towards the line of sight.
    up = cross(back, right);
    return true;
  }

  // These two undo each other without a matrix inverse, because the axes are perpendicular and of
  // unit length.
  QdVector to_world(const QdVector &v) const { return right * v.x + up * v.y + back * v.z; }
  QdVector from_world(const QdVector &v) const { return {dot(v, right), dot(v, up), dot(v, back)}; }
};

// Positions are row vectors here, so row i of a rotation is what it makes of axis i.
// rotate_camera_eye reads the turned axes off in this way.
QdVector row(const QdMatrix &m, int i) {
  return {m.m[i][0], m.m[i][1], m.m[i][2]};
}

/// Makes the camera's view the current one.
void show_view(const Camera &camera, Follow follow) {
  // A copy of the last view, remembered only if the camera gives a valid one. Otherwise the last
  // view stays current.
  View view = last_view();
  const PlacedCamera placed(camera, follow);
  if (view.look_through(placed, current_image_size(), follow)) remember_view(view);
}

// --- the command --------------------------------------------------------------------------------

bool dolly(Args &args, Settings &camera) {
  constexpr TokenCode kParts[] = {
      {kw_lookfrom, tok::LOOK_FROM}, {kw_lookat, tok::LOOK_AT}, {kw_both, tok::BOTH}};
  Code which;
  QdVector offset;
  if (!args.parse_code(kParts, which) || !args.parse_vector(offset)) return false;
  dolly_camera(camera, which, offset);
  return true;
}

/// Reads the angles about the y and the x axis, and turns the camera.
bool orbit_or_pan(Args &args, Settings &camera, const QdVector &pivot) {
  // Both angles are read before anything turns, and they go into one matrix, so the camera moves
  // once and in the frame it had before.
  float sideways, upwards;
  if (!args.parse_float(sideways) || !args.parse_float(upwards)) return false;
  QdMatrix rotation = kIdentity;
  make_rotate_matrix(rotation, tok::Y_AXIS, sideways, false);
  make_rotate_matrix(rotation, tok::X_AXIS, upwards, false);
  rotate_camera_eye(camera, rotation, pivot);
  return true;
}

bool roll(Args &args, Settings &camera) {
  float angle;
  if (!args.parse_float(angle)) return false;
  QdMatrix rotation = kIdentity;
  make_rotate_matrix(rotation, tok::Z_AXIS, angle, false);
  // The z axis of the frame runs through both eye and target, so neither moves and only the up
  // vector turns.
  rotate_camera_eye(camera, rotation, camera.look_at);
  return true;
}

bool turn_by_matrix(Args &args, Settings &camera) {
  const QdMatrix *matrix;
  if (!args.parse_pointer(matrix)) return false;
  rotate_camera_eye(camera, matrix_transpose(*matrix), camera.look_at);  // for column vectors
  return true;
}

std::optional<bool> manipulate(Keyword keyword, Args &args, Settings &camera) {
  switch (keyword) {
    case kw_dolly:
      return dolly(args, camera);
    case kw_orbit:
      // Orbit and pan differ only in the pivot. About the target, the eye travels around it; about
      // the eye, the eye stays and the target swings.
      return orbit_or_pan(args, camera, camera.look_at);
    case kw_pan:
      return orbit_or_pan(args, camera, camera.look_from);
    case kw_roll:
      return roll(args, camera);
    case kw_matrix:
      return turn_by_matrix(args, camera);
    default:
      return std::nullopt;
  }
}

}  // namespace

void dolly_camera(Settings &camera, Code which, const QdVector &offset) {
  CameraFrame frame;
  // Without a frame the offset has no directions, and the camera stays as it is.
  if (!frame.set(camera)) return;
  // A thousandth of the present distance, but at most 0.01: at a distance of 5 the limit is 0.005,
  // at 100 it is 0.01.
  const float nearest = std::min(0.01f, 0.001f * frame.distance);
  // Positive z leads away from the target, so it lengthens the distance when the eye moves and
  // shortens it when the target does. At a distance of 5, moving the eye by -4.999 would leave
  // 0.001 and is refused. BOTH keeps the distance and needs no check.
  if (which == tok::LOOK_FROM && frame.distance + offset.z < nearest) return;
  if (which == tok::LOOK_AT && frame.distance - offset.z < nearest) return;
  const QdVector move = frame.to_world(offset);
  if (which != tok::LOOK_AT) camera.look_from = camera.look_from + move;
  if (which != tok::LOOK_FROM) camera.look_at = camera.look_at + move;
}

void rotate_camera_eye(Settings &camera, const QdMatrix &rotation, const QdVector &pivot) {
  CameraFrame frame;
  if (!frame.set(camera)) return;
  // The arm is turned in the camera's frame, since that is where the rotation's axes are meant.
  const QdVector arm = frame.from_world(camera.look_from - pivot);
  const QdVector turned_arm = transform_position(arm, rotation);
  // The pivot may be a reference to this camera's own look_from or look_at, as orbit, pan and roll
  // pass them. It must be read for the last time here, before look_at is written below.
  camera.look_from = pivot + frame.to_world(turned_arm);
  // The target is placed anew, at the old distance along the turned line of sight. If row 2 is (1,
  // 0, 0), an eye at (0, 0, 5) that orbits the origin goes to (5, 0, 0), and the target comes out
  // at the origin again.
  camera.look_at = camera.look_from - frame.to_world(row(rotation, 2)) * frame.distance;
  camera.look_up = frame.to_world(row(rotation, 1));
}

void eyetrans(Camera &camera, float distance, Follow follow, Code direction) {
  QdVector offset = {0, 0, 0};
  switch (direction) {
    case tok::RIGHT:
      offset.x = distance;
      break;
    case tok::LEFT:
      offset.x = -distance;
      break;
    case tok::UP:
      offset.y = distance;
      break;
    case tok::DOWN:
      offset.y = -distance;
      break;
    case tok::OUT:
      offset.z = distance;
      break;
    case tok::IN:
      offset.z = -distance;
      break;
    default:
      report_unknown_code("eyetrans()");
      return;
  }
  // A copy, so that an eye refused by check_eye changes neither the camera nor the view.
  Settings moved = camera.settings;
  dolly_camera(moved, tok::BOTH, offset);
  if (!check_eye(moved)) return;
  camera.settings = moved;
  show_view(camera, follow);
}

void eyerot(Camera &camera, float angle, Follow follow, Code direction, const QdVector *pivot) {
  // The view turns the way that is asked for in place, and the eye does about a pivot: for the same
  // word these are opposite rotations.
  const float in_place = pivot ? -angle : angle;
  QdMatrix rotation = kIdentity;
  switch (direction) {
    case tok::LEFT:
      // An angle of 10 turns by 10 in place and by -10 about a pivot.
      make_rotate_matrix(rotation, tok::Y_AXIS, in_place, false);
      break;
    case tok::RIGHT:
      make_rotate_matrix(rotation, tok::Y_AXIS, -in_place, false);
      break;
    case tok::UP:
      make_rotate_matrix(rotation, tok::X_AXIS, in_place, false);
      break;
    case tok::DOWN:
      make_rotate_matrix(rotation, tok::X_AXIS, -in_place, false);
      break;
    case tok::CCW:
      // Rolling takes the angle as given, with or without a pivot.
      make_rotate_matrix(rotation, tok::Z_AXIS, angle, false);
      break;
    case tok::CW:
      make_rotate_matrix(rotation, tok::Z_AXIS, -angle, false);
      break;
    default:
      report_unknown_code("eyerot()");
      return;
  }
  Settings turned = camera.settings;
  // Without a pivot the eye is its own: the arm is then zero, so the eye stays and only its
  // direction turns.
  rotate_camera_eye(turned, rotation, pivot ? *pivot : turned.look_from);
  if (!check_eye(turned)) return;
  camera.settings = turned;
  show_view(camera, follow);
}

}  // namespace qv

using namespace qv;

void Qv_Manipulate_Camera(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Manipulate_Camera()", name);
  api_entry_check(args.caller());
  if (!check_handle_name(args.caller(), name)) return;
  Camera *camera = find_camera(name);
  if (!camera) return;
  // The groups work on the camera's own settings and not on a copy. Each one starts from the frame
  // that the one before left, so their order matters, and those done before a failing one keep
  // their effect. Unlike eyetrans and eyerot, this leaves the current view alone.
  for_each_group(args,
                 [&](Keyword keyword) { return manipulate(keyword, args, camera->settings); });
}
