// Qv_Inquire_Option.
#include <array>

#include "core/colour.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/render.h"
#include "render/option_groups.h"

namespace qv {
namespace {

/// Answers the scene's values through the host's pointers.
struct OptionInquirer {
  Args &args;
  const Scene &scene;

  std::optional<bool> group(Keyword keyword);

  bool enabled(bool flag) { return args.inquire_enabled(flag); }
  bool on_off(bool flag) { return args.answer(flag ? qk_on : qk_off); }
  bool enabled_bit(int16_t flags, int bit) { return enabled(flags & bit); }
  /// Writes nothing for a code that no host can choose.
  bool code(Code value, Choices words) {
    QdToken *out = args.next_output_pointer<QdToken>();
    if (!out) return false;
    if (const QdToken word = token_of(words, value)) *out = word;
    return true;
  }
  bool culling(Code value, std::initializer_list<QdToken>) {
    return args.answer(culling_token(value));
  }
  bool count(int16_t value) { return number(value); }
  bool sample_count(int16_t value) { return number(value); }
  bool oversample(int16_t x, int16_t y) { return args.answer(std::array<QdInt, 2>{x, y}); }
  bool number(int32_t value) { return args.answer<QdInt>(value); }
  bool positive_number(int32_t value) { return number(value); }
  bool unused_numbers() { return args.answer(std::array<QdInt, 3>{}); }
  bool pointer(void *value) { return args.answer(value); }
  bool amount(float value) { return args.answer(value); }
  bool vector_scale(float value) { return amount(value); }
  bool colour(const QvRgba &value) { return args.answer(rgb(value)); }
  bool filter_override(const SceneOptions &o) { return code(o.filter_override, kFilterOverrides); }
  AutoMapParse auto_map(QdToken word, const AutoMapSettings &settings) {
    if (word != qk_originoffset) return answer_auto_map_setting(word, args, settings);
    return args.answer(QdVector{}) ? AutoMapParse::more : AutoMapParse::failed;
  }
  template <class T>
  void store(const T &, const T &) {}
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
    if (!args.next_output_pointer<void>()) return false;
    report(Severity::error, "ERR_SUBDIV_INQOPT", args.caller(), kind);
    return true;
  };
  return for_each_word(args, {qk_enabled, qk_path, qk_contour, qk_usubdiv, qk_vsubdiv},
                       answer_count);
}

std::optional<bool> OptionInquirer::group(Keyword keyword) {
  switch (keyword) {
    case kw_renderextvers:  // of renderers that the library no longer has
      return on_off(false);
    case kw_resolution:
      return args.answer(std::array<QdInt, 2>{scene.opt.resolution_x, scene.opt.resolution_y});
    case kw_subdivisions:
      return inquire_subdivisions(args, scene.opt.subdivisions);
    default:
      return option_group(keyword, *this, scene);
  }
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Inquire_Option(QdToken keyword, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Option()", keyword);
  args.prepend(keyword);
  api_entry_check(args.caller());
  OptionInquirer inquirer = {args, *g_scene};
  for_each_group(args, [&](Keyword group) { return inquirer.group(group); });
}
