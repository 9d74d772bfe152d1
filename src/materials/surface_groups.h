// The groups of Qv_Surface and Qv_Inquire_Surface for environment maps and texture layers. All
// answer false after a report that ends the command.
#pragma once

#include "scene/surface.h"

namespace qv {

class Args;
struct SettingParser;

/// The settings that turn surroundings.
void rotation_settings(SettingParser &s, std::optional<QdMatrix> &rotation);

bool set_cubical_map(Args &args, std::optional<CubeMapSettings> &block);
bool set_spherical_map(Args &args, std::optional<SphereMapSettings> &block);
bool set_reflect_map(Args &args, std::optional<ReflectMapSettings> &block);
bool set_layer(Args &args, SurfaceLayers &layers);

bool inquire_cubical_map(Args &args, const CubeMapSettings &map);
bool inquire_spherical_map(Args &args, const SphereMapSettings &map);
bool inquire_reflect_map(Args &args, const ReflectMapSettings &map);
bool inquire_layer(Args &args, SurfaceLayers &layers);

}  // namespace qv
