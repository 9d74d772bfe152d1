// The file holds a header, then for each level from the top one down a plane for each channel.
#include "materials/mip_file.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <filesystem>
#include <optional>

#include "core/files.h"
#include "core/report.h"
#include "image/byte_io.h"
#include "image/formats/targa.h"
#include "scene/bdf.h"
#include "scene/scene.h"

namespace qv {
namespace {

// A file from a machine of the other byte order shows its magic number with the bytes swapped.
constexpr uint16_t kMagic = 0x7788, kSwappedMagic = 0x8877;
constexpr size_t kMaxName = 79;
/// The levels from this one down are never packed.
constexpr int kPlainLevel = 7;

// The same cut name goes into the header and the file's own name, so a long one still matches when
// read back.
std::string base_name(const TextureImage &image) {
  return split_file_base_name(image.file_name).substr(0, kMaxName);
}

struct Header {
  Code type = 0;
  std::string name;
  int width = 0, height = 0, channels = 0;
  int edge = 0, top_level = 0;
  bool packed = false;
  uint16_t source_mark = 0;  ///< 0 in files of older versions

  bool is_sound() const {
    // top_level must be checked first, as it bounds the shift. The last test demands the smallest
    // power of two that holds the image: 300 x 200 needs edge 512, since 600 > 512, while 256 x
    // 256 with edge 512 is refused.
    return top_level < kMipLevels && edge == 1 << top_level && channels >= 1 && channels <= 4 &&
           width >= 1 && width <= edge && height >= 1 && height <= edge &&
           2 * std::max(width, height) > edge;
  }
};

/// Reads the header that both uses of a file need; nothing after a report when it is no MIP-map
/// file of this image.
std::optional<Header> read_header(ByteReader &file, const TextureImage &image) {
  const char *const caller = running_command();
  const std::string &path = *image.cache_path;
  const uint16_t magic = file.u16();
  if (magic != kMagic && magic != kSwappedMagic) {
    report(Severity::warning, "ERR_MIP_MAGIC", caller, path);
    return {};
  }
  const bool swapped = magic == kSwappedMagic;
  const auto word = [&] { return swapped ? file.u16_be() : file.u16(); };
  file.skip(6);  // versions and byte order

  Header header;
  header.source_mark = word();
  header.type = image_type_from_file_code(word());
  // A name longer than kMaxName is cut to one character more than base_name() can return, so it
  // can't pass as equal.
  header.name.resize(std::min<size_t>(word(), kMaxName + 1));
  for (char &c : header.name) c = static_cast<char>(file.byte());
  // A file that ends early is left to the check below, which reports a read error rather than a
  // foreign image.
  if (file.ok() && (header.type != image.type || header.name != base_name(image))) {
    report(Severity::warning, "ERR_MIP_ORIG", caller, path, image.file_name);
    return {};
  }
  header.width = word();
  header.height = word();
  header.channels = word();
  file.skip(8);  // the extents, which follow from the sizes
  header.edge = word();
  header.top_level = word();
  header.packed = word() != 0;
  if (!file.ok()) {
    report(Severity::error, "ERR_FILE_READ", caller, "MIPmap data", path);
    return {};
  }
  if (!header.is_sound()) {
    report(Severity::warning, "ERR_MIP_REZ", caller, path, image.file_name);
    return {};
  }
  return header;
}

/// Opens the image's file; null when it has none.
std::unique_ptr<ByteReader> open_mip_file(const TextureImage &image) {
  if (!image.cache_path || image.cache_path->empty()) return nullptr;
  File file(std::fopen(image.cache_path->c_str(), "rb"));
  return file ? std::make_unique<ByteReader>(std::move(file)) : nullptr;
}

bool is_newer(const std::string &path, const std::string &than) {
  // False as well for equal times and when either time can't be read, so in doubt read_mip_file()
  // refuses the file.
  std::error_code error;
  const auto time = std::filesystem::last_write_time(path, error);
  if (error) return false;
  const auto other = std::filesystem::last_write_time(than, error);
  return !error && time > other;
}

/// The byte of a texel that a channel of the file is.
int shift_of(int channel, int channels) {
  // The second of two channels is alpha and goes into the top byte, shift 24; otherwise channels 0
  // to 3 get 0, 8, 16 and 24.
  return channels == 2 && channel == 1 ? 24 : 8 * channel;
}

/// Where the runs of packed rows end: they may reach over rows, not over the plain levels.
bool is_packed(const TextureImage &image, int level, bool packed) {
  // With top level 10 the levels 8 to 10 are packed; with top level 5 only level 5 is, since the
  // border is then 4. Reader and writer must both ask here, or the reader would lose its place in
  // the file.
  return packed && level > std::min(image.top_level - 1, kPlainLevel);
}

bool read_levels(ByteReader &file, TextureImage &image, bool packed) {
  // Lives through all rows and levels, because a run may go on into the next row.
  TargaRunReader runs;
  std::vector<uint8_t> row(image.edge());
  for (int k = image.top_level; k >= 0; --k) {
    const size_t edge = size_t{1} << k;
    const bool level_packed = is_packed(image, k, packed);
    const std::span<uint8_t> bytes(row.data(), edge);
    Texel *const texels = image.level(k);
    // Bytes are put in by OR, so texels must start at 0, with full alpha where the file brings
    // none.
    std::fill_n(texels, edge * edge, image.has_alpha() ? 0 : 0xff000000);
    for (int c = 0; c < image.channels; ++c) {
      // A grey byte goes into red, green and blue.
      const uint32_t factor =
          image.is_grey() && c == 0 ? 0x010101 : 1u << shift_of(c, image.channels);
      for (size_t y = 0; y < edge; ++y) {
        const bool ok = level_packed ? runs.read_targa_runs(bytes, 1, file) : file.read(bytes);
        if (!ok) {
          report(Severity::error, "ERR_FILE_READ", running_command(),
                 level_packed ? "MIPmap RLE data" : "MIPmap data", *image.cache_path);
          return false;
        }
        Texel *out = texels + y * edge;
        // The product places the byte: 0x80 * 0x010101 = 0x808080 for grey, otherwise a shift to
        // its channel.
        for (size_t x = 0; x < edge; ++x) out[x] |= bytes[x] * factor;
      }
    }
  }
  return true;
}

void write_header(ByteWriter &file, const TextureImage &image, bool packed) {
  const std::string name = base_name(image);
  const auto real = [&](float x) { file.u32(std::bit_cast<uint32_t>(x)); };
  // The order of the words must match read_header(), which skips the three after the magic number.
  for (const uint16_t word : {kMagic, uint16_t{1}, uint16_t{1}, uint16_t{0}, image.source_mark}) {
    file.u16(word);
  }
  file.u16(image_type_to_file_code(image.type));
  file.u16(static_cast<uint16_t>(name.size()));
  file.text(name, name.size());
  file.u16(static_cast<uint16_t>(image.width));
  file.u16(static_cast<uint16_t>(image.height));
  file.u16(static_cast<uint16_t>(image.channels));
  real(image.u_extent());
  real(image.v_extent());
  file.u16(static_cast<uint16_t>(image.edge()));
  file.u16(static_cast<uint16_t>(image.top_level));
  file.u16(packed);
}

void write_levels(ByteWriter &file, const TextureImage &image, bool packed) {
  // Twice the row leaves room even if each texel came with a count byte of its own.
  std::vector<uint8_t> row(image.edge()), runs(2 * row.size());
  for (int k = image.top_level; k >= 0 && file.ok(); --k) {
    const size_t edge = size_t{1} << k;
    const bool level_packed = is_packed(image, k, packed);
    for (int c = 0; c < image.channels; ++c) {
      const int shift = shift_of(c, image.channels);
      for (size_t y = 0; y < edge; ++y) {
        const Texel *texels = image.level(k) + y * edge;
        for (size_t x = 0; x < edge; ++x) row[x] = static_cast<uint8_t>(texels[x] >> shift);
        if (level_packed) {
          const size_t size = write_targa_runs(row.data(), runs.data(), static_cast<int>(edge), 1);
          file.write({runs.data(), size});
        } else {
          file.write({row.data(), edge});
        }
      }
    }
  }
}

}  // namespace

uint16_t source_mark(const std::string &path) {
  std::error_code error;
  const std::filesystem::path file = std::filesystem::weakly_canonical(path, error);
  // The calls put failures into error instead of throwing, and what they return then is hashed
  // too, so a missing file also gets a mark.
  const std::string facts =
      file.string() + '\n' + std::to_string(std::filesystem::file_size(path, error)) + '\n' +
      std::to_string(std::filesystem::last_write_time(path, error).time_since_epoch().count());
  uint32_t hash = 2166136261;  // FNV-1a
  for (const char c : facts) hash = (hash ^ static_cast<uint8_t>(c)) * 16777619;
  // Folds both halves of the hash into 16 bits. 0 is kept for headers without a mark, so it
  // becomes 1.
  const auto mark = static_cast<uint16_t>(hash >> 16 ^ hash);
  return mark ? mark : 1;
}

std::string find_mip_file(const TextureImage &image) {
  std::string path;
  // Opened only to learn the path; the file closes again on return.
  const File file = open_file(base_name(image) + ".mip", "rb", false, "QX_SEARCHPATH_MAPS", &path);
  return file ? path : std::string();
}

bool adopt_mip_header(TextureImage &image) {
  const auto file = open_mip_file(image);
  const std::optional<Header> header = file ? read_header(*file, image) : std::nullopt;
  if (!header) return false;
  image.width = header->width;
  image.height = header->height;
  image.file_channels = header->channels;
  // With the header's own mark taken over, the comparison in read_mip_file() holds though there is
  // no image file to compute it from.
  image.source_mark = header->source_mark;
  return true;
}

bool read_mip_file(TextureImage &image, const std::string &image_path) {
  const auto file = open_mip_file(image);
  // Without an image file there is no date to compare, and the MIP-map file is taken at any age.
  if (!file || (!image_path.empty() && !is_newer(*image.cache_path, image_path))) return false;
  const std::optional<Header> header = read_header(*file, image);
  if (!header) return false;
  // A header without a mark passes, and then only name, type, date and sizes speak for the file.
  if (header->source_mark != 0 && header->source_mark != image.source_mark) {
    report(Severity::warning, "ERR_MIP_ORIG", running_command(), *image.cache_path,
           image.file_name);
    return false;
  }
  // read_levels() goes by the sizes of the image, not of the header, so they must agree before it
  // reads.
  if (header->width != image.width || header->height != image.height ||
      header->channels != image.channels) {
    report(Severity::warning, "ERR_MIP_REZ", running_command(), *image.cache_path, image.file_name);
    return false;
  }
  if (!allocate_lower_levels(image)) return false;
  if (!g_scene->quiet) {
    report(Severity::info, "INFO_TXTR_LOAD_MIPMAP", running_command(),
           image.channels * texels_down_from(image.top_level), image.channels, *image.cache_path);
  }
  if (!read_levels(*file, image, header->packed)) return false;
  // Set only after the last level, so a failed read doesn't mark the pyramid as complete.
  image.lowest_level = 0;
  return true;
}

void write_mip_file(const TextureImage &image) {
  const char *const caller = running_command();
  const SceneOptions &options = g_scene->opt;
  const std::string name = base_name(image) + ".mip";
  std::string path;
  File file = open_file(name, "wb", options.confirm_overwrites, "QX_SEARCHPATH_MAPS", &path);
  if (!file) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", caller, "MIPmap pyramid", name);
    return;
  }
  if (!g_scene->quiet) report(Severity::info, "INFO_TXTR_MIP_SAVE", caller, path);
  ByteWriter writer(file.get());
  write_header(writer, image, options.compress_mipmaps);
  write_levels(writer, image, options.compress_mipmaps);
  const bool closed = close_written_file(std::move(file));
  // Buffered bytes may fail to reach the disk as late as the close, so both results count.
  if (writer.ok() && closed) return;
  // A partial file left behind would be newer than the image and be tried in the next run.
  remove_partial_file(path);
  report(Severity::error, "OUTERR_FILE_WRITE", caller, "MIPmap data", path);
}

}  // namespace qv
