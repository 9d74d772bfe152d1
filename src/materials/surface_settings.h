// The settings that Qv_Surface and Qv_Inquire_Surface name by the same keywords. One list serves
// both: SettingParser reads the values into it, SettingInquiry answers what it holds.
#pragma once

#include <optional>
#include <vector>

#include "core/args.h"
#include "core/colour.h"
#include "core/report.h"
#include "scene/surface.h"

namespace qv {

/// Goes through a list of settings and acts on the one of a keyword.
struct SettingVisitor {
  Args &args;
  const Keyword keyword;
  std::vector<TokenCode> known = {};
  bool found = false;  ///< the list has the keyword
  bool done = false;   ///< without a report

  template <class Action>
  void at(Keyword entry, Action &&action) {
    known.push_back({entry, entry});
    if (entry != keyword) return;
    found = true;
    done = action();
  }
};

/// Deals with one keyword; nothing when the list lacks it.
template <class Visitor, class List>
std::optional<bool> visit_setting(Args &args, Keyword keyword, List &&list) {
  Visitor visitor{{args, keyword}};
  list(visitor);
  if (!visitor.found) return std::nullopt;
  return visitor.done;
}

/// Deals with the keywords up to the end of a group. False after a report.
template <class Visitor, class List>
bool visit_settings(Args &args, List &&list) {
  Visitor all{{args, kw_000_FIRST_KEYWORD}};
  list(all);
  const QdToken group = args.keyword();
  while (!Args::is_marker(args.peek())) {
    args.set_keyword(group);
    Code word;
    if (!args.parse_code(all.known, word)) return false;
    const Keyword keyword = static_cast<Keyword>(word);
    args.set_keyword(token_of(keyword));
    if (visit_setting<Visitor>(args, keyword, list) != true) return false;
  }
  return true;
}

struct SettingParser : SettingVisitor {
  void unit(Keyword entry, float &value) {
    at(entry, [&] { return args.parse_norm_float(value); });
  }
  void nonneg(Keyword entry, float &value) {
    at(entry, [&] { return args.parse_nonneg_float(value); });
  }
  void refraction(Keyword entry, float &value) {
    at(entry, [&] {
      float read;
      if (!args.parse_nonneg_float(read)) return false;
      if (read < 1) {
        report(Severity::error, "ERR_BAD_IOR", args.caller());
        return false;
      }
      value = read;
      return true;
    });
  }
  void flag(Keyword entry, bool &value) {
    at(entry, [&] { return args.parse_onoff(value); });
  }
  /// A flag behind the word `enabled`.
  void enabled(Keyword entry, bool &value) {
    at(entry, [&] { return args.parse_enabled(value); });
  }
  void code(Keyword entry, std::span<const TokenCode> table, Code &value) {
    at(entry, [&] { return args.parse_code(table, value); });
  }
  void colour(Keyword entry, QvRgba &value) {
    at(entry, [&] {
      Code model;
      return args.QV_Parse_Color_Type(model) && args.parse_color(model, value);
    });
  }
  template <class List>
  void group(Keyword entry, List list) {
    at(entry, [&] { return visit_settings<SettingParser>(args, list); });
  }
  /// A colour with a switch. Both change when the group is complete.
  void switched_colour(Keyword entry, QvRgba &colour, bool &enabled) {
    at(entry, [&] {
      QvRgba new_colour = colour;
      bool new_enabled = enabled;
      const auto list = [&](SettingParser &s) {
        s.colour(kw_color, new_colour);
        s.flag(kw_enabled, new_enabled);
      };
      if (!visit_settings<SettingParser>(args, list)) return false;
      colour = new_colour;
      enabled = new_enabled;
      return true;
    });
  }
};

struct SettingInquiry : SettingVisitor {
  void unit(Keyword entry, float value) {
    at(entry, [&] { return args.answer(value); });
  }
  void nonneg(Keyword entry, float value) { unit(entry, value); }
  void refraction(Keyword entry, float value) { unit(entry, value); }
  void flag(Keyword entry, bool value) {
    at(entry, [&] { return args.answer(value ? qk_on : qk_off); });
  }
  void enabled(Keyword entry, bool value) {
    at(entry, [&] { return args.inquire_enabled(value); });
  }
  void code(Keyword entry, std::span<const TokenCode> table, Code value) {
    at(entry, [&] { return args.answer(token_of(table, value)); });
  }
  void colour(Keyword entry, const QvRgba &value) {
    at(entry, [&] { return args.answer(rgb(value)); });
  }
  template <class List>
  void group(Keyword entry, List list) {
    at(entry, [&] { return visit_settings<SettingInquiry>(args, list); });
  }
  void switched_colour(Keyword entry, const QvRgba &colour, bool enabled) {
    group(entry, [&](SettingInquiry &s) {
      s.colour(kw_color, colour);
      s.flag(kw_enabled, enabled);
    });
  }
};

inline constexpr TokenCode kShadingModels[] = {{kw_phong, tok::PHONG}, {kw_blinn, tok::BLINN}};
inline constexpr TokenCode kOutlineModes[] = {{kw_outline, tok::OUTLINE},
                                              {kw_interior, tok::INTERIOR}};

void surface_settings(auto &s, auto &surface) {
  static constexpr TokenCode kShadingOverrides[] = {{kw_disabled, tok::DISABLED},
                                                    {kw_off, tok::OFF},
                                                    {kw_flat, tok::FLAT_SHADING},
                                                    {kw_gouraud, tok::GOURAUD_SHADING},
                                                    {kw_smooth, tok::SMOOTH_SHADING}};
  s.colour(kw_color, surface.colour);
  s.switched_colour(kw_ambientcolor, surface.ambient_colour, surface.use_ambient_colour);
  s.switched_colour(kw_luminouscolor, surface.luminous_colour, surface.use_luminous_colour);
  s.switched_colour(kw_specularcolor, surface.specular_colour, surface.use_specular_colour);
  s.group(kw_opacity, [&](auto &g) {
    g.unit(kw_facecoeff, surface.face_opacity);
    g.unit(kw_reflectcoeff, surface.reflect_opacity);
    g.unit(kw_edgecoeff, surface.edge_opacity);
    g.nonneg(kw_edgeexp, surface.edge_exponent);
    g.enabled(kw_edge, surface.edge_enabled);
  });
  s.group(kw_shadingcoeffs, [&](auto &g) {
    g.nonneg(kw_luminous, surface.luminous);
    g.nonneg(kw_ambient, surface.ambient);
    g.nonneg(kw_diffuse, surface.diffuse);
    g.nonneg(kw_specular, surface.specular);
    g.nonneg(kw_reflect, surface.reflect);
    g.refraction(kw_ior, surface.index_of_refraction);
  });
  s.code(kw_shadingoverride, kShadingOverrides, surface.shading_override);
  s.enabled(kw_shadowcatcher, surface.shadow_catcher);
  s.enabled(kw_passtochildren, surface.pass_to_children);
  s.enabled(kw_bdfsave, surface.bdf_save);
}

void chrome_settings(auto &s, auto &chrome) {
  s.flag(kw_enabled, chrome.enabled);
  s.unit(kw_reflectcoeff, chrome.reflection);
  s.colour(kw_groundcolor, chrome.ground);
  s.colour(kw_horizoncolor, chrome.horizon);
  s.colour(kw_skycolor, chrome.sky);
  s.colour(kw_zenithcolor, chrome.zenith);
}

}  // namespace qv
