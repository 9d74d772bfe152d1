/*
 * Reduces colours to a palette that is either a grey ramp or a cube of red, green and blue shades,
 * with optional ordered dithering. For a driver, setup_generic_colormap chooses the shades and
 * stores them, the tables and the palette with the driver; PaletteMap later reads them back to
 * turn colours into indices, so setup must come first. The functions at the end offer the same
 * steps to hosts, for the current driver or for images of their own. Palette and indices agree
 * only because both let blue vary fastest and red slowest.
 */
#include "image/dither.h"

#include <algorithm>
#include <array>
#include <memory>

#include "core/colour.h"
#include "image/driver_call.h"

namespace qv {
namespace {

constexpr int kMaxShades = 256;  // of a channel that comes as a byte

using Shades = std::array<int, 3>;  // red, green, blue

// Two is the least because fill_table divides by shades - 1.
bool is_in_range(const Shades &shades, int limit) {
  return std::ranges::all_of(shades, [&](int n) { return n >= 2 && n <= limit; });
}

// --- dithering -----------------------------------------------------------------------------------

/// A byte lies between two of the channel's shades: `div` has the lower one and `mod` the distance
/// from it. Where the distance exceeds the threshold of the pixel's place, the upper one is taken.
void fill_table(int shades, QvDitherTable &table) {
  constexpr double kOrder[4][4] = {{0, 14, 3, 13}, {11, 5, 8, 6}, {12, 2, 15, 1}, {7, 9, 4, 10}};
  // Spreads the thresholds over the gap between two shades. With 6 shades the gap is 51, scale is
  // 50 / 16 = 3.125, and the thresholds run from 0 to 50.
  const double scale = (255.0 / (shades - 1) - 1) * 0.0625;
  for (int x = 0; x < 16; ++x) {
    for (int y = 0; y < 16; ++y) {
      // The place within a 4 by 4 block gives the main threshold, and the place of that block
      // within the 16 by 16 table refines it at a sixteenth of the weight.
      const double fine = kOrder[x % 4][y % 4], coarse = kOrder[x / 4][y / 4] / 16;
      table.magic[x][y] = static_cast<uint8_t>(0.5 + fine * scale + coarse * scale);
    }
  }
  for (int value = 0; value < 256; ++value) {
    // With 6 shades, 100 gives lower = 500 / 255 = 1 and a distance of 100 - 51 = 49, so dither
    // returns 2 wherever the threshold is below 49 and 1 elsewhere.
    const int lower = value * (shades - 1) / 255;
    table.div[value] = static_cast<uint8_t>(lower);
    table.mod[value] = static_cast<uint8_t>(value - lower * 255 / (shades - 1));
  }
  // The value 255 is the top shade itself. Any distance here could make dither step past the last
  // shade.
  table.mod[255] = 0;
}

int dither(const QvDitherTable &table, uint8_t value, int x, int y) {
  // The masks repeat the table across the image. The comparison is strict, so a byte that matches
  // a shade exactly, with distance 0, is never raised.
  return table.div[value] + (table.mod[value] > table.magic[x & 15][y & 15]);
}

/// For each channel the first one with the same number of shades: they share a table.
Shades table_owners(const Shades &shades) {
  // Shades 6, 7, 6 give owners 0, 1, 0. An owner never comes after its channel, so loops in
  // channel order find its table already made.
  return {0, shades[1] == shades[0] ? 0 : 1,
          shades[2] == shades[0]   ? 0
          : shades[2] == shades[1] ? 1
                                   : 2};
}

// --- the palette ---------------------------------------------------------------------------------

float shade(int i, int shades) {
  // The lower bound of 1 avoids dividing by zero for a ramp of a single shade, which comes out
  // black.
  return static_cast<float>(i) / static_cast<float>(std::max(shades - 1, 1));
}

int palette_size(bool grey, const Shades &shades) {
  // The product is an int, so callers bound the shades first: choose_shades by the colour count,
  // Qv_Dither_Image by 256 per channel.
  return grey ? shades[0] : shades[0] * shades[1] * shades[2];
}

void compute_colormap(bool grey, const Shades &shades, QdColor *out) {
  if (grey) {
    for (int i = 0; i < shades[0]; ++i) {
      const float level = shade(i, shades[0]);
      *out++ = {level, level, level};
    }
    return;
  }
  // The nesting fixes the order that the index formulas rely on. With shades 2, 3, 2, red 1, green
  // 0 and blue 1 land at (1 * 3 + 0) * 2 + 1 = 7. The caller provides room for palette_size
  // entries.
  for (int red = 0; red < shades[0]; ++red) {
    for (int green = 0; green < shades[1]; ++green) {
      for (int blue = 0; blue < shades[2]; ++blue) {
        *out++ = {shade(red, shades[0]), shade(green, shades[1]), shade(blue, shades[2])};
      }
    }
  }
}

Shades cube_shades(int colours) {
  // Each limit is the product of its shades, such as 6 * 7 * 6 = 252, so the cube always fits. A
  // driver with 100 colours gets 4, 4, 4 and uses 64. The last case needs 8 colours, which
  // choose_shades ensures.
  if (colours >= 252) return {6, 7, 6};
  if (colours >= 225) return {5, 9, 5};
  if (colours >= 216) return {6, 6, 6};
  if (colours >= 210) return {6, 7, 5};
  if (colours >= 64) return {4, 4, 4};
  if (colours >= 12) return {2, 3, 2};
  return {2, 2, 2};
}

/// False after a report when the wanted shades are more than the driver has colours.
bool choose_shades(const QvOutputDriver &record, bool &grey, Shades &shades) {
  const char *caller = "Qv_Generic_Colormap_Setup()";
  const QdInt *wanted = record.colormap.wanted_shades;
  const int colours = std::min(record.colour_count, QdInt{UINT16_MAX});
  grey = record.greyscale;
  // Wanted shades count only if all three are at least 2. Otherwise they are derived from the
  // colour count, and with fewer than 8 colours, too few for two shades per channel, the palette
  // turns grey.
  if (std::all_of(wanted, wanted + 3, [](QdInt n) { return n >= 2; })) {
    shades = {wanted[0], wanted[1], wanted[2]};
  } else if (grey || colours < 8) {
    grey = true;
    shades = {colours, colours, colours};
  } else {
    shades = cube_shades(colours);
  }

  if (grey && shades[0] > colours) {
    report(Severity::fatal, "OUTERR_OD_GREYSHADES", caller, shades[0], colours, record.description);
    return false;
  }
  int64_t product;
  // Two int factors cannot overflow 64 bits, but the third can. An overflow becomes the largest
  // value, so that the test below still rejects it.
  if (__builtin_mul_overflow(int64_t{1} * shades[0] * shades[1], shades[2], &product)) {
    product = INT64_MAX;
  }
  if (!grey && product > colours) {
    report(Severity::fatal, "OUTERR_OD_2MNYSHADES", caller, product, shades[0], shades[1],
           shades[2], colours, record.description);
    return false;
  }
  return true;
}

void free_dither_tables(OutputDriver &driver) {
  QvGenericColormap &map = driver.record.colormap;
  driver.dither_tables.clear();
  // These point into the tables just cleared, so they must go with them. With matrices_ready at 0,
  // PaletteMap rounds to the nearest shade instead.
  map.red = map.green = map.blue = nullptr;
  map.matrices_ready = 0;
}

void make_dither_tables(const Shades &shades, OutputDriver &driver) {
  QvGenericColormap &map = driver.record.colormap;
  // All three places are allocated before any address is taken, since a later resize could move
  // the tables. Places of channels that share another's table stay unfilled.
  driver.dither_tables.resize(3);
  const Shades owners = table_owners(shades);
  for (int i = 0; i < 3; ++i) {
    if (owners[i] == i) fill_table(shades[i], driver.dither_tables[i]);
  }
  map.red = &driver.dither_tables[owners[0]];
  map.green = &driver.dither_tables[owners[1]];
  map.blue = &driver.dither_tables[owners[2]];
  map.matrices_ready = 1;
}

/// From colours to places in a driver's palette. It copies what it needs, so that a loop over
/// pixels keeps it in registers.
class PaletteMap {
 public:
  explicit PaletteMap(const QvOutputDriver &record)
      : tables_{record.colormap.red, record.colormap.green, record.colormap.blue},
        shades_{record.colormap.used_shades[0], record.colormap.used_shades[1],
                record.colormap.used_shades[2]},
        last_(std::clamp(record.colour_count, 1, UINT16_MAX + 1) - 1),
        grey_(record.colormap.grey_map),
        dithered_(record.colormap.matrices_ready && record.colormap.dither &&
                  !g_render_state.wireframe) {}

