// What the tests of textures share: the images made of files.
#pragma once

#include "image_files.h"
#include "materials/texture_image.h"

// Lets image files be found in the test's own folder and be overwritten without a question, so
// that a test can write a file and use it as an image at once.
class TextureImageTest : public LibraryTest {
 protected:
  TextureImageTest() {
    Qv_Set_Environment("QX_SEARCHPATH_MAPS", folder().c_str());
    qv::g_scene->opt.confirm_overwrites = false;
  }

  static qv::TextureImageRef image(const std::string &path, qv::Code type = qv::tok::TARGA,
                                   const qv::AlphaSource &alpha = {}) {
    return qv::share_texture_image(path, type, alpha);
  }
  static std::array<int, 4> texel(const qv::TextureImage &image, int x, int y, int level = -1) {
    // A negative level stands for the top one, the finest. Rows of a level are 1 << level texels
    // apart.
    if (level < 0) level = image.top_level;
    const qv::Texel t = image.level(level)[(y << level) + x];
    return {qv::texel_channel(t, 0), qv::texel_channel(t, 1), qv::texel_channel(t, 2),
            qv::texel_channel(t, 3)};
  }
};
