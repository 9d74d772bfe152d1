/*
 * Defines, draws and stores superquadrics, whose sections range from square through round to
 * pinched. A sample starts on a unit shape given by two angles and two exponents, then is twisted,
 * tapered and scaled, in that order. Rendering walks rows of samples from the lowest v to the
 * highest, joins each to the row before, and has CutFaces close what partial ranges leave open.
 * settle() has to run before a shape is drawn, so both alloc_superquadric() and
 * read_superquadric() call it.
 */
#include "geometry/superquadric.h"
#include "core/choices.h"

#include <numbers>

#include "core/output.h"
#include "core/report.h"
#include "geometry/grid.h"
#include "geometry/primitive_command.h"
#include "geometry/primitive_fields.h"
#include "geometry/spline.h"
#include "scene/scene.h"

namespace qv {

double sq_signed_power(double x, double e) {
  constexpr double kZero = 1e-6;
  const double size = std::abs(x);
  double power;
  // The order of the tests matters: an exponent near 0 gives a size of 1 even for x = 0. After
  // that, tiny sizes count as 0. The computed sine of pi is about 1e-16, which to the power 0.1
  // would be a visible 0.025, and a negative exponent would make it huge.
  if (std::abs(e) <= kZero) {
    power = 1;
  } else if (size < kZero) {
    power = 0;
  } else {
    power = e == 1 ? size : std::pow(size, e);
  }
  // The sign is put back last: -0.25 with an exponent of 0.5 gives -0.5.
  return std::copysign(power, x);
}

namespace {

constexpr double kPi = std::numbers::pi;

/// The distance of the tube's middle from the axis, before the scale.
double tube_distance(const Superquadric &q) {
  // The scale is applied to the finished point, so the radius is divided by it beforehand. A
  // radius of 10 with scales of 3 along x and 4 along z gives 10 / 5 = 2. This relies on settle()
  // having made the scales positive.
  return q.model == tok::TOROID ? q.radius / std::hypot(q.scale.x, q.scale.z) : 0;
}

QdVector direction(const Vector3d &v, const QdVector &otherwise) {
  const double length = std::sqrt(dot(v, v));
  return length > 0 && std::isfinite(length) ? (v * (1 / length)).to_float() : otherwise;
}

/// Evaluates points of the surface.
class SuperquadricShape {
 public:
  // Twist and taper are halved because finish() multiplies them by y + 1, which runs from 0 at the
  // bottom to 2 at the top. A twist of 90 degrees becomes pi / 4, so the top turns by pi / 2 and
  // the bottom not at all. A taper of 1 gives a width of 0 at the bottom, 0.5 in the middle and 1
  // at the top.
  SuperquadricShape(const Superquadric &q, const PolygonWants &wants)
      : has_directions_(wants.vertex_attributes || wants.tangents),
        e1_(usable(q.e1)),
        e2_(usable(q.e2)),
        distance_(tube_distance(q)),
        half_twist_(q.twist * kPi / 360),
        half_taper_(q.taper / 2.0),
        scale_(q.scale) {}

  double e1() const { return e1_; }
  double e2() const { return e2_; }

  /// A point from its angles about the axis and above the middle, in radians.
  void tessellate_superquadric(double theta, double phi, GridSample &out) const {
    const double sine = std::sin(phi), cosine = std::cos(phi);
    const Around around(*this, theta);
    Vector3d p = around.outward * (sq_signed_power(cosine, e1_) + distance_);
    p.y = sq_signed_power(sine, e1_);
    // The derivatives up to positive factors, which would vanish or have no limit on the axes.
    Vector3d v = around.outward * -sq_signed_power(sine, 2 - e1_);
    // Dividing the derivative by phi by e1 |sine * cosine|^(e1 - 1) leaves sine and cosine with
    // the exponent 2 - e1. For e1 = 1 this is the plain circle's (-sine, cosine).
    v.y = sq_signed_power(cosine, 2 - e1_);
    finish(p, around.onward, v, out);
  }

