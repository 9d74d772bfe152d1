// Fog, mist and solarizing: what colours take on by where they are, not by their material.
#pragma once

#include "render/pass.h"

namespace qv {

/// Mist, then fog, at a distance from the eye. `point` is in eye space, x and y are the pixel.
void apply_atmosphere(const RenderPass &pass, int x, int y, double distance, const QdVector &point,
                      QvRgba &colour);
/// The background as it is seen: through fog and mist, and solarized.
QvRgba background_pixel(const RenderPass &pass, int x, int y);

}  // namespace qv
