/*
 * Builds a sphere, or a wedge of one, from slices about the y axis crossed with bands from pole to
 * pole. Rendering fills the strip between each meridian and the one before; a closed wedge also
 * gets flat walls, fanned out from the centre. The scene file uses the block shared with the other
 * quadrics, to which write() and the constructor map the same members in opposite directions.
 */
#include "geometry/sphere.h"

#include "core/output.h"
#include "geometry/grid.h"
#include "geometry/primitive_command.h"
#include "scene/scene.h"

namespace qv {

Sphere::Sphere(const QuadricData &data)
    : Primitive(tok::SPHERE),
      centre(data.first_point),
      radius(data.radius),
      angle(data.angle),
      closed(data.closed),
      u_subdivisions(data.u_subdivisions),
      v_subdivisions(data.v_subdivisions) {}

void Sphere::write(BdfWriter &file) const {
  // The kind has to be given, because read_quadric() picks the class by it.
  write_quadric(file,
                {.kind = kind,
                 .first_point = centre,
                 .radius = radius,
                 .angle = angle,
                 .closed = closed,
                 .u_subdivisions = u_subdivisions,
                 .v_subdivisions = v_subdivisions},
                bounding_box);
}

void Sphere::render(PolygonSink &sink) {
  const auto &defaults = g_scene->opt.subdivisions;
  const int u = u_subdivisions >= 1 ? u_subdivisions : defaults.sphere_u;  // slices of a half turn
  const int v =
      v_subdivisions >= 1 ? v_subdivisions : defaults.sphere_v;  // bands, from pole to pole
  // A slice spans 180 / u degrees whatever the sweep, and the count is rounded down. With u = 12,
  // a sweep of 90 degrees gives 24 * 90 / 360 = 6 slices of 15 degrees.
  const int slices = static_cast<int>(2.0 * u * angle / 360);
  const bool walls = closed && angle < 360;
  const GridSample middle = {.position = centre};

  vec<CirclePoint> bands;
  bands.reserve(v + 1);
  // Computed once, as the bands are the same in every slice. Band 0 is the pole at +y, which is
  // why the texture's v counts down from 1.
  for (int j = 0; j <= v; ++j) bands.emplace_back(180.0 * j / v);

  GridRows rows(v + 1);
  for (int i = 0; i <= slices; ++i) {
    const CirclePoint turn(180.0 * i / u);
    for (int j = 0; j <= v; ++j) {
      const auto [cosine, sine] = bands[j];
      const QdVector normal = {sine * turn.cosine, cosine, -sine * turn.sine};
      rows.current[j] = {.position = centre + normal * radius,
                         .normal = normal,
                         .uv = {static_cast<float>(i) / slices, static_cast<float>(v - j) / v, 0},
                         .tangent_u = {-turn.sine, 0, -turn.cosine},
                         .tangent_v = {-cosine * turn.cosine, sine, cosine * turn.sine}};
    }
    for (int j = 0; i > 0 && j < v; ++j) {
      const GridSample *const old = &rows.previous[j], *const now = &rows.current[j];
      emit_cell(sink, old[0], old[1], now[1], now[0]);
      // The first wall needs row 0, which is the previous row only while i is 1. The two walls
      // face out of the wedge on opposite sides, hence the opposite order of their corners. With a
      // single slice both are made in the same pass.
      if (walls && i == 1) emit_cut(sink, {&middle, &old[1], &old[0]});
      if (walls && i == slices) emit_cut(sink, {&middle, &now[0], &now[1]});
    }
    rows.advance();
  }
}

void Sphere::list() const {
  print_text("\t\tSphere, spin angle = %g degrees,\n", angle);
  print_text("\t\t\tof radius %.2f at ", radius);
  print_vector(centre, true);
  if (u_subdivisions > 0) print_text("\t\t\twith a u subdivision override of %d\n", u_subdivisions);
  if (v_subdivisions > 0) print_text("\t\t\twith a v subdivision override of %d\n", v_subdivisions);
  if (closed) print_text("\t\t\tand the surface is closed\n");
  print_bounding_box(bounding_box);
}

void alloc_sphere(std::unique_ptr<Sphere> sphere) {
  const QdVector reach = {sphere->radius, sphere->radius, sphere->radius};
  sphere->bounding_box = {sphere->centre - reach, sphere->centre + reach};
  // For the first half turn, a sweep from +x towards -z never passes the centre's z. A half sphere
  // of radius 2 at z = 5 thus spans 3 to 5.
  if (sphere->angle <= 180) sphere->bounding_box->maximum.z = sphere->centre.z;
  add_primitive_entry(std::move(sphere));
}

bool define_sphere(Args &args) {
  auto sphere = std::make_unique<Sphere>();
  const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
    Code ignored;
    switch (keyword) {
      case kw_angle:
        return parse_sweep(args, sphere->angle);
      case kw_centervertex:
        return args.parse_vector(sphere->centre);
      case kw_closed:
        return args.parse_enabled(sphere->closed);
      case kw_radius:
        return args.parse_nonneg_float(sphere->radius);
      case kw_upaxis:
        // The sphere keeps no axis, so the argument is parsed and then dropped.
        return args.parse_axis(ignored);
      case kw_usubdiv:
        return parse_short(args, sphere->u_subdivisions);
      case kw_vsubdiv:
        return parse_short(args, sphere->v_subdivisions);
      default:
        return std::nullopt;
    }
  });
  if (complete) alloc_sphere(std::move(sphere));
  return complete;
}

}  // namespace qv
