// The method that makes a face of a shadow map. For each pixel it keeps the depth half-way between
// the nearest surface that casts shadows and the nearest one behind it that can receive them. So
// neither is mistaken for the other when the map is looked up.
#include "core/library.h"
#include "core/report.h"
#include "render/methods.h"
#include "render/scanline/method.h"
#include "scene/shadow_map.h"

namespace qv {
namespace {

using Image = ShadowMapImage;

/// The columns whose middles a span covers.
struct Columns {
  int first, last;

  explicit Columns(const ScanSpan &span)
      : first(round_up(span.left - 0.5f)), last(round_up(span.right - 0.5f) - 1) {}
};

/// Eight columns of a row. The struct's own alignment holds in a vec, that of Lanes does not.
struct alignas(2 * sizeof(Lanes)) ColumnGroup {
  Lanes nearest;  ///< of the surfaces that cast shadows
  Lanes behind;   ///< the nearest behind that one which receives them
};

/// How an image lies on a span, on one row.
class ImageRun {
 public:
  ImageRun(const ScanSpans &spans, const ScanSpan &span, float height) {
    float x[2], u[2], v[2], weight[2];
    for (int i = 0; i < 2; ++i) {
      const auto [a, b] = span.edges[i].ends;
      const float top = spans.vertex(a).y, bottom = spans.vertex(b).y;
      const float part = (top - height) / (top - bottom);
      const ScanImage &from = spans.image(a), &to = spans.image(b);
      x[i] = span.edges[i].at(height);
      u[i] = from.u + part * (to.u - from.u);
      v[i] = from.v + part * (to.v - from.v);
      weight[i] = from.weight + part * (to.weight - from.weight);
    }
    const float width = x[1] - x[0], scale = width != 0 ? 1 / width : 0;
    begin_ = x[0];
    u_ = u[0];
    v_ = v[0];
    weight_ = weight[0];
    u_dx_ = (u[1] - u[0]) * scale;
    v_dx_ = (v[1] - v[0]) * scale;
    weight_dx_ = (weight[1] - weight[0]) * scale;
  }

  LANE_FUNCTION TextureFootprint at(Lanes x) const {
    const Lanes way = x - begin_, scale = 1 / (weight_ + way * weight_dx_);
    TextureFootprint out = {};
    out.u = (u_ + way * u_dx_) * scale;
    out.v = (v_ + way * v_dx_) * scale;
    out.u_dx = (u_dx_ - out.u * weight_dx_) * scale;
    out.v_dx = (v_dx_ - out.v * weight_dx_) * scale;
    // A hole needs no exact footprint: it is taken to be square.
    out.u_dy = -out.v_dx;
    out.v_dy = out.u_dx;
    return out;
  }

 private:
  float begin_;
  float u_, v_, weight_;
  float u_dx_, v_dx_, weight_dx_;
};

class ShadowDepths : public ScanlineMethod {
 public:
  explicit ShadowDepths(RenderPass &pass)
      : ScanlineMethod(pass, pass.size.width, pass.size.height),
        image_(pass.size.width, pass.size.height),
        stride_(image_.tiles_across * Image::kTileWidth),
        row_(stride_ / kLanes),
        band_(static_cast<size_t>(stride_) * Image::kTileHeight, Image::kNoDepth) {}

  /// A map that is not finished has no images at all.
  ~ShadowDepths() override {
    if (!finished_ && pass_.request.shadow.map) free_shadow_images(*pass_.request.shadow.map);
  }

 private:
  void draw_image() override {
    const int height = pass_.size.height;
    for (int row = height - 1; row >= 0; --row) {
      render_deferred(row);
      draw_row(row, spans_.at(row));
      if (row % Image::kTileHeight != 0) continue;
      if (check_user_interrupt(height - row, height)) {
        report(Severity::fatal, "FATAL_USER_ABORT", "Zprocess_last_line()");
      }
      keep_band(row / Image::kTileHeight);
    }
    finish_image();
  }

  void draw_row(int row, std::span<const ScanSpan> spans);
  template <class Take>
  LANE_FUNCTION void cover(const ScanSpan &span, float height, const Take &take) const;
  LANE_FUNCTION Mask opaque_parts(const ScanSpan &span, const TextureLayers &textures, float height,
                                  Lanes x, Lanes z, const Mask &covered) const;
  void keep_band(int tile_row);
  void remove_isolated_depths();
  void finish_image();

