/*
 * Defines, draws, lists and stores cones and cylinders, which share one shape: a side between a
 * base circle and an apex circle, with caps and walls if asked for. Arguments are read into a new
 * cone, and alloc_cone() checks its measures, places the apex and the bounding box and adds it to
 * the object. Drawing goes around the axis spoke by spoke, keeping the last spoke so that each
 * step can be joined to it. An apex radius of 0 makes the shape pointed, which turns the walls
 * into triangles and leaves out the upper cap.
 */
#include "geometry/cone.h"

#include "core/output.h"
#include "core/report.h"
#include "geometry/grid.h"
#include "geometry/primitive_command.h"
#include "scene/scene.h"

namespace qv {

// The second radius in the data counts for cylinders only; a cone gets 0, which render() takes as
// the sign of a point.
Cone::Cone(const QuadricData &data)
    : Primitive(data.kind),
      axis(data.axis),
      base(data.first_point),
      apex(data.second_point),
      base_radius(data.radius),
      apex_radius(data.kind == tok::CYLINDER ? data.second_radius : 0),
      angle(data.angle),
      capped(data.capped),
      closed(data.closed),
      subdivisions(data.u_subdivisions) {}

void Cone::write(BdfWriter &file) const {
  write_quadric(file,
                {.kind = kind,
                 .axis = axis,
                 .first_point = base,
                 .second_point = apex,
                 .radius = base_radius,
                 .second_radius = apex_radius,
                 .angle = angle,
                 .closed = closed,
                 .capped = capped,
                 .u_subdivisions = subdivisions},
                bounding_box);
}

void Cone::render(PolygonSink &sink) {
  const auto &defaults = g_scene->opt.subdivisions;
  const int default_subdivisions = kind == tok::CONE ? defaults.cone : defaults.cylinder;
  // The count does not shrink with the angle: a subdivision of 8 gives 32 segments, each 11.25
  // degrees wide in a full turn and about 2.8 in a quarter.
  const int segments = 4 * (subdivisions >= 1 ? subdivisions : default_subdivisions);
  // A full turn leaves no gap to close.
  const bool walls = closed && angle < 360;
  const bool pointed = apex_radius == 0;

  QdVector up;
  const float height = std::max(vector_direction_distance(apex, base, up), 0.0f);
  const QdVector down = -up;
  const SweepFrame frame(up);
  // How far the side's normal leans towards the axis. Radii 1 and 0 at height 1 give 45 degrees,
  // so the normal is outward and up in equal parts; equal radii give 0, a normal straight outward.
  // atan2 also copes with a height of 0.
  const double slope = std::atan2(base_radius - apex_radius, height);
  const auto cosine = static_cast<float>(std::cos(slope));
  const auto sine = static_cast<float>(std::sin(slope));

  // The flat parts have no tangents of their own and take those of the side.
  const auto emit_wall = [&](Corners corners) { emit_cut(sink, corners, nullptr, true); };
  const auto emit_cap = [&](Corners corners, const QdVector &normal) {
    if (sink.wants().vertex_attributes) {
      emit_cut(sink, corners, &normal, true);
    } else {
      emit_surface(sink, corners);
    }
  };

  GridSample bottom = {.position = base}, top = {.position = apex};
  GridRows rows(2);
  // One spoke more than there are segments: the first only fills a row. In a full turn the last
  // lies on the first, but has its own texture coordinate of 1 where the first has 0.
  for (int i = 0; i <= segments; ++i) {
    const auto [outward, onward] = frame.at(static_cast<double>(angle) * i / segments);
    GridSample *const now = rows.current, *const old = rows.previous;
    now[0] = {.position = base + outward * base_radius,
              .normal = outward * cosine + up * sine,
              .uv = {static_cast<float>(i) / segments, 0, 0},
              .tangent_u = onward,
              .tangent_v = up * cosine - outward * sine};
    // The side is straight, so normal and tangents are the same at both ends of a spoke.
    now[1] = now[0];
    now[1].position = apex + outward * apex_radius;
    now[1].uv.y = 1;
    bottom.tangent_u = top.tangent_u = onward;
    bottom.tangent_v = top.tangent_v = now->tangent_v;

    if (i > 0) {
      emit_surface(sink, {&now[0], &now[1], &old[1], &old[0]});
      // The wall at the start needs spoke 0, which is in the previous row when i is 1. The one at
      // the end uses the current row, with its corners the other way round, so that the two face
      // away from each other.
      if (walls && i == 1) {
        if (pointed) {
          emit_wall({&bottom, &old[0], &top});
        } else {
          emit_wall({&bottom, &old[0], &old[1], &top});
        }
      }
      if (walls && i == segments) {
        if (pointed) {
          emit_wall({&now[0], &bottom, &top});
        } else {
          emit_wall({&now[0], &bottom, &top, &now[1]});
        }
      }
      // The caps are fans around the centres, one triangle for each segment. They list the two
      // spokes in opposite orders because one faces down and the other up.
      if (capped) emit_cap({&now[0], &old[0], &bottom}, down);
      if (capped && !pointed) emit_cap({&old[1], &now[1], &top}, up);
    }
    // The current spoke becomes the previous one for the next pass.
    rows.advance();
  }
}

void Cone::list() const {
  print_text("\t\t%s, spin angle = %g degrees\n", kind == tok::CONE ? "Cone" : "Cylinder", angle);
  print_text("\t\t\tAxis = ");
  print_token_word(axis);
  print_text("\n");
  print_bounding_box(bounding_box);
  if (closed) print_text("\t\t\tSurface is closed\n");
  print_text("\t\t\tBase at ");
  print_vector4(vector_to_point(base), false);
  print_text(" of radius %.2f\n\t\t\tApex at ", base_radius);
  print_vector4(vector_to_point(apex), false);
  print_text(" of radius %.2f\n", apex_radius);
  if (capped) print_text("\t\t\twith capped ends,\n");
  if (subdivisions > 0) print_text("\t\t\twith a subdivision of %d\n", subdivisions);
}

void alloc_cone(std::unique_ptr<Cone> cone, float length) {
  constexpr char kCaller[] = "alloc_cylcone()";
  constexpr double kSmallest = 1e-6;
  // The absolute value lets a negative length through, which puts the apex on the other side of
  // the base.
  if (std::fabs(length) < kSmallest) {
    report(Severity::error, "ERR_CAL_2SMALL", kCaller);
  } else if (std::fabs(cone->base_radius) < kSmallest) {
    report(Severity::error, "ERR_CBR_2SMALL", kCaller);
  } else if (cone->kind == tok::CYLINDER && std::fabs(cone->apex_radius) < kSmallest) {
    report(Severity::error, "ERR_CAR_2SMALL", kCaller);
  } else if (cone->base_radius < cone->apex_radius) {
    report(Severity::error, "ERR_CONE_RADIUS", kCaller);
  } else {
    // The codes of the three axes follow one another, so this gives 0, 1 or 2.
    const int axis = cone->axis - tok::X_AXIS;
    cone->apex = cone->base;
    component(cone->apex, axis) += length;

    // The base radius is enough, as the apex is no wider. A base at the origin with radius 1 and
    // length 2 along y gives a box from (-1, 0, -1) to (1, 2, 1). A partial sweep gets the box of
    // the full turn.
    QdVector reach = {cone->base_radius, cone->base_radius, cone->base_radius};
    component(reach, axis) = 0;
    BoundingBox box = box_between(cone->base, cone->apex);
    cone->bounding_box = {box.minimum - reach, box.maximum + reach};
    add_primitive_entry(std::move(cone));
  }
}

namespace {

bool define_kind(Args &args, Code kind) {
  auto cone = std::make_unique<Cone>(kind);
  float length = 1;
  const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
    switch (keyword) {
      case kw_angle:
        return parse_sweep(args, cone->angle);
      case kw_apexradius:
        // For a cone this keyword gets the same answer as an unknown one.
        if (kind == tok::CONE) return std::nullopt;
        return args.parse_nonneg_float(cone->apex_radius);
      case kw_baseradius:
        return args.parse_nonneg_float(cone->base_radius);
      case kw_basevertex:
        return args.parse_vector(cone->base);
      case kw_capped:
        return args.parse_enabled(cone->capped);
      case kw_closed:
        return args.parse_enabled(cone->closed);
      case kw_length:
        return args.parse_float(length);
      case kw_subdiv:
        return parse_short(args, cone->subdivisions);
      case kw_upaxis:
        return args.parse_axis(cone->axis);
      default:
        return std::nullopt;
    }
  });
  // Only now are base, axis and length final, since the keywords may come in any order. A cone
  // that is dropped for its measures has been reported, and the answer is still true.
  if (complete) alloc_cone(std::move(cone), length);
  return complete;
}

}  // namespace

bool define_cone(Args &args) {
  return define_kind(args, tok::CONE);
}
bool define_cylinder(Args &args) {
  return define_kind(args, tok::CYLINDER);
}

}  // namespace qv
