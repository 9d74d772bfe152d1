// JPEG files, written through the output drivers and read back here and by other programs.
#include <cmath>

#include "image_files.h"
#include "image_mutation.h"

namespace {

/// Soft changes, which the format keeps well.
Picture make_picture(int width, int height) {
  Picture picture = {width, height, {}};
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const float across = static_cast<float>(x) / static_cast<float>(width);
      // The 100 keeps green nearly even in low pictures: with 3 rows it reaches only 2 / 103.
      const float up = static_cast<float>(y) / static_cast<float>(height + 100);
      picture.pixels.push_back({across, up, 0.5f + 0.4f * std::sin(6 * across), 1 - across * up});
    }
  }
  return picture;
}

/// The peak signal-to-noise ratio in decibels; 0 when the sizes differ.
double psnr(const Bytes &a, const Bytes &b) {
  // Two empty inputs give 0 as well, so a picture that could not be read fails every lower bound.
  if (a.size() != b.size() || a.empty()) return 0;
  // Keeps equal pictures from dividing by zero.
  double squares = 1e-9;
  for (size_t i = 0; i < a.size(); ++i) squares += (a[i] - b[i]) * (a[i] - b[i]);
  // If each byte is off by 3, squares is 9 for each byte and the result 10 * log10(65025 / 9),
  // about 38.6. A bound of 38 thus allows a typical error of about 3 levels, 36 one of about 4.
  return 10 * std::log10(255 * 255 * static_cast<double>(a.size()) / squares);
}

class JpegTest : public ImageFileTest {
 protected:
  JpegTest() : ImageFileTest("jpeg") {}
};

TEST_F(JpegTest, EveryProgramReadsThePicture) {
  const std::string commands[] = {"djpeg -pnm " + file(),
                                  "ffmpeg -i " + file() + " -f image2pipe -c:v ppm -",
                                  "gm convert jpeg:" + file() + " ppm:-"};
  // The format has no alpha channel, so both modes must give the same three channels.
  for (const QdToken mode : {qk_rgb, qk_rgba}) {
    Qv_Output_Driver("picture", qk_mode, mode, CMDEND);
    // From a single pixel to a row far longer than Qv_Image_Save would take.
    for (const auto &[width, height] : {std::pair(1, 1), {133, 101}, {30001, 3}}) {
      const Picture picture = make_picture(width, height);
      const Bytes expected = picture.rgb();
      write(picture);
      EXPECT_GT(psnr(read_back(qv::tok::JPEG, file()), expected), 38) << width;
      for (const std::string &command : commands) {
        ASSERT_TRUE(has_program(command));
        EXPECT_GT(psnr(output_of(command, expected.size()), expected), 36) << command << width;
      }
    }
  }
  const Picture picture = make_picture(101, 57);
  // Alpha alone is written as a picture of one channel, compared with channel 3 of the source.
  Qv_Output_Driver("picture", qk_mode, qk_a, CMDEND);
  write(picture);
  qv::ImageInfo info;
  EXPECT_GT(psnr(read_back(qv::tok::JPEG, file(), &info), picture.bytes(3, 1)), 40);
  EXPECT_EQ(info.channels, 1);
  EXPECT_EQ(reports(), "");
}

