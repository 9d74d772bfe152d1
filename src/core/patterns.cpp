/*
 * Matches texts against wildcard patterns with '*', '?', classes in brackets and backslash
 * escapes. check_syntax has to accept a pattern before matches sees it, because matches_part reads
 * behind escapes and brackets without testing for the end. Both go through read_class, so they
 * agree on where a class ends.
 */
#include <algorithm>

#include "core/library.h"
#include "core/report.h"
#include "core/text.h"

namespace qv {
namespace {

enum class Syntax {
  good,
  ends_with_escape,
  open_range,
  open_class,
  empty_class,
  empty_inverted_class,  ///< "[!]" passes as a pattern, but nothing can be compared with it
};

/// Reads a class from behind its '[' to behind its ']' and hands over each of its members as a
/// range.
template <class Member>
Syntax read_class(std::string_view pattern, size_t &p, bool &inverted, Member member) {
  const auto at = [&](char c) { return p < pattern.size() && pattern[p] == c; };

  // A ']' right at the start closes the class, so as a member it needs an escape.
  if (at(']')) return Syntax::empty_class;
  inverted = at('!') || at('^');
  if (inverted) ++p;
  if (inverted && at(']')) return Syntax::empty_inverted_class;

  while (!at(']')) {
    if (p == pattern.size()) return Syntax::open_class;
    // An escaped character is taken as it is, which lets ']' and '-' be members.
    if (at('\\') && ++p == pattern.size()) return Syntax::ends_with_escape;
    // Unsigned, so that bytes above 127 sort behind ASCII in a range.
    const unsigned char first = pattern[p++];
    unsigned char last = first;
    if (at('-')) {
      // "[a-]" is an open range, while a '-' at the start of a class is an ordinary member.
      if (++p == pattern.size() || at(']')) return Syntax::open_range;
      if (at('\\') && ++p == pattern.size()) return Syntax::ends_with_escape;
      last = pattern[p++];
    }
    // A reversed range such as "z-a" means the same as "a-z".
    member(std::min(first, last), std::max(first, last));
  }
  ++p;
  return Syntax::good;
}

Syntax check_syntax(std::string_view pattern) {
  for (size_t p = 0; p < pattern.size();) {
    const char c = pattern[p++];
    // The increment also skips the escaped character, so the '[' of "\[" does not open a class.
    if (c == '\\' && p++ == pattern.size()) return Syntax::ends_with_escape;
    if (c == '[') {
      bool inverted = false;
      const Syntax syntax = read_class(pattern, p, inverted, [](unsigned char, unsigned char) {});
      if (syntax != Syntax::good) return syntax;
    }
  }
  return Syntax::good;
}

void report_syntax(const char *caller, Syntax syntax) {
  switch (syntax) {
    case Syntax::ends_with_escape:
      return report(Severity::error, "ERR_PATTERN_ESC", caller);
    case Syntax::open_range:
      return report(Severity::error, "ERR_PATTERN_RANGE", caller);
    case Syntax::open_class:
      return report(Severity::error, "ERR_PATTERN_CLOSE", caller);
    case Syntax::empty_class:
      return report(Severity::error, "ERR_PATTERN_EMPTY", caller);
    case Syntax::good:
    // No report here, as this syntax is valid for Qv_Verify_Search_Pattern; pattern_match reports
    // it with a label of its own.
    case Syntax::empty_inverted_class:
      return;
  }
}

/// Compares a character with the part of the pattern at p, which is no star, and moves p behind it.
bool matches_part(std::string_view pattern, size_t &p, char c) {
  switch (pattern[p++]) {
    case '?':
      return true;
    case '\\':
      return pattern[p++] == c;
    case '[': {
      const unsigned char byte = c;
      bool inverted = false, found = false;
      // The class is read to its end even after a hit, since p must come to stand behind the ']'.
      read_class(pattern, p, inverted, [&](unsigned char first, unsigned char last) {
        found |= first <= byte && byte <= last;
      });
      return found != inverted;
    }
    default:
      return pattern[p - 1] == c;
  }
}

/// Only the last star can need another length: what lies before it has matched already.
bool matches(std::string_view pattern, std::string_view text) {
  constexpr size_t kNone = std::string_view::npos;
  size_t p = 0, t = 0;
  size_t behind_star = kNone, star_end = 0;
  while (t < text.size()) {
    if (p < pattern.size() && pattern[p] == '*') {
      // The star first covers nothing, and star_end marks where the text behind it begins.
      behind_star = ++p;
      star_end = t;
    } else if (p < pattern.size() && matches_part(pattern, p, text[t])) {
      ++t;
    } else if (behind_star != kNone) {
      // Gives the star one more character and retries what follows it. With "a*bc" and "abbc", 'c'
      // fails on the second 'b'; the star then covers the first 'b', and "bc" matches the rest.
      p = behind_star;
      t = ++star_end;
    } else {
      return false;
    }
  }
  // The text is used up, so what remains of the pattern may only be stars.
  return pattern.find_first_not_of('*', p) == kNone;
}

}  // namespace

bool text_has_wildcards(std::string_view text) {
  // The backslash counts too, because a text with an escape does not stand for itself literally.
  return text.find_first_of("*?[\\") != std::string_view::npos;
}

// A missing or empty text is an error and no match, even for "*", but it does not make the pattern
// bad.
Match pattern_match(const char *pattern, const char *text, bool ignore_case) {
  const char *caller = "Qv_Pattern_Match()";
  if (!pattern || !*pattern) {
    report(Severity::error, "ERR_PATTERN_BAD", caller);
    return Match::bad_pattern;
  }
  if (!text || !*text) {
    report(Severity::error, "ERR_PATTERN_BADTXT", caller);
    return Match::no;
  }
  const Syntax syntax = check_syntax(pattern);
  if (syntax == Syntax::empty_inverted_class) {
    report(Severity::error, "ERR_PATTERN_VALID", caller, pattern, text);
    return Match::bad_pattern;
  }
  if (syntax != Syntax::good) {
    report_syntax(caller, syntax);
    return Match::bad_pattern;
  }
  // Lowering the pattern as well turns "[A-Z]" into "[a-z]", so classes ignore case too.
  const bool match = ignore_case ? matches(string_to_lower(pattern), string_to_lower(text))
                                 : matches(pattern, text);
  return match ? Match::yes : Match::no;
}

}  // namespace qv

using namespace qv;

void Qv_Text_Has_Wildcards(const char *text, QdInt *result) {
  api_entry_check("Qv_Text_Has_Wildcards()");
  *result = text && text_has_wildcards(text);
}

void Qv_Pattern_Match(const char *pattern, const char *text, QdShort ignore_case, QdInt *match,
                      QdInt *pattern_ok) {
  api_entry_check("Qv_Pattern_Match()");
  // Two outputs are needed to tell a bad pattern from a plain mismatch, as *match is 0 in both
  // cases.
  const Match result = pattern_match(pattern, text, ignore_case != 0);
  *match = result == Match::yes;
  *pattern_ok = result != Match::bad_pattern;
}

void Qv_Verify_Search_Pattern(const char *pattern, QdInt *valid) {
  const char *caller = "Qv_Verify_Search_Pattern()";
  api_entry_check(caller);
  *valid = 0;
  // Only null is refused here. An empty pattern passes the syntax check and is valid, though
  // pattern_match rejects it.
  if (!pattern) return report(Severity::error, "ERR_PATTERN_BAD", caller);
  const Syntax syntax = check_syntax(pattern);
  report_syntax(caller, syntax);
  *valid = syntax == Syntax::good || syntax == Syntax::empty_inverted_class;
}
