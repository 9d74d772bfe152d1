/*
 * Checks how pictures get from files into texture memory: the header, texels in a square whose
 * edge is a power of two, smaller levels, alpha made from colours, and postage stamps. The tests
 * write pictures whose texels follow a formula, load them through image handles and compare the
 * texels with the formula. Asking for the reports also clears them, so a check sees just what came
 * since the last one.
 */
#include "materials/texture_image.h"

#include "textures.h"

using namespace qv;

namespace {

using Colour = std::array<int, 4>;

// Adds the alpha of 255 that texel() gives for an image without an alpha plane.
Colour opaque(std::array<int, 3> c) {
  return {c[0], c[1], c[2], 255};
}

TEST_F(TextureImageTest, KeepsTheTexelsOfTheFileAndRepeatsThem) {
  write_targa(path("a.tga"), 100, 60, speckle);
  const TextureImageRef picture = image(path("a.tga"));
  ASSERT_TRUE(read_texture_header(*picture));
  EXPECT_FALSE(picture->loaded);
  ASSERT_TRUE(load_texture_image(*picture));
  // 100 x 60 needs a square of 128, which is 2 to the power 7. The picture covers 100 / 128 of it
  // in u and 60 / 128 in v, and the rest repeats it, so column 100 equals column 0.
  EXPECT_EQ(picture->top_level, 7);
  EXPECT_EQ(picture->u_extent(), 0.78125f);
  EXPECT_EQ(picture->v_extent(), 0.46875f);
  for (int y = 0; y < 128; ++y) {
    for (int x = 0; x < 128; ++x) {
      ASSERT_EQ(texel(*picture, x, y), opaque(speckle(x % 100, y % 60))) << x << " " << y;
    }
  }
  EXPECT_EQ(texture_plane(*picture, 1)[129], speckle(1, 1)[1]);
  EXPECT_EQ(texture_plane(*picture, 3), nullptr);
}

TEST_F(TextureImageTest, LevelsAreMeansRoundedDownAndComeAsFarAsAsked) {
  write_targa(path("a.tga"), 256, 256, speckle);
  const TextureImageRef picture = image(path("a.tga"));
  ASSERT_TRUE(load_texture_image(*picture));
  compute_mipmap(*picture, 5);
  EXPECT_EQ(picture->lowest_level, 5);
  compute_mipmap(*picture, 0);
  for (int k = 7; k >= 0; --k) {
    for (int i = 0; i < 1 << k; ++i) {
      // Checks one texel in each row and column instead of the whole level. 37 is odd, so i * 37
      // modulo a power of two takes each row exactly once.
      const int x = i, y = (i * 37) % (1 << k);
      for (int c = 0; c < 3; ++c) {
        int sum = 0;
        for (const auto &[dx, dy] : {std::pair{0, 0}, {0, 1}, {1, 0}, {1, 1}}) {
          sum += texel(*picture, 2 * x + dx, 2 * y + dy, k + 1)[c];
        }
        // The mean is taken from the rounded bytes of the next larger level, not from the full
        // picture, so rounding down adds up over the levels.
        ASSERT_EQ(texel(*picture, x, y, k)[c], sum / 4);
      }
    }
  }
  free_mipmap_levels(*picture);
  EXPECT_EQ(picture->lowest_level, 8);
  EXPECT_EQ(texel(*picture, 3, 4), opaque(speckle(3, 4)));
}

TEST_F(TextureImageTest, MakesAlphaFromColours) {
  const auto colours = [](int x, int y) {
    return std::array{10 * x, 100 + y, x == 0 && y == 2 ? 7 : 200};
  };
  write_targa(path("a.tga"), 4, 3, colours);
  struct Case {
    AlphaSource source;
    int x, y, alpha;
  };
  // Texel (2, 1) is (20, 101, 200), exactly the key given for TYPE2, and becomes transparent; (3,
  // 1) has red 30, which is 10 off with a tolerance of 1. TYPE4 compares with texel (0, 0): green
  // 101 against 100 differs until green gets a tolerance of 1.
  const Case cases[] = {
      {{tok::TYPE1}, 1, 1, 255},
      {{tok::OFF}, 1, 1, 255},
      {{tok::TYPE2, {20 / 255.0f, 101 / 255.0f, 200 / 255.0f, 1}, {1, 1, 1}}, 2, 1, 0},
      {{tok::TYPE2, {20 / 255.0f, 101 / 255.0f, 200 / 255.0f, 1}, {1, 1, 1}}, 3, 1, 255},
      {{tok::TYPE3}, 0, 2, 0},  // the top left texel
      {{tok::TYPE3}, 0, 1, 255},
      {{tok::TYPE4}, 0, 0, 0},
      {{tok::TYPE4}, 0, 1, 255},
      {{tok::TYPE4, {}, {0, 1, 0}}, 0, 1, 0},
      {{tok::TYPE5}, 1, 1, (71 * 10 + 150 * 101 + 28 * 200) >> 8},
      {{tok::TYPE6}, 1, 1, 200},
      {{tok::TYPE7}, 1, 1, 10},
      {{tok::TYPE8}, 1, 1, 10},
      {{tok::TYPE9}, 1, 1, 101},
      {{tok::TYPE10, {}, {}, true}, 1, 1, 55},
  };
  for (const Case &c : cases) {
    const TextureImageRef picture = image(path("a.tga"), tok::TARGA, c.source);
    ASSERT_TRUE(load_texture_image(*picture));
    EXPECT_EQ(texel(*picture, c.x, c.y)[3], c.alpha) << c.source.type;
    EXPECT_EQ(picture->channels, c.source.type == tok::OFF || c.source.type == tok::TYPE1 ? 3 : 4);
  }
}

TEST_F(TextureImageTest, SharesImagesWhoseAlphaIsTheSame) {
  const AlphaSource off = {.type = tok::OFF}, tolerant = {.type = tok::TYPE4, .tolerance = {9}};
  const TextureImageRef first = image("a.tga");
  // No file is loaded here: handles are equal when name, file type and alpha agree. A tolerance
  // counts just where the alpha type uses it.
  EXPECT_EQ(first, image("a.tga", tok::TARGA, {.tolerance = {5, 5, 5}}));  // makes no difference
  EXPECT_NE(first, image("a.tga", tok::TARGA, off));
  EXPECT_NE(first, image("a.tga", tok::TIFFIMG));
  EXPECT_NE(image("a.tga", tok::TARGA, tolerant), image("a.tga", tok::TARGA, {tok::TYPE4}));
}

TEST_F(TextureImageTest, ReadsRawFilesOfSquarePictures) {
  struct Case {
    size_t size;
    int channels;
    const char *label;
  };
  // 196608 is 256 x 256 x 3 and 65536 is 256 x 256. 30000 is 100 x 100 x 3, but 100 is no power of
  // two, and 1000 is neither a square nor three times one.
  for (const Case &c : {Case{196608, 3, ""},
                        {65536, 1, ""},
                        {30000, 0, "ERR_TXTR_POW2"},
                        {1000, 0, "ERR_TXTR_SQ_POW2"},
                        {0, 0, "ERR_TXTR_SQ_POW2"}}) {
    const std::string file = path(std::to_string(c.size));
    Bytes bytes(c.size);
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(i % 251);
    write_file(file, bytes);
    const TextureImageRef picture = image(file, tok::RASTER);
    EXPECT_EQ(load_texture_image(*picture), c.channels > 0);
    EXPECT_EQ(reports(), c.label);
    if (c.channels == 0) continue;
    const Colour second = c.channels == 3 ? Colour{3, 4, 5, 255} : Colour{1, 1, 1, 255};
    EXPECT_EQ(texel(*picture, 1, 0), second);
  }
}

TEST_F(TextureImageTest, RefusesWhatItCannotHold) {
  write_targa(path("wide.tga"), 4096, 1, speckle);
  const TextureImageRef wide = image(path("wide.tga")), missing = image(path("missing.tga"));
  EXPECT_FALSE(load_texture_image(*wide));
  EXPECT_EQ(reports(), "ERR_TXTR_LEVELS");
  EXPECT_FALSE(load_texture_image(*missing));
  EXPECT_EQ(reports(), "ERR_FILE_OPEN_READ");
  EXPECT_FALSE(load_texture_image(*missing));  // no second attempt
  EXPECT_EQ(reports(), "");

  write_targa(path("missing.tga"), 2, 2, speckle);
  // The failure is remembered, so the file written just now would go unnoticed without unloading
  // first.
  unload_texture_image(*missing);
  EXPECT_TRUE(load_texture_image(*missing));
}

TEST_F(TextureImageTest, MakesPostageStamps) {
  write_targa(path("a.tga"), 256, 128, [](int x, int y) {
    return std::array{x < 128 ? 255 : 0, y < 64 ? 255 : 0, 0};
  });
  const TextureImageRef picture = image(path("a.tga"));
  take_reports();
  ASSERT_TRUE(make_postage_stamp(*picture));
  EXPECT_EQ(take_reports().size(), 1u);  // the quantiser keeps quiet
  const PostageStamp &stamp = *picture->stamp;
  EXPECT_TRUE(stamp.is_usable());
  EXPECT_EQ(stamp.source_width, 256);
  const auto colour = [&](int x, int y) {
    const uint8_t *c = stamp.palette + 3 * stamp.indices[64 * y + x];
    return std::array{c[0] > 200, c[1] > 200};
  };
  EXPECT_EQ(colour(5, 5), (std::array{true, true}));  // the bottom row is the first
  EXPECT_EQ(colour(60, 5), (std::array{false, true}));
  EXPECT_EQ(colour(5, 60), (std::array{true, false}));

  // Two texels stretched over 64 columns: 0 to 31 show the black one and 32 to 63 the red one,
  // with no blend at the border.
  write_targa(path("small.tga"), 2, 1, [](int x, int) { return std::array{255 * x, 0, 0}; });
  const TextureImageRef small = image(path("small.tga"));
  ASSERT_TRUE(make_postage_stamp(*small));
  const auto red = [&](int x, int y) {
    return small->stamp->palette[3 * small->stamp->indices[64 * y + x]] > 200;
  };
  EXPECT_FALSE(red(0, 63) || red(31, 0));
  EXPECT_TRUE(red(32, 0) && red(63, 63));

  const TextureImageRef missing = image("missing.tga");
  EXPECT_FALSE(make_postage_stamp(*missing));
  EXPECT_TRUE(missing->stamp->failed);
  // A failed stamp does not mark the image itself as failed, so a later load is still attempted.
  EXPECT_FALSE(missing->load_failed);
}

}  // namespace
