// Reading image files, row by row.
//
// To add a format: derive a class from ImageReader in a file of its own in formats/, with open()
// and read_row(); define the function that makes one; declare that function below, and give the
// format a row in the table of image_reader.cpp. A reader keeps all its state in itself, so that
// any number of images can be open. It reports what is wrong with a file and answers false.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "core/files.h"
#include "core/vocabulary.h"

namespace qv {

struct ImageInfo {
  int width = 0, height = 0;
  int channels = 0;        ///< 1: grey, 3: red, green and blue, 4: with alpha
  bool bottom_up = false;  ///< the first row read is the bottom row
};

/// One row as bytes, a plane for each channel. Grey goes to red; planes of channels that the image
/// does not have stay as they are.
struct PixelRow {
  uint8_t *red, *green, *blue, *alpha;
};

class ImageReader {
 public:
  /// Opens an image of a file type (tok::TARGA, TIFFIMG ...) from an open file, which it takes
  /// over. `name` is the image's name in reports. Null after a report. The image closes with the
  /// reader. `frame` counts from 1 and chooses a picture of an animation (tok::FLIC). Only where
  /// `damage_is_fatal` is a JPEG file that can't be decoded a fatal report.
  static std::unique_ptr<ImageReader> read_image_header(Code type, std::string_view name, File file,
                                                        const std::string &path, int frame = 1,
                                                        bool damage_is_fatal = false);
  virtual ~ImageReader() = default;

  const ImageInfo &info() const { return info_; }

  /// Reads the next row; false after a report, also behind the last row.
  bool read_image_row(const PixelRow &row);

 protected:
  /// Reads the header and fills `info_`. `path` is for libraries that open files themselves.
  virtual bool open(File file, const std::string &path) = 0;
  /// Reads the next row of the file.
  virtual bool read_row(const PixelRow &row) = 0;

  /// Keeps the sizes that the header states. False for an empty image, or one that is larger than
  /// any part of the library takes.
  bool accept_size(int64_t width, int64_t height);
  /// The same, with a report.
  bool accept_size(const char *caller, int64_t width, int64_t height);
  int rows_read() const { return rows_read_; }
  int frame() const { return frame_; }
  bool damage_is_fatal() const { return damage_is_fatal_; }

  ImageInfo info_;

 private:
  std::string name_;
  const char *description_ = nullptr;
  int rows_read_ = 0;
  int frame_ = 1;
  bool damage_is_fatal_ = false;
};

std::unique_ptr<ImageReader> make_bmp_reader();
std::unique_ptr<ImageReader> make_flic_reader();
std::unique_ptr<ImageReader> make_gif_reader();
std::unique_ptr<ImageReader> make_iff_reader();
std::unique_ptr<ImageReader> make_jpeg_reader();
std::unique_ptr<ImageReader> make_rle_reader();
std::unique_ptr<ImageReader> make_targa_reader();
std::unique_ptr<ImageReader> make_tiff_reader();

}  // namespace qv
