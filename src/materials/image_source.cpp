/*
 * Opens a texture image and hands out its rows, either through an image reader or, for raw files,
 * byte by byte. open() must succeed first: it finds the file and sets reader_ or raw_, and
 * read_row() goes by which one is set. A raw file has no header, so measure_raw() works out its
 * size and channels from the number of bytes.
 */
#include "materials/image_source.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "core/report.h"

namespace qv {

ImageSource::Opened ImageSource::open(const std::string &name, Code type) {
  File file = open_file(name, "rb", false, "QX_SEARCHPATH_TEXTURES", &path_);
  if (!file) return Opened::not_found;
  if (type == tok::RASTER) {
    raw_ = std::make_unique<ByteReader>(std::move(file));
    return measure_raw() ? Opened::yes : Opened::refused;
  }
  reader_ = ImageReader::read_image_header(type, name, std::move(file), path_);
  return reader_ ? Opened::yes : Opened::refused;
}

bool ImageSource::measure_raw() {
  const auto side_of = [](uint64_t texels) {
    const auto side = static_cast<uint64_t>(std::sqrt(static_cast<double>(texels)));
    return side * side == texels ? side : 0;
  };
  const uint64_t size = raw_->size();
  // Three bytes a texel are tried first: 196608 bytes are 3 * 256 * 256, so coloured with side
  // 256, while 65536 can't be divided by 3 and are grey with the same side.
  const bool coloured = size % 3 == 0 && side_of(size / 3) > 0;
  const uint64_t side = side_of(coloured ? size / 3 : size);
  if (side == 0) {
    report(Severity::error, "ERR_TXTR_SQ_POW2", running_command(), path_);
    return false;
  }
  if (!std::has_single_bit(side)) {
    report(Severity::error, "ERR_TXTR_POW2", running_command(), path_);
    return false;
  }
  raw_info_.width = raw_info_.height = static_cast<int>(std::min<uint64_t>(side, INT32_MAX));
  raw_info_.channels = coloured ? 3 : 1;
  raw_info_.bottom_up = true;
  return true;
}

bool ImageSource::read_row(const PixelRow &row) {
  if (reader_) return reader_->read_image_row(row);
  for (int x = 0; x < raw_info_.width; ++x) {
    row.red[x] = raw_->byte();
    if (raw_info_.channels < 3) continue;
    row.green[x] = raw_->byte();
    row.blue[x] = raw_->byte();
  }
  if (!raw_->ok()) report(Severity::error, "ERR_TXTR_RAST_RD", running_command(), path_);
  return raw_->ok();
}

}  // namespace qv
