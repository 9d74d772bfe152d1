// TIFF files, written through the output drivers and read back here and by other programs.
#include <sys/resource.h>
#include <tiffio.h>

#include <csignal>

#include "image_files.h"
#include "image_mutation.h"

namespace {

/// Colours of a palette with room for 256 entries, which come through unchanged; alphas of all
/// kinds.
Picture make_picture(int width, int height) {
  Picture picture = {width, height, {}};
  unsigned noise = 1;
  for (int i = 0; i < width * height; ++i) {
    // The generator stands still for 4 of 13 pixels, so pixels 8 to 12 share one colour before the
    // noise goes on. Compressors get both runs and changes this way. Overflow of the unsigned
    // number just wraps.
    if (i % 13 < 9) noise = noise * 1664525 + 1013904223;
    // Red and blue take 6 levels and green 7, which makes at most 6 * 7 * 6 = 252 colours. Alpha
    // follows the pixel number instead, so it changes even inside a run of one colour.
    picture.pixels.push_back(
        {static_cast<float>((noise >> 8) % 6) / 5, static_cast<float>((noise >> 16) % 7) / 6,
         static_cast<float>((noise >> 24) % 6) / 5, static_cast<float>(i % 256) / 255});
  }
  return picture;
}

class TiffTest : public ImageFileTest {
 protected:
  TiffTest() : ImageFileTest("tiff") {}

