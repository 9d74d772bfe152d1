/*
 * Builds spline patches, NURB patches, surfaces of revolution and generalized cylinders from
 * values as they are read. The primitive in the making and its extra settings sit in the object's
 * draft: begin_knots and begin_gencyl_list note what the following values are for, and the add
 * actions file them accordingly. Checks that need the whole shape wait for check_patch or the end
 * actions, which take the primitive out and pass it on to be allocated. The last functions only
 * check and store nothing.
 */
#include "script/actions_patches.h"

#include <algorithm>

#include "core/report.h"
#include "scene/hierarchy.h"
#include "script/value_forms.h"

namespace qv {

// --- patches -------------------------------------------------------------------------------------

void set_points(PatchDirection &direction, int32_t points) {
  if (points < 4) {
    report(Severity::error, "YACC_PATCH_ARGS", kScriptParser);
  } else {
    direction.points = static_cast<int16_t>(points);
  }
}

SplineBasis complete_basis(Interpreter &script) {
  const auto &[type, bias, tension] = settings<PatchBasis>(script);
  const auto limited = [&](float otherwise) {
    // A missing tension passes as 0 and then takes the type's default. 0.3 is kept, as is a
    // negative number, while 1.5 is reported and becomes 1.
    if (tension.value_or(0) <= 1) return tension.value_or(otherwise);
    report(Severity::warning, "YACC_TENSION_NORM", kScriptParser);
    return 1.0f;
  };
  switch (type) {
    case tok::BETA:
      return {type, bias.value_or(1), tension.value_or(0)};
    case tok::BETA2:
      if (bias) report(Severity::warning, "YACC_BETA2", kScriptParser);
      // For this type the tension goes into the first parameter, where BETA has its bias.
      return {type, tension.value_or(0)};
    case tok::CARDINAL:
      if (bias) report(Severity::warning, "YACC_CARD_1ARG", kScriptParser);
      return {type, limited(0.5f)};
    case tok::TENSION:
      if (bias) report(Severity::warning, "YACC_TENS_1ARG", kScriptParser);
      return {type, limited(1)};
    default:
      if (bias || tension) report(Severity::warning, "YACC_BEZ_NOPARAM", kScriptParser);
      return {type};
  }
}

void check_patch(Interpreter &script, int32_t u_subdivisions, int32_t v_subdivisions) {
  BicubicPatch &patch = primitive<BicubicPatch>(script);
  patch.u.subdivisions = static_cast<int16_t>(u_subdivisions);
  patch.v.subdivisions = static_cast<int16_t>(v_subdivisions);
  // Each direction is tested by itself: one may be Bezier with exactly 4 points while the other
  // has another basis and more points.
  for (const PatchDirection *direction : {&patch.u, &patch.v}) {
    if (direction->basis.type == tok::BEZIER && direction->points != 4) {
      report(Severity::fatal, "YACC_BEZ_4PNTS", kScriptParser);
    }
  }
}

void end_patch(Interpreter &script) {
  alloc_patch(take_primitive<BicubicPatch>(script), Severity::fatal);
}

// --- NURB patches --------------------------------------------------------------------------------

void set_size(NurbDirection &direction, int32_t points, int32_t order) {
  direction.points = static_cast<int16_t>(points);
  direction.order = static_cast<int16_t>(order);
}

void set_range(NurbDirection &direction, float minimum, float maximum) {
  direction.minimum = minimum;
  direction.maximum = maximum;
}

void begin_knots(Interpreter &script, Code direction) {
  // Replaces the draft's settings, so the knots of a second direction start with a new list and
  // their own direction.
  begin_settings<KnotList>(script).direction = direction;
}

void add_knot(Interpreter &script, float knot) {
  add_nurb_patch_knot(primitive<NurbPatch>(script), settings<KnotList>(script).direction, knot);
}

void set_nurb_texture(Interpreter &script, const NumberList &corners) {
  set_nurb_patch_textures(primitive<NurbPatch>(script),
                          std::span(corners.values).first(corners.count));
}

void add_control_point(Interpreter &script, const QdVector &point) {
  add_nurb_patch_point(primitive<NurbPatch>(script), 3, vector_to_point(point));
}

void add_control_point(Interpreter &script, const QvRgba &point) {
  // The colour type serves here as a carrier of four numbers; the 4 tells the patch that the point
  // has a fourth coordinate.
  add_nurb_patch_point(primitive<NurbPatch>(script), 4, {point.r, point.g, point.b, point.a});
}

// --- surfaces of revolution ----------------------------------------------------------------------

void end_revolve(Interpreter &script, int32_t path_subdivisions, int32_t contour_subdivisions) {
  auto revolve = take_primitive<Revolve>(script);
  // A short profile is an error but not fatal: the primitive is dropped on return, and
  // place_primitive finds nothing new to place.
  if (revolve->profile.size() < 4) {
    report(Severity::error, "YACC_REVOLVE_4KNOTS", kScriptParser);
    return;
  }
  revolve->basis = settings<CurveSettings>(script).basis;
  revolve->rotation_subdivisions = static_cast<int16_t>(path_subdivisions);
  revolve->spline_subdivisions = static_cast<int16_t>(contour_subdivisions);
  alloc_revolve(std::move(revolve));
}

// --- generalized cylinders -----------------------------------------------------------------------

void set_offset(Gencyl &gencyl, NumberPair offset) {
  gencyl.offset_x = offset.first;
  gencyl.offset_y = offset.second;
}

void begin_gencyl_list(Interpreter &script, Code kind) {
  CurveSettings &curve = settings<CurveSettings>(script);
  curve.list = kind;
  // A list without a basis of its own gets the default, not the one from the list before.
  curve.basis = {};
}

void end_gencyl_list(Interpreter &script) {
  Gencyl &gencyl = primitive<Gencyl>(script);
  const CurveSettings &curve = settings<CurveSettings>(script);
  // Only path and contour keep a basis; one read in another list is dropped.
  if (curve.list == tok::PATH) gencyl.path_basis = curve.basis;
  if (curve.list == tok::CONTOUR) gencyl.contour_basis = curve.basis;
}

namespace {

void add_gencyl_datum(Interpreter &script, const QdVector &value) {
  // Values of all lists share one array in the order read; the kind stored with each keeps them
  // apart.
  primitive<Gencyl>(script).data.push_back({settings<CurveSettings>(script).list, value});
}

}  // namespace

void add_gencyl_point(Interpreter &script, const QdVector &point) {
  const Code list = settings<CurveSettings>(script).list;
  if (list != tok::PATH && list != tok::COLOUR) {
    report(Severity::fatal, "YACC_CSR_2ARGS", kScriptParser);
  }
  add_gencyl_datum(script, point);
}

void add_gencyl_pair(Interpreter &script, NumberPair pair) {
  const Code list = settings<CurveSettings>(script).list;
  if (list == tok::PATH || list == tok::COLOUR) {
    report(Severity::fatal, "YACC_PC_3ARGS", kScriptParser);
  }
  // Pairs use the same record as triples, so the third component is filled with 0.
  add_gencyl_datum(script, {pair.first, pair.second, 0});
}

void add_gencyl_angle(Interpreter &script, float angle) {
  CurveSettings &curve = settings<CurveSettings>(script);
  if (curve.list != tok::ROTATE) report(Severity::fatal, "YACC_PARSE_ERR", "print_parse_error()");
  // Rotations are counted apart, and end_gencyl compares this number with the path's length.
  ++curve.rotations;
  add_gencyl_datum(script, {angle, 0, 0});
}

void add_gencyl_colour(Interpreter &script, const QvRgba &colour) {
  if (settings<CurveSettings>(script).list != tok::COLOUR) {
    report(Severity::fatal, "YACC_GENCYL_SYN", kScriptParser);
  }
  // The record has three components, so alpha is left out.
  add_gencyl_datum(script, {colour.r, colour.g, colour.b});
}

void end_gencyl(Interpreter &script, int32_t path_subdivisions, int32_t contour_subdivisions) {
  auto gencyl = take_primitive<Gencyl>(script);
  const auto count = [&](Code kind) {
    return std::ranges::count(gencyl->data, kind, &GencylDatum::kind);
  };
  const std::ptrdiff_t path = count(tok::PATH);
  // The rotation count can still be read, since taking the primitive leaves the settings in the
  // draft.
  const std::ptrdiff_t others[] = {count(tok::SCALE), settings<CurveSettings>(script).rotations,
                                   count(tok::COLOUR)};
  const auto too_short = [](std::ptrdiff_t length) { return length > 0 && length < 4; };
  // A length of 0 means the list was left out, which is allowed. With a path of 6, 6 scales pass,
  // 3 are too short, and 5 are long enough but differ. The contour needs at least 4 points but may
  // differ from the path.
  const auto differs = [&](std::ptrdiff_t length) { return length > 0 && length != path; };
  if (path < 4 || count(tok::CONTOUR) < 4 || std::ranges::any_of(others, too_short)) {
    report(Severity::fatal, "YACC_ARRAYS", kScriptParser);
  }
  if (std::ranges::any_of(others, differs)) {
    report(Severity::fatal, "YACC_PNTS_NE", kScriptParser);
  }
  gencyl->path_subdivisions = static_cast<int16_t>(path_subdivisions);
  gencyl->contour_subdivisions = static_cast<int16_t>(contour_subdivisions);
  alloc_gencyl(std::move(gencyl));
}

// --- forms that make nothing ---------------------------------------------------------------------

void check_bezier_surface(Name name) {
  if (!lookup_surface(name)) {
    report(Severity::warning, "YACC_SURF_DEF_NONE", kScriptParser, *name.text);
  }
}

void check_up_vector(const QdVector &up) {
  if (up.x == 0 && up.y == 0 && up.z == 0) {
    report(Severity::error, "YACC_UPVEC_NZ", kScriptParser);
  }
}

void check_path_transform(Interpreter &script) {
  if (!settings<SweptPath>(script).begun) {
    report(Severity::fatal, "YACC_SWEPT_XFRM", kScriptParser);
  }
}

}  // namespace qv