  /// The middle of a torus's tube.
  QdVector centre_circle(double theta) const {
    GridSample out;
    finish(Around(*this, theta).outward * distance_, {}, {}, out);
    return out.position;
  }

 private:
  /// With exactly 2, corners have no direction to either side.
  static double usable(float e) { return e >= 2 && e < 2.01f ? 2.01 : e; }

  struct Around {
    Around(const SuperquadricShape &shape, double theta) {
      const double sine = std::sin(theta), cosine = std::cos(theta), e = shape.e2_;
      outward = {sq_signed_power(cosine, e), 0, sq_signed_power(sine, e)};
      // The derivative is reduced in the same way as v, then negated so that it runs from +x
      // towards -z: with e = 1 and theta = 0 it is (0, 0, -1).
      onward = {sq_signed_power(sine, 2 - e), 0, -sq_signed_power(cosine, 2 - e)};
    }
    Vector3d outward;
    Vector3d onward;  ///< against theta, as u runs
  };

  /// Twists, tapers and scales a point with its directions.
  void finish(Vector3d p, Vector3d u, Vector3d v, GridSample &out) const {
    const bool bottom = p.y < 0;
    if (half_twist_ != 0) {
      const double angle = half_twist_ * (p.y + 1);
      const double sine = std::sin(angle), cosine = std::cos(angle);
      const auto rotate = [&](Vector3d &d) {
        d = {d.x * cosine + d.z * sine, d.y, d.z * cosine - d.x * sine};
      };
      rotate(p);
      rotate(u);
      rotate(v);
      // Higher points are turned further, so a step along v also moves sideways. The added term
      // uses the turned p and must come after rotate(p). u needs none, because its y is 0.
      v += Vector3d(p.z, 0, -p.x) * (half_twist_ * v.y);
    }
    if (half_taper_ != 0) {
      const double width = half_taper_ * (p.y + 1);
      // By the product rule, v gains a part from the width's growth with height. It needs p before
      // the taper, so v comes first. For u the width would be a mere factor that leaves its
      // direction alone.
      v = {v.x * width + p.x * half_taper_ * v.y, v.y, v.z * width + p.z * half_taper_ * v.y};
      p = {p.x * width, p.y, p.z * width};
    }
    const auto scaled = [&](const Vector3d &d) {
      return Vector3d(d.x * scale_.x, d.y * scale_.y, d.z * scale_.z);
    };
    out.position = scaled(p).to_float();
    if (!has_directions_) return;
    u = scaled(u);
    v = scaled(v);
    // The tangents are scaled first and crossed afterwards, because unequal scales applied to a
    // finished normal would tilt it off the perpendicular. Where the cross product vanishes, the
    // lower half falls back to straight down and the rest to straight up.
    out.normal = direction(cross(u, v), {0, bottom ? -1.0f : 1.0f, 0});
    out.tangent_u = direction(u, {0, 1, 0});
    out.tangent_v = direction(v, {0, 1, 0});
  }

  bool has_directions_;
  double e1_, e2_, distance_, half_twist_, half_taper_;
  Vector3d scale_;
};

/// Faces of the cuts that partial ranges leave.
class CutFaces {
 public:
  CutFaces(const Superquadric &q, const SuperquadricShape &shape, const vec<double> &thetas)
      : cuts_u_(q.closed && !q.u.is_full()),
        cuts_first_(q.closed && !q.v.is_full()),
        cuts_last_(cuts_first_),
        last_(thetas.size() - 1) {
    if (q.model != tok::TOROID) {
      // At a pole there is nothing to close.
      cuts_first_ &= !q.v.starts_full();
      cuts_last_ &= !q.v.ends_full();
      return;
    }
    // An empty middle_ later tells the emitting methods that the shape is no torus. They test the
    // cut flags first, so a torus that leaves here without cuts is not mistaken for another shape.
    if (!cuts_u_ && !cuts_first_) return;
    for (const double theta : thetas) middle_.emplace_back().position = shape.centre_circle(theta);
  }

