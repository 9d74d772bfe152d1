#include "core/search_path.h"

#include <algorithm>
#include <cstdlib>

#include "core/environment.h"
#include "core/report.h"
#include "core/text.h"

namespace qv {
namespace {

constexpr int kMaxNesting = 16;
constexpr size_t kMaxExpansion = 65536;
constexpr size_t kMaxName = 50;

bool is_directory_variable(std::string_view name) {
  return name == "QX_HOME" || name == "QX_WORKING_DIR" || name == "QX_LIB_HOME";
}

class MacroExpander {
 public:
  std::string expand(std::string_view entry, int nesting = 0) {
    constexpr char kCaller[] = "QV_Expand_Searchpath_Macros()";
    std::string out;
    // What is read bounds the work as well as the result: macros may come to nothing.
    read_ += entry.size();
    if (nesting > kMaxNesting || read_ > kMaxExpansion) {
      report(Severity::error, "ERR_SP_EXP_LENGTH", kCaller, entry, kMaxExpansion);
      stopped_ = true;
    }
    size_t i = 0;
    while (i < entry.size() && !stopped_) {
      const char c = entry[i++];
      if (c == ')') {
        report(Severity::error, "ERR_SP_EXPECT_CB", kCaller, entry);
      } else if (c != '$') {
        out += c;
      } else if (i == entry.size()) {
        report(Severity::error, "ERR_SP_PRE_TERM", kCaller, entry);
      } else if (entry[i++] != '(') {
        report(Severity::error, "ERR_BAD_SP_MACRO", kCaller, entry);
      } else {
        const size_t end = std::min(entry.find_first_of(");", i), entry.size());
        const std::string_view name = entry.substr(i, end - i);
        i = end;
        if (end == entry.size() || entry[end] == ';') {
          report(Severity::error, "ERR_BAD_MACRO_CB", kCaller, entry);
          continue;
        }
        ++i;
        if (name.empty()) {
          report(Severity::error, "ERR_BAD_MACRO_0_LEN", kCaller, entry);
        } else if (name.size() > kMaxName) {
          report(Severity::error, "ERR_BAD_MACRO_LEN", kCaller, name.substr(0, kMaxName - 1),
                 kMaxName);
        } else if (const auto value = environment_value(name)) {
          // Directories may have any name, such as "scenes (old)".
          const bool plain = is_directory_variable(name) && value->find("$(") == std::string::npos;
          out += plain ? *value : expand(*value, nesting + 1);
        } else {
          report(Severity::error, "ERR_NO_SEARCHPATH_MACRO", kCaller, name, entry);
        }
      }
    }
    return out;
  }

 private:
  size_t read_ = 0;
  bool stopped_ = false;
};

}  // namespace

std::string expand_search_path(std::string_view entry) {
  return MacroExpander().expand(entry);
}

void SearchPath::add(std::string_view list) {
  for (std::string_view entry : split(list, ";,")) {
    if (entry.empty() || entry.find(' ') != std::string_view::npos) continue;
    entries_.push_back({std::string(entry), false});
  }
}

bool SearchPath::add_variable(std::string_view name) {
  const auto value = environment_value(name);
  if (value) add(is_directory_variable(name) ? "$(" + std::string(name) + ")" : *value);
  return value.has_value();
}

void SearchPath::add_process_path(const char *variable) {
  const char *list = std::getenv(variable);
  if (!list) return;
  for (std::string_view entry : split(list, ":")) {
    if (!entry.empty()) entries_.push_back({std::string(entry), true});
  }
}

const SearchPath::Directory *SearchPath::at(size_t index) {
  while (index >= directories_.size() && expanded_ < entries_.size()) {
    const Entry &entry = entries_[expanded_++];
    if (entry.text == ".") {
      directories_.push_back({"", entry.of_programs});
    } else if (entry.of_programs) {
      directories_.push_back({entry.text, true});
    } else {
      const std::string expanded = expand_search_path(entry.text);
      for (std::string_view part : split(expanded, ";")) {
        if (!part.empty()) directories_.push_back({std::string(part), false});
      }
    }
  }
  return index < directories_.size() ? &directories_[index] : nullptr;
}

}  // namespace qv
