/*
 * Tests the packets of BDF scene files from both sides. A function given a BdfWriter makes the
 * bytes in memory, and a BdfReader takes them apart again, handing each packet's opcode to a
 * handler. The checks cover exact bytes, values that must survive the round trip, and damaged
 * input, where the labels of the reports and the result of the read are compared. Some inputs are
 * put together by hand, for what the writer does not make by itself: the other byte order,
 * doubles, wrong lengths and very deep nesting.
 */
#include <cstring>
#include <functional>

#include "scene/bdf.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

using Bytes = std::vector<unsigned char>;

/// What a function writes.
Bytes written(const std::function<void(BdfWriter &)> &write) {
  // Both variables belong to the stream until it is closed. open_memstream moves the buffer as it
  // grows and sets the pointer and size for good only at a flush or at fclose.
  char *data = nullptr;
  size_t size = 0;
  FILE *stream = open_memstream(&data, &size);
  {
    // The inner scope ends the writer's life while its stream is still open.
    BdfWriter file(stream);
    write(file);
    EXPECT_TRUE(file.ok());
  }
  std::fclose(stream);
  // This copy has to stand between fclose, which completes data and size, and free, which ends the
  // buffer.
  const Bytes bytes(data, data + size);
  std::free(data);
  return bytes;
}

/// The body of the only packet in the bytes.
Bytes body(const Bytes &packet) {
  // A packet starts with two bytes of opcode and four bytes of length, so the body begins at byte
  // 6. The bytes must hold at least that header.
  return {packet.begin() + 6, packet.end()};
}

// The opcode of the block around the tested packets. The packet that ends a block has the next
// number, here 101.
constexpr uint16_t kBlock = 100;

}  // namespace

// Wraps packets in a block and reads them back. The result is false if the header or something in
// the block could not be read, so a test can tell a report that stops the reading from one that
// does not.
class BdfPackets : public LibraryTest {
 protected:
  /// Reads a block of the packets that `write` makes.
  bool read(const std::function<void(BdfWriter &)> &write,
            const std::function<bool(BdfReader &, uint16_t)> &handler) {
    // Block writes its header when it is made and its end when it goes out of scope, so what
    // `write` adds lies between the two.
    const Bytes bytes = written([&](BdfWriter &file) {
      const BdfWriter::Block block(file, kBlock);
      write(file);
    });
    return read_bytes(bytes, handler);
  }
  bool read_bytes(const Bytes &bytes, const std::function<bool(BdfReader &, uint16_t)> &handler) {
    BdfReader file(bytes, "test.bdf");
    BdfReader::Header header;
    // read_block expects the block's header to be taken already, so read_header must come first. A
    // handler answers true for an opcode it has read and false for one it does not know, which the
    // reader then skips.
    return file.read_header(header) && file.read_block("test()", kBlock, [&](uint16_t opcode) {
      return handler(file, opcode);
    });
  }
};

