/*
 * Holds bicubic spline patches: it cuts them into polygon cells, lists them, and builds them from
 * command arguments or from a block of the scene file. Rendering works out the weights of the
 * control points once per direction, then slides a window of 4 by 4 points over the net; each
 * window is first reduced along v to a curve in u, which is then blended at each u sample. Points
 * are stored with u running fastest. Both ways of building compare the number of points with the
 * product of the two counts, so the counts must be known before the points arrive.
 */
#include "geometry/patch.h"
#include "core/choices.h"

#include "core/output.h"
#include "geometry/grid.h"
#include "geometry/primitive_command.h"
#include "scene/bdf_fields.h"
#include "scene/scene.h"

namespace qv {

namespace {

/// How much each of four control points weighs at one parameter, and in the derivative there.
struct PatchWeights {
  double value[4], slope[4];
};

// Column k of the matrix holds the cubic of control point k, highest power first, evaluated by
// nesting. A column of -1, 3, -3, 1 at t = 0.5 gives the value 0.125 and the slope -0.75.
PatchWeights weights_at(const BasisMatrix &basis, double t) {
  const auto &m = basis.m;
  PatchWeights weights;
  for (int k = 0; k < 4; ++k) {
    weights.value[k] = ((m[0][k] * t + m[1][k]) * t + m[2][k]) * t + m[3][k];
    weights.slope[k] = (3 * m[0][k] * t + 2 * m[1][k]) * t + m[2][k];
  }
  return weights;
}

// One step across a piece, with `parameter` running from 0 to 1. The second set of weights belongs
// to a shifted parameter and serves where the derivatives at the sample itself give no normal.
struct PatchSample {
  double parameter;
  PatchWeights here, further_in;
};

// Both ends are included, so 4 subdivisions give 5 samples: 0, 0.25, 0.5, 0.75 and 1. At least 1
// is needed, as 0 would divide by zero.
vec<PatchSample> patch_samples(const SplineBasis &basis, int subdivisions) {
  const BasisMatrix matrix = setup_bicubic_matrix(basis);
  vec<PatchSample> samples(subdivisions + 1);
  for (int i = 0; i <= subdivisions; ++i) {
    const double t = static_cast<double>(i) / subdivisions;
    samples[i] = {t, weights_at(matrix, t), weights_at(matrix, further_in(t))};
  }
  return samples;
}

Vector3d blend(const Vector3d (&p)[4], const double (&weights)[4]) {
  return p[0] * weights[0] + p[1] * weights[1] + p[2] * weights[2] + p[3] * weights[3];
}

/// The control points of the curve along u at one v, and of its derivative towards v.
struct PatchCurve {
  // The constructor adds to these without setting them first, so it depends on a new Vector3d
  // being zero.
  Vector3d value[4], slope[4];

