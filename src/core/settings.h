// Settings by keyword. The command that sets them and the one that inquires them share one list:
//
//   void chrome_settings(auto &s, auto &chrome) {
//     s.flag(kw_enabled, chrome.enabled);
//     s.unit(kw_reflectcoeff, chrome.reflection);
//   }
//
// SettingParser reads the values into the record, SettingInquiry answers what it holds.
#pragma once

#include <array>
#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "core/args.h"
#include "core/choices.h"
#include "core/colour.h"
#include "core/report.h"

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

/// Reads a keyword of the list and deals with it. False after a report.
template <class Visitor, class List>
bool visit_next_setting(Args &args, List &&list) {
  Visitor all{{args, kw_000_FIRST_KEYWORD}};
  list(all);
  Code word;
  if (!args.parse_code(all.known, word)) return false;
  const Keyword keyword = static_cast<Keyword>(word);
  const QdToken group = args.keyword();
  args.set_keyword(token_of(keyword));
  const bool done = visit_setting<Visitor>(args, keyword, list) == true;
  args.set_keyword(group);
  return done;
}

/// Deals with the keywords up to the end of a group. False after a report.
template <class Visitor, class List>
bool visit_settings(Args &args, List &&list) {
  while (!Args::is_marker(args.peek())) {
    if (!visit_next_setting<Visitor>(args, list)) return false;
  }
  return true;
}