  uint16_t index(int x, int y, const QdColor &colour) const {
    return static_cast<uint16_t>(
        std::clamp(grey_ ? grey_index(x, y, colour) : cube_index(x, y, colour), 0, last_));
  }

 private:
  int grey_index(int x, int y, const QdColor &colour) const {
    // The weights 0.30, 0.59 and 0.11 are multiplied by 255 and add up to it, so white gives 255
    // and pure red 76.
    const int level = static_cast<int>(76.5 * clamp_unit(colour.r) + 150.45 * clamp_unit(colour.g) +
                                       28.05 * clamp_unit(colour.b));
    if (level == 0) return 0;
    return dithered_ ? dither(*tables_[0], static_cast<uint8_t>(level), x, y)
                     : (level * (shades_[0] - 1) + 127) / 255;
  }
  int cube_index(int x, int y, const QdColor &colour) const {
    const int red = shade_index(0, x, y, colour.r);
    const int green = shade_index(1, x, y, colour.g);
    return (red * shades_[1] + green) * shades_[2] + shade_index(2, x, y, colour.b);
  }
  int shade_index(int channel, int x, int y, float value) const {
    if (dithered_) return dither(*tables_[channel], colour_byte(value), x, y);
    // Without dithering the value is rounded to the nearest shade: 0.5 with 6 shades gives 2.5 +
    // 0.5 = 3.
    return static_cast<int>((shades_[channel] - 1) * double{clamp_unit(value)} + 0.5);
  }

