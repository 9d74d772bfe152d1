/*
 * Finds the reader for a file type in a table and guards the reading of its rows. A new reader
 * gets its frame and damage setting first, then its own open() takes the file; the name and
 * description for reports are kept only once that has succeeded. read_image_row() counts rows
 * against the height in info_, so open() must have filled that in.
 */
#include "image/image_reader.h"

#include <algorithm>

#include "core/report.h"

namespace qv {
namespace {

constexpr int kMaxSide = 32767;

struct ReadableFormat {
  Code type;
  const char *name;
  const char *description;  ///< of a row, in reports
  std::unique_ptr<ImageReader> (*make)();
};

constexpr ReadableFormat kFormats[] = {
    {tok::BMP, "BMP", "BMP texture image", make_bmp_reader},
    {tok::DGPRLE, "RLE", "RLE texture image", make_rle_reader},
    {tok::FLIC, "FLIC", "CEL/FLI/FLC texture image", make_flic_reader},
    {tok::GIF, "GIF", "GIF texture image", make_gif_reader},
    {tok::IFFIMG, "IFF", "IFF texture image", make_iff_reader},
    {tok::JPEG, "JPEG", "JPEG texture image", make_jpeg_reader},
    {tok::TARGA, "TARGA", "Targa texture image", make_targa_reader},
    {tok::TIFFIMG, "TIFF", "TIFF texture image", make_tiff_reader},
};

}  // namespace

bool ImageReader::accept_size(int64_t width, int64_t height) {
  // Compared in 64 bits, before the casts to int could cut a huge value down to a plausible one. A
  // refused size leaves info_ as it was.
  if (width < 1 || width > kMaxSide || height < 1 || height > kMaxSide) return false;
  info_.width = static_cast<int>(width);
  info_.height = static_cast<int>(height);
  return true;
}

bool ImageReader::accept_size(const char *caller, int64_t width, int64_t height) {
  if (accept_size(width, height)) return true;
  report(Severity::error, "ERR_IMAGE_SIZE", caller, width, height, kMaxSide);
  return false;
}

std::unique_ptr<ImageReader> ImageReader::read_image_header(Code type, std::string_view name,
                                                            File file, const std::string &path,
                                                            int frame, bool damage_is_fatal) {
  const auto format = std::ranges::find(kFormats, type, &ReadableFormat::type);
  const bool known = format != std::end(kFormats);
  std::unique_ptr<ImageReader> reader = known ? format->make() : nullptr;
  // Set before open(), so that the format can already ask for them while it reads the header.
  if (reader) {
    reader->frame_ = frame;
    reader->damage_is_fatal_ = damage_is_fatal;
  }
  if (!reader || !reader->open(std::move(file), path)) {
    report(Severity::error, "ERR_TXTR_FILE_DECODE", "ReadImageHeader()",
           known ? format->name : "unknown", name);
    return nullptr;
  }
  reader->name_ = name;
  reader->description_ = format->description;
  return reader;
}

bool ImageReader::read_image_row(const PixelRow &row) {
  // The count rises only after a success, so during read_row() it is the index of the current row,
  // from 0. With a height of 2, a third call reports without reaching the format's code.
  if (rows_read_ < info_.height && read_row(row)) {
    ++rows_read_;
    return true;
  }
  report(Severity::error, "ERR_FILE_READ", running_command(), description_, name_);
  return false;
}

}  // namespace qv
