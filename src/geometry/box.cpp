/*
 * Defines, draws, lists, saves and loads boxes and prisms, which share one shape and differ in
 * their table of faces. A script's definition goes through define_kind() to alloc_box(), which
 * sets the bounds and adds the solid to the object. Render() then scales the unit corners of each
 * selected face and emits it as a polygon. One list of fields serves both saving and loading, so
 * the two can't drift apart.
 */
#include "geometry/box.h"

#include "core/output.h"
#include "geometry/grid.h"
#include "geometry/primitive_command.h"
#include "geometry/primitive_fields.h"

namespace qv {

namespace {

// A cube of size 1 around the origin: 0 to 3 are the front corners, 4 to 7 those behind them.
constexpr QdVector kCorners[] = {
    {-0.5f, -0.5f, 0.5f},  {0.5f, -0.5f, 0.5f},  {0.5f, 0.5f, 0.5f},  {-0.5f, 0.5f, 0.5f},
    {-0.5f, -0.5f, -0.5f}, {0.5f, -0.5f, -0.5f}, {0.5f, 0.5f, -0.5f}, {-0.5f, 0.5f, -0.5f},
    {0, 0.5f, 0.5f},       {0, 0.5f, -0.5f},  // the ridge of a prism
};

// Corners run counterclockwise seen from outside, starting at the lower left of the texture.
struct BoxFace {
  int8_t corners[4];  ///< a triangle ends in -1
  QdVector normal;
};

// A face's place in the table is its bit in the face selection, so the order must stay.
constexpr BoxFace kBoxFaces[] = {
    {{0, 1, 2, 3}, {0, 0, 1}},  {{1, 5, 6, 2}, {1, 0, 0}}, {{4, 0, 3, 7}, {-1, 0, 0}},
    {{5, 4, 7, 6}, {0, 0, -1}}, {{3, 2, 6, 7}, {0, 1, 0}}, {{1, 0, 4, 5}, {0, -1, 0}},
};
// A prism has no top. The empty entry keeps the bottom at bit 5, as in a box.
constexpr BoxFace kPrismFaces[] = {
    {{0, 1, 8, -1}, {0, 0, 1}},  {{1, 5, 9, 8}, {1, 0.5f, 0}}, {{4, 0, 8, 9}, {-1, 0.5f, 0}},
    {{5, 4, 9, -1}, {0, 0, -1}}, {{-1, -1, -1, -1}, {}},       {{1, 0, 4, 5}, {0, -1, 0}},
};

void emit_box_face(PolygonSink &sink, const Box &box, const BoxFace &face) {
  constexpr QdVector kCornerUv[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  const bool triangle = face.corners[3] < 0;
  GridSample q[4];
  for (int k = 0; k < (triangle ? 3 : 4); ++k) {
    const QdVector &corner = kCorners[face.corners[k]];
    q[k].position =
        box.centre + QdVector{corner.x * box.width, corner.y * box.height, corner.z * box.length};
    q[k].uv = kCornerUv[k];
  }
  // The tip sits above the middle of the base, in the texture too.
  if (triangle) q[2].uv.x = 0.5f;

  // All corners share the tangents of the flat face. In a triangle, v follows the line between the
  // middle of the base and the tip, as both its sides are slanted.
  if (sink.wants().tangents) {
    const QdVector middle = (q[0].position + q[1].position) * 0.5f;
    QdVector u, v;
    vector_direction_distance(q[1].position, q[0].position, u);
    if (triangle) {
      vector_direction_distance(q[2].position, middle, v);
    } else {
      vector_direction_distance(q[3].position, q[0].position, v);
    }
    for (GridSample &corner : q) {
      corner.tangent_u = u;
      corner.tangent_v = v;
    }
  }

  // The table holds the normals at size 1, which the size turns when the face is slanted. A height
  // below 0, which scripts may give, turns the solid upside down and its corners round.
  const bool mirrored = box.height < 0;
  // A slanted normal scales inversely to the size, so x takes the height and y the width. For a
  // prism of width 2 and height 1, (1, 0.5, 0) becomes (1, 1, 0) and then (0.707, 0.707, 0).
  const float x = face.normal.x * std::abs(box.height);
  const float y = face.normal.y * (mirrored ? -box.width : box.width);
  const float scale = std::hypot(x, y, face.normal.z);
  const QdVector normal = {x / scale, y / scale, face.normal.z / scale};
  // A size of 0 can leave no normal, as for the right side at height 0; dividing by that scale
  // would give NaN.
  const QdVector *const plane = scale > 0 ? &normal : nullptr;
  // A mirrored face lists its corners backwards, which keeps them counterclockwise from outside.
  if (triangle) {
    emit_face(sink, {&q[mirrored ? 2 : 0], &q[1], &q[mirrored ? 0 : 2]}, plane);
  } else if (mirrored) {
    emit_face(sink, {&q[3], &q[2], &q[1], &q[0]}, plane);
  } else {
    emit_face(sink, {&q[0], &q[1], &q[2], &q[3]}, plane);
  }
}

}  // namespace

void Box::render(PolygonSink &sink) {
  const int selected = faces ? faces : 0x3f;
  for (int i = 0; i < 6; ++i) {
    const BoxFace &face = kind == tok::BOX ? kBoxFaces[i] : kPrismFaces[i];
    // A selection of 0x11 draws front and top of a box, but only the front of a prism, whose top
    // entry starts with -1.
    if (selected >> i & 1 && face.corners[0] >= 0) emit_box_face(sink, *this, face);
  }
}

void Box::list() const {
  print_text("\t\t%s: Width = %.2f, height = %.2f, depth = %.2f\n",
             kind == tok::BOX ? "Box" : "Prism", width, height, length);
  print_text("\t\t\tLocated at: ");
  print_vector(centre, true);
  print_text("\t\t\tFace select mask (in hex) = %x\n", static_cast<unsigned>(faces));
  print_bounding_box(bounding_box);
}

// Takes over the box. Its centre and size must be final, as the bounds are computed here once.
void alloc_box(std::unique_ptr<Box> box) {
  const QdVector half = QdVector{box->width, box->height, box->length} * 0.5f;
  box->bounding_box = box_between(box->centre - half, box->centre + half);
  add_primitive_entry(std::move(box));
}

namespace {

// Nullopt marks a keyword that is not one of a box, false a value that failed to parse. An
// incomplete definition adds nothing, and the box is freed on return.
bool define_kind(Args &args, Code kind) {
  auto box = std::make_unique<Box>(kind);
  const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
    switch (keyword) {
      case kw_centervertex:
        return args.parse_vector(box->centre);
      case kw_faceselect: {
        int32_t faces;
        if (!args.parse_nonneg_long(faces)) return false;
        box->faces = static_cast<int16_t>(faces);
        return true;
      }
      case kw_height:
        return args.parse_nonneg_float(box->height);
      case kw_length:
        return args.parse_nonneg_float(box->length);
      case kw_width:
        return args.parse_nonneg_float(box->width);
      default:
        return std::nullopt;
    }
  });
  if (complete) alloc_box(std::move(box));
  return complete;
}

}  // namespace

