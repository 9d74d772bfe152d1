// GIF files, written through the output drivers and read back here and by other programs.
#include "image_files.h"
#include "image_mutation.h"

namespace {

/// Runs and noise in the colours of the palette that 256 entries have room for, which come through
/// unchanged.
Picture make_picture(int width, int height) {
  Picture picture = {width, height, {}};
  unsigned noise = 1;
  for (int i = 0; i < width * height; ++i) {
    // The state moves on for 9 of every 13 pixels and then rests, so pixels 8 to 12 form a run of
    // five equal ones. Unsigned overflow wraps, and a size gives the same picture on every call.
    if (i % 13 < 9) noise = noise * 1664525 + 1013904223;
    // 6 * 7 * 6 = 252 colours, so a table of 256 entries holds them all.
    picture.pixels.push_back({static_cast<float>((noise >> 8) % 6) / 5,
                              static_cast<float>((noise >> 16) % 7) / 6,
                              static_cast<float>((noise >> 24) % 6) / 5, 1});
  }
  return picture;
}

class GifTest : public ImageFileTest {
 protected:
  GifTest() : ImageFileTest("gif") {}
};

TEST_F(GifTest, EveryProgramReadsTheSamePixels) {
  const std::string commands[] = {"giftopnm " + file(),
                                  "ffmpeg -f gif -i " + file() + " -f image2pipe -c:v ppm -",
                                  "gm convert gif:" + file() + " ppm:-"};
  for (const char *options :
       {"interlaced=off", "interlaced=on,gif89a=on,imagedescription=a note"}) {
    set_options(options);
    // The last size has 120,000 pixels, mostly noise, far more than it takes to use up the 4096
    // codes of GIF's LZW.
    for (const auto &[width, height] : {std::pair(1, 1), {133, 10}, {3001, 5}, {400, 300}}) {
      const Picture picture = make_picture(width, height);
      const Bytes expected = picture.rgb();
      write(picture);
      const bool interlaced = std::string(options).starts_with("interlaced=on");
      // The reader refuses interlaced files, so their pixels are judged by the other programs
      // alone.
      EXPECT_EQ(read_back(qv::tok::GIF, file()) == expected, !interlaced) << options << width;
      EXPECT_EQ(reports(), interlaced ? "ERR_GIF_NO_RD_INTERLACED ERR_TXTR_FILE_DECODE" : "");
      for (const std::string &command : commands) {
        ASSERT_TRUE(has_program(command));
        EXPECT_TRUE(output_of(command, expected.size()) == expected)
            << command << " " << options << " " << width;
      }
    }
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(GifTest, ReadsFilesOfOtherPrograms) {
  const std::string in = path("in.ppm"), out = path("out.gif");
  // Pixels have to arrive unchanged, so there is no interlacing, which the reader refuses, and no
  // dithering, which would move pixels to other colours. With -y, ffmpeg may replace the file left
  // by the command before.
  const std::string commands[] = {
      "pamtogif " + in + " > " + out,
      "pamtogif -nolzw " + in + " > " + out,
      "gm convert -interlace None " + in + " " + out,
      "ffmpeg -y -i " + in + " -vf 'split[a][b];[a]palettegen=reserve_transparent=0[p];" +
          "[b][p]paletteuse=dither=none' " + out,
  };
  for (const auto &[width, height] : {std::pair(1, 1), {133, 10}, {30001, 2}, {200, 300}}) {
    const Bytes expected = make_picture(width, height).rgb();
    write_ppm(in, width, height, expected);
    for (const std::string &command : commands) {
      ASSERT_TRUE(has_program(command));
      ASSERT_EQ(std::system(("(" + command + ") 2> /dev/null").c_str()), 0) << command;
      EXPECT_TRUE(read_back(qv::tok::GIF, out) == expected) << command << " " << width;
    }
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(GifTest, AnImageMayHaveAColourTableOfItsOwn) {
  const Picture picture = make_picture(20, 20);
  write(picture);
  constexpr long kScreen = 13, kTable = 768, kDescriptor = 10;
  Bytes local = read_file(file());
  const auto table = local.begin() + kScreen;
  // Header and screen descriptor take 13 bytes, the global table 3 * 256 = 768. The rotation puts
  // the 10 bytes of the image descriptor ahead of the table, which is where a local table belongs;
  // the file keeps its length.
  std::rotate(table, table + kTable, table + kTable + kDescriptor);
  local[10] = 0;  // no global table
  // The descriptor's last byte, at offset 22: 0x80 announces a local table, and 7 in the low bits
  // means 2 << 7 = 256 entries.
  local[kScreen + kDescriptor - 1] |= 0x87;
  write_file(file(), local);
  EXPECT_TRUE(read_back(qv::tok::GIF, file()) == picture.rgb());

  local[kScreen + kDescriptor - 1] = 0;  // none at all
  write_file(file(), local);
  EXPECT_TRUE(read_back(qv::tok::GIF, file()).empty());
  EXPECT_EQ(reports(), "ERR_GIF_BAD_CMAP ERR_TXTR_FILE_DECODE");
}

TEST_F(GifTest, OptionsShapeTheFile) {
  const struct {
    const char *options;
    uint8_t screen, pixel_bits;
  } kCases[] = {{"colormaplength=256", 0xF7, 8},
                {"colormaplength=1", 0xF7, 8},
                {"colormaplength=5", 0xA2, 3},
                {"colormaplength=2", 0x80, 2}};
  for (const auto &test : kCases) {
    set_options(test.options);
    write(make_picture(3, 2));
    const Bytes bytes = read_file(file());
    EXPECT_EQ(bytes[10], test.screen) << test.options;
    // The low three bits n of the screen flags mean 2 << n entries, so a length of 5 is rounded up
    // to 8 (0xA2). The LZW code size then follows at 13 + 24 + 10 = 47. GIF keeps it at 2 or more,
    // even for two colours.
    EXPECT_EQ(bytes[13 + 3 * (2 << (bytes[10] & 7)) + 10], test.pixel_bits) << test.options;
  }
  EXPECT_EQ(reports(), "");

  const std::string description(300, 'x');
  set_options(("colormaplength=2,gif89a=on,imagedescription=" + description).c_str());
  write(make_picture(3, 2));
  const Bytes bytes = read_file(file());
  // Two colours take 6 bytes and the start of the comment block 2, so its first length byte is at
  // 21. A piece holds at most 255 bytes: the 300 of the description become 255 and 45, and the
  // closing zero is at 256 + 46 = 302.
  const size_t note = 13 + 6 + 2, comment = note + 1 + bytes[note];
  EXPECT_EQ(std::string(bytes.begin() + note + 1, bytes.begin() + note + 18), "Image created on ");
  EXPECT_EQ(bytes[comment], 255);
  EXPECT_EQ(bytes[comment + 256], 45);
  EXPECT_EQ(bytes[comment + 302], 0);

  set_options("colormaplength=257");
  write(make_picture(3, 2));
  EXPECT_EQ(reports(), "ERR_OD_BADDATA OUTERR_OD_SETOPTIONS");
  EXPECT_EQ(read_file(file())[10], 0xF7);
  Qv_Output_Driver("picture", qk_mode, qk_rgba, CMDEND);
  EXPECT_FALSE(open(3, 2));
  EXPECT_EQ(reports(), "ERR_OD_BADDATA OUTERR_OD_SETOPTIONS ERR_OD_ONLYRGBPM OUTERR_OD_INIT");
}

TEST_F(GifTest, FullDiskIsReported) {
  // This Linux device can be opened, but writing to it fails as on a full disk.
  Qv_Output_Driver("picture", qk_filename, "/dev/full", CMDEND);
  write(make_picture(10, 2));
  EXPECT_EQ(reports(), "OUTERR_FILE_WRITE OUTERR_OD_CLOSE");
}

TEST_F(GifTest, DamagedFilesAreReported) {
  const Picture picture = make_picture(60, 40);
  write(picture);
  const Bytes whole = read_file(file());

  // What has not been lost is still there.
  write_file(file(), Bytes(whole.begin(), whole.end() - 500));
  const Bytes pixels = read_back(qv::tok::GIF, file()), expected = picture.rgb();
  ASSERT_EQ(pixels.size(), expected.size());
  // 3000 bytes are the first 1000 of 2400 pixels, which lie well before the cut.
  EXPECT_TRUE(std::equal(pixels.begin(), pixels.begin() + 3000, expected.begin()));
  EXPECT_EQ(reports(), "ERR_GIF_BAD_EOF");

  read_damaged_copies(qv::tok::GIF, file());
}

}  // namespace
