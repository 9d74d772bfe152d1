// The fixed palettes of colour-mapped devices, and ordered dithering.
#include "image/dither.h"

#include <array>
#include <numeric>

#include "core/library.h"
#include "image/driver_call.h"
#include "scene/scene.h"
#include "support.h"

namespace {

class DitherTest : public LibraryTest {
 protected:
  DitherTest() {
    driver_.set_description("device");
    // The generic colormap functions take no driver and work on the current one, so the fixture
    // makes its own record current. The destructor must clear the pointer because driver_ ends
    // with the fixture.
    qv::g_render_state.current_driver = &driver_.record;
  }
  ~DitherTest() override { qv::g_render_state.current_driver = nullptr; }

  QvOutputDriver &record() { return driver_.record; }
  void setup(int colours) {
    record().colour_count = colours;
    Qv_Generic_Colormap_Setup();
  }

  qv::OutputDriver driver_{"device"};
};

TEST_F(DitherTest, ShadesSuitTheNumberOfColours) {
  // The three shade counts multiplied must fit the colours: 6 * 7 * 6 = 252 for 256, 5 * 9 * 5 =
  // 225 for 251 and 2 * 3 * 2 = 12 for 16. Two shades per channel need 8 entries, so the cases
  // below 8 get a grey ramp that uses each colour.
  const struct {
    int colours;
    std::array<int, 3> shades;
    bool grey;
  } kCases[] = {{256, {6, 7, 6}, false}, {251, {5, 9, 5}, false}, {224, {6, 6, 6}, false},
                {215, {6, 7, 5}, false}, {64, {4, 4, 4}, false},  {16, {2, 3, 2}, false},
                {8, {2, 2, 2}, false},   {5, {5, 5, 5}, true},    {1, {1, 1, 1}, true}};
  for (const auto &test : kCases) {
    setup(test.colours);
    const QvGenericColormap &map = record().colormap;
    EXPECT_TRUE(std::equal(test.shades.begin(), test.shades.end(), map.used_shades));
    EXPECT_EQ(map.grey_map, test.grey);
    EXPECT_EQ(map.palette_count,
              test.grey ? test.colours : test.shades[0] * test.shades[1] * test.shades[2]);
    // White has to land on the last entry and black on the first. The red of -1 checks that values
    // below the range are clamped and do not give a negative index.
    const QdColor white = {1, 1, 1}, black = {-1, 0, 0};
    EXPECT_EQ(Qv_Generic_Map_Color(0, 0, &white), map.palette_count - 1);
    EXPECT_EQ(Qv_Generic_Map_Color(0, 0, &black), 0);
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(DitherTest, PaletteColoursFindTheirPlaces) {
  for (const bool dither : {false, true}) {
    for (const int colours : {256, 100, 16}) {
      record().colormap.dither = dither;
      setup(colours);
      const QvGenericColormap &map = record().colormap;
      for (int i = 0; i < map.palette_count; ++i) {
        // A colour that is exactly in the palette must map to its own entry at any pixel, also
        // with dithering, or flat areas would become speckled.
        ASSERT_EQ(Qv_Generic_Map_Color(3, 5, &map.palette[i]), i) << colours;
      }
    }
  }
}

TEST_F(DitherTest, WithoutDitheringTheNearestShadeIsTaken) {
  for (const bool grey : {false, true}) {
    record().greyscale = grey;
    setup(grey ? 6 : 256);
    const QvGenericColormap &map = record().colormap;
    for (int i = 0; i <= 100; ++i) {
      const float level = i / 100.0f;
      const QdColor colour = {level, level, level};
      const QdColor &found = map.palette[Qv_Generic_Map_Color(0, 0, &colour)];
      // The nearest shade is at most half a step away: 6 shades lie 1/5 apart and 7 green shades
      // 1/6. The grey map has 6 shades in all, so its green is held to 1/5 as well. The 0.004 is a
      // small allowance.
      EXPECT_NEAR(found.r, level, 0.5 / 5 + 0.004);
      EXPECT_NEAR(found.g, level, 0.5 / (grey ? 5 : 6) + 0.004);
    }
  }
}

TEST_F(DitherTest, WhatDoesNotFitIsFatal) {
  // 8 * 8 * 8 = 512 shades are wanted where 256 colours exist.
  std::fill_n(record().colormap.wanted_shades, 3, 8);
  EXPECT_THROW(setup(256), FatalReport);
  EXPECT_EQ(reports(), "OUTERR_OD_2MNYSHADES");
  const QdInt huge[] = {1 << 22, 1 << 21, 1 << 21};  // the product is 0 in 64 bits
  // A check on the wrapped product would take 0 for a fit, so the limit has to hold before the
  // multiplication overflows.
  std::ranges::copy(huge, record().colormap.wanted_shades);
  EXPECT_THROW(setup(256), FatalReport);
  EXPECT_EQ(reports(), "OUTERR_OD_2MNYSHADES");
  record().greyscale = 1;
  EXPECT_THROW(setup(7), FatalReport);
  EXPECT_EQ(reports(), "OUTERR_OD_GREYSHADES");
  // Zero colours are only reported; unlike the cases above, the call returns.
  setup(0);
  EXPECT_EQ(reports(), "OUTERR_ECM");
}

TEST_F(DitherTest, AreasKeepTheirBrightness) {
  for (const int shades : {2, 5, 16}) {
    record().greyscale = 1;
    record().colormap.dither = 1;
    setup(shades);
    for (const float level : {0.1f, 0.25f, 0.5f, 0.8f, 1.0f}) {
      const std::vector<QdColor> row(256, {level, level, level});
      std::vector<uint8_t> indices(row.size());
      double sum = 0;
      for (int y = 0; y < 16; ++y) {
        qv::map_row_to_palette(record(), y, row.data(), 256, indices.data());
        sum += std::accumulate(indices.begin(), indices.end(), 0.0);
      }
      // A single pixel can be a shade off, but the mean over 16 rows of 256 pixels must meet the
      // level. With 5 shades and level 0.5 the mean index is about 2; with 2 shades and level 0.25
      // about a quarter of the pixels get index 1.
      EXPECT_NEAR(sum / (16 * 256) / (shades - 1), level, 0.02) << shades;
    }
  }
}

TEST_F(DitherTest, TablesAreShared) {
  const QvDitherTable *red, *green, *blue;
  QdInt success;
  Qv_SetupDitherMatrices(6, 7, 6, &red, &green, &blue, &success);
  ASSERT_EQ(success, 1);
  // Tables depend on the number of shades alone, so the two channels with 6 get the same pointer
  // and the one with 7 gets another.
  EXPECT_EQ(red, blue);
  EXPECT_NE(red, green);
  Qv_FreeDitherMatrices(&red, &green, &blue);
  EXPECT_EQ(red, nullptr);

  Qv_SetupDitherMatrices(2, 2, 2, &red, &green, &blue, &success);
  // A shade is div[value] plus one if mod[value] exceeds the threshold of the pixel. Value 0 must
  // stay at shade 0 and value 255 must reach shade 1, the top of two, under every threshold;
  // otherwise pure black or white would show dots.
  for (const auto &line : red->magic) {
    for (const uint8_t threshold : line) {
      EXPECT_FALSE(red->div[0] || red->mod[0] > threshold);
      EXPECT_EQ(red->div[255] + (red->mod[255] > threshold), 1);
    }
  }
  Qv_FreeDitherMatrices(&red, &green, &blue);
  // A single shade leaves no step to dither between and is refused.
  Qv_SetupDitherMatrices(6, 1, 6, &red, &green, &blue, &success);
  EXPECT_EQ(success, 0);
  EXPECT_EQ(reports(), "ERR_NUM_SHADES");
}

TEST_F(DitherTest, ImagesAreDitheredInPlace) {
  constexpr int kSide = 32;
  const QdColor palette[] = {{0, 0, 0}, {1, 0.5f, 0}};
  // Each pixel starts as index 1, the orange, and is replaced by an index into a cube of 4 * 3 * 2
  // = 24 colours. Red and blue sit at the ends of their ranges and must come out exact in every
  // pixel, while green only has to average 0.5.
  std::vector<uint8_t> image(kSide * kSide, 1);
  QdInt success;
  Qv_Dither_Image(image.data(), palette, kSide, kSide, 4, 3, 2, &success);
  ASSERT_EQ(success, 1);
  std::array<QdColor, 24> cube;
  Qv_Compute_Colormap(0, 4, 3, 2, cube.data());
  double green = 0;
  for (const uint8_t index : image) {
    EXPECT_EQ(cube[index].r, 1);
    EXPECT_EQ(cube[index].b, 0);
    green += cube[index].g;
  }
  EXPECT_NEAR(green / (kSide * kSide), 0.5, 0.01);
  // 8 * 8 * 8 = 512 colours are more than a one-byte index can name.
  Qv_Dither_Image(image.data(), palette, kSide, kSide, 8, 8, 8, &success);
  EXPECT_EQ(success, 0);
  EXPECT_EQ(reports(), "ERR_NUM_SHADES");
}

}  // namespace
