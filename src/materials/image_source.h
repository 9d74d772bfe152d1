// Reading the files of texture images, which may also be raw ones.
#pragma once

#include <memory>
#include <string>

#include "image/byte_io.h"
#include "image/image_reader.h"

namespace qv {

class ImageSource {
 public:
  enum class Opened { yes, not_found, refused };

  /// Looks for a file along the search path of textures. Why one is refused has been reported.
  Opened open(const std::string &name, Code type);

  bool is_open() const { return reader_ || raw_; }
  const std::string &path() const { return path_; }
  const ImageInfo &info() const { return reader_ ? reader_->info() : raw_info_; }
  /// False after a report.
  bool read_row(const PixelRow &row);

 private:
  bool measure_raw();

  std::string path_;
  std::unique_ptr<ImageReader> reader_;
  std::unique_ptr<ByteReader> raw_;  ///< nothing but the bytes of a square picture
  ImageInfo raw_info_;
};

}  // namespace qv
