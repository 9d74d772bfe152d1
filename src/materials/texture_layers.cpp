/*
 * Lets the texture layers of a surface change the opacities, coefficients, colours and normals of
 * samples, many at a time. The constructor keeps only the active layers whose effects the caller
 * wants and prepares a pattern or an image sampler for each. apply() then runs them in the
 * surface's order; they all work on the same samples, so each layer starts from what the earlier
 * ones left. Within a layer, the texture's colour, luminance and alpha are gathered into one
 * value, which change() hands to the settings that the layer has enabled. Masks tell which lanes
 * may change.
 */
#include "materials/texture_layers.h"

#include <algorithm>
#include <cmath>

#include "materials/lane_maths.h"

namespace qv {
namespace {

constexpr char kCaller[] = "ProcessTexture()";
// Opacities and coefficients below this count as zero.
constexpr float kInvisible = 0.001f;
constexpr float kLeastSize = 1e-5f;  ///< of a footprint

LANE_FUNCTION Lanes luminance(const LaneColour &c) {
  // The weights add up to 1, so white has a luminance of 1.
  return 0.3f * c.r + 0.59f * c.g + 0.11f * c.b;
}

/// What a layer's texture shows at samples.
struct TextureValue {
  LaneColour colour;
  Lanes luminance, alpha;
  Lanes pattern_alpha;  ///< 1 for an image
  bool is_grey;         ///< colours take the luminance as it is

  LANE_FUNCTION Lanes from(Code source) const {
    // Any source other than the alpha channel means the luminance.
    return source == tok::ALPHACHAN ? alpha : luminance;
  }
};

// --- what layers change --------------------------------------------------------------------------

LANE_FUNCTION LaneColour colour_for(const LayerColour &target, const TextureValue &value) {
  // One number serves all three colours here, without the target's multiplier and bias. For a grey
  // image apply_image has already worked those of the diffuse colour into the luminance.
  if (value.is_grey || target.source == tok::ALPHACHAN) {
    const Lanes grey = unit_range(value.from(target.source));
    return {grey, grey, grey, Lanes{}};
  }
  const auto &[r, g, b] = target.multiplier;
  return {unit_range(value.colour.r * r + target.bias[0]),
          unit_range(value.colour.g * g + target.bias[1]),
          unit_range(value.colour.b * b + target.bias[2]), Lanes{}};
}

/// A texture's colour on its way into those of a surface.
struct ColourBlend {
  LaneColour colour;
  Lanes share;
  Mask active;

  LANE_FUNCTION ColourBlend(const LayerColour &target, const TextureValue &value, Mask covered)
      : colour(colour_for(target, value)), share(lanes(target.blend)), active(covered) {
    // The mask scales the blend by the texture's own value. Lanes left with no share drop out and
    // keep their old colour exactly.
    if (target.mask != tok::OFF) share *= value.from(target.mask);
    active &= share > 0;
  }

  LANE_FUNCTION void into(LaneColour &out) const {
    out.r = mixed(out.r, colour.r);
    out.g = mixed(out.g, colour.g);
    out.b = mixed(out.b, colour.b);
  }

