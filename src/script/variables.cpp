/*
 * Keeps named numbers in a vector in the order of their definition, with a hash map from each name
 * to its index there, so lookups need no search through the list. Entries are never removed, which
 * keeps the indices valid.
 */
#include "script/variables.h"

#include <numbers>

#include "core/output.h"
#include "core/report.h"

namespace qv {
namespace {

constexpr size_t kMaxVariables = 200;
constexpr size_t kMaxName = 20;

bool check_name(const char *caller, const std::string &name) {
  if (name.size() <= kMaxName) return true;
  report(Severity::error, "ERR_VARNAME_LEN", caller, kMaxName);
  return false;
}

}  // namespace

Variables::Variables() {
  set_variable("PI", std::numbers::pi_v<float>);
}

float Variables::lookup_variable(const std::string &name) const {
  if (check_name("search_for_variable()", name)) {
    const auto found = places_.find(name);
    if (found != places_.end()) return variables_[found->second].value;
  }
  // A name that is too long gets here as well, so it causes two reports before 1 is returned.
  report(Severity::error, "ERR_VAR_NOTINTABLE", "lookup_variable()", name);
  return 1;
}

void Variables::set_variable(const std::string &name, float value) {
  constexpr char kCaller[] = "set_variable()";
  if (!check_name(kCaller, name)) return;
  const auto found = places_.find(name);
  if (found != places_.end()) {
    variables_[found->second].value = value;
    return;
  }
  if (variables_.size() == kMaxVariables) {
    report(Severity::fatal, "FATAL_VAR_TABLEFULL", kCaller, kMaxVariables);
    return;
  }
  // The index is taken before the push, so it is the place the new entry gets.
  places_[name] = variables_.size();
  variables_.push_back({name, value});
}

void Variables::list() const {
  print_text("Currently defined variables:\n\n");
  for (const auto &[name, value] : variables_) print_text("\t%-16s = %g\n", name.c_str(), value);
}

}  // namespace qv
