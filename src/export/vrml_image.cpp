// Images inside of VRML files.
#include "core/report.h"
#include "export/vrml.h"
#include "image/image_reader.h"

namespace qv {
namespace {

constexpr char kCaller[] = "QV_VRML_Embed_Image_File()";
/// Larger images stay files of their own: as text, each pixel takes up to eleven bytes.
constexpr int64_t kMostPixels = int64_t{1} << 26;

// Tries the name along the search path first, then a relative name in the folder of the exported
// file: "out/world.wrl" gives "out/". Without a slash, find_last_of() returns npos, which plus 1
// is 0, so the folder is empty. An error is reported only when both attempts fail.
File open_image(const std::string &name, const std::string &exported_path, std::string &path) {
  constexpr char kTexturePath[] = "QX_SEARCHPATH_TEXTURES";
  File file = open_file(name, "rb", false, kTexturePath, &path);
  if (!file && !is_absolute_pathname(name)) {
    const std::string folder = exported_path.substr(0, exported_path.find_last_of('/') + 1);
    file = open_file(folder + name, "rb", false, kTexturePath, &path);
  }
  if (!file) report(Severity::error, "ERR_FILE_OPEN_READ", kCaller, "texture image", name);
  return file;
}

/// Reads all rows in the order of the file. A file that ends early is black from there on, if that
/// is its upper part and there is a lower one.
bool read_rows(ImageReader &reader, VrmlImage &image) {
  const size_t width = image.width, channels = image.channels;
  vec<uint8_t> planes[4];
  // The row has four pointers whatever the number of channels, so four planes exist even for a
  // grey image.
  for (vec<uint8_t> &plane : planes) plane.resize(width);
  const PixelRow row = {planes[0].data(), planes[1].data(), planes[2].data(), planes[3].data()};
  for (int y = 0; y < image.height; ++y) {
    if (!reader.read_image_row(row)) {
      if (!reader.info().bottom_up || y == 0) return false;
      break;
    }
    // Turns separate planes into pixels, as in r g b r g b.
    for (size_t x = 0; x < width; ++x) {
      for (size_t c = 0; c < channels; ++c) image.pixels.push_back(planes[c][x]);
    }
  }
  // Fills rows that were not read with zeros, so the size always matches width, height and
  // channels.
  image.pixels.resize(width * image.height * channels);
  return true;
}

// Swaps rows from both ends towards the middle: of five rows, 0 with 4 and 1 with 3, while row 2
// stays.
void turn_upside_down(VrmlImage &image) {
  const size_t row = size_t{1} * image.width * image.channels;
  const auto rows = image.pixels.begin();
  for (size_t low = 0, high = image.height - 1; low < high; ++low, --high) {
    std::swap_ranges(rows + low * row, rows + (low + 1) * row, rows + high * row);
  }
}

}  // namespace

// On nullopt, write_image() names the image file instead of embedding it.
std::optional<VrmlImage> read_vrml_image(const std::string &name,
                                         const std::string &exported_path) {
  Code type = 0;
  if (!determine_file_type(name, type)) return std::nullopt;
  std::string path;
  File file = open_image(name, exported_path, path);
  if (!file) return std::nullopt;
  const auto reader = ImageReader::read_image_header(type, name, std::move(file), path);
  if (!reader) return std::nullopt;
  const ImageInfo &info = reader->info();
  // Checked before any pixel is read, and in 64 bits so that the product can't overflow an int. An
  // image of 8192 by 8192 just fits.
  if (int64_t{info.width} * info.height > kMostPixels) return std::nullopt;
  report(Severity::info, "INFO_EXPORT_VRML_EMBED", kCaller, path);
  VrmlImage image = {info.width, info.height, info.channels, {}};
  if (!read_rows(*reader, image)) return std::nullopt;
  // VRML wants the bottom row first.
  if (!info.bottom_up) turn_upside_down(image);
  return image;
}

void write_vrml_pixels(ExportFile &file, const VrmlImage &image) {
  constexpr size_t kLongestLine = 80;
  constexpr char kDigits[] = "0123456789abcdef";
  const uint8_t *channel = image.pixels.data();
  std::string line;
  for (int y = 0; y < image.height; ++y) {
    for (int x = 0; x < image.width; ++x) {
      // Holds the longest pixel: "0x", eight digits for four channels and a space, 11 characters.
      char pixel[12] = {'0', 'x'};
      size_t length = 2;
      bool is_zero = true;
      for (int c = 0; c < image.channels; ++c, ++channel) {
        pixel[length++] = kDigits[*channel >> 4];
        pixel[length++] = kDigits[*channel & 15];
        is_zero = is_zero && *channel == 0;
      }
      // A pixel whose channels are all 0 shrinks to "0", which is the same number in VRML.
      if (is_zero) length = 1;
      pixel[length++] = ' ';
      // Breaks before a pixel, never inside one.
      if (line.size() + length > kLongestLine) {
        file.print(line, '\n');
        line.clear();
      }
      line.append(pixel, length);
    }
    // Each row ends its line, so the text left over from one row doesn't run into the next.
    file.print(line, '\n');
    line.clear();
  }
}

}  // namespace qv
