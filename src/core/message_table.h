// The texts of all reports. The build writes the installed message files from the same table.
#pragma once

#include <algorithm>
#include <string_view>

namespace qv {

struct Message {
  std::string_view label;
  std::string_view text;
};

#define MESSAGE_TEXT(label, text) {label, text},
inline constexpr Message kMessages[] = {
#include "core/messages1.def"
#include "core/messages2.def"
};
#undef MESSAGE_TEXT

static_assert(
    std::ranges::is_sorted(kMessages, {}, &Message::label),
    "the labels of messages1.def and messages2.def must ascend, from the one into the other");

/// The table's text of a label, empty when it has none.
constexpr std::string_view find_message(std::string_view label) {
  size_t low = 0, high = std::size(kMessages);
  while (low < high) {
    const size_t middle = (low + high) / 2;
    if (kMessages[middle].label < label) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low < std::size(kMessages) && kMessages[low].label == label ? kMessages[low].text
                                                                     : std::string_view();
}

// Not constexpr: reaching one of them in a constant expression is the compile error we want.
void this_label_has_no_message();
void the_arguments_do_not_fit_the_message();

/// `letters` holds s, d or g for each argument of the report.
consteval void check_message(std::string_view label, const char *letters) {
  const std::string_view text = find_message(label);
  if (text.empty()) this_label_has_no_message();
  for (size_t i = text.find('%'); i != std::string_view::npos; i = text.find('%', i + 2)) {
    if (*letters != text[i + 1]) the_arguments_do_not_fit_the_message();
    ++letters;
  }
}

}  // namespace qv
