/*
 * Turns rational B-spline patches into polygons, and builds them from command arguments or from
 * scene blocks. Both sources add knots and control points one by one and end in
 * check_nurb_patch_data, which checks the counts and settles the shown ranges that rendering
 * relies on. Orders and numbers of points must be set before the knots, and u knots come before v
 * knots. Rendering works out the basis functions of both directions once, blends control points
 * along v into columns, blends those along u into surface points, and joins neighbouring rows of
 * samples into cells.
 */
#include "geometry/nurb.h"

#include "core/output.h"
#include "core/report.h"
#include "geometry/grid.h"
#include "geometry/primitive_command.h"
#include "geometry/spline.h"
#include "scene/bdf_fields.h"
#include "scene/scene.h"

namespace qv {

namespace {

/// The basis functions of one direction at all of its samples, or next to them where the surface
/// has a pole. At each, only `order` of them are not 0.
class NurbBasis {
 public:
  // The pointers lead into the basis that made the sample and hold only as long as it lives.
  struct Sample {
    size_t first;          ///< the first of those functions
    const double *values;  ///< `order` of them
    const double *slopes;  ///< their derivatives
  };

  // At a pole a whole edge of the patch meets in one point and a derivative vanishes there. The
  // second set of places lies beside such samples.
  enum class Place { samples, further_in };

  // Each sample takes 2 * order numbers in one array: first the values, then the slopes. There
  // must be at least one subdivision, since parameter() divides by their number.
  NurbBasis(const NurbDirection &direction, int subdivisions, Place place)
      : order_(direction.order),
        spans_(subdivisions + 1),
        values_(2 * order_ * (subdivisions + 1)) {
    // Working space for evaluate(), made once for all samples. Entry 0 is not used.
    vec<double> left(order_), right(order_);
    for (int i = 0; i <= subdivisions; ++i) {
      const double along_range = place == Place::samples ? parameter(i) : further_in(parameter(i));
      // Interpolating this way gives exactly the minimum at 0 and exactly the maximum at 1, so the
      // samples never overshoot the shown range.
      const double t = std::lerp(static_cast<double>(direction.minimum),
                                 static_cast<double>(direction.maximum), along_range);
      evaluate(direction, t, i, left, right);
    }
  }

  size_t samples() const { return spans_.size(); }
  size_t order() const { return order_; }
  /// Where a sample lies in the shown range, from 0 to 1.
  double parameter(size_t i) const { return static_cast<double>(i) / (samples() - 1); }
  Sample operator[](size_t i) const {
    const double *const values = &values_[2 * order_ * i];
    // In span s the functions s - (order - 1) to s are the ones that count: order 4 and span 3
    // start at function 0.
    return {spans_[i] - (order_ - 1), values, values + order_};
  }

 private:
  void evaluate(const NurbDirection &direction, double t, size_t i, vec<double> &left,
                vec<double> &right) {
    // Only the knots from number order up to points are searched, which keeps the end of the range
    // inside the last span. With order 4, five points and the knots 0 0 0 0 0.5 1 1 1 1, t = 0.3
    // falls in span 3 and t = 1 in span 4.
    const vec<float> &knots = direction.knots;
    // The span that holds t: its ends differ, so nothing below divides by 0.
    size_t span = std::upper_bound(&knots[order_], &knots[direction.points], t) - &knots[0] - 1;
    while (knots[span] == knots[span + 1]) --span;
    spans_[i] = span;

    // From the functions of order k those of order k + 1, in place.
    double *const n = &values_[2 * order_ * i], *const slopes = n + order_;
    // Order 1 ends here: one function, constant within the span.
    n[0] = 1;
    slopes[0] = 0;
    for (size_t k = 1; k < order_; ++k) {
      // Distances from t to the k-th knot at or below it and to the k-th above. Only the new pair
      // is added in each round, as the earlier ones still hold.
      left[k] = t - knots[span + 1 - k];
      right[k] = knots[span + k] - t;
      // Each old function splits between two new ones, and the second part is carried to the next
      // r. For order 2, knots 0 0 1 1 and t = 0.25 the share is 1, so the values become 0.75 and
      // 0.25. Their sum stays 1.
      double carried = 0, carried_slope = 0;
      for (size_t r = 0; r < k; ++r) {
        const double share = n[r] / (right[r + 1] + left[k - r]);
        n[r] = carried + right[r + 1] * share;
        carried = left[k - r] * share;
        // The slopes come from the functions one order lower, whose shares are at hand only in the
        // last round. The example gives the slopes -1 and 1; the slopes always add up to 0.
        if (k == order_ - 1) {
          slopes[r] = k * (carried_slope - share);
          carried_slope = share;
        }
      }
      n[k] = carried;
      if (k == order_ - 1) slopes[k] = k * carried_slope;
    }
  }

