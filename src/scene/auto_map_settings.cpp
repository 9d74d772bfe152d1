/*
 * Reads or answers the antialias run and reads the map resolution for automatic maps. One loop
 * walks the words for parsing and inquiry alike; the lambdas handed to it do the reading or
 * answering.
 */
#include "scene/auto_map_settings.h"

#include "core/report.h"

namespace qv {
namespace {

// Gathers the known words by running the real settings function over throwaway settings, so a
// setting added there counts here too.
bool is_auto_map_word(Args &args, QdToken word) {
  AutoMapParser all{{args, kw_000_FIRST_KEYWORD}};
  AutoMapSettings settings;
  auto_map_settings(all, kw_autocubenvmap, settings, true);
  return word == qk_originoffset || token_of(all.known, keyword_of(word));
}

bool read_antialias(Args &args, bool in_options, auto read_enabled, auto read_oversample) {
  while (!Args::is_marker(args.peek())) {
    const QdToken word = find_token(args.peek());
    if (word == qk_enabled) {
      if (!read_enabled()) return false;
    } else if (word == qk_oversample) {
      args.next();
      if (!read_oversample()) return false;
    } else {
      return true;
    }
  }
  if (!in_options || args.peek() == CMDEND) return true;
  // Steps over the separator to see whether the group goes on; if not, args is told that one stood
  // here.
  args.next();
  if (!is_auto_map_word(args, find_token(args.peek()))) args.imply_separator();
  return true;
}

}  // namespace

void AutoMapParser::antialias(Keyword entry, AutoMapSettings &settings, bool in_options) {
  at(entry, [&] {
    return read_antialias(
        args, in_options, [&] { return args.parse_enabled(settings.antialias); },
        [&] { return args.parse_oversample(settings.oversample_x, settings.oversample_y); });
  });
}

void AutoMapParser::resolution(Keyword entry, int16_t &value) {
  at(entry, [&] {
    int32_t resolution;
    if (!args.parse_posnz_long(resolution)) return false;
    // A number outside the range, such as 1 or 40000, is reported, but parsing goes on with the
    // old value.
    if (resolution >= 2 && resolution <= INT16_MAX) {
      value = static_cast<int16_t>(resolution);
    } else {
      report(Severity::error, "ERR_ENVMAP_REZ", args.caller());
    }
    return true;
  });
}

void AutoMapInquiry::antialias(Keyword entry, const AutoMapSettings &settings, bool in_options) {
  at(entry, [&] {
    return read_antialias(
        args, in_options, [&] { return args.inquire_enabled(settings.antialias); },
        [&] {
          return args.answer(std::array<QdInt, 2>{settings.oversample_x, settings.oversample_y});
        });
  });
}

}  // namespace qv