  // `stride` is the length of a row of the whole net, not of the window: with 6 points in u, the
  // window's second row starts 6 points after `corner`.
  PatchCurve(const QdVector *corner, int stride, const PatchWeights &at_v) {
    for (int k = 0; k < 4; ++k) {
      for (int q = 0; q < 4; ++q) {
        const Vector3d point = corner[q * stride + k];
        value[k] += point * at_v.value[q];
        slope[k] += point * at_v.slope[q];
      }
    }
  }
};

}  // namespace

void BicubicPatch::render(PolygonSink &sink) {
  const auto &defaults = g_scene->opt.subdivisions;
  const vec<PatchSample> u_samples =
      patch_samples(u.basis, u.subdivisions >= 1 ? u.subdivisions : defaults.patch_u);
  const vec<PatchSample> v_samples =
      patch_samples(v.basis, v.subdivisions >= 1 ? v.subdivisions : defaults.patch_v);
  // Neighbouring pieces share three of their four rows of points, so 6 points make 3 pieces. A
  // count below 4 makes none, and nothing is drawn.
  const int u_pieces = u.points - 3, v_pieces = v.points - 3;
  const PolygonWants wants = sink.wants();
  Vanishing vanishing;
  for (const QdVector &point : points) vanishing.include(point);

  GridRows rows(u_samples.size());
  for (int b = 0; b < v_pieces; ++b) {
    for (int c = 0; c < u_pieces; ++c) {
      const QdVector *const corner = &points[static_cast<size_t>(b) * u.points + c];
      for (size_t j = 0; j < v_samples.size(); ++j) {
        const PatchCurve curve(corner, u.points, v_samples[j].here);
        for (size_t i = 0; i < u_samples.size(); ++i) {
          const PatchSample &at = u_samples[i];
          GridSample &sample = rows.current[i];
          sample.position = blend(curve.value, at.here.value).to_float();
          // Texture coordinates span the whole surface rather than one piece: halfway through the
          // second of two pieces, u is (1 + 0.5) / 2 = 0.75.
          sample.uv = {static_cast<float>((c + at.parameter) / u_pieces),
                       static_cast<float>((b + v_samples[j].parameter) / v_pieces), 0};
          if (wants.vertex_attributes) {
            // Each derivative takes slopes in its own direction and values in the other.
            Vector3d du = blend(curve.value, at.here.slope), dv = blend(curve.slope, at.here.value);
            // Where control points coincide, as along an edge drawn together to a point, a
            // derivative can vanish and leave no normal. Both are then taken at the shifted
            // parameters, while the position stays where it was.
            if (!vanishing.spans_plane(du, dv)) {
              const PatchCurve inner(corner, u.points, v_samples[j].further_in);
              du = blend(inner.value, at.further_in.slope);
              dv = blend(inner.slope, at.further_in.value);
            }
            sample.normal = vanishing.normal(du, dv);
            if (wants.tangents) {
              // Tests the derivatives after any replacement above. If one still vanishes it has no
              // direction to give, so both tangents fall back to fixed axes.
              const bool pole = vanishing.vanishes(du) || vanishing.vanishes(dv);
              sample.tangent_u = pole ? QdVector{0, 0, 1} : vanishing.direction(du, {});
              sample.tangent_v = pole ? QdVector{1, 0, 0} : vanishing.direction(dv, {});
            }
          }
          // A cell needs a neighbour to the left and a row before it. The test on j also keeps the
          // first row of a piece from being joined to the last row of the piece before, which is
          // still held in `rows`.
          if (i > 0 && j > 0) {
            emit_cell(sink, rows.previous[i - 1], rows.previous[i], rows.current[i],
                      rows.current[i - 1], defaults.triangles);
          }
        }
        rows.advance();
      }
    }
  }
}

namespace {

// What `first` means depends on the type: the bias for a beta spline, the tension for the others
// that have one. This must match the order in which settle_basis fills them.
void list_basis(const SplineBasis &basis) {
  switch (basis.type) {
    case tok::BETA:
      print_text("\t\t\tBeta spline. Bias = %.2f, tension = %.2f\n", basis.first, basis.second);
      break;
    case tok::BETA2:
      print_text("\t\t\tBeta-2 spline. Tension = %.2f\n", basis.first);
      break;
    case tok::BEZIER:
      print_text("\t\t\tBezier spline.\n");
      break;
    case tok::CARDINAL:
      print_text("\t\t\tCardinal spline. Tension = %.2f\n", basis.first);
      break;
    case tok::TENSION:
      print_text("\t\t\tTensioned spline. Tension = %.2f\n", basis.first);
      break;
  }
}

}  // namespace

void BicubicPatch::list() const {
  print_text("\t\t`u' dimension basis and parameters:\n");
  list_basis(u.basis);
  print_text("\t\t`v' dimension basis and parameters:\n");
  list_basis(v.basis);
  // Zero and below mean that render uses the scene's subdivisions, so there is no override to
  // show.
  if (u.subdivisions > 0) {
    print_text("\t\t\tusing a `u' subdivision override value of %d\n", u.subdivisions);
  }
  if (v.subdivisions > 0) {
    print_text("\t\t\tusing a `v' subdivision override value of %d\n", v.subdivisions);
  }
  print_text("\t\t\t%d u points by %d v points.\n", u.points, v.points);
  print_bounding_box(bounding_box);
  for (const QdVector &point : points) {
    print_text("\t\t\tknot ");
    print_vector(point, true);
  }
}

// --- definition ----------------------------------------------------------------------------------

bool add_patch_point(BicubicPatch &patch, const QdVector &point) {
  // Needs both counts set beforehand: a 4 by 4 patch refuses its 17th point. A refused point
  // leaves the bounding box untouched.
  if (patch.points.size() >= patch.expected_points()) {
    report(Severity::error, "ERR_PATCH_KNOTS", patch.points.size(), patch.expected_points());
    return false;
  }
  patch.points.push_back(point);
  extend_box(patch.bounding_box, point);
  return true;
}

// Takes over the patch, which is destroyed if the number of points is wrong. Since add_patch_point
// refuses any surplus, a patch filled through it can only fail here by having too few.
bool alloc_patch(std::unique_ptr<BicubicPatch> patch, Severity severity) {
  if (patch->points.size() != patch->expected_points()) {
    report(severity, "ERR_PATCH_KNOTS", patch->points.size(), patch->expected_points());
    return false;
  }
  // Cardinal splines swing out between their control points.
  if (patch->u.basis.type == tok::CARDINAL || patch->v.basis.type == tok::CARDINAL) {
    patch->bounding_box->enlarge();
  }
  add_primitive_entry(std::move(patch));
  return true;
}

namespace {

// Negative, so that it stays apart from the biases and tensions, which are read as non-negative.
constexpr float kNotGiven = -1;

/// The basis of a direction, of which a parameter may be missing.
SplineBasis settle_basis(const Args &args, Code type, float bias, float tension) {
  const auto or_default = [](float value, float otherwise) {
    return value == kNotGiven ? otherwise : value;
  };
  // A tension above 1 is reported, yet the definition goes on with the default: a cardinal spline
  // given 1.5 gets 0.5, just as when none is given. Exactly 1 is accepted.
  const auto limited = [&](const char *name, float otherwise) {
    if (tension > 1) {
      report(Severity::error, "ERR_SPLINE_TENSION", args.caller(), name, otherwise);
      return otherwise;
    }
    return or_default(tension, otherwise);
  };
  switch (type) {
    case tok::BETA:
      return {type, or_default(bias, 1), or_default(tension, 0)};
    // The tension goes into the first slot here, and a bias that was given is ignored.
    case tok::BETA2:
      return {type, or_default(tension, 0)};
    case tok::CARDINAL:
      return {type, limited("cardinal", 0.5f)};
    case tok::TENSION:
      return {type, limited("tension", 1)};
    default:
      return {type};
  }
}

}  // namespace

bool define_patch(Args &args) {
  auto patch = std::make_unique<BicubicPatch>();
  PatchDirection &u = patch->u, &v = patch->v;
  const QdVector *points = nullptr;
  Code u_type = 0, v_type = 0;
  float u_bias = kNotGiven, v_bias = kNotGiven, u_tension = kNotGiven, v_tension = kNotGiven;
  // Zero marks a count as not given, which the search for missing parameters below relies on.
  u.points = v.points = 0;
  const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
    switch (keyword) {
      case kw_numuctrlpnts:
        return args.parse_posnz_short(u.points);
      case kw_numvctrlpnts:
        return args.parse_posnz_short(v.points);
      case kw_ubasis:
        return args.parse_code(kPatchBases, u_type);
      case kw_vbasis:
        return args.parse_code(kPatchBases, v_type);
      case kw_vertices:
        return args.parse_pointer(points);
      case kw_ubias:
        return args.parse_nonneg_float(u_bias);
      case kw_vbias:
        return args.parse_nonneg_float(v_bias);
      case kw_utension:
        return args.parse_nonneg_float(u_tension);
      case kw_vtension:
        return args.parse_nonneg_float(v_tension);
      case kw_usubdiv:
        return parse_short(args, u.subdivisions);
      case kw_vsubdiv:
        return parse_short(args, v.subdivisions);
      default:
        return std::nullopt;
    }
  });
  if (!complete) return false;

  // Picks just the first gap in this order, so a call lacking several parameters hears of one at a
  // time.
  const char *const missing = !u.points   ? "numuctrlpnts"
                              : !v.points ? "numvctrlpnts"
                              : !u_type   ? "ubasis"
                              : !v_type   ? "vbasis"
                              : !points   ? "vertices"
                                          : nullptr;
  // The order decides which error is reported: 4 by 3 points fail as fewer than 16, a Bezier
  // direction with 5 points fails next, and 8 by 3 points of another basis, 24 in all, only fail
  // the last test.
  if (missing) {
    report(Severity::error, "ERR_PATCH_NO_PARAM", args.caller(), missing);
  } else if (patch->expected_points() < 16) {
    report(Severity::error, "ERR_BICUBIC_16VERT", args.caller());
  } else if ((u_type == tok::BEZIER && u.points != 4) || (v_type == tok::BEZIER && v.points != 4)) {
    report(Severity::error, "ERR_BEZ_4PNTS", args.caller());
  } else if (u.points < 4 || v.points < 4) {
    report(Severity::error, "ERR_PATCH_ARGS", args.caller());
  } else {
    u.basis = settle_basis(args, u_type, u_bias, u_tension);
    v.basis = settle_basis(args, v_type, v_bias, v_tension);
    const size_t count = patch->expected_points();
    patch->points.reserve(count);
    // Copies the points, so the caller's array, which must hold `count` of them, is not needed
    // afterwards. None can be refused, as the patch starts empty and takes exactly the expected
    // number.
    for (size_t i = 0; i < count; ++i) add_patch_point(*patch, points[i]);
    return alloc_patch(std::move(patch));
  }
  return false;
}

