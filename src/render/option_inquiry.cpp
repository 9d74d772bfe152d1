// Qv_Inquire_Option.
#include <array>

#include "core/colour.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/render.h"
#include "render/option_settings.h"

namespace qv {
namespace {

// Answers the entries of option_settings() that need more than one plain value. That function is a
// template over its visitor, so the names and parameters here have to match the calls it makes.
struct OptionInquiry : SettingInquiry {
  void auto_map(Keyword entry, const AutoMapSettings &map) {
    at(entry, [&] {
      return visit_settings<AutoMapInquiry>(args, [&](AutoMapInquiry &s) {
        auto_map_settings(s, entry, map, true);
        // Answered with a constant empty value, not from `map`, and for the cube map only.
        if (entry == kw_autocubenvmap) s.vector(kw_originoffset, {});
      });
    });
  }

  /// A scene file may hold `disabled` too.
  void culling(Keyword entry, Code value) { code(entry, kCullings, value); }

  void render_level(Keyword entry, const SceneOptions &o) {
    at(entry, [&] {
      // The method's own pointer comes before the words of the group, so it is taken first.
      // Without it the entry fails and no setting is read.
      QdToken *method = args.next_output_pointer<QdToken>();
      if (!method) return false;
      // A level without a word leaves the caller's variable as it was, and the group is still
      // read.
      if (const QdToken word = token_of(kRenderLevels, o.render_level)) *method = word;
      return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
        custom_renderer_settings(s, o.custom);
        s.number(kw_maxpolygons, o.irispipe_max_polygons);
        // No stored values lie behind this word: the answer is three zeros whatever the scene
        // holds.
        s.at(kw_params, [&] { return args.answer(std::array<QdInt, 3>{}); });
        s.code(kw_processingmode, kProcessingModes, o.deferred ? tok::DEFERRED : tok::PREPROCESS);
      });
    });
  }

  void shown_vectors(Keyword entry, bool enabled, float scale, const QvRgba &colour) {
    group(entry, [&](SettingInquiry &s) {
      shown_vectors_settings(s, enabled, colour);
      s.nonneg(kw_scale, scale);
    });
  }

  void texture(Keyword entry, const SceneOptions &o) {
    at(entry, [&] {
      return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
        texture_settings(s, o);
        s.at(kw_filteroverride, [&] { return filter_override(o); });
      });
    });
  }

 private:
  /// Behind `ewa`, a word other than `ewaclamp` begins the next group.
  bool filter_override(const SceneOptions &o) {
    // The filter's word is answered before the look ahead, as its pointer stands in front of a
    // possible `ewaclamp`.
    if (!args.answer(token_of(kFilterOverrides, o.filter_override))) return false;
    if (o.filter_override != tok::EWA || Args::is_marker(args.peek())) return true;
    // Only peeked at, since a word of the next group must still be there when that group is read.
    if (find_token(args.peek()) != qk_ewaclamp) {
      args.imply_separator();
      return true;
    }
    args.next();
    return args.answer<QdInt>(o.ewa_clamp);
  }
};

bool inquire_subdivisions(Args &args, const SceneOptions::Subdivisions &subdivisions) {
  QdToken kind;
  if (!parse_subdivision_kind(args, kind)) return false;
  const auto answer_count = [&](Keyword word) {
    const SubdivisionCount *row = find_subdivision_count(kind, word);
    if (row) return args.answer<QdInt>(subdivisions.*row->count);
    if (kind == qk_triangles && word == kw_enabled) {
      return args.answer(subdivisions.triangles ? qk_on : qk_off);
    }
    // The kind lacks this setting, for example `path` of a sphere. Its pointer is taken all the
    // same, so that the next word is read from the right place, and true lets the group go on
    // after the report.
    if (!args.next_output_pointer<void>()) return false;
    report(Severity::error, "ERR_SUBDIV_INQOPT", args.caller(), kind);
    return true;
  };
  return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
    // Every kind is offered all five words, which lets answer_count() report a wrong pairing by
    // name.
    for (const Keyword word : {kw_enabled, kw_path, kw_contour, kw_usubdiv, kw_vsubdiv}) {
      s.at(word, [&] { return answer_count(word); });
    }
  });
}

std::optional<bool> inquire_option(Keyword keyword, Args &args, const Scene &scene) {
  switch (keyword) {
    case kw_renderextvers:  // of renderers that the library no longer has
      return args.answer(qk_off);
    case kw_resolution:
      return args.answer(std::array<QdInt, 2>{scene.opt.resolution_x, scene.opt.resolution_y});
    case kw_subdivisions:
      return inquire_subdivisions(args, scene.opt.subdivisions);
    default:
      return visit_setting<OptionInquiry>(args, keyword,
                                          [&](OptionInquiry &s) { option_settings(s, scene); });
  }
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Inquire_Option(QdToken keyword, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Option()", keyword);
  // The first keyword is a named parameter and not among the variable arguments. Put back in
  // front, it is read like the keyword of any later group.
  args.prepend(keyword);
  api_entry_check(args.caller());
  for_each_group(args, [&](Keyword group) { return inquire_option(group, args, *g_scene); });
}
