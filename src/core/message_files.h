// The message files, which hold the text of every report: "LABEL text", one a line.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qv {

struct MessageText {
  std::string text;
  std::vector<std::string> problems;  ///< what the host should hear about the files themselves
};

/// Looks the label up in the files that QX_ERRMSG_FILENAMES names. They are read again when one of
/// them or the library environment has changed.
MessageText look_up_message(std::string_view label);

}  // namespace qv
