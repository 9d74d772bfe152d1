// BMP files, written through the output drivers and read back here and by other programs.
#include "image_files.h"
#include "image_mutation.h"

namespace {

/// Colours of a palette with room for 256 entries, which come through unchanged; alphas of all
/// kinds.
Picture make_picture(int width, int height) {
  Picture picture = {width, height, {}};
  for (int i = 0; i < width * height; ++i) {
    // Red takes 6 levels, green 7 and blue 6, which makes 252 colours at most. Red changes with
    // each pixel, green after five and blue with each row. Alpha counts through all 256 values.
    picture.pixels.push_back({static_cast<float>(i % 6) / 5, static_cast<float>(i / 5 % 7) / 6,
                              static_cast<float>(i / width % 6) / 5,
                              static_cast<float>(i % 256) / 255});
  }
  return picture;
}

class BmpTest : public ImageFileTest {
 protected:
  BmpTest() : ImageFileTest("bmp") {}
};

TEST_F(BmpTest, EveryProgramReadsTheSamePixels) {
  // Each command turns the file into a PPM on its standard output, so all can be compared with the
  // same pixels.
  const std::string commands[] = {"bmptopnm " + file(),
                                  "ffmpeg -f bmp_pipe -i " + file() + " -f image2pipe -c:v ppm -",
                                  "gm convert bmp:" + file() + " ppm:-"};
  for (const char *options : {"colormaplength=0", "colormaplength=256"}) {
    set_options(options);
    // Rows in a BMP file are filled up to a multiple of four bytes. A row of 134 pixels needs two
    // more bytes, both at one byte a pixel and at three. The list also has the smallest picture
    // and a very wide one.
    for (const auto &[width, height] : {std::pair(1, 1), {3, 2}, {134, 10}, {30001, 2}}) {
      const Picture picture = make_picture(width, height);
      for (const bool bottom_first : {false, true}) {
        // The rows are handed over in either order, and the file must show the same picture. The
        // commands below see the file of the second pass, bottom row first.
        write(picture, bottom_first);
        EXPECT_EQ(read_back(qv::tok::BMP, file()), picture.rgb()) << options << " " << width;
      }
      for (const std::string &command : commands) {
        ASSERT_TRUE(has_program(command));
        if (command[0] == 'g' && width == 1) continue;  // it refuses files of less than 64 bytes
        EXPECT_TRUE(output_of(command, picture.rgb().size()) == picture.rgb())
            << command << " " << options << " " << width;
      }
    }
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(BmpTest, AlphaIsWritten) {
  const Picture picture = make_picture(37, 8);
  // Takes one component for each pixel, starting at the fourth, the alpha.
  const Bytes alphas = picture.bytes(3, 1);
  Qv_Output_Driver("picture", qk_mode, qk_a, CMDEND);
  write(picture);
  Bytes grey;
  // With alpha alone the file reads back as a grey picture, so each alpha is expected three times.
  for (const uint8_t alpha : alphas) grey.insert(grey.end(), 3, alpha);
  EXPECT_EQ(read_back(qv::tok::BMP, file()), grey);

  Qv_Output_Driver("picture", qk_mode, qk_rgba, CMDEND);
  write(picture);
  const Bytes bytes = read_file(file());
  // 66 bytes stand before the pixels, which take four bytes each. Rows of whole pixels then need
  // no filling.
  ASSERT_EQ(bytes.size(), 66u + 4 * 37 * 8);
  Bytes pixels;
  for (int i = 0; i < 37 * 8; ++i) {
    // The file has the bottom row first and blue before red. Pixel 0 of the picture is in the last
    // of the 8 rows, at 66 + 4 * 7 * 37 = 1102.
    const uint8_t *pixel = &bytes[66 + 4 * ((7 - i / 37) * 37 + i % 37)];
    pixels.insert(pixels.end(), {pixel[2], pixel[1], pixel[0], pixel[3]});
  }
  EXPECT_EQ(pixels, picture.bytes(0, 4));
  ASSERT_TRUE(has_program("bmptopnm"));
  EXPECT_EQ(output_of("bmptopnm " + file(), picture.rgb().size()), picture.rgb());
}

TEST_F(BmpTest, ReducedColours) {
  // The picture has no more than 252 colours, so a reduction to 256 must leave all pixels as they
  // are.
  const QdInt colours = 256;
  Qv_Output_Driver("picture", qk_imagequantize, qk_enabled, qk_on, qk_numcolors, &colours, CMDEND);
  const Picture picture = make_picture(133, 50);
  write(picture);
  EXPECT_TRUE(read_back(qv::tok::BMP, file()) == picture.rgb());
  ASSERT_TRUE(has_program("bmptopnm"));
  EXPECT_TRUE(output_of("bmptopnm " + file(), picture.rgb().size()) == picture.rgb());
  EXPECT_EQ(reports(), "");
}

TEST_F(BmpTest, ReadsFilesOfOtherPrograms) {
  ASSERT_TRUE(has_program("ppmtobmp"));
  const std::string in = path("in.ppm"), same = path("same.ppm"), out = path("out.bmp");
  for (const char *system : {"-windows", "-os2"}) {
    // "0" stands for a file without reduction, written with 24 bits for a pixel.
    for (const std::string colours : {"2", "16", "256", "0"}) {
      // With two colours a pixel can take one bit. 133 pixels then end with five bits in the 17th
      // byte, and a width of 1 leaves nearly the whole row as filling.
      for (const int width : {1, 133}) {
        const Picture picture = make_picture(width, 9);
        write_ppm(in, width, 9, picture.rgb());
        const std::string reduce = colours == "0" ? "cat " : "pnmquant " + colours + " ";
        const std::string depth = colours == "0" ? " -bpp=24 " : " ";
        const std::string command =
            reduce + in + " > " + same + " && ppmtobmp " + system + depth + same + " > " + out;
        // The brackets make the redirection hold for both commands in the chain.
        ASSERT_EQ(std::system(("(" + command + ") 2> /dev/null").c_str()), 0) << command;
        // The expected pixels come from the reduced copy and not from the picture, because
        // pnmquant may change colours.
        const Bytes expected = output_of("ppmtoppm < " + same, picture.rgb().size());
        EXPECT_TRUE(read_back(qv::tok::BMP, out) == expected) << command;
      }
    }
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(BmpTest, AbortedRenderLeavesTheHeader) {
  const Picture picture = make_picture(5, 3);
  ASSERT_TRUE(open(5, 3));
  // Only two of the three rows are put out before the abort.
  put_out(2, picture.pixels.data());
  qv::g_render_state.abort_request = 1;
  qv::close_output_device();
  // The request is global and would reach later renders if it stayed set.
  qv::g_render_state.abort_request = 0;
  // No pixels are left in the file, not even those of the two rows that were put out.
  EXPECT_EQ(read_file(file()).size(), 58u);
  EXPECT_EQ(reports(), "");
}

TEST_F(BmpTest, FullDiskIsReported) {
  // This device can be opened like a file, but writing to it fails for want of space. Systems
  // without it skip the test.
  if (!std::ifstream("/dev/full")) GTEST_SKIP() << "there is no /dev/full";
  Qv_Output_Driver("picture", qk_filename, "/dev/full", CMDEND);
  write(make_picture(10, 2));
  EXPECT_EQ(reports(), "OUTERR_FILE_WRITE OUTERR_OD_CLOSE");
}

TEST_F(BmpTest, DamagedFilesAreRefused) {
  write(make_picture(3, 2));
  const Bytes whole = read_file(file());
  // Each case lays its bytes over a good file at `place` and names the report that must follow.
  // Numbers in the header have their low byte first: a 1 at place 20 adds 65536 to the width,
  // which starts at 18, and the four bytes at 22 make the height the lowest 32-bit number.
  const struct {
    size_t place;
    Bytes bytes;
    const char *report;
  } kCases[] = {
      {0, {'X'}, "ERR_BMP_READ2"},    {14, {108}, "ERR_BMP_READ3"},
      {14, {44}, "ERR_BMP_READ7"},    {26, {2}, "ERR_BMP_READ4"},
      {28, {32}, "ERR_BMP_READ5"},    {30, {1}, "ERR_BMP_READ6"},
      {10, {50}, "ERR_BMP_READ9"},    {46, {255, 255, 255, 255}, "ERR_BMP_READ11"},
      {10, {0, 1}, "ERR_BMP_READ11"}, {18, {0}, "ERR_IMAGE_SIZE"},
      {20, {1}, "ERR_IMAGE_SIZE"},    {22, {0, 0, 0, 128}, "ERR_IMAGE_SIZE"},
  };
  for (const auto &test : kCases) {
    // Starts from the good file each time, so that a case has no damage but its own.
    Bytes damaged = whole;
    std::copy(test.bytes.begin(), test.bytes.end(), damaged.begin() + test.place);
    write_file(file(), damaged);
    EXPECT_TRUE(read_back(qv::tok::BMP, file()).empty());
    // The reader's own report comes first, then the general one that the file could not be
    // decoded.
    EXPECT_EQ(reports(), std::string(test.report) + " ERR_TXTR_FILE_DECODE");
  }
  // The last case left a damaged file, so the good one is put back before copies of it are
  // damaged.
  write_file(file(), whole);
  read_damaged_copies(qv::tok::BMP, file());
  // A second file, made with a short palette, takes the damaged copies through another form of the
  // data.
  set_options("colormaplength=16");
  write(make_picture(20, 9));
  read_damaged_copies(qv::tok::BMP, file());
}

}  // namespace
