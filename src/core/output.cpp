/*
 * Formats a text of whatever length and offers it to the script hook, writing it to standard
 * output if the hook does not take it.
 */
#include "core/output.h"

#include <cstdarg>
#include <cstdio>
#include <string>

#include "core/script_hooks.h"

namespace qv {

void print_text(const char *format, ...) {
  std::string text(256, '\0');
  for (;;) {
    va_list list;
    va_start(list, format);
    // A length of 300 does not fit at first, so the text grows to 300 and the second round, with
    // the arguments started afresh, succeeds.
    const int length = std::vsnprintf(text.data(), text.size() + 1, format, list);
    va_end(list);
    if (length < 0) return;
    const bool fits = static_cast<size_t>(length) <= text.size();
    text.resize(length);
    if (fits) break;
  }
  if (!script_hooks.send_text(text.c_str())) std::fwrite(text.data(), 1, text.size(), stdout);
}

}  // namespace qv