 private:
  LANE_FUNCTION Lanes mixed(Lanes old, Lanes texture) const {
    // A plain mix: old 0.2, texture 0.8 and share 0.25 give 0.35. Shares above 1 count as 1.
    const Lanes blended = unit_range(old + (texture - old) * at_most(share, 1));
    // At a share of exactly 1 the texture's colour is taken as it is, free of the rounding in old
    // + (texture - old).
    return active ? (share == 1 ? texture : blended) : old;
  }
};

/// The layer's own value for a number of the surface, 0 where it is too small to show.
LANE_FUNCTION Lanes scaled(const LayerScale &scale, Lanes value) {
  value = value * scale.multiplier + scale.bias;
  // Negative results become 0 as well: value 0.7 with multiplier -1 and bias 0.5 gives -0.2, hence
  // 0.
  return value < 0.0001f ? Lanes{} : value;
}

/// What survives of a number's previous value.
LANE_FUNCTION Lanes kept(const LayerNumber &target, Lanes old) {
  // A mix of 1 keeps the old value; a mix of 0 gives 1, so that the texture's factor alone
  // decides. Old 0.8 with mix 0.25 gives 0.2 + 0.75 = 0.95.
  return old * target.mix + (1 - target.mix);
}

LANE_FUNCTION void change_coefficient(const LayerNumber &target, const TextureValue &value,
                                      Mask covered, Lanes &out) {
  if (!target.enabled) return;
  // The texture multiplies what is kept of the old value: 0.5 kept and a scaled 0.6 give 0.3. A
  // coefficient that is as good as zero becomes zero, so a bias can't bring it back.
  const Lanes old = kept(target, out);
  const Lanes changed =
      old < kInvisible ? Lanes{} : old * scaled(target, value.from(target.source));
  out = covered ? changed : out;
}

// The caller decides which lanes are invisible, and those become 0. Unlike a coefficient the
// result is limited to 1, since multiplier and bias can lift it above.
LANE_FUNCTION void change_opacity(const LayerOpacity &target, Lanes value, Mask invisible,
                                  Mask covered, Lanes &out) {
  if (target.inverted) value = 1 - value;
  const Lanes changed = invisible ? Lanes{} : kept(target, out) * scaled(target, value);
  out = covered ? at_most(changed, 1) : out;
}

LANE_FUNCTION void normalise(LaneVector &v) {
  constexpr float kShortest = 1e-20f;
  // The lower limit keeps the division finite, so a vector of zero length stays zero.
  v = v * (1 / at_least(square_root(dot(v, v)), kShortest));
}

bool any_enabled(const auto &targets) {
  return std::ranges::any_of(targets, [](const auto *target) { return target->enabled; });
}

}  // namespace

bool surface_has_active_texture(const Surface &surface) {
  return std::ranges::any_of(surface.layers, &TextureLayer::is_active);
}

TextureLayers::TextureLayers(const Surface &surface, const PatternSpaces &spaces, const Use &use)
    : surface_(surface),
      eye_to_primitive_(spaces.eye_to_primitive ? *spaces.eye_to_primitive : kIdentity) {
  PatternSpaces own_spaces = spaces;
  // Patterns are given the address of this object's copy, so the matrix passed in needn't outlive
  // the constructor. A null pointer stays null and isn't replaced by the identity.
  if (spaces.eye_to_primitive) own_spaces.eye_to_primitive = &eye_to_primitive_;

  for (const TextureLayer &settings : surface.layers) {
    if (!settings.is_active()) continue;
    const Texture &texture = *settings.texture;
    Layer layer = {.settings = settings, .pattern = {}, .image = {}};
    layer.changes_opacity =
        use.opacity && (settings.face_opacity.enabled || settings.reflect_opacity.enabled);
    if (!use.opacity_only) {
      layer.changes_colours = any_enabled(layer_colours(settings));
      layer.changes_coefficients = any_enabled(layer_coefficients(settings));
      // Only images make a relief here. A pattern changes the normal itself when it is applied.
      layer.changes_normal = settings.bump && !texture.procedural;
    } else if (!layer.changes_opacity) {
      continue;
    }

    if (texture.procedural) {
      // Patterns are prepared if they are wanted as such, or if this one changes an opacity that
      // is wanted.
      if (texture.pattern.code == tok::OFF || !(use.patterns || layer.changes_opacity)) continue;
      const auto transform = [](const auto &optional) { return optional ? &*optional : nullptr; };
      layer.pattern.emplace(texture.pattern, own_spaces,
                            PatternPlacement{settings.in_world, transform(settings.transform),
                                             transform(texture.transform)});
    } else {
      if (!use.images) continue;
      layer.image = TextureSampler::make(texture.mapping, kCaller);
      // Without a sampler the image can't be shown, and the layer is left out as if it were
      // inactive.
      if (!layer.image) continue;
      // The EWA filter receives the layer's scale and offset because sample() passes it footprints
      // that haven't been placed yet.
      if (layer.image->filter == tok::EWA) {
        layer.ewa = std::make_unique<EwaFilter>(
            texture.mapping, ImagePlacement{settings.u_scale, settings.v_scale, settings.u_offset,
                                            settings.v_offset});
      }
      // Set after the tests above, so the flags speak only of layers that are kept.
      has_images_ = true;
      has_bumps_ |= layer.changes_normal;
    }
    has_opacities_ |= layer.changes_opacity;
    layers_.push_back(std::move(layer));
  }
}

// --- applying ------------------------------------------------------------------------------------

/// The samples that the layers work on.
class TextureLayers::Samples {
 public:
  LANE_FUNCTION Samples(const Surface &surface, const TextureFootprint &footprint,
                        const Mask &active, SampleLanes &samples)
      : surface_(surface),
        footprint_(footprint),
        width_(magnitude(footprint.u_dx) + magnitude(footprint.u_dy)),
        height_(magnitude(footprint.v_dx) + magnitude(footprint.v_dy)),
        active_(active),
        samples_(samples) {}

