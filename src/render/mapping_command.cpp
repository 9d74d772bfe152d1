// Qv_Inquire_Mapping: the matrix from one coordinate space to another.
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/render.h"
#include "render/view.h"
#include "scene/walk.h"

namespace qv {
namespace {

struct Space {
  QdToken kind = nullptr;
  const char *instance = nullptr;  ///< of a primitive space

  // True for the spaces that depend on the camera. World and primitive space can be related to
  // each other without one.
  bool is_of_view() const { return kind == qk_camera || kind == qk_ndc; }

  /// Reads the word `introduction`, a space, and for a primitive space its instance's name.
  bool parse(Args &args, QdToken introduction) {
    // The marker test comes first, so that the end of the list is not taken for a word. `kind` and
    // `instance` count only when this returns true.
    if (Args::is_marker(args.peek()) || !args.expect_token(introduction)) return false;
    args.set_keyword(introduction);
    if (Args::is_marker(args.peek()) ||
        !args.parse_token_list(kind, {qk_primitive, qk_world, qk_camera, qk_ndc})) {
      return false;
    }
    return kind != qk_primitive || args.parse_handle_name(instance);
  }
};

bool parse_spaces(Args &args, Space &from, Space &to) {
  if (!from.parse(args, qk_from) || !to.parse(args, qk_to)) return false;
  // Two equal spaces are refused, so at most one of the two can be a primitive space.
  // inquire_mapping relies on this when it looks up a single instance for both.
  if (from.kind == to.kind) {
    report(Severity::error, "ERR_INQ_MAPPING", args.caller(), from.kind);
    return false;
  }
  const Slot end = args.next();
  if (end == CMDEND) return true;
  report(Severity::error, "ERR_CMDEND_EXPECTED", args.caller(), slot_text(end), to.kind);
  return false;
}

// First half of a path that leads through the world; from_world is the second. From primitive to
// ndc, for instance, the product is primitive_to_world times world_to_ndc, the left matrix being
// applied first.
QdMatrix to_world(QdToken space, const View &view, const QdMatrix &primitive_to_world) {
  if (space == qk_primitive) return primitive_to_world;
  if (space == qk_camera) return view.eye_to_world;
  if (space == qk_ndc) return matrix_multiply(view.ndc_to_eye, view.eye_to_world);
  return kIdentity;
}

QdMatrix from_world(QdToken space, const View &view, const QdMatrix &primitive_to_world) {
  if (space == qk_camera) return view.world_to_eye;
  if (space == qk_ndc) return view.world_to_ndc;
  QdMatrix inverse = kIdentity;
  if (space == qk_primitive) matrix_invert(primitive_to_world, inverse);
  return inverse;
}

void inquire_mapping(const char *camera_name, QdMatrix &out, Args &args) {
  // Set before anything can fail, so that the caller finds the identity after each early return.
  out = kIdentity;
  if (!check_handle_name(args.caller(), camera_name)) return;
  Camera *camera = find_camera(camera_name);
  Space from, to;
  if (!camera || !parse_spaces(args, from, to)) return;

  QdMatrix primitive_to_world = kIdentity;
  if (const char *name = from.instance ? from.instance : to.instance) {
    const Instance *instance = find_instance(name);
    if (!instance) return;
    get_instance_world_matrix(*instance, primitive_to_world);
  }

  // A copy, because look_through and project_into would otherwise overwrite what the last
  // rendering left behind.
  View view = last_view();
  const ImageSize &image = current_image_size();
  const bool both = from.is_of_view() && to.is_of_view();
  // The camera's place matters only between a space of the view and one outside it. Between camera
  // and ndc the projection alone is enough, so the eye matrices are left alone. When they are set,
  // it must be before project_into, which derives world_to_ndc from them.
  if (!both && (from.is_of_view() || to.is_of_view())) {
    view.look_through(PlacedCamera(*camera, Follow::path), image, Follow::path);
  }
  view.project_into(camera->settings, image);
  if (both) {
    // Taken directly rather than through the world, where eye_to_world and world_to_eye would have
    // to cancel out.
    out = from.kind == qk_camera ? view.eye_to_ndc : view.ndc_to_eye;
  } else {
    out = matrix_multiply(to_world(from.kind, view, primitive_to_world),
                          from_world(to.kind, view, primitive_to_world));
  }
}

}  // namespace
}  // namespace qv

void Qv_Inquire_Mapping(const char *camera, QdMatrix *out, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Mapping", out);
  qv::api_entry_check(args.caller());
  qv::inquire_mapping(camera, *out, args);
}
