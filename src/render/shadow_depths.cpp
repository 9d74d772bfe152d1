// The method that makes a face of a shadow map. For each pixel it keeps a depth between the nearest
// surface that casts shadows and the nearest one behind it that can receive them: half-way, but no
// farther behind the first than the points around a pixel that are compared with it may lie. So
// neither is mistaken for the other when the map is looked up.
#include <cmath>

#include "core/library.h"
#include "core/report.h"
#include "render/methods.h"
#include "render/scanline/method.h"
#include "render/shadow_map.h"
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
  Lanes limit;    ///< how far behind it a depth may be kept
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
        radius_(shadow_radius(settings(pass), pass.size.width)),
        pixel_(pass.camera.settings.window_width /
               ((pass.view.perspective ? pass.view.window_distance : 1) *
                static_cast<float>(pass.size.width))),
        unit_(std::min(kFarthest / pass.camera.settings.yon, 1.0f)),
        row_(stride_ / kLanes) {
    begin_band();
  }

  /// A map that is not finished has no images at all.
  ~ShadowDepths() override {
    if (!finished_ && pass_.request.shadow.map) free_shadow_images(*pass_.request.shadow.map);
  }

 private:
  static const ShadowMapSettings &settings(const RenderPass &pass) {
    const ShadowMap *map = pass.request.shadow.map;
    return map ? settings_in_force(*map) : pass.options.shadowmap;
  }

  static constexpr float kFarthest = 1e6f;

  void draw_image() override {
    const int height = pass_.size.height;
    for (int row = height - 1; row >= 0; --row) {
      render_deferred(row);
      draw_row(row, spans_.at(row));
      if (row % Image::kTileHeight != 0) continue;
      if (check_user_interrupt(height - row, height)) {
        report(Severity::fatal, "FATAL_USER_ABORT", "Zprocess_last_line()");
      }
      end_band();
      if (row > 0) begin_band();
    }
    finish_image();
  }

  void draw_row(int row, std::span<const ScanSpan> spans);
  template <class Take>
  LANE_FUNCTION void cover(const ScanSpan &span, float height, const Take &take) const;
  LANE_FUNCTION Mask opaque_parts(const ScanSpan &span, const TextureLayers &textures, float height,
                                  Lanes x, Lanes z, const Mask &covered) const;
  LANE_FUNCTION Lanes limit(const ScanSpan &span, const Lanes &z) const;

  /// The rows of one row of tiles. Where nothing lies in the shadow of a surface, the depth is
  /// negative.
  struct Band {
    vec<float> depths;
    std::vector<bool> has_shadows;  ///< tile by tile; empty for none
  };
  void begin_band();
  void end_band();
  void find_shadows(Band &band) const;
  void keep_band(int number);
  void finish_image();

  Image image_;
  const int stride_;    ///< of the bands' rows
  const float radius_;  ///< in pixels, of what is compared with a depth
  const float pixel_;   ///< its size, with perspective at the depth 1
  const float unit_;    ///< in which depths are kept: they must not reach kNoDepth
  vec<ColumnGroup> row_;
  std::vector<Band> bands_;  ///< from the top
  bool band_has_shadows_ = false, finished_ = false;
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

Lanes ShadowDepths::limit(const ScanSpan &span, const Lanes &z) const {
  const ScanPolygon &polygon = spans_.polygon(span);
  const auto slope =
      static_cast<float>(std::abs(polygon.depth_per_column) + std::abs(polygon.depth_per_row));
  const Lanes scale = pass_.view.perspective ? z : lanes(1);
  return most_shadow_gap(slope * scale * scale, pixel_ * scale, radius_);
}

VECTORISED void ShadowDepths::draw_row(int row, std::span<const ScanSpan> spans) {
  if (spans.empty()) return;
  const float height = static_cast<float>(row) + 0.5f;
  const Lanes none = lanes(FLT_MAX);
  for (ColumnGroup &group : row_) group = {none, Lanes{}, none};

  for (const ScanSpan &span : spans) {
    const ScanMaterial &material = spans_.material(spans_.polygon(span).material);
    if (!material.place->instance->casts_shadows || material.surface->shadow_catcher) continue;
    cover(span, height, [&](int i, const Mask &covered, const Lanes &z) {
      ColumnGroup &group = row_[i];
      const Mask is_nearer = covered & (z < group.nearest);
      group.limit = is_nearer ? limit(span, z) : group.limit;
      group.nearest = is_nearer ? z : group.nearest;
    });
  }
  const float least_gap = pass_.options.shadowmap.flags & 2 ? 0.2f : 0;
  for (const ScanSpan &span : spans) {
    if (!spans_.material(spans_.polygon(span).material).place->instance->shadowed) continue;
    cover(span, height, [&](int i, const Mask &covered, const Lanes &z) {
      ColumnGroup &group = row_[i];
      const Mask is_lit = group.nearest == none;
      const Mask is_next =
          covered & (is_lit | (z > group.nearest + least_gap)) & (z < group.behind);
      if (any(is_next & is_lit)) group.limit = is_next & is_lit ? limit(span, z) : group.limit;
      group.behind = is_next ? z : group.behind;
    });
  }

  Band &band = bands_.back();
  float *out = &band.depths[static_cast<size_t>(row % Image::kTileHeight) * stride_];
  for (const auto &[nearest, limit, behind] : row_) {
    const Mask is_lit = nearest == none, both = ~is_lit & (behind < none);
    const Lanes half = 0.5f * (behind - nearest);
    const Lanes first = is_lit ? behind : nearest;
    const Lanes depth = (first + (both & (half < limit) ? half : limit)) * unit_;
    const Lanes kept = first < none ? (both ? depth : -depth) : lanes(Image::kNoDepth);
    for (int lane = 0; lane < kLanes; ++lane) out[lane] = kept[lane];
    band_has_shadows_ |= any(both);
    out += kLanes;
  }
}

