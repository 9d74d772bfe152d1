// DGP RLE images.
#include "image_files.h"
#include "image_mutation.h"

namespace {

class RleTest : public ImageFileTest {
 protected:
  RleTest() : ImageFileTest("dgprle") {}

  /// Where the rows begin: behind the header and its strings.
  static size_t rows_at(const Bytes &bytes) {
    // The fixed part of the header takes 12 bytes, with the number of strings at byte 10. Each
    // string is a 16-bit length, low byte first, and then that many bytes. One empty string
    // therefore puts the rows at 12 + 2 = 14.
    size_t at = 12;
    for (int strings = bytes[10]; strings > 0; --strings) {
      at += 2 + (bytes[at] | bytes[at + 1] << 8);
    }
    return at;
  }
};

/// A picture of one row from letters: each is a colour.
Picture make_row(const std::string &letters) {
  Picture picture = {static_cast<int>(letters.size()), 1, {}};
  for (const char letter : letters) {
    // Dividing by 255 makes the byte written for red and alpha the letter's own code again, so the
    // expected packets can be spelled with letters. Green is full and blue is empty.
    const float level = static_cast<float>(letter) / 255;
    picture.pixels.push_back({level, 1, 0, level});
  }
  return picture;
}

TEST_F(RleTest, PacketsAreSplitAsOthersExpect) {
  const std::string run(300, 'A');
  // Each row starts with the length of its packed bytes, low byte first. A packet below 128
  // repeats one pixel that many times; from 128 on it holds count - 127 separate pixels, so 130
  // brings the three of "pqr". A lone pixel at the end is a run of 1, but one ahead of a run is a
  // separate packet of 128. A run stops at 127, so 300 splits into 127 + 127 + 46.
  const struct {
    QdToken mode;
    std::string row;
    Bytes packed;
  } kCases[] = {
      {qk_rgb, "AAAB", {8, 0, 3, 'A', 255, 0, 1, 'B', 255, 0}},
      {qk_a, "pqr", {4, 0, 130, 'p', 'q', 'r'}},
      {qk_a, "p", {2, 0, 1, 'p'}},
      {qk_a, "ABB", {4, 0, 128, 'A', 2, 'B'}},
      {qk_a, run, {6, 0, 127, 'A', 127, 'A', 46, 'A'}},
  };
  for (const auto &test : kCases) {
    Qv_Output_Driver("picture", qk_mode, test.mode, CMDEND);
    write(make_row(test.row));
    const Bytes bytes = read_file(file());
    EXPECT_EQ(Bytes(bytes.begin() + static_cast<long>(rows_at(bytes)), bytes.end()), test.packed)
        << test.row;
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(RleTest, ReadsWhatItWrites) {
  // 512 is the largest width the format takes. In the first 200 columns three neighbours are alike
  // and pack as runs; beyond them green changes with every pixel, which brings separate pixels in
  // the colour modes.
  Picture picture = {512, 6, {}};
  for (int i = 0; i < 512 * 6; ++i) {
    const float level = static_cast<float>(i / 3 % 7) / 6,
                noise = static_cast<float>(i % 255) / 255;
    picture.pixels.push_back({level, i % 512 < 200 ? level : noise, 0, level});
  }
  set_options("imagedescription=a note");
  const struct {
    QdToken mode;
    Bytes pixels;
  } kCases[] = {
      {qk_rgb, picture.rgb()}, {qk_rgba, picture.bytes(0, 4)}, {qk_a, picture.bytes(3, 1)}};
  for (const auto &test : kCases) {
    Qv_Output_Driver("picture", qk_mode, test.mode, CMDEND);
    write(picture);
    qv::ImageInfo info;
    EXPECT_TRUE(read_back(qv::tok::DGPRLE, file(), &info) == test.pixels) << test.mode;
    EXPECT_FALSE(info.bottom_up);
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(RleTest, WhatTheFormatCannotHoldIsRefused) {
  // One pixel more than the widest row allowed. Like the quantized palette below, it is refused
  // when the file is opened, before a row is written.
  EXPECT_FALSE(open(513, 1));
  EXPECT_EQ(reports(), "ERR_RLE_MAX_REZ OUTERR_OD_INIT");
  const QdInt colours = 16;
  Qv_Output_Driver("picture", qk_imagequantize, qk_enabled, qk_on, qk_numcolors, &colours, CMDEND);
  EXPECT_FALSE(open(2, 2));
  EXPECT_EQ(reports(), "ERR_OD_B8Q OUTERR_OD_INIT");
}

TEST_F(RleTest, DamagedFilesAreRefused) {
  // Two pixels of one channel, the bottom row first as there is no second string.
  const Bytes whole = {'*', '*', 1, 0, 2, 0, 1, 0, 1, 0, 1, 0, 0, 0, 2, 0, 2, 7};
  write_file(file(), whole);
  qv::ImageInfo info;
  EXPECT_EQ(read_back(qv::tok::DGPRLE, file(), &info), (Bytes{7, 7}));
  EXPECT_TRUE(info.bottom_up);

  // Each case changes one byte of the good file. Byte 5 is the high half of the width, so 3 makes
  // it 770; byte 13 gives the string a length of 256, beyond the end of the file. Bytes 14 and 15
  // are the packed length of the row, and byte 16 is its packet: 3 repeats a pixel too often for a
  // row of two, 129 announces two separate pixels where one byte follows.
  const struct {
    size_t place;
    uint8_t value;
    const char *reports;
  } kCases[] = {
      {0, '+', "ERR_RLE_NOT_RLE ERR_TXTR_FILE_DECODE"},
      {2, 3, "ERR_RLE_BAD_VER ERR_TXTR_FILE_DECODE"},
      {5, 3, "ERR_RLE_RANGE ERR_TXTR_FILE_DECODE"},
      {6, 0, "ERR_RLE_RANGE ERR_TXTR_FILE_DECODE"},
      {13, 1, "ERR_RLE_PREMATURE ERR_TXTR_FILE_DECODE"},
      {8, 2, "ERR_RLE_BAD_CHAN ERR_FILE_READ"},
      {14, 0, "ERR_RLE_ERR_RD_DATA ERR_FILE_READ"},
      {14, 3, "ERR_RLE_EOF ERR_FILE_READ"},
      {16, 3, "ERR_RLE_ERR_RD_DATA ERR_FILE_READ"},    // more pixels than the row has
      {16, 129, "ERR_RLE_ERR_RD_DATA ERR_FILE_READ"},  // more pixels than the line has
  };
  for (const auto &test : kCases) {
    Bytes damaged = whole;
    damaged[test.place] = test.value;
    write_file(file(), damaged);
    EXPECT_TRUE(read_back(qv::tok::DGPRLE, file()).empty());
    EXPECT_EQ(reports(), test.reports) << test.place;
  }
  // This row mixes runs with separate pixels, so the damaged copies touch both kinds of packet.
  write(make_row("AAABCDDDEFGH"));
  read_damaged_copies(qv::tok::DGPRLE, file());
}

}  // namespace