TEST_F(BdfPackets, RunsAreCompressed) {
  const auto repeated = [](size_t n) { return std::vector<uint16_t>(n, 7); };
  const struct {
    std::vector<uint16_t> values;
    // A control byte n of 0 or more has n + 1 single values behind it, a negative one has a single
    // value that counts 1 - n times. In the first case -2 stands for three ones, and 1 for the two
    // values 2 and 3. A run ends at 128 values: 300 sevens become 128 + 128 + 44, with the
    // controls -127, -127 and -43. A value left over alone is written as a single one, with the
    // control 0.
    std::vector<int> runs;  // control bytes, each with the values behind it
  } cases[] = {
      {{1, 1, 1, 2, 3}, {-2, 1, 1, 2, 3}},
      {{5}, {0, 5}},
      {repeated(129), {-127, 7, 0, 7}},
      {repeated(130), {-127, 7, -1, 7}},
      {repeated(300), {-127, 7, -127, 7, -43, 7}},
      // The example that is published with the scheme.
      {{0xAA, 0xAA, 0xAA, 0x80, 0,    0x2A, 0xAA, 0xAA, 0xAA, 0xAA, 0x80, 0,
        0x2A, 0x22, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA},
       {-2, 0xAA, 2, 0x80, 0, 0x2A, -3, 0xAA, 3, 0x80, 0, 0x2A, 0x22, -9, 0xAA}},
  };
  for (const auto &c : cases) {
    // The body opens with the number of values before compression, as four bytes in the order of
    // the machine.
    Bytes expected(4);
    const auto count = static_cast<int32_t>(c.values.size());
    std::memcpy(expected.data(), &count, 4);
    for (size_t i = 0; i < c.runs.size();) {
      const int control = c.runs[i++];
      expected.push_back(static_cast<unsigned char>(control));
      // Takes the values behind the control byte: one for a run, control + 1 for single values.
      // The index moves on with them, so the outer loop finds the next control byte.
      for (int n = control < 0 ? 1 : control + 1; n > 0; --n, ++i) {
        expected.push_back(static_cast<unsigned char>(c.runs[i]));
        // Values take two bytes with the low one first. All values in the table are below 256, so
        // the high byte is 0.
        expected.push_back(0);
      }
    }
    EXPECT_EQ(body(written([&](BdfWriter &file) { file.compressed_shorts(5, c.values); })),
              expected);

    std::vector<uint16_t> values;
    EXPECT_TRUE(read([&](BdfWriter &file) { file.compressed_shorts(5, c.values); },
                     [&](BdfReader &file, uint16_t) {
                       // The reader is told the count it should find and compares it with the one
                       // in the packet.
                       values = file.read_compressed_shorts(c.values.size());
                       return true;
                     }));
    EXPECT_EQ(values, c.values);
  }
}

TEST_F(BdfPackets, VerticesAreCompressedByAxis) {
  std::vector<QdVector> vertices, back;
  for (int i = 0; i < 1000; ++i) {
    // Each axis compresses differently. The integer division gives x runs of 300, 300, 300 and 100
    // equal values, y is one run of 1000, and z never repeats.
    vertices.push_back({static_cast<float>(i / 300), 1.5f, static_cast<float>(i)});
  }
  EXPECT_TRUE(read([&](BdfWriter &file) { file.compressed_vertices(5, vertices); },
                   [&](BdfReader &file, uint16_t) {
                     back = file.read_compressed_vertices(vertices.size());
                     return true;
                   }));
  ASSERT_EQ(back.size(), vertices.size());
  // Compares bytes, not numbers, so even a change in the last bit of a float would show.
  EXPECT_EQ(std::memcmp(back.data(), vertices.data(), sizeof(QdVector) * back.size()), 0);
}

TEST_F(BdfPackets, OtherByteOrderAndDoublePrecision) {
  // The high byte comes first here. The vertex is 26 bytes long: two for the size of a number, 8,
  // and three times 8 for the numbers. A block has the length -1, since its end packet closes it.
  const Bytes bytes = {
      0,    100,  0xff, 0xff, 0xff, 0xff,              // the block
      0,    5,    0,    0,    0,    26,                // a vertex of doubles: 1, -2, 0.5
      0,    8,    0x3f, 0xf0, 0,    0,    0, 0, 0, 0,  //
      0xc0, 0,    0,    0,    0,    0,    0, 0,        //
      0x3f, 0xe0, 0,    0,    0,    0,    0, 0,        //
      0,    6,    0,    0,    0,    4,                 // a text
      0,    2,    'h',  'i',                           //
      0,    101,  0xff, 0xff, 0xff, 0xff,
  };
  BdfReader file(bytes, "test.bdf");
  // Must be set before the first header is read, because opcodes and lengths are swapped too.
  file.set_swapped(true);
  BdfReader::Header header;
  ASSERT_TRUE(file.read_header(header));
  QdVector v = {};
  std::string text;
  EXPECT_TRUE(file.read_block("test()", 100, [&](uint16_t opcode) {
    if (opcode == 5) v = file.read_vertex();
    if (opcode == 6) text = file.read_string();
    return true;
  }));
  EXPECT_EQ(v.x, 1);
  EXPECT_EQ(v.y, -2);
  EXPECT_EQ(v.z, 0.5f);
  EXPECT_EQ(text, "hi");
}

