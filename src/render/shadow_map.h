// The computed images of shadow maps.
#pragma once

#include "render/view.h"
#include "scene/shadow_map.h"

namespace qv {

/// Makes the maps that the lights need.
void render_shadow_maps();

/// Reads a map's images from its file; false after a report.
bool read_shadow_images(ShadowMap &map);
/// Reads what images the light's maps lack, and prepares the maps for a view.
void load_light_shadowmaps(Light &light, const View &view);

/// How much of a light reaches a point of eye space, 0 to 1, by its shadow maps. `attenuation`
/// receives how far their shadows darken the ambient light too.
float sample_shadowmap(const Light &light, const QdVector &point, float &attenuation);

}  // namespace qv
