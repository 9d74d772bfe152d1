/*
 * Turns a texture's pattern code into colours or bent normals at points of eye space. Constructing
 * a Pattern does the work that is the same for all samples: it looks the code up in the families'
 * tables and combines the way into the pattern's space into one matrix. Applying it then
 * transforms the points, shifts them by turbulence, runs the function found and hands back normals
 * and, if the pattern has them, colours. The colour models, which show a unit cell as a solid of
 * colours, are a family of their own here.
 */
#include "materials/patterns.h"

#include "core/colour.h"
#include "core/report.h"
#include "materials/pattern_functions.h"

namespace qv {
namespace {

// --- colour models: the place in a unit cell read as a colour -----------------------------------

/// Hue and saturation around the middle of the cell, with the height between them or behind.
QdColor colour_wheel(Code model, float a, float b, float c) {
  // From 0..1 to -1..1, with the grey axis in the middle of the cell. a = 0.5 and c = 1 give an
  // angle of -90 degrees, which becomes a hue of 270.
  const float u = 2 * (a - 0.5f), w = 2 * (c - 0.5f);
  constexpr float kDegrees = 57.2957795f;
  float hue = std::atan2(-w, u) * kDegrees;
  if (hue < 0) hue += 360;
  // The corners of the cell lie outside the circle, at up to 1.41, and are held at full
  // saturation.
  const float saturation = std::min(std::sqrt(u * u + w * w), 1.0f);
  // The height b is the value in HSV, which comes last, but the lightness in HLS, which comes
  // second.
  return model == tok::HSV ? QdColor{hue, saturation, b} : QdColor{hue, b, saturation};
}

// Stretches the cell to the ranges that the model's numbers have. For YIQ the first runs from 0 to
// 255, while the other two lie around 0, the second from -76 to 76. RGB and CMY use the cell as it
// is.
QdColor model_colour(Code model, float a, float b, float c) {
  switch (model) {
    case tok::HSV:
    case tok::HLS:
      return colour_wheel(model, a, b, c);
    case tok::YIQ:
      return {255 * a, 152 * (b - 0.5f), 133.11f * (c - 0.5f)};
    case tok::XYZ1:
      return {242.19f * a, 255 * b, 277.71f * c};
    default:
      return {a, b, c};
  }
}

void colour_model(const Pattern &pattern, PatternSamples &samples) {
  const LaneVector &p = samples.point;
  // Only the place within the cell counts, so the solid repeats in every unit cell.
  const Lanes a = cell_fraction(p.x), b = cell_fraction(p.y), c = cell_fraction(p.z);
  const Code model = pattern.params.code;
  for (int i = 0; i < kLanes; ++i) {
    const QdColor colour = convert_colour(model, model_colour(model, a[i], b[i], c[i]));
    samples.colour.r[i] = colour.r;
    samples.colour.g[i] = colour.g;
    samples.colour.b[i] = colour.b;
  }
}

constexpr PatternFunction kColourModels[] = {
    {tok::RGB, colour_model}, {tok::CMY, colour_model}, {tok::HSV, colour_model},
    {tok::HLS, colour_model}, {tok::YIQ, colour_model}, {tok::XYZ1, colour_model},
};

// Null for a code in no table. The result points into a family's table and not into the local
// array, which holds only spans.
const PatternFunction *find_function(Code code) {
  const std::span<const PatternFunction> families[] = {
      kColourModels, noise_patterns(), grain_patterns(), tile_patterns(), landscape_patterns()};
  for (const auto &family : families) {
    const auto found = std::ranges::find(family, code, &PatternFunction::code);
    if (found != family.end()) return &*found;
  }
  return nullptr;
}

// --- the way into the pattern's space -----------------------------------------------------------

/// Where a landscape's ground lies, in the space that its points are taken to first.
QdVector landscape_origin(const PatternParams &params, const PatternSpaces &spaces, bool in_world) {
  const QdVector ground = {0, params.param[1] >= 1e-5f ? params.param[1] : 0, 0};
  if (in_world) return ground;
  // The ground is given in world space, but the points will be in the primitive's space, or in eye
  // space if there is no primitive, so it has to follow them there.
  const QdVector in_eye_space = transform_position(ground, spaces.world_to_eye);
  return spaces.eye_to_primitive ? transform_position(in_eye_space, *spaces.eye_to_primitive)
                                 : in_eye_space;
}

QdMatrix eye_to_pattern(const PatternParams &params, const PatternSpaces &spaces,
                        const PatternPlacement &placement) {
  QdMatrix m = placement.in_world        ? spaces.eye_to_world
               : spaces.eye_to_primitive ? *spaces.eye_to_primitive
                                         : kIdentity;
  if (params.code == pattern::mountain) {
    // Has to come before the layer's and the texture's transforms, because the origin is measured
    // in the space that m leads to at this stage.
    make_translate_matrix(m, -landscape_origin(params, spaces, placement.in_world), false);
  }
  for (const TextureTransform *transform : {placement.layer, placement.texture}) {
    if (transform && transform->matrix_class != MatrixClass::identity) {
      // Points take the inverse, as moving a texture by 2 along x means looking it up at x - 2.
      // The layer's comes first, then the texture's.
      m = matrix_multiply(m, transform->inverse);
    }
  }
  return m;
}

// Points are rows multiplied from the left, with the translation in the matrix's last row.
LANE_FUNCTION LaneVector transformed(const LaneVector &p, const QdMatrix &matrix) {
  const auto &m = matrix.m;
  return {p.x * m[0][0] + p.y * m[1][0] + p.z * m[2][0] + m[3][0],
          p.x * m[0][1] + p.y * m[1][1] + p.z * m[2][1] + m[3][1],
          p.x * m[0][2] + p.y * m[1][2] + p.z * m[2][2] + m[3][2]};
}

}  // namespace

Pattern::Pattern(const PatternParams &params, const PatternSpaces &spaces,
                 const PatternPlacement &placement)
    : params(params),
      octaves(params.octaves >= 1 ? params.octaves : 6),
      frequency(params.frequency >= 1e-6f ? params.frequency : 1),
      eye_up(spaces.eye_up),
      eye_to_primitive(spaces.eye_to_primitive),
      eye_to_pattern_(eye_to_pattern(params, spaces, placement)) {
  // Without a function, apply() returns at once and changes nothing. An unknown code ends the same
  // way, but is reported, once per Pattern built.
  if (params.code == tok::OFF) return;
  if (const PatternFunction *function = find_function(params.code)) {
    evaluate_ = function->evaluate;
    has_colour_ = function->has_colour;
  } else {
    report_unknown_code("Compute_Solid_Texture()");
  }
}

VECTORISED void Pattern::apply(const LaneVector &eye_points, LaneVector &normals,
                               LaneColour &colours) const {
  if (!evaluate_) return;
  PatternSamples samples = {transformed(eye_points, eye_to_pattern_), normals, {}};
  // Set beforehand because most ways of setting a colour leave alpha alone.
  samples.colour.a = lanes(1);
  if (params.turbulence > 0) {
    // The same shift goes to all three axes, so points move along the diagonal. It is taken from
    // the unmoved points and comes before the function, so every pattern can be disturbed this
    // way.
    const Lanes shift = turbulence(*this, samples.point) * params.turbulence;
    samples.point = samples.point + LaneVector{shift, shift, shift};
  }
  evaluate_(*this, samples);
  normals = samples.normal;
  if (has_colour_) colours = samples.colour;
}

}  // namespace qv
