// Names for formats that are stricter than a scene: unique in a file, or made of letters and
// digits.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace qv {

/// Hands every name out once. Later requests get it with a number behind it: "box", "box #2" ...
class UniqueNames {
 public:
  struct Rules {
    std::string_view before_number = " #";
    bool ignore_case = false;  ///< for formats to which "Box" and "box" are the same
    bool (*is_reserved)(std::string_view name) = nullptr;  ///< for names never handed out
  };
  UniqueNames() : UniqueNames(Rules{}) {}
  explicit UniqueNames(const Rules &rules);

  std::string issue(std::string_view name);

 private:
  /// What tells two names apart.
  std::string key(const std::string &name) const;

  const std::string before_number_;
  const bool ignore_case_;
  bool (*const is_reserved_)(std::string_view name);
  std::unordered_map<std::string, int> last_number_;
  std::unordered_set<std::string> issued_;
};

/// The name with everything but ASCII letters and digits as "_".
std::string legal_name(std::string_view name);
/// The same for languages whose names must not begin with a digit.
std::string identifier(std::string_view name);

/// One legal name for each name of the scene: "a.b" and "a_b" stay two.
class LegalNames {
 public:
  explicit LegalNames(bool ignore_case = false)
      : issued_({.before_number = "_", .ignore_case = ignore_case}) {}

  const std::string &of(std::string_view name);

 private:
  std::unordered_map<std::string, std::string> legal_;
  UniqueNames issued_;
};

}  // namespace qv
