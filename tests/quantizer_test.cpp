// Palettes made from a picture's colours.
#include "image/quantizer.h"

#include <cmath>

#include "image_files.h"

namespace {

class QuantizerTest : public LibraryTest {
 protected:
  void begin(int width, int height) {
    width_ = width;
    quantizer_->begin(width, height);
  }
  // With constant set, one colour stands for the whole row, so the vector may be shorter than the
  // width. Otherwise it needs an entry for each pixel.
  void add_row(int row, const std::vector<QdColor> &colours, bool constant = false) {
    quantizer_->add_row(row, colours.data(), constant);
  }
  /// The colour that a pixel gets, as bytes.
  std::array<int, 3> colour_at(int x, int row) const {
    // index_row fills a whole row, so the buffer needs the full width even when one pixel is
    // wanted. Both begin() and quantize() must have run before.
    std::vector<uint16_t> indices(width_);
    quantizer_->index_row(row, indices.data());
    const QdColor &colour = quantizer_->palette()[indices[x]];
    return {qv::colour_byte(colour.r), qv::colour_byte(colour.g), qv::colour_byte(colour.b)};
  }

  int width_ = 0;
  std::unique_ptr<qv::ImageQuantizer> quantizer_ = qv::make_image_quantizer();
};

// As a byte the dark red is 127, since 0.5 * 255 = 127.5 loses its fraction.
constexpr QdColor kRed = {1, 0, 0}, kBlue = {0, 0, 1}, kDarkRed = {0.5f, 0, 0};

TEST_F(QuantizerTest, FewColoursStayAsTheyAre) {
  begin(2, 3);
  add_row(0, {{0.2f, 0.4f, 0.6f}, kRed});
  add_row(1, {kBlue}, true);
  quantizer_->add_pixels(1, 2, 9, kRed);  // the run is longer than the row
  // The run starts left of the picture: the pixel at -1 is dropped and the one at 0 becomes blue.
  quantizer_->add_pixels(-1, 2, 2, kBlue);
  ASSERT_TRUE(quantizer_->quantize(16));
  // The palette has the size asked for, though the picture holds only three colours.
  EXPECT_EQ(quantizer_->palette().size(), 16u);
  EXPECT_EQ(colour_at(0, 0), (std::array{51, 102, 153}));
  EXPECT_EQ(colour_at(1, 0), (std::array{255, 0, 0}));
  EXPECT_EQ(colour_at(1, 1), (std::array{0, 0, 255}));
  EXPECT_EQ(colour_at(0, 2), (std::array{0, 0, 255}));
  EXPECT_EQ(colour_at(1, 2), (std::array{255, 0, 0}));
  EXPECT_EQ(reports(), "");
}

TEST_F(QuantizerTest, ConstantRowsCountOnePixel) {
  begin(10, 2);
  add_row(0, {kDarkRed}, true);
  add_row(1, std::vector<QdColor>(10, kRed));
  // The blue pixel takes one of the two palette entries, which forces both reds into the other.
  quantizer_->add_pixels(0, 0, 1, kBlue);
  ASSERT_TRUE(quantizer_->quantize(2));
  // Had the constant row counted all ten of its pixels, the mean would be about 191.
  EXPECT_EQ(colour_at(5, 0), (std::array{243, 0, 0}));  // (127 + 10 * 255) / 11
  ASSERT_TRUE(quantizer_->quantize(3));                 // once more from the same pixels
  EXPECT_EQ(colour_at(5, 0), (std::array{127, 0, 0}));
}

TEST_F(QuantizerTest, WhatCannotBeIsReported) {
  begin(1, 2);
  // A height of 2 allows rows 0 and 1, so this row is refused and nothing is added.
  add_row(2, {kRed});
  EXPECT_EQ(reports(), "ERR_WU_SL");
  // A palette of one colour is raised to two with a report, and the call still succeeds, even with
  // no pixels to go by.
  EXPECT_TRUE(quantizer_->quantize(1));
  EXPECT_EQ(quantizer_->palette().size(), 2u);
  EXPECT_EQ(reports(), "ERR_WU_NUMCOL");
}

/// The mean square difference of two pictures.
double difference(const Bytes &a, const Bytes &b) {
  double sum = 0;
  for (size_t i = 0; i < a.size(); ++i) sum += std::pow(int{a[i]} - int{b[i]}, 2);
  return sum / static_cast<double>(a.size());
}

TEST_F(QuantizerTest, StaysCloserToThePictureThanPnmquant) {
  ASSERT_TRUE(has_program("pnmquant"));
  constexpr int kWidth = 300, kHeight = 200;
  Bytes picture;
  begin(kWidth, kHeight);
  for (int y = 0; y < kHeight; ++y) {
    std::vector<QdColor> row;
    for (int x = 0; x < kWidth; ++x) {
      const float u = static_cast<float>(x) / 40, v = static_cast<float>(y) / 30;
      // The waves keep each channel between 0 and 1 and give many more colours than either palette
      // can hold.
      const float light = 0.5f + 0.5f * std::sin(u * v);
      row.push_back({light, 0.5f + 0.4f * std::sin(u), light * (0.5f + 0.5f * std::cos(v + u))});
      for (const float value : {row[x].r, row[x].g, row[x].b}) {
        picture.push_back(qv::colour_byte(value));
      }
    }
    add_row(y, row);
  }
  write_ppm(path("in.ppm"), kWidth, kHeight, picture);
  // The pixels are added once and quantized twice, as the quantizer keeps them between calls.
  for (const int colours : {16, 256}) {
    ASSERT_TRUE(quantizer_->quantize(colours));
    Bytes ours;
    for (int y = 0; y < kHeight; ++y) {
      std::vector<uint16_t> indices(kWidth);
      quantizer_->index_row(y, indices.data());
      for (const uint16_t index : indices) {
        const QdColor &colour = quantizer_->palette()[index];
        for (const float value : {colour.r, colour.g, colour.b}) {
          ours.push_back(qv::colour_byte(value));
        }
      }
    }
    // The option turns dithering off. Dithering spreads errors to neighbouring pixels and would
    // raise the per-pixel difference, which would make the comparison uneven.
    const std::string command = "pnmquant -nofloyd " + std::to_string(colours) + " " +
                                path("in.ppm") + " > " + path("out.ppm") + " 2> /dev/null";
    ASSERT_EQ(std::system(command.c_str()), 0);
    const Bytes out = read_file(path("out.ppm"));
    // The pixels are taken from the end of the file, which skips the header whatever its length.
    const Bytes theirs(out.end() - static_cast<long>(picture.size()), out.end());
    EXPECT_LT(difference(ours, picture), difference(theirs, picture)) << colours;
  }
}

}  // namespace
