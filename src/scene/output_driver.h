// Output drivers: where finished pictures go.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "quivex/image.h"
#include "scene/node.h"

namespace qv {

class FileDriver;
struct FileFormat;

/// The scene's entry of a driver. Callbacks see its `record`, whose texts and arrays live here.
struct OutputDriver : Entity {
  explicit OutputDriver(std::string name);
  ~OutputDriver();

  static OutputDriver &of(const QvOutputDriver &record) {
    return *static_cast<OutputDriver *>(record.node);
  }

  static QvOutputDriver init_output_driver_defaults();
  /// Back to the defaults, with no callbacks, options or file name.
  void reset();
  void set_description(std::string_view text);
  void set_filename(std::string_view text);
  void set_palette(std::span<const QdColor> colours);
  /// Merges "name=value, name=value"; a name without a value removes its option.
  void update_options(std::string_view text);

  QvOutputDriver record;
  bool quantised = false;  ///< the image under way reaches it as palette indices, at its end
  const FileFormat *file_format = nullptr;   ///< of the built-in drivers
  std::unique_ptr<FileDriver> file_driver;   ///< theirs while they write an image
  std::vector<QvDitherTable> dither_tables;  ///< what record.colormap points to

 private:
  void update_option_record();

  std::string description_, filename_;
  std::vector<std::string> option_names_, option_values_;
  std::vector<const char *> option_name_pointers_, option_value_pointers_;
  std::vector<QdColor> palette_;
};

}  // namespace qv
