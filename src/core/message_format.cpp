/*
 * Formats message texts from typed arguments, and reads such arguments from a variadic list. Both
 * ways parse with read_directive, so they agree on which directives take an argument. The type of
 * an argument decides how it is printed, and the directive only shapes it, so a mismatch cannot
 * make snprintf read a wrong type.
 */
#include "core/message_format.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace qv {
namespace {

// A 'c' is among the integers because a variadic char arrives as an int.
constexpr std::string_view kIntegers = "diouxXc";
constexpr std::string_view kReals = "eEfFgGaA";

// The '\0' stands for the end of the text in read_directive and must not match, or its loops would
// run on.
bool one_of(std::string_view letters, char c) {
  return c != '\0' && letters.find(c) != std::string_view::npos;
}

struct Directive {
  std::string_view options;  ///< flags, width and precision
  char size = '\0';          ///< the last letter of the argument's size, if it has one
  char conversion = '\0';    ///< zero: not understood
  size_t length = 1;         ///< in the text, with its percent sign
};

/// Reads the directive at the start of the text. "%n" and a '*' are not understood on purpose.
Directive read_directive(std::string_view text) {
  size_t i = 1;
  const auto at = [&] { return i < text.size() ? text[i] : '\0'; };
  const auto skip_number = [&] {  // two digits, which bounds what a text can make of a number
    for (int digits = 0; digits < 2 && at() >= '0' && at() <= '9'; ++digits) ++i;
  };

  Directive directive;
  while (one_of("-+ #0", at())) ++i;
  skip_number();
  if (at() == '.') {
    ++i;
    skip_number();
  }
  // For "%-8.3f" the options are "-8.3" and the length becomes 6. Size letters are left out, as
  // append_number puts in its own.
  directive.options = text.substr(1, i - 1);
  while (one_of("hlLqjzt", at())) directive.size = text[i++];
  if (at() == 's' || at() == '%' || one_of(kIntegers, at()) || one_of(kReals, at())) {
    directive.conversion = at();
    // For a directive that is not understood the length stays 1, so only the percent sign is
    // consumed and the rest follows as plain text.
    directive.length = i + 1;
  }
  return directive;
}

// Prints an integer 3 under "%.1f" as 3.0, and a real 2.5 under "%d" as 2.5 by way of 'g'.
void append_number(std::string &out, const Directive &directive, const ReportArg &argument) {
  const bool is_integer = argument.kind() == ReportArg::Kind::integer;
  std::string format(1, '%');
  format += directive.options;
  // Width and precision have two digits at most. The longest case, a double of 309 digits with
  // sign, point and 99 decimals, takes 410 characters.
  std::array<char, 512> number;
  if (one_of(kReals, directive.conversion) || !is_integer) {
    format += one_of(kReals, directive.conversion) ? directive.conversion : 'g';
    std::snprintf(number.data(), number.size(), format.c_str(),
                  is_integer ? static_cast<double>(argument.integer()) : argument.real());
  } else if (directive.conversion == 'c') {
    // Appended directly, so width and flags have no effect on a character.
    out += static_cast<char>(argument.integer());
    return;
  } else {
    // The value is passed as a long long, whatever size the text named.
    format += "ll";
    format += one_of(kIntegers, directive.conversion) ? directive.conversion : 'd';
    std::snprintf(number.data(), number.size(), format.c_str(),
                  static_cast<long long>(argument.integer()));
  }
  out += number.data();
}

void append_text(std::string &out, const Directive &directive, std::string_view text) {
  int width = 0;
  size_t precision = std::string_view::npos;
  // Starting at the first digit other than 0, or at the point, skips the flags. "-6.3" gives width
  // 6 and precision 3, so "abcdef" becomes "abc" and three blanks. A point without digits means
  // precision 0.
  const size_t digits = directive.options.find_first_of("123456789.");
  if (digits != std::string_view::npos) {
    const std::string options(directive.options.substr(digits));
    width = std::atoi(options.c_str());
    const size_t dot = options.find('.');
    if (dot != std::string::npos) precision = std::atoi(options.c_str() + dot + 1);
  }
  text = text.substr(0, precision);
  // The comparison comes first because the unsigned difference would wrap for a text longer than
  // the width.
  const size_t padding = static_cast<size_t>(width) > text.size() ? width - text.size() : 0;
  const bool left = directive.options.find('-') != std::string_view::npos;
  if (!left) out.append(padding, ' ');
  out += text;
  if (left) out.append(padding, ' ');
}

}  // namespace

std::string format_message(std::string_view text, std::span<const ReportArg> arguments) {
  std::string out;
  size_t next = 0;
  while (!text.empty()) {
    // Without a further percent sign the whole rest is copied, and the loop ends below.
    const size_t percent = std::min(text.find('%'), text.size());
    out += text.substr(0, percent);
    text.remove_prefix(percent);
    if (text.empty()) break;

    const Directive directive = read_directive(text);
    if (directive.conversion == '%' || directive.conversion == '\0') {
      out += '%';
    } else if (next < arguments.size()) {
      // Arguments are used up in order. A directive for which none is left prints nothing, and
      // surplus arguments are ignored.
      const ReportArg &argument = arguments[next++];
      if (argument.kind() == ReportArg::Kind::text) {
        append_text(out, directive, argument.text());
      } else {
        append_number(out, directive, argument);
      }
    }
    text.remove_prefix(directive.length);
  }
  return out;
}

// Each va_arg type must be what the caller passed after promotion, or all later arguments are
// misread. For "%d %n %d" one argument is fetched, and format_message then prints the number and
// "%n" but nothing for the last directive.
std::vector<ReportArg> fetch_arguments(std::string_view text, va_list list) {
  std::vector<ReportArg> arguments;
  for (size_t i = text.find('%'); i != std::string_view::npos; i = text.find('%', i)) {
    const Directive directive = read_directive(text.substr(i));
    // Moves behind the whole directive, so the second sign of "%%" does not start a new one.
    i += directive.length;
    const bool is_wide = one_of("lqjzt", directive.size);
    if (directive.conversion == '%') continue;
    if (directive.conversion == '\0') break;
    if (directive.conversion == 's') {
      if (is_wide) break;  // wide characters
      arguments.emplace_back(va_arg(list, const char *));
    } else if (one_of(kReals, directive.conversion)) {
      // A float arrives as a double, but a long double is passed differently and has to be read as
      // one.
      arguments.emplace_back(directive.size == 'L' ? static_cast<double>(va_arg(list, long double))
                                                   : va_arg(list, double));
    } else if (is_wide) {
      arguments.emplace_back(va_arg(list, int64_t));
    } else if (one_of("ouxX", directive.conversion)) {
      // Read as unsigned, a 32-bit -1 under "%x" stays ffffffff when widened, instead of gaining
      // eight more digits.
      arguments.emplace_back(va_arg(list, unsigned));
    } else {
      arguments.emplace_back(va_arg(list, int));
    }
  }
  return arguments;
}

}  // namespace qv