  LANE_FUNCTION void apply_pattern(const Layer &layer) {
    // A pattern passes over samples whose face is already invisible, including those that an
    // earlier layer made so.
    const Mask seen = active_ & (samples_.values.face_opacity > kInvisible);
    if (!any(seen)) return;
    // The pattern works on a copy of the normal and on opaque white. It may write to any lane;
    // select() then takes over the normals of the seen ones only.
    LaneVector normal = samples_.normal;
    LaneColour colour = {lanes(1), lanes(1), lanes(1), lanes(1)};
    layer.pattern->apply(samples_.point, normal, colour);
    samples_.normal = select(seen, normal, samples_.normal);
    if (!layer.pattern->has_colour()) return;
    // The pattern's alpha goes in a second time as pattern_alpha, by which change() multiplies the
    // face opacity.
    change({colour, luminance(colour), colour.a, colour.a, false}, layer, seen);
  }

  LANE_FUNCTION void apply_image(const Layer &layer) {
    const TextureLayer &settings = layer.settings;
    const Lanes size = footprint_size(settings);
    // A layer that only makes a relief skips this sampling; bump() takes its own samples.
    if (layer.changes_opacity || layer.changes_colours || layer.changes_coefficients) {
      const Mask covered = active_ & is_covered(*layer.image, place_u(settings, footprint_.u),
                                                place_v(settings, footprint_.v));
      if (any(covered)) {
        LaneColour colour;
        sample(layer, footprint_, size, covered, colour);
        // An image without an alpha channel counts as opaque.
        if (!layer.image->has_alpha) colour.a = lanes(1);
        const bool is_grey = layer.image->is_grey;
        const Lanes level =
            is_grey ? unit_range(colour.r * settings.colour.multiplier[0] + settings.colour.bias[0])
                    : luminance(colour);
        change({colour, level, colour.a, lanes(1), is_grey}, layer, covered);
      }
    }
    // Stands outside the coverage test above because the relief needs a wider area covered and
    // tests that itself.
    if (layer.changes_normal) bump(layer, size);
  }

 private:
  LANE_FUNCTION static Lanes place_u(const TextureLayer &settings, Lanes u) {
    // The offset is taken off before scaling: u 0.75 with offset 0.5 and scale 4 lands at 1, just
    // outside an image that doesn't wrap.
    return (u - settings.u_offset) * settings.u_scale;
  }
  LANE_FUNCTION static Lanes place_v(const TextureLayer &settings, Lanes v) {
    return (v - settings.v_offset) * settings.v_scale;
  }
  LANE_FUNCTION Lanes footprint_size(const TextureLayer &settings) const {
    // The larger of the two extents, in the image's own units. A negative scale mirrors the image
    // but doesn't change the size.
    const Lanes u = width_ * std::fabs(settings.u_scale), v = height_ * std::fabs(settings.v_scale);
    return u > v ? u : v;
  }