TEST_F(JpegTest, ReadsFilesOfOtherPrograms) {
  const Picture picture = make_picture(133, 90);
  const std::string in = path("in.ppm"), out = path("out.jpg");
  write_ppm(in, 133, 90, picture.rgb());
  // The change to CMYK alters the colours, so the judge for this file is another decoder's output
  // and not the picture itself. The greyscale file likewise is held against ppmtopgm, with one
  // byte for each pixel.
  const std::string cmyk = "gm convert -quality 95 -colorspace CMYK " + in + " jpeg:-";
  const struct {
    std::string command;
    Bytes expected;
  } kCases[] = {
      {"cjpeg -quality 95 " + in, picture.rgb()},
      {"cjpeg -quality 95 -progressive -restart 1 " + in, picture.rgb()},
      {"cjpeg -quality 95 -grayscale " + in, output_of("ppmtopgm " + in, 133 * 90)},
      {cmyk, output_of(cmyk + " | djpeg -pnm", picture.rgb().size())},
  };
  for (const auto &test : kCases) {
    ASSERT_TRUE(has_program(test.command));
    ASSERT_EQ(std::system((test.command + " > " + out).c_str()), 0) << test.command;
    EXPECT_GT(psnr(read_back(qv::tok::JPEG, out), test.expected), 38) << test.command;
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(JpegTest, TwoImagesAtOnce) {
  const Picture pictures[] = {make_picture(70, 30), make_picture(31, 30)};
  const std::string paths[] = {file(), path("second")};
  std::unique_ptr<qv::ImageReader> readers[2];
  Bytes planes[2];
  for (int i = 0; i < 2; ++i) {
    Qv_Output_Driver("picture", qk_filename, paths[i].c_str(), CMDEND);
    write(pictures[i]);
    // The reader takes over the open file. The first one stays open while the driver writes the
    // second picture.
    readers[i] = qv::ImageReader::read_image_header(
        qv::tok::JPEG, "", qv::File(std::fopen(paths[i].c_str(), "rb")), "");
    planes[i].resize(3 * pictures[i].width);
  }
  double squares = 0;
  // Rows are read from both files in turn, so decoders that shared any state would disturb each
  // other; the widths differ to make that visible.
  for (int y = 0; y < 30; ++y) {
    for (int i = 0; i < 2; ++i) {
      const int width = pictures[i].width;
      uint8_t *red = planes[i].data();
      // These files have three channels, so there is no plane for alpha.
      ASSERT_TRUE(readers[i]->read_image_row({red, red + width, red + 2 * width, nullptr}));
      const Bytes expected = pictures[i].bytes(0, 1);
      for (int x = 0; x < width; ++x) squares += std::pow(red[x] - expected[y * width + x], 2);
    }
  }
  // The mean square error of red over all (70 + 31) * 30 samples, which corresponds to about 38
  // decibels.
  EXPECT_LT(squares / (101 * 30), 10);
  EXPECT_EQ(reports(), "");
}

TEST_F(JpegTest, OptionsShapeTheFile) {
  const Picture picture = make_picture(200, 200);
  const auto size = [&](const char *options) {
    set_options(options);
    write(picture);
    return read_file(file()).size();
  };
  const size_t usual = size("imagequality=75");
  EXPECT_EQ(size(""), usual);
  // Values outside 0 to 100 are taken as the nearest limit.
  EXPECT_EQ(size("imagequality=150"), size("imagequality=100"));
  EXPECT_EQ(size("imagequality=-5"), size("imagequality=0"));
  EXPECT_LT(size("imagequality=0"), usual);
  EXPECT_GT(size("imagequality=100"), usual);
  // Longer than one marker can be.
  const std::string note(70000, 'n');
  // The length field of a marker has 16 bits and counts its own two bytes, which leaves 65533 for
  // text. The note therefore needs two markers, each with 4 bytes of marker and length: 2 * 4 = 8.
  EXPECT_EQ(size(("imagequality=75,imagedescription=" + note).c_str()), usual + 70000 + 8);
  EXPECT_EQ(reports(), "");

  // A value that is no number is reported, but the picture is still written.
  set_options("imagequality=high");
  write(make_picture(2, 2));
  EXPECT_EQ(reports(), "ERR_OD_BADDATA OUTERR_OD_SETOPTIONS");
  const QdInt colours = 16;
  set_options("imagequality=75");
  // The driver refuses a reduced set of colours, so the device does not open. The quality is valid
  // again by now and adds no report.
  Qv_Output_Driver("picture", qk_imagequantize, qk_enabled, qk_on, qk_numcolors, &colours, CMDEND);
  EXPECT_FALSE(open(2, 2));
  EXPECT_EQ(reports(), "ERR_OD_B8Q OUTERR_OD_INIT");
}

TEST_F(JpegTest, ImageWithoutAllRowsIsNotFinished) {
  const Picture picture = make_picture(50, 40);
  ASSERT_TRUE(open(50, 40));
  // Rows count from the bottom: 39 is the top one, at the start of the pixels. Rows 3 to 0 never
  // come.
  for (int row = 39; row > 3; --row) {
    put_out(row, &picture.pixels[(39 - row) * 50]);
  }
  qv::close_output_device();
  EXPECT_EQ(reports(), "OUTERR_OD_CLOSE");
  const Bytes bytes = read_file(file());
  // 0xFF 0xD9 is the marker that ends a JPEG file; without it other programs can tell that the
  // picture is incomplete.
  EXPECT_FALSE(bytes.size() > 2 && bytes.back() == 0xD9 && bytes.end()[-2] == 0xFF);
}

TEST_F(JpegTest, FullDiskIsFatal) {
  if (!std::ifstream("/dev/full")) GTEST_SKIP() << "there is no /dev/full";
  Qv_Output_Driver("picture", qk_filename, "/dev/full", CMDEND);
  EXPECT_THROW(write(make_picture(10, 2)), FatalReport);
  EXPECT_EQ(reports(), "FATAL_JPEG_WRITE");
  EXPECT_THROW(write(make_picture(1000, 1000)), FatalReport);
  // The exception can leave write() before its own close, so the device is closed here, which adds
  // the last two reports.
  qv::close_output_device();
  EXPECT_EQ(reports(), "FATAL_JPEG_WRITE OUTERR_FILE_WRITE OUTERR_OD_CLOSE");
  Qv_Output_Driver("picture", qk_filename, file().c_str(), CMDEND);
  // After both failures the same driver must work again with a real file.
  write(make_picture(10, 2));
  EXPECT_EQ(reports(), "");
}

TEST_F(JpegTest, DamagedFilesAreReported) {
  // Neither input starts like a JPEG file. The reader behind read_back() reports an error and
  // gives nothing, while Qv_Image_Load makes the same file a fatal report.
  for (const Bytes &bytes : {Bytes{}, Bytes{'G', 'I', 'F'}}) {
    write_file(file(), bytes);
    EXPECT_TRUE(read_back(qv::tok::JPEG, file()).empty());
    EXPECT_EQ(reports(), "ERR_TXTR_FILE_DECODE");
    QdImageLoadInfo image;
    QdInt status;
    EXPECT_THROW(
        Qv_Image_Load(&image, nullptr, &status, qk_readheader, qk_jpeg, file().c_str(), CMDEND),
        FatalReport);
    EXPECT_EQ(reports(), "FATAL_JPEG_READ");
  }

  write(make_picture(60, 50));
  read_damaged_copies(qv::tok::JPEG, file());
  ASSERT_TRUE(has_program("cjpeg"));
  write_ppm(path("in.ppm"), 60, 50, make_picture(60, 50).rgb());
  // Takes the place of the driver's file, so that progressive data is damaged as well.
  ASSERT_EQ(std::system(("cjpeg -progressive " + path("in.ppm") + " > " + file()).c_str()), 0);
  read_damaged_copies(qv::tok::JPEG, file());
}

}  // namespace
