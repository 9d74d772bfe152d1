/*
 * Reads the colours of texture images at several samples at once. `TextureSampler::make` picks the
 * postage stamp or loads the image, builds the pyramid where the filter needs it and notes the
 * texel limits of each level. Sampling then wraps the place into the picture, maps it into the
 * crop window and the used part of the square, chooses levels by footprint and blends texels. The
 * sampler points into the image, which must therefore outlive it and keep its levels.
 */
#include "materials/texture_sampling.h"

#include <algorithm>
#include <cmath>

#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// Keeps texels that a place falls on by rounding only out of the way.
constexpr float kBias = 0.0001f;

/// The first and last texel of a window on an axis where the picture has `size` of them.
void window_limits(float start, float end, int size, int &first, int &last) {
  // A window from 0.25 to 0.75 over 8 texels gives 2 and 5: the end, 6, lies on a border, and the
  // bias keeps texel 6 out. The last is never below the first, and an axis without texels gives 0
  // and 0.
  const int highest = std::max(size - 1, 0);
  const auto limited = [&](float x, int low) {
    return x > static_cast<float>(low) ? static_cast<int>(std::min(x, static_cast<float>(highest)))
                                       : low;
  };
  first = limited(start * static_cast<float>(size), 0);
  last = limited(end * static_cast<float>(size) - kBias, first);
}

// --- one axis ------------------------------------------------------------------------------------

/// The two texels around a place on an axis.
struct AxisTexels {
  Mask near, far;
  Lanes near_weight;
};

LANE_FUNCTION Mask between(Mask x, int low, int high) {
  x = x < low ? Mask{} + low : x;
  return x > high ? Mask{} + high : x;
}

// `place` is in parts of the whole square, `first` and `last` are the window's texels. With 8
// texels, 0.5 becomes 3.9999: the near texel is 3, the far one 4, and the near weight 0.5001.
LANE_FUNCTION AxisTexels texels_around(Lanes place, int edge, int first, int last, bool wrap) {
  const float start = static_cast<float>(first), size = static_cast<float>(last - first + 1);
  Lanes x = at_least(place * static_cast<float>(edge) - kBias, 0);
  if (any(x >= start + size)) {
    // Whole window widths are taken off. With texels 2 to 5, a place of 6.5 is one width too far
    // and becomes 2.5.
    const Lanes turns = to_float(to_integer((x - start) / size));
    x = x >= start + size ? x - turns * size : x;
  }
  const Mask before = x < start;  // by rounding: between the last texel and the first
  const Mask near = between(to_integer(x), first, last);
  const Lanes fraction = x - to_float(near);
  const Mask upper = fraction >= 0.5f;

  AxisTexels result;
  result.near = near;
  // Texel colours belong to their middles, so the second texel is the one on the side of the
  // middle where the place lies.
  result.far = near + (upper ? Mask{} + 1 : Mask{} - 1);
  // Beyond the window's border, wrapping takes the texel at the opposite end. Otherwise the border
  // texel itself is used again, so near and far are the same.
  result.far = result.far > last ? Mask{} + (wrap ? first : last) : result.far;
  result.far = result.far < first ? Mask{} + (wrap ? last : first) : result.far;
  // The middle of a texel has its colour alone, whatever rounding has done to the place.
  constexpr float kWhole = 1 - 1 / 1024.0f;
  const Lanes weight = upper ? 1.5f - fraction : fraction + 0.5f;
  result.near_weight = weight > kWhole ? lanes(1) : weight;
  if (any(before)) {
    result.near = before ? Mask{} + (wrap ? last : first) : result.near;
    result.far = before ? Mask{} + first : result.far;
    result.near_weight = before ? at_most(start - x, 1) : result.near_weight;
  }
  return result;
}

// --- one level -----------------------------------------------------------------------------------

LANE_FUNCTION Mask texels_at(const TextureSampler::Level &level, Mask places) {
  // Each lane reads memory by itself, inactive ones included, so every place must lie inside the
  // level.
  Mask texels;
  for (int i = 0; i < kLanes; ++i) texels[i] = static_cast<int32_t>(level.texels[places[i]]);
  return texels;
}

/// The near and the far texel of a row.
struct RowTexels {
  Mask near, far;

