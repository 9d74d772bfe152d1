// Makes the postage stamps of image files.
#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "core/report.h"
#include "image/quantizer.h"
#include "materials/image_source.h"
#include "materials/texture_image.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr int kSize = PostageStamp::kSize;
constexpr int kColours = 256;

/// The pixels of a stamp, the bottom row first.
using StampPixels = std::array<std::array<QdColor, kSize>, kSize>;

/// The pixel that a place of the stamp shows.
int source_pixel(int place, int size, int steps_end) {
  // Place times size over kSize, rounded down, which repeats pixels of a small picture and skips
  // some of a large one. If kSize were 64, place 32 would show row 500 of 1000, and column 499
  // with a steps_end of 999.
  return place * (size < kSize ? size : steps_end) / kSize;
}

QdColor pixel_of(const PixelRow &row, int channels, int x) {
  const auto real = [x](const uint8_t *plane) { return static_cast<float>(plane[x]) / 255; };
  // Pictures with fewer than three channels have their grey in the red plane.
  if (channels < 3) return {real(row.red), real(row.red), real(row.red)};
  return {real(row.red), real(row.green), real(row.blue)};
}

bool read_pixels(ImageSource &source, StampPixels &pixels) {
  const ImageInfo &info = source.info();
  // Room for one row in four planes, a byte per pixel in each. The buffer is reused, so it holds
  // the row that was read last.
  std::vector<uint8_t> planes(size_t{4} * info.width);
  uint8_t *const first = planes.data();
  const PixelRow row = {first, first + info.width, first + 2 * info.width, first + 3 * info.width};
  int rows_read = 0;
  for (int k = 0; k < kSize; ++k) {
    // Rows come one after another, so those in between are read and overwritten. When a small
    // picture shows a row twice, nothing is read and the buffer still holds it.
    for (; rows_read <= source_pixel(k, info.height, info.height); ++rows_read) {
      if (!source.read_row(row)) return false;
    }
    // Files that start at the top fill the stamp from its last row down.
    auto &out = pixels[info.bottom_up ? k : kSize - 1 - k];
    for (int i = 0; i < kSize; ++i) {
      out[i] = pixel_of(row, info.channels, source_pixel(i, info.width, info.width - 1));
    }
  }
  return true;
}

bool quantize(const StampPixels &pixels, PostageStamp &stamp) {
  const auto quantizer = make_image_quantizer();
  if (!quantizer) return false;
  quantizer->begin(kSize, kSize);
  for (int y = 0; y < kSize; ++y) quantizer->add_row(y, pixels[y].data(), false);
  // The quantiser would tell of each small picture what it does.
  const bool was_quiet = std::exchange(g_scene->quiet, true);
  const bool has_palette = quantizer->quantize(kColours);
  // Restored before any of the returns below, so a failure can't leave the scene quiet.
  g_scene->quiet = was_quiet;
  if (!has_palette ||
      !PostageStamp::allocate(stamp.palette, stamp.palette_length, PostageStamp::kPaletteBytes) ||
      !PostageStamp::allocate(stamp.indices, stamp.index_length, kSize * kSize)) {
    return false;
  }
  uint8_t *out = stamp.palette;
  for (const QdColor &colour :
       quantizer->palette().first(std::min<size_t>(quantizer->palette().size(), kColours))) {
    // Clamped first, as a value beyond 1 would not fit a byte. Fractions are cut off: 0.5 gives
    // 127.
    for (const float value : {colour.r, colour.g, colour.b}) {
      *out++ = static_cast<uint8_t>(255 * std::clamp(value, 0.0f, 1.0f));
    }
  }
  std::array<uint16_t, kSize> indices;
  for (int y = 0; y < kSize; ++y) {
    quantizer->index_row(y, indices.data());
    // At most 256 colours were asked for, so indices go up to 255 and a byte holds them.
    std::ranges::transform(indices, stamp.indices + y * kSize,
                           [](uint16_t index) { return static_cast<uint8_t>(index); });
  }
  return true;
}

bool make_stamp(const TextureImage &image, PostageStamp &stamp) {
  ImageSource source;
  if (source.open(image.file_name, image.type) != ImageSource::Opened::yes) return false;
  if (!g_scene->quiet) {
    report(Severity::info, "INFO_PSTAMP_MAKE", "Create_PostageStamp_Image()", image.file_name);
  }
  stamp.width = stamp.height = kSize;
  stamp.source_width = static_cast<uint16_t>(source.info().width);
  stamp.source_height = static_cast<uint16_t>(source.info().height);
  StampPixels pixels;
  return read_pixels(source, pixels) && quantize(pixels, stamp);
}

}  // namespace

bool make_postage_stamp(TextureImage &image) {
  PostageStamp stamp;
  const bool made = make_stamp(image, stamp);
  // Drops a half-made stamp. The flags are set afterwards because this would clear them; the image
  // gets its new stamp in either case, and `failed` tells the two apart.
  if (!made) stamp = {};
  stamp.complete = stamp.present = made;
  stamp.failed = !made;
  image.stamp = std::move(stamp);
  return made;
}

}  // namespace qv
