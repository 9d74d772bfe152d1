// The built-in output drivers, which write image files.
//
// To add a format: derive a class from FileDriver in a file of its own in formats/, with open(),
// write_row() and close(); define the function that makes one; declare that function below, and
// give the format a row in the table of file_driver.cpp and a set-up command at its end. All the
// rest is done here: registration, modes and options, the file, gamma, the conversion and the order
// of rows, palettes, and the reports.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "core/files.h"
#include "core/memory.h"
#include "core/tokens.h"
#include "image/byte_io.h"
#include "scene/output_driver.h"

namespace qv {

class FileDriver;

struct FileFormat {
  Keyword keyword;
  const char *name;  ///< in reports
  const char *description;
  const char *default_file;
  std::unique_ptr<FileDriver> (*make)();
  bool takes_palettes;  ///< it can write palette images
};

std::unique_ptr<FileDriver> make_bmp_driver();
std::unique_ptr<FileDriver> make_gif_driver();
std::unique_ptr<FileDriver> make_jpeg_driver();
std::unique_ptr<FileDriver> make_rle_driver();
std::unique_ptr<FileDriver> make_targa_driver();
std::unique_ptr<FileDriver> make_tiff_driver();

/// "Image created on 12/31/1999 at 23:59:59 with ", this library's name and the driver's.
std::string creation_note(std::string_view driver);

/// Gives a driver the callbacks and defaults of a file format. False after a report.
bool setup_file_driver(Keyword format, const char *driver_name);

/// Writes a picture to a TIFF file, whatever output drivers the scene has. `row` answers the
/// colours of a row, from 0 at the bottom, which last until the next call. False after a report.
bool write_tiff_picture(const std::string &path, int width, int height,
                        const std::function<const QdColor *(int row)> &row);

/// Writes the images of one output driver, one at a time.
class FileDriver {
 public:
  static std::unique_ptr<FileDriver> create(const FileFormat &format);
  virtual ~FileDriver() = default;

  // What the callbacks do.
  bool set_options(const QvOdOptionList &options);
  bool begin_image(OutputDriver &driver);
  bool take_row(const QvScanlineInfo &line);
  bool take_encoded_row(const QvScanlineInfo &line);
  void set_palette(int count, int first, const QdColor *colours);
  bool end_image();

 protected:
  // --- what a format defines ---------------------------------------------------------------------

  /// The image is about to begin: writes the header. The palette is there, if the image has one.
  virtual bool open() = 0;
  /// One row of `image().row_bytes()` bytes. Row 0 is the first one of the file; rows come in
  /// order.
  virtual bool write_row(int row, const uint8_t *pixels) = 0;
  /// All rows have been written; those that never came as zeros, and then is_complete() is false.
  virtual bool close() { return true; }

  enum class OptionResult { unknown, bad_value, taken };
  /// An option may change until the image begins, and not after.
  virtual OptionResult set_option(std::string_view name, const std::string &value) = 0;

  /// False after a report when the format cannot hold that mode. The base class refuses depths.
  virtual bool check_mode(const char *caller, const QvOutputDriver &record) const;

  // Traits that a format's constructor may change.
  int colormap_length_ = 0;  ///< colours of the fixed palette; 0: full colour
  int origin_mode_ = 0;      ///< 1: row 0 is the bottom row
  bool blue_first_ = false;  ///< pixels are stored blue, green, red
  bool has_alpha_ = true;    ///< the mode `rgba` keeps its alpha

  // --- what a format may use ---------------------------------------------------------------------

  enum class Pixels { index, rgb, rgba, alpha };

  /// Fixed when the image begins.
  struct Image {
    int width = 0, height = 0;
    Pixels pixels = Pixels::rgb;
    float gamma = 1;
    std::string file_name;  ///< as the driver's record has it

    int bytes_per_pixel() const {
      return pixels == Pixels::rgb ? 3 : pixels == Pixels::rgba ? 4 : 1;
    }
    size_t row_bytes() const { return static_cast<size_t>(width) * bytes_per_pixel(); }
  };
  const Image &image() const { return image_; }
  const std::string &image_description() const { return description_; }
  /// False from the moment that the image ends before all of its rows have come.
  bool is_complete() const { return missing_rows_ == 0; }

  struct Palette {
    std::array<std::array<uint8_t, 3>, 256> colours = {};  ///< red, green, blue
    int size = 0;                                          ///< entries that were set
  };
  const Palette &palette() const { return palette_; }

  ByteWriter &out() { return out_; }
  /// For libraries that write to an open file.
  FILE *stream() { return file_.get(); }
  const std::string &path() const { return path_; }
  /// For libraries that open the path themselves.
  void close_file() { file_.reset(); }

  OptionResult set_switch(const std::string &value, bool &option);
  /// 0 to 256; below 2 means full colour.
  OptionResult set_colormap_length(const std::string &value);
  OptionResult set_image_description(const std::string &value);

 private:
  bool check_image(const std::string &caller, const QvOutputDriver &record) const;
  void fix_image(const QvOutputDriver &record);
  bool write_header();
  void convert_colours(const QvScanlineInfo &line);
  bool give_row(int row);
  bool write_next_row(const uint8_t *pixels);
  bool fail_write(const char *callback);
  std::string caller(const char *callback) const;

  const FileFormat *format_ = nullptr;
  Image image_;
  std::string description_;
  Palette palette_;
  std::array<uint8_t, 256> gamma_table_ = {};

  File file_;
  std::string path_;
  ByteWriter out_;

  const QvOutputDriver *record_ = nullptr;
  bool quantised_ = false;
  bool begun_ = false;   ///< the format's open() has succeeded
  bool failed_ = false;  ///< a write has failed, and was reported

  vec<uint8_t> row_;
  std::vector<vec<uint8_t>> waiting_;  ///< rows that came before their turn
  int next_row_ = 0;
  int missing_rows_ = 0;
};

}  // namespace qv