void ShadowDepths::begin_band() {
  const size_t pixels = static_cast<size_t>(stride_) * Image::kTileHeight;
  bands_.push_back({vec<float>(pixels, Image::kNoDepth), {}});
}

void ShadowDepths::end_band() {
  Band &band = bands_.back();
  if (std::exchange(band_has_shadows_, false)) find_shadows(band);
  // Kernels reach over from the next ones.
  const int last = static_cast<int>(bands_.size()) - 1;
  const int waiting = 1 + static_cast<int>(std::min(radius_, 1e6f)) / Image::kTileHeight;
  if (last >= waiting) keep_band(last - waiting);
  if (last < image_.tiles_down - 1) return;
  for (int band = std::max(last - waiting + 1, 0); band <= last; ++band) keep_band(band);
}

/// Notes the tiles with shadows. Single pixels are none, but rounding where surfaces meet.
void ShadowDepths::find_shadows(Band &band) const {
  const auto depth = [&](int x, int y) -> float & {
    return band.depths[static_cast<size_t>(y) * stride_ + x];
  };
  const auto is_shadow = [&](int x, int y) {
    return x >= 0 && x < stride_ && y >= 0 && y < Image::kTileHeight && depth(x, y) > 0 &&
           depth(x, y) < Image::kNoDepth;
  };
  band.has_shadows.resize(image_.tiles_across);
  for (int y = 0; y < Image::kTileHeight; ++y) {
    for (int x = 0; x < stride_; ++x) {
      if (!is_shadow(x, y)) continue;
      if (is_shadow(x - 1, y) || is_shadow(x + 1, y) || is_shadow(x, y - 1) ||
          is_shadow(x, y + 1)) {
        band.has_shadows[x / Image::kTileWidth] = true;
      } else {
        depth(x, y) = -depth(x, y);
      }
    }
  }
}

/// Keeps the tiles that are looked up where a shadow is near, with all depths in them.
void ShadowDepths::keep_band(int number) {
  const int reach = static_cast<int>(std::min(radius_, 1e6f));
  const int across = 1 + reach / Image::kTileWidth, down = 1 + reach / Image::kTileHeight;
  const int last = static_cast<int>(bands_.size()) - 1;
  std::vector<bool> is_near(image_.tiles_across);
  for (int i = std::max(number - down, 0); i <= std::min(number + down, last); ++i) {
    const std::vector<bool> &has_shadows = bands_[i].has_shadows;
    for (int tile = 0; tile < static_cast<int>(has_shadows.size()); ++tile) {
      if (!has_shadows[tile]) continue;
      const int end = std::min(tile + across + 1, image_.tiles_across);
      for (int near = std::max(tile - across, 0); near < end; ++near) is_near[near] = true;
    }
  }
  vec<float> &depths = bands_[number].depths;
  for (float &depth : depths) depth = std::abs(depth);
  for (int tile = 0; tile < image_.tiles_across; ++tile) {
    if (!is_near[tile]) continue;
    image_.set_tile(tile, image_.tiles_down - 1 - number, &depths[tile * Image::kTileWidth],
                    stride_);
  }
  depths = vec<float>();  // frees them
}

void ShadowDepths::finish_image() {
  finished_ = true;
  const auto &[map, face] = pass_.request.shadow;
  if (!map) return;
  if (image_.empty()) {
    map->faces[face].reset();
    return;
  }
  const View &view = pass_.view;
  image_.perspective = view.perspective;
  image_.world_to_light = view.world_to_eye;
  make_scale_matrix(image_.world_to_light, QdVector{1, 1, 1} * unit_, false);
  image_.light_to_pixels = view.eye_to_ndc;
  make_scale_matrix(image_.light_to_pixels, QdVector{1, 1, 1} * (1 / unit_), true);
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
