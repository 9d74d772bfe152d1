/*
 * Exercises textures as named entries of the scene: how they share, copy, flush and drop their
 * images, which updates and deletions are refused, and what comparing and listing them yields. An
 * image lives as long as something refers to it, so the tests watch it through a weak pointer or
 * hold a reference of their own. The fixture writes the image file first, since add_image names it
 * for each texture it makes.
 */
#include "materials/textures.h"

#include "textures.h"

using namespace qv;

namespace {

class TextureTest : public TextureImageTest {
 protected:
  TextureTest() { write_targa(path("a.tga"), 8, 8, speckle); }

  Texture *add_image(const char *name, const TextureSettings &settings = {}) {
    const std::string file = path("a.tga");
    return update_texture(name, settings, {.image_file = file, .image_type = tok::TARGA});
  }
  static TextureSettings marble() {
    TextureSettings settings;
    settings.procedural = true;
    settings.pattern.code = pattern::hlssweep;
    settings.transform.emplace();
    return settings;
  }
};

TEST_F(TextureTest, ImagesAreSharedAndGoWithTheirLastTexture) {
  Texture *first = add_image("first"), *second = add_image("second");
  ASSERT_TRUE(first && second);
  EXPECT_EQ(first->mapping.image, second->mapping.image);
  EXPECT_TRUE(first->mapping.image->stamp->is_usable());
  const std::weak_ptr<TextureImage> picture = first->mapping.image;

  // Sharing depends on the alpha source too, so after a change there the mapping has to be
  // relinked, which gives it a different image.
  second->mapping.alpha.type = tok::TYPE6;
  relink_texture_image(second->mapping);
  EXPECT_NE(first->mapping.image, second->mapping.image);

  copy_texture("first", "copy");
  delete_texture(*first);
  EXPECT_FALSE(picture.expired());
  ASSERT_TRUE(update_texture("copy", marble(), {.names_pattern = true}));
  EXPECT_TRUE(picture.expired());
  EXPECT_EQ(reports(), "");
}

TEST_F(TextureTest, ImagesOfMapsAreFlushedAndTriedAgainToo) {
  const TextureImageRef face = share_texture_image(path("face.tga"), tok::TARGA, {});
  EXPECT_FALSE(load_texture_image(*face));
  write_targa(path("face.tga"), 2, 2, speckle);
  // The file exists by now, but the failure is remembered: there is no second message, and loading
  // works again only after a render.
  EXPECT_FALSE(load_texture_image(*face));
  EXPECT_EQ(reports(), "ERR_FILE_OPEN_READ");
  Qv_Render(CMDEND);
  EXPECT_TRUE(load_texture_image(*face));
  Qv_Flush(qk_images, CMDEND);
  EXPECT_FALSE(face->loaded);
}

TEST_F(TextureTest, RefusedUpdatesChangeNothing) {
  const size_t count = g_scene->textures.size();
  EXPECT_FALSE(update_texture("new", {}, {}));
  EXPECT_FALSE(update_texture("new", marble(), {}));
  EXPECT_FALSE(update_texture("", marble(), {.names_pattern = true}));
  EXPECT_FALSE(update_texture("default", {}, {}));
  EXPECT_EQ(reports(), "ERR_UPDTXTR_FN ERR_UPDTXTR_3DNAME ERR_TXTR_0_NAME ERR_UPDTXTR_FN");
  EXPECT_EQ(g_scene->textures.size(), count);
  EXPECT_TRUE(find_texture("default")->procedural);

  Texture *used = add_image("used");
  // A texture in use cannot be deleted. The count is set by hand, since no surface refers to this
  // one.
  used->users = 1;
  delete_texture(*used);
  EXPECT_EQ(reports(), "ERR_TXTR_SURFPNT");
  used->users = 0;
}

TEST_F(TextureTest, ComparesAndListsWhatATextureShows) {
  add_image("a")->bdf_save = false;
  add_image("b");
  // Turning off bdf_save on one of them must not count as a difference.
  EXPECT_TRUE(compare_textures("a", "b"));
  find_texture("b")->mapping.window.u_max = 0.5f;
  EXPECT_FALSE(compare_textures("a", "b"));
  EXPECT_FALSE(compare_textures("a", "default"));

  compute_mipmap(*find_texture("a")->mapping.image, 0);
  testing::internal::CaptureStdout();
  // Null lists all textures: the pattern comes from the default one and the halved window from b.
  list_textures(nullptr);
  std::fflush(stdout);
  const std::string text = testing::internal::GetCapturedStdout();
  for (const char *part : {"Procedural texture: Hlssweep.", "Color # 3 = (0.5 0.5 0.5).",
                           "Resolution: x = 8, y = 8, z = 3", "Window = (0, 0) to (0.5, 1)."}) {
    EXPECT_NE(text.find(part), text.npos) << part << text;
  }
}

}  // namespace