  const QvDitherTable *tables_[3];
  Shades shades_;
  int last_;
  bool grey_, dithered_;
};

}  // namespace

bool setup_generic_colormap(OutputDriver &driver) {
  const char *caller = "Qv_Generic_Colormap_Setup()";
  QvOutputDriver &record = driver.record;
  if (record.colour_count <= 0) {
    report(Severity::warning, "OUTERR_ECM", caller, record.description);
    return false;
  }
  bool grey;
  Shades shades;
  if (!choose_shades(record, grey, shades)) return false;

  QvGenericColormap &map = record.colormap;
  map.grey_map = grey;
  std::ranges::copy(shades, map.used_shades);
  // Old tables go even when no new ones follow, or PaletteMap would dither with tables made for
  // other shades.
  free_dither_tables(driver);
  // More shades than a byte has values need no dithering.
  if (map.dither && !g_render_state.wireframe && is_in_range(shades, kMaxShades)) {
    make_dither_tables(shades, driver);
  }
  std::vector<QdColor> palette(palette_size(grey, shades));
  compute_colormap(grey, shades, palette.data());
  // The palette is stored with the driver before the callback is handed its count and address from
  // the record.
  driver.set_palette(palette);
  if (call_driver(driver, record.setcolormap, map.palette_count, 0, map.palette)) return true;
  report_driver(Severity::error, "OUTERR_OD_CMAP", caller, driver);
  return false;
}

void map_row_to_palette(const QvOutputDriver &driver, int row, const QdColor *colours, int count,
                        uint8_t *indices) {
  const PaletteMap map(driver);
  for (int x = 0; x < count; ++x) {
    // The index is cut to a byte, so this suits palettes of at most 256 colours.
    indices[x] = static_cast<uint8_t>(map.index(x, row, colours[x]));
  }
}

}  // namespace qv

using namespace qv;

// --- for hosts' drivers --------------------------------------------------------------------------

void Qv_Generic_Colormap_Setup() {
  const char *caller = "Qv_Generic_Colormap_Setup()";
  api_entry_check(caller);
  const QvOutputDriver *record = g_render_state.current_driver;
  if (record) {
    setup_generic_colormap(OutputDriver::of(*record));
  } else {
    report(Severity::warning, "OUTERR_ECM", caller, "");
  }
}

void Qv_Generic_Colormap_Shutdown() {
  api_entry_check("Qv_Generic_Colormap_Shutdown()");
  const QvOutputDriver *record = g_render_state.current_driver;
  if (record) free_dither_tables(OutputDriver::of(*record));
}

