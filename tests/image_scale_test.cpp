/*
 * Checks Qv_Image_Scale on tiny images with results worked out by hand, and on one of 24 million
 * bytes. The tiny ones are scaled twice, into the caller's buffer, which must also be the return
 * value, and with a null target, where the library allocates the result. Such a result goes back
 * through Qv_Free_Memory.
 */
#include "support.h"

namespace {

using Bytes = std::vector<uint8_t>;

struct Scaling {
  int from_width, from_height, channels, width, height;
  Bytes from, to;
};

class ImageScaleTest : public LibraryTest {};

TEST_F(ImageScaleTest, AveragesAreas) {
  // From 3 pixels to 2, each target covers one and a half: (0 + 90 / 2) / 1.5 = 30 and (90 / 2 +
  // 180) / 1.5 = 150. A mean of 6.25 becomes 6.
  const Scaling cases[] = {
      {4, 2, 1, 2, 1, {0, 2, 4, 6, 2, 4, 6, 9}, {2, 6}},
      {2, 1, 1, 4, 1, {10, 20}, {10, 10, 20, 20}},
      {3, 1, 1, 2, 1, {0, 90, 180}, {30, 150}},
      {1, 2, 1, 1, 3, {0, 200}, {0, 100, 200}},
      {2,
       2,
       3,
       2,
       2,
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}},
      {2, 1, 2, 1, 1, {10, 100, 20, 200}, {15, 150}},
  };
  for (const Scaling &c : cases) {
    const auto scale = [&](void *to) {
      return static_cast<uint8_t *>(
          Qv_Image_Scale(c.from.data(), static_cast<QdShort>(c.from_width),
                         static_cast<QdShort>(c.from_height), static_cast<QdShort>(c.channels), to,
                         static_cast<QdShort>(c.width), static_cast<QdShort>(c.height)));
    };
    Bytes own(c.to.size());
    EXPECT_EQ(scale(own.data()), own.data());
    EXPECT_EQ(own, c.to);
    uint8_t *made = scale(nullptr);
    EXPECT_EQ(Bytes(made, made + c.to.size()), c.to);
    Qv_Free_Memory(made);
  }
}

TEST_F(ImageScaleTest, LargeImagesDoNotOverflow) {
  // The levels add up to 6000 * 4000 * 255 = 6.12e9, more than 32 bits hold.
  const Bytes white(size_t{6000} * 4000, 255);
  auto *small = static_cast<uint8_t *>(Qv_Image_Scale(white.data(), 6000, 4000, 1, nullptr, 7, 5));
  EXPECT_EQ(Bytes(small, small + 35), Bytes(35, 255));
  Qv_Free_Memory(small);
  EXPECT_EQ(Qv_Image_Scale(white.data(), 0, 5, 1, nullptr, 7, 5), nullptr);
  EXPECT_EQ(Qv_Image_Scale(white.data(), 5, 5, 5, nullptr, 7, 5), nullptr);
}

}  // namespace
