// The variables of a scene's scripts: numbers with names.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace qv {

class Variables {
 public:
  Variables();  ///< holds PI

  /// The value of a variable; 1 after a report when there is none of that name.
  float lookup_variable(const std::string &name) const;
  void set_variable(const std::string &name, float value);
  void list() const;

 private:
  struct Variable {
    std::string name;
    float value;
  };

  std::vector<Variable> variables_;  ///< in the order of their definition
  std::unordered_map<std::string, size_t> places_;
};

}  // namespace qv
