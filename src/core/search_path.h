// Search paths: lists of directories with macros, as the library environment holds them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qv {

/// The directories of some search paths in order. An entry is expanded, and what is wrong with it
/// reported, only when a search gets that far.
class SearchPath {
 public:
  struct Directory {
    std::string path;  ///< empty: the current one
    bool of_programs;  ///< from the process's PATH
  };

  /// Adds a list with the separators ';' and ','. Entries with a blank are not searched.
  void add(std::string_view list);
  /// Adds the value of an environment variable that names a search path or a directory; false when
  /// it has none.
  bool add_variable(std::string_view name);
  /// Adds a list of the process, as it is.
  void add_process_path(const char *variable);

  /// The directory with that index, null behind the last one.
  const Directory *at(size_t index);

 private:
  struct Entry {
    std::string text;
    bool of_programs;
  };
  std::vector<Entry> entries_;
  std::vector<Directory> directories_;
  size_t expanded_ = 0;
};

/// An entry with the variables in place of their macros. Their values may hold macros again.
std::string expand_search_path(std::string_view entry);

}  // namespace qv
