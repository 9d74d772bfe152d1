// Qv_Background and Qv_Inquire_Background.
#include "core/library.h"
#include "core/settings.h"
#include "quivex/render.h"
#include "render/background_scheme.h"
#include "scene/scene.h"

namespace qv {
namespace {

using Background = SceneOptions::Background;

// Shared by Qv_Background and Qv_Inquire_Background: `s` is a SettingParser in one and a
// SettingInquiry in the other, so both know the same keywords. The four numbered colours run from
// top to bottom, with the two sides of the horizon in the middle.
void gradient_settings(auto &s, auto &background) {
  s.tint(kw_color1, background.top);
  s.tint(kw_color2, background.top_horizon);
  s.tint(kw_color3, background.bottom_horizon);
  s.tint(kw_color4, background.bottom);
  s.enabled(kw_horiztop, background.top_horizon_enabled);
  s.enabled(kw_horizbot, background.bottom_horizon_enabled);
  s.unit(kw_horizpos, background.horizon);
}

// Color1 and color2 are also keywords of the gradient but name other fields there. The scheme or
// group word read before decides which of the two lists gets them.
void pattern_settings(auto &s, auto &background) {
  s.tint(kw_color1, background.pattern_colour1);
  s.tint(kw_color2, background.pattern_colour2);
  s.nonneg(kw_xrepeat, background.x_repeat);
  s.nonneg(kw_yrepeat, background.y_repeat);
}

// --- setting -------------------------------------------------------------------------------------

bool set_colour_map(Args &args) {
  const char *file;
  if (!args.expect_token(qk_filename) || !args.parse_filename(false, file)) return false;
  // A map that can't be had makes the scheme COLOUR instead, and the answer is still true, so the
  // command goes on with its next group.
  update_background_type(tok::COLOURMAP, file);
  return true;
}

bool set_surface(Args &args) {
  const char *name;
  if (!args.parse_handle_name(name)) return false;
  // An unknown name is reported there and leaves the background as it was. The answer is true all
  // the same, so the groups behind it are still read.
  update_background_type(tok::SURFACE, name);
  return true;
}

bool set_gradient(Args &args, Background &background) {
  // The list works on the scene's own fields, but the scheme changes only after the whole list was
  // read. A list that fails leaves the old scheme showing.
  const auto list = [&](SettingParser &s) { gradient_settings(s, background); };
  if (!visit_settings<SettingParser>(args, list)) return false;
  update_background_type(tok::GRADIENT);
  return true;
}

bool set_pattern(Args &args, Background &background) {
  const auto list = [&](SettingParser &s) {
    for (const TokenCode &type : kBackgroundPatterns) {
      // A pattern's type is a bare word without a value: the handler reads no argument, stores the
      // code and answers true.
      s.at(type.keyword, [&] {
        background.pattern = type.code;
        return true;
      });
    }
    pattern_settings(s, background);
  };
  if (!visit_settings<SettingParser>(args, list)) return false;
  update_background_type(tok::PATTERN);
  return true;
}

/// The lists of `gradient` and `pattern` end with a separator of their own, behind which another
/// scheme may follow.
bool set_schemes(Args &args, Background &background) {
  // One group may name several schemes. Each one makes itself the background's, so the last one
  // shows, while the colours and pattern settings given on the way stay stored for later.
  while (!Args::is_marker(args.peek())) {
    Code scheme;
    args.set_keyword(qk_colorscheme);
    if (!args.parse_code(kBackgroundSchemes, scheme)) return false;
    args.set_keyword(token_of(kBackgroundSchemes, scheme));
    bool ok;
    switch (scheme) {
      case tok::COLOUR: {
        // The word may stand without a value. The group then ends here, before
        // update_background_type, so colour and scheme both stay.
        if (Args::is_marker(args.peek())) return true;
        const auto list = [&](auto &s) { s.tint(kw_color, background.colour); };
        // The result is an optional: comparing it with true makes an unmatched keyword a failure
        // too, just like a value that can't be read.
        ok = visit_setting<SettingParser>(args, kw_color, list) == true;
        if (ok) update_background_type(scheme);
        break;
      }
      case tok::COLOURMAP:
        ok = set_colour_map(args);
        break;
      case tok::SURFACE:
        ok = set_surface(args);
        break;
      default:
        // Whatever is not GRADIENT is read as a pattern here, so a scheme added to
        // kBackgroundSchemes needs a case of its own above.
        ok = scheme == tok::GRADIENT ? set_gradient(args, background)
                                     : set_pattern(args, background);
        // Taken here so that the loop's next look meets what follows the list and not its
        // separator. A list without one is accepted as well.
        if (ok && args.peek() == CMDSEP) args.next();
    }
    if (!ok) return false;
  }
  return true;
}

// An empty answer says that the word is no group of this command, false that its arguments
// couldn't be read. The changes go straight into the scene.
std::optional<bool> set_background(Keyword group, Args &args, Background &background) {
  if (group == kw_enabled) return args.parse_onoff(background.colouring);
  if (group == kw_colorscheme) return set_schemes(args, background);
  return std::nullopt;
}

// --- inquiring -----------------------------------------------------------------------------------

bool answer_name(Args &args, const auto &entity) {
  // Serves both the colour map and the surface. When the background holds none, the answer is a
  // null name.
  return args.answer(entity ? entity->name.c_str() : nullptr);
}

// Each group answers what is stored, whether or not its scheme is the one that shows: the plain
// colour can be asked for while a gradient is active. The background is const here, so the shared
// lists can only read it.
std::optional<bool> inquire_background(Keyword group, Args &args, const Background &background) {
  switch (group) {
    case kw_enabled:
      return args.answer(background.colouring ? qk_on : qk_off);
    case kw_colorscheme:
      return args.answer(token_of(kBackgroundSchemes, background.scheme));
    case kw_color:
      return args.answer(rgb(background.colour));
    case kw_colormap:
      // The file name word must come first, as it does in set_colour_map.
      return args.expect_token(qk_filename) && answer_name(args, background.colour_map);
    case kw_gradient:
      return visit_settings<SettingInquiry>(args,
                                            [&](auto &s) { gradient_settings(s, background); });
    case kw_pattern:
      // The type is always answered first, without a keyword of its own; the settings that are
      // named follow. The order matters, as each answer belongs to the next argument of the
      // caller.
      return args.answer(token_of(kBackgroundPatterns, background.pattern)) &&
             visit_settings<SettingInquiry>(args,
                                            [&](auto &s) { pattern_settings(s, background); });
    case kw_surfacelink:
      return answer_name(args, background.surface);
    default:
      return std::nullopt;
  }
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Background(QdToken group, ...) {
  COMMAND_ARGS(args, "Qv_Background()", group);
  // The first keyword is a named parameter and not among the variable arguments. Putting it in
  // front lets for_each_group read it like the others.
  args.prepend(group);
  api_entry_check(args.caller());
  for_each_group(args, [&](Keyword keyword) {
    return set_background(keyword, args, g_scene->opt.background);
  });
}

void Qv_Inquire_Background(QdToken group, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Background()", group);
  args.prepend(group);
  api_entry_check(args.caller());
  for_each_group(args, [&](Keyword keyword) {
    return inquire_background(keyword, args, g_scene->opt.background);
  });
}
