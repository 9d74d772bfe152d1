/*
 * Makes names unique, legal, or both. UniqueNames counts requests per name and tries numbers until
 * one is free; LegalNames puts legal_name() in front of it and remembers the result, so that a
 * name gets the same answer each time.
 */
#include "export/names.h"

#include <algorithm>

#include "core/text.h"

namespace qv {
namespace {

bool is_digit(char c) {
  return c >= '0' && c <= '9';
}
bool is_letter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

}  // namespace

UniqueNames::UniqueNames(const Rules &rules)
    : before_number_(rules.before_number),
      ignore_case_(rules.ignore_case),
      is_reserved_(rules.is_reserved) {}

std::string UniqueNames::key(const std::string &name) const {
  return ignore_case_ ? string_to_lower(name) : name;
}

std::string UniqueNames::issue(std::string_view name) {
  std::string candidate(name);
  int &number = last_number_[key(candidate)];
  const bool is_free = !is_reserved_ || !is_reserved_(name);
  // A reserved name fails here and starts at number 2.
  if (++number == 1 && is_free && issued_.insert(key(candidate)).second) return candidate;
  number = std::max(number, 2);
  for (;; ++number) {
    candidate = std::string(name) + before_number_ + std::to_string(number);
    // A numbered name may have been issued as a name of its own: after "box #2" and "box", a
    // second "box" becomes "box #3".
    if (issued_.insert(key(candidate)).second) return candidate;
  }
}

std::string legal_name(std::string_view name) {
  std::string legal(name);
  std::ranges::replace_if(
      legal, [](char c) { return !is_digit(c) && !is_letter(c); }, '_');
  // Works byte by byte, so a letter of two bytes in UTF-8 becomes two underscores.
  return legal;
}

std::string identifier(std::string_view name) {
  std::string legal = legal_name(name);
  // "3d" becomes "_3d", and an empty name "_".
  if (legal.empty() || is_digit(legal[0])) legal.insert(0, 1, '_');
  return legal;
}

const std::string &LegalNames::of(std::string_view name) {
  const auto [place, is_new] = legal_.try_emplace(std::string(name));
  if (is_new) place->second = issued_.issue(legal_name(name));
  return place->second;
}

}  // namespace qv
