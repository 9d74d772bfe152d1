// Message texts with printf-like directives, whose arguments carry their types.
#pragma once

#include <array>
#include <cstdarg>
#include <string>
#include <string_view>
#include <vector>

#include "core/report.h"

namespace qv {

/// Reads from a variadic list what the directives of the text ask for. It stops at the first
/// directive that is not understood, as nothing is known of the arguments behind it.
std::vector<ReportArg> fetch_arguments(std::string_view text, va_list list);

template <class... Args>
std::string format_text(std::string_view text, const Args &...args) {
  const std::array<ReportArg, sizeof...(Args)> arguments = {ReportArg(args)...};
  return format_message(text, arguments);
}

}  // namespace qv