uint16_t Qv_Generic_Map_Color(QdInt x, QdInt y, const QdColor *colour) {
  api_entry_check("Qv_Generic_Map_Color()");
  const QvOutputDriver *record = g_render_state.current_driver;
  // Builds a new PaletteMap for each colour, so it follows any change to the record. Without a
  // current driver the index is 0.
  return record ? PaletteMap(*record).index(x, y, *colour) : 0;
}

// --- for images of a host's own ------------------------------------------------------------------

void Qv_SetupDitherMatrices(QdInt red_shades, QdInt green_shades, QdInt blue_shades,
                            const QvDitherTable **red, const QvDitherTable **green,
                            const QvDitherTable **blue, QdInt *success) {
  const char *caller = "Qv_SetupDitherMatrices()";
  api_entry_check(caller);
  const Shades shades = {red_shades, green_shades, blue_shades};
  *success = is_in_range(shades, kMaxShades);
  if (!*success) {
    report(Severity::error, "ERR_NUM_SHADES", caller);
    return;
  }
  const Shades owners = table_owners(shades);
  const QvDitherTable *tables[3];
  for (int i = 0; i < 3; ++i) {
    if (owners[i] == i) {
      auto table = std::make_unique<QvDitherTable>();
      fill_table(shades[i], *table);
      // The caller takes ownership. Channels with equal shades receive the same pointer, so the
      // three must be released together through Qv_FreeDitherMatrices and not one by one.
      tables[i] = table.release();
    } else {
      tables[i] = tables[owners[i]];
    }
  }
  *red = tables[0];
  *green = tables[1];
  *blue = tables[2];
}

void Qv_FreeDitherMatrices(const QvDitherTable **red, const QvDitherTable **green,
                           const QvDitherTable **blue) {
  api_entry_check("Qv_FreeDitherMatrices()");
  // Each distinct table is deleted once: with equal shades in all channels, just the first pointer
  // owns anything. The caller's pointers are then set to null, so a second call deletes nothing.
  const std::unique_ptr<const QvDitherTable> first(*red);
  const std::unique_ptr<const QvDitherTable> second(*green == *red ? nullptr : *green);
  const std::unique_ptr<const QvDitherTable> third(*blue == *red || *blue == *green ? nullptr
                                                                                    : *blue);
  *red = *green = *blue = nullptr;
}

void Qv_Compute_Colormap(QdInt grey, QdInt red_shades, QdInt green_shades, QdInt blue_shades,
                         QdColor *palette) {
  const char *caller = "Qv_Compute_Colormap()";
  api_entry_check(caller);
  Shades shades = {red_shades, green_shades, blue_shades};
  if (!is_in_range(shades, INT32_MAX)) {
    report(Severity::error, "ERR_NUM_SHADES", caller);
    // After the report the palette is still filled, with 8 colours, or 2 if grey. All three counts
    // are checked even for grey, where just the first is used.
    shades = {2, 2, 2};
  }
  compute_colormap(grey, shades, palette);
}

void Qv_Dither_Image(uint8_t *image, const QdColor *palette, QdInt width, QdInt height,
                     QdInt red_shades, QdInt green_shades, QdInt blue_shades, QdInt *success) {
  const char *caller = "Qv_Dither_Image()";
  api_entry_check(caller);
  const Shades shades = {red_shades, green_shades, blue_shades};
  *success = is_in_range(shades, kMaxShades) && palette_size(false, shades) <= 256;
  if (!*success) {
    report(Severity::error, "ERR_NUM_SHADES", caller);
    return;
  }
  std::array<QvDitherTable, 3> tables;
  // Every channel gets a table of its own here, without sharing, as the tables last only for this
  // call.
  for (int i = 0; i < 3; ++i) fill_table(shades[i], tables[i]);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x, ++image) {
      // The image is converted in place: each byte is read as an index into the given palette,
      // then replaced by one into the colour cube. Afterwards it needs the palette that
      // Qv_Compute_Colormap makes from the same shades without grey. A byte per pixel is why the
      // cube may have at most 256 colours.
      const QdColor &colour = palette[*image];
      const int red = dither(tables[0], colour_byte(colour.r), x, y);
      const int green = dither(tables[1], colour_byte(colour.g), x, y);
      const int blue = dither(tables[2], colour_byte(colour.b), x, y);
      *image = static_cast<uint8_t>((red * shades[1] + green) * shades[2] + blue);
    }
  }
}