  size_t order_;
  vec<size_t> spans_;
  vec<double> values_;
};

/// A sum of control points, multiplied by their weights.
struct WeightedSum {
  Vector3d point;
  double weight = 0;

  void add(const QvPoint &p, double factor) {
    point += Vector3d(p.x, p.y, p.z) * (factor * p.w);
    weight += factor * p.w;
  }
  // The sum has its weights worked in already, so they must not be applied a second time.
  void add(const WeightedSum &sum, double factor) {
    point += sum.point * factor;
    weight += sum.weight * factor;
  }
};

/// What the control points with the same u come to at one v.
struct Column {
  WeightedSum value, slope;  ///< a control point of the curve along u; its derivative towards v
};
Column blend_column(const NurbPatch &patch, size_t i, const NurbBasis::Sample &at_v) {
  Column column;
  // Control points lie in rows along u, so the next one in v is u.points further on.
  const QvPoint *point = &patch.points[at_v.first * patch.u.points + i];
  for (int k = 0; k < patch.v.order; ++k, point += patch.u.points) {
    column.value.add(*point, at_v.values[k]);
    column.slope.add(*point, at_v.slopes[k]);
  }
  return column;
}

// The derivatives are by the knot parameters. The caller scales them to the shown range.
struct SurfacePoint {
  Vector3d position, du, dv;
};
/// From the columns that count there, one for each function of u.
SurfacePoint blend_row(std::span<const Column> columns, const NurbBasis::Sample &at_u) {
  // The columns must start with the one for at_u.first and number as many as the order of u.
  WeightedSum sum, sum_u, sum_v;
  for (size_t k = 0; k < columns.size(); ++k) {
    sum.add(columns[k].value, at_u.values[k]);
    sum_u.add(columns[k].value, at_u.slopes[k]);
    sum_v.add(columns[k].slope, at_u.values[k]);
  }
  // Weights are above 0, the functions are not negative and their values add up to 1, so this does
  // not divide by 0.
  const double scale = 1 / sum.weight;
  const Vector3d position = sum.point * scale;
  // The quotient rule: the change of the weight, times the position, comes off the change of the
  // weighted point. When all weights are 1 that part is 0.
  return {position, (sum_u.point - position * sum_u.weight) * scale,
          (sum_v.point - position * sum_v.weight) * scale};
}

/// The texture coordinates at a place between the corners. s and t run from 0 to 1.
QdVector corner_texture(const std::array<float, 8> &corners, double s, double t) {
  // The corners go round the patch: (0, 0), (1, 0), (1, 1), (0, 1) in s and t. In the middle each
  // counts a quarter; at s = 1, t = 0 only the second pair does.
  const double weights[] = {(1 - s) * (1 - t), s * (1 - t), s * t, (1 - s) * t};
  double u = 0, v = 0;
  for (int i = 0; i < 4; ++i) {
    u += weights[i] * corners[2 * i];
    v += weights[i] * corners[2 * i + 1];
  }
  return {static_cast<float>(u), static_cast<float>(v), 0};
}

/// Where a sample lies in the whole surface, also when only a part of it is shown.
double texture_parameter(const NurbDirection &direction, double along_range) {
  const double first = direction.first_knot(), last = direction.last_knot();
  // With knots from 0 to 4 and a shown range from 1 to 3, the start of the range gives 0.25 and
  // its middle 0.5. A cut-out part thus keeps its piece of the texture.
  return (std::lerp(direction.minimum, direction.maximum, along_range) - first) / (last - first);
}

}  // namespace

void NurbPatch::render(PolygonSink &sink) {
  // An empty range draws nothing, and neither does one with a NaN in it, for which the comparison
  // fails.
  if (!(u.minimum < u.maximum && v.minimum < v.maximum)) return;
  const auto &defaults = g_scene->opt.subdivisions;
  // A number below 1 means that the patch leaves the choice to the scene's options.
  const int u_steps = u.subdivisions >= 1 ? u.subdivisions : defaults.nurb_u;
  const int v_steps = v.subdivisions >= 1 ? v.subdivisions : defaults.nurb_v;
  using Place = NurbBasis::Place;
  const NurbBasis u_basis(u, u_steps, Place::samples), v_basis(v, v_steps, Place::samples);
  // These replace the derivatives at samples where the two directions do not span a plane.
  const NurbBasis u_inner(u, u_steps, Place::further_in), v_inner(v, v_steps, Place::further_in);
  // Derivatives multiplied by these tell the change over the whole shown range, so the knots' own
  // scale does not affect the tests on them.
  const double u_range = static_cast<double>(u.maximum) - u.minimum;
  const double v_range = static_cast<double>(v.maximum) - v.minimum;
  const PolygonWants wants = sink.wants();
  Vanishing vanishing;
  for (const QvPoint &point : points) vanishing.include(xyz(point));

  vec<Column> columns(u.points), inner_columns(u.order);
  GridRows rows(u_basis.samples());
  for (size_t j = 0; j < v_basis.samples(); ++j) {
    // The columns depend on v alone and serve the whole row. With order 4 both ways, a sample then
    // blends 4 columns instead of 16 control points.
    for (int i = 0; i < u.points; ++i) columns[i] = blend_column(*this, i, v_basis[j]);
    const double t = wants.uv ? texture_parameter(v, v_basis.parameter(j)) : 0;

    for (size_t i = 0; i < u_basis.samples(); ++i) {
      const NurbBasis::Sample at_u = u_basis[i];
      // Only the columns from at_u.first on have functions that are not 0 here.
      SurfacePoint point = blend_row({&columns[at_u.first], u_basis.order()}, at_u);
      GridSample &sample = rows.current[i];
      sample.position = point.position.to_float();
      if (wants.vertex_attributes) {
        // Without two independent directions there is no normal, so the derivatives are taken a
        // little further in. The position has been stored already and does not move.
        if (!vanishing.spans_plane(point.du * u_range, point.dv * v_range)) {
          const NurbBasis::Sample inner = u_inner[i];
          for (size_t k = 0; k < inner_columns.size(); ++k) {
            // The row's columns belong to another v, so the few that are needed here are blended
            // afresh.
            inner_columns[k] = blend_column(*this, inner.first + k, v_inner[j]);
          }
          point = blend_row(inner_columns, inner);
        }
        const Vector3d du = point.du * u_range, dv = point.dv * v_range;
        // Exchanging the two factors turns the normal round.
        sample.normal = reverse_normals ? vanishing.normal(du, dv) : vanishing.normal(dv, du);
        if (wants.tangents) {
          sample.tangent_u = vanishing.direction(du, {1, 0, 0});
          sample.tangent_v = vanishing.direction(dv, {0, 0, -1});
        }
      }
      if (wants.uv) {
        const double s = texture_parameter(u, u_basis.parameter(i));
        // Without texture coordinates at the corners, the place in the whole surface serves
        // directly.
        sample.uv = texture ? corner_texture(*texture, s, t)
                            : QdVector{static_cast<float>(s), static_cast<float>(t), 0};
      }
      // A cell needs the sample before it and the row before that, so the first row and the first
      // column only supply corners. This makes u_steps * v_steps cells.
      if (i > 0 && j > 0) {
        emit_cell(sink, rows.previous[i - 1], rows.previous[i], rows.current[i],
                  rows.current[i - 1], defaults.triangles);
      }
    }
    // The finished row becomes the previous one, and the next is written in its place.
    rows.advance();
  }
}

// Weights are shown only for a rational patch, since those of others are all 1. A number of
// subdivisions below 1 is shown as left to the global setting.
void NurbPatch::list() const {
  print_text("\t\tNURB patch\n");
  print_text("\t\t\tNumber of control points: u = %d, v = %d\n", u.points, v.points);
  print_text("\t\t\tPatch order: u = %d, v = %d\n", u.order, v.order);
  for (const auto &[name, direction] : {std::pair('U', &u), std::pair('V', &v)}) {
    if (direction->subdivisions < 1) {
      print_text("\t\t\tSubdiv. in %c set by global subdiv parameter\n", name);
    } else {
      print_text("\t\t\tSubdivisions in %c = %d\n", name, direction->subdivisions);
    }
  }
  print_text("\t\t\tUrange: umin = %g, umax = %g\n", u.minimum, u.maximum);
  print_text("\t\t\tVrange: vmin = %g, vmax = %g\n", v.minimum, v.maximum);
  if (rational) print_text("\t\t\tPatch is rational\n");
  if (reverse_normals) print_text("\t\t\tNormals will be reversed\n");
  print_text("\t\t\tU knots: ");
  for (const float knot : u.knots) print_text("%g ", knot);
  print_text("\n\t\t\tV knots: ");
  for (const float knot : v.knots) print_text("%g ", knot);
  print_text("\n");
  if (texture) {
    print_text("\t\t\tTexture coordinates:\n");
    for (int i = 0; i < 8; i += 2) {
      print_text("\t\t\t\tu = %g, v = %g\n", (*texture)[i], (*texture)[i + 1]);
    }
  }
  print_bounding_box(bounding_box);
  print_text("\t\t\tControl points:\n");
  for (const QvPoint &p : points) {
    print_text("\t\t\t\t%.2f %.2f %.2f ", p.x, p.y, p.z);
    if (rational) print_text("%.2f ", p.w);
    print_text("\n");
  }
}

// --- definition ----------------------------------------------------------------------------------

namespace {

/// The two directions report alike, under labels of their own.
enum class Direction { u, v };

// Takes the knots in order: equal neighbours may follow one another, a smaller one is refused. The
// expected number must be settled before the first knot, as it limits how many fit.
template <Direction kDirection>
bool add_knot(NurbDirection &direction, float knot) {
  constexpr bool kU = kDirection == Direction::u;
  const char *const caller = running_command();
  if (direction.knots.size() >= direction.expected_knots()) {
    report(Severity::error, kU ? "ERR_NURB_2MANY_U" : "ERR_NURB_2MANY_V", caller,
           direction.expected_knots());
    return false;
  }
  // This way round also for a knot that is no number.
  if (!(knot >= (direction.knots.empty() ? -FLT_MAX : direction.knots.back()))) {
    report(Severity::error, kU ? "ERR_NURB_UDEC" : "ERR_NURB_VDEC", caller);
    return false;
  }
  direction.knots.push_back(knot);
  return true;
}

template <Direction kDirection>
bool check_counts(const char *caller, const NurbDirection &direction) {
  constexpr bool kU = kDirection == Direction::u;
  if (direction.knots.size() != direction.expected_knots()) {
    report(Severity::error, kU ? "ERR_NURB_NUM_UKNT" : "ERR_NURB_NUM_VKNT", caller,
           direction.expected_knots(), direction.knots.size());
    return false;
  }
  // Evaluation searches the knots from number order to number points and blends order control
  // points at a time, so there must be at least that many.
  if (direction.order < 1 || direction.order > direction.points) {
    report(Severity::error, "ERR_NURB_ORDER", caller, direction.order, direction.points);
    return false;
  }
  return true;
}

// Ends with the given range cut to the knots, or with the whole range of the knots. For knots from
// 0 to 1, a range of 0.5 to 2 becomes 0.5 to 1.
template <Direction kDirection>
void settle_range(const char *caller, NurbDirection &direction) {
  constexpr bool kU = kDirection == Direction::u;
  const float first = direction.first_knot(), last = direction.last_knot();
  float &minimum = direction.minimum, &maximum = direction.maximum;
  // The minimum alone tells whether a range was given.
  const bool given = minimum > kNoRange;
  if (given && first < last) {
    if (!(minimum < maximum)) {
      report(Severity::error, kU ? "ERR_NURB_UMIN" : "ERR_NURB_VMIN", "alloc_nurb_patch()");
    } else {
      if (minimum < first) {
        report(Severity::error, kU ? "ERR_NURB_UMIN_RANGE" : "ERR_NURB_VMIN_RANGE", caller, first,
               first);
        minimum = first;
      }
      if (maximum > last) {
        report(Severity::error, kU ? "ERR_NURB_UMAX_RANGE" : "ERR_NURB_VMAX_RANGE", caller, last,
               last);
        maximum = last;
      }
    }
  }
  // Nothing is left of a range that lies beyond the knots.
  if (!given || !(minimum < maximum)) {
    minimum = first;
    maximum = last;
  }
}

}  // namespace

bool add_nurb_patch_knot(NurbPatch &patch, Code direction, float knot) {
  if (direction == tok::UKNOTS) return add_knot<Direction::u>(patch.u, knot);
  // The v knots are accepted only once there is at least one u knot. Any direction other than
  // UKNOTS counts as v.
  if (patch.u.knots.empty()) {
    report(Severity::error, "ERR_NURB_VBFU", running_command());
    return false;
  }
  return add_knot<Direction::v>(patch.v, knot);
}

// A wrong number of coordinates or a point too many is refused, whereas a bad weight is reported
// and replaced by 1 so that the point still counts.
bool add_nurb_patch_point(NurbPatch &patch, int count, const QvPoint &point) {
  constexpr char kCaller[] = "add_nurb_patch_ctl_pnt()";
  if (count != 3 && count != 4) {
    report(Severity::error, "ERR_NURB_CTRL", kCaller);
    return false;
  }
  if (patch.points.size() >= patch.expected_points()) {
    report(Severity::error, "ERR_NURB_2MANYCTRL", kCaller, patch.expected_points());
    return false;
  }
  float weight = count == 4 ? point.w : 1;
  if (weight != 1 && !patch.rational) {
    report(Severity::error, "ERR_NURB_RAT", kCaller);
    weight = 1;
  }
  // Written this way round to catch a NaN too. Rendering divides by the sum of the weights, which
  // has to stay above 0.
  if (!(weight > 0)) {
    report(Severity::error, "ERR_NURB_W_POS", kCaller);
    weight = 1;
  }
  patch.points.push_back({point.x, point.y, point.z, weight});
  // With weights above 0 the surface stays within the hull of its control points, so a box around
  // the points holds it as well.
  extend_box(patch.bounding_box, xyz(point));
  return true;
}

// Takes four pairs of u and v. If anything is wrong, the patch keeps the texture coordinates that
// it had.
bool set_nurb_patch_textures(NurbPatch &patch, std::span<const float> values) {
  constexpr char kCaller[] = "alloc_nurb_patch_textures()";
  std::array<float, 8> corners;
  if (values.size() != corners.size()) {
    report(Severity::error, "ERR_NURB_TXTRC", kCaller);
    return false;
  }
  if (!std::ranges::all_of(values, [](float value) { return value >= 0 && value <= 1; })) {
    report(Severity::error, "ERR_NURB_TXTRNORM", kCaller);
    return false;
  }
  std::ranges::copy(values, corners.begin());
  patch.texture = corners;
  return true;
}

// Besides checking, this sets the shown ranges. The counts come first, because the ends of the
// range are read from the knots.
bool check_nurb_patch_data(NurbPatch &patch) {
  const char *const caller = running_command();
  if (patch.points.size() != patch.expected_points()) {
    report(Severity::error, "ERR_NURB_NUM_CTL", caller, patch.expected_points(),
           patch.points.size());
    return false;
  }
  if (!check_counts<Direction::u>(caller, patch.u)) return false;
  if (!check_counts<Direction::v>(caller, patch.v)) return false;
  settle_range<Direction::u>(caller, patch.u);
  settle_range<Direction::v>(caller, patch.v);
  return true;
}

// Takes the patch over in any case: one that fails the check is freed on return.
bool alloc_nurb_patch(std::unique_ptr<NurbPatch> patch) {
  if (!check_nurb_patch_data(*patch)) return false;
  add_primitive_entry(std::move(patch));
  return true;
}

namespace {

bool parse_range(Args &args, NurbDirection &direction) {
  const float *range;
  if (!args.parse_float_array(2, false, false, range)) return false;
  direction.minimum = range[0];
  direction.maximum = range[1];
  return true;
}

bool add_knots(NurbPatch &patch, Code direction, const float *knots, size_t count) {
  // Stops at the first knot that is refused, which has then been reported.
  return std::all_of(knots, knots + count,
                     [&](float knot) { return add_nurb_patch_knot(patch, direction, knot); });
}

}  // namespace

bool define_nurb_patch(Args &args) {
  auto patch = std::make_unique<NurbPatch>();
  NurbDirection &u = patch->u, &v = patch->v;
  // The groups may come in any order, so the arrays are only noted here. Their lengths follow from
  // counts that are known once all groups are read.
  const float *u_knots = nullptr, *v_knots = nullptr, *weights = nullptr;
  const QdVector *points = nullptr, *corners = nullptr;
  const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
    switch (keyword) {
      case kw_numuctrlpnts:
        return args.parse_posnz_short(u.points);
      case kw_numvctrlpnts:
        return args.parse_posnz_short(v.points);
      case kw_uorder:
        return args.parse_posnz_short(u.order);
      case kw_vorder:
        return args.parse_posnz_short(v.order);
      case kw_uknots:
        return args.parse_pointer(u_knots);
      case kw_vknots:
        return args.parse_pointer(v_knots);
      case kw_vertices:
        return args.parse_pointer(points);
      case kw_weights:
        return parse_optional_pointer(args, weights);
      case kw_texture:
        return parse_optional_pointer(args, corners);
      case kw_urange:
        return parse_range(args, u);
      case kw_vrange:
        return parse_range(args, v);
      case kw_usubdiv:
        return parse_short(args, u.subdivisions);
      case kw_vsubdiv:
        return parse_short(args, v.subdivisions);
      case kw_reversenormals:
        return args.parse_enabled(patch->reverse_normals);
      default:
        return std::nullopt;
    }
  });
  if (!complete) return false;

  if (!u.points) {
    report(Severity::error, "ERR_NURB_NO_PARAM1", args.caller());
  } else if (!v.points) {
    report(Severity::error, "ERR_NURB_NO_PARAM2", args.caller());
  } else if (!u.order) {
    report(Severity::error, "ERR_NURB_NO_PARAM3", args.caller());
  } else if (!v.order) {
    report(Severity::error, "ERR_NURB_NO_PARAM4", args.caller());
  } else if (!u_knots) {
    report(Severity::error, "ERR_NURB_NO_PARAM5", args.caller());
  } else if (!v_knots) {
    report(Severity::error, "ERR_NURB_NO_PARAM6", args.caller());
  } else if (!points) {
    report(Severity::error, "ERR_NURB_NO_PARAM7", args.caller());
  } else {
    // Has to be set before the points are added, or weights other than 1 would be reported and
    // replaced.
    patch->rational = weights;
    // The u knots go first, as the v knots are refused without them.
    if (!add_knots(*patch, tok::UKNOTS, u_knots, u.expected_knots()) ||
        !add_knots(*patch, tok::VKNOTS, v_knots, v.expected_knots())) {
      return false;
    }
    const size_t count = patch->expected_points();
    patch->points.reserve(count);
    for (size_t i = 0; i < count; ++i) {
      const QdVector &p = points[i];
      add_nurb_patch_point(*patch, weights ? 4 : 3, {p.x, p.y, p.z, weights ? weights[i] : 1});
    }
    // Only x and y of each corner count. If the values are refused, the patch is still defined,
    // without texture coordinates.
    if (corners) {
      std::array<float, 8> values;
      for (int i = 0; i < 4; ++i) {
        values[2 * i] = corners[i].x;
        values[2 * i + 1] = corners[i].y;
      }
      set_nurb_patch_textures(*patch, values);
    }
    return alloc_nurb_patch(std::move(patch));
  }
  return false;
}

