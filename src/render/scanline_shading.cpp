/*
 * Turns pieces of spans into colours, a group of lanes at a time. shade() puts the pieces in order
 * of material and gives each its place in the sample arrays, interpolate() fills the channels
 * there from the span's two edges, and light() makes colours of each material's run. The height
 * set by begin_row() serves all of these steps, so the pieces of a row must be shaded before the
 * next row begins. clear() then makes room for new pieces.
 */
#include "render/scanline_shading.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "render/view.h"
#include "scene/scene.h"

namespace qv {
namespace {

QV_LANE_FUNCTION Lanes load(const void *from) {
  Lanes values;
  // Copying bytes asks for no alignment, which matters because pieces begin at any sample. A whole
  // group must be readable from here.
  std::memcpy(&values, from, sizeof values);
  return values;
}

QV_LANE_FUNCTION Lanes clamped(Lanes x) {
  return at_most(at_least(x, 0), 1);
}

}  // namespace

SpanShader::SpanShader(const ScanSpans &spans, int per_pixel_x, int per_pixel_y)
    : spans_(spans), per_pixel_x_(per_pixel_x), per_pixel_y_(per_pixel_y) {}

void SpanShader::begin_row(int row) {
  row_ = row;
  // Row 7 with 4 rows to a pixel belongs to pixel row 1, while the height is 7.5, the middle of
  // the row of samples.
  pixel_row_ = row / per_pixel_y_;
  height_ = static_cast<float>(row) + 0.5f;
}

void SpanShader::clear() {
  // The channels and colours keep their size, so that later batches can use the same memory.
  pieces_.clear();
  sample_count_ = 0;
}

QV_VECTORISED void SpanShader::shade() {
  by_material_.resize(pieces_.size());
  std::iota(by_material_.begin(), by_material_.end(), 0);
  const auto material_of = [&](uint32_t piece) { return pieces_[piece].material; };
  // Each call of light() handles one material, so its pieces have to lie together. Often they do
  // already, and then the sort is saved.
  if (!std::ranges::is_sorted(by_material_, {}, material_of)) {
    std::ranges::stable_sort(by_material_, {}, material_of);
  }
  // Whole groups of lanes are written, the last one past the end.
  if (stride_ < sample_count_ + kLanes) {
    // For 100 samples and 8 lanes, 108 places are needed and 216 are made, so that slightly larger
    // batches do not resize again. The channels lie one stride apart, so a new stride moves them
    // all, which does no harm before they are filled.
    stride_ = 2 * (sample_count_ + kLanes);
    channels_.resize(static_cast<size_t>(stride_) * kChannels);
    colours_.resize(stride_);
  }
  int end = 0;
  for (size_t i = 0; i < by_material_.size();) {
    const uint32_t material = pieces_[by_material_[i]].material;
    const int first = end;
    for (; i < by_material_.size() && pieces_[by_material_[i]].material == material; ++i) {
      Piece &piece = pieces_[by_material_[i]];
      // Pieces lie end to end, not rounded up to whole groups. With 8 lanes, a piece of 5 samples
      // writes places 0 to 7, and the next one, from 5 on, writes over the surplus. This works
      // only because they are filled in rising order.
      piece.first = end;
      interpolate(piece);
      end += piece.count;
    }
    light(spans_.material(material), first, end);
  }
}

// --- between the vertices ------------------------------------------------------------------------

Lanes SpanShader::get(Channel channel, int first) const {
  return load(&channels_[channel * stride_ + first]);
}

void SpanShader::set(Channel channel, int first, const Lanes &values) {
  std::memcpy(&channels_[channel * stride_ + first], &values, sizeof values);
}

/// A vertex as it would be on an edge.
Lanes SpanShader::vertex_on(const ScanEdge &edge) const {
  const ScanVertex &a = spans_.vertex(edge.ends[0]), &b = spans_.vertex(edge.ends[1]);
  // For ends at heights 10 and 2 and a row at 7.5, the part is 2.5 / 8 = 0.3125 of the way from
  // the first to the second. The ends must differ in height, as they do on an edge that crosses
  // the row.
  const float part = (a.y - height_) / (a.y - b.y);
  const Lanes from = load(&a);
  return from + (load(&b) - from) * part;
}

/// A pixel that the span covers in part takes the values of the place in it that is nearest to the
/// pixel's middle.
void SpanShader::interpolate(const Piece &piece) {
  constexpr int kNormal = 0, kColour = 4;  // places in a ScanVertex
  const ScanSpan &span = *piece.span;
  const ScanMaterial &material = spans_.material(piece.material);
  const ScanPolygon &polygon = spans_.polygon(span);
  const Lanes from = vertex_on(span.edges[0]);
  // Measured between the edges themselves and not from span.left, which may have been cut: the
  // values then stay where they belong on the polygon.
  const float begin = span.edges[0].at(height_), width = span.edges[1].at(height_) - begin;
  // Where the edges meet there is no width to divide by, and the values of the first edge serve
  // throughout.
  const Lanes slope = width != 0 ? (vertex_on(span.edges[1]) - from) / width : Lanes{};
  const auto depth = static_cast<float>(polygon.depth_at(span.left, height_));
  const auto depth_slope = static_cast<float>(polygon.depth_per_column);

  for (int i = 0; i < piece.count; i += kLanes) {
    const int first = piece.first + i;
    Lanes x = to_float(kLaneNumbers + (piece.column + i)) + 0.5f;
    // A span that begins at 4.7 takes column 4 at 4.7 and not at its middle, 4.5, where values
    // would be carried on past the edge. Lanes beyond the end of the piece are held in the same
    // way.
    x = at_most(at_least(x, span.left), span.right);
    const Lanes way = x - begin;
    set(kX, first, x);
    // The four colour channels must follow one another in Channel, in the order that they have in
    // a vertex.
    for (int c = 0; c < 4; ++c) {
      set(Channel(kRed + c), first, from[kColour + c] + way * slope[kColour + c]);
    }
    // light() reads only the colour channels of an unlit material, so the rest may keep old
    // values.
    if (!material.lit) continue;
    set(kDepth, first, depth + (x - span.left) * depth_slope);
    for (int c = 0; c < 3; ++c) {
      set(Channel(kNormalX + c), first, from[kNormal + c] + way * slope[kNormal + c]);
    }
  }
}

// --- light ---------------------------------------------------------------------------------------

void SpanShader::light(const ScanMaterial &material, int first, int end) {
  const Surface_Type &surface = *material.surface;
  const QvInstance *instance = material.instance;
  const SightLines &sight = spans_.sight();
  const auto sight_x = static_cast<float>(sight.x);
  const auto sight_per_column = static_cast<float>(sight.x_per_column);
  const auto sight_y = static_cast<float>(sight.y + height_ * sight.y_per_row);
  // What holds for the whole run is looked up once. Without an instance, the scene's option alone
  // decides about shadows.
  ShadeGroup group = {
      .surface = surface,
      .lights = g_pass.lights.reaching(instance),
      .active = {},
      .x = {},
      .y = pixel_row_,
      .use_shadows = qv_current_scene->opt.shadows && (!instance || instance->shadowed),
      .use_maps = surface.chrome && surface.chrome->enabled};
  SampleLanes samples;
  samples.values = {surface, lanes(surface.colour)};

  for (; first < end; first += kLanes) {
    const LaneColour own = {get(kRed, first), get(kGreen, first), get(kBlue, first),
                            get(kAlpha, first)};
    // Unlit samples show the interpolated colour as it is. An opaque material gets an alpha of 1,
    // whatever its vertices say.
    if (!material.lit) {
      store({clamped(own.r), clamped(own.g), clamped(own.b),
             material.see_through ? clamped(own.a) : lanes(1)},
            first);
      continue;
    }
    const Lanes x = get(kX, first), depth = get(kDepth, first);
    // With 3 samples left, lanes 0 to 2 are active. The others hold leftovers from beyond the run.
    group.active = kLaneNumbers < end - first;
    group.x = to_integer(x / static_cast<float>(per_pixel_x_));
    samples.point = {sight_x + x * sight_per_column, lanes(sight_y), depth};
    if (g_view.perspective) {
      // In perspective the depth is -1/z, which unlike z changes evenly along a row. A depth of
      // 0.05 gives z = -20, and a sight x of 0.3 then becomes -6.
      const Lanes z = -1 / depth;
      samples.point = {samples.point.x * z, samples.point.y * z, z};
    }
    const LaneVector normal = {get(kNormalX, first), get(kNormalY, first), get(kNormalZ, first)};
    const Lanes length = square_root(dot(normal, normal));
    // Normals between two vertices come out shorter than 1. The lower bound keeps a zero normal at
    // zero instead of dividing by it.
    samples.normal = samples.face_normal = normal * (1 / at_least(length, 1e-20f));
    samples.values.set_colour(surface, own);
    samples.values.face_opacity = own.a;

    LaneColour result;
    if (surface.shadow_catcher) {
      catch_shadows(material, group, samples, result);
    } else {
      if (material.texture_kinds) texture(material, group, samples);
      ShadedLanes shaded;
      shade_samples(group, samples, !material.see_through, shaded);
      // The opacity is read from the samples and not from own, because texture() writes samples
      // back in between.
      result = material.see_through
                   ? combine_transparent_shade(shaded, samples.values.face_opacity, surface)
                   : LaneColour{shaded.base.r, shaded.base.g, shaded.base.b, lanes(1)};
      // The next group must start from the surface's own values, not from what the textures made
      // of these.
      if (material.texture_kinds) samples.values = {surface, lanes(surface.colour)};
    }
    store(result, first);
  }
}

void SpanShader::store(const LaneColour &colour, int first) {
  // Idle lanes are written too, which is why shade() leaves room for a group past the end.
  for (int i = 0; i < kLanes; ++i) {
    colours_[first + i] = {colour.r[i], colour.g[i], colour.b[i], colour.a[i]};
  }
}

/// Texture layers work on one sample at a time.
void SpanShader::texture(const ScanMaterial &material, const ShadeGroup &group,
                         SampleLanes &samples) const {
  for (int i = 0; i < kLanes; ++i) {
    // Idle lanes hold no sample of this run, so work on them would be wasted.
    if (!group.active[i]) continue;
    QvShadeRequest request = {samples.get(i), material.surface,  material.instance, group.x[i],
                              group.y,        group.use_shadows, group.use_maps};
    ProcessTexture(request, material.texture_kinds);
    samples.set(i, request);
  }
}

void SpanShader::catch_shadows(const ScanMaterial &material, const ShadeGroup &group,
                               const SampleLanes &samples, LaneColour &out) const {
  // The colour stays black, and below only the alpha of active lanes is set. Idle lanes keep
  // zeros, so store() finds a value in every lane.
  out = lanes(QvRgba{});
  for (int i = 0; i < kLanes; ++i) {
    if (!group.active[i]) continue;
    const QvShadeRequest request = {samples.get(i), material.surface, material.instance,
                                    group.x[i],     group.y,          group.use_shadows,
                                    group.use_maps};
    ShadeResult result;
    out.a[i] = light_visibility(request, result);
  }
}

}  // namespace qv
