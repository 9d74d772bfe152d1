/*
 * Defines, draws, lists and stores a flat rectangle across one axis. Drawing and the bounding box
 * both start from rectangle_corners(), so they agree on where the shape lies. A definition is
 * parsed into a fresh object, which gets its box and is added only once parsing is complete.
 * Reading a scene file takes the box from the file and returns the rectangle without adding it.
 */
#include "geometry/rectangle.h"
#include "core/choices.h"

#include <array>

#include "core/output.h"
#include "geometry/grid.h"
#include "geometry/primitive_command.h"
#include "geometry/primitive_fields.h"

namespace qv {

namespace {

/// Counter-clockwise as seen from the positive end of the axis.
std::array<QdVector, 4> rectangle_corners(const Rectangle &r) {
  // The sizes are halved because the corners lie on both sides of the centre. Across y, a width of
  // 4, a length of 2 and an offset of 3 around the origin give (-2, 3, 1), (2, 3, 1), (2, 3, -1)
  // and (-2, 3, -1). Corners 0 and 2 must stay opposite each other, since alloc_rectangle() spans
  // the box between them.
  const float w = r.width / 2, l = r.length / 2, o = r.offset;
  switch (r.axis) {
    case tok::X_AXIS:
      return {r.centre + QdVector{o, -l, w}, r.centre + QdVector{o, -l, -w},
              r.centre + QdVector{o, l, -w}, r.centre + QdVector{o, l, w}};
    case tok::Y_AXIS:
      return {r.centre + QdVector{-w, o, l}, r.centre + QdVector{w, o, l},
              r.centre + QdVector{w, o, -l}, r.centre + QdVector{-w, o, -l}};
    default:
      return {r.centre + QdVector{-w, -l, o}, r.centre + QdVector{w, -l, o},
              r.centre + QdVector{w, l, o}, r.centre + QdVector{-w, l, o}};
  }
}

}  // namespace

void Rectangle::render(PolygonSink &sink) {
  constexpr QdVector kCornerUv[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  const std::array<QdVector, 4> corners = rectangle_corners(*this);
  GridSample q[4];
  for (int i = 0; i < 4; ++i) {
    q[i].position = corners[reverse ? 3 - i : i];
    // Reversed, corners 3, 2, 1, 0 take the coordinates 2, 3, 0, 1. Each corner keeps its v while
    // its u is mirrored, so corner 0 changes from (0, 0) to (1, 0) and a texture is not mirrored
    // when seen from the other side.
    q[i].uv = kCornerUv[reverse ? (i + 2) % 4 : i];
  }
  QdVector u, v;
  vector_direction_distance(q[1].position, q[0].position, u);
  vector_direction_distance(q[3].position, q[0].position, v);
  for (GridSample &corner : q) {
    // In the reversed order both texture coordinates fall from q[0] towards q[1] and q[3], so the
    // signs flip to keep the tangents in the same relation to the texture.
    corner.tangent_u = reverse ? -u : u;
    corner.tangent_v = reverse ? -v : v;
  }
  emit_face(sink, {&q[0], &q[1], &q[2], &q[3]});
}

void Rectangle::list() const {
  print_text("\t\tRectangle:\n\t\t\tWidth = %g\n\t\t\tLength (height) = %g\n\t\t\tOffset = %g\n",
             width, length, offset);
  print_text("\t\t\tCentered at: ");
  print_vector(centre, true);
  print_text("\t\t\tAxis = ");
  print_token_word(axis);
  print_text("\n\t\t\tReverse = %s\n", on_off(reverse));
}

void alloc_rectangle(std::unique_ptr<Rectangle> rectangle) {
  const std::array<QdVector, 4> corners = rectangle_corners(*rectangle);
  rectangle->bounding_box = box_between(corners[0], corners[2]);
  add_primitive_entry(std::move(rectangle));
}

bool define_rectangle(Args &args) {
  auto rectangle = std::make_unique<Rectangle>();
  const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
    switch (keyword) {
      case kw_centervertex:
        return args.parse_vector(rectangle->centre);
      case kw_length:
        return args.parse_nonneg_float(rectangle->length);
      case kw_offset:
        return args.parse_float(rectangle->offset);
      case kw_reverse:
        return args.parse_enabled(rectangle->reverse);
      case kw_upaxis:
        return args.parse_axis(rectangle->axis);
      case kw_width:
        return args.parse_nonneg_float(rectangle->width);
      default:
        return std::nullopt;
    }
  });
  if (complete) alloc_rectangle(std::move(rectangle));
  return complete;
}

namespace {

void rectangle_fields(auto &f, auto &rectangle) {
  f.real(0x8ad, rectangle.width);
  f.real(0x8ae, rectangle.length);
  f.real(0x8af, rectangle.offset);
  f.vertex(0x8b0, rectangle.centre);
  f.flag(0x8b1, rectangle.reverse);
  f.code(0x8b2, rectangle.axis, kAxes, tok::X_AXIS);
}

}  // namespace

void Rectangle::write(BdfWriter &file) const {
  write_primitive_fields(file, kRectangleBlock, bounding_box,
                         [&](auto &f) { rectangle_fields(f, *this); });
}

std::unique_ptr<Primitive> read_rectangle(BdfReader &file, const char *caller) {
  auto rectangle = std::make_unique<Rectangle>();
  if (!read_primitive_fields(file, caller, kRectangleBlock, rectangle->bounding_box,
                             [&](auto &f) { rectangle_fields(f, *rectangle); })) {
    return nullptr;
  }
  return rectangle;
}

}  // namespace qv
