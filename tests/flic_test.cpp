// FLI and FLC animations and CEL pictures, made byte by byte.
#include <sys/resource.h>

#include "image_files.h"
#include "image_mutation.h"

namespace {

void put(Bytes &out, int bytes, uint32_t value) {
  // Lowest byte first, as the format stores its numbers.
  for (int i = 0; i < bytes; ++i) out.push_back(static_cast<uint8_t>(value >> 8 * i));
}

void append(Bytes &out, const Bytes &bytes) {
  out.insert(out.end(), bytes.begin(), bytes.end());
}

struct Chunk {
  int type;
  Bytes data;
};
using Frame = std::vector<Chunk>;

Bytes make_flc(int width, int height, const std::vector<Frame> &frames) {
  Bytes out;
  // Holds the place of the file size, which is known and filled in at the end.
  put(out, 4, 0);
  for (const int value : {0xAF12, static_cast<int>(frames.size()), width, height, 8, 3}) {
    put(out, 2, value);
  }
  out.resize(128);
  for (const Frame &frame : frames) {
    Bytes chunks;
    for (const auto &[type, data] : frame) {
      // The size includes the 6 bytes of the chunk's header and the padding to an even length.
      put(chunks, 4, static_cast<uint32_t>(data.size() + data.size() % 2 + 6));
      put(chunks, 2, type);
      append(chunks, data);
      // Pads with a value other than zero, so that a reader taking it for data would show it.
      if (data.size() % 2) chunks.push_back(0x77);
    }
    // 16 bytes of frame header: the size, the mark, the number of chunks and 8 bytes of zeros.
    put(out, 4, static_cast<uint32_t>(chunks.size() + 16));
    put(out, 2, 0xF1FA);
    put(out, 2, static_cast<uint32_t>(frame.size()));
    out.resize(out.size() + 8);
    append(out, chunks);
  }
  for (int i = 0; i < 4; ++i) out[i] = static_cast<uint8_t>(out.size() >> 8 * i);
  return out;
}

/// All colours: place i is (i, 255 - i, i / 2).
Chunk palette() {
  // One packet that skips nothing; its count of 0 stands for 256 colours.
  Bytes data = {1, 0, 0, 0};
  for (int i = 0; i < 256; ++i) {
    append(data,
           {static_cast<uint8_t>(i), static_cast<uint8_t>(255 - i), static_cast<uint8_t>(i / 2)});
  }
  return {4, data};
}
Bytes colours(const Bytes &places) {
  Bytes rgb;
  for (const uint8_t i : places) {
    append(rgb, {i, static_cast<uint8_t>(255 - i), static_cast<uint8_t>(i / 2)});
  }
  return rgb;
}

class FlicTest : public ImageFileTest {
 protected:
  FlicTest() : ImageFileTest("targa") {}  // nothing writes this format

