// Output drivers: where finished pictures go.
#pragma once

#include <string>
#include <vector>

#include "quivex/image.h"
#include "scene/node.h"

namespace qv {

/// The scene's entry of a driver. Callbacks see its `record`, whose texts and arrays live here.
struct OutputDriver : Comm_Type {
  explicit OutputDriver(std::string name);
  ~OutputDriver();

  void set_description(std::string text);
  void set_filename(std::string text);
  /// Adds or replaces an option of the record's list.
  void set_option(std::string name, std::string value);

  QvOutputDriver record;

 private:
  std::string description_, filename_;
  std::vector<std::string> option_names_, option_values_;
  std::vector<const char *> option_name_pointers_, option_value_pointers_;
};

}  // namespace qv
