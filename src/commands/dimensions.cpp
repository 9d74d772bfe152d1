/*
 * Measures the box around an object or an instance and prints one line per axis. Both commands run
 * find_bounds over an object's primitives and pass the outer matrix to use, the object's own or
 * the instance's. The box is optional and stays empty when no point was added, which bounds_object
 * prints as a plain message and list_dimensions reports as an error.
 */
#include "commands/listing.h"
#include "core/output.h"
#include "core/report.h"
#include "scene/hierarchy.h"

namespace qv {
namespace {

/// Grows the box by the points of the primitives; false after a report for one without points.
bool find_bounds(const Object &object, const QdMatrix &matrix, std::optional<BoundingBox> &box) {
  for (const auto &primitive : object.primitives) {
    // A primitive without a matrix of its own is placed by the outer matrix alone.
    const QdMatrix to_outside =
        primitive->matrix ? matrix_multiply(*primitive->matrix, matrix) : matrix;
    const auto add = [&](const QdVector &point) {
      extend_box(box, transform_position(point, to_outside));
    };
    if (!primitive->visit_points(add)) {
      report(Severity::error, "ERR_DIMEN_PRIM", running_command());
      return false;
    }
  }
  return true;
}

void print_bounds(const BoundingBox &box) {
  for (int axis = 0; axis < 3; ++axis) {
    const char letter = "xyz"[axis];
    print_text("Minimum %c = %f, maximum %c = %f\n", letter, component(box.minimum, axis), letter,
               component(box.maximum, axis));
  }
}

}  // namespace

void bounds_object(std::string_view name) {
  const Object *object = find_object(name);
  std::optional<BoundingBox> box;
  // An object without primitives passes find_bounds with the box still empty, and so gets as far
  // as the message below.
  if (!object || !find_bounds(*object, object->matrix, box)) return;
  if (box) {
    print_bounds(*box);
  } else {
    print_text("No primitives defined for this object\n");
  }
}

void list_dimensions(std::string_view name) {
  const char *const caller = running_command();
  const Instance *instance = find_instance(name);
  if (!instance) return;
  if (!instance->master) {
    report(Severity::error, "ERR_DIMEN_NO_MAST", caller, name);
    return;
  }
  std::optional<BoundingBox> box;
  if (!find_bounds(*instance->master, instance->matrix, box)) return;
  if (box) {
    print_bounds(*box);
  } else {
    report(Severity::error, "ERR_DIMEN_NO_PRIM", caller, instance->master->name);
  }
}

}  // namespace qv
