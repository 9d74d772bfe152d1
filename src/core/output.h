// Text output of listings and messages: to standard output, or to the host's script callback.
#pragma once

namespace qv {

__attribute__((format(printf, 1, 2))) void print_text(const char *format, ...);

inline const char *on_off(bool flag) {
  return flag ? "on" : "off";
}

}  // namespace qv
