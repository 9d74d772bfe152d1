// Qv_Option.
#include "core/library.h"
#include "core/report.h"
#include "image/output.h"
#include "quivex/render.h"
#include "render/option_groups.h"
#include "render/view.h"

namespace qv {
namespace {

bool fits(int32_t value) {
  return value >= INT16_MIN && value <= INT16_MAX;
}

/// Reads values from the list into the scene.
struct OptionSetter {
  Args &args;
  Scene &scene;

  std::optional<bool> group(Keyword keyword);

  bool enabled(bool &flag) { return args.parse_enabled(flag); }
  bool on_off(bool &flag) { return args.parse_onoff(flag); }
  bool enabled_bit(int16_t &flags, int bit) {
    bool on;
    if (!args.parse_enabled(on)) return false;
    flags = static_cast<int16_t>(on ? flags | bit : flags & ~bit);
    return true;
  }
  bool code(Code &field, Choices words) { return args.parse_code(words, field); }
  bool culling(Code &field, std::initializer_list<QdToken> allowed) {
    QdToken word;
    if (!args.parse_token_list(word, allowed)) return false;
    field = culling_code(word);
    return true;
  }
  bool count(int16_t &field) { return args.parse_posnz_short(field); }
  /// 0 is accepted and leaves the old number: a shadow map is never looked up without samples.
  bool sample_count(int16_t &field) {
    int16_t value;
    if (!args.parse_nonneg_short(value)) return false;
    if (value > 0) field = value;
    return true;
  }
  bool oversample(int16_t &x, int16_t &y) { return parse_oversample(args, x, y); }
  bool number(int32_t &field) { return args.parse_long(field); }
  bool positive_number(int32_t &field) { return args.parse_posnz_long(field); }
  bool unused_numbers() {
    const int32_t *numbers;
    return args.parse_long_array(3, true, numbers);
  }
  bool pointer(void *&field) { return args.parse_pointer(field); }
  bool amount(float &field) { return args.parse_nonneg_float(field); }
  bool vector_scale(float &field) {
    float scale;
    if (!args.parse_nonneg_float(scale)) return false;
    if (scale > 0) {
      field = scale;
    } else {
      report(Severity::error, "ERR_SHOWNORM_SF", args.caller());
    }
    return true;
  }
  bool colour(QvRgba &field) {
    Code model;
    QvRgba colour;
    if (!args.parse_colour_model(model) || !args.parse_color(model, colour)) return false;
    field = {colour.r, colour.g, colour.b, field.a};
    return true;
  }
  bool filter_override(SceneOptions &o) {
    constexpr int16_t kDefaultClamp = 20;
    if (!args.parse_code(kFilterOverrides, o.filter_override)) return false;
    if (o.filter_override == tok::EWA) {
      o.ewa_pyramid = true;
      if (o.ewa_clamp < 1) o.ewa_clamp = kDefaultClamp;
    }
    return true;
  }
  AutoMapParse auto_map(QdToken word, AutoMapSettings &settings) {
    if (word != qk_originoffset) return parse_auto_map_setting(word, args, settings);
    QdVector unused;  // only the maps of single instances have an offset
    return args.parse_vector(unused) ? AutoMapParse::more : AutoMapParse::failed;
  }
  template <class T>
  void store(T &field, const T &value) {
    field = value;
  }
};

bool set_resolution(Args &args, SceneOptions &o) {
  const int32_t *size;
  if (!args.parse_long_array(2, false, size)) return false;
  const int32_t x = size[0], y = size[1];
  if (!is_resolution(x, y) || !fits(x) || !fits(y)) {
    report(Severity::error, "ERR_SCR_REZ", args.caller());
    return true;
  }
  o.resolution_x = static_cast<int16_t>(x);
  o.resolution_y = static_cast<int16_t>(y);
  check_camera_resolution_change();
  return true;
}

bool set_multiprocessor(Args &args, SceneOptions::HostRenderer &host) {
  return for_each_word(args, {qk_cbptr, qk_param1, qk_param2}, [&](Keyword word) {
    if (word == kw_cbptr) return args.parse_pointer(host.callback);
    return args.parse_long(word == kw_param1 ? host.param1 : host.param2);
  });
}

bool set_subdivisions(Args &args, SceneOptions::Subdivisions &subdivisions) {
  QdToken kind;
  if (!parse_subdivision_kind(args, kind)) return false;
  if (kind == qk_triangles) return args.parse_enabled(subdivisions.triangles);

  SceneOptions::Subdivisions changed = subdivisions;
  bool any = false;
  const auto read_count = [&](Keyword word) {
    int32_t count;
    if (!args.parse_long(count)) return false;
    if (count < 1 || !fits(count)) {
      report(Severity::error, "ERR_SUBDIV_GT0", args.caller());
    } else if (const SubdivisionCount *row = find_subdivision_count(kind, word)) {
      changed.*row->count = static_cast<int16_t>(count);
      any = true;
    }
    return true;
  };
  if (!for_each_word(args, {qk_path, qk_contour, qk_usubdiv, qk_vsubdiv}, read_count)) return false;
  if (!any) {
    report(Severity::error, "ERR_SUBDIV_OPT", args.caller(), kind);
    return true;
  }
  subdivisions = changed;
  return true;
}

std::optional<bool> OptionSetter::group(Keyword keyword) {
  switch (keyword) {
    case kw_multiprocessor:
      return set_multiprocessor(args, scene.opt.multiprocessor);
    case kw_resolution:
      return set_resolution(args, scene.opt);
    case kw_subdivisions:
      return set_subdivisions(args, scene.opt.subdivisions);
    default:
      return option_group(keyword, *this, scene);
  }
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Option(QdToken keyword, ...) {
  COMMAND_ARGS(args, "Qv_Option()", keyword);
  args.prepend(keyword);
  api_entry_check(args.caller());
  OptionSetter setter = {args, *g_scene};
  for_each_group(args, [&](Keyword group) { return setter.group(group); });
}
