// Qv_Atmosphere and Qv_Inquire_Atmosphere.
#include <cmath>

#include "core/library.h"
#include "core/settings.h"
#include "quivex/render.h"
#include "scene/scene.h"

namespace qv {
namespace {

// Parser and inquiry have methods of the same names and parameters, so that fog_settings and
// mist_settings can walk either. A kind of setting added to one is needed in the other.
struct AtmosphereParser : SettingParser {
  void fog_type(Keyword entry, Code &type) {
    at(entry, [&] {
      const QdToken word = check_token(args.caller(), args.next());
      if (!word) return false;
      if (word != qk_linear && word != qk_exponential) {
        report(Severity::error, "ERR_WRONG_TOKEN_2", args.caller(), word, qk_linear,
               qk_exponential);
        return false;
      }
      type = word == qk_linear ? tok::LINEAR : tok::EXPONENTIAL;
      return true;
    });
  }
  // Takes no value after the keyword, while the inquiry takes a pointer for it and writes nothing
  // there.
  void unused(Keyword entry) {
    at(entry, [] { return true; });
  }
  /// 0 is reported and stored, and the reciprocal stays.
  void divisor(Keyword entry, float &value, float &inverse, ReportLabel<const char *> label) {
    at(entry, [&] {
      if (!args.parse_nonneg_float(value)) return false;
      if (value == 0) {
        // The visit goes on after this report, and the rest of the group can still be stored.
        report(Severity::error, label, args.caller());
      } else {
        inverse = 1 / value;
      }
      return true;
    });
  }
};

struct AtmosphereInquiry : SettingInquiry {
  void fog_type(Keyword entry, Code type) {
    at(entry, [&] { return args.answer(type == tok::LINEAR ? qk_linear : qk_exponential); });
  }
  void unused(Keyword entry) {
    at(entry, [&] { return args.next_output_pointer<void>() != nullptr; });
  }
  /// The value that counts, which is not the stored one after a 0.
  void divisor(Keyword entry, float, float inverse, ReportLabel<const char *>) {
    // After thickness 4 and then 0 the inverse is still 0.25 and the answer 4. Values above a
    // million answer 0, by the same test that keeps 1 / inverse from dividing by zero.
    at(entry, [&] { return args.answer(std::abs(inverse) < 1e-6f ? 0 : 1 / inverse); });
  }
};

// `fog` is a copy to fill when parsing, and the const options themselves when inquiring.
void fog_settings(auto &s, auto &fog) {
  s.flag(kw_enabled, fog.enabled);
  s.fog_type(kw_fogtype, fog.type);
  s.tint(kw_color, fog.colour);
  s.nonneg(kw_neardistance, fog.near_distance);
  s.nonneg(kw_fardistance, fog.far_distance);
  s.unit(kw_nearblend, fog.near_blend);
  s.unit(kw_farblend, fog.far_blend);
  s.enabled(kw_usebgcolor, fog.use_background_colour);
  s.enabled(kw_bgfogged, fog.fog_background);
  s.unused(kw_linear);
  s.unused(kw_exponential);
}

void mist_settings(auto &s, auto &mist) {
  s.flag(kw_enabled, mist.enabled);
  s.tint(kw_color, mist.colour);
  s.real(kw_basealtitude, mist.base_altitude);
  s.divisor(kw_thickness, mist.thickness, mist.inverse_thickness, "ERR_MIST_THICK");
  s.divisor(kw_distance, mist.distance, mist.inverse_distance, "ERR_MIST_DIST");
  s.code(kw_upaxis, kAxes, mist.up_axis);
  s.enabled(kw_usebgcolor, mist.use_background_colour);
  s.enabled(kw_bgmisted, mist.mist_background);
}

/// A group changes as a whole, or not at all.
std::optional<bool> set_atmosphere(Keyword group, Args &args, SceneOptions &o) {
  if (group == kw_fog) {
    // The visitor writes as it goes, so it gets a copy: a bad value late in the list leaves o.fog
    // as it was.
    SceneOptions::Fog fog = o.fog;
    if (!visit_settings<AtmosphereParser>(args, [&](auto &s) { fog_settings(s, fog); })) {
      return false;
    }
    // Checked after the visit, as near and far can come in either order, or one of them alone.
    // Equal distances are refused too, since fog_amount divides by their difference.
    if (!(fog.near_distance < fog.far_distance)) {
      report(Severity::error, "ERR_FOG_NEARFAR", args.caller());
      return false;
    }
    o.fog = fog;
    return true;
  }
  if (group == kw_mist) {
    SceneOptions::Mist mist = o.mist;
    if (!visit_settings<AtmosphereParser>(args, [&](auto &s) { mist_settings(s, mist); })) {
      return false;
    }
    o.mist = mist;
    return true;
  }
  // No value means that the group is neither fog nor mist; false means that its settings were
  // refused.
  return std::nullopt;
}

std::optional<bool> inquire_atmosphere(Keyword group, Args &args, const SceneOptions &o) {
  if (group == kw_fog) {
    return visit_settings<AtmosphereInquiry>(args, [&](auto &s) { fog_settings(s, o.fog); });
  }
  if (group == kw_mist) {
    return visit_settings<AtmosphereInquiry>(args, [&](auto &s) { mist_settings(s, o.mist); });
  }
  return std::nullopt;
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Atmosphere(QdToken group, ...) {
  COMMAND_ARGS(args, "Qv_Atmosphere()", group);
  // The variable arguments start behind `group`, so it is put back in front for for_each_group to
  // read as the first keyword.
  args.prepend(group);
  api_entry_check(args.caller());
  for_each_group(args,
                 [&](Keyword keyword) { return set_atmosphere(keyword, args, g_scene->opt); });
}

void Qv_Inquire_Atmosphere(QdToken group, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Atmosphere()", group);
  args.prepend(group);
  api_entry_check(args.caller());
  for_each_group(args,
                 [&](Keyword keyword) { return inquire_atmosphere(keyword, args, g_scene->opt); });
}
