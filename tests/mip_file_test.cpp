/*
 * Tests the file that stores the mipmap pyramid of a texture next to its image. The fixture writes
 * an image, save() loads it with saving switched on and computes the levels, and load() then shows
 * whether the pyramid came from the file or the image was read again. A lowest level of 9 is the
 * sign of the latter, since only the top level exists then. The file is used only while it is
 * newer than the image, so the tests control the write times.
 */
#include "materials/mip_file.h"

#include <filesystem>

#include "textures.h"

using namespace qv;

namespace {

class MipFileTest : public TextureImageTest {
 protected:
  // The bytes in front of the texels in a file that isn't compressed; each texel then takes 3
  // bytes.
  static constexpr size_t kHeader = 34 + 1;

  MipFileTest() {
    // Dividing x by 20 gives stretches of equal texels along each row, which leaves the
    // compression something to gain.
    write_targa(path("a.tga"), 512, 300, [](int x, int y) { return speckle(x / 20, y); });
    make_older(path("a.tga"));
  }

  static void make_older(const std::string &file) {
    std::filesystem::last_write_time(
        file, std::filesystem::last_write_time(file) - std::chrono::hours(1));
  }

  /// Loads the image in a scene of its own, so that it looks for its files anew.
  TextureImageRef load(const AlphaSource &alpha = {}) {
    TextureImageRef picture = image(path("a.tga"), tok::TARGA, alpha);
    load_texture_image(*picture);
    return picture;
  }
  /// The texels of a pyramid that has been written; the image itself is gone then.
  std::vector<Texel> save(bool compress) {
    SceneOptions &options = g_scene->opt;
    options.save_mipmaps = true;
    options.compress_mipmaps = compress;
    const TextureImageRef picture = load();
    compute_mipmap(*picture, 7);  // a file needs them all
    // Switched off again so that the loads that follow read the file and don't write it anew.
    options.save_mipmaps = false;
    return texels(*picture);
  }
  static std::vector<Texel> texels(const TextureImage &picture) {
    std::vector<Texel> all;
    if (!picture.loaded) return all;
    // Runs from the largest level to the smallest, so the result begins with the top level.
    for (int k = picture.top_level; k >= picture.lowest_level; --k) {
      all.insert(all.end(), picture.level(k), picture.level(k) + texels_of_level(k));
    }
    return all;
  }
};

TEST_F(MipFileTest, BringsBackThePyramid) {
  for (const bool compress : {false, true}) {
    const std::vector<Texel> saved = save(compress);
    EXPECT_EQ(saved.size(), texels_down_from(9));
    const size_t size = read_file(path("a.mip")).size();
    const size_t plain_size = kHeader + 3 * texels_down_from(9);
    EXPECT_TRUE(compress ? size < plain_size / 2 : size == plain_size) << size;
    EXPECT_TRUE(texels(*load()) == saved);
    // With the image out of the way the texels can only come from the pyramid file. Renaming keeps
    // the write time, so the image is still the older one when it returns.
    std::filesystem::rename(path("a.tga"), path("away"));
    EXPECT_TRUE(texels(*load()) == saved);
    std::filesystem::rename(path("away"), path("a.tga"));
    EXPECT_EQ(reports(), "");
    std::filesystem::remove(path("a.mip"));
  }
}

TEST_F(MipFileTest, IsNotUsedWhenItIsOldOrOfAnotherAlpha) {
  save(false);
  EXPECT_EQ(load({.type = tok::TYPE6})->lowest_level, 9);
  // Equal times are not enough: the file must be newer than its image.
  std::filesystem::last_write_time(path("a.tga"), std::filesystem::last_write_time(path("a.mip")));
  EXPECT_EQ(load()->lowest_level, 9);
}

TEST_F(MipFileTest, StandsForOneFileOfItsNameOnly) {
  const std::vector<Texel> saved = save(false);
  std::filesystem::create_directory(path("other"));
  const std::string other = path("other/a.tga");
  // An image of the same name in another folder, with a plain value that can't be confused with
  // the stored pyramid.
  write_targa(other, 512, 300, [](int, int) { return std::array{9, 9, 9}; });
  make_older(other);
  const TextureImageRef picture = image(other);
  ASSERT_TRUE(load_texture_image(*picture));
  EXPECT_EQ(texel(*picture, 3, 3)[0], 9);
  EXPECT_EQ(reports(), "ERR_MIP_ORIG");

  Bytes older_version = read_file(path("a.mip"));
  older_version[8] = older_version[9] = 0;
  write_file(path("a.mip"), older_version);
  EXPECT_TRUE(texels(*load()) == saved);
  EXPECT_EQ(reports(), "");
}

TEST_F(MipFileTest, FallsBackToTheImageWhenItIsDamaged) {
  const std::vector<Texel> saved = save(false);
  const Bytes good = read_file(path("a.mip"));
  struct Case {
    size_t place;
    uint8_t value;
    const char *label;
  };
  const auto load_damaged = [&](const Bytes &bytes) {
    write_file(path("a.mip"), bytes);
    return load();
  };
  // The first element names its type so that the list can be deduced; each case changes a single
  // byte.
  for (const Case &c : {Case{0, 1, "ERR_MIP_MAGIC"},
                        {10, 2, "ERR_MIP_ORIG"},
                        {10, 99, "ERR_MIP_ORIG"},
                        {12, 255, "ERR_MIP_ORIG"},
                        {16, 1, "ERR_MIP_REZ"},
                        {19, 9, "ERR_MIP_REZ"},
                        {31, 200, "ERR_MIP_REZ"}}) {
    Bytes bytes = good;
    bytes[c.place] = c.value;
    const TextureImageRef picture = load_damaged(bytes);
    EXPECT_EQ(reports(), c.label) << c.place;
    ASSERT_TRUE(picture->loaded);
    // The saved texels begin with level 9, so they can be compared with the top level read from
    // the image.
    EXPECT_TRUE(
        std::equal(picture->top.get(), picture->top.get() + texels_of_level(9), saved.begin()));
  }
  const Bytes cut(good.begin(), good.end() - 1);
  EXPECT_EQ(load_damaged(cut)->lowest_level, 9);
  EXPECT_EQ(reports(), "ERR_FILE_READ");

  // With neither source usable both failures are reported, the pyramid file first.
  std::filesystem::remove(path("a.tga"));
  EXPECT_FALSE(load_damaged(cut)->loaded);
  EXPECT_EQ(reports(), "ERR_FILE_READ ERR_FILE_OPEN_READ");
}

}  // namespace