// --- scene file ----------------------------------------------------------------------------------

namespace {

constexpr uint16_t kEndOfHeader = 5;

// One list of fields serves both writing and reading, so the two cannot disagree on a field's
// code.
void nurb_fields(auto &f, auto &patch) {
  f.number(0x89f, patch.u.points, 1);
  f.number(0x8a0, patch.v.points, 1);
  f.number(0x8a1, patch.u.order, 1);
  f.number(0x8a2, patch.v.order, 1);
  f.number(0x863, patch.u.subdivisions);
  f.number(0x864, patch.v.subdivisions);
  f.flag(0x8a3, patch.rational);
  f.flag(0x8a4, patch.reverse_normals);
  f.real(0x8a5, patch.u.minimum);
  f.real(0x8a6, patch.u.maximum);
  f.real(0x8a7, patch.v.minimum);
  f.real(0x8a8, patch.v.maximum);
}

}  // namespace

// The fields go before the arrays because the reader works out the arrays' lengths from them, and
// it needs to know whether points have weights. The u knots likewise precede the v knots.
void NurbPatch::write(BdfWriter &file) const {
  const BdfWriter::Block block(file, kNurbPatchBlock);
  BdfFieldWriter fields(file);
  nurb_fields(fields, *this);
  file.header(kEndOfHeader, 0);
  file.float_array(0x8a9, u.knots);
  file.float_array(0x8aa, v.knots);
  if (texture) file.float_array(0x8ab, *texture);
  vec<float> values;
  values.reserve(points.size() * 4);
  for (const QvPoint &p : points) {
    values.insert(values.end(), {p.x, p.y, p.z});
    // A point takes four numbers in a rational patch and three in others.
    if (rational) values.push_back(p.w);
  }
  file.float_array(0x8ac, values);
  file.bounding_box(bounding_box);
}

