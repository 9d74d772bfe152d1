/*
 * Places an object's axes in its bounding box, prints axes, and moves them to and from the binary
 * scene file. Computed axes start from kInitialAxes and take only the origin, the scale and the
 * valid flags anew. write_axes() and read_axes() must agree on the packet codes and on the kind of
 * value behind each.
 */
#include "scene/axes.h"

#include <algorithm>

#include "core/output.h"
#include "scene/hierarchy.h"

namespace qv {

namespace {

QdVector row(const QdMatrix &m, int i) {
  return {m.m[i][0], m.m[i][1], m.m[i][2]};
}

void list_flag(const char *name, bool flag) {
  print_text("\t\t\t'%s' flag is %s\n", name, on_off(flag));
}

}  // namespace

void compute_object_axes(Object &object, bool force) {
  // Both flags must be set for the axes to be kept; `force` recomputes them regardless.
  if (!force && object.axes.axes_valid && object.axes.origin_valid) return;
  object.axes = kInitialAxes;
  const std::optional<BoundingBox> box = object_bounds(object);
  // An object without bounds is left with the initial axes.
  if (!box) return;
  const auto &[low, high] = *box;
  const QdVector centre = (low + high) * 0.5f;
  const QdVector extent = high - low;
  for (int i = 0; i < 3; ++i) object.axes.frame.m[3][i] = component(centre, i);
  // Four fifths of half the longest side: a box of 10 by 4 by 2 gives 4.
  object.axes.scale = std::max({extent.x, extent.y, extent.z}) * 0.5f * 0.8f;
  object.axes.axes_valid = object.axes.origin_valid = 1;
}

void list_axes(const QdAxes &axes) {
  const char *const rows[] = {"X axis", "Y axis", "Z axis", "Origin"};
  for (int i = 0; i < 4; ++i) {
    print_text("\t\t\t%s = ", rows[i]);
    print_vector(row(axes.frame, i), true);
  }
  print_text("\t\t\tScale = %g\n", axes.scale);
  list_flag("Axes valid", axes.axes_valid);
  list_flag("Origin valid", axes.origin_valid);
  list_flag("Aligned to Global Axes", axes.aligned_to_global_axes);
}

void write_axes(BdfWriter &file, const QdAxes &axes) {
  // Must live to the end of the function, as its destructor writes the end header.
  const BdfWriter::Block block(file, 0x448);
  file.shorts(0x946, axes.axes_valid);
  file.shorts(0x948, axes.origin_valid);
  file.shorts(0x949, axes.aligned_to_global_axes);
  file.matrix(0x94A, axes.frame);
  file.floats(0x94D, axes.scale);
}

bool read_axes(BdfReader &file, QdAxes &axes) {
  // Packets that the file lacks leave their initial values.
  axes = kInitialAxes;
  return file.read_block("QV_Read_BDF_QdAxis()", 0x448, [&](uint16_t opcode) {
    switch (opcode) {
      case 0x946:
        axes.axes_valid = file.read_short();
        return true;
      case 0x948:
        axes.origin_valid = file.read_short();
        return true;
      case 0x949:
        axes.aligned_to_global_axes = file.read_short();
        return true;
      case 0x94A:
        axes.frame = file.read_matrix();
        return true;
      case 0x94D:
        axes.scale = file.read_float();
        return true;
    }
    return false;
  });
}

}  // namespace qv

void Qv_Init_QdAxes_Structure(QdAxes *axes) {
  *axes = qv::kInitialAxes;
}
