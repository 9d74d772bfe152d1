// Textures and reflected maps in finished pictures of all methods that show them.
#include <cmath>

#include "materials/reflection_maps.h"
#include "materials/textures.h"
#include "render/render.h"
#include "scene/scene.h"
#include "screen.h"
#include "textures.h"

using namespace qv;

namespace {

constexpr int kWidth = 40, kHeight = 30;

/// One thing in the middle of the world, seen from the z axis. Its surface glows, so that the light
/// does not matter.
class TexturingTest : public TextureImageTest {
 protected:
  TexturingTest() {
    surface_.luminous = 1;
    surface_.diffuse = surface_.specular = surface_.ambient = 0;
    look_from({0, 0, 10});
  }

  void look_from(const QdVector &from) {
    // Seen from 10 away, the focal length matches the distance, so the 4 by 3 window lies in the
    // plane of the origin and each of the 40 by 30 pixels covers 0.1 there.
    const QdFloat distance = 10, window[] = {4, 3};
    Qv_Camera("default", qk_lookfrom, &from, CMDSEP, qk_focallength, &distance, CMDSEP, qk_window,
              window, CMDEND);
  }

  template <class... Arguments>
  void show(Arguments... primitive) {
    define_object("thing", [&] { Qv_Primitive(primitive..., CMDEND); });
    place("thing", "thing", "surface");
  }
  void show_rectangle() {
    // Just as large as the camera's window, so the rectangle fills the picture when seen from the
    // front.
    const QdFloat width = 4, length = 3;
    show(qk_rectangle, qk_width, &width, CMDSEP, qk_length, &length, CMDSEP, qk_upaxis, qk_zaxis);
  }

  /// A layer with an image whose bytes `colour` tells.
  void add_image(int width, int height, const std::function<std::array<int, 3>(int, int)> &colour) {
    write_targa(path("image.tga"), width, height, colour);
    update_texture("image", {}, {.image_file = path("image.tga"), .image_type = tok::TARGA});
    surface_.layers.emplace_back().texture = TextureRef(g_scene->textures.find("image"));
  }

  const Picture &render(QdToken method) { return screen_.render(method); }

  Screen screen_{kWidth, kHeight};
  const QdToken methods_[3] = {qk_zscanline, qk_zbuffer, qk_painters};

  Surface &surface_ = g_scene->surfaces.add("surface");
};

TEST_F(TexturingTest, ALifeSizeImageComesBackTexelForTexel) {
  add_image(kWidth, kHeight, speckle);
  show_rectangle();
  // Pixel centres fall on texel centres, so filtering has nothing to blend and the tolerance can
  // be a hundredth of a byte step.
  for (const QdToken method : methods_) {
    const Picture &picture = render(method);
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        const QvRgba &c = picture.at(x, y);
        const auto [red, green, blue] = speckle(x, y);
        ASSERT_NEAR(c.r * 255, red, 0.01) << method << ": " << x << ", " << y;
        ASSERT_NEAR(c.b * 255, blue, 0.01) << method << ": " << x << ", " << y;
      }
    }
  }
}

TEST_F(TexturingTest, PerspectiveReachesTheTexture) {
  // Red grows with u and green with v, so a pixel's colour tells which place of the texture it
  // shows.
  add_image(256, 256, [](int x, int y) { return std::array{x, y, 0}; });
  show_rectangle();
  const QdVector from = {4, 0, 5};
  look_from(from);
  const float far = std::sqrt(dot(from, from));
  // Two perpendicular unit vectors: far is about 6.40, which makes ahead about (-0.62, 0, -0.78)
  // and right about (0.78, 0, -0.62).
  const QdVector ahead = from * (-1 / far), right = {-ahead.z, 0, ahead.x};
  for (const QdToken method : methods_) {
    const Picture &picture = render(method);
    int checked = 0;
    for (int y = 2; y < kHeight - 2; ++y) {
      for (int x = 2; x < kWidth - 2; ++x) {
        const float across = ((static_cast<float>(x) + 0.5f) / kWidth - 0.5f) * 4;
        const float up = ((static_cast<float>(y) + 0.5f) / kHeight - 0.5f) * 3;
        // The ray goes to the pixel's place on the window, 10 ahead of the camera. Scaling it so
        // that z comes to 0 then gives the point on the rectangle.
        const QdVector ray = ahead * 10 + right * across + QdVector{0, up, 0};
        const QdVector place = from - ray * (from.z / ray.z);
        const float u = place.x / 4 + 0.5f, v = place.y / 3 + 0.5f;
        if (u < 0.1f || u > 0.9f || v < 0.1f || v > 0.9f) continue;
        ++checked;
        ASSERT_NEAR(picture.at(x, y).r, u, 0.012f) << method << ": " << x << ", " << y;
        ASSERT_NEAR(picture.at(x, y).g, v, 0.012f) << method << ": " << x << ", " << y;
      }
    }
    // Keeps the test from passing when the loop has skipped nearly all of its pixels.
    EXPECT_GT(checked, 100);
  }
}