  /// Closes the first row from below, or the last one from above.
  void emit_end_of_rows(PolygonSink &sink, const GridSample *row, bool first) const {
    if (!(first ? cuts_first_ : cuts_last_)) return;
    for (size_t i = 0; i < last_; ++i) {
      // The two ends face opposite ways, so each pair of corners is exchanged for the last row.
      const GridSample &a = row[first ? i : i + 1], &b = row[first ? i + 1 : i];
      if (middle_.empty()) {
        // Twist and taper leave y alone, so a row has a single height and its triangles meet in
        // one point on the axis, forming a flat cap.
        const GridSample axis = on_axis(a);
        emit_cut(sink, {&a, &b, &axis});
      } else {
        emit_cut(sink, {&a, &b, &middle_[first ? i + 1 : i], &middle_[first ? i : i + 1]});
      }
    }
  }

  /// Closes the sides between two rows.
  void emit_sides(PolygonSink &sink, const GridSample *below, const GridSample *above) const {
    if (!cuts_u_) return;
    if (middle_.empty()) {
      const GridSample low = on_axis(below[0]), high = on_axis(above[0]);
      emit_cut(sink, {&below[0], &low, &high, &above[0]});
      emit_cut(sink, {&low, &below[last_], &above[last_], &high});
    } else {
      emit_cut(sink, {&above[0], &below[0], &middle_[0]});
      emit_cut(sink, {&below[last_], &above[last_], &middle_[last_]});
    }
  }

 private:
  static GridSample on_axis(const GridSample &sample) {
    return {.position = {0, sample.position.y, 0}};
  }