  LANE_FUNCTION static Mask is_covered(const TextureSampler &image, Lanes u, Lanes v) {
    // Subtracting 1 from zero sets every bit, which is true in each lane. A direction that wraps
    // needs no test.
    Mask covered = Mask{} - 1;
    if (!image.wrap_u) covered &= (u >= 0) & (u < 1);
    if (!image.wrap_v) covered &= (v >= 0) & (v < 1);
    return covered;
  }

  LANE_FUNCTION static void sample(const Layer &layer, const TextureFootprint &at, Lanes size,
                                   Mask wanted, LaneColour &out) {
    const TextureLayer &settings = layer.settings;
    LaneColour filtered = {};
    Mask done = {};
    // The EWA filter marks the lanes it has dealt with, and the ordinary sampler takes those that
    // are left. Lanes outside `wanted` carry no meaningful colour, so callers have to mask the
    // result.
    if (layer.ewa) layer.ewa->filter(*layer.image, at, wanted, filtered, done);
    const Mask left = wanted & ~done;
    if (any(left)) {
      sample_texture_image(*layer.image, place_u(settings, at.u), place_v(settings, at.v), size,
                           left, out);
    }
    out = select(done, filtered, out);
  }

  /// Lets a texture's values change those of the samples.
  LANE_FUNCTION void change(const TextureValue &value, const Layer &layer, Mask covered) {
    const TextureLayer &settings = layer.settings;
    auto &values = samples_.values;
    if (layer.changes_opacity && settings.face_opacity.enabled) {
      const LayerOpacity &target = settings.face_opacity;
      // Visibility is judged after the mix. With a mix of 0 kept() gives 1, so even a fully
      // transparent face takes on the texture's opacity.
      change_opacity(target, value.from(target.source) * value.pattern_alpha,
                     kept(target, values.face_opacity) < kInvisible, covered, values.face_opacity);
    }
    if (layer.changes_opacity && settings.reflect_opacity.enabled) {
      const LayerOpacity &target = settings.reflect_opacity;
      change_opacity(target, value.from(target.source), values.reflect_opacity < kInvisible,
                     covered, values.reflect_opacity);
    }
    if (layer.changes_coefficients) {
      change_coefficient(settings.diffuse, value, covered, values.diffuse);
      change_coefficient(settings.ambient, value, covered, values.ambient);
      change_coefficient(settings.luminous, value, covered, values.luminous);
      change_coefficient(settings.specular, value, covered, values.specular);
      change_coefficient(settings.reflect, value, covered, values.reflect);
    }
    if (layer.changes_colours) change_colours(settings, value, covered);
  }

  /// The diffuse colour brings along those that neither the surface nor the layer has of its own.
  LANE_FUNCTION void change_colours(const TextureLayer &settings, const TextureValue &value,
                                    Mask covered) {
    auto &values = samples_.values;
    struct Companion {
      const LayerColour &target;
      bool own;
      LaneColour &colour;
    };
    const Companion companions[] = {
        {settings.ambient_colour, surface_.use_ambient_colour, values.ambient_colour},
        {settings.luminous_colour, surface_.use_luminous_colour, values.luminous_colour},
        {settings.specular_colour, surface_.use_specular_colour, values.specular_colour}};
    if (settings.colour.enabled) {
      const ColourBlend blend(settings.colour, value, covered);
      for (const Companion &companion : companions) {
        // Uses the diffuse colour's blend, with the same share and mask, but mixes it into the
        // companion's own old colour.
        if (!companion.own && !companion.target.enabled) blend.into(companion.colour);
      }
      blend.into(values.diffuse_colour);
    }
    for (const Companion &companion : companions) {
      if (!companion.target.enabled) continue;
      // An enabled target of the layer applies whether or not the surface has such a colour of its
      // own.
      ColourBlend(companion.target, value, covered).into(companion.colour);
    }
  }

