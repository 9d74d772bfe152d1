// Qv_Surface.
#include "core/args.h"
#include "core/library.h"
#include "materials/surface_groups.h"
#include "materials/surface_settings.h"
#include "quivex/materials.h"
#include "scene/surface.h"

namespace qv {
namespace {

bool set_chrome(Args &args, std::optional<Chrome> &block) {
  // Naming the group is enough to give the surface default surroundings, and they stay even when a
  // later value is bad.
  if (!block) block.emplace();
  Chrome &chrome = *block;
  return visit_settings<SettingParser>(args, [&](SettingParser &s) {
    chrome_settings(s, chrome);
    rotation_settings(s, chrome.rotation);
  });
}

/// Another model starts with its defaults.
bool set_model(Args &args, SurfaceSettings &surface) {
  Code model;
  if (!args.parse_code(kShadingModels, model)) return false;
  // Compared before the new model is stored. Naming the present model again therefore keeps its
  // values, while a real change resets those of the model that is entered and leaves the other
  // model's alone.
  const bool is_new = model != surface.shading_model;
  surface.shading_model = model;
  const SurfaceSettings defaults;
  if (model == tok::BLINN) {
    if (is_new) {
      surface.blinn_c3 = defaults.blinn_c3;
      surface.blinn_refraction = defaults.blinn_refraction;
      surface.blinn_metal = defaults.blinn_metal;
    }
    return visit_settings<SettingParser>(args, [&](SettingParser &s) {
      s.unit(kw_c3, surface.blinn_c3);
      s.nonneg(kw_indexrefract, surface.blinn_refraction);
      // The keyword for metal fills a different field for each model, so the model has to be known
      // before the rest of the group is read.
      s.unit(kw_metal, surface.blinn_metal);
    });
  }
  if (is_new) {
    surface.shininess = defaults.shininess;
    surface.phong_metal = defaults.phong_metal;
  }
  return visit_settings<SettingParser>(args, [&](SettingParser &s) {
    s.at(kw_shininess, [&] {
      int32_t shininess;
      if (!args.parse_nonneg_long(shininess)) return false;
      surface.shininess = static_cast<int16_t>(shininess);  // hosts get its low 16 bits back
      return true;
    });
    s.unit(kw_metal, surface.phong_metal);
  });
}

using RenderModels = std::optional<RenderModel>;

/// A surface gets rendering models with the first value that turns something on. Before that the
/// others have no effect.
template <class Change>
bool change_models(RenderModels &models, bool turns_on, Change change) {
  // A width of 0 on a surface without rendering models creates nothing and is forgotten; a width
  // of 2 creates them with defaults and is then stored. Once they exist, values that turn things
  // off are stored as well. The result is always true, so that callers can end a chain of
  // conditions with it.
  if (turns_on && !models) models.emplace();
  if (models) change(*models);
  return true;
}

bool set_outline(Args &args, RenderModels &models) {
  // Stores one value of the outline through a pointer to its member; `turns_on` says whether that
  // value may bring the models into being.
  const auto set = [&](auto RenderModel::Outline::*member, auto value, bool turns_on) {
    return change_models(models, turns_on, [&](auto &m) { m.outline.*member = value; });
  };
  using Outline = RenderModel::Outline;
  return visit_settings<SettingParser>(args, [&](SettingParser &s) {
    s.at(kw_enabled, [&] {
      bool on;
      return args.parse_onoff(on) && set(&Outline::enabled, on, on);
    });
    s.at(kw_linewidth, [&] {
      float width;
      return args.parse_nonneg_float(width) && set(&Outline::width, width, width > 0);
    });
    s.at(kw_mode, [&] {
      Code mode;
      // A mode without a value, followed directly by the next marker, is accepted and changes
      // nothing.
      if (Args::is_marker(args.peek())) return true;
      // Interior is the mode that counts as turning something on; another one is kept just where
      // models exist already.
      return args.parse_code(kOutlineModes, mode) &&
             set(&Outline::mode, mode, mode == tok::INTERIOR);
    });
    s.at(kw_mininteriorarea, [&] {
      float area;
      return args.parse_nonneg_float(area) && set(&Outline::min_interior_area, area, area > 0);
    });
  });
}

// Extrusion and fake shadows have this one setting in common, so a pointer to the member picks
// which of them is switched.
template <class Model>
bool set_model_enabled(Args &args, RenderModels &models, Model RenderModel::*model) {
  return visit_settings<SettingParser>(args, [&](SettingParser &s) {
    s.at(kw_enabled, [&] {
      bool on;
      return args.parse_onoff(on) &&
             change_models(models, on, [&](auto &m) { (m.*model).enabled = on; });
    });
  });
}

bool set_render_model(Args &args, RenderModels &models) {
  QdToken model;
  if (!args.parse_token_list(model, {qk_polywire, qk_extrude, qk_fakeshadow})) return false;
  args.set_keyword(model);
  if (model == qk_polywire) return set_outline(args, models);
  if (model == qk_extrude) return set_model_enabled(args, models, &RenderModel::extrude);
  return set_model_enabled(args, models, &RenderModel::fake_shadow);
}

/// True when the whole list was good.
bool parse_surface(Args &args, SurfaceSettings &surface) {
  // Tells a list that was ended on purpose from one that failed, since both stop the loop with
  // false.
  bool finished = false;
  const bool complete = for_each_group(args, [&](Keyword keyword) -> std::optional<bool> {
    switch (keyword) {
      case kw_chrome:
        return set_chrome(args, surface.chrome);
      case kw_cubicalenvmap:
        return set_cubical_map(args, surface.cubical_map);
      case kw_model:
        return set_model(args, surface);
      case kw_reflectmap:
        return set_reflect_map(args, surface.reflect_map);
      case kw_rendermodel:
        // Whatever follows is no longer read, yet the list counts as good: a new surface still
        // joins the scene with the values given before.
        finished = Args::is_marker(args.peek());  // without a model's name it ends the command
        return !finished && set_render_model(args, surface.render_model);
      case kw_sphenvmap:
        return set_spherical_map(args, surface.spherical_map);
      case kw_texture:
        return set_layer(args, surface.layers);
      default:
        // Keywords that open no group are single settings, and the optional result of the visit
        // goes to the loop unchanged.
        return visit_setting<SettingParser>(
            args, keyword, [&](SettingParser &s) { surface_settings(s, surface); });
    }
  });
  return complete || finished;
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Surface(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Surface()", name);
  api_entry_check(args.caller());
  if (!check_handle_name(args.caller(), name)) return;

  // An existing surface changes value by value; a new one joins the scene when its list was good.
  if (Surface *surface = lookup_surface(name)) {
    // The result is not needed: values before a bad one are already in the surface and stay there.
    // If the third of four is bad, the first two hold and the fourth is not reached.
    parse_surface(args, *surface);
    return;
  }
  SurfaceSettings settings;
  // Here the values gather in a local first, so a failed list leaves no trace in the scene.
  if (parse_surface(args, settings)) alloc_surface(name, settings);
}
