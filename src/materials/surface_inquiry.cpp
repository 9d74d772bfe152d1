// Qv_Inquire_Surface.
#include "core/args.h"
#include "core/library.h"
#include "materials/surface_groups.h"
#include "materials/surface_settings.h"
#include "quivex/materials.h"

namespace qv {
namespace {

/// A surface without surroundings of its own answers white ones.
Chrome no_chrome() {
  Chrome chrome;
  chrome.ground = chrome.horizon = chrome.sky = chrome.zenith = {1, 1, 1, 1};
  return chrome;
}

bool inquire_chrome(Args &args, const Chrome &chrome) {
  return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
    chrome_settings(s, chrome);
    // Surroundings that were never turned answer the identity, so a host gets a usable matrix
    // either way.
    s.at(kw_matrix, [&] { return args.answer(chrome.rotation.value_or(kIdentity)); });
  });
}

bool inquire_model(Args &args, const SurfaceSettings &surface) {
  const bool is_phong = surface.shading_model == tok::PHONG;
  // The token of the model is the first answer; the settings of the group follow in the order in
  // which the host asks.
  if (!args.answer(token_of(kShadingModels, surface.shading_model))) return false;
  return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
    s.unit(kw_c3, surface.blinn_c3);
    s.nonneg(kw_indexrefract, surface.blinn_refraction);
    // One keyword stands for two fields, and the present model decides which one is answered. The
    // other settings are answered from their own fields whatever the model is.
    s.unit(kw_metal, is_phong ? surface.phong_metal : surface.blinn_metal);
    // The field has 16 bits, so the type is named to make the answer a whole QdInt.
    s.at(kw_shininess, [&] { return args.answer<QdInt>(surface.shininess); });
  });
}

bool inquire_render_model(Args &args, const RenderModel &models) {
  QdToken model;
  if (Args::is_marker(args.peek())) return false;  // ends the inquiry, as it ends the command
  if (!args.parse_token_list(model, {qk_polywire, qk_extrude, qk_fakeshadow})) return false;
  args.set_keyword(model);
  return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
    if (model == qk_polywire) {
      const RenderModel::Outline &outline = models.outline;
      s.flag(kw_enabled, outline.enabled);
      s.nonneg(kw_linewidth, outline.width);
      // Any stored mode other than the outline is answered as interior.
      s.code(kw_mode, kOutlineModes, outline.mode == tok::OUTLINE ? tok::OUTLINE : tok::INTERIOR);
      s.nonneg(kw_mininteriorarea, outline.min_interior_area);
    } else {
      // Extrusion and fake shadows answer nothing but their switch.
      s.flag(kw_enabled, model == qk_extrude ? models.extrude.enabled : models.fake_shadow.enabled);
    }
  });
}

/// Hosts may fill the stamp that they get.
bool inquire_stamp(Args &args, std::optional<PostageStamp> &stamp) {
  // An inquiry that changes the surface: it creates an empty stamp where there was none. The host
  // gets a pointer to the surface's own stamp, not a copy, so the pointer is good no longer than
  // that stamp.
  if (!stamp) stamp.emplace();
  return args.answer<SnapShotImage_Info *>(&*stamp);
}

// Groups that the surface lacks are answered from default values made on the spot, so asking does
// not create them. Layers and the stamp are handed over as they are, which is why the surface is
// not const.
std::optional<bool> inquire_surface(Keyword keyword, Args &args, Surface &surface) {
  switch (keyword) {
    case kw_chrome:
      return inquire_chrome(args, surface.chrome.value_or(no_chrome()));
    case kw_cubicalenvmap:
      return inquire_cubical_map(args, surface.cubical_map.value_or(CubeMapSettings{}));
    case kw_model:
      return inquire_model(args, surface);
    case kw_referencecount:
      return args.answer<QdInt>(surface.users);
    case kw_reflectmap:
      return inquire_reflect_map(args, surface.reflect_map.value_or(ReflectMapSettings{}));
    case kw_rendermodel:
      return inquire_render_model(args, surface.render_model.value_or(RenderModel{}));
    case kw_snapshotinfo:
      return inquire_stamp(args, surface.stamp);
    case kw_sphenvmap:
      return inquire_spherical_map(args, surface.spherical_map.value_or(SphereMapSettings{}));
    case kw_texture:
      return inquire_layer(args, surface.layers);
    default:
      return visit_setting<SettingInquiry>(
          args, keyword, [&](SettingInquiry &s) { surface_settings(s, surface); });
  }
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Inquire_Surface(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Surface()", name);
  api_entry_check(args.caller());
  if (!check_handle_name(args.caller(), name)) return;
  Surface *surface = lookup_surface(name);
  // Unlike Qv_Surface, which creates a surface for an unknown name, an inquiry reports it and
  // leaves the host's variables alone.
  if (!surface) {
    report(Severity::error, "ERR_FIND_SURFACE", args.caller(), name);
    return;
  }
  for_each_group(args, [&](Keyword keyword) { return inquire_surface(keyword, args, *surface); });
}
