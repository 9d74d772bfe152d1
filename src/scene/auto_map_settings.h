// The settings of automatic environment and reflection maps. Instances and the scene's options take
// them alike.
#pragma once

#include "core/settings.h"
#include "scene/exceptions.h"

namespace qv {

struct AutoMapParser : SettingParser {
  static constexpr char kReportedAs[] = "QV_Parse_Common_AutoEnvMap_Params()";

  /// Any run of `enabled` and `oversample`, up to a word of another kind. In options, the group
  /// goes on behind the separator that ends the run when another of its words follows.
  void antialias(Keyword entry, AutoMapSettings &settings, bool in_options);
  void resolution(Keyword entry, int16_t &value);
};

struct AutoMapInquiry : SettingInquiry {
  static constexpr char kReportedAs[] = "QV_Retrieve_Common_AutoEnvMap_Params()";

  void antialias(Keyword entry, const AutoMapSettings &settings, bool in_options);
  void resolution(Keyword entry, int16_t value) { number(entry, value); }
};

/// While it lives, reports name another function, and the group in place of the setting.
class ReportedAs {
 public:
  ReportedAs(Args &args, const char *caller, Keyword group)
      : args_(args), caller_(args.caller()), keyword_(args.keyword()) {
    args.set_caller(caller);
    args.set_keyword(token_of(group));
  }
  ~ReportedAs() {
    args_.set_caller(caller_);
    args_.set_keyword(keyword_);
  }
  ReportedAs(const ReportedAs &) = delete;
  ReportedAs &operator=(const ReportedAs &) = delete;

 private:
  Args &args_;
  const char *caller_;
  QdToken keyword_;
};

void auto_map_settings(auto &s, Keyword group, auto &map, bool in_options) {
  const ReportedAs reported_as(s.args, s.kReportedAs, group);
  s.enabled(kw_antialiasoverride, map.antialias_override);
  s.antialias(kw_antialias, map, in_options);
  s.code(kw_cullingoverride, kCullings, map.culling_override);
  s.count(kw_framecount, map.frame_count, 1);
  s.resolution(kw_imageresolution, map.image_resolution);
  s.enabled(kw_shadows, map.shadows);
  s.enabled(kw_shadowsoverride, map.shadows_override);
  s.enabled(kw_texture, map.texture);
  s.enabled(kw_textureoverride, map.texture_override);
}

}  // namespace qv
