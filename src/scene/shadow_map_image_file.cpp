// Shadow map files: the images of one map, tile by tile.
#include "core/files.h"
#include "core/report.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {
namespace {

using Image = ShadowMapImage;

constexpr char kSearchPath[] = "QX_SEARCHPATH_MAPS";
constexpr int kMagic = 0x55AA;
constexpr int kFaces = 6;

// --- writing -------------------------------------------------------------------------------------

std::span<const std::byte> bytes_of(const float *values, size_t count) {
  return std::as_bytes(std::span(values, count));
}

// Writes the number of tiles present, a byte for each column that is 1 where the tile is absent,
// the farthest depth of each present tile, then their pixels. With tiles in columns 1 and 3 of 4,
// that is 2, the bytes 1 0 1 0, two floats and 2 * 512 floats. A row without tiles is just the
// count 0.
void write_tile_row(BdfWriter &file, const Image &image, int row) {
  std::vector<std::byte> is_absent(image.tiles_across);
  int count = 0;
  for (int x = 0; x < image.tiles_across; ++x) {
    is_absent[x] = std::byte{!image.has_tile(x, row)};
    count += image.has_tile(x, row);
  }
  file.put_short(static_cast<int16_t>(count));
  if (count == 0) return;
  file.put_bytes(is_absent);
  for (int x = 0; x < image.tiles_across; ++x) {
    if (!image.has_tile(x, row)) continue;
    const float farthest = image.farthest(x, row);
    file.put_bytes(bytes_of(&farthest, 1));
  }
  for (int x = 0; x < image.tiles_across; ++x) {
    if (image.has_tile(x, row)) file.put_bytes(bytes_of(image.tile(x, row), Image::kTilePixels));
  }
}

void write_image(BdfWriter &file, const Image &image) {
  const auto shorts = [&](auto... values) { (file.put_short(static_cast<int16_t>(values)), ...); };
  shorts(image.tiles_across, image.tiles_down, image.width, image.height);
  file.matrix(0, image.light_to_pixels);
  file.matrix(0, image.world_to_light);
  shorts(!image.perspective);
  // The top row goes first, and read_image relies on that order. A failed write ends the loop
  // early.
  for (int row = image.tiles_down - 1; row >= 0 && file.ok(); --row) {
    write_tile_row(file, image, row);
  }
  shorts(image.min_x, image.max_x, image.min_y, image.max_y);
  const float depths[] = {image.max_depth, image.min_depth};
  file.put_bytes(bytes_of(depths, 2));
}

// --- reading -------------------------------------------------------------------------------------

/// Takes images out of a file. Its functions answer false or null for what is none.
class ImageReader {
 public:
  ImageReader(std::span<const unsigned char> bytes, const std::string &path)
      : bytes_(bytes), file_(bytes, path) {}

  // Must run before anything else is read, since it sets the byte order for the rest. A file from
  // a machine of the other order shows 0xAA55 instead of 0x55AA. The cast to unsigned matters: as
  // a negative short, 0xAA55 would never equal `kSwapped`.
  bool read_magic() {
    const auto magic = static_cast<uint16_t>(file_.read_short());
    constexpr int kSwapped = kMagic >> 8 | (kMagic & 0xff) << 8;
    file_.set_swapped(magic == kSwapped);
    return magic == kMagic || magic == kSwapped;
  }

  // Expects a map without images, because a face that is already filled counts as a repeated one
  // and fails.
  bool read_images(ShadowMap &map) {
    file_.skip_bytes(8);  // the version, the byte order that the magic has told, a reserved word
    const int count = file_.read_short();
    if (count < 0 || count > kFaces) return false;
    for (int i = 0; i < count; ++i) {
      const int face = file_.read_short();
      if (face < 0 || face >= kFaces || map.faces[face]) return false;
      map.faces[face] = read_image();
      if (!map.faces[face]) return false;
    }
    return !file_.overrun();
  }