TEST_F(BdfPackets, DamageIsReported) {
  using Write = void (*)(BdfWriter &);
  using Read = void (*)(BdfReader &);
  // Writes packet 5 with a correct length around numbers of free choice. For a compressed array
  // the first is the count and the rest stands where the compressed data would be.
  static constexpr auto raw_longs = [](BdfWriter &file, std::initializer_list<int32_t> values) {
    file.header(5, 4 * static_cast<int64_t>(values.size()));
    for (const int32_t value : values) file.put_long(value);
  };
  // `write` makes the packet with the opcode 5, `read` is what the handler does with it, and `ok`
  // tells whether the rest of the block can still be read after it. The labels are those of the
  // reports, in order.
  const struct {
    const char *what;
    Write write;
    Read read;
    bool ok;
    const char *labels;
  } cases[] = {
      {"more than the packet holds", [](BdfWriter &f) { f.shorts(5, 1); },
       [](BdfReader &f) { f.read_long(); }, false, "ERR_BDF_BADCNT"},
      {"less than the packet holds", [](BdfWriter &f) { f.shorts(5, 1, 2); },
       [](BdfReader &f) { f.read_short(); }, false, "ERR_BDF_BADCNT"},
      {"a block in place of a value", [](BdfWriter &f) { BdfWriter::Block block(f, 5); },
       [](BdfReader &f) { f.read_short(); }, false, "ERR_BDF_BADCNT"},
      {"a value in place of a block", [](BdfWriter &f) { f.shorts(5, 1); },
       [](BdfReader &f) { f.read_block("test()", 5, [](uint16_t) { return false; }); }, false,
       "ERR_BDF_BADCNT"},
      {"a length below -1", [](BdfWriter &f) { f.header(5, -7); },
       [](BdfReader &f) { f.read_short(); }, false, "ERR_BDF_BADCNT"},
      {"a length beyond the file", [](BdfWriter &f) { f.header(5, 1000); },
       [](BdfReader &f) { f.read_short(); }, false, "ERR_BDF_PREEOF"},
      {"a text that is longer than its packet",
       [](BdfWriter &f) {
         // The two bytes hold only the text's own length, and nothing of the text follows.
         f.header(5, 2);
         f.put_short(-1);
       },
       [](BdfReader &f) { f.read_string(); }, false, "ERR_BDF_BADCNT"},
      {"more vertices than there are", [](BdfWriter &f) { f.vertex(5, {}); },
       [](BdfReader &f) { f.read_vertices(SIZE_MAX / 2); }, false, "ERR_BDF_BADCNT"},
      {"a huge compressed array",
       [](BdfWriter &f) {
         // The count agrees with the expected one, so it is the four bytes of data, far too few
         // for it, that must stop the reader before it makes room for the values.
         raw_longs(f, {0x7fffffff, 0});
       },
       [](BdfReader &f) { f.read_compressed_shorts(0x7fffffff); }, false, "ERR_BDF_BADCNT"},
      {"another count than expected",
       [](BdfWriter &f) {
         raw_longs(f, {3, 0});
       },
       [](BdfReader &f) { f.read_compressed_shorts(4); }, false, "ERR_BDF_IDXVTX"},
      {"a run that goes past the count",
       [](BdfWriter &f) {
         // Four bytes of count and three of data: the control byte, then the value 1 in two bytes,
         // the second of which is the zero that ends the literal. The control 0x80 is -128, a run
         // of 129 where only 2 values are expected. The run is cut off and the reading goes on.
         f.header(5, 7);
         f.put_long(2);
         f.put_bytes(std::as_bytes(std::span("\x80\x01", 3)));
       },
       [](BdfReader &f) { EXPECT_EQ(f.read_compressed_shorts(2).back(), 1); }, true,
       "ERR_BDF_UNCSHORT"},
      {"a vertex run that goes past the count",
       [](BdfWriter &f) {
         // The body has the count in four bytes, the size of a number in two, and 15 bytes of
         // data. These are a control byte and a four-byte float for each of three axes, the last
         // zero being the literal's end. Unlike a run of shorts that is too long, this one stops
         // the reading.
         f.header(5, 6 + 15);
         f.put_long(2);
         f.put_short(4);
         f.put_bytes(std::as_bytes(std::span("\x80\0\0\0\0\x80\0\0\0\0\x80\0\0\0", 15)));
       },
       [](BdfReader &f) { f.read_compressed_vertices(2); }, false, "ERR_BDF_UNCVERTEX2"},
      {"a float that is no number", [](BdfWriter &f) { f.floats(5, NAN, 2.0f); },
       [](BdfReader &f) {
         // The bad number becomes 0 and is still consumed, so the next read gives the 2 behind it.
         EXPECT_EQ(f.read_float(), 0);
         EXPECT_EQ(f.read_float(), 2);
       },
       true, "ERR_BDF_VALUE"},
      {"a value out of range", [](BdfWriter &f) { f.shorts(5, 12); },
       [](BdfReader &f) {
         // A value outside 0 to 10 leaves the variable as it was, so the caller's default of 3
         // stays.
         int value = 3;
         f.read_short(value, 0, 10);
         EXPECT_EQ(value, 3);
       },
       true, "ERR_BDF_VALUE"},
      {"padding", [](BdfWriter &f) { f.shorts(1, 12); }, nullptr, true, ""},
      {"an unknown packet", [](BdfWriter &f) { f.shorts(77, 12); }, nullptr, true,
       "ERR_BDF_BADOPCODE"},
      {"an unknown block",
       [](BdfWriter &f) {
         const BdfWriter::Block outer(f, 76);
         // The inner block has the opcode of the block that is being read, and a packet 5 inside.
         // Neither may reach the handler, which has no `read` to call here, and the inner end must
         // not be taken for the outer one.
         const BdfWriter::Block inner(f, kBlock);
         f.shorts(5, 12);
       },
       nullptr, true, "ERR_BDF_BADBLKOPCODE"},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(c.what);
    bool reached_end = false;
    const bool ok = read(
        [&](BdfWriter &file) {
          c.write(file);
          // A sound packet after the tested one. It is reached only if the reader found the right
          // place to go on.
          file.shorts(6, 1);
        },
        [&](BdfReader &file, uint16_t opcode) {
          // Sets the flag and answers with it: the value is 1, so both become true.
          if (opcode == 6) return reached_end = file.read_flag();
          if (opcode != 5) return false;
          c.read(file);
          return true;
        });
    EXPECT_EQ(ok, c.ok);
    EXPECT_EQ(reached_end, c.ok);
    EXPECT_EQ(reports(), c.labels);
  }
}

