// The library environment: named values that tell where files are looked for.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace qv {

/// The library's value, else the process environment's, else none.
std::optional<std::string> environment_value(std::string_view name);
void set_environment(std::string_view name, std::string_view value);

void set_default_environment();
void set_home_and_working_dir(const char *home, const char *working_dir);
void free_environment_list();
void print_environment();

/// Grows with every change, so that what was read through a search path can be kept until then.
unsigned environment_generation();

}  // namespace qv
