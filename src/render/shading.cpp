/*
 * Lights a group of surface samples in parallel lanes. `shade_samples` turns the normals to the
 * side that is seen, gathers chrome and reflections as highlight, and has `add_light` sum up each
 * light of the group before the surface's colours come in. Ambient light has to wait for that
 * loop, because shadows may dim it too. Luminous colour and atmosphere then change the base alone,
 * and the highlight is added or handed out separately. `shadow_depths` needs only the shadows of
 * the same lights. Lanes without a sample are computed as well, and masks keep them out where it
 * matters.
 */
#include "render/shading.h"

#include "core/colour.h"
#include "core/report.h"
#include "render/atmosphere.h"

namespace qv {
namespace {

/// A term below it does not show.
constexpr float kNegligible = 0.002f;

LANE_FUNCTION LaneVector normalised(const LaneVector &v, Lanes length) {
  constexpr float kShortest = 1e-20f;
  // The lower limit keeps a vector of length 0 at zero; dividing by 0 would make it NaN.
  return v * (1 / at_least(length, kShortest));
}
LANE_FUNCTION LaneVector normalised(const LaneVector &v) {
  return normalised(v, square_root(dot(v, v)));
}

/// The way from samples to a light.
struct LightPath {
  LaneVector direction;
  Lanes distance;
};

// A directional light has no place, so its distance is a mere 0. Whoever uses the distance has to
// test the model first, as `add_light` does.
LANE_FUNCTION LightPath path_to_light(const ShadingLight &light, const LaneVector &point) {
  if (light.model == tok::LIGHT_DIRECTION) return {lanes(light.direction), Lanes{}};
  const LaneVector offset = lanes(light.position) - point;
  const Lanes distance = square_root(dot(offset, offset));
  return {normalised(offset, distance), distance};
}

void report_close_light(const ShadingLight &light, const Mask &samples) {
  for (int i = 0; i < kLanes; ++i) {
    if (!samples[i]) continue;
    report(Severity::error, "ERR_LITE_TOO_CLOSE", "Shade_Pixel()", light.light->name);
  }
}

/// True where more lights shine on the front of the face than on its back.
LANE_FUNCTION Mask is_lit_from_front(PassLights &lights, const SampleLanes &samples) {
  constexpr float kWeakest = 0.1f;
  Mask balance = {};
  for (const ShadingLight &light : lights.reaching(nullptr).lights) {
    if (light.intensity < kWeakest) continue;
    const LightPath path = path_to_light(light, samples.point);
    // Each light has one vote, whatever its distance, cone or shadows: two in front and one behind
    // give 1, which is lit from the front. A tie, or no light at all, is not.
    balance += dot(samples.face_normal, path.direction) > 0 ? Mask{} + 1 : Mask{} - 1;
  }
  return balance > 0;
}

/// By the normal alone: unless a sample is just past the edge, and its front is lit.
LANE_FUNCTION Mask is_seen_from_behind(const ShadeGroup &group, const SampleLanes &samples,
                                       const LaneVector &to_eye) {
  constexpr float kPastEdge = -0.25f;
  const Lanes facing = dot(samples.face_normal, to_eye);
  const Mask behind = facing < 0;
  // Only normals turned slightly away are in doubt: a cosine of -0.1 is, but -0.5 counts as behind
  // without asking the lights.
  const Mask doubtful = group.active & behind & (facing > kPastEdge);
  if (!any(doubtful)) return behind;
  return behind & ~(doubtful & is_lit_from_front(group.pass.lights, samples));
}

/// How much of a light passes a spot light's cone, from the cosine off its axis.
LANE_FUNCTION Lanes cone_factor(const ShadingLight &light, Lanes cosine) {
  // Rises from 0 at the cutoff to 1 at the inner cone: between 0.8 and 0.9, a cosine of 0.85 gives
  // 0.5. If both are equal this divides by 0, but then no cosine is below the one and above the
  // other, so the result is never used.
  const Lanes soft_edge = (cosine - light.cos_cutoff) / (light.cos_inner - light.cos_cutoff);
  Lanes factor = power(at_least(cosine, 0), light.dropoff);
  factor *= cosine < light.cos_inner ? soft_edge : lanes(1);
  return cosine > light.cos_cutoff ? factor : Lanes{};
}

/// Leaves the part of a light that gets past what throws shadows. What they take of the ambient
/// light goes into `ambient`.
LANE_FUNCTION void apply_shadows(const LightShadows &shadows, const SampleLanes &samples,
                                 const Mask &wanted, Lanes &intensity, Lanes &ambient) {
  if (!any(wanted)) return;
  Lanes visible, attenuation;
  shadows.find(samples.point, samples.face_normal, wanted, visible, attenuation);
  // With 0.25 visible and an attenuation of 0.4, 1 - 0.4 * 0.75 = 0.7 of the ambient light is
  // left. Lanes that were not wanted must keep theirs. The intensity needs no such care, as
  // `add_light` later drops the lanes that are not lit.
  ambient *= wanted ? 1 - attenuation * (1 - visible) : lanes(1);
  intensity *= visible < kNegligible ? Lanes{} : visible;
}

LANE_FUNCTION Lanes phong_highlight(const Surface &surface, const LaneVector &normal,
                                    const LaneVector &to_eye, const LaneVector &to_light,
                                    Lanes normal_light) {
  if (surface.shininess <= 0) return Lanes{};
  const LaneVector mirrored = normal * (2 * normal_light) - to_light;
  return power(at_least(dot(to_eye, mirrored), 0), surface.shininess);
}

/// The Fresnel factor of a dielectric. Below an index of 1 there is none.
LANE_FUNCTION Lanes fresnel(float index, Lanes cosine) {
  if (index < 1) return lanes(1);
  // The index is at least 1 here, so the root is never taken of a negative number. For an index of
  // 1.5 seen straight on, g is 1.5, the ratio 0.5 / 2.5 = 0.2 and the factor 0.04.
  const Lanes g = square_root(index * index + cosine * cosine - 1);
  const Lanes sum = g + cosine, difference = g - cosine;
  const Lanes ratio = difference / sum;
  const Lanes polarised = (cosine * sum - 1) / (cosine * difference + 1);
  return 0.5f * ratio * ratio * (1 + polarised * polarised);
}

LANE_FUNCTION Lanes blinn_highlight(const Surface &surface, const LaneVector &normal,
                                    const LaneVector &to_eye, const LaneVector &to_light,
                                    Lanes normal_eye, Lanes normal_light, Lanes strength) {
  const LaneVector sum = to_light + to_eye;
  const Lanes length = square_root(dot(sum, sum));
  // When the light is right behind the surface as seen from the eye, the two directions cancel out
  // and their sum has no usable direction.
  const LaneVector half = select(length > 0.001f, normalised(sum, length), normal);
  const Lanes normal_half = dot(normal, half), eye_half = dot(to_eye, half);

  const float g2 = surface.blinn_c3 * surface.blinn_c3;
  // For a `blinn_c3` of 0.5, facets is 1 where the half vector meets the normal, and falls to 0.25
  // at a right angle to it. A smaller value makes the highlight narrower.
  const Lanes spread = (g2 - 1) * normal_half * normal_half + 1;
  const Lanes facets = spread > 0 ? g2 / spread : Lanes{};

  // The part of the facets that neither hide nor shade each other, over the cosine to the eye.
  const Lanes lesser = normal_eye < normal_light ? normal_eye : normal_light;
  // The same as min(1, 2 * lesser * normal_half / eye_half) / normal_eye. With 0.5 to the eye,
  // 0.25 to the light, 0.9 and 0.6 for the half vector, 0.45 is below 0.6, so it is 0.45 / 0.3 =
  // 1.5 and not 2.
  const Lanes unmasked = eye_half <= 2 * lesser * normal_half
                             ? 1 / normal_eye
                             : 2 * normal_half * lesser / (eye_half * normal_eye);

  Lanes highlight = facets * facets * unmasked * strength;
  highlight *=
      magnitude(highlight) > kNegligible ? fresnel(surface.blinn_refraction, eye_half) : lanes(1);
  // Also discards what the division by a `normal_eye` of 0 has left.
  return normal_eye > 0 ? highlight : Lanes{};
}

/// Sums of what the lights do to samples, before the surface's colours.
struct LightSums {
  Lanes diffuse[3] = {}, highlight[3] = {};
  Lanes highlight_weight = {};
  // A product over the lights, so it starts at 1, unlike the sums.
  Lanes ambient_shadow = lanes(1);
};

LANE_FUNCTION void add_light(const ShadingLight &light, const ShadeGroup &group,
                             const SampleLanes &samples, const LaneVector &normal,
                             const LaneVector &to_eye, Lanes normal_eye, LightSums &sums) {
  // Between 1e-20 and 0.001: a light distance of 50 gives 0.001, one of 0.2 gives 0.0002. It is
  // never 0, so the decay below can divide by it.
  const float too_close_at = std::clamp(light.distance, 1e-17f, 1.0f) * 0.001f;
  LightPath path = path_to_light(light, samples.point);
  if (light.model != tok::LIGHT_DIRECTION) {
    const Mask too_close = group.active & (path.distance < too_close_at);
    if (any(too_close)) {
      report_close_light(light, too_close);
      path.direction = select(too_close, lanes(QdVector{0, 0, -1}), path.direction);
    }
  }
  const Lanes cosine = light.has_cone() ? dot(lanes(light.direction), path.direction) : Lanes{};
  Lanes intensity = lanes(light.intensity);
  const Lanes normal_light = dot(normal, path.direction);
  Mask reached = group.active;
  if (light.has_cone()) reached &= cosine > light.cos_cutoff;
  Mask lit = reached & (normal_light > 0);
  if (group.use_shadows && light.shadows) {
    // Ambient light also falls on faces turned away from the light, so shadows that dim it are
    // looked up there too. This must come before the return for unlit samples, or those would keep
    // their full ambient light.
    apply_shadows(*light.shadows, samples, light.shadows->dims_ambient() ? reached : lit,
                  intensity, sums.ambient_shadow);
  }
  if (!any(lit)) return;

  if (light.has_cone()) intensity *= cone_factor(light, cosine);
  if (light.decay > 0 && light.model != tok::LIGHT_DIRECTION) {
    // Within the light's distance nothing gets brighter, as the ratio stops at 1. For a distance
    // of 10 and a decay of 2, a sample at 20 gets 0.25 of the light.
    const Lanes nearness = light.distance / at_least(path.distance, too_close_at);
    intensity *= power(at_most(nearness, 1), light.decay);
  }
  lit &= intensity >= kNegligible;
  const float colour[3] = {light.colour.r, light.colour.g, light.colour.b};

  if (light.diffuse) {
    Lanes strength = normal_light * samples.values.diffuse * intensity;
    strength = lit & (magnitude(strength) > kNegligible) ? strength : Lanes{};
    for (int i = 0; i < 3; ++i) sums.diffuse[i] += strength * colour[i];
  }
  if (light.specular) {
    Lanes strength = samples.values.specular * intensity;
    // Narrows `lit` for the highlight only; the diffuse part is already summed.
    lit &= magnitude(strength) > kNegligible;
    if (!any(lit)) return;
    if (group.surface.shading_model == tok::BLINN) {
      // Takes the strength along instead of being multiplied by it, because it decides by the
      // finished highlight whether the Fresnel factor is applied.
      strength = blinn_highlight(group.surface, normal, to_eye, path.direction, normal_eye,
                                 normal_light, strength);
    } else {
      strength *= phong_highlight(group.surface, normal, to_eye, path.direction, normal_light);
    }
    strength = lit ? strength : Lanes{};
    sums.highlight_weight += strength;
    for (int i = 0; i < 3; ++i) sums.highlight[i] += strength * colour[i];
  }
}

void add_chrome(const ShadeGroup &group, const SampleLanes &samples, const LaneColour &tint,
                LaneColour &highlight) {
  const Chrome &chrome = *group.surface.chrome;
  for (int i = 0; i < kLanes; ++i) {
    if (!group.active[i]) continue;
    const QdVector normal = one_of(samples.face_normal, i);
    const QvRgba colour = sample_chrome_map(chrome, one_of(samples.point, i), normal,
                                            one_of(samples.normal, i) - normal, group.pass.view);
    highlight.r[i] += chrome.reflection * colour.r * tint.r[i];
    highlight.g[i] += chrome.reflection * colour.g * tint.g[i];
    highlight.b[i] += chrome.reflection * colour.b * tint.b[i];
    highlight.a[i] += chrome.reflection;
  }
}

/// Where the samples lie in the whole view.
LANE_FUNCTION PicturePlace picture_place(const RenderPass &pass, const ShadeGroup &group) {
  const auto width = static_cast<float>(pass.size.whole_width());
  const auto height = static_cast<float>(pass.size.whole_height());
  // Half a pixel leads to its centre: in a view of 800 by 600, column 200 is at 200.5 / 800, and
  // the last value is 1 / 600, a pixel's share of the shorter side.
  return {(to_float(group.x) + 0.5f) / width, lanes((static_cast<float>(group.y) + 0.5f) / height),
          1 / std::min(width, height)};
}

void add_atmosphere(const ShadeGroup &group, const SampleLanes &samples, LaneColour &colour) {
  for (int i = 0; i < kLanes; ++i) {
    if (!group.active[i]) continue;
    const QdVector point = one_of(samples.point, i);
    QvRgba sample = one_of(colour, i);
    apply_atmosphere(group.pass, group.x[i], group.y, std::sqrt(dot(point, point)), point, sample);
    colour.r[i] = sample.r;
    colour.g[i] = sample.g;
    colour.b[i] = sample.b;
  }
}

LANE_FUNCTION Lanes edge_factors(const Surface &surface, Lanes normal_eye) {
  const float exponent = surface.edge_exponent;
  Lanes factors = lanes(1);
  if (exponent < 1e-5f) return factors;
  // The cosine can still be negative when the lights have decided the side, and a negative base
  // with a fractional exponent would give NaN.
  for (int i = 0; i < kLanes; ++i) factors[i] = std::pow(std::abs(normal_eye[i]), exponent);
  return factors;
}

/// White, shifted towards a colour as far as the surface is a metal.
LANE_FUNCTION LaneColour metal_tint(const LaneColour &colour, float metal) {
  const float white = 1 - metal;
  return {white + metal * colour.r, white + metal * colour.g, white + metal * colour.b, lanes(1)};
}

LANE_FUNCTION Lanes clamped(Lanes x) {
  return at_most(at_least(x, 0), 1);
}

}  // namespace

VECTORISED void shade_samples(const ShadeGroup &group, const SampleLanes &samples,
                              bool single_output, ShadedLanes &out) {
  const Surface &surface = group.surface;
  RenderPass &pass = group.pass;
  const SceneOptions &opt = pass.options;
  // A set lane is -1, so subtracting it counts one sample.
  for (int i = 0; i < kLanes; ++i) group.shaded_samples -= group.active[i];

  const LaneVector to_eye =
      pass.view.perspective ? normalised(samples.point * lanes(-1)) : lanes(QdVector{0, 0, -1});
  LaneVector normal = samples.normal;
  Lanes normal_eye = dot(normal, to_eye);

  const Mask flipped =
      group.shows_back ? *group.shows_back : is_seen_from_behind(group, samples, to_eye);
  // The normal and its cosine have to turn together. `samples.face_normal` stays as it is, and the
  // shadows are looked up with that.
  normal = select(flipped, normal * lanes(-1), normal);
  normal_eye = flipped ? -normal_eye : normal_eye;

  out.edge_factor = lanes(1);
  if (surface.edge_enabled && opt.transparency) {
    out.edge_factor = edge_factors(surface, normal_eye);
  }

  LaneColour highlight = {};
  if (group.use_maps && pass.textured && surface.chrome && surface.chrome->enabled &&
      surface.chrome->reflection > 0) {
    add_chrome(group, samples, metal_tint(samples.values.specular_colour, surface.phong_metal),
               highlight);
  }

  if (group.reflections) {
    // `spread` must be set whenever `reflections` is.
    group.reflections->add(samples, *group.spread, picture_place(pass, group), group.active,
                           highlight);
  }

  LightSums sums;
  for (const ShadingLight &light : group.lights.lights) {
    add_light(light, group, samples, normal, to_eye, normal_eye, sums);
  }
  const bool is_blinn = surface.shading_model == tok::BLINN;
  const LaneColour tint = metal_tint(samples.values.specular_colour,
                                     is_blinn ? surface.blinn_metal : surface.phong_metal);
  highlight.r += sums.highlight[0] * tint.r;
  highlight.g += sums.highlight[1] * tint.g;
  highlight.b += sums.highlight[2] * tint.b;
  highlight.a += sums.highlight_weight;

  LaneColour base = {sums.diffuse[0] * samples.values.diffuse_colour.r,
                     sums.diffuse[1] * samples.values.diffuse_colour.g,
                     sums.diffuse[2] * samples.values.diffuse_colour.b, Lanes{}};
  if (group.lights.has_ambient) {
    const Lanes strength = samples.values.ambient * sums.ambient_shadow;
    const QdColor &light = group.lights.ambient;
    base.r += light.r * strength * samples.values.ambient_colour.r;
    base.g += light.g * strength * samples.values.ambient_colour.g;
    base.b += light.b * strength * samples.values.ambient_colour.b;
    // The sole source of alpha besides a luminous part: without ambient light it stays 0 up to
    // there.
    base.a = samples.values.ambient_colour.a;
  }
  if (any(samples.values.luminous > 1e-6f)) {
    Lanes part = samples.values.luminous > 1e-6f ? samples.values.luminous : Lanes{};
    // Nearly full counts as full, so that nothing of the lit colour remains. A part of 0.25 turns
    // a base of 0.8 with a luminous 0.4 into 0.6 + 0.1 = 0.7.
    part = part >= 0.99f ? lanes(1) : part;
    const LaneColour &luminous = samples.values.luminous_colour;
    base = {base.r * (1 - part) + luminous.r * part, base.g * (1 - part) + luminous.g * part,
            base.b * (1 - part) + luminous.b * part, base.a * (1 - part) + luminous.a * part};
  }
  // Before the highlight is added, which therefore gets no fog or mist.
  if (opt.fog.enabled || opt.mist.enabled) add_atmosphere(group, samples, base);

  const Lanes reflected = at_most(samples.values.reflect_opacity, 1);
  highlight = {highlight.r * reflected, highlight.g * reflected, highlight.b * reflected,
               highlight.a * reflected};
  if (single_output) {
    // Clamped after adding, so 0.7 and 0.5 give 1. `out.highlight` is not written in this case.
    out.base = {clamped(base.r + highlight.r), clamped(base.g + highlight.g),
                clamped(base.b + highlight.b), base.a};
    return;
  }
  out.base = {clamped(base.r), clamped(base.g), clamped(base.b), base.a};
  out.highlight = {clamped(highlight.r), clamped(highlight.g), clamped(highlight.b),
                   at_most(highlight.a, 1)};
}

VECTORISED void shadow_depths(const ShadeGroup &group, const SampleLanes &samples, Lanes &out) {
  Lanes visible = lanes(1);
  if (group.pass.options.transparency && group.use_shadows) {
    for (const ShadingLight &light : group.lights.lights) {
      if (!light.shadows) continue;
      // Samples that are already dark are not looked up again for further lights.
      Mask open = group.active & (visible >= kNegligible);
      if (light.has_cone()) {
        const LightPath path = path_to_light(light, samples.point);
        open &= dot(lanes(light.direction), path.direction) > light.cos_cutoff;
      }
      if (!any(open)) continue;
      Lanes share, attenuation;
      light.shadows->find(samples.point, samples.face_normal, open, share, attenuation);
      visible *= open ? share : lanes(1);
    }
  }
  // What the lights let through is multiplied: two that leave 0.5 each make 0.25 visible, and with
  // an ambient value of 0.2 and no luminous part the depth is 0.8 * 0.75 = 0.6. Without
  // transparency or shadows it is 0.
  out = (1 - at_most(samples.values.ambient + samples.values.luminous, 1)) * (1 - visible);
}

}  // namespace qv
