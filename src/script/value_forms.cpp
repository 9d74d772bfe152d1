/*
 * Checks and converts what the command rules have parsed before it is stored. Numbers go through
 * one range test, replace_unless(), while names must satisfy check_handle_name(). The Interpreter
 * holds a single number list and a single matrix, so the functions that build them return pointers
 * whose contents change with the next one. A Name only points at its text, so an altered name is
 * handed to the scanner's keep() first. The setters at the end clamp counts to 16 bits and leave a
 * setting alone when its value is refused.
 */
#include "script/value_forms.h"

#include <algorithm>
#include <cmath>

#include "core/args.h"
#include "core/colour.h"
#include "core/colour_names.h"
#include "core/report.h"
#include "scene/exceptions.h"
#include "scene/scene.h"
#include "script/maths.h"

namespace qv {
namespace {

/// Older scripts meet entities whose names were cut to this length.
constexpr size_t kLongestCutHandle = 29;

bool is_entity(std::string_view name) {
  const Scene &scene = *g_scene;
  return scene.objects.find(name) || scene.instances.find(name) || scene.groups.find(name) ||
         scene.surfaces.find(name) || scene.textures.find(name) || scene.cameras.find(name) ||
         scene.lights.find(name) || scene.output_drivers.find(name);
}

// The clamp comes before the cast, which would otherwise keep just the low 16 bits: 70000 gives
// 32767 here instead of 4464.
int16_t to_short(int32_t value) {
  return static_cast<int16_t>(std::clamp(value, -32768, 32767));
}

/// The number, or its replacement after a warning.
float replace_unless(bool good, ReportLabel<char[sizeof kScriptParser]> label, float number,
                     float replacement) {
  if (good) return number;
  report(Severity::warning, label, kScriptParser);
  return replacement;
}

}  // namespace

// A NaN fails the comparison as well and ends as 0. The fraction is dropped without a warning, so
// 2.9 gives 2.
int32_t check_count(float number) {
  return to_int<int32_t>(replace_unless(number >= 0, "YACC_INT", number, 0));
}

float check_nonnegative(float number) {
  return replace_unless(number >= 0, "YACC_FLOAT_POS", number, 1);
}

// The replacement is 1 on both sides, not the nearer end: -0.1 and 1.2 both give 1.
float check_unit(float number) {
  return replace_unless(number >= 0 && number <= 1, "YACC_FLOAT_NORM", number, 1);
}

float check_colour_term(float number) {
  return replace_unless(number >= 0, "YACC_COLR_POS", number, 1);
}

float power(float base, float exponent) {
  return static_cast<float>(std::pow(static_cast<double>(base), static_cast<double>(exponent)));
}

float call_function(Code function, float argument) {
  return static_cast<float>(evaluate_function(function, argument));
}

Name cut(Interpreter &script, Name text, size_t length) {
  return text.text->size() <= length ? text : script.scanner().keep(text.text->substr(0, length));
}

// The cut form is tried only after the full name is found nowhere, and it replaces the name only
// if an entity bears it.
Name check_handle(Interpreter &script, Name name) {
  if (name.text->size() > kLongestCutHandle && !is_entity(*name.text)) {
    const Name shorter = cut(script, name, kLongestCutHandle);
    if (is_entity(*shorter.text)) name = shorter;
  }
  return check_new_handle(name);
}

Name check_new_handle(Name name) {
  constexpr char kCaller[] = "yacc_copy_verify_handle_name()";
  if (!check_handle_name(kCaller, name.c_str())) {
    report(Severity::fatal, "YACC_BAD_HANDLENAME", kCaller, *name.text);
  }
  return name;
}

Name check_file_name(Interpreter &script, Name name) {
  constexpr char kCaller[] = "yacc_copy_verify_filename()";
  // The first character alone is exchanged, so ~tmp becomes \tmp. This precedes the check, which
  // therefore sees the new name, as does the warning.
  if (name.text->starts_with('~')) {
    name = script.scanner().keep('\\' + name.text->substr(1));
    report(Severity::warning, "YACC_MSDOS_TILDA", kCaller, *name.text);
  }
  if (!check_handle_name(kCaller, name.c_str(), true)) {
    report(Severity::fatal, "YACC_BAD_FN", kCaller, *name.text);
  }
  return name;
}

const NumberList *start_numbers(Interpreter &script, float number) {
  // Replaces the whole list, so entries left from a longer one go back to 0.
  script.numbers = {1, {number}};
  return &script.numbers;
}

const NumberList *clear_numbers(Interpreter &script) {
  script.numbers = {};
  return &script.numbers;
}

const NumberList *add_number(Interpreter &script, float number) {
  NumberList &list = script.numbers;
  // The tenth number still fits; the eleventh is refused and leaves the list as it was.
  if (list.count == static_cast<int>(list.values.size())) {
    script.syntax_error("a list takes at most 10 numbers");
    return nullptr;
  }
  list.values[list.count++] = number;
  return &list;
}

const QdMatrix *make_matrix(Interpreter &script, const QdVector &x, const QdVector &y,
                            const QdVector &z, const QdVector &origin) {
  // The axes fill the first three rows and the origin the fourth, so a row vector (a, b, c, 1)
  // becomes a*x + b*y + c*z + origin.
  script.matrix = {{{x.x, x.y, x.z, 0},
                    {y.x, y.y, y.z, 0},
                    {z.x, z.y, z.z, 0},
                    {origin.x, origin.y, origin.z, 1}}};
  return &script.matrix;
}

QvRgba named_colour(Name name) {
  return lookup_colour(name);
}

QvRgba model_colour(Code model, const QvRgba &terms) {
  // Alpha takes no part in the conversion and is carried over.
  const QdColor colour = convert_colour(model, rgb(terms));
  return {colour.r, colour.g, colour.b, terms.a};
}

void set_automap(Interpreter &script, Code setting, int32_t value) {
  AutoMapSettings &map = *script.automap;
  switch (setting) {
    case tok::FRAMECOUNT:
      if (value >= 1) {
        map.frame_count = to_short(value);
      } else {
        report(Severity::error, "ERR_BAD_POSNZ_LONG", kScriptParser, "framecount");
      }
      break;
    case tok::IMAGERESOLUTION:
      if (value >= 2) {
        map.image_resolution = to_short(value);
      } else {
        report(Severity::error, "ERR_ENVMAP_REZ", kScriptParser);
      }
      break;
    case tok::ANTIALIASOVERRIDE:
      map.antialias_override = value != 0;
      break;
    case tok::ANTIALIAS:
      map.antialias = value != 0;
      break;
    case tok::CULLINGOVERRIDE:
      map.culling_override = static_cast<Code>(value);
      break;
    case tok::SHADOWSOVERRIDE:
      map.shadows_override = value != 0;
      break;
    case tok::SHADOWS:
      map.shadows = value != 0;
      break;
    case tok::TEXTUREOVERRIDE:
      map.texture_override = value != 0;
      break;
    case tok::TEXTURE:
      map.texture = value != 0;
      break;
    default:
      report_unknown_code(running_command());
  }
}

void set_oversample(int16_t &x, int16_t &y, int32_t new_x, int32_t new_y) {
  // Both are checked before either is stored, so 4 and 0 change nothing.
  if (new_x < 1 || new_y < 1) {
    report(Severity::error, "YACC_AA_NZ", kScriptParser);
    return;
  }
  x = to_short(new_x);
  y = to_short(new_y);
}

void set_filter(const FilterMethod &filter, Code &method, bool &pyramid, int16_t &clamp) {
  method = filter.method;
  // 0 is a given value and turns the pyramid off; only kNotGiven keeps the old setting.
  if (filter.pyramid != kNotGiven) pyramid = filter.pyramid != 0;
  if (filter.clamp != kNotGiven) clamp = to_short(filter.clamp);
}

}  // namespace qv
