// TARGA files, written through the output drivers and read back here and by other programs.
#include "image/formats/targa.h"

#include <cstdlib>
#include <filesystem>

#include "image_files.h"

namespace {

using qv::g_scene;

/// Flat areas, gradients and noise, so that all kinds of packets occur.
Picture make_picture(int width, int height) {
  Picture picture = {width, height, {}};
  // A fixed start and wrapping unsigned arithmetic give the same picture in each run, so a failure
  // can be repeated.
  unsigned noise = 1;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      noise = noise * 1664525 + 1013904223;
      // The top eight bits divided by 255 give a level that an eight-bit channel holds exactly.
      const float level = static_cast<float>(noise >> 24) / 255;
      const float across = static_cast<float>(x) / static_cast<float>(width);
      // Four equal pixels and three varying ones take turns, which mixes runs with single pixels;
      // row 1 is flat throughout and gives runs of the greatest length.
      const bool flat = x % 7 < 4 || y == 1;
      picture.pixels.push_back(flat ? QvRgba{1, 0.5f, 0, 1} : QvRgba{level, across, 0.25f, level});
    }
  }
  return picture;
}

// Points the targa driver at a file in the test's own directory. Tests put rows out through the
// driver, then compare the file with the picture by means of read_back() or convert().
class TargaTest : public LibraryTest {
 protected:
  TargaTest() {
    Qv_Output_Driver("targa", qk_file, qk_targa, CMDSEP, qk_filename, file().c_str(), CMDEND);
    // The tests write the same file repeatedly and cannot answer a question.
    g_scene->opt.confirm_overwrites = false;
  }
  // Closes a device that a failed check or a thrown report left open. After most tests there is
  // none, so closing has to work then as well.
  ~TargaTest() override { qv::close_output_device(); }

  std::string file() const { return path("picture.tga"); }

  // The render state is started with the size first, then the device is opened. The result is
  // false if the device refuses.
  static bool open(int width, int height) {
    const qv::SizeRules size(width, height);
    qv::start_render_state(size.decide(), qv::tok::DEBUG, false);
    return qv::open_output_device(qv::g_scene->opt, size);
  }
  /// Puts out a row as it is.
  static void put_out(int row, const QvRgba *line) {
    // The width comes from the open device, so open() must have succeeded and the line must hold
    // that many pixels.
    qv::ImageRow pixels(qv::output_size().width);
    for (int x = 0; x < qv::output_size().width; ++x) pixels.set(x, line[x]);
    qv::output_row(row, pixels);
  }
  static void write(const Picture &picture, bool bottom_first = false) {
    // Leaves only this function on failure; the calling test goes on and fails at its own
    // comparison.
    ASSERT_TRUE(open(picture.width, picture.height));
    for (int i = 0; i < picture.height; ++i) {
      const int row = bottom_first ? i : picture.height - 1 - i;  // from the bottom
      // Rows count from the bottom while the picture stores its top line first. With a height of
      // 5, row 4 starts at pixel 0 and row 0 at 4 times the width.
      put_out(row, &picture.pixels[(picture.height - 1 - row) * picture.width]);
    }
    qv::flush_output_device();
    qv::close_output_device();
  }

  /// All pixels as the library reads them, the top row first, their channels side by side; empty
  /// after a failure.
  static Bytes read_back(const std::string &path, qv::ImageInfo *info = nullptr) {
    const auto reader = qv::ImageReader::read_image_header(
        qv::tok::TARGA, path, qv::File(std::fopen(path.c_str(), "rb")), path);
    if (!reader) return {};
    const int width = reader->info().width, channels = reader->info().channels;
    if (info) *info = reader->info();
    // Four planes are handed over whatever the file has; only as many as it has channels are
    // collected below.
    std::vector<Bytes> planes(4, Bytes(width));
    Bytes pixels;
    for (int y = 0; y < reader->info().height; ++y) {
      if (!reader->read_image_row(
              {planes[0].data(), planes[1].data(), planes[2].data(), planes[3].data()})) {
        return {};
      }
      Bytes row;
      for (int x = 0; x < width; ++x) {
        for (int c = 0; c < channels; ++c) row.push_back(planes[c][x]);
      }
      // Files stored from the bottom up have each new row put in front, so the result starts with
      // the top row either way.
      pixels.insert(reader->info().bottom_up ? pixels.begin() : pixels.end(), row.begin(),
                    row.end());
    }
    return pixels;
  }

  /// The pixel bytes of a binary PNM or PAM file that another program makes of ours.
  Bytes convert(const std::string &command, size_t size) const {
    const std::string out = path("out.pnm");
    if (std::system((command + " > " + out + " 2> /dev/null").c_str()) != 0) return {};
    const Bytes bytes = read_file(out);
    // Takes the pixels from the end, so the length of the text header does not matter. A file that
    // is too short gives an empty result, which fails the comparison.
    return bytes.size() < size ? Bytes()
                               : Bytes(bytes.end() - static_cast<long>(size), bytes.end());
  }
};