TEST_F(BdfPackets, SkippingNeedsNoStack) {
  const Bytes nested = written([](BdfWriter &file) {
    file.header(kBlock, -1);
    // A million blocks inside each other, with their ends after them. A reader that called itself
    // for every level would run out of stack.
    for (int i = 0; i < 1000000; ++i) file.header(200, -1);
    for (int i = 0; i < 1000000; ++i) file.header(201, -1);
    file.header(kBlock + 1, -1);
  });
  // The handler knows nothing, so the outermost unknown block is skipped whole, with one report
  // and not one for each level.
  EXPECT_TRUE(read_bytes(nested, [](BdfReader &, uint16_t) { return false; }));
  EXPECT_EQ(reports(), "ERR_BDF_BADBLKOPCODE");
}

TEST_F(BdfPackets, DevelopersCanDumpThem) {
  // With this selector the reader prints each header and value as it takes it.
  g_scene->opt.debug_selector = -777;
  testing::internal::CaptureStdout();
  read([](BdfWriter &file) { file.string(5, "hi"); },
       [](BdfReader &file, uint16_t) { return !file.read_string().empty(); });
  const std::string line = "\t=============================================================\n";
  // Offsets are hexadecimal and tell where the reader stands after the item. The block's header
  // ends at 6, the next at 12, which is c, the text with its two bytes of length at 16, which is
  // 10, and the end packet at 22, which is 16.
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            line + "Offset 6: Packet BLOCK header : opcode = 100\n" + line +
                "\tOffset c: Packet DATA header : opcode = 5, length = 4\n" +
                "\tOffset 10, String: 'hi'\n" + line +
                "Offset 16: Packet BLOCK header : opcode = 101\n");
}