  LANE_FUNCTION RowTexels(const TextureSampler::Level &level, Mask row, const AxisTexels &column) {
    const Mask start = row * level.edge, step = column.far - column.near;
    // The quick path below reads two texels side by side, which is right only if every lane's pair
    // are neighbours. A repeated or wrapped border texel in a single lane sends all of them this
    // way.
    if (any((step != 1) & (step != -1))) {  // at the window's border
      near = texels_at(level, start + column.near);
      far = texels_at(level, start + column.far);
      return;
    }
    // The pair is read from its left texel on, and put back in near and far order afterwards.
    const Mask places = start + (step > 0 ? column.near : column.far);
    Mask left, right;
    for (int i = 0; i < kLanes; ++i) {
      const Texel *texel = level.texels + places[i];
      left[i] = static_cast<int32_t>(texel[0]);
      right[i] = static_cast<int32_t>(texel[1]);
    }
    near = step > 0 ? left : right;
    far = step > 0 ? right : left;
  }
};

LANE_FUNCTION Lanes channel(Mask texels, int shift) {
  // Lanes are signed, so a shift may drag copies of the top bit in; the mask removes them. For an
  // alpha of 255 that leaves 255, not -1.
  return to_float(texels >> shift & 255);
}

LANE_FUNCTION LaneColour operator*(const LaneColour &c, Lanes s) {
  return {c.r * s, c.g * s, c.b * s, c.a * s};
}
LANE_FUNCTION LaneColour operator+(const LaneColour &a, const LaneColour &b) {
  return {a.r + b.r, a.g + b.g, a.b + b.b, a.a + b.a};
}

/// Channels from 0 to 255, at places of the whole square. The alpha counts only if there is one.
LANE_FUNCTION LaneColour sample_level(const TextureSampler &sampler, int number, Lanes u, Lanes v) {
  // Limits and edge come from the level itself, so the same u and v serve for each level.
  // Pointwise sampling uses the near texel of both axes; otherwise four texels are blended with
  // weights that add up to 1.
  const TextureSampler::Level &level = sampler.levels[number];
  const AxisTexels column =
      texels_around(u, level.edge, level.first_column, level.last_column, sampler.wrap_u);
  const AxisTexels row =
      texels_around(v, level.edge, level.first_row, level.last_row, sampler.wrap_v);
  if (sampler.pointwise) {
    const Mask texels = texels_at(level, row.near * level.edge + column.near);
    return {channel(texels, 0), channel(texels, 8), channel(texels, 16), channel(texels, 24)};
  }
  const RowTexels near(level, row.near, column), far(level, row.far, column);
  const Lanes near_u = column.near_weight, far_u = 1 - near_u;
  const Lanes near_v = row.near_weight, far_v = 1 - near_v;
  const Lanes weights[] = {near_u * near_v, near_u * far_v, far_u * near_v, far_u * far_v};
  const auto blended = [&](int shift) __attribute__((always_inline)) {
    return channel(near.near, shift) * weights[0] + channel(far.near, shift) * weights[1] +
           channel(near.far, shift) * weights[2] + channel(far.far, shift) * weights[3];
  };
  return {blended(0), blended(8), blended(16), sampler.has_alpha ? blended(24) : Lanes{}};
}

// --- between levels ------------------------------------------------------------------------------

/// The level of each sample, and how much of the next larger one is mixed in.
struct LevelChoice {
  Mask level;
  Lanes larger_share;
};

LANE_FUNCTION LevelChoice choose_levels(const TextureSampler &sampler, Lanes footprint) {
  // At this many texels a side, a texel is as large as the footprint.
  const Lanes side = 1 / (footprint * std::min(sampler.u_extent, sampler.v_extent));
  // The exponent bits are the logarithm rounded down. A footprint of 0.01 over full extents gives
  // 100 texels a side, so level 6 with 64 texels, and (100 - 64) / 64 = 0.5625 of level 7 is mixed
  // in.
  const Mask level = (std::bit_cast<Mask>(side) >> 23 & 255) - 127;  // the exponent
  const Lanes edge = std::bit_cast<Lanes>((level + 127) << 23);
  Lanes share = (side - edge) / edge;
  // Shares near 0 or 1 are rounded, so that one level is enough for them.
  share = share <= 0.05f ? Lanes{} : share;
  share = share >= 0.95f ? lanes(1) : share;

  LevelChoice choice = {level, share};
  // The negated test also catches NaN and the infinite side of a zero footprint; both take the top
  // level. All others lie below it, so `level + 1` exists wherever a share is left.
  const Mask full = ~(side < static_cast<float>(1 << sampler.top_level));
  choice.level = full ? Mask{} + sampler.top_level : choice.level;
  choice.level = footprint >= 1 ? Mask{} : choice.level;
  const Mask missing = choice.level < sampler.lowest_level;
  choice.level = missing ? Mask{} + sampler.lowest_level : choice.level;
  // Where the level was forced there is nothing to mix; at the top there is no larger level at
  // all.
  choice.larger_share = full | (footprint >= 1) | missing ? Lanes{} : choice.larger_share;
  return choice;
}

