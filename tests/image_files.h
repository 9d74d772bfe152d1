// What the tests of image files share: pictures, and ways to write them, to read them back and to
// ask other programs.
#pragma once

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <vector>

#include "core/library.h"
#include "core/tokens.h"
#include "image/device.h"
#include "image/image_reader.h"
#include "picture.h"
#include "scene/scene.h"
#include "support.h"

/// A binary PPM file.
inline void write_ppm(const std::string &path, int width, int height, const Bytes &rgb) {
  const std::string header =
      "P6\n" + std::to_string(width) + " " + std::to_string(height) + "\n255\n";
  Bytes bytes(header.begin(), header.end());
  bytes.insert(bytes.end(), rgb.begin(), rgb.end());
  write_file(path, bytes);
}

/// Tests with an output driver "picture" that writes image files.
class ImageFileTest : public LibraryTest {
 protected:
  /// `format` as text: there are no keywords before the library is up.
  explicit ImageFileTest(const char *format) {
    Qv_Output_Driver("picture", qk_file, format, CMDSEP, qk_filename, file().c_str(), CMDEND);
    qv::g_scene->opt.confirm_overwrites = false;
  }
  ~ImageFileTest() override { qv::close_output_device(); }

  std::string file() const { return path("picture"); }
  static void set_options(const char *options) {
    Qv_Output_Driver("picture", qk_optionstring, options, CMDEND);
  }

  static bool open(int width, int height) {
    const qv::SizeRules size(width, height);
    qv::start_render_state(size.decide(), qv::tok::DEBUG, false);
    return qv::open_output_device(qv::g_scene->opt, size);
  }
  /// Puts out a row as it is.
  static void put_out(int row, const QvRgba *line) {
    qv::ImageRow pixels(qv::output_size().width);
    for (int x = 0; x < qv::output_size().width; ++x) pixels.set(x, line[x]);
    qv::output_row(row, pixels);
  }
  static void write(const Picture &picture, bool bottom_first = false) {
    ASSERT_TRUE(open(picture.width, picture.height));
    for (int i = 0; i < picture.height; ++i) {
      const int row = bottom_first ? i : picture.height - 1 - i;  // from the bottom
      put_out(row, &picture.pixels[(picture.height - 1 - row) * picture.width]);
    }
    qv::flush_output_device();
    qv::close_output_device();
  }

  /// All pixels as the library reads them, the top row first, their channels side by side; empty
  /// after a failure.
  static Bytes read_back(qv::Code type, const std::string &path, qv::ImageInfo *info = nullptr,
                         int frame = 1) {
    const auto reader = qv::ImageReader::read_image_header(
        type, path, qv::File(std::fopen(path.c_str(), "rb")), path, frame);
    if (!reader) return {};
    const int width = reader->info().width, channels = reader->info().channels;
    if (info) *info = reader->info();
    std::vector<Bytes> planes(4, Bytes(width));
    std::vector<Bytes> rows(reader->info().height);
    for (Bytes &row : rows) {
      if (!reader->read_image_row(
              {planes[0].data(), planes[1].data(), planes[2].data(), planes[3].data()})) {
        return {};
      }
      for (int x = 0; x < width; ++x) {
        for (int c = 0; c < channels; ++c) row.push_back(planes[c][x]);
      }
    }
    if (reader->info().bottom_up) std::reverse(rows.begin(), rows.end());
    Bytes pixels;
    for (const Bytes &row : rows) pixels.insert(pixels.end(), row.begin(), row.end());
    return pixels;
  }

  /// The last `size` bytes that a command prints: the pixels, when it prints a binary PNM file.
  /// Empty when it fails.
  Bytes output_of(const std::string &command, size_t size) const {
    const std::string out = path("out.pnm");
    if (std::system(("(" + command + ") > " + out + " 2> /dev/null").c_str()) != 0) return {};
    const Bytes bytes = read_file(out);
    return bytes.size() < size ? Bytes()
                               : Bytes(bytes.end() - static_cast<long>(size), bytes.end());
  }
};
