// Reports to the host: every failure, warning and message of the library goes through report().
//
//   report(Severity::error, "ERR_FIND_OBJ", running_command(), name);
//
// The text of a label comes from the message files; its arguments carry their types, so that an
// edited text can never misread them. Where QUIVEX_CHECK_MESSAGES is defined, a report whose label
// has no text in the table, or whose arguments do not fit the text, does not compile.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "core/work.h"
#include "quivex/core.h"
#ifdef QUIVEX_CHECK_MESSAGES
#include "core/message_table.h"
#endif

namespace qv {

enum class Severity : int32_t { info = 1, debug = 2, warning = 3, error = 4, fatal = 5 };

template <class T>
concept WholeNumber = std::integral<T> || std::is_enum_v<T>;

/// One argument of a report.
class ReportArg {
 public:
  enum class Kind : char { text = 's', integer = 'd', real = 'g' };

  ReportArg(const char *text) : kind_(Kind::text), text_(text ? text : "(none)") {}
  ReportArg(std::string_view text) : kind_(Kind::text), text_(text) {}
  ReportArg(const std::string &text) : kind_(Kind::text), text_(text) {}
  ReportArg(WholeNumber auto value) : kind_(Kind::integer), integer_(static_cast<int64_t>(value)) {}
  ReportArg(std::floating_point auto value) : kind_(Kind::real), real_(value) {}

  Kind kind() const { return kind_; }
  std::string_view text() const { return text_; }
  int64_t integer() const { return integer_; }
  double real() const { return real_; }

  template <class T>
  static consteval char letter() {
    if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) return 'd';
    if constexpr (std::is_floating_point_v<T>) return 'g';
    return 's';
  }

 private:
  Kind kind_;
  std::string_view text_;
  union {
    int64_t integer_ = 0;
    double real_;
  };
};

/// A report's label, checked against the message table for these argument types.
template <class... Args>
class ReportLabel {
 public:
  consteval ReportLabel(const char *label) : text_(label) {
#ifdef QUIVEX_CHECK_MESSAGES
    constexpr std::array<char, sizeof...(Args) + 1> letters = {
        ReportArg::letter<std::remove_cvref_t<Args>>()..., '\0'};
    check_message(label, letters.data());
#endif
  }
  const char *text() const {
    return text_;
  }

 private:
  const char *text_;
};

/// Reports at run time. `label` must outlive the report; the host's handler receives it as it is.
void report_arguments(Severity severity, const char *label, std::span<const ReportArg> arguments);

template <class... Args>
void report(Severity severity, std::type_identity_t<ReportLabel<Args...>> label,
            const Args &...args) {
  const std::array<ReportArg, sizeof...(Args)> arguments = {ReportArg(args)...};
  report_arguments(severity, label.text(), arguments);
}

/// Hands a finished text to the host's error handler, past the message files and the last error.
void call_error_handler(Severity severity, const char *label, const char *message);

/// A printf-like text with its arguments. An argument of another kind than its directive asks for
/// is printed as what it is, never misread; a directive without an argument prints nothing.
std::string format_message(std::string_view text, std::span<const ReportArg> arguments);

/// Makes Qv_Print_Err_Handler the host's handler.
void reset_error_handler();

/// A code that a switch does not know: an internal error, fatal.
void report_unknown_code(const char *caller);

void clear_last_error();

}  // namespace qv