/// Neighbours mostly need the same levels, so those are taken one after the other.
LANE_FUNCTION LaneColour sample_pyramid(const TextureSampler &sampler, Lanes u, Lanes v,
                                        Lanes footprint, Mask active) {
  const LevelChoice choice = choose_levels(sampler, footprint);
  LaneColour result = {};
  for (int i = 0; i < kLanes; ++i) {
    if (!active[i]) continue;
    const int level = choice.level[i];
    // One pass serves all active lanes that need this level, and line by line they drop out of
    // `active`. Inactive lanes keep zeros.
    const Mask here = active & (choice.level == level);
    const Lanes share = choice.larger_share;
    LaneColour colour = {};
    if (any(here & (share < 1))) colour = sample_level(sampler, level, u, v) * (1 - share);
    if (any(here & (share > 0))) {
      colour = colour + sample_level(sampler, level + 1, u, v) * share;
    }
    result = select(here, colour, result);
    active &= ~here;
  }
  return result;
}

// --- places --------------------------------------------------------------------------------------

/// Brings places into the picture. Huge ones and those that are no numbers stay harmless.
LANE_FUNCTION Lanes repeated(Lanes x, bool wrap) {
  constexpr float kLimit = 1 << 16;
  x = at_most(at_least(x, -kLimit), kLimit);
  // Taking off the whole part leaves -0.25 for a place of -1.25, and the step below makes it 0.75.
  if (wrap) x -= to_float(to_integer(x));
  return x < 0 ? x + 1 : x;
}

LANE_FUNCTION LaneColour sample_stamp(const PostageStamp &stamp, Lanes u, Lanes v) {
  const auto place = [](Lanes x, int size) {
    return between(to_integer(x * static_cast<float>(size) - kBias), 0, size - 1);
  };
  const Mask column = place(u, stamp.width), row = place(v, stamp.height);
  LaneColour result = {{}, {}, {}, lanes(255)};
  for (int i = 0; i < kLanes; ++i) {
    const uint8_t *colour = stamp.palette + 3 * stamp.indices[row[i] * stamp.width + column[i]];
    result.r[i] = colour[0];
    result.g[i] = colour[1];
    result.b[i] = colour[2];
  }
  return result;
}

LANE_FUNCTION LaneColour sample(const TextureSampler &sampler, Lanes u, Lanes v, Lanes footprint,
                                Mask active) {
  u = repeated(u, sampler.wrap_u);
  v = repeated(v, sampler.wrap_v);
  // This comes before the window and extents are used, because `make` returns early for a stamp
  // and never fills them in.
  if (sampler.stamp) return sample_stamp(*sampler.stamp, u, v);
  // First into the crop window, then into the part of the square that the picture covers. With a
  // window from 0.5 to 1 and an extent of 0.75, u = 0.5 becomes 0.75 and then 0.5625.
  u = (sampler.window.u_min + u * sampler.window.width()) * sampler.u_extent;
  v = (sampler.window.v_min + v * sampler.window.height()) * sampler.v_extent;
  if (sampler.top_only) return sample_level(sampler, sampler.top_level, u, v);
  return sample_pyramid(sampler, u, v, magnitude(footprint) * sampler.footprint_scale, active);
}

LANE_FUNCTION LaneColour from_bytes(const LaneColour &c) {
  return {c.r / 255, c.g / 255, c.b / 255, c.a / 255};
}

