// Chrome: the surroundings as four colours, from the ground up to the zenith.
#include "core/colour.h"
#include "render/shading.h"
#include "render/view.h"

namespace qv {
namespace {

QvRgba blend(const QvRgba &from, const QvRgba &to, float t) {
  const QdColor colour = lerp_colour(rgb(from), rgb(to), clamp_unit(t));
  return {clamp_unit(colour.r), clamp_unit(colour.g), clamp_unit(colour.b), 0};
}

}  // namespace

// Both vectors get unit length first, since r - 2 (m . r) m mirrors only with a unit m. The offset
// bends the normal before that.
QdVector reflection_vector(const QdVector &point, const QdVector &normal, const QdVector &offset) {
  QdVector ray = point, mirror = normal + offset;
  vector_normalize_length(ray);
  vector_normalize_length(mirror);
  return ray - mirror * (2 * dot(mirror, ray));
}

QvRgba sample_chrome_map(const Chrome &chrome, const QdVector &point, const QdVector &normal,
                         const QdVector &offset, const View &view) {
  // In perspective the eye is the origin, so the point itself is the sight ray.
  const QdVector ray = view.perspective ? point : QdVector{0, 0, 1};
  QdVector direction = transform_vector(reflection_vector(ray, normal, offset), view.world_to_eye);
  if (chrome.rotation) direction = transform_vector(direction, *chrome.rotation);
  // Height runs from 0 straight down to 1 straight up. A y of 0.5 gives 0.75, halfway from sky to
  // zenith; a y of 0 is already pure sky, so the horizon colour ends in a hard edge.
  const float height = (direction.y + 1) * 0.5f;
  return height < 0.5f ? blend(chrome.ground, chrome.horizon, height * 2)
                       : blend(chrome.sky, chrome.zenith, (height - 0.5f) * 2);
}

}  // namespace qv
