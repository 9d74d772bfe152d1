/*
 * Defines flat discs and rings, and turns them into faces. A definition fills a disc from its
 * keyword groups, then alloc_disc() checks the radii, sets the bounding box and adds it as a
 * primitive. Rendering sweeps a pair of points, inner and outer, about the normal and joins each
 * pair to the one before.
 */
#include "geometry/disc.h"

#include "core/output.h"
#include "core/report.h"
#include "geometry/grid.h"
#include "geometry/primitive_command.h"
#include "scene/scene.h"

namespace qv {

// Of the two radii in the data the first is the inner one; write() must keep the same order. An
// axis of 0 becomes the Y axis.
Disc::Disc(const QuadricData &data)
    : Primitive(tok::DISC),
      axis(data.axis ? data.axis : Code{tok::Y_AXIS}),
      centre(data.first_point),
      inner_radius(data.radius),
      outer_radius(data.second_radius),
      angle(data.angle),
      twist(data.twist),
      subdivisions(data.u_subdivisions) {}

void Disc::write(BdfWriter &file) const {
  write_quadric(file,
                {.kind = kind,
                 .axis = axis,
                 .first_point = centre,
                 .radius = inner_radius,
                 .second_radius = outer_radius,
                 .angle = angle,
                 .twist = twist,
                 .u_subdivisions = subdivisions},
                bounding_box);
}

void Disc::render(PolygonSink &sink) {
  // The number does not depend on the swept angle: 6 subdivisions give 24 segments, of 15 degrees
  // each in a full turn but of 3.75 in a quarter turn.
  const int segments = 4 * (subdivisions >= 1 ? subdivisions : g_scene->opt.subdivisions.disc);
  const bool full = !(inner_radius > 0);
  const float ratio = outer_radius != 0 ? inner_radius / outer_radius : 0;

  QdVector normal = {};
  // The axis tokens follow each other from X_AXIS, so the difference is the index of the
  // component.
  component(normal, axis - tok::X_AXIS) = 1;
  const SweepFrame frame(normal);
  // The directions at 0 degrees serve as tangents all over a disc whose texture lies flat.
  const auto [flat_u, flat_v] = frame.at(0);

  GridRows rows(2);
  for (int i = 0; i <= segments; ++i) {
    // Worked out afresh from the step number, so that rounding errors do not add up along the
    // sweep.
    const double degrees = static_cast<double>(angle) * i / segments;
    const auto [outward, onward] = frame.at(degrees);
    GridSample *const now = rows.current, *const old = rows.previous;
    now[0].position = full ? centre : centre + outward * inner_radius;
    now[1].position = centre + outward * outer_radius;
    if (twist) {
      const float u = static_cast<float>(i) / segments;
      // v runs from 1 at the inner edge to 0 at the outer one, which is why its tangent points
      // inwards.
      now[0].uv = {u, 1, 0};
      now[1].uv = {u, 0, 0};
      now[0].tangent_u = now[1].tangent_u = onward;
      now[0].tangent_v = now[1].tangent_v = -outward;
    } else {
      const CirclePoint turn(degrees);
      // The outer edge is a circle of radius 0.5 about the middle of the texture, and the inner
      // one is scaled by the ratio. With radii 1 and 2, the points at 0 degrees have u 0.75 and 1.
      now[0].uv = {0.5f + 0.5f * ratio * turn.cosine, 0.5f + 0.5f * ratio * turn.sine, 0};
      now[1].uv = {0.5f + 0.5f * turn.cosine, 0.5f + 0.5f * turn.sine, 0};
      now[0].tangent_u = now[1].tangent_u = flat_u;
      now[0].tangent_v = now[1].tangent_v = flat_v;
    }

    // Without vertex attributes a disc goes untextured, as curved surfaces do.
    const auto emit = [&](Corners corners) {
      sink.wants().vertex_attributes ? emit_face(sink, corners, &normal)
                                     : emit_surface(sink, corners);
    };
    // The first step only fills a row. Without a hole both inner points are the centre, so a
    // triangle is made instead of a quadrilateral, and its middle takes the mean of the two
    // tangents.
    if (i > 0 && full) {
      GridSample middle = old[0];
      middle.tangent_u = (old->tangent_u + now->tangent_u) * 0.5f;
      middle.tangent_v = (old->tangent_v + now->tangent_v) * 0.5f;
      emit({&middle, &old[1], &now[1]});
    } else if (i > 0) {
      emit({&old[0], &old[1], &now[1], &now[0]});
    }
    rows.advance();
  }
}

void Disc::list() const {
  print_text("\t\tDisc centered at ");
  print_vector4(vector_to_point(centre), true);
  print_text("\t\t\twith the surface normal parallel to the ");
  print_token_word(axis);
  print_text(" axis,\n\t\t\ta spin angle of %g degrees,\n", angle);
  print_text("\t\t\tand inner radius %.2f and outer radius %.2f,\n", inner_radius, outer_radius);
  print_text(twist ? "\t\t\tthe 2D texture is twisted around the disc,\n"
                   : "\t\t\tthe 2D texture lies flat across the disc,\n");
  if (subdivisions > 0) print_text("\t\t\twith a subdivision of %d\n", subdivisions);
}

void alloc_disc(std::unique_ptr<Disc> disc) {
  if (disc->inner_radius >= disc->outer_radius) {
    report(Severity::error, "ERR_DISC_RADIUS", "alloc_disc()");
    return;
  }
  QdVector reach = {disc->outer_radius, disc->outer_radius, disc->outer_radius};
  // The box gets a little thickness along the normal. It covers the full circle even if the sweep
  // is partial: outer radius 2 about Y reaches 2 in x and z, and 0.0001 in y.
  component(reach, disc->axis - tok::X_AXIS) = 0.0001f;
  disc->bounding_box = {disc->centre - reach, disc->centre + reach};
  add_primitive_entry(std::move(disc));
}

bool define_disc(Args &args) {
  auto disc = std::make_unique<Disc>();
  const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
    switch (keyword) {
      case kw_angle:
        return parse_sweep(args, disc->angle);
      case kw_centervertex:
        return args.parse_vector(disc->centre);
      case kw_innerradius:
        return args.parse_nonneg_float(disc->inner_radius);
      case kw_outerradius:
        return args.parse_nonneg_float(disc->outer_radius);
      case kw_subdiv:
        return parse_short(args, disc->subdivisions);
      case kw_twist:
        return args.parse_enabled(disc->twist);
      case kw_upaxis:
        return args.parse_axis(disc->axis);
      default:
        return std::nullopt;
    }
  });
  if (complete) alloc_disc(std::move(disc));
  // Tells whether the arguments were parsed, even if alloc_disc() then dropped the disc for its
  // radii.
  return complete;
}

}  // namespace qv
