/*
 * Makes a surface by sweeping a spline about the y axis. Rendering evaluates the curve once, turns
 * it into one ring after another and joins each ring to the one before. The bounding box comes
 * from the control points when the surface is added, without evaluating the curve. In the scene
 * file the control points are repeated records beside the single fields.
 */
#include "geometry/revolve.h"
#include "core/choices.h"

#include "core/output.h"
#include "geometry/grid.h"
#include "scene/bdf_fields.h"
#include "scene/scene.h"

namespace qv {

void Revolve::render(PolygonSink &sink) {
  const auto &defaults = g_scene->opt.subdivisions;
  const int rings = rotation_subdivisions >= 1 ? rotation_subdivisions : defaults.revolve_rotation;
  vec<CurvePoint> curve = spline_curve(
      profile, basis, spline_subdivisions >= 1 ? spline_subdivisions : defaults.revolve_spline);
  if (curve.empty()) return;
  if (centered) {
    // This must follow the test for an empty curve, since the minimum is dereferenced. Curve
    // points with x from 2 to 5 move to 0 to 3; the tangents stay as they are, because a shift
    // does not change them.
    const auto nearest = std::ranges::min_element(
        curve, {}, [](const CurvePoint &point) { return point.position.x; });
    const double offset = nearest->position.x;
    for (CurvePoint &point : curve) point.position.x -= offset;
  }
  Vanishing vanishing;
  for (const QdVector &point : profile) vanishing.include({point.x, point.y, 0});

  const size_t last = curve.size() - 1;
  GridRows rows(curve.size());
  // There is one ring more than there are steps. After a full turn the last ring lies on the first
  // again but has u = 1 instead of 0, so the texture does not run backwards in the last cells.
  for (int k = 0; k <= rings; ++k) {
    const CirclePoint turn(static_cast<double>(angle) * k / rings);
    for (size_t i = 0; i <= last; ++i) {
      const Vector3d &p = curve[i].position, &t = curve[i].tangent;
      // The tangent is turned by a quarter within the profile's plane, then about the axis. A
      // rising curve with t = (0, 1) gives (1, 0, 0) at angle 0; a falling one gives the opposite
      // normal.
      const Vector3d outward = {t.y * turn.cosine, -t.x, -t.y * turn.sine};
      GridSample &sample = rows.current[i];
      sample.position = Vector3d(p.x * turn.cosine, p.y, -p.x * turn.sine).to_float();
      sample.normal = vanishing.direction(outward, {0, -1, 0});
      sample.uv = {static_cast<float>(k) / rings, static_cast<float>(i) / last, 0};
      sample.tangent_u = {-turn.sine, 0, -turn.cosine};
      sample.tangent_v = cross(sample.normal, sample.tangent_u);
      if (k > 0 && i > 0) {
        emit_cell(sink, rows.previous[i - 1], rows.current[i - 1], rows.current[i],
                  rows.previous[i], defaults.triangles);
      }
    }
    rows.advance();
  }
}

void Revolve::list() const {
  print_text("\t\tSurface of Revolution%s.\n", centered ? " (centered)" : "");
  print_text("\t\t\tAngle of rotation = %g degrees.\n", angle);
  print_text("\t\t\tSpline type = ");
  print_token_word(basis.type);
  print_text(". Tension = %g.\n", basis.first);
  if (rotation_subdivisions > 0) {
    print_text("\t\t\twith a rotation subdivision of %d\n", rotation_subdivisions);
  }
  if (spline_subdivisions > 0) {
    print_text("\t\t\twith a spline subdivision of %d\n", spline_subdivisions);
  }
  print_bounding_box(bounding_box);
  for (const QdVector &point : profile) {
    print_text("\t\t\tControl point %.4f %.4f\n", point.x, point.y);
  }
}

void alloc_revolve(std::unique_ptr<Revolve> revolve) {
  if (!revolve->profile.empty()) {
    std::optional<BoundingBox> drawn;
    for (const QdVector &point : revolve->profile) extend_box(drawn, point);
    const float left = drawn->minimum.x, right = drawn->maximum.x;
    // A centred curve starts at the axis, so its whole width is the radius. Otherwise points on
    // either side sweep out circles and the farthest counts. With x from -3 to 2 the radius is 5
    // or 3. The box covers a full turn whatever the angle.
    const float radius =
        revolve->centered ? right - left : std::max(std::abs(left), std::abs(right));
    BoundingBox box = {{-radius, drawn->minimum.y, -radius}, {radius, drawn->maximum.y, radius}};
    // Cardinal splines swing out between their control points.
    if (revolve->basis.type == tok::CARDINAL) box.enlarge();
    revolve->bounding_box = box;
  }
  add_primitive_entry(std::move(revolve));
}

// --- scene file ----------------------------------------------------------------------------------

namespace {

constexpr uint16_t kControlPoint = 0x906;

void revolve_fields(auto &f, auto &revolve) {
  f.code(0x902, revolve.basis.type, kCurveBases, tok::BETA2);
  f.flag(0x903, revolve.centered);
  f.real(0x904, revolve.basis.first);
  f.real(0x905, revolve.angle);
  f.number(0x86b, revolve.rotation_subdivisions);
  f.number(0x86c, revolve.spline_subdivisions);
}

}  // namespace

void Revolve::write(BdfWriter &file) const {
  const BdfWriter::Block block(file, kRevolveBlock);
  BdfFieldWriter fields(file);
  revolve_fields(fields, *this);
  for (const QdVector &point : profile) file.vertex(kControlPoint, point);
  file.bounding_box(bounding_box);
}

std::unique_ptr<Primitive> read_revolve(BdfReader &file, const char *caller) {
  auto revolve = std::make_unique<Revolve>();
  const bool whole = file.read_block(caller, kRevolveBlock, [&](uint16_t opcode) {
    if (opcode == kControlPoint) {
      // Points are appended as their records arrive, so the order of the records is the order
      // along the curve.
      revolve->profile.push_back(file.read_vertex());
      return true;
    }
    if (opcode == 2) {
      revolve->bounding_box = file.read_bounding_box();
      return true;
    }
    BdfFieldReader field(file, opcode);
    revolve_fields(field, *revolve);
    return field.found();
  });
  if (!whole) return nullptr;
  return revolve;
}

}  // namespace qv
