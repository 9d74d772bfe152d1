// What commands, scripts and scene files do with lights.
#pragma once

#include <string_view>

#include "core/tokens.h"
#include "scene/light.h"

namespace qv {

/// The ambient light that every scene starts with. It has no shadow maps.
inline constexpr std::string_view kDefaultAmbient = "defaultambient";

inline constexpr TokenCode kLightModels[] = {{kw_ambient, tok::AMBIENT_COMP},
                                             {kw_direction, tok::LIGHT_DIRECTION},
                                             {kw_point, tok::LIGHT_POINT},
                                             {kw_spot, tok::LIGHT_SPOT}};

/// Adds a light that was prepared outside of the scene, with its shadow maps; null after a report
/// when its name is taken.
QvLight *alloc_light(QvLight &&prepared, bool distance_given);

/// Ends a change of a light: repairs what makes no light, after a report, and derives the rest.
/// Unless it was given, a distance below 1 is replaced by that of the point shone at.
void check_light_params(QvLight &light, bool distance_given);

/// Another type of light needs other shadow maps.
void change_light_model(QvLight &light, Code model);

/// Moves a light, or turns a directional one.
void set_light_vector(std::string_view name, const QdVector &shine_from);

}  // namespace qv
