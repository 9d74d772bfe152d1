// The computed images of shadow maps.
#pragma once

#include "scene/shadow_map.h"

namespace qv {

/// Makes the maps that the lights need.
void Qv_Create_All_Shadowmaps();

/// Reads a map's images from its file; false after a report.
bool Read_Shadowmap_Images(QvShadowMap &map);
/// Reads what images the light's maps lack, and prepares the maps for the current view.
void load_light_shadowmaps(QvLight &light);

/// How much of a light reaches a point of eye space, 0 to 1, by its shadow maps. `attenuation`
/// receives how far their shadows darken the ambient light too.
float sample_shadowmap(const QvLight &light, const QdVector &point, float &attenuation);

/// Ends the rendering of a shadow map that is aborted.
void remove_shadowmap_camera();

}  // namespace qv