TEST_F(TargaTest, OtherProgramsReadTheSamePixels) {
  ASSERT_TRUE(has_program("tgatoppm"));
  for (const char *compression : {"compression=on", "compression=off"}) {
    Qv_Output_Driver("targa", qk_optionstring, compression, CMDEND);
    // One pixel, one more than the 128 that a packet can hold, and a row that needs many packets.
    for (const int width : {1, 129, 3000}) {
      SCOPED_TRACE(testing::Message() << compression << " width " << width);
      const Picture picture = make_picture(width, 5);
      const Bytes colours = picture.bytes(0, 3), alphas = picture.bytes(3, 1);
      Qv_Output_Driver("targa", qk_mode, qk_rgb, CMDEND);
      write(picture);
      EXPECT_TRUE(convert("tgatoppm " + file(), colours.size()) == colours);
      Qv_Output_Driver("targa", qk_mode, qk_rgba, CMDEND);
      write(picture);
      EXPECT_TRUE(convert("tgatoppm " + file(), colours.size()) == colours);
      // Sends the alpha channel instead of the colours to standard output.
      EXPECT_TRUE(convert("tgatoppm --alphaout=- " + file(), alphas.size()) == alphas);
      Qv_Output_Driver("targa", qk_mode, qk_a, CMDEND);
      write(picture);
      // The alpha values were written as a grey picture; ppmtopgm makes sure of one byte per pixel
      // for the comparison.
      EXPECT_TRUE(convert("tgatoppm " + file() + " | ppmtopgm", alphas.size()) == alphas);
    }
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(TargaTest, ReadsWhatItWrites) {
  const Picture picture = make_picture(300, 4);
  const struct {
    QdToken mode;
    int channels;
    Bytes pixels;
  } kCases[] = {{qk_rgb, 3, picture.bytes(0, 3)}, {qk_rgba, 4, picture.bytes(0, 4)}};
  for (const auto &test : kCases) {
    Qv_Output_Driver("targa", qk_mode, test.mode, CMDEND);
    // The order in which rows are put out must not show in the file: both ways it holds the top
    // row first.
    for (const bool bottom_first : {false, true}) {
      write(picture, bottom_first);
      qv::ImageInfo info;
      EXPECT_TRUE(read_back(file(), &info) == test.pixels);
      EXPECT_EQ(info.channels, test.channels);
      EXPECT_FALSE(info.bottom_up);
    }
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(TargaTest, ReadsFilesOfOtherPrograms) {
  ASSERT_TRUE(has_program("pamtotga"));
  const Picture picture = make_picture(133, 6);
  const Bytes colours = picture.bytes(0, 3);
  const std::string header = "P6\n133 6\n255\n";
  Bytes ppm(header.begin(), header.end());
  ppm.insert(ppm.end(), colours.begin(), colours.end());
  write_file(path("in.ppm"), ppm);
  for (const std::string options : {"-rgb", "-rgb -norle", "-cmap", "-cmap -norle"}) {
    SCOPED_TRACE(options);
    // A colour map has room for 256 colours at most, so the picture is reduced to 200 before
    // pamtotga gets it.
    const std::string in =
        options[1] == 'c' ? "pnmquant 200 " + path("in.ppm") : "cat " + path("in.ppm");
    // The reduction changes colours, so tee keeps what pamtotga was really given, and the expected
    // pixels come from there.
    const std::string command = in + " 2> /dev/null | tee " + path("same.ppm") + " | pamtotga " +
                                options + " > " + path("other.tga") + " 2> /dev/null";
    ASSERT_EQ(std::system(command.c_str()), 0);
    const Bytes source = read_file(path("same.ppm"));
    const Bytes expected(source.end() - static_cast<long>(colours.size()), source.end());
    EXPECT_TRUE(read_back(path("other.tga")) == expected);
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(TargaTest, ExtensionDescribesThePicture) {
  // A line of the description has room for 80 characters and a closing zero. The 80 x fill the
  // first, so the rest has to start 81 bytes further on.
  const std::string description = std::string(80, 'x') + "second line";
  const std::string option = "imagedescription=" + description;
  const float gamma = 2.3f;
  Qv_Output_Driver("targa", qk_optionstring, option.c_str(), CMDSEP, qk_displaygamma, &gamma,
                   CMDSEP, qk_mode, qk_rgba, CMDEND);
  write(make_picture(3, 2));
  const Bytes bytes = read_file(file());
  ASSERT_GT(bytes.size(), 521u);
  // The extension of 495 bytes lies right before the footer, which is the last 26 bytes of the
  // file.
  const uint8_t *extension = &bytes[bytes.size() - 26 - 495];
  EXPECT_EQ(std::string(bytes.end() - 18, bytes.end() - 1), "TRUEVISION-XFILE.");
  EXPECT_EQ(extension[0] | extension[1] << 8, 495);
  EXPECT_EQ(std::string(reinterpret_cast<const char *>(extension + 43 + 81)), "second line");
  EXPECT_EQ(extension[478], 22);  // 2.3f lies below 2.3
  EXPECT_EQ(extension[494], 4);
  // Two of the offset's bytes are enough, as a file of 3 x 2 pixels is far shorter than 65536
  // bytes.
  const size_t row_table = extension[490] | extension[491] << 8;
  EXPECT_EQ(bytes[row_table], 18);  // the first row follows the header
  EXPECT_EQ(bytes[17], 0x28);
}

TEST_F(TargaTest, PacketsAreSplitAsOthersExpect) {
  // The high bit of a packet's first byte marks a run, and the other seven hold the length less
  // one: 0x82 is a run of three, 0x01 two single pixels. The 300 equal ones split into 128, 128
  // and 44, and 0xab is 0x80 + 43. In the second case the last pixel gets a packet of its own.
  const struct {
    Bytes row, packed;
  } kCases[] = {
      {{5, 5, 5, 7, 8, 9, 9}, {0x82, 5, 0x01, 7, 8, 0x81, 9}},
      {{1, 2, 3}, {0x01, 1, 2, 0x00, 3}},
      {Bytes(300, 4), {0xff, 4, 0xff, 4, 0xab, 4}},
  };
  for (const auto &test : kCases) {
    // Twice the length is enough even if each one-byte pixel had its own packet.
    Bytes packed(2 * test.row.size());
    packed.resize(
        qv::write_targa_runs(test.row.data(), packed.data(), static_cast<int>(test.row.size()), 1));
    EXPECT_EQ(packed, test.packed);
  }
}

TEST_F(TargaTest, SmallPixelsAndPacketsAcrossRows) {
  // 2 x 2 pixels of 16 bits, bottom row first: a run of three and one more.
  write_file(file(), {0,    0,    10,   0,    0,    0,   0, 0, 0, 0, 0, 0, 2, 0, 2, 0, 16, 0,  //
                      0x82, 0x1f, 0x7c, 0x00, 0xe0, 0x03});
  qv::ImageInfo info;
  const Bytes pixels = read_back(file(), &info);
  // The run of three covers the bottom row and the first pixel of the top one, so the reader has
  // to carry the rest of a packet into the next row. Five bits of 31 become 31 * 8 = 248, not 255.
  EXPECT_EQ(pixels, (Bytes{248, 0, 248, 0, 248, 0, 248, 0, 248, 248, 0, 248}));
  EXPECT_TRUE(info.bottom_up);

  // A colour map that begins at 250 and runs past the last index.
  Bytes mapped = {0, 1, 1, 250, 0, 10, 0, 24, 0, 0, 0, 0, 1, 0, 1, 0, 8, 0x20};
  // Entries are stored as blue, green, red. The pixel 252 is the third entry of a map that begins
  // at 250, so its blue is 2 and its red 100.
  for (uint8_t i = 0; i < 10; ++i) mapped.insert(mapped.end(), {i, 0, 100});
  mapped.push_back(252);
  write_file(file(), mapped);
  EXPECT_EQ(read_back(file()), (Bytes{100, 0, 2}));
  EXPECT_EQ(reports(), "");
}

TEST_F(TargaTest, FullDiskIsReported) {
  if (!std::filesystem::exists("/dev/full")) GTEST_SKIP() << "there is no /dev/full";
  Qv_Output_Driver("targa", qk_filename, "/dev/full", CMDEND);
  // So small a picture fits into the buffers, and the failure shows when the file is flushed and
  // closed. The larger one below fails while rows are still put out, which throws.
  write(make_picture(10, 2));
  EXPECT_EQ(reports(), "OUTERR_FILE_WRITE OUTERR_OD_CLOSE");
  EXPECT_THROW(write(make_picture(3000, 20)), FatalReport);
  EXPECT_EQ(reports(), "OUTERR_FILE_WRITE OUTERR_OD_SL");
}

TEST_F(TargaTest, MissingRowsAreBlackAndReported) {
  const Picture picture = make_picture(5, 3);
  ASSERT_TRUE(open(5, 3));
  // The middle of three rows: its pixels start at 5 in the picture. The rows above and below are
  // left out.
  put_out(1, &picture.pixels[5]);
  qv::close_output_device();
  EXPECT_EQ(reports(), "OUTERR_OD_CLOSE");
  Bytes expected = picture.bytes(0, 3);
  // Five pixels of three bytes make 15 bytes per row, so this blackens the top row and the next
  // line the bottom one.
  std::fill(expected.begin(), expected.begin() + 15, 0);
  std::fill(expected.end() - 15, expected.end(), 0);
  EXPECT_EQ(read_back(file()), expected);
}

TEST_F(TargaTest, OptionsThatDoNotFitAreReported) {
  Qv_Output_Driver("targa", qk_optionstring, "nonsense=1,colormaplength=300,compression=off",
                   CMDEND);
  // Set in the driver's record directly, so that it is the opening of the device that has to
  // refuse the mode.
  g_scene->output_drivers.find("targa")->record.mode = qk_rgbz;
  EXPECT_FALSE(open(2, 2));
  EXPECT_EQ(reports(),
            "ERR_OD_BADTOKEN ERR_OD_BADDATA OUTERR_OD_SETOPTIONS ERR_OD_BPM OUTERR_OD_INIT");
}

TEST_F(TargaTest, OptionsOfAnImageUnderWayStay) {
  Qv_Output_Driver("targa", qk_optionstring, "compression=off", CMDEND);
  const Picture picture = make_picture(9, 2);
  ASSERT_TRUE(open(9, 2));
  // The image has been opened without compression, and its rows must stay that way; the new option
  // is for the next image.
  Qv_Output_Driver("targa", qk_optionstring, "compression=on", CMDEND);
  for (int row = 1; row >= 0; --row) put_out(row, &picture.pixels[(1 - row) * 9]);
  qv::close_output_device();
  EXPECT_TRUE(read_back(file()) == picture.bytes(0, 3));
  EXPECT_EQ(reports(), "");
}

TEST_F(TargaTest, ReducedColoursKeepAFlatPicture) {
  Picture picture = {6, 2, {}};
  // Red takes two values and blue two, while green stays at 1. That makes exactly the four colours
  // asked for below, so the reduction has nothing to lose.
  for (int i = 0; i < 12; ++i)
    picture.pixels.push_back({i % 2 ? 1.0f : 0.0f, 1, i > 4 ? 1.0f : 0, 1});
  const QdInt colours = 4;
  Qv_Output_Driver("targa", qk_imagequantize, qk_enabled, qk_on, qk_numcolors, &colours, CMDEND);
  write(picture);
  EXPECT_EQ(read_back(file()), picture.bytes(0, 3));
}

TEST_F(TargaTest, DamagedFilesAreRefused) {
  // One pixel of 24 bits, valid but for the pixel itself. Each case changes one byte: the depth,
  // the high byte of the width (33 * 256 + 1 = 8449), the width, the height, the kind of image, or
  // the length of a text that is not there.
  const Bytes header = {0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 24, 0};
  const struct {
    size_t place;
    uint8_t value;
    const char *report;
  } kCases[] = {{16, 33, "ERR_TARGA_BAD1"}, {13, 33, "ERR_TARGA_BAD2"},
                {12, 0, "ERR_TARGA_BAD2"},  {14, 0, "ERR_TARGA_BAD3"},
                {2, 8, "ERR_TARGA_BAD4"},   {0, 9, "ERR_TARGA_READ_ERR"}};
  for (const auto &test : kCases) {
    Bytes damaged = header;
    damaged[test.place] = test.value;
    write_file(file(), damaged);
    EXPECT_TRUE(read_back(file()).empty());
    EXPECT_EQ(reports(), std::string(test.report) + " ERR_TXTR_FILE_DECODE");
  }
  // This header is accepted and the first row fails, so the second report differs from the one
  // above.
  write_file(file(), header);  // no pixels
  EXPECT_TRUE(read_back(file()).empty());
  EXPECT_EQ(reports(), "ERR_TARGA_READ_ERR ERR_FILE_READ");

  // Whatever happens to a file, the worst is a report.
  write(make_picture(40, 6));
  const Bytes whole = read_file(file());
  unsigned noise = 7;
  // Cuts the file to each length in steps of three and flips up to three bits. Places are picked
  // below size, so the whole file must have at least 597 bytes; keep that in mind when changing
  // the picture.
  for (size_t size = 0; size < 600; size += 3) {
    Bytes damaged(whole.begin(), whole.begin() + static_cast<long>(std::min(size, whole.size())));
    for (int flips = 0; flips < 3 && size > 0; ++flips) {
      noise = noise * 1664525 + 1013904223;
      // The top three bits of the noise choose one of the eight bits, other bits of it choose the
      // byte.
      damaged[(noise >> 8) % size] ^= static_cast<uint8_t>(1 << (noise >> 29));
    }
    write_file(file(), damaged);
    read_back(file());
  }
  for (const Reported &report : take_reports()) EXPECT_LT(report.severity, 5) << report.message;
}

}  // namespace