/// The stamp of an image, where the options ask for it.
const PostageStamp *stamp_of(const TextureImage &image, const char *caller) {
  if (!g_scene->opt.use_postage_stamps || image.load_failed) return nullptr;
  if (image.stamp && image.stamp->is_usable()) return &*image.stamp;
  // No warning is given for an image already in memory, as it can be sampled directly.
  if (!image.loaded) report(Severity::warning, "ERR_NO_STAMP", caller, image.file_name);
  return nullptr;
}

}  // namespace

// Empty when there is no image or it can't be loaded, so callers have to test the result.
std::optional<TextureSampler> TextureSampler::make(const ImageMapping &mapping,
                                                   const char *caller) {
  if (!mapping.image) return {};
  TextureImage &image = *mapping.image;
  const SceneOptions &options = g_scene->opt;

  TextureSampler sampler;
  sampler.image = &image;
  sampler.wrap_u = mapping.wrap_u;
  sampler.wrap_v = mapping.wrap_v;
  sampler.filter =
      options.filter_override == tok::DISABLED ? mapping.sampling : options.filter_override;
  sampler.stamp = stamp_of(image, caller);
  if (sampler.stamp) {
    sampler.filter = tok::POINTSAMPLE;
    return sampler;
  }
  if (!load_texture_image(image)) return {};

  const bool rough = options.preview_mode || current_render_method() == tok::SHADOWMAP;
  sampler.pointwise = rough || sampler.filter == tok::POINTSAMPLE;
  sampler.top_only = sampler.pointwise || sampler.filter == tok::BILINEAR;
  // Filters that stay on the top level do without the pyramid. Otherwise it has to be made before
  // `lowest_level` is copied and the levels are measured, or smaller levels would be ignored.
  if (!sampler.top_only) compute_mipmap(image, 0);

  sampler.is_grey = image.is_grey();
  sampler.has_alpha = image.has_alpha();
  sampler.window = mapping.window;
  sampler.u_extent = image.u_extent();
  sampler.v_extent = image.v_extent();
  // A crop window may have its corners the other way round.
  sampler.footprint_scale =
      std::max(std::fabs(mapping.window.width()), std::fabs(mapping.window.height()));
  // A blur of 0 leaves the footprint as it is; multiplying by it would make every sample take the
  // top level.
  if (mapping.mipmap_blur != 0) sampler.footprint_scale *= std::fabs(mapping.mipmap_blur);
  sampler.top_level = image.top_level;
  sampler.lowest_level = image.lowest_level;
  sampler.measure_levels();
  return sampler;
}

// Needs the image, the window and the range of levels to be set already. Sizes halve downwards:
// 200 texels at level 8 are 50 at level 6, whose edge is 64.
void TextureSampler::measure_levels() {
  for (int k = lowest_level; k <= top_level; ++k) {
    Level &level = levels[k];
    level.texels = image->level(k);
    level.edge = 1 << k;
    const int width = image->width >> (top_level - k), height = image->height >> (top_level - k);
    window_limits(window.u_min, window.u_max, width, level.first_column, level.last_column);
    window_limits(window.v_min, window.v_max, height, level.first_row, level.last_row);
  }
}

VECTORISED void sample_texture_image(const TextureSampler &sampler, const Lanes &u, const Lanes &v,
                                     const Lanes &footprint, const Mask &active, LaneColour &out) {
  out = from_bytes(sample(sampler, u, v, footprint, active));
  // An image without alpha counts as opaque, whatever the blend has left in that channel.
  if (!sampler.has_alpha) out.a = lanes(1);
}

QvRgba sample_texture_image(const TextureSampler &sampler, float u, float v, float footprint) {
  LaneColour colour;
  // The mask sets the first lane alone, which is the one read back, so no level is sampled for the
  // others.
  sample_texture_image(sampler, lanes(u), lanes(v), lanes(footprint), Mask{-1}, colour);
  return one_of(colour, 0);
}

// Here u and v are places in the whole square, used without wrapping, window or extents being
// applied. A level that doesn't exist is replaced by the nearest one that does.
QvRgba sample_mipmap(const TextureSampler &sampler, int level, float u, float v) {
  level = std::clamp(level, sampler.lowest_level, sampler.top_level);
  return one_of(from_bytes(sample_level(sampler, level, lanes(u), lanes(v))), 0);
}

}  // namespace qv