  Bytes read(qv::ImageInfo *info = nullptr) const {
    return read_back(qv::tok::TIFFIMG, file(), info);
  }
};

TEST_F(TiffTest, EveryProgramReadsTheSamePixels) {
  const std::string commands[] = {"tifftopnm " + file(),
                                  "ffmpeg -f tiff_pipe -i " + file() + " -f image2pipe -c:v ppm -",
                                  "gm convert tiff:" + file() + " -depth 8 ppm:-"};
  for (const char *options :
       {"compression=lzw", "compression=packbits", "compression=off", "colormaplength=256"}) {
    set_options(options);
    // Just the first pair names its type, from which that of the braced ones follows. A row of
    // 30001 pixels is 90003 bytes of 8-bit RGB, more than 16 bits can count.
    for (const auto &[width, height] : {std::pair(1, 1), {133, 101}, {30001, 3}}) {
      const Picture picture = make_picture(width, height);
      const Bytes expected = picture.rgb();
      // The picture is handed over from either end and must give the same pixels. The programs
      // below see what the last round left, the file written with bottom_first.
      for (const bool bottom_first : {false, true}) {
        write(picture, bottom_first);
        EXPECT_TRUE(read() == expected) << options << " " << width;
      }
      for (const std::string &command : commands) {
        ASSERT_TRUE(has_program(command));
        EXPECT_TRUE(output_of(command, expected.size()) == expected)
            << command << " " << options << " " << width;
      }
    }
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(TiffTest, AlphaIsWritten) {
  const Picture picture = make_picture(133, 7);
  qv::ImageInfo info;
  Qv_Output_Driver("picture", qk_mode, qk_rgba, CMDEND);
  write(picture);
  EXPECT_EQ(read(&info), picture.bytes(0, 4));
  EXPECT_EQ(info.channels, 4);
  ASSERT_TRUE(has_program("tifftopnm"));
  const Bytes alphas = picture.bytes(3, 1);
  // tifftopnm puts the alpha plane on its standard output here, one byte for each of the 133 * 7 =
  // 931 pixels.
  EXPECT_EQ(output_of("tifftopnm -alphaout=- " + file(), alphas.size()), alphas);
  Qv_Output_Driver("picture", qk_mode, qk_a, CMDEND);
  write(picture);
  EXPECT_EQ(read(&info), picture.bytes(3, 1));
  EXPECT_EQ(info.channels, 1);
  EXPECT_EQ(reports(), "");
}

TEST_F(TiffTest, ReducedColours) {
  const QdInt colours = 256;
  // Quantizing to 256 colours must change nothing, as the picture has 252 at most. A difference
  // would mean that colours were merged or the palette was misread.
  Qv_Output_Driver("picture", qk_imagequantize, qk_enabled, qk_on, qk_numcolors, &colours, CMDEND);
  const Picture picture = make_picture(133, 50);
  write(picture);
  EXPECT_TRUE(read_back(qv::tok::TIFFIMG, file()) == picture.rgb());
  ASSERT_TRUE(has_program("tifftopnm"));
  EXPECT_TRUE(output_of("tifftopnm " + file(), picture.rgb().size()) == picture.rgb());
  EXPECT_EQ(reports(), "");
}

TEST_F(TiffTest, TagsDescribeThePicture) {
  set_options("imagedescription=a note");
  write(make_picture(100, 30));
  TIFF *tiff = TIFFOpen(file().c_str(), "r");
  ASSERT_TRUE(tiff);
  const char *text = nullptr;
  uint32_t strip_rows = 0;
  // libtiff owns the strings that it returns through text, so they are compared before
  // TIFFClose().
  TIFFGetField(tiff, TIFFTAG_IMAGEDESCRIPTION, &text);
  EXPECT_STREQ(text, "a note");
  TIFFGetField(tiff, TIFFTAG_DOCUMENTNAME, &text);
  EXPECT_EQ(text, file());
  TIFFGetField(tiff, TIFFTAG_DATETIME, &text);
  // The form is YYYY:MM:DD HH:MM:SS, which is 19 characters without the closing zero.
  EXPECT_EQ(std::string(text).size(), 19u);
  TIFFGetField(tiff, TIFFTAG_ROWSPERSTRIP, &strip_rows);
  // A row of 100 RGB pixels is 300 bytes, so a strip of 26 rows holds 7800 and the 30 rows need a
  // second strip.
  EXPECT_EQ(strip_rows, 26u);
  TIFFClose(tiff);

  set_options("compression=LZW");
  write(make_picture(2, 2));
  EXPECT_EQ(reports(), "ERR_OD_BADDATA OUTERR_OD_SETOPTIONS");
}

TEST_F(TiffTest, ReadsFilesOfOtherPrograms) {
  const int width = 133, height = 70;
  const Bytes rgb = make_picture(width, height).rgb();
  const std::string in = path("in.ppm"), plain = path("plain.tif");
  write_ppm(in, width, height, rgb);
  const Bytes grey = output_of("ppmtopgm " + in, width * height);
  const std::string bitmap = "ppmtopgm " + in + " | pamthreshold -simple | pamtopnm";
  const Bytes black_and_white = output_of(bitmap + " | pamdepth 255", width * height);
  // Ends in the middle of a command: the cases add the options and file names of tiffcp.
  const std::string to_plain = "pamtotiff -truecolor " + in + " > " + plain + " && tiffcp ";
  const struct {
    std::string command;
    const Bytes &expected;
  } kCases[] = {
      {"pamtotiff -lzw -truecolor " + in + " > " + file(), rgb},
      {"pamtotiff -packbits " + in + " > " + file(), rgb},
      {"pamdepth 65535 " + in + " | pamtotiff -truecolor > " + file(), rgb},
      {"ppmtopgm " + in + " | pamtotiff > " + file(), grey},
      {"ppmtopgm " + in + " | pamdepth 65535 | pamtotiff -miniswhite > " + file(), grey},
      {bitmap + " | pamtotiff > " + file(), black_and_white},
      {to_plain + "-c lzw:2 -p separate -r 70 " + plain + " " + file(), rgb},
      {"gm convert -compress LZW " + in + " tiff:" + file(), rgb},
  };
  ASSERT_TRUE(has_program("tiffcp"));
  for (const auto &[command, expected] : kCases) {
    ASSERT_TRUE(has_program(command));
    // The brackets let the redirection cover the whole pipeline. The status is that of its last
    // program, and a failure stops the test before an older file could be read instead.
    ASSERT_EQ(std::system(("(" + command + ") 2> /dev/null").c_str()), 0) << command;
    EXPECT_TRUE(read() == expected) << command;
  }
  // Colours with less detail than the brightness.
  ASSERT_EQ(std::system((to_plain + "-r 16 -c jpeg " + plain + " " + file()).c_str()), 0);
  EXPECT_TRUE(read() == output_of("gm convert tiff:" + file() + " -depth 8 ppm:-", rgb.size()));
  EXPECT_EQ(reports(), "");
}

TEST_F(TiffTest, UnusualFiles) {
  struct Tag {
    uint32_t tag;
    int value;
  };
  // The palette case picks by two bits: 01 takes column 1, giving 1 10 100, and 11 takes column 3,
  // giving 3 30 255. TIFF palettes may reach 65535; this one stops at 255 and is used as it
  // stands, with a report.
  uint16_t shades[3][4] = {{0, 1, 2, 3}, {0, 10, 20, 30}, {0, 100, 200, 255}};
  const struct {
    const char *name;
    int bits, samples, photometric;
    std::vector<Tag> tags;
    // Samples are packed from the highest bit down: 0b10101100 is 1 0 1 and 0 1 1, two RGB pixels
    // with two bits to spare. In the 4-bit case zero is white, so 0x1F gives (15 - 1) * 17 = 238
    // and then 0.
    Bytes row;
    // Grey with a range of 10 to 20 is stretched: 15 becomes 5 * 255 / 10 = 127 and 99 is held at
    // 255. The range 9 to 9 would divide by zero and leaves the samples alone. Empty means that
    // the reader gives up.
    Bytes expected;
    const char *reports = "";
  } kCases[] = {
      {"three bits of colour", 1, 3, PHOTOMETRIC_RGB, {}, {0b10101100}, {255, 0, 255, 0, 255, 255}},
      {"grey of 4 bits", 4, 1, PHOTOMETRIC_MINISWHITE, {}, {0x1F}, {238, 0}},
      {"palette of 2 bits",
       2,
       1,
       PHOTOMETRIC_PALETTE,
       {},
       {0b01110000},
       {1, 10, 100, 3, 30, 255},
       "ERR_TIFF_COLRMAP"},
      {"a range of its own",
       8,
       1,
       PHOTOMETRIC_MINISBLACK,
       {{TIFFTAG_MINSAMPLEVALUE, 10}, {TIFFTAG_MAXSAMPLEVALUE, 20}},
       {15, 99},
       {127, 255}},
      {"an empty range",
       8,
       1,
       PHOTOMETRIC_MINISBLACK,
       {{TIFFTAG_MINSAMPLEVALUE, 9}, {TIFFTAG_MAXSAMPLEVALUE, 9}},
       {15, 99},
       {15, 99}},
      {"unknown fourth sample",
       8,
       4,
       PHOTOMETRIC_RGB,
       {},
       {1, 2, 3, 4, 5, 6, 7, 8},
       {1, 2, 3, 5, 6, 7},
       "ERR_TIFF_WARN_HAND"},
      {"mirrored",
       8,
       1,
       PHOTOMETRIC_MINISBLACK,
       {{TIFFTAG_ORIENTATION, 3}},
       {7, 8},
       {7, 8},
       "ERR_TIFF_BOT_LEFT"},
      {"inks",
       8,
       4,
       PHOTOMETRIC_SEPARATED,
       {},
       Bytes(8),
       {},
       "ERR_TIFF_PHOTOM ERR_TXTR_FILE_DECODE"},
      {"two samples",
       8,
       2,
       PHOTOMETRIC_MINISBLACK,
       {},
       Bytes(4),
       {},
       "ERR_TIFF_WARN_HAND ERR_TIFF_BAD_CHAN ERR_TXTR_FILE_DECODE"},
      {"32 bits",
       32,
       1,
       PHOTOMETRIC_MINISBLACK,
       {},
       Bytes(8),
       {},
       "ERR_TIFF_BAD_BITS ERR_TXTR_FILE_DECODE"},
      {"grey of 3 samples",
       8,
       3,
       PHOTOMETRIC_MINISBLACK,
       {},
       Bytes(6),
       {},
       "ERR_TIFF_WARN_HAND ERR_TIFF_IS_BW ERR_TXTR_FILE_DECODE"},
  };
  for (const auto &test : kCases) {
    TIFF *tiff = TIFFOpen(file().c_str(), "w");
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, 2);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, 1);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, test.bits);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, test.samples);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, test.photometric);
    if (test.photometric == PHOTOMETRIC_PALETTE) {
      // libtiff takes 1 << bits entries from each column, so the bits per sample have to be set
      // before.
      TIFFSetField(tiff, TIFFTAG_COLORMAP, shades[0], shades[1], shades[2]);
    }
    for (const Tag &tag : test.tags) TIFFSetField(tiff, tag.tag, tag.value);
    Bytes row = test.row;
    TIFFWriteScanline(tiff, row.data(), 0, 0);
    // Closing writes the directory, without which the file cannot be read.
    TIFFClose(tiff);
    EXPECT_EQ(read(), test.expected) << test.name;
    EXPECT_EQ(reports(), test.reports) << test.name;
  }
}