 private:
  std::unique_ptr<Image> read_image() {
    const int across = file_.read_short(), down = file_.read_short();
    const int width = file_.read_short(), height = file_.read_short();
    if (file_.overrun() || width < 1 || height < 1) return nullptr;
    auto image = std::make_unique<Image>(width, height);
    // The stored tile counts must agree with those derived from the size: 100 by 100 pixels need 7
    // tiles across and 4 down. The loops below rely on it to stay inside the image.
    if (image->tiles_across != across || image->tiles_down != down) return nullptr;
    image->light_to_pixels = read_matrix();
    image->world_to_light = read_matrix();
    // The file holds the opposite flag: 0 means perspective.
    image->perspective = file_.read_short() == 0;
    for (int row = down - 1; row >= 0; --row) {
      if (!read_tile_row(*image, row)) return nullptr;
    }
    // Bounds and depths: the tiles have told them already.
    file_.skip_bytes(4 * sizeof(int16_t) + 2 * sizeof(float));
    return file_.overrun() ? nullptr : std::move(image);
  }

  QdMatrix read_matrix() {
    file_.skip_bytes(6);  // the header of a packet
    return file_.read_matrix();
  }

  bool read_tile_row(Image &image, int row) {
    // A negative count turns into a huge one here and fails the comparison with the columns found.
    const auto count = static_cast<size_t>(file_.read_short());
    if (count == 0) return !file_.overrun();
    // Looks ahead at the unread bytes without moving the reader; the skip below then passes the
    // flags and the farthest depths together. set_tile works those depths out again from the
    // pixels.
    const auto flags = bytes_.last(file_.remaining());
    const auto across = static_cast<size_t>(image.tiles_across);
    if (flags.size() < across) return false;
    std::vector<int> columns;
    for (size_t x = 0; x < across; ++x) {
      if (!flags[x]) columns.push_back(static_cast<int>(x));
    }
    if (count != columns.size()) return false;
    file_.skip_bytes(across + count * sizeof(float));  // with the farthest depths
    for (const int x : columns) {
      const std::vector<float> pixels = file_.read_array<float>(Image::kTilePixels);
      // set_tile reads a full tile through a bare pointer, so a shorter array must not reach it.
      if (pixels.size() != Image::kTilePixels) return false;
      image.set_tile(x, row, pixels.data(), Image::kTileWidth);
    }
    return true;
  }

  // Only a view: the buffer belongs to read_shadow_images and must outlive the reader.
  const std::span<const unsigned char> bytes_;
  BdfReader file_;
};

}  // namespace

void write_shadow_images(const ShadowMap &map) {
  constexpr char kCaller[] = "Write_Shadowmap_Images()";
  std::string path;
  File stream = open_file(map.file_name, "wb", false, kSearchPath, &path);
  if (!stream) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", kCaller, "shadow map", map.file_name);
    return;
  }
  BdfWriter file(stream.get());
  const auto is_present = [](const auto &face) { return face != nullptr; };
  const auto count = std::ranges::count_if(map.faces, is_present);
  // The four words between the magic and the count are the 8 bytes that read_images skips.
  for (const auto word : {kMagic, 1, 0, 0, 0, static_cast<int>(count)}) {
    file.put_short(static_cast<int16_t>(word));
  }
  for (int face = 0; face < kFaces; ++face) {
    if (!map.faces[face]) continue;
    file.put_short(static_cast<int16_t>(face));
    write_image(file, *map.faces[face]);
  }
  // Asked before the stream closes, while the writer can still use it. Closing comes first in the
  // condition, so it happens even after a failed write, and the partial file is removed only once
  // it is closed.
  const bool written = file.ok();
  if (close_written_file(std::move(stream)) && written) return;
  remove_partial_file(path);
  report(Severity::error, "OUTERR_FILE_WRITE", kCaller, "shadow map data", path);
}

bool read_shadow_images(ShadowMap &map) {
  constexpr char kCaller[] = "Read_Shadowmap_Images()";
  std::string path;
  const File stream = open_file(map.file_name, "rb", false, kSearchPath, &path);
  if (!stream) {
    report(Severity::error, "ERR_FILE_OPEN_READ", kCaller, "shadowmap", map.file_name);
    return false;
  }
  std::vector<unsigned char> bytes;
  bool good = read_whole_file(stream.get(), bytes);
  ImageReader file(bytes, path);
  // A wrong magic returns before the map is touched, so its old images survive. Later failures,
  // and a file that could not be read as a whole, leave the map without images and with
  // `generated` false.
  if (good && !file.read_magic()) {
    report(Severity::error, "ERR_SM_MAGIC_NUM", kCaller, path);
    return false;
  }
  free_shadow_images(map);
  good = good && file.read_images(map);
  if (!good) {
    free_shadow_images(map);
    report(Severity::error, "ERR_FILE_READ", kCaller, "shadowmap data", path);
  }
  return map.generated = good;
}

}  // namespace qv