  bool cuts_u_, cuts_first_, cuts_last_;
  size_t last_;
  vec<GridSample> middle_;  ///< of a torus's tube
};

}  // namespace

void Superquadric::render(PolygonSink &sink) {
  const auto &defaults = g_scene->opt.subdivisions;
  const SuperquadricShape shape(*this, sink.wants());
  const bool smooth = sink.wants().vertex_attributes;
  // Pinched shapes need more steps to look smooth.
  constexpr double kPinched = 2.01;
  // An exponent of 2 is used as 2.01, which is not above the limit, so only stronger pinching
  // triples the steps.
  const int u_steps = (u_subdivisions >= 1 ? u_subdivisions : defaults.superquadric_u) *
                      (smooth && shape.e2() > kPinched ? 3 : 1);
  const int v_steps = (v_subdivisions >= 1 ? v_subdivisions : defaults.superquadric_v) *
                      (smooth && shape.e1() > kPinched ? 3 : 1);
  const double u_step = (double{u.maximum} - u.minimum) / u_steps;
  const double v_step = (double{v.maximum} - v.minimum) / v_steps;

  vec<double> thetas(u_steps + 1);
  // The middle of the range, u = 0.5, lies at theta = 0, and 0 to 1 runs from -pi to pi. A range
  // of 0.25 to 0.75 covers -pi / 2 to pi / 2.
  for (int i = 0; i <= u_steps; ++i) thetas[i] = 2 * kPi * (u.minimum + i * u_step - 0.5);
  const CutFaces cuts(*this, shape, thetas);

  GridRows rows(thetas.size());
  for (int j = 0; j <= v_steps; ++j) {
    const double at_v = v.minimum + j * v_step;
    // v spans half a turn from pole to pole, but a full turn around a tube: 0.75 gives pi / 4 or
    // pi / 2.
    const double phi = (model == tok::TOROID ? 2 : 1) * kPi * (at_v - 0.5);
    for (int i = 0; i <= u_steps; ++i) {
      GridSample &sample = rows.current[i];
      if (i == u_steps && u.is_full()) {
        // Copying column 0 makes both edges of the seam identical, where evaluating -pi and pi
        // separately would leave that to rounding. The texture coordinates are set after the copy,
        // so this edge still gets u = 0 against the 1 of column 0.
        sample = rows.current[0];
      } else {
        shape.tessellate_superquadric(thetas[i], phi, sample);
      }
      sample.uv = {static_cast<float>(u.maximum - i * u_step), static_cast<float>(at_v), 0};
      if (i == 0 || j == 0) continue;
      const Corners corners = {&rows.previous[i], &rows.previous[i - 1], &rows.current[i - 1],
                               &sample};
      smooth ? emit_surface(sink, corners) : emit_cut(sink, corners, nullptr, true);
    }
    // Caps use the row just filled and sides also the one before it, so both must be made before
    // advance().
    if (j == 0 || j == v_steps) cuts.emit_end_of_rows(sink, rows.current, j == 0);
    if (j > 0) cuts.emit_sides(sink, rows.previous, rows.current);
    rows.advance();
  }
}

void Superquadric::list() const {
  print_text("\t\tSuperquadric ");
  print_token_word(model);
  print_text("\n");
  print_bounding_box(bounding_box);
  if (model == tok::TOROID) print_text("\t\t\tRadius = %g\n", radius);
  const auto list_subdivisions = [](const char *name, int count) {
    if (count < 1) {
      print_text("\t\t\tSubdiv. in %s set by global subdiv parameter\n", name);
    } else {
      print_text("\t\t\tSubdivisions in %s = %d\n", name, count);
    }
  };
  list_subdivisions("U", u_subdivisions);
  list_subdivisions("V", v_subdivisions);
  print_text("\t\t\te1 = %g, e2 = %g\n", e1, e2);
  print_text("\t\t\tTwist = %g degrees, taper = %g\n", twist, taper);
  print_text("\t\t\tu min = %g, u max = %g\n", u.minimum, u.maximum);
  print_text("\t\t\tv min = %g, v max = %g\n", v.minimum, v.maximum);
  print_text("\t\t\tScale factors = %g, %g, %g\n", scale.x, scale.y, scale.z);
  if (closed) print_text("\t\t\tSurface will be closed\n");
}

// --- definition ----------------------------------------------------------------------------------

namespace {

using RangeLabel = ReportLabel<const char *>;

void check_range(const char *caller, Superquadric::Range &range, RangeLabel out_of_bounds,
                 RangeLabel reversed) {
  // These are copies, so the second test still sees the original values after a reset, and a range
  // from -1 to -2 is reported twice. Both tests are negated so that a value that is not a number
  // fails too.
  const auto [minimum, maximum] = range;
  if (!(minimum >= 0 && maximum <= 1)) {
    report(Severity::error, out_of_bounds, caller);
    range = {};
  }
  if (!(minimum <= maximum)) {
    report(Severity::error, reversed, caller);
    range = {};
  }
}

/// Corrects what is out of range and works out the box.
void settle(const char *caller, Superquadric &q) {
  if (!(q.taper >= 0)) {
    report(Severity::error, "ERR_SUP_TAPER", caller);
    q.taper = 0;
  }
  if (!(q.scale.x > 0 && q.scale.y > 0 && q.scale.z > 0)) {
    report(Severity::error, "ERR_SUP_SCALE", caller);
    q.scale = {1, 1, 1};
  }
  check_range(caller, q.u, "ERR_SUP_UMIN", "ERR_SUP_UMINMAX");
  check_range(caller, q.v, "ERR_SUP_VMIN", "ERR_SUP_VMINMAX");

  // The scale has to be corrected before this, as tube_distance() divides by it. A torus with a
  // radius of 10 and a scale of (3, 1, 4) has a width of 3, so its box reaches 9 along x and 12
  // along z. The taper counts in full because it is the factor at the top, the widest place.
  // Partial ranges do not shrink the box.
  double width = 1 + tube_distance(q);
  if (q.taper != 0) width *= q.taper;
  // The corners of square sections reach farther when they turn.
  if (q.twist != 0 && q.e2 < 1) width *= std::numbers::sqrt2;
  const auto reach = static_cast<float>(width);
  const QdVector corner = {q.scale.x * reach, q.scale.y, q.scale.z * reach};
  q.bounding_box = {-corner, corner};
}

}  // namespace

void alloc_superquadric(std::unique_ptr<Superquadric> superquadric) {
  settle("alloc_superquadric()", *superquadric);
  add_primitive_entry(std::move(superquadric));
}

bool define_superquadric(Args &args) {
  auto q = std::make_unique<Superquadric>();
  const auto parse_range = [&](Superquadric::Range &range) {
    const float *values;
    if (!args.parse_float_array(2, true, false, values)) return false;
    // Bounds and order are not tested here; settle() does that for definitions and files alike.
    range = {values[0], values[1]};
    return true;
  };
  const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
    switch (keyword) {
      case kw_model:
        return args.parse_code(kSuperquadricModels, q->model);
      case kw_e1:
        return args.parse_positive_float(q->e1);
      case kw_e2:
        return args.parse_positive_float(q->e2);
      case kw_scale:
        return args.parse_vector(q->scale);
      case kw_taper:
        return args.parse_nonneg_float(q->taper);
      case kw_toroidradius:
        return args.parse_nonneg_float(q->radius);
      case kw_twistangle:
        if (!args.parse_float(q->twist)) return false;
        // An angle out of range is reported but does not end the definition, which goes on without
        // a twist.
        if (!(std::abs(q->twist) <= 360)) {
          report(Severity::error, "ERR_BAD_TWIST_ANGLE", args.caller(), q->twist);
          q->twist = 0;
        }
        return true;
      case kw_urange:
        return parse_range(q->u);
      case kw_vrange:
        return parse_range(q->v);
      case kw_closed:
        return args.parse_enabled(q->closed);
      case kw_usubdiv:
        return parse_short(args, q->u_subdivisions);
      case kw_vsubdiv:
        return parse_short(args, q->v_subdivisions);
      default:
        return std::nullopt;
    }
  });
  if (complete) alloc_superquadric(std::move(q));
  return complete;
}

