/*
 * Writes small preview pictures as blocks of a BDF file and reads them back from memory. The
 * fixture builds a filled stamp, captures the bytes a writer produces, and passes them to a reader
 * that must find a header before the image. The tests compare the result with the stamp, and check
 * that a bad block leaves the target as it was.
 */
#include "scene/postage_stamp.h"

#include <cstdio>
#include <functional>

#include "scene/bdf.h"
#include "support.h"

using namespace qv;

namespace {

class PostageStampTest : public LibraryTest {
 protected:
  static PostageStamp stamp() {
    PostageStamp s;
    s.complete = s.present = 1;
    s.width = s.height = 64;
    s.source_width = 300;
    s.source_height = 200;
    PostageStamp::allocate(s.palette, s.palette_length, 768);
    PostageStamp::allocate(s.indices, s.index_length, 4096);
    // The product is cut to a byte, so it wraps: entry 37 is 259 - 256 = 3.
    for (int i = 0; i < 4096; ++i) s.indices[i] = static_cast<uint8_t>(i * 7);
    return s;
  }

  std::vector<unsigned char> written(const std::function<void(BdfWriter &)> &write) {
    FILE *file = std::fopen(path("stamp").c_str(), "wb+");
    BdfWriter writer(file);
    write(writer);
    // The writer has just stopped at the end, so the position is the size. It must be taken before
    // the rewind.
    std::vector<unsigned char> bytes(static_cast<size_t>(std::ftell(file)));
    std::rewind(file);
    EXPECT_EQ(std::fread(bytes.data(), 1, bytes.size(), file), bytes.size());
    std::fclose(file);
    return bytes;
  }
  static bool read(const std::vector<unsigned char> &bytes, PostageStamp &out) {
    BdfReader file(bytes, "stamp");
    BdfReader::Header header;
    return file.read_header(header) && read_bdf_snapshot_image(file, StampBlock::image, out);
  }
};

TEST_F(PostageStampTest, ComesBackFromAFile) {
  const PostageStamp original = stamp();
  const auto bytes =
      written([&](BdfWriter &f) { write_bdf_snapshot_image(f, original, StampBlock::image); });
  PostageStamp back;
  ASSERT_TRUE(read(bytes, back));
  EXPECT_TRUE(back == original);
  // One changed bit must make them differ, which shows that the comparison looks at the indices
  // themselves.
  back.indices[9] ^= 1;
  EXPECT_FALSE(back == original);
  EXPECT_TRUE(written([&](BdfWriter &f) {
                write_bdf_snapshot_image(f, PostageStamp(), StampBlock::image);
              }).empty());
}

TEST_F(PostageStampTest, DamagedBlocksAreRefused) {
  const auto bytes = written([](BdfWriter &f) {
    const BdfWriter::Block block(f, 0x444);
    // The block claims a huge length with no data behind it.
    f.longs(0x938, 0, 0x7fffffff, 0);
  });
  PostageStamp back = stamp();
  EXPECT_FALSE(read(bytes, back));
  EXPECT_EQ(reports(), "ERR_BDF_SNAPSHOT_MEM");
  EXPECT_TRUE(back == stamp());
}

TEST_F(PostageStampTest, TooFewIndicesMakeItUnusable) {
  PostageStamp s = stamp();
  EXPECT_TRUE(s.is_usable());
  // 64 * 65 needs 4160 indices, but only 4096 are there.
  s.height = 65;
  EXPECT_FALSE(s.is_usable());
}

}  // namespace
