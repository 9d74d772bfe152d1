/*
 * Stores what the command on scene options sets, mostly straight into the current scene's options,
 * with a check where a value has a lower bound. A refused value is reported and, as a rule, leaves
 * the option as it was. Changing the resolution also closes the output device. Arrow and shadow
 * map settings pass through drafts.
 */
#include "script/actions_options.h"

#include <algorithm>
#include <vector>

#include "core/report.h"
#include "image/output.h"
#include "materials/textures.h"
#include "render/option_settings.h"
#include "script/value_forms.h"

namespace qv {

void set_option_count(int16_t &field, int32_t count, const char *word) {
  if (count >= 1) {
    field = to_int<int16_t>(count);
  } else {
    report(Severity::error, "ERR_BAD_POSNZ_LONG", kScriptParser, word);
  }
}

void close_device_after_render(bool on) {
  options().close_device = on;
  if (on) close_output_device();
}

void set_resolution(const NumberPair &size) {
  // Both sizes must be at least 1 or both below it: 640 by 0 is refused, while 0 by 0 goes
  // through.
  if ((size.first >= 1) != (size.second >= 1)) {
    report(Severity::error, "YACC_XY_REZ", kScriptParser);
    return;
  }
  // The device is closed before the new size is stored, so the image under way ends with the old
  // one.
  close_output_device();
  options().resolution_x = to_int<int16_t>(size.first);
  options().resolution_y = to_int<int16_t>(size.second);
  check_camera_resolution_change();
}

void dash_lines(float pixels_per_dash) {
  // The negated test also catches a value that is not a number. Here a bad value is replaced by 1,
  // and dashing is still switched on.
  if (!(pixels_per_dash >= 1)) {
    report(Severity::error, "YACC_DASHES", kScriptParser);
    pixels_per_dash = 1;
  }
  options().dashed_lines = true;
  options().pixels_per_dash = to_int<int16_t>(pixels_per_dash);
}

void set_depth_map(Name file, bool enabled) {
  options().depth_map_file = file;
  options().depth_map_enabled = enabled;
}

void set_solarize_map(Interpreter &script, ColourMapRef &map, Name file) {
  map = file.text->empty() ? nullptr : find_or_load_colormap(check_file_name(script, file), map);
}

// --- subdivisions --------------------------------------------------------------------------------

static bool check_subdivision(float count) {
  if (count >= 1) return true;
  report(Severity::error, "YACC_SUBDIV_GT0", "check_subdiv_arg()");
  return false;
}

void set_subdivisions(Code kind, const NumberList &counts) {
  constexpr char kCaller[] = "set_subdivisions()";
  const bool needs_both = kind == tok::REVOLVE || kind == tok::GENCYL;
  if (counts.count > 2) {
    report(Severity::error, "YACC_2MNY_SUBDIV", kCaller);
    return;
  }
  if (needs_both && counts.count != 2) {
    report(Severity::error, "YACC_2FEW_SUBDIV", kCaller);
    return;
  }
  if (!check_subdivision(counts[0])) return;

  // The table is keyed by keyword, so the parser's code is turned into its word and that into a
  // keyword.
  const Keyword keyword = keyword_of(find_token(std::string(token_to_word(kind)).c_str()));
  size_t i = 0;
  for (const SubdivisionCount &row : kSubdivisionCounts) {
    if (row.kind != keyword) continue;
    const float count = counts[i++];
    // The first count has been checked above. A second one below 1 is reported for the kinds that
    // need both and passed over quietly for the others; in either case its field stays.
    const bool good = needs_both ? check_subdivision(count) : count >= 1;
    if (good) options().subdivisions.*row.count = to_int<int16_t>(count);
  }
}

// --- textures and shadow maps --------------------------------------------------------------------

void override_filter(const FilterMethod &filter) {
  SceneOptions &o = options();
  set_filter(filter, o.filter_override, o.ewa_pyramid, o.ewa_clamp);
}

void set_ewa_filter(Code kernel, float support, const NumberList &parameters) {
  std::vector<float> values = {support};
  const auto given = parameters.values.begin();
  // At most three parameters follow the support, so the filter gets one to four values.
  values.insert(values.end(), given, given + std::min(parameters.count, 3));
  change_ewa_filter(kernel, values);
}

void set_shadow_map_options(Interpreter &script) {
  const ShadowMapChanges &changes = shadow_map_changes(script);
  ShadowMapSettings &map = options().shadowmap;
  // A setting that was not given falls back on the field's own value and so changes nothing.
  const auto store = [](auto &field, const auto &value) { field = value.value_or(field); };
  store(map.ambient_attenuation, changes.ambient_attenuation);
  store(map.bias0, changes.bias0);
  store(map.bias1, changes.bias1);
  store(map.culling_override, changes.culling_override);
  store(map.min_size, changes.min_size);
  store(map.res_factor, changes.res_factor);
  if (changes.resolution) set_option_count(map.resolution, *changes.resolution, "shadowmapsize");
  // A shadow map is never looked up without samples.
  if (changes.samples.value_or(0) > 0) map.samples = *changes.samples;
  if (changes.min_samples.value_or(0) > 0) map.min_samples = *changes.min_samples;
}

// --- normals and tangents ------------------------------------------------------------------------

void begin_normals(Interpreter &script) {
  SceneOptions &o = options();
  // The draft holds references into the options, so what is written through it takes effect at
  // once and needs no storing at the end.
  script.begin<ArrowDraft>(o.show_normals, o.normal_scale, o.normal_colour);
}

void begin_tangents(Interpreter &script) {
  SceneOptions &o = options();
  script.begin<ArrowDraft>(o.show_tangents, o.tangent_scale, o.tangent_colour);
}

}  // namespace qv