/// The outputs may be optional ones: those count as given when the list has them.
struct SettingParser : SettingVisitor {
  template <class T>
  void read(Keyword entry, auto &value, bool (Args::*parse)(T &)) {
    at(entry, [&] {
      T read;
      if (!(args.*parse)(read)) return false;
      value = read;
      return true;
    });
  }
  void real(Keyword entry, auto &value) { read(entry, value, &Args::parse_float); }
  void unit(Keyword entry, auto &value) { read(entry, value, &Args::parse_norm_float); }
  void nonneg(Keyword entry, auto &value) { read(entry, value, &Args::parse_nonneg_float); }
  void vector(Keyword entry, auto &value) { read(entry, value, &Args::parse_vector); }
  void flag(Keyword entry, auto &value) { read(entry, value, &Args::parse_onoff); }
  /// A flag behind the word `enabled`.
  void enabled(Keyword entry, auto &value) { read(entry, value, &Args::parse_enabled); }
  void number(Keyword entry, auto &value) { read(entry, value, &Args::parse_long); }
  /// From 0 or from 1.
  void count(Keyword entry, auto &value, int low) {
    read(entry, value, low ? &Args::parse_posnz_short : &Args::parse_nonneg_short);
  }
  void oversample(Keyword entry, int16_t &x, int16_t &y) {
    at(entry, [&] { return args.parse_oversample(x, y); });
  }
  void pointer(Keyword entry, void *&value) {
    at(entry, [&] { return args.parse_pointer(value); });
  }
  /// One flag of several that share a number.
  void bit(Keyword entry, int16_t &flags, int bit) {
    at(entry, [&] {
      bool on;
      if (!args.parse_enabled(on)) return false;
      flags = static_cast<int16_t>(on ? flags | bit : flags & ~bit);
      return true;
    });
  }
  /// A scale, of which the reciprocal is kept.
  void scale(Keyword entry, float &reciprocal) {
    at(entry, [&] {
      float value;
      if (!args.parse_float(value)) return false;
      if (!(std::abs(value) >= 1e-6f)) {
        report(Severity::error, "ERR_BAD_ZERO_FLOAT", args.caller(), token_of(entry));
        return false;
      }
      reciprocal = 1 / value;
      return true;
    });
  }
  void triple(Keyword entry, std::array<float, 3> &values) {
    at(entry, [&] {
      QdVector read;
      if (!args.parse_vector(read)) return false;
      values = {read.x, read.y, read.z};
      return true;
    });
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
  void code(Keyword entry, Choices table, auto &value) {
    at(entry, [&] {
      Code read;
      if (!args.parse_code(table, read)) return false;
      value = read;
      return true;
    });
  }
  void colour(Keyword entry, QvRgba &value) {
    at(entry, [&] {
      Code model;
      return args.parse_colour_model(model) && args.parse_color(model, value);
    });
  }
  /// How a map's image is sampled. Without a value the group ends.
  void filter(Keyword entry, Code &value) {
    at(entry, [&] { return Args::is_marker(args.peek()) || args.parse_code(kMapFilters, value); });
  }
  void colour(Keyword entry, QdColor &value) {
    at(entry, [&] {
      Code model;
      QvRgba read;
      if (!args.parse_colour_model(model) || !args.parse_color(model, read)) return false;
      value = rgb(read);
      return true;
    });
  }
  /// A colour that keeps its alpha.
  void tint(Keyword entry, QvRgba &value) {
    QdColor read = rgb(value);
    colour(entry, read);
    value = {read.r, read.g, read.b, value.a};
  }
  template <class List>
  void group(Keyword entry, List list) {
    at(entry, [&] { return visit_settings<SettingParser>(args, list); });
  }
  /// One setting out of a list of its own.
  template <class List>
  void choice(Keyword entry, List list) {
    at(entry, [&] { return visit_next_setting<SettingParser>(args, list); });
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
  void real(Keyword entry, float value) { unit(entry, value); }
  void scale(Keyword entry, float reciprocal) { unit(entry, 1 / reciprocal); }
  void triple(Keyword entry, const std::array<float, 3> &values) {
    at(entry, [&] { return args.answer(QdVector{values[0], values[1], values[2]}); });
  }
  void filter(Keyword entry, Code value) {
    at(entry, [&] {
      return args.answer(value == tok::DISABLED ? qk_ewa : convert_filter_to_token(value));
    });
  }
  void unit(Keyword entry, float value) {
    at(entry, [&] { return args.answer(value); });
  }
  void nonneg(Keyword entry, float value) { unit(entry, value); }
  void number(Keyword entry, QdInt value) {
    at(entry, [&] { return args.answer(value); });
  }
  void count(Keyword entry, int16_t value, int) { number(entry, value); }
  void oversample(Keyword entry, int16_t x, int16_t y) {
    at(entry, [&] { return args.answer(std::array<QdInt, 2>{x, y}); });
  }
  void pointer(Keyword entry, void *value) {
    at(entry, [&] { return args.answer(value); });
  }
  void bit(Keyword entry, int16_t flags, int bit) { enabled(entry, flags & bit); }
  void vector(Keyword entry, const QdVector &value) {
    at(entry, [&] { return args.answer(value); });
  }
  void refraction(Keyword entry, float value) { unit(entry, value); }
  void flag(Keyword entry, bool value) {
    at(entry, [&] { return args.answer(value ? qk_on : qk_off); });
  }
  void enabled(Keyword entry, bool value) {
    at(entry, [&] { return args.inquire_enabled(value); });
  }
  /// Writes nothing for a code that no host can choose.
  void code(Keyword entry, Choices table, Code value) {
    at(entry, [&] {
      QdToken *out = args.next_output_pointer<QdToken>();
      if (!out) return false;
      if (const QdToken word = token_of(table, value)) *out = word;
      return true;
    });
  }
  void colour(Keyword entry, const QvRgba &value) {
    at(entry, [&] { return args.answer(rgb(value)); });
  }
  void colour(Keyword entry, const QdColor &value) {
    at(entry, [&] { return args.answer(value); });
  }
  void tint(Keyword entry, const QvRgba &value) { colour(entry, value); }
  template <class List>
  void group(Keyword entry, List list) {
    at(entry, [&] { return visit_settings<SettingInquiry>(args, list); });
  }
  template <class List>
  void choice(Keyword entry, List list) {
    at(entry, [&] { return visit_next_setting<SettingInquiry>(args, list); });
  }
  void switched_colour(Keyword entry, const QvRgba &colour, bool enabled) {
    group(entry, [&](SettingInquiry &s) {
      s.colour(kw_color, colour);
      s.flag(kw_enabled, enabled);
    });
  }
};

}  // namespace qv
