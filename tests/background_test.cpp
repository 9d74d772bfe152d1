// Qv_Background and Qv_Inquire_Background.
#include <filesystem>
#include <fstream>

#include "materials/textures.h"
#include "render/background.h"
#include "scene/scene.h"
#include "textures.h"

using namespace qv;

namespace {

// Gives each test a surface "marble", a folder on the search path for colour maps and a map in it
// that goes from black to white. The closing reports() drops what the setup reported, since asking
// for reports also clears them.
class BackgroundTest : public LibraryTest {
 protected:
  BackgroundTest() {
    Qv_Surface("marble", CMDEND);
    Qv_Set_Environment("QX_SEARCHPATH_COLORMAPS", folder().c_str());
    std::ofstream(path("two.cmp")) << "cmaplength 2\nentry 0 0 0\nentry 255 255 255\n";
    reports();
  }

  static std::string scheme() {
    QdToken answer = nullptr;
    Qv_Inquire_Background(qk_colorscheme, &answer, CMDEND);
    return answer ? answer : "none";
  }
  static int users() { return lookup_surface("marble")->users; }

  // Bound before the constructor body runs, so g_scene must be set by then and stay the same scene
  // for the whole test.
  const SceneOptions::Background &background = g_scene->opt.background;
};

const QdFloat kFour = 4, kHalf = 0.5f;
const QdColor kPink = {1, 0.5f, 0.25f};

TEST_F(BackgroundTest, AnswersWhatWasSet) {
  // The first separator ends the gradient's list, the second the pattern's and the third that of
  // the colour scheme, so the last qk_enabled switches the background itself, while the one after
  // qk_horiztop is for the horizon.
  Qv_Background(qk_colorscheme, qk_gradient, qk_color1, qk_rgb, &kPink, qk_horiztop, qk_enabled,
                qk_off, qk_horizpos, &kHalf, CMDSEP, qk_pattern, qk_type3, qk_xrepeat, &kFour,
                qk_color2, qk_rgb, &kPink, CMDSEP, CMDSEP, qk_enabled, qk_off, CMDEND);
  EXPECT_EQ(reports(), "");
  // The scheme named last wins, yet the gradient's settings are kept and can still be asked for
  // below.
  EXPECT_EQ(scheme(), "pattern");
  QdToken enabled, horizon, pattern;
  QdColor top, second;
  QdFloat place, x_repeat;
  Qv_Inquire_Background(qk_enabled, &enabled, CMDSEP, qk_gradient, qk_color1, &top, qk_horiztop,
                        qk_enabled, &horizon, qk_horizpos, &place, CMDSEP, qk_pattern, &pattern,
                        qk_color2, &second, qk_xrepeat, &x_repeat, CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(enabled, qk_off);
  EXPECT_EQ(top.g, 0.5f);
  EXPECT_EQ(horizon, qk_off);
  EXPECT_EQ(place, 0.5f);
  EXPECT_EQ(pattern, qk_type3);
  EXPECT_EQ(second.b, 0.25f);
  EXPECT_EQ(x_repeat, 4);
}

TEST_F(BackgroundTest, AListOfAGradientNeedsASeparatorOfItsOwn) {
  // The one separator ends the gradient's list and leaves the scheme's list open, where qk_enabled
  // is no valid token. The gradient is set all the same, but the background stays on.
  Qv_Background(qk_colorscheme, qk_gradient, qk_color1, qk_rgb, &kPink, CMDSEP, qk_enabled, qk_off,
                CMDEND);
  EXPECT_EQ(take_reports().at(0).label, "ERR_BAD_TOKEN_LIST");
  EXPECT_TRUE(background.colouring);
  EXPECT_EQ(scheme(), "gradient");
  // A failing call isn't undone as a whole: the background is switched off although an error is
  // reported.
  Qv_Background(qk_colorscheme, qk_color, CMDSEP, qk_enabled, qk_off, qk_on, CMDEND);
  EXPECT_EQ(reports(), "ERR_CMDSEP_EXPECTED");
  EXPECT_FALSE(background.colouring);
  EXPECT_EQ(scheme(), "gradient");
}

TEST_F(BackgroundTest, HoldsWhatItsSchemeShows) {
  const char *surface, *map;
  const auto inquire = [&] {
    Qv_Inquire_Background(qk_surfacelink, &surface, CMDSEP, qk_colormap, qk_filename, &map, CMDEND);
  };
  const int before = users();
  Qv_Background(qk_colorscheme, qk_surfacelink, "marble", CMDEND);
  EXPECT_EQ(users(), before + 1);
  EXPECT_EQ(scheme(), "surfacelink");
  inquire();
  EXPECT_STREQ(surface, "marble");
  EXPECT_EQ(map, nullptr);

  // An unknown surface leaves the old link in place, but a missing map file below falls back to
  // the plain colour and gives up the hold on "marble".
  Qv_Background(qk_colorscheme, qk_surfacelink, "granite", CMDEND);
  EXPECT_EQ(reports(), "ERR_BG_SURF");
  EXPECT_EQ(scheme(), "surfacelink");
  Qv_Background(qk_colorscheme, qk_colormap, qk_filename, "none.cmp", CMDEND);
  EXPECT_EQ(reports(), "ERR_CMAP_NOFILE");
  EXPECT_EQ(scheme(), "color");
  EXPECT_EQ(users(), before);

  Qv_Background(qk_colorscheme, qk_colormap, qk_filename, "two.cmp", CMDEND);
  EXPECT_EQ(scheme(), "colormap");
  inquire();
  EXPECT_EQ(surface, nullptr);
  EXPECT_STREQ(map, "two.cmp");
  // The same map under a second name shows that the new map replaces the old one, which leaves the
  // scene once the background drops it.
  std::filesystem::copy_file(path("two.cmp"), path("other.cmp"));
  Qv_Background(qk_colorscheme, qk_colormap, qk_filename, "other.cmp", CMDEND);
  EXPECT_EQ(g_scene->colour_maps.size(), 1u);
  Qv_Background(qk_colorscheme, qk_color, qk_rgb, &kPink, CMDEND);
  EXPECT_EQ(scheme(), "color");
  EXPECT_EQ(background.colour.g, 0.5f);
  EXPECT_EQ(g_scene->colour_maps.size(), 0u);
  EXPECT_EQ(reports(), "");
}

TEST_F(BackgroundTest, AColourMapRunsUpTheImage) {
  Qv_Background(qk_colorscheme, qk_colormap, qk_filename, "two.cmp", CMDEND);
  Background shown(g_scene->opt, true);
  // With 11 rows, row y shows the map at y/10: row 0 is black, row 5 is half way and row 10 is
  // white.
  shown.set_size(7, 11);
  EXPECT_EQ(shown.varies(), Background::Varies::by_row);
  EXPECT_EQ(shown.at_pixel(3, 0).r, 0);
  EXPECT_NEAR(shown.at_pixel(3, 5).g, 0.5f, 1e-4f);
  EXPECT_NEAR(shown.at_pixel(3, 10).b, 1, 1e-3f);
}

TEST_F(BackgroundTest, ASurfaceShowsItsTexturesAcrossTheImage) {
  constexpr int kWidth = 20, kHeight = 12;
  write_targa(path("image.tga"), kWidth, kHeight, speckle);
  update_texture("image", {}, {.image_file = path("image.tga"), .image_type = tok::TARGA});
  Surface &surface = *lookup_surface("marble");
  surface.colour = {0.5f, 0.25f, 0, 1};
  Qv_Background(qk_colorscheme, qk_surfacelink, "marble", CMDEND);
  const ImageSize size = {.width = kWidth, .height = kHeight, .frame_height = kHeight};
  const View view = {.world_to_eye = kIdentity, .eye_to_world = kIdentity};

  // Built while the surface has no layers, so it is a single colour, that of the surface.
  Background plain(g_scene->opt, true);
  plain.set_size(kWidth, kHeight);
  plain.look_through({}, size, view);
  EXPECT_EQ(plain.varies(), Background::Varies::nowhere);
  EXPECT_EQ(plain.at_pixel(5, 5).g, 0.25f);

  surface.layers.emplace_back().texture = TextureRef(g_scene->textures.find("image"));
  Background textured(g_scene->opt, true);
  textured.set_size(kWidth, kHeight);
  textured.look_through({}, size, view);
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      // Image and background have the same size, so pixel and texel match one to one. The texture
      // takes the place of the surface's red of 0.5, which leaves no trace in the result.
      EXPECT_NEAR(textured.at_pixel(x, y).r * 255, speckle(x, y)[0], 0.01) << x << ", " << y;
    }
  }
  EXPECT_EQ(reports(), "");
}

}  // namespace
