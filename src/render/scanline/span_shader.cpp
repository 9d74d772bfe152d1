/*
 * Computes the colours of the pieces of spans gathered for a row, a group of kLanes samples at a
 * time. begin_row() has to set the height first; clear() empties the list for the next batch.
 * shade() groups the pieces by material and packs their samples end to end in channels_.
 * interpolate() fills those channels from the span's vertices, and light() reads them back and
 * writes the results to colours_, where a piece's first and count tell which are its own.
 */
#include "render/scanline/span_shader.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace qv {
namespace {

// Copies sizeof(Lanes) bytes, so what it reads from, a vertex or a place in channels_, has to be
// at least that long; alignment does not matter.
LANE_FUNCTION Lanes load(const void *from) {
  Lanes values;
  std::memcpy(&values, from, sizeof values);
  return values;
}

LANE_FUNCTION Lanes clamped(Lanes x) {
  return at_most(at_least(x, 0), 1);
}

}  // namespace

SpanShader::SpanShader(RenderPass &pass, const ScanSpans &spans, int per_pixel_x, int per_pixel_y)
    : pass_(pass), spans_(spans), per_pixel_x_(per_pixel_x), per_pixel_y_(per_pixel_y) {}

void SpanShader::begin_row(int row) {
  // With 4 samples to a pixel, row 42 belongs to pixel row 10 and is looked at in its middle, at
  // 42.5.
  row_ = row;
  pixel_row_ = row / per_pixel_y_;
  height_ = static_cast<float>(row) + 0.5f;
}

void SpanShader::clear() {
  pieces_.clear();
  sample_count_ = 0;
}

