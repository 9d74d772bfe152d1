// The settings that Qv_Camera and Qv_Inquire_Camera name by the same keywords.
#pragma once

#include "core/settings.h"
#include "scene/camera.h"

namespace qv {

void camera_settings(auto &s, auto &camera) {
  s.enabled(kw_bdfoverwrite, camera.bdf_overwrite);
  s.enabled(kw_bdfsave, camera.bdf_save);
  s.code(kw_formmappingtype, kFormMappings, camera.form_mapping_type);
  s.vector(kw_lookat, camera.look_at);
  s.vector(kw_lookfrom, camera.look_from);
  s.real(kw_paroverride, camera.pixel_aspect_override);
  s.code(kw_projection, kCameraProjections, camera.projection);
  s.real(kw_twist, camera.twist);
}

}  // namespace qv