bool define_box(Args &args) {
  return define_kind(args, tok::BOX);
}
bool define_prism(Args &args) {
  return define_kind(args, tok::PRISM);
}

namespace {

// Works for writing and reading alike, depending on f. The numbers identify the fields in saved
// files, so changing one would make existing files unreadable.
void box_fields(auto &f, auto &kind, auto &shape) {
  static constexpr TokenCode kKinds[] = {{kw_box, tok::BOX, 4}, {kw_prism, tok::PRISM, 5}};
  f.code(0x8c4, kind, kKinds, tok::BOX);
  f.vertex(0x8c5, shape.centre);
  f.real(0x8c6, shape.width);
  f.real(0x8c7, shape.height);
  f.real(0x8c8, shape.length);
  f.number(0x8c9, shape.faces);
}

}  // namespace

void Box::write(BdfWriter &file) const {
  write_primitive_fields(file, kBoxBlock, bounding_box,
                         [&](auto &f) { box_fields(f, kind, *this); });
}

// Returns null when reading fails or the kind is still 0. The bounds are those read from the file,
// not computed anew as in alloc_box().
std::unique_ptr<Primitive> read_box(BdfReader &file, const char *caller) {
  Code kind = 0;
  BoxShape shape;
  std::optional<BoundingBox> bounding_box;
  if (!read_primitive_fields(file, caller, kBoxBlock, bounding_box,
                             [&](auto &f) { box_fields(f, kind, shape); }) ||
      !kind) {
    return nullptr;
  }
  auto box = std::make_unique<Box>(kind, shape);
  box->bounding_box = bounding_box;
  return box;
}

}  // namespace qv