std::unique_ptr<Primitive> read_nurb_patch(BdfReader &file, const char *caller) {
  auto patch = std::make_unique<NurbPatch>();
  const auto read_knots = [&](Code direction, const NurbDirection &of) {
    // The length comes from the counts read before, so those fields must precede this array in the
    // block.
    const auto knots = file.read_array<float>(of.expected_knots());
    add_knots(*patch, direction, knots.data(), knots.size());
  };
  const bool whole = file.read_block(caller, kNurbPatchBlock, [&](uint16_t opcode) {
    switch (opcode) {
      case kEndOfHeader:
        return true;
      case 0x8a9:
        read_knots(tok::UKNOTS, patch->u);
        return true;
      case 0x8aa:
        read_knots(tok::VKNOTS, patch->v);
        return true;
      case 0x8ab:
        set_nurb_patch_textures(*patch, file.read_array<float>(8));
        return true;
      case 0x8ac: {
        const int size = patch->rational ? 4 : 3;
        const auto values = file.read_array<float>(patch->expected_points() * size);
        // Goes on only while a whole point is left, so an incomplete one at the end is not read.
        for (size_t i = 0; i + size <= values.size(); i += size) {
          const float *p = &values[i];
          const QvPoint point = {p[0], p[1], p[2], size == 4 ? p[3] : 1};
          // Three or four numbers always suit, so a point is refused here only when the patch is
          // already full.
          if (!add_nurb_patch_point(*patch, size, point)) break;
        }
        return true;
      }
      case 2:
        // Replaces the box that has grown with the points, as the box is written after them.
        patch->bounding_box = file.read_bounding_box();
        return true;
    }
    // Codes not handled above are looked up among the header's fields, and the answer tells
    // whether one matched.
    BdfFieldReader field(file, opcode);
    nurb_fields(field, *patch);
    return field.found();
  });
  // A block that was read whole may still lack knots or points, so it passes the same check as a
  // patch from a command. Null stands for failure.
  if (!whole || !check_nurb_patch_data(*patch)) return nullptr;
  return patch;
}

}  // namespace qv
