#include "core/text.h"

#include <algorithm>

namespace qv {
namespace {

// Not std::tolower: the host's locale must not matter.
char to_lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}
char to_upper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - ('a' - 'A')) : c;
}

}  // namespace

std::string string_to_lower(std::string_view text) {
  std::string out(text);
  std::ranges::transform(out, out.begin(), to_lower);
  return out;
}

std::string string_to_upper(std::string_view text) {
  std::string out(text);
  std::ranges::transform(out, out.begin(), to_upper);
  return out;
}

int string_compare_nocase(std::string_view a, std::string_view b) {
  for (size_t i = 0; i < a.size() || i < b.size(); ++i) {
    const int byte_a = i < a.size() ? static_cast<unsigned char>(to_lower(a[i])) : 0;
    const int byte_b = i < b.size() ? static_cast<unsigned char>(to_lower(b[i])) : 0;
    if (byte_a != byte_b) return byte_a - byte_b;
  }
  return 0;
}

std::string_view string_trim_blanks(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t");
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(" \t") - first + 1);
}

std::vector<std::string_view> split(std::string_view text, std::string_view separators) {
  std::vector<std::string_view> parts;
  size_t start = 0;
  for (;;) {
    const size_t end = text.find_first_of(separators, start);
    parts.push_back(text.substr(start, end - start));
    if (end == std::string_view::npos) return parts;
    start = end + 1;
  }
}

}  // namespace qv