VECTORISED void SpanShader::shade() {
  by_material_.resize(pieces_.size());
  std::iota(by_material_.begin(), by_material_.end(), 0);
  const auto material_of = [&](uint32_t piece) { return pieces_[piece].material; };
  if (!std::ranges::is_sorted(by_material_, {}, material_of)) {
    std::ranges::stable_sort(by_material_, {}, material_of);
  }
  // Whole groups of lanes are written, the last one past the end.
  if (stride_ < sample_count_ + kLanes) {
    // A new stride moves the channels, so this has to be done before anything is interpolated.
    // With 100 samples and 8 lanes, say, it becomes 216, which saves growing again for slightly
    // longer rows.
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
      // Pieces go in ascending places because a group writes past the piece's end: with 8 lanes, a
      // piece of 5 also fills places 5 to 7, which the next piece then overwrites.
      piece.first = end;
      interpolate(piece);
      end += piece.count;
    }
    // One call covers all pieces of the material, so a group of lanes may hold samples of several
    // pieces.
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

LaneVector SpanShader::get_vector(int channel, int first) const {
  return {get(Channel(channel), first), get(Channel(channel + 1), first),
          get(Channel(channel + 2), first)};
}

void SpanShader::set_vector(int channel, int first, const LaneVector &values) {
  set(Channel(channel), first, values.x);
  set(Channel(channel + 1), first, values.y);
  set(Channel(channel + 2), first, values.z);
}

SpanShader::SpanValues SpanShader::values_over(const ScanSpan &span, const auto &of_vertex) const {
  Lanes on_edge[2];
  for (int i = 0; i < 2; ++i) {
    const auto [a, b] = span.edges[i].ends;
    const float top = spans_.vertex(a).y, bottom = spans_.vertex(b).y;
    const Lanes from = load(&of_vertex(a));
    // The factor is the part of the way down the edge: from 50 to 40 at a height of 42.5 it is 7.5
    // / 10, so three quarters of the change to the lower end. The two ends must differ in height,
    // or this divides by zero.
    on_edge[i] = from + (load(&of_vertex(b)) - from) * ((top - height_) / (top - bottom));
  }
  // The full width between the edges, as the span itself may begin or end inside them. Values are
  // therefore counted from the edge, not from span.left. A width of zero gets no slope.
  const float width = span.edges[1].at(height_) - span.edges[0].at(height_);
  return {on_edge[0], width != 0 ? (on_edge[1] - on_edge[0]) / width : Lanes{}};
}

/// To the next row up.
Lanes SpanShader::change_per_row(const ScanSpan &span, const auto &of_vertex,
                                 const Lanes &per_column) const {
  const ScanEdge &edge = span.edges[0];
  const auto [a, b] = edge.ends;
  const Lanes along_edge =
      (load(&of_vertex(a)) - load(&of_vertex(b))) / (spans_.vertex(a).y - spans_.vertex(b).y);
  // A step along the edge also goes sideways; the second part takes that out, so that the column
  // stays the same.
  return along_edge + per_column * edge.slope;
}

/// A pixel takes the values of the middle of what the span covers of it.
void SpanShader::interpolate(const Piece &piece) {
  constexpr int kNormal = 0, kColour = 4;  // places in a ScanVertex
  const ScanSpan &span = *piece.span;
  const ScanMaterial &material = spans_.material(piece.material);
  const ScanPolygon &polygon = spans_.polygon(span);
  const auto of_vertex = [&](uint32_t i) -> const ScanVertex & { return spans_.vertex(i); };
  const auto [from, slope] = values_over(span, of_vertex);
  const float begin = span.edges[0].at(height_);
  const auto depth = static_cast<float>(polygon.depth_at(span.left, height_));
  const auto depth_slope = static_cast<float>(polygon.depth_per_column);

  for (int i = 0; i < piece.count; i += kLanes) {
    const int first = piece.first + i;
    const Lanes column = to_float(kLaneNumbers + (piece.column + i));
    // For a span from 10.4 to 19.5, column 10 is taken at 10.7, column 11 at 11.5 and column 19 at
    // 19.25. This keeps the samples at both ends within the span.
    const Lanes x = 0.5f * (at_least(column, span.left) + at_most(column + 1, span.right));
    const Lanes way = x - begin;
    set(kX, first, x);
    for (int c = 0; c < 4; ++c) {
      set(Channel(kRed + c), first, from[kColour + c] + way * slope[kColour + c]);
    }
    if (!material.lit) continue;
    set(kDepth, first, depth + (x - span.left) * depth_slope);
    set(kBack, first, lanes(polygon.shows_back));
    for (int c = 0; c < 3; ++c) {
      set(Channel(kNormalX + c), first, from[kNormal + c] + way * slope[kNormal + c]);
    }
  }
  // Both calls read kX, and add_spread() also reads kDepth, so they come after the loop.
  if (!material.lit || !material.finish) return;
  if (material.finish->reads_texture_places()) add_footprints(piece);
  if (material.finish->reflections) add_spread(piece, slope);
}

/// How the surface's images lie on the samples.
void SpanShader::add_footprints(const Piece &piece) {
  const ScanSpan &span = *piece.span;
  const auto of_vertex = [&](uint32_t i) -> const ScanImage & { return spans_.image(i); };
  const auto [from, dx] = values_over(span, of_vertex);
  const Lanes dy = change_per_row(span, of_vertex, dx);
  const float begin = span.edges[0].at(height_);
  const float least = pass_.view.perspective ? 1 / pass_.view.yon : 1;

  for (int i = 0; i < piece.count; i += kLanes) {
    const int first = piece.first + i;
    const Lanes way = get(kX, first) - begin;
    // The third value of a ScanImage divides the other two. The lower limit keeps the divisor away
    // from zero where lanes lie beyond the piece.
    const Lanes scale = 1 / at_least(from[2] + way * dx[2], least);
    // The derivatives below follow the quotient rule: with a first value of 2 and a third of 0.5,
    // u is 4; if these change by 0.1 and 0.01 per column, u changes by (0.1 - 4 * 0.01) * 2 =
    // 0.12.
    const Lanes u = (from[0] + way * dx[0]) * scale, v = (from[1] + way * dx[1]) * scale;
    set(kU, first, u);
    set(kV, first, v);
    set(kUDx, first, (dx[0] - u * dx[2]) * scale);
    set(kVDx, first, (dx[1] - v * dx[2]) * scale);
    set(kUDy, first, (dy[0] - u * dy[2]) * scale);
    set(kVDy, first, (dy[1] - v * dy[2]) * scale);
  }
  if (!spans_.material(piece.material).finish->textures->has_bumps()) return;

  const auto tangents_of = [&](uint32_t i) -> const ScanTangents & { return spans_.tangents(i); };
  const auto [tangents, tangents_dx] = values_over(span, tangents_of);
  for (int i = 0; i < piece.count; i += kLanes) {
    const int first = piece.first + i;
    const Lanes way = get(kX, first) - begin;
    for (int c = 0; c < 6; ++c) {
      set(Channel(kTangentU + c), first, tangents[c] + way * tangents_dx[c]);
    }
  }
}

/// How points and normals change from pixel to pixel.
void SpanShader::add_spread(const Piece &piece, const Lanes &vertex_per_column) {
  const ScanPolygon &polygon = spans_.polygon(*piece.span);
  const auto of_vertex = [&](uint32_t i) -> const ScanVertex & { return spans_.vertex(i); };
  const Lanes per_row = change_per_row(*piece.span, of_vertex, vertex_per_column);
  const auto normal_of = [](const Lanes &vertex) {
    return lanes(QdVector{vertex[0], vertex[1], vertex[2]});
  };
  for (int i = 0; i < piece.count; i += kLanes) {
    const int first = piece.first + i;
    const Lanes x = get(kX, first), depth = get(kDepth, first);
    const LaneVector here = point_at(x, height_, depth);
    // Depth is linear over the image, but in perspective the point is not, so the neighbour one
    // column on is worked out in full and subtracted.
    const LaneVector right =
        point_at(x + 1, height_, depth + static_cast<float>(polygon.depth_per_column));
    const LaneVector above =
        point_at(x, height_ + 1, depth + static_cast<float>(polygon.depth_per_row));
    set_vector(kPointDx, first, right - here);
    set_vector(kPointDy, first, above - here);
    // The normal changes evenly across the span before it is brought to unit length, so each group
    // gets the same values.
    set_vector(kNormalDx, first, normal_of(vertex_per_column));
    set_vector(kNormalDy, first, normal_of(per_row));
  }
}

/// A place in eye space.
LaneVector SpanShader::point_at(Lanes x, float height, Lanes depth) const {
  const SightLines &sight = spans_.sight();
  const LaneVector point = {
      static_cast<float>(sight.x) + x * static_cast<float>(sight.x_per_column),
      lanes(static_cast<float>(sight.y + height * sight.y_per_row)), depth};
  if (!pass_.view.perspective) return point;
  // Depth is -1 / z here, so -0.25 gives z = 4, and x and y grow by that factor.
  const Lanes z = -1 / depth;
  return {point.x * z, point.y * z, z};
}

// --- light ---------------------------------------------------------------------------------------

void SpanShader::light(const ScanMaterial &material, int first, int end) {
  const Surface &surface = *material.surface;
  const Instance *instance = material.place->instance;
  const Finish *finish = material.finish;
  const TextureLayers *textures = finish && finish->textures ? &*finish->textures : nullptr;
  ShadeGroup group = {.pass = pass_,
                      .shaded_samples = shaded_samples_,
                      .surface = surface,
                      .lights = *material.lights,
                      .active = {},
                      .x = {},
                      .y = pixel_row_,
                      .use_shadows = pass_.options.shadows && (!instance || instance->shadowed),
                      .use_maps = surface.chrome && surface.chrome->enabled};
  SurfaceSpread spread;
  Mask shows_back = {};
  // The group points to this mask and to spread, which the loop refills before shading; both have
  // to live as long as the group.
  group.shows_back = &shows_back;
  if (finish && finish->reflections) group.reflections = &*finish->reflections;
  group.spread = &spread;
  SampleLanes samples;
  samples.values = {surface, lanes(surface.colour)};

  for (; first < end; first += kLanes) {
    const LaneColour own = {get(kRed, first), get(kGreen, first), get(kBlue, first),
                            get(kAlpha, first)};
    if (!material.lit) {
      store({clamped(own.r), clamped(own.g), clamped(own.b),
             material.see_through ? clamped(own.a) : lanes(1)},
            first);
      continue;
    }
    const Lanes x = get(kX, first), depth = get(kDepth, first);
    // The last group may reach past the end: with 3 samples left only lanes 0 to 2 are active.
    group.active = kLaneNumbers < end - first;
    group.x = to_integer(x / static_cast<float>(per_pixel_x_));
    samples.point = point_at(x, height_, depth);
    shows_back = get(kBack, first) > 0;
    const LaneVector normal = {get(kNormalX, first), get(kNormalY, first), get(kNormalZ, first)};
    const Lanes length = square_root(dot(normal, normal));
    // The limit keeps a normal of length zero at zero instead of dividing by it.
    samples.normal = samples.face_normal = normal * (1 / at_least(length, 1e-20f));
    samples.values.set_colour(surface, own);
    samples.values.face_opacity = own.a;

    LaneColour result;
    if (surface.shadow_catcher) {
      result = lanes(QvRgba{});
      shadow_depths(group, samples, result.a);
    } else {
      if (textures) textures->apply(footprints(*textures, first), group.active, samples);
      if (group.reflections) {
        spread = {get_vector(kPointDx, first), get_vector(kPointDy, first),
                  get_vector(kNormalDx, first), get_vector(kNormalDy, first)};
      }
      ShadedLanes shaded;
      shade_samples(group, samples, !material.see_through, shaded);
      result = material.see_through
                   ? combine_transparent_shade(shaded, samples.values.face_opacity, surface)
                   : LaneColour{shaded.base.r, shaded.base.g, shaded.base.b, lanes(1)};
      // Textures may have changed the values, so the next group starts from the surface again.
      if (textures) samples.values = {surface, lanes(surface.colour)};
    }
    store(result, first);
  }
}

void SpanShader::store(const LaneColour &colour, int first) {
  // Whole groups are written, also past the end; the next material overwrites that, and the extra
  // lanes in stride_ leave room after the last one.
  for (int i = 0; i < kLanes; ++i) {
    colours_[first + i] = {colour.r[i], colour.g[i], colour.b[i], colour.a[i]};
  }
}

TextureFootprint SpanShader::footprints(const TextureLayers &textures, int first) const {
  TextureFootprint result;
  if (!textures.has_images()) return result;
  result.u = get(kU, first);
  result.v = get(kV, first);
  result.u_dx = get(kUDx, first);
  result.v_dx = get(kVDx, first);
  result.u_dy = get(kUDy, first);
  result.v_dy = get(kVDy, first);
  if (textures.has_bumps()) {
    result.tangent_u = get_vector(kTangentU, first);
    result.tangent_v = get_vector(kTangentV, first);
  }
  return result;
}

}  // namespace qv