  Image image_;
  const int stride_;  ///< of the band's rows
  vec<ColumnGroup> row_;
  vec<float> band_;  ///< the rows of one row of tiles
  bool band_used_ = false, finished_ = false;
};

/// Hands the span's depths to `take`, a group of columns at a time.
template <class Take>
void ShadowDepths::cover(const ScanSpan &span, float height, const Take &take) const {
  const Columns columns(span);
  if (columns.first > columns.last) return;
  const ScanPolygon &polygon = spans_.polygon(span);
  const Finish *finish = spans_.material(polygon.material).finish;
  const auto depth = static_cast<float>(polygon.depth_at(columns.first + 0.5, height));
  const auto slope = static_cast<float>(polygon.depth_per_column);
  for (int i = columns.first / kLanes; i <= columns.last / kLanes; ++i) {
    const Mask column = kLaneNumbers + i * kLanes;
    Mask covered = (column >= columns.first) & (column <= columns.last);
    Lanes z = depth + to_float(column - columns.first) * slope;
    if (pass_.view.perspective) z = -1 / z;
    if (finish) {
      covered &= opaque_parts(span, *finish->textures, height, to_float(column) + 0.5f, z, covered);
    }
    take(i, covered, z);
  }
}

/// True where the surface's textures leave something to throw a shadow.
Mask ShadowDepths::opaque_parts(const ScanSpan &span, const TextureLayers &textures, float height,
                                Lanes x, Lanes z, const Mask &covered) const {
  const ScanPolygon &polygon = spans_.polygon(span);
  const Surface &surface = *spans_.material(polygon.material).surface;
  const SightLines &sight = spans_.sight();
  const Lanes scale = pass_.view.perspective ? z : lanes(1);

  SampleLanes samples = {};
  samples.values = {surface, lanes(surface.colour)};
  samples.point = {
      (static_cast<float>(sight.x) + x * static_cast<float>(sight.x_per_column)) * scale,
      static_cast<float>(sight.y + height * sight.y_per_row) * scale, z};
  textures.apply(ImageRun(spans_, span, height).at(x), covered, samples);
  return samples.values.face_opacity > 0;
}

VECTORISED void ShadowDepths::draw_row(int row, std::span<const ScanSpan> spans) {
  if (spans.empty()) return;
  const float height = static_cast<float>(row) + 0.5f;
  for (ColumnGroup &group : row_) group = {lanes(Image::kNoDepth), lanes(Image::kNoDepth)};

  bool any_caster = false;
  for (const ScanSpan &span : spans) {
    const ScanMaterial &material = spans_.material(spans_.polygon(span).material);
    if (!material.place->instance->casts_shadows || material.surface->shadow_catcher) continue;
    any_caster = true;
    cover(span, height, [&](int i, const Mask &covered, const Lanes &z) {
      Lanes &nearest = row_[i].nearest;
      nearest = covered & (z < nearest) ? z : nearest;
    });
  }
  if (!any_caster) return;
  const float least_gap = pass_.options.shadowmap.flags & 2 ? 0.2f : 0;
  for (const ScanSpan &span : spans) {
    if (!spans_.material(spans_.polygon(span).material).place->instance->shadowed) continue;
    cover(span, height, [&](int i, const Mask &covered, const Lanes &z) {
      auto &[nearest, behind] = row_[i];
      const Mask is_next = (z > nearest + least_gap) & (z < behind);
      behind = covered & is_next ? z : behind;
    });
  }

  float *out = &band_[static_cast<size_t>(row % Image::kTileHeight) * stride_];
  for (const auto &[nearest, behind] : row_) {
    const Mask both = behind < Image::kNoDepth;
    const Lanes middle = both ? 0.5f * (nearest + behind) : lanes(Image::kNoDepth);
    band_used_ |= any(both);
    for (int lane = 0; lane < kLanes; ++lane) out[lane] = middle[lane];
    out += kLanes;
  }
}

/// Single pixels are no shadows, but rounding where surfaces meet.
void ShadowDepths::remove_isolated_depths() {
  const auto is_empty = [&](int x, int y) {
    return x < 0 || x >= stride_ || y < 0 || y >= Image::kTileHeight ||
           band_[static_cast<size_t>(y) * stride_ + x] == Image::kNoDepth;
  };
  for (int y = 0; y < Image::kTileHeight; ++y) {
    for (int x = 0; x < stride_; ++x) {
      if (!is_empty(x, y) && is_empty(x - 1, y) && is_empty(x + 1, y) && is_empty(x, y - 1) &&
          is_empty(x, y + 1)) {
        band_[static_cast<size_t>(y) * stride_ + x] = Image::kNoDepth;
      }
    }
  }
}

void ShadowDepths::keep_band(int tile_row) {
  if (!std::exchange(band_used_, false)) return;
  remove_isolated_depths();
  for (int tile = 0; tile < image_.tiles_across; ++tile) {
    image_.set_tile(tile, tile_row, &band_[tile * Image::kTileWidth], stride_);
  }
  std::ranges::fill(band_, Image::kNoDepth);
}

void ShadowDepths::finish_image() {
  finished_ = true;
  const auto &[map, face] = pass_.request.shadow;
  if (!map || image_.empty()) return;
  const View &view = pass_.view;
  image_.perspective = view.perspective;
  image_.world_to_light = view.world_to_eye;
  image_.light_to_pixels = view.eye_to_ndc;
  for (auto &row : image_.light_to_pixels.m) {
    row[0] *= static_cast<float>(image_.width);
    row[1] *= static_cast<float>(image_.height);
  }
  map->faces[face] = std::make_unique<Image>(std::move(image_));
}

}  // namespace

std::unique_ptr<RenderMethod> make_shadow_depths(RenderPass &pass) {
  return std::make_unique<ShadowDepths>(pass);
}

}  // namespace qv