// The texture's square on a trapezoid: it looks like one that leans back to twice the distance.
TEST_F(TexturingTest, AQuadrilateralIsMappedAsAWhole) {
  add_image(256, 256, [](int x, int y) { return std::array{x, y, 0}; });
  Texture &texture = *surface_.layers[0].texture;
  texture.mapping.sampling = tok::EWA;
  texture.map_matrix_computed = true;
  const QdInt four = 4;
  const QdVector corners[] = {{-2, -1.5f, 0}, {2, -1.5f, 0}, {1, 1.5f, 0}, {-1, 1.5f, 0}};
  const QdVector square[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  show(qk_polygon, qk_numvertices, &four, CMDSEP, qk_vertex, corners, CMDSEP, qk_texture, square);
  for (const QdToken method : methods_) {
    const Picture &picture = render(method);
    for (int y = 2; y < kHeight - 2; ++y) {
      // The trapezoid narrows from the whole width of the picture to half of it: height 0.5 gives
      // 0.75.
      const float height = (static_cast<float>(y) + 0.5f) / kHeight, width = 1 - height / 2;
      // At the top the trapezoid covers columns 10 to 29, so columns 12 to 27 stay inside it at
      // any height.
      for (int x = 12; x < kWidth - 12; ++x) {
        const float u = ((static_cast<float>(x) + 0.5f) / kWidth - 0.5f) / width + 0.5f;
        ASSERT_NEAR(picture.at(x, y).r, u, 0.012f) << method << ": " << x << ", " << y;
        // The upper edge counts as twice as far away, so v rises slowly at first: at height 0.5 it
        // is 0.5 / 1.5, or a third, where a plain blend would give a half.
        ASSERT_NEAR(picture.at(x, y).g, height / (2 - height), 0.012f) << method << ": " << y;
      }
    }
  }
}

TEST_F(TexturingTest, AProjectionTakesThePlaceOfTheCoordinates) {
  add_image(256, 256, [](int x, int y) { return std::array{x, y, 0}; });
  show(qk_sphere);
  // These axes span the camera's window, 4 by 3 from its lower left corner, so u and v come close
  // to the pixel's share of the picture.
  const QdVector corner = {-2, -1.5f, 0}, right = {2, -1.5f, 0}, top = {-2, 1.5f, 0};
  Qv_TxtrParam(qk_instance, "thing", qk_enabled, qk_on, CMDSEP, qk_model, qk_orthographic, CMDSEP,
               qk_origin, &corner, CMDSEP, qk_upoint, &right, CMDSEP, qk_vpoint, &top, CMDEND);
  for (const QdToken method : methods_) {
    const Picture &picture = render(method);
    for (const int x : {14, 20, 25}) {
      // The ball bulges towards the camera, which shifts the coordinates a little, by about 0.01
      // in column 14; the tolerance allows for that.
      EXPECT_NEAR(picture.at(x, 12).r, (static_cast<float>(x) + 0.5f) / kWidth, 0.03f) << method;
      EXPECT_NEAR(picture.at(x, 12).g, 12.5f / kHeight, 0.03f) << method;
    }
  }
}

TEST_F(TexturingTest, AnImageMakesHoles) {
  add_image(2, 1, [](int x, int) { return std::array{x * 255, x * 255, x * 255}; });
  surface_.layers[0].texture->mapping.sampling = tok::POINTSAMPLE;
  // The image sets the opacity too: the black left texel lets the blue background through, and the
  // white right one stays solid. Point sampling keeps the two from mixing.
  surface_.layers[0].face_opacity.enabled = true;
  show_rectangle();
  g_scene->opt.background.colour = {0, 0, 0.5f, 1};
  const Picture &picture = render(qk_zscanline);
  EXPECT_NEAR(picture.at(10, 15).b, 0.5f, 0.01f);
  EXPECT_NEAR(picture.at(10, 15).r, 0, 0.01f);
  EXPECT_NEAR(picture.at(30, 15).r, 1, 0.01f);
}

TEST_F(TexturingTest, APoleOfASphereMapHasNothingOfTheOtherOne) {
  add_image(16, 16, [](int, int y) { return std::array{y < 8 ? 0 : 255, 0, 0}; });
  SphereMapSettings settings;
  settings.texture = surface_.layers[0].texture;
  const auto map = SphereMap::make(settings);
  ASSERT_TRUE(map);
  for (const float pole : {-1.0f, 1.0f}) {
    for (const float radius : {0.0f, 0.001f, 0.1f}) {
      // The four corners surround the pole, a quarter turn apart; with radius 0 they are one and
      // the same direction. Filtering there must not reach over the end of the image to the rows
      // of the other pole.
      PixelCorners corners;
      for (int i = 0; i < 4; ++i) {
        corners[i] = lanes(QdVector{i % 2 ? radius : -radius, pole, i < 2 ? radius : -radius});
      }
      LaneColour colour;
      Mask covered;
      map->sample(corners, Mask{-1}, colour, covered);
      EXPECT_TRUE(covered[0]);
      // Rows from 8 up are red, so the upper pole gives 1 and the lower one 0.
      EXPECT_NEAR(colour.r[0], pole > 0, 0.01f) << radius;
    }
  }
}

// A mirror ball from afar: the face of the cube follows from the direction of the reflection.
TEST_F(TexturingTest, AMirrorBallShowsTheSixFaces) {
  constexpr std::array<int, 3> kColours[] = {{255, 0, 0},   {0, 255, 0},   {0, 0, 255},
                                             {255, 255, 0}, {255, 0, 255}, {0, 255, 255}};
  // Without its own glow the ball shows nothing but the reflection, as the fixture has set the
  // other shares to 0.
  surface_.luminous = 0;
  CubeMapSettings &map = surface_.cubical_map.emplace();
  map.enabled = true;
  for (int i = 0; i < 6; ++i) {
    const std::string name = path("face" + std::to_string(i) + ".tga");
    write_targa(name, 8, 8, [&](int, int) { return kColours[i]; });
    attach_texture_image(map.faces[i], name, tok::TARGA);
  }
  // Fine steps keep the ball close to the ideal sphere that the expected directions assume.
  const QdInt steps = 64;
  show(qk_sphere, qk_usubdiv, &steps, CMDSEP, qk_vsubdiv, &steps);
  const QdVector from = {0, 0, 1000};
  // From 1000 away the rays are nearly parallel, and a window 2 high just holds a ball of radius
  // 1. Its sides are 4 to 3 like those of the picture, so one scale serves both axes below.
  const QdFloat distance = 1000, window[] = {4 / 1.5f, 2};
  Qv_Camera("default", qk_lookfrom, &from, CMDSEP, qk_focallength, &distance, CMDSEP, qk_window,
            window, CMDEND);
  for (const QdToken method : methods_) {
    const Picture &picture = render(method);
    int checked = 0;
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        const float nx = (static_cast<float>(x - kWidth / 2) + 0.5f) * 2 / kHeight;
        const float ny = (static_cast<float>(y - kHeight / 2) + 0.5f) * 2 / kHeight;
        const float nz = std::sqrt(std::max(1 - nx * nx - ny * ny, 0.0f));
        if (nz < 0.6f) continue;  // near the ball's edge, or beside it
        // The direction to the viewer, (0, 0, 1), mirrored at the normal: twice nz times the
        // normal, less that direction. The ball's middle gives (0, 0, 1) again, and where nz is
        // 0.6 the z part is 2 * 0.36 - 1 = -0.28.
        const float r[3] = {2 * nz * nx, 2 * nz * ny, 2 * nz * nz - 1};
        const float size[3] = {std::abs(r[0]), std::abs(r[1]), std::abs(r[2])};
        // The largest component chooses the axis and its sign the face: +z is face 0, -x face 2
        // and +x face 3, for instance.
        const auto axis = std::max_element(size, size + 3) - size;
        const float next = std::max(size[(axis + 1) % 3], size[(axis + 2) % 3]);
        if (size[axis] - next < 0.35f) continue;  // near an edge of the cube
        const int face = axis == 2   ? (r[2] > 0 ? 0 : 1)
                         : axis == 0 ? (r[0] < 0 ? 2 : 3)
                                     : (r[1] > 0 ? 4 : 5);
        ++checked;
        const QvRgba &c = picture.at(x, y);
        ASSERT_NEAR(c.r * 255, kColours[face][0], 3) << method << ": " << x << ", " << y;
        ASSERT_NEAR(c.g * 255, kColours[face][1], 3) << method << ": " << x << ", " << y;
        ASSERT_NEAR(c.b * 255, kColours[face][2], 3) << method << ": " << x << ", " << y;
      }
    }
    EXPECT_GT(checked, 150);
  }
}

}  // namespace
