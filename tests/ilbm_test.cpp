// ILBM pictures, made by other programs and byte by byte.
#include "image_files.h"
#include "image_mutation.h"

namespace {

class IlbmTest : public ImageFileTest {
 protected:
  IlbmTest() : ImageFileTest("targa") {}  // nothing writes this format

  Bytes read() const { return read_back(qv::tok::IFFIMG, file()); }

  struct Chunk {
    std::string name;
    Bytes data;
  };
  // The length after FORM stays 0 whatever follows it. Only the lowest byte of a chunk's length is
  // filled in, so its data must stay below 256 bytes.
  void write_chunks(const std::vector<Chunk> &chunks) const {
    Bytes bytes = {'F', 'O', 'R', 'M', 0, 0, 0, 0, 'I', 'L', 'B', 'M'};
    for (const auto &[name, data] : chunks) {
      bytes.insert(bytes.end(), name.begin(), name.end());
      const auto size = static_cast<uint8_t>(data.size());
      bytes.insert(bytes.end(), {0, 0, 0, size});
      bytes.insert(bytes.end(), data.begin(), data.end());
      // Chunks start at even offsets; the padding byte is not counted in the length.
      if (size % 2) bytes.push_back(0);
    }
    write_file(file(), bytes);
  }
  // The picture is always one row high, and its width has one byte, so 255 is the limit.
  static Chunk header(uint8_t width, uint8_t planes, uint8_t masking = 0, uint8_t compression = 0) {
    return {"BMHD",
            {0, width, 0, 1, 0, 0, 0, 0, planes, masking, compression, 0, 0, 0, 1, 1, 0, 0, 0, 0}};
  }
  /// One row of uncompressed planes, 16 pixels wide at most.
  static Chunk body(const Bytes &pixels, int planes) {
    // A row of a plane is padded to 16 bits, hence two bytes for each plane even when there is one
    // pixel.
    Bytes rows(2 * planes);
    for (size_t x = 0; x < pixels.size(); ++x) {
      for (int p = 0; p < planes; ++p) {
        // Bit p of a pixel goes to plane p, the leftmost pixel into the highest bit. Pixels {0, 3}
        // with two planes set 0x40 in rows[0] and in rows[2].
        rows[2 * p + x / 8] |= static_cast<uint8_t>((pixels[x] >> p & 1) << (7 - x % 8));
      }
    }
    return {"BODY", rows};
  }
};

TEST_F(IlbmTest, ReadsFilesOfOtherPrograms) {
  ASSERT_TRUE(has_program("ppmtoilbm"));
  const std::string in = path("in.ppm");
  const std::string netpbm = "ilbmtoppm " + file();
  const std::string ffmpeg = "ffmpeg -i " + file() + " -f image2pipe -c:v ppm -";
  const struct {
    std::string options;
    int levels;  ///< of each channel
    const std::string &judge;
  } kCases[] = {
      {"-24force", 256, netpbm},   {"-24force -nocompress", 256, netpbm},
      {"-maxplanes 5", 2, netpbm}, {"-maxplanes 8 -nocompress", 6, netpbm},
      {"-ham6", 16, ffmpeg},       {"-ham8", 256, netpbm},
  };
  for (const auto &[options, levels, judge] : kCases) {
    ASSERT_TRUE(has_program(judge));
    // A row of a plane takes 2, 4 and 18 bytes at these widths; 17 is the first that needs a
    // second 16-bit word.
    for (const int width : {1, 17, 133}) {
      Bytes rgb;
      for (int i = 0; i < 3 * 7 * width; ++i) {
        // Few levels keep the colours within the colour map: 2 levels make at most 8 colours for
        // 32 entries, 6 make at most 216 for 256. With 6 levels, i = 5 gives 8 % 6 = 2 and so 102.
        rgb.push_back(static_cast<uint8_t>((i * i / 7 + i) % levels * 255 / (levels - 1)));
      }
      write_ppm(in, width, 7, rgb);
      const std::string command = "ppmtoilbm " + options + " " + in + " > " + file();
      ASSERT_EQ(std::system((command + " 2> /dev/null").c_str()), 0) << command;
      EXPECT_TRUE(read() == output_of(judge, rgb.size())) << command << " " << width;
    }
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(IlbmTest, ColoursOfTheDisplayModes) {
  // 16 bits for each of 32 colours; the sixth is 0x0A5F.
  Bytes small_map(64);
  // Colour 5 starts at byte 10. Its digits A, 5 and F are doubled to 0xAA, 0x55 and 0xFF.
  small_map[10] = 0x0A;
  small_map[11] = 0x5F;
  // Four colours. With few planes only the upper four bits of a channel count: 200 is 0xC8, which
  // becomes 0xCC = 204. With 8 planes the 200 stays.
  const Bytes map = {0xAB, 0x12, 0xFF, 9, 9, 9, 9, 9, 9, 200, 100, 50};
  const struct {
    const char *name;
    std::vector<Chunk> chunks;
    // Half-brite pixel 35 is 32 + 3, colour 3 at half its level. In hold and modify the two top
    // bits choose: 0x21 sets red to 1 and keeps the rest of colour 0, 0x1F then sets blue to 15.
    // With 8 planes 0xC1 sets green to 1 << 2 = 4. An index past the map, as with 11 planes, gives
    // black.
    Bytes expected;
  } kCases[] = {
      {"four bits for each channel",
       {header(2, 5), {"CMAP", map}, body({0, 3}, 5)},
       {0xAA, 0x11, 0xFF, 204, 102, 51}},
      {"small colour map", {header(1, 5), {"CMAP", small_map}, body({5}, 5)}, {0xAA, 0x55, 0xFF}},
      {"extra half-brite",
       {header(2, 6), {"CMAP", map}, {"CAMG", {0, 0, 0, 0x80}}, body({3, 35}, 6)},
       {204, 102, 51, 102, 51, 25}},
      {"hold and modify",
       {header(2, 6), {"CMAP", map}, {"CAMG", {0, 0, 8, 0}}, body({0x21, 0x1F}, 6)},
       {0x11, 0x11, 0xFF, 0x11, 0x11, 0xFF}},
      {"hold and modify, 8 planes",
       {header(2, 8), {"CMAP", map}, {"CAMG", {0, 0, 8, 0}}, body({3, 0xC1}, 8)},
       {200, 100, 50, 200, 4, 50}},
      {"odd chunk and mask",
       {header(1, 1, 1), {"ANNO", Bytes(5)}, {"CMAP", map}, {"BODY", {0, 0, 0xFF, 0xFF}}},
       {0xAA, 0x11, 0xFF}},
      {"more planes than colours",
       {header(1, 11), {"CMAP", map}, {"BODY", Bytes(22, 0xFF)}},
       {0, 0, 0}},
  };
  for (const auto &test : kCases) {
    write_chunks(test.chunks);
    EXPECT_EQ(read(), test.expected) << test.name;
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(IlbmTest, DamagedFilesAreReported) {
  write_chunks({body({1}, 1)});
  EXPECT_TRUE(read().empty());
  EXPECT_EQ(reports(), "ERR_IMAGE_SIZE ERR_TXTR_FILE_DECODE");
  write_chunks({header(1, 1)});
  EXPECT_TRUE(read().empty());
  EXPECT_EQ(reports(), "ERR_IFF_EOF ERR_TXTR_FILE_DECODE");
  // Two planes need four bytes for the row and only two are there, so the header is accepted and
  // the row fails.
  write_chunks({header(1, 2), {"BODY", {0, 0}}});
  EXPECT_TRUE(read().empty());
  EXPECT_EQ(reports(), "ERR_IFF_EOF ERR_FILE_READ");

  // A run of 3, a byte of no meaning, and literals past the end of the row.
  write_chunks(
      {header(16, 2, 0, 1), {"CMAP", Bytes(12, 0x44)}, {"BODY", {0xFE, 1, 0x80, 3, 0, 1, 2, 3}}});
  // The row takes four bytes: three from the run and one of the four literals. All four colours of
  // the map are alike, so the result does not depend on the indices.
  EXPECT_EQ(read(), Bytes(48, 0x44));
  read_damaged_copies(qv::tok::IFFIMG, file());
}

}  // namespace
