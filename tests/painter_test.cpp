// The painter's method shows what the z-buffer shows.
#include <cmath>

#include "quivex/quivex.h"
#include "render/render.h"
#include "scene/scene.h"
#include "support.h"

namespace qv {
namespace {

struct Picture {
  int width = 0;
  std::vector<QdColor> pixels;
};
Picture g_picture;

constexpr int kWidth = 240, kHeight = 180;

QdShort accept(QvRenderState *) {
  return 0;
}
QdShort take_row(QvRenderState *state, const QvScanlineInfo *line) {
  g_picture.width = state->x_resolution;
  g_picture.pixels.resize(static_cast<size_t>(state->x_resolution) * state->y_resolution);
  for (int x = 0; x < line->count; ++x) {
    g_picture.pixels[static_cast<size_t>(line->row) * g_picture.width + x] =
        line->colour_line[line->constant ? 0 : x];
  }
  return 0;
}

class PainterTest : public LibraryTest {
 protected:
  PainterTest() {
    Qv_Output_Driver("screen", qk_userdefined, "host", qk_od_fn_close, accept, qk_od_fn_initialize,
                     accept, qk_od_fn_outputscanline, take_row, CMDEND);
    SceneOptions &opt = g_scene->opt;
    opt.display_mode = tok::USERDEFINED;
    opt.resolution_x = kWidth;
    opt.resolution_y = kHeight;
    g_scene->quiet = true;
    Qv_Object_Define("ball", CMDEND);
    Qv_Primitive(qk_sphere, CMDEND);
    Qv_Object_End(CMDEND);
    Qv_Object_Define("box", CMDEND);
    Qv_Primitive(qk_box, CMDEND);
    Qv_Object_End(CMDEND);
    Light &lamp = g_scene->lights.add("lamp");
    lamp.settings.model = tok::LIGHT_DIRECTION;
    lamp.settings.shine_from = {1, 2, 3};
  }

  static void place(const char *object, const char *name, const QdVector &where, QvRgba colour) {
    Surface &surface = g_scene->surfaces.add(name);
    surface.colour = colour;
    Instance &instance = *add_instance(object, name);
    instance.surface = &surface;
    make_translate_matrix(instance.matrix, where, false);
    attach_child(tok::INSTANCE, "world", name);
  }
  static Picture render(Code method) {
    g_picture = {};
    g_scene->opt.render_level = method;
    render_world();
    return g_picture;
  }
  static float difference(const QdColor &a, const QdColor &b) {
    return std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b);
  }
};

}  // namespace

TEST_F(PainterTest, ShowsWhatTheZBufferShows) {
  g_scene->active_camera->settings.look_from = {2, 3, 7};
  place("box", "near", {1, 0, 3}, {1, 0, 0, 1});
  place("ball", "middle", {0, 0, 0}, {0, 1, 0, 1});
  place("box", "far", {-1, 0, -3}, {0, 0, 1, 1});
  for (const Code shading :
       {tok::OFF, tok::FLAT_SHADING, tok::GOURAUD_SHADING, tok::SMOOTH_SHADING}) {
    for (const bool antialias : {false, true}) {
      SCOPED_TRACE(testing::Message() << "shading " << shading << " antialias " << antialias);
      g_scene->opt.shading = shading;
      g_scene->opt.antialias = antialias;
      const Picture expected = render(tok::ZBUFFER), seen = render(tok::PAINTERS);
      EXPECT_EQ(reports(), "");
      ASSERT_EQ(seen.pixels.size(), static_cast<size_t>(kWidth * kHeight));
      int drawn = 0, different = 0;
      for (size_t i = 0; i < seen.pixels.size(); ++i) {
        drawn += difference(expected.pixels[i], {0, 0, 0}) > 0.05f;
        different += difference(expected.pixels[i], seen.pixels[i]) > 0.02f;
      }
      EXPECT_GT(drawn, 500);
      EXPECT_LT(different, drawn / 20);  // samples on edges may change hands
    }
  }
}

TEST_F(PainterTest, DrawsByTheMeanDepthOfAllVertices) {
  g_scene->opt.shading = tok::OFF;
  g_scene->active_camera->settings.look_from = {0, 0, 10};
  const auto add = [](const char *name, float z0, float z1, QvRgba colour) {
    Qv_Object_Define(name, CMDEND);
    Qv_Polygon_Begin(CMDEND);
    for (const QdVector &v : {QdVector{-1, -1, z0}, {1, -1, z0}, {1, 1, z1}, {-1, 1, z1}}) {
      Qv_Polygon_Data(qk_vertex, &v, CMDEND);
    }
    Qv_Polygon_End(CMDEND);
    Qv_Object_End(CMDEND);
    place(name, name, {0, 0, 0}, colour);
  };
  // They cross: the z-buffer would show both.
  add("slanted", -2, 3, {1, 0, 0, 1});
  add("upright", 0, 0, {0, 1, 0, 1});
  const Picture seen = render(tok::PAINTERS);
  for (const int row : {80, 100}) EXPECT_EQ(seen.pixels[row * kWidth + kWidth / 2].r, 1);
}

TEST_F(PainterTest, OpacityCountsWithTransparencyOnly) {
  place("box", "glass", {0, 0, 0}, {1, 0, 0, 1});
  Surface &glass = *g_scene->surfaces.find("glass");
  glass.face_opacity = 0.3f;
  glass.luminous = 1;
  glass.diffuse = glass.specular = glass.ambient = 0;
  SceneOptions &opt = g_scene->opt;
  opt.background.colour = {1, 1, 1, 1};
  for (const Code method : {tok::ZBUFFER, tok::PAINTERS}) {
    for (const Code shading : {tok::OFF, tok::FLAT_SHADING, tok::GOURAUD_SHADING}) {
      for (const bool transparency : {false, true}) {
        SCOPED_TRACE(testing::Message() << method << ' ' << shading << ' ' << transparency);
        opt.shading = shading;
        opt.transparency = transparency;
        const QdColor middle = render(method).pixels[kHeight / 2 * kWidth + kWidth / 2];
        EXPECT_NEAR(middle.r, 1, 1e-5);
        EXPECT_NEAR(middle.g, transparency ? 0.7f : 0, 1e-5);
      }
    }
  }
}

TEST_F(PainterTest, ASurfaceCanBeLitInAnUnshadedScene) {
  place("box", "box", {0, 0, 0}, {1, 1, 1, 1});
  const auto middle = [] {
    return render(tok::ZBUFFER).pixels[kHeight / 2 * kWidth + kWidth / 2].r;
  };
  SceneOptions &opt = g_scene->opt;
  opt.shading = tok::OFF;
  g_scene->surfaces.find("box")->shading_override = tok::FLAT_SHADING;
  const float lit = middle();
  opt.shading = tok::FLAT_SHADING;
  EXPECT_EQ(lit, middle());
  EXPECT_GT(lit, 0.1f);
}

}  // namespace qv