// --- scene file ----------------------------------------------------------------------------------

namespace {

void superquadric_fields(auto &f, auto &q) {
  f.code(0x8ca, q.model, kSuperquadricModels, tok::ELLIPSOID);
  f.real(0x8cb, q.e1, 0);
  f.real(0x8cc, q.e2, 0);
  f.real(0x8cd, q.twist);
  f.real(0x8ce, q.taper);
  f.real(0x8cf, q.scale.x);
  f.real(0x8d0, q.scale.y);
  f.real(0x8d1, q.scale.z);
  f.real(0x8d2, q.radius, 0);
  f.real(0x8d3, q.u.minimum);
  f.real(0x8d4, q.u.maximum);
  f.real(0x8d5, q.v.minimum);
  f.real(0x8d6, q.v.maximum);
  f.flag(0x8d7, q.closed);
  f.number(0x86f, q.u_subdivisions);
  f.number(0x870, q.v_subdivisions);
}

}  // namespace

void Superquadric::write(BdfWriter &file) const {
  write_primitive_fields(file, kSuperquadricBlock, bounding_box,
                         [&](auto &f) { superquadric_fields(f, *this); });
}

std::unique_ptr<Primitive> read_superquadric(BdfReader &file, const char *caller) {
  auto q = std::make_unique<Superquadric>();
  if (!read_primitive_fields(file, caller, kSuperquadricBlock, q->bounding_box,
                             [&](auto &f) { superquadric_fields(f, *q); })) {
    return nullptr;
  }
  // Values from a file have not passed through the parser's checks, so they are corrected here.
  // This also replaces the box read from the block with a computed one.
  settle(caller, *q);
  return q;
}

}  // namespace qv
