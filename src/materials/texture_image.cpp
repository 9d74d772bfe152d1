/*
 * Loads texture pictures into a square top level whose side is a power of two, and halves that
 * into the smaller levels of a pyramid on request. A load first settles sizes and channel counts
 * from the header, then allocates the top level, then fills it from a MIP-map file or by decoding
 * the picture and working out its alpha. lowest_level records how far down the pyramid is filled,
 * and compute_mipmap goes on from there. The loaded, load_failed and mip_failed flags keep both
 * successes and failures from being repeated until the picture is unloaded.
 */
#include "materials/texture_image.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <filesystem>
#include <new>
#include <span>

#include "core/memory.h"
#include "core/report.h"
#include "materials/image_source.h"
#include "materials/mip_file.h"
#include "scene/scene.h"

namespace qv {
namespace {

// Blocks of kLargeBlock bytes or more come from another allocator. A failure gives a null block,
// not an exception, and isn't counted. The deleter receives the texel count, from which the size
// and thus the allocator can be told again.
TexelBlock allocate_texels(size_t count) {
  const size_t bytes = count * sizeof(Texel);
  void *block = bytes >= kLargeBlock ? allocate_large(bytes) : ::operator new(bytes, std::nothrow);
  if (block) count_memory(static_cast<int64_t>(bytes));
  return TexelBlock(static_cast<Texel *>(block), FreeTexels{count});
}

bool allocate_top_level(TextureImage &image) {
  const size_t texels = texels_of_level(image.top_level);
  if (!g_scene->quiet && !image.in_memory) {
    report(Severity::info, "INFO_MIPMAP_ALLOC", running_command(), texels * sizeof(Texel),
           image.channels);
  }
  image.top = allocate_texels(texels);
  // Only the top level exists now, so computing starts right below it.
  image.lowest_level = image.top_level;
  return image.top != nullptr;
}

// --- alpha ---------------------------------------------------------------------------------------

Texel key_texel(const TextureImage &image) {
  const Texel *texels = image.top.get();
  // Row 0 is the bottom of the picture, so this is its top left texel and the next case the bottom
  // left one. A picture of 300 x 200 has an edge of 512, which gives index 199 * 512 = 101888.
  if (image.alpha.type == tok::TYPE3) return texels[size_t{1} * (image.height - 1) * image.edge()];
  if (image.alpha.type == tok::TYPE4) return texels[0];
  // Limits to 0 to 1 first, then cuts off the fraction: 0.5 becomes 127.
  const auto byte = [](float x) { return static_cast<uint32_t>(std::clamp(x, 0.0f, 1.0f) * 255); };
  const QvRgba &key = image.alpha.key_colour;
  return make_texel(byte(key.r), byte(key.g), byte(key.b));
}

bool matches_key(Texel texel, Texel key, const TextureImage &image) {
  // A grey file has one value repeated in three channels, so only the first is compared, against
  // the first tolerance. A difference equal to the tolerance still matches: key 100 with tolerance
  // 5 takes in 95 to 105.
  const int compared = image.file_channels == 1 ? 1 : 3;
  for (int c = 0; c < compared; ++c) {
    const int difference = texel_channel(texel, c) - texel_channel(key, c);
    if (std::abs(difference) > image.alpha.tolerance[c]) return false;
  }
  return true;
}

int alpha_from_colour(Texel texel, Code type) {
  const int red = texel_channel(texel, 0), green = texel_channel(texel, 1),
            blue = texel_channel(texel, 2);
  switch (type) {
    case tok::TYPE5:
      return (71 * red + 150 * green + 28 * blue) >> 8;
    case tok::TYPE6:
      return std::max({red, green, blue});
    case tok::TYPE7:
      return std::min({red, green, blue});
    case tok::TYPE8:
      return red;
    case tok::TYPE9:
      return green;
    // Any type not listed above ends up here, so a new one needs its own case.
    default:
      return blue;
  }
}

void expand_alpha_channel(TextureImage &image) {
  const AlphaSource &alpha = image.alpha;
  const std::span<Texel> texels(image.top.get(), texels_of_level(image.top_level));
  // Switched off, the alpha becomes fully opaque even where the file brought one of its own.
  if (alpha.type == tok::OFF) {
    for (Texel &texel : texels) texel |= 0xff000000;
    return;
  }
  // No channel was added, so the texels keep the alpha they were read with.
  if (image.channels == image.file_channels) return;

  const bool keyed = is_chroma_key(alpha), grey = image.file_channels == 1;
  const Texel key = keyed ? key_texel(image) : 0;
  for (Texel &texel : texels) {
    // Texels that match the key become transparent and the others opaque. In a grey file the grey
    // value itself is the alpha, whatever the colour type says.
    uint32_t value = keyed  ? (matches_key(texel, key, image) ? 0 : 255)
                     : grey ? texel_channel(texel, 0)
                            : alpha_from_colour(texel, alpha.type);
    if (alpha.invert) value = 255 - value;
    // The alpha sits in the top byte; the three colour bytes stay as they are.
    texel = (texel & 0xffffff) | value << 24;
  }
}

// --- files ---------------------------------------------------------------------------------------

/// Opens the image file and takes over its sizes. Without one the MIP-map file tells them, and the
/// source stays closed.
bool read_header(TextureImage &image, ImageSource &source) {
  if (image.in_memory) return false;
  // Looked up once and remembered. It comes before the source is opened because, without an image
  // file, the MIP-map file is all there is to go by.
  if (!image.cache_path) image.cache_path = find_mip_file(image);

  switch (source.open(image.file_name, image.type)) {
    case ImageSource::Opened::refused:
      return false;
    case ImageSource::Opened::not_found:
      // Leaves the switch with the sizes taken from the MIP-map file, which still go through the
      // check and the level computation below.
      if (adopt_mip_header(image)) break;
      report(Severity::error, "ERR_FILE_OPEN_READ", running_command(), "texture image",
             image.file_name);
      return false;
    case ImageSource::Opened::yes:
      // Files with two channels are refused. Two channels arise only inside the library, from a
      // grey file with an alpha made from its values.
      if (source.info().channels == 2) {
        report(Severity::error, "ERR_TXTR_2CHAN", running_command());
        return false;
      }
      image.width = source.info().width;
      image.height = source.info().height;
      image.file_channels = source.info().channels;
      image.source_mark = source_mark(source.path());
  }
  const int side = std::max(image.width, image.height);
  if (side > kMaxTextureSide) {
    report(Severity::error, "ERR_TXTR_LEVELS", running_command(), source.path(), kMaxTextureSide);
    return false;
  }
  // The smallest level whose square holds the longer side: 300 gives bit_width(299) = 9, an edge
  // of 512, while 256 gives bit_width(255) = 8 and fits exactly. A side of 1 gives level 0.
  image.top_level = image.lowest_level = std::bit_width(static_cast<unsigned>(side - 1));
  // Only files without an alpha of their own, with 1 or 3 channels, gain one: they become 2 or 4.
  // A file with 4 channels keeps its alpha.
  const bool adds_alpha = is_made_from_colours(image.alpha) && image.file_channels % 2 == 1;
  image.channels = image.file_channels + adds_alpha;
  return true;
}

// --- pixels --------------------------------------------------------------------------------------

void join_planes(const PixelRow &row, bool grey, Texel *texels, int width) {
  const uint8_t *red = row.red, *green = grey ? row.red : row.green,
                *blue = grey ? row.red : row.blue, *alpha = row.alpha;
  for (int x = 0; x < width; ++x) texels[x] = make_texel(red[x], green[x], blue[x], alpha[x]);
}

/// Fills what the picture leaves free of its square.
void repeat_picture(TextureImage &image) {
  const size_t edge = image.edge(), width = image.width, height = image.height;
  Texel *texels = image.top.get();
  // Rows are completed to the right first, since the second loop copies whole rows of the full
  // edge. Each copy may read texels that were themselves just copied, so a picture 3 wide in an
  // edge of 8 repeats more than once.
  for (size_t y = 0; y < height; ++y) {
    Texel *row = texels + y * edge;
    for (size_t x = width; x < edge; ++x) row[x] = row[x - width];
  }
  for (size_t y = height; y < edge; ++y) {
    std::copy_n(texels + (y - height) * edge, edge, texels + y * edge);
  }
}

bool read_pixels(TextureImage &image, ImageSource &source) {
  // One buffer serves all rows, with a plane per channel. It starts at 255, so an alpha plane that
  // the source doesn't write stays opaque.
  std::vector<uint8_t> planes(size_t{4} * image.width, 255);
  uint8_t *const first = planes.data();
  const PixelRow row = {first, first + image.width, first + 2 * image.width,
                        first + 3 * image.width};
  for (int i = 0; i < image.height; ++i) {
    if (!source.read_row(row)) return false;
    // Texel rows run from the bottom up. A source that delivers the top row first is therefore
    // stored from height - 1 downwards.
    const size_t y = source.info().bottom_up ? i : image.height - 1 - i;
    join_planes(row, image.file_channels < 3, image.top.get() + y * image.edge(), image.width);
  }
  repeat_picture(image);
  return true;
}

bool decode(TextureImage &image, ImageSource &source) {
  // Reached with a closed source when the sizes came from the MIP-map file but its texels couldn't
  // be used; then the image file is needed after all.
  if (!source.is_open()) {
    report(Severity::error, "ERR_FILE_OPEN_READ", running_command(), "texture image",
           image.file_name);
    return false;
  }
  if (!g_scene->quiet) {
    // The size is only for the message, so an error here shows as 0 and doesn't stop the load.
    std::error_code error;
    const auto bytes = std::filesystem::file_size(source.path(), error);
    report(Severity::info, "INFO_TXTR_LD_IMG", running_command(), error ? 0 : bytes,
           image.file_name);
  }
  if (!read_pixels(image, source)) return false;
  expand_alpha_channel(image);
  return true;
}

/// A MIP-map file holds what the image file does. An alpha of another making can't come from it.
bool fits_mip_file(const TextureImage &image) {
  return image.channels == image.file_channels &&
         !(image.alpha.type == tok::OFF && image.has_alpha());
}

bool load(TextureImage &image) {
  ImageSource source;
  // The header must come first: it sets top_level, from which the allocation takes its size.
  if (!read_header(image, source)) return false;
  if (!allocate_top_level(image)) {
    report(Severity::error, "ERR_TXTR_MIP_MEM", running_command(), source.path());
    return false;
  }
  const bool cached =
      fits_mip_file(image) && read_mip_file(image, source.is_open() ? source.path() : "");
  return cached || decode(image, source);
}

/// The means of 2 x 2 texels, rounded down: two channels at a time.
void halve(const Texel *from, Texel *to, size_t edge) {
  // Each 8-bit channel gets a 16-bit space. Four bytes add up to at most 1020, so no sum runs into
  // its neighbour, and the mask after the shift removes the bits that slid down from above. 255,
  // 255, 255 and 254 add up to 1019 and give 254.
  constexpr uint32_t kEven = 0x00ff00ff;
  const auto even = [](Texel texel) { return texel & kEven; };
  const auto odd = [](Texel texel) { return texel >> 8 & kEven; };
  for (size_t y = 0; y < edge; ++y, to += edge) {
    // `edge` is that of the smaller level. Source rows are twice as long and two go into one,
    // hence 4 * y * edge.
    const Texel *a = from + 4 * y * edge, *b = a + 2 * edge;
    for (size_t x = 0; x < edge; ++x) {
      const Texel p = a[2 * x], q = a[2 * x + 1], r = b[2 * x], s = b[2 * x + 1];
      to[x] = ((even(p) + even(q) + even(r) + even(s)) >> 2 & kEven) |
              ((odd(p) + odd(q) + odd(r) + odd(s)) >> 2 & kEven) << 8;
    }
  }
}

}  // namespace

TextureImageRef make_texture_image(std::string name, int level, int channels) {
  auto image = std::make_shared<TextureImage>();
  image->file_name = std::move(name);
  image->in_memory = true;
  image->top_level = level;
  image->width = image->height = image->edge();
  image->file_channels = image->channels = channels;
  if (!allocate_top_level(*image)) return nullptr;
  // Marked as loaded at once, because read_header refuses pictures in memory and a real load would
  // fail.
  image->loaded = true;
  return image;
}

bool load_texture_image(TextureImage &image) {
  // A failure is remembered, so a missing file is looked for and reported once, not at every use.
  if (image.loaded || image.load_failed) return image.loaded;
  image.loaded = load(image);
  image.load_failed = !image.loaded;
  if (!image.loaded) {
    // A load can fail after the top level was allocated or partly filled, so it is released here.
    free_mipmap_levels(image);
    image.top = nullptr;
  } else if (g_scene->opt.preload_textures) {
    compute_mipmap(image, 0);
  }
  return image.loaded;
}

bool read_texture_header(TextureImage &image) {
  ImageSource source;
  return image.header_known() || read_header(image, source);
}

void unload_texture_image(TextureImage &image) {
  free_mipmap_levels(image);
  image.top = nullptr;
  image.planes = {};
  // Clearing load_failed as well lets a picture that failed be tried again.
  image.loaded = image.load_failed = false;
}

bool allocate_lower_levels(TextureImage &image) {
  if (image.below || image.top_level == 0) return true;
  // One block holds all the lower levels, so they come and go together.
  image.below = allocate_texels(texels_down_from(image.top_level - 1));
  if (image.below) return true;
  report(Severity::error, "ERR_TXTR_MIP_MEM", running_command(), image.file_name);
  // Keeps compute_mipmap from trying, and reporting, again until free_mipmap_levels clears it.
  image.mip_failed = true;
  return false;
}

void compute_mipmap(TextureImage &image, int level) {
  const SceneOptions &options = g_scene->opt;
  const bool save = options.save_mipmaps && !image.in_memory;
  // A saved file needs the whole pyramid, whatever level was asked for.
  if (save) level = 0;
  // The allocation is tested last, so that it happens only when there are levels to compute.
  if (!image.loaded || image.mip_failed || image.lowest_level <= level ||
      !allocate_lower_levels(image))
    return;

  if (!g_scene->quiet) {
    report(Severity::info, "INFO_COMPUTE_MIPMAP", running_command(), level, image.lowest_level - 1,
           image.channels);
  }
  // Each level is made from the one above, and lowest_level moves only after the level is filled.
  // From 9 down to 7 this makes edges of 256 and then 128.
  while (image.lowest_level > level) {
    const int next = image.lowest_level - 1;
    halve(image.level(next + 1), image.level(next), size_t{1} << next);
    image.lowest_level = next;
  }
  // With the alpha switched off, the texels hold an opaque alpha in place of the file's own, and
  // saving them would hand the wrong alpha to later loads.
  if (save && !(image.alpha.type == tok::OFF && image.has_alpha())) write_mip_file(image);
}

void free_mipmap_levels(TextureImage &image) {
  image.below = nullptr;
  image.lowest_level = image.top_level;
  image.mip_failed = false;
}

const uint8_t *texture_plane(TextureImage &image, int channel) {
  if (!image.loaded || channel >= image.channels) return nullptr;
  const size_t texels = texels_of_level(image.top_level);
  // The first request splits up all channels at once; later ones only work out the address.
  if (image.planes.empty()) {
    image.planes.resize(texels * image.channels);
    for (int c = 0; c < image.channels; ++c) {
      // With two channels the second is the alpha, which a texel keeps in its fourth place.
      const int source = image.channels == 2 && c == 1 ? 3 : c;
      uint8_t *plane = image.planes.data() + c * texels;
      for (size_t i = 0; i < texels; ++i) plane[i] = texel_channel(image.top[i], source);
    }
  }
  return image.planes.data() + channel * texels;
}

}  // namespace qv