  Bytes read(const Bytes &bytes, int frame = 1) {
    write_file(file(), bytes);
    return read_back(qv::tok::FLIC, file(), nullptr, frame);
  }
  /// The same frame of the file that was read last, as another program sees it.
  Bytes judge(int frame, size_t size) const {
    // Judges the file that read() wrote last, so read() has to come first. The filter counts
    // frames from 0, while the tests count from 1.
    return output_of("ffmpeg -f flic -i " + file() + " -vf 'select=eq(n\\," +
                         std::to_string(frame - 1) + ")' -frames:v 1 -f rawvideo -pix_fmt rgb24 -",
                     size);
  }
};

TEST_F(FlicTest, FramesAreWhatOthersSee) {
  // 5 x 4 pixels.
  const std::vector<Frame> frames = {
      {palette(), {15, {2, 5, 9, 1, 0xFB, 1, 2, 3, 4, 5, 1, 5, 7, 2, 2, 8, 0xFD, 1, 2, 3}}},
      // From line 1 on two lines: skip 1, two literals; skip 0, a run of 3, skip 1, one literal.
      {{12, {1, 0, 2, 0, 1, 1, 2, 20, 21, 2, 0, 0xFD, 30, 1, 1, 31}}},
      // Three lines: a pair and a run of two pairs; skip 1 line; its last pixel only; then both.
      {{7, {3,    0,  2,    0, 0, 1,  40,   41, 0, 0xFF, 42, 43, 0xFF,
            0xFF, 50, 0x80, 0, 0, 51, 0x80, 1,  0, 2,    1,  60, 61}}},
      {{16, Bytes(20, 99)}},
      {{13, {}}},
  };
  const Bytes expected[] = {
      {9, 9, 9, 9, 9, 1, 2, 3, 4, 5, 7, 7, 7, 7, 7, 8, 8, 1, 2, 3},
      {9, 9, 9, 9, 9, 1, 20, 21, 4, 5, 30, 30, 30, 7, 31, 8, 8, 1, 2, 3},
      {40, 41, 42, 43, 9, 1, 20, 21, 4, 5, 30, 30, 30, 7, 50, 8, 8, 60, 61, 51},
      Bytes(20, 99),
      Bytes(20, 0),
  };
  const Bytes flc = make_flc(5, 4, frames);
  for (int i = 0; i < 5; ++i) {
    // Frames build on each other, so a later one needs those before it, and the palette of the
    // first stays in force.
    EXPECT_EQ(read(flc, i + 1), colours(expected[i])) << "frame " << i + 1;
    // The judge has pixels and the last ones of lines in places that fit to padded lines only.
    if (i == 2 || i == 3) continue;
    ASSERT_TRUE(has_program("ffmpeg"));
    EXPECT_EQ(judge(i + 1, 60), colours(expected[i])) << "frame " << i + 1;
  }
  EXPECT_EQ(reports(), "");
  // A number past the end gives the last frame and a report.
  EXPECT_EQ(read(flc, 9), colours(expected[4]));
  EXPECT_EQ(reports(), "ERR_FLC_FRM_NUM");
}

TEST_F(FlicTest, WideLinesChangeInPairs) {
  const Bytes flc =
      make_flc(64, 3,
               {{palette(), {16, Bytes(192, 7)}},
                {{7, {2, 0, 2, 0, 0, 1, 40, 41, 50, 0xFE, 42, 43, 0xFF, 0xFF, 50, 0x80, 0, 0}}}});
  Bytes expected(192, 7);
  const std::pair<int, uint8_t> changes[] = {{0, 40},  {1, 41},  {52, 42}, {53, 43},
                                             {54, 42}, {55, 43}, {191, 50}};
  for (const auto &[place, colour] : changes) expected[place] = colour;
  EXPECT_EQ(read(flc, 2), colours(expected));
  ASSERT_TRUE(has_program("ffmpeg"));
  EXPECT_EQ(judge(2, 576), colours(expected));
}

TEST_F(FlicTest, Palettes) {
  const Chunk pixels = {16, {0, 1, 5, 2}};
  // Two packets: two colours, and one behind three more.
  const Frame frame = {{11, {2, 0, 0, 2, 63, 32, 0, 1, 2, 3, 3, 1, 63, 63, 63}}, pixels};
  // Chunk 11 has colours from 0 to 63, stretched to 255: 32 becomes 32 * 255 / 63 = 129. The
  // second packet skips 3 places after the first two and sets place 5; place 2 was not set and is
  // black.
  EXPECT_EQ(read(make_flc(4, 1, {frame})), (Bytes{255, 129, 0, 4, 8, 12, 255, 255, 255, 0, 0, 0}));

  Bytes cel = {0x19, 0x91, 2, 0, 1, 0, 0, 0, 0, 0, 8, 0};
  // A header of 32 bytes, then 256 colours of 3 bytes. Byte 32 + 3 is the red of place 1.
  cel.resize(32 + 768);
  cel[32 + 3] = 63;
  append(cel, {1, 0});
  EXPECT_EQ(read(cel), (Bytes{255, 0, 0, 0, 0, 0}));
  EXPECT_EQ(reports(), "");
  cel[11] = 1;
  EXPECT_TRUE(read(cel).empty());
  EXPECT_EQ(reports(), "ERR_FLC_OLD_FRMT ERR_TXTR_FILE_DECODE");
}

TEST_F(FlicTest, ShortFilesTakeLittleMemory) {
  constexpr int kSide = 32767;
  write_file(file(), make_flc(kSide, kSide, {{}}));
  const auto reader = qv::ImageReader::read_image_header(
      qv::tok::FLIC, "huge", qv::File(std::fopen(file().c_str(), "rb")), file());
  ASSERT_TRUE(reader);
  const auto peak_kilobytes = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
  };
  const long before = peak_kilobytes();
  // Filled with ones, so the zero found afterwards proves that the row was written.
  Bytes planes(4 * kSide, 1);
  EXPECT_TRUE(
      reader->read_image_row({&planes[0], &planes[kSide], &planes[2 * kSide], &planes[3 * kSide]}));
  EXPECT_EQ(planes[0], 0);
  // The peak never falls, so the difference is what reading this row added, in kilobytes.
  EXPECT_LT(peak_kilobytes() - before, 200'000);  // the picture has a gigabyte
}

TEST_F(FlicTest, DamagedFilesAreReported) {
  const struct {
    const char *name;
    Frame frame;
    const char *reports;
  } kCases[] = {
      {"no run", {{15, {1, 0}}}, "ERR_FLC_BAD_SCAN ERR_FILE_READ"},
      {"packet past the line", {{12, {0, 0, 1, 0, 1, 2, 4, 1, 2, 3, 4}}}, "ERR_FLC_EOL"},
      {"line below the picture", {{12, {9, 0, 1, 0, 1, 0, 1, 5}}}, ""},
      {"unknown chunk", {{99, {1, 2, 3}}}, "ERR_FLC_BAD_CHUNK"},
      {"word delta without an end", {{7, {1, 0, 255, 255, 255, 255}}}, "ERR_FLC_EOF ERR_FILE_READ"},
  };
  for (const auto &test : kCases) {
    read(make_flc(4, 2, {test.frame}));
    EXPECT_EQ(reports(), test.reports) << test.name;
  }
  read({1, 2, 3, 4, 5, 6, 7});
  EXPECT_EQ(reports(), "ERR_FLC_BAD_FORMAT ERR_TXTR_FILE_DECODE");

  // An intact picture with word pairs, runs, literals, skips and a palette, so that damage can
  // strike each kind of packet. The width is odd, which leaves a last pixel outside the pairs.
  write_file(file(), make_flc(9, 3,
                              {{{7, {1, 0, 2, 0, 1, 1, 8, 9, 1, 0xFF, 3, 4}},
                                {15, {1, 9, 5, 1, 9, 6, 1, 0xF7, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
                                {12, {1, 0, 1, 0, 1, 3, 0xFE, 7}},
                                {11, {1, 0, 0, 1, 9, 9, 9}}}}));
  read_damaged_copies(qv::tok::FLIC, file());
}

}  // namespace