// --- scene file ----------------------------------------------------------------------------------

namespace {

constexpr uint16_t kPointsPacket = 0x8d8;

// Shared by write and read_patch, so that both use the same opcodes; `patch` is const in the one
// and not in the other.
void count_fields(auto &f, auto &patch) {
  f.number(0x8d9, patch.u.points, 4);
  f.number(0x8da, patch.v.points, 4);
}

void basis_fields(auto &f, auto &patch) {
  f.real(0x8db, patch.u.basis.first);
  f.real(0x8dc, patch.u.basis.second);
  f.real(0x8dd, patch.v.basis.first);
  f.real(0x8de, patch.v.basis.second);
  f.code(0x8df, patch.u.basis.type, kPatchBases, tok::BEZIER);
  f.code(0x8e0, patch.v.basis.type, kPatchBases, tok::BEZIER);
  f.number(0x865, patch.u.subdivisions);
  f.number(0x866, patch.v.subdivisions);
}

}  // namespace

void BicubicPatch::write(BdfWriter &file) const {
  const BdfWriter::Block block(file, kPatchBlock);
  BdfFieldWriter fields(file);
  // The counts must come before the points, because read_patch uses them to tell how many vertices
  // to read.
  count_fields(fields, *this);
  file.vertices(kPointsPacket, points);
  basis_fields(fields, *this);
  file.bounding_box(bounding_box);
}