  /// The image as a relief.
  LANE_FUNCTION Lanes height(const Layer &layer, const LayerScale &scale, Lanes u, Lanes v,
                             Lanes size, Mask covered) const {
    // Only the centre moves. The derivatives stay, so each height is filtered over an area of the
    // same size.
    TextureFootprint at = footprint_;
    at.u = u;
    at.v = v;
    LaneColour colour;
    sample(layer, at, size, covered, colour);
    if (scale.source == tok::ALPHACHAN && !layer.ewa) return colour.a;
    return layer.image->is_grey ? colour.r : luminance(colour);
  }

  /// What the relief's fall along a tangent adds to the normal.
  LANE_FUNCTION static LaneVector tilt(const LayerScale &scale, Lanes fall, Lanes size,
                                       LaneVector tangent) {
    // The slope is the fall divided by the footprint's size, and the bias adds to it in the
    // multiplier's direction. Fall 0.02, size 0.1, multiplier 2 and bias 0.1 give 0.4 + 0.1 = 0.5;
    // multiplier -2 gives -0.5.
    const Lanes amount = fall * scale.multiplier / at_least(size, kLeastSize) +
                         (scale.multiplier < 0 ? -scale.bias : scale.bias);
    normalise(tangent);
    // Tiny amounts count as none, so that flat places keep their normal.
    return tangent * (magnitude(amount) > kLeastSize ? amount : Lanes{});
  }

  /// Tilts the normals by the image's slopes.
  LANE_FUNCTION void bump(const Layer &layer, Lanes size) {
    const TextureLayer &settings = layer.settings;
    const TextureSampler &image = *layer.image;
    // Both opposite corners, a full extent away from the centre, must lie on the image. The
    // heights below are taken nearer than that, so a relief doesn't pick up an edge where the
    // image ends.
    const Mask covered = active_ &
                         is_covered(image, place_u(settings, footprint_.u - width_),
                                    place_v(settings, footprint_.v - height_)) &
                         is_covered(image, place_u(settings, footprint_.u + width_),
                                    place_v(settings, footprint_.v + height_));
    if (!any(covered)) return;

    const Lanes u = footprint_.u, v = footprint_.v;
    // The lower limit keeps the two points of a pair apart even when the footprint is a mere
    // point.
    const Lanes half_u = at_least(width_ * 0.5f, kLeastSize),
                half_v = at_least(height_ * 0.5f, kLeastSize);
    const LayerScale &along_u = settings.bump_u, &along_v = settings.bump_v;
    // Positive where the relief drops as u grows: 0.6 before and 0.4 behind give 0.2, and the
    // normal leans along the tangent, down the slope.
    const Lanes fall_u = height(layer, along_u, u - half_u, v, size, covered) -
                         height(layer, along_u, u + half_u, v, size, covered);
    const Lanes fall_v = height(layer, along_v, u, v - half_v, size, covered) -
                         height(layer, along_v, u, v + half_v, size, covered);
    // Starts from the samples' present normal, so the reliefs of several layers add up.
    LaneVector normal = samples_.normal + tilt(along_u, fall_u, size, footprint_.tangent_u) +
                        tilt(along_v, fall_v, size, footprint_.tangent_v);
    normalise(normal);
    samples_.normal = select(covered, normal, samples_.normal);
  }

  const Surface &surface_;
  const TextureFootprint &footprint_;
  const Lanes width_, height_;  ///< of the footprints
  const Mask active_;
  SampleLanes &samples_;
};

VECTORISED void TextureLayers::apply(const TextureFootprint &footprint, const Mask &active,
                                     SampleLanes &samples) const {
  Samples work(surface_, footprint, active, samples);
  for (const Layer &layer : layers_) {
    // The constructor gives each layer it keeps either a pattern or an image, so a layer without a
    // pattern has a sampler.
    if (layer.pattern) {
      work.apply_pattern(layer);
    } else {
      work.apply_image(layer);
    }
  }
}

}  // namespace qv