TEST_F(TiffTest, TwoImagesAtOnce) {
  const Picture picture = make_picture(40, 9);
  const std::string other = path("other");
  Qv_Output_Driver("other", qk_file, qk_tiff, CMDSEP, qk_filename, other.c_str(), CMDSEP, qk_mode,
                   qk_a, CMDEND);
  // One call serves both drivers, which write RGB to the one file and alpha alone to the other.
  write(picture);
  EXPECT_EQ(read(), picture.rgb());
  EXPECT_EQ(read_back(qv::tok::TIFFIMG, other), picture.bytes(3, 1));
  EXPECT_EQ(reports(), "");
}

TEST_F(TiffTest, FullDiskIsReported) {
  // With the signal ignored, a write beyond the limit fails with an error instead of ending the
  // process.
  const auto size_signal = std::signal(SIGXFSZ, SIG_IGN);
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // Lowers the soft limit alone. The hard one stays, since a process without privileges could not
  // raise it again.
  const rlimit little = {5000, usual.rlim_max};
  setrlimit(RLIMIT_FSIZE, &little);
  EXPECT_THROW(write(make_picture(300, 300)), FatalReport);
  const std::string many = reports();
  // Puts an end to the failed image. What that reports is dropped, so that the second string holds
  // just the second image.
  qv::close_output_device();
  reports();
  set_options("compression=off");
  write(make_picture(40, 42));  // its pixels fit, and what follows does not
  const std::string few = reports();
  // The limit holds for the whole process, so it is lifted before the comparisons can print
  // anything to a log.
  setrlimit(RLIMIT_FSIZE, &usual);
  std::signal(SIGXFSZ, size_signal);
  EXPECT_EQ(many, "ERR_TIFF_ERR_HAND OUTERR_FILE_WRITE OUTERR_OD_SL");
  EXPECT_EQ(few, "ERR_TIFF_ERR_HAND OUTERR_FILE_WRITE OUTERR_OD_CLOSE");
}

TEST_F(TiffTest, DamagedFilesAreReported) {
  EXPECT_TRUE(read_back(qv::tok::TIFFIMG, path("nothing")).empty());
  EXPECT_EQ(reports(), "ERR_TIFF_ERR_HAND ERR_FILE_OPEN_READ ERR_TXTR_FILE_DECODE");
  for (const char *options : {"compression=lzw", "compression=off,colormaplength=9"}) {
    set_options(options);
    write(make_picture(30, 20));
    read_damaged_copies(qv::tok::TIFFIMG, file());
  }
}

}  // namespace