std::unique_ptr<Primitive> read_patch(BdfReader &file, const char *caller) {
  auto patch = std::make_unique<BicubicPatch>();
  // What the file must tell.
  patch->u.points = patch->v.points = 0;
  patch->u.basis.type = patch->v.basis.type = 0;
  const bool whole = file.read_block(caller, kPatchBlock, [&](uint16_t opcode) {
    if (opcode == kPointsPacket) {
      // Relies on the counts having been read already; until then the expected number is 0.
      const auto points = file.read_vertices(patch->expected_points());
      patch->points.assign(points.begin(), points.end());
      return true;
    }
    if (opcode == 2) {
      patch->bounding_box = file.read_bounding_box();
      return true;
    }
    // Neither the points nor the box: the opcode is offered to both groups of fields, and found()
    // tells whether one of them claimed it.
    BdfFieldReader field(file, opcode);
    count_fields(field, *patch);
    basis_fields(field, *patch);
    return field.found();
  });
  // The test for no points is needed besides the comparison, since a block with neither counts nor
  // points would match as 0 and 0.
  const bool sound = whole && patch->u.basis.type && patch->v.basis.type &&
                     !patch->points.empty() && patch->points.size() == patch->expected_points();
  if (!sound) return nullptr;
  return patch;
}

}  // namespace qv
