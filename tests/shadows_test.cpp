// Shadows in pictures: where they fall, what throws them, and their way through map files.
#include <cmath>
#include <fstream>
#include <functional>

#include "materials/textures.h"
#include "render/pass.h"
#include "render/render.h"
#include "render/shadow_map.h"
#include "scene/scene.h"
#include "screen.h"
#include "textures.h"

using namespace qv;

namespace {

// Together with kHalfWorld this makes 160 / 16 = 10 pixels per unit, so a pixel is 0.1 wide.
constexpr int kSize = 160;
constexpr float kHalfWorld = 8;  ///< the picture reaches from -8 to 8

/// The red of the last picture.
std::vector<float> g_picture;

// The host's reply about shadow maps. As the tests below show, 0 lets them be made, 1 renders
// without new ones, 2 switches opt.shadows off and 4 ends the render with a FatalReport.
QdInt g_answer = 0;
int g_questions = 0;
void answer_question(const QvUserConfirmRequest *request, QdInt *answer) {
  EXPECT_EQ(request->type, 2);
  ++g_questions;
  *answer = g_answer;
}

int g_calls_left = 0;
// Says yes exactly once: the count is tested before it falls, so with 2 the first two calls pass,
// the third aborts and later ones see negative numbers.
void abort_later(QvUserInterruptInfo *, QdInt *answer) {
  *answer = g_calls_left-- == 0;
}

/// A white floor, seen from above, on which things stand.
class ShadowsTest : public LibraryTest {
 protected:
  // Looks straight down with -z at the top, so columns run along x and rows along z. In parallel
  // projection a thing's height does not shift it in the picture.
  ShadowsTest() {
    Qv_Set_User_Confirmation_Handler(answer_question);
    g_answer = g_questions = 0;
    Camera::Settings &camera = g_scene->active_camera->settings;
    camera.projection = tok::ORTHOGRAPHIC;
    camera.window_width = camera.window_height = 2 * kHalfWorld;
    camera.look_from = {0, 50, 0};
    camera.look_at = {0, 0, 0};
    camera.look_up = {0, 0, -1};

    // Without ambient light a point in full shadow gets nothing at all, which lets is_dark() use a
    // very low limit.
    Qv_Surface("chalk", qk_color, qk_rgb, by(QdColor{1, 1, 1}), CMDSEP, qk_shadingcoeffs,
               qk_ambient, by(0.0f), qk_diffuse, by(1.0f), qk_specular, by(0.0f), CMDEND);
    define_object("stage", [] {
      Qv_Primitive(qk_rectangle, qk_width, by(40.0f), CMDSEP, qk_length, by(40.0f), CMDEND);
    });
    define_object("ball", [] {
      Qv_Primitive(qk_sphere, qk_radius, by(1.0f), CMDSEP, qk_usubdiv, by(64), CMDSEP, qk_vsubdiv,
                   by(32), CMDEND);
    });
    // 4 high around its centre, so it stands on the floor when placed at y = 2.
    define_object("block", [] {
      Qv_Primitive(qk_box, qk_width, by(2.0f), CMDSEP, qk_height, by(4.0f), CMDSEP, qk_length,
                   by(2.0f), CMDEND);
    });
    place("stage", "floor", {0, 0, 0});
  }
  // The handlers would outlive the test, and some tests end with one still set.
  ~ShadowsTest() override {
    Qv_Set_User_Interrupt_Handler(nullptr);
    Qv_Set_User_Confirmation_Handler(nullptr);
  }

  static Instance &place(const char *object, const char *name, QdVector where) {
    ::place(object, name, "chalk", where);
    return *g_scene->instances.find(name);
  }
  static Light &shine(const char *name, QdToken model, QdVector from, QdVector towards = {}) {
    Qv_Light(name, qk_model, model, CMDSEP, qk_shinefrom, &from, CMDSEP, qk_shineat, &towards,
             CMDSEP, qk_cutoff, by(40.0f), CMDSEP, qk_distance, by(1000.0f), CMDSEP, qk_dropoff,
             by(1), CMDSEP, qk_shadowmap, "default", qk_enabled, qk_on, CMDEND);
    return *g_scene->lights.find(name);
  }

  // Returns the shared g_picture, which the next call overwrites; tests that compare two pictures
  // copy the first.
  const std::vector<float> &render() {
    g_picture.clear();
    for (const QvRgba &pixel : screen_.render().pixels) g_picture.push_back(pixel.r);
    return g_picture;
  }
  /// The point of the floor that a pixel shows.
  static QdVector floor_at(int x, int y) {
    // Takes the pixel's centre: pixel 80 gives (80.5 / 160 * 2 - 1) * 8 = 0.05.
    const auto place = [](int i) {
      return ((static_cast<float>(i) + 0.5f) / kSize * 2 - 1) * kHalfWorld;
    };
    return {place(x), 0, place(y)};
  }
  /// The brightness of the last picture there.
  static float brightness(float x, float z) {
    // The reverse of floor_at(): 3 gives (3 / 8 + 1) * 160 / 2 = 110. Coordinates must stay below
    // 8, or x would run into the next row.
    const auto pixel = [](float at) { return static_cast<int>((at / kHalfWorld + 1) * kSize / 2); };
    return g_picture.at(pixel(z) * kSize + pixel(x));
  }
  static bool is_dark(float x, float z) { return brightness(x, z) < 0.05f; }

  SceneOptions &opt = g_scene->opt;
  Screen screen_{kSize, kSize};
};

/// How far the way from a point to a light passes from a place.
float distance_from_ray(const QdVector &point, const QdVector &to_light, const QdVector &place) {
  // By Pythagoras: for a ray up the y axis and a place at (3, 4, 0), 4 lies along the ray and
  // sqrt(25 - 16) = 3 is the distance. Rounding can make the difference slightly negative, hence
  // the max().
  const QdVector offset = place - point;
  const float along = dot(offset, to_light) / std::sqrt(dot(to_light, to_light));
  return std::sqrt(std::max(dot(offset, offset) - along * along, 0.0f));
}

}  // namespace

TEST_F(ShadowsTest, BallsThrowShadowsWhereGeometryPredicts) {
  const QdVector ball = {-1, 2.5f, 0.5f};
  place("ball", "ball", ball);
  const struct {
    QdToken model;
    QdVector from;
  } lights[] = {{qk_spot, {-6, 9, 2}},
                {qk_point, {-6, 9, 2}},
                {qk_direction, {-3, 4, 1}},
                {qk_direction, {0, 1, 0.1f}}};
  for (const auto &[model, from] : lights) {
    shine("lamp", model, from, ball);
    for (const Code method : {tok::ZSCANLINE, tok::ZBUFFER, tok::PAINTERS}) {
      opt.render_level = method;
      render();
      int wrong = 0, dark = 0, lit = 0;
      for (int y = 0; y < kSize; ++y) {
        for (int x = 0; x < kSize; ++x) {
          const QdVector point = floor_at(x, y);
          if (distance_from_ray(point, {0, 1, 0}, ball) < 1.1f) continue;  // the ball hides it
          const QdVector to_light = model == qk_direction ? from : from - point;
          if (model == qk_spot && distance_from_ray(ball, to_light, point) > 5)
            continue;  // no cone
          const float distance = distance_from_ray(point, to_light, ball);
          const float bright = g_picture[y * kSize + x];
          // The ball's radius is 1. Between 0.85 and 1.15 the edge may be soft, so nothing is
          // expected there.
          if (distance < 0.85f) {
            ++dark;
            wrong += bright > 0.02f;
          } else if (distance > 1.15f) {
            ++lit;
            wrong += bright < 0.2f;
          }
        }
      }
      EXPECT_EQ(wrong, 0) << &from - &lights[0].from << " " << method;
      // The last light stands almost overhead, with from.x at 0. The ball then hides most of its
      // own shadow, so no number of dark pixels is asked for.
      EXPECT_TRUE(dark > 150 || from.x == 0);
      EXPECT_GT(lit, 5000);
    }
    Qv_Remove(qk_light, "lamp", CMDEND);
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(ShadowsTest, BlocksStandOnTheirShadows) {
  place("block", "block", {0, 2, 0});
  // The shadow goes one unit in x per unit of height and drifts by -0.25 in z for each. From the
  // block's side at x = 1 and its top at 4 it reaches x = 5, so 4.5 is still inside.
  shine("sun", qk_direction, {-2, 2, 0.5f});
  render();
  // Not even at the foot does light come through, and the lit top is even.
  for (float x = 1.1f; x < 4.5f; x += 0.1f) EXPECT_TRUE(is_dark(x, -0.25f * x)) << x;
  // One direction on one flat face gives one brightness, so the samples are compared exactly. A
  // top that shadowed itself in places would fail here.
  const float top = brightness(0, 0);
  EXPECT_GT(top, 0.5f);
  for (float x = -0.9f; x < 0.95f; x += 0.1f) {
    for (float z = -0.9f; z < 0.95f; z += 0.1f) EXPECT_EQ(brightness(x, z), top) << x << " " << z;
  }
}

TEST_F(ShadowsTest, AreTheSameInScenesOfAnySize) {
  Instance &ball = place("ball", "ball", {});
  Instance &floor = *g_scene->instances.find("floor");
  Camera::Settings &camera = g_scene->active_camera->settings;
  const auto scaled = [](float scale, float height) {
    return QdMatrix{{{scale, 0, 0, 0}, {0, scale, 0, 0}, {0, 0, scale, 0}, {0, height, 0, 1}}};
  };
  // Each light throws the shadow of the ball at height 3 on (3, 0): from (-6, 9) the ray falls 6
  // over 6 to the ball and then 3 over 3, and from (-60, 63) it falls 60 over 60 first.
  const struct {
    QdToken model;
    QdVector from;
    int16_t dropoff;
  } lights[] = {{qk_direction, {-1, 1, 0}, 1},
                {qk_point, {-6, 9, 0}, 1},
                {qk_point, {-60, 63, 0}, 1},
                {qk_spot, {-6, 9, 0}, 1},
                {qk_spot, {-6, 9, 0}, 0}};
  for (const float scale : {0.001f, 0.01f, 1.0f, 1e5f}) {
    camera.look_from = {0, 50 * scale, 0};
    camera.window_width = camera.window_height = 2 * kHalfWorld * scale;
    camera.hither = scale;
    camera.yon = 100 * scale;
    ball.matrix = scaled(scale, 3 * scale);
    // With both factors at 1e5 the floor is 4e11 units wide. A map stretched over all of it would
    // have no detail left for the ball.
    for (const float floor_width : {1.0f, 1e5f}) {
      floor.matrix = scaled(scale * floor_width, 0);
      for (const auto &[model, from, dropoff] : lights) {
        // Without a cone, it doesn't matter where a spot light is aimed.
        const QdVector target = dropoff == 0 ? from + QdVector{-1, 0, 0} : QdVector{};
        const QdVector place = model == qk_direction ? from : from * scale;
        Light &lamp = shine("lamp", model, place, target * scale);
        lamp.settings.dropoff = dropoff;
        // Beyond the 1000 that shine() sets: at scale 1e5 the distant lamp is some 8.7 million
        // units away.
        lamp.settings.distance = 1e9f;
        render();
        const auto which = &from - &lights[0].from;
        EXPECT_TRUE(is_dark(3, 0)) << scale << " " << floor_width << " " << which;
        // The near lamp widens the ball's shadow to about 1.5 on each side here, so 1.8 is just
        // outside.
        for (const auto &[x, z] :
             {std::pair{3.0f, 1.8f}, {3.0f, -1.8f}, {5.5f, 0.0f}, {-2.0f, 0.0f}}) {
          EXPECT_GT(brightness(x, z), 0.2f)
              << scale << " " << floor_width << " " << which << " " << x;
        }
        Qv_Remove(qk_light, "lamp", CMDEND);
      }
    }
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(ShadowsTest, ThickGroundsLeaveThemSharp) {
  define_object("slab", [] {
    Qv_Primitive(qk_box, qk_width, by(800.0f), CMDSEP, qk_height, by(40.0f), CMDSEP, qk_length,
                 by(800.0f), CMDEND);
  });
  g_scene->instances.find("floor")->hidden = true;
  // Half of the slab's height of 40 below zero, so its top takes the place of the hidden floor.
  place("slab", "slab", {0, -20, 0});
  place("ball", "ball", {0, 3, 0});
  shine("sun", qk_direction, {-1, 1, 0});
  render();
  EXPECT_TRUE(is_dark(3, 0));
  for (const float z : {-1.3f, 1.3f}) EXPECT_GT(brightness(3, z), 0.5f);
}

TEST_F(ShadowsTest, NoLightFallsBetweenTwoThatThrowThem) {
  // The sheet's shadow covers the block, whose own edges must not show in it.
  define_object("sheet", [] {
    Qv_Primitive(qk_rectangle, qk_width, by(6.0f), CMDSEP, qk_length, by(6.0f), CMDEND);
  });
  place("sheet", "sheet", {-6, 9, 0});
  place("block", "block", {0, 2, 0});
  // Shadows shift in x by the height they fall. The sheet, from -9 to -3, covers 0 to 6 on the
  // floor and -4 to 2 at the height of the block's top. The block's own shadow ends at 5, within
  // that.
  shine("sun", qk_direction, {-1, 1, 0});
  render();
  for (float x = -0.95f; x < 5; x += 0.1f) {
    for (float z = -0.95f; z < 1; z += 0.1f) EXPECT_TRUE(is_dark(x, z)) << x << " " << z;
  }
}

TEST_F(ShadowsTest, ExtrudedThingsThrowThemWhole) {
  define_object("sheet", [] {
    Qv_Primitive(qk_rectangle, qk_width, by(2.0f), CMDSEP, qk_length, by(2.0f), CMDEND);
  });
  Surface &thick = g_scene->surfaces.add("thick");
  RenderModel::Extrude &extrude = thick.render_model.emplace().extrude;
  extrude.enabled = extrude.front_face = extrude.side_faces = extrude.back_face = true;
  // The sheet at height 5 shades x from 4 to 6, and its far side at height 1 shades 0 to 2.
  // Without the extrusion 1.5 would be lit.
  extrude.depth = 4;
  place("sheet", "sheet", {0, 5, 0}).surface = &thick;
  g_scene->instances.find("floor")->casts_shadows = false;
  shine("sun", qk_direction, {-1, 1, 0});
  render();
  EXPECT_TRUE(is_dark(1.5f, 0));
  EXPECT_TRUE(is_dark(5.5f, 0));
}

TEST_F(ShadowsTest, CatchersShowThemInTheConeOnly) {
  Qv_Surface("catcher", qk_shadowcatcher, qk_enabled, qk_on, CMDEND);
  g_scene->surfaces.add("glow").luminous = 1;
  // The glowing ground shows through the catcher and gives it something to darken; where no shadow
  // falls, the picture is exactly 1.
  place("stage", "below", {0, -1, 0}).surface = g_scene->surfaces.find("glow");
  g_scene->instances.find("floor")->surface = g_scene->surfaces.find("catcher");
  place("block", "block", {0, 2, 0});
  // From the lamp, both tested places lie behind the block. (3, 0) is on the cone's axis, but (7,
  // 0) is about 7.5 degrees off it, outside the cutoff of 5 set next, so no shadow may show there.
  shine("lamp", qk_spot, {-9, 9, 0}, {3, 0, 0});
  Qv_Light("lamp", qk_cutoff, by(5.0f), CMDEND);
  render();
  EXPECT_LT(brightness(3, 0), 0.5f);
  EXPECT_EQ(brightness(7, 0), 1);
}

TEST_F(ShadowsTest, EdgesAreAsSoftAsTheSettingsSay) {
  place("block", "block", {0, 2, 0});
  shine("sun", qk_direction, {-2, 2, 0});
  const auto soft_pixels = [&](float factor) {
    // qk_off belongs to qk_useglobalvalues: the map's own factor and samples count only when the
    // global ones are not used.
    Qv_Light("sun", qk_shadowmap, "default", qk_useglobalvalues, qk_enabled, qk_off, qk_resfactor,
             &factor, qk_numsamples, by(100), CMDEND);
    render();
    const float lit = brightness(-6, 0);
    return std::ranges::count_if(
        g_picture, [&](float bright) { return bright > 0.1f * lit && bright < 0.9f * lit; });
  };
  const auto hard = soft_pixels(1), soft = soft_pixels(10);
  EXPECT_GT(soft, 3 * hard);
  EXPECT_TRUE(is_dark(3, 0));
  EXPECT_EQ(reports(), "");
}

TEST_F(ShadowsTest, KeepTheirSharpnessWhenOtherThingsMove) {
  place("ball", "ball", {0, 1.5f, 0});
  Instance &moving = place("block", "block", {});
  shine("sun", qk_direction, {-2, 2, 0});
  float last = 0;
  // The block starts outside the picture, whose edge is at -8, and moves off by 2 percent at a
  // time. Its distance must not make the ball's shadow suddenly coarser or finer.
  for (float way = 10; way < 60; way *= 1.02f) {
    moving.matrix.m[3][0] = -way;
    render();
    const float lit = brightness(-6, -6);
    float softness = 0;
    // A floor pixel adds nothing when fully dark or lit and 0.5 halfway between, so the sum
    // measures how wide the edges are.
    for (const float bright : g_picture) softness += std::min(bright, lit - bright) / lit;
    if (last > 0) {
      EXPECT_LT(std::abs(softness - last), 0.5f * last) << way;
    }
    last = softness;
  }
}

TEST_F(ShadowsTest, SoftEdgesHaveNoSteps) {
  place("ball", "ball", {0, 3, 0});
  place("ball", "other", {0, 3, 6});  // a map that shows more has softer edges
  for (const auto &[model, from] :
       {std::pair{qk_direction, QdVector{-1, 1, 0}}, std::pair{qk_point, QdVector{-6, 9, 0}}}) {
    // With things all around, the lamp's map has six faces. The shadow lies across a border.
    if (model == qk_point) place("ball", "behind", {-20, 20, 0});
    Light &light = shine("lamp", model, from);
    light.shadow_maps.front().use_global_values = false;
    light.shadow_maps.front().params.res_factor = 12;
    light.shadow_maps.front().params.samples = 400;
    render();
    const float lit = brightness(3, 4);
    float steepest = 0;
    for (int y = 0; y < kSize; ++y) {
      for (int x = 1; x < kSize; ++x) {
        if (std::abs(floor_at(x, y).x) < 1.2f) continue;  // the ball hides it
        const float *pixel = &g_picture[y * kSize + x];
        steepest = std::max(steepest, std::abs(pixel[0] - pixel[-1]));
      }
    }
    EXPECT_TRUE(is_dark(3, 0));
    EXPECT_LT(steepest, 0.25f * lit) << (model == qk_point);
  }
}

TEST_F(ShadowsTest, ThingsAndSettingsDecideWhoThrowsThem) {
  Instance &block = place("block", "block", {0, 2, 0});
  Instance &floor = *g_scene->instances.find("floor");
  Light &sun = shine("sun", qk_direction, {-2, 2, 0});
  Qv_Surface("catcher", qk_shadowcatcher, qk_enabled, qk_on, CMDEND);
  Surface *chalk = g_scene->surfaces.find("chalk");
  const struct {
    const char *what;
    std::function<void(bool)> change;
  } cases[] = {
      {"hidden", [&](bool on) { block.hidden = on; }},
      {"casts none", [&](bool on) { block.casts_shadows = !on; }},
      {"receives none", [&](bool on) { floor.shadowed = !on; }},
      {"map off", [&](bool on) { sun.shadow_maps.front().enabled = !on; }},
      {"shadows off", [&](bool on) { opt.shadows = !on; }},
      {"catches only",
       [&](bool on) { block.surface = on ? g_scene->surfaces.find("catcher") : chalk; }},
  };
  for (const auto &c : cases) {
    // From the second case on, this render also shows that the change before was undone.
    render();
    EXPECT_TRUE(is_dark(3, 0)) << c.what;
    c.change(true);
    render();
    EXPECT_GT(brightness(3, 0), 0.5f) << c.what;
    c.change(false);
  }
  // A second light leaves half of it.
  shine("other", qk_direction, {2, 2, 0});
  render();
  // Each light comes in at 45 degrees and gives cos 45 = 0.707. At (3, 0) the block takes away the
  // sun's share, at (-3, 0) the other's.
  EXPECT_NEAR(brightness(3, 0), 0.707f, 0.02f);
  EXPECT_NEAR(brightness(-3, 0), 0.707f, 0.02f);
}

TEST_F(ShadowsTest, LightFallsThroughTheHolesOfATexture) {
  write_targa(path("half.tga"), 64, 64, [](int x, int) {
    const int value = x < 32 ? 0 : 255;
    return std::array{value, value, value};
  });
  update_texture("half", {}, {.image_file = path("half.tga"), .image_type = tok::TARGA});
  define_object("sheet", [] {
    Qv_Primitive(qk_rectangle, qk_width, by(2.0f), CMDSEP, qk_length, by(2.0f), CMDEND);
  });
  Surface &surface = g_scene->surfaces.add("lace");
  TextureLayer &layer = surface.layers.emplace_back();
  layer.texture = TextureRef(g_scene->textures.find("half"));
  place("sheet", "sheet", {0, 4, 0}).surface = &surface;
  shine("sun", qk_direction, {-2, 2, 0});
  const auto dark_quarters = [&] {
    render();
    // The sheet at height 4 shades x from 3 to 5 and z from -1 to 1; these are the centres of its
    // quarters. The sum counts the dark ones: once the half-black image sets the opacity, two of
    // them let light through.
    return is_dark(3.5f, -0.5f) + is_dark(4.5f, -0.5f) + is_dark(3.5f, 0.5f) + is_dark(4.5f, 0.5f);
  };
  EXPECT_EQ(dark_quarters(), 4);
  layer.face_opacity.enabled = true;
  EXPECT_EQ(dark_quarters(), 2);
  g_scene->opt.transparency = false;  // concerns only what the picture shows
  EXPECT_EQ(dark_quarters(), 2);
  EXPECT_EQ(reports(), "");
}

TEST_F(ShadowsTest, FineMeshesThrowThemToo) {
  // Its polygons are smaller than the map's pixels.
  define_object("pearl", [] {
    // 700 * 350 = 245000 facets, far more than a map with a resolution of 128 can sample one by
    // one. Those that fall between samples must not leave gaps in the shadow.
    Qv_Primitive(qk_sphere, qk_radius, by(1.0f), CMDSEP, qk_usubdiv, by(700), CMDSEP, qk_vsubdiv,
                 by(350), CMDEND);
  });
  place("pearl", "pearl", {0, 3, 0});
  Light &lamp = shine("lamp", qk_point, {-6, 9, 0});
  lamp.shadow_maps.front().use_global_values = false;
  lamp.shadow_maps.front().params.resolution = 128;
  render();
  EXPECT_TRUE(is_dark(3, 0));
  EXPECT_GT(brightness(3, 3), 0.2f);
}

TEST_F(ShadowsTest, MapsFromFilesGiveTheSamePicture) {
  place("ball", "ball", {0, 2, 0});
  Light &lamp = shine("lamp", qk_point, {-5, 7, 1});
  const std::string file = path("lamp.map");
  Qv_Light("lamp", qk_shadowmap, "default", qk_shadowmapfilename, file.c_str(), CMDEND);
  const std::vector<float> made = render();
  ASSERT_TRUE(is_dark(2, -0.3f));

  // Flushing drops the maps in memory and the answer forbids new ones, so the shadow can come only
  // from the file. The picture must match exactly.
  g_answer = 1;  // no new maps
  Qv_Flush(qk_shadowmaps, CMDEND);
  EXPECT_EQ(render(), made);
  EXPECT_EQ(reports(), "");

  // What throws none any more leaves none in the file either.
  Instance &ball = *g_scene->instances.find("ball");
  std::ifstream stream(file, std::ios::binary);
  const std::string whole((std::istreambuf_iterator<char>(stream)), {});
  // With the ball hidden a new map is made and replaces the file, which is why its old content was
  // read before. Loaded again after the flush, it must still show no shadow.
  g_answer = 0;
  ball.hidden = true;
  render();
  EXPECT_FALSE(is_dark(2, -0.3f));
  Qv_Flush(qk_shadowmaps, CMDEND);
  g_answer = 1;
  render();
  EXPECT_FALSE(is_dark(2, -0.3f));
  ball.hidden = false;

  // Damaged files are refused, and the light then throws no shadow.
  std::string foreign = whole;
  foreign[0] = 'x';
  std::string too_wide = whole;
  too_wide[12 + 2] = 100;  // tiles across
  for (const std::string &bytes :
       {whole.substr(0, 1), whole.substr(0, 100), whole.substr(0, whole.size() - 5), foreign,
        too_wide, std::string(5000, '\xff')}) {
    // The temporary stream closes at the end of the statement, so the bytes are in the file before
    // the render reads it. The flush makes the light turn to the file again.
    std::ofstream(file, std::ios::binary) << bytes;
    Qv_Flush(qk_shadowmaps, CMDEND);
    render();
    EXPECT_FALSE(is_dark(2, -0.3f));
    EXPECT_FALSE(lamp.shadow_maps.front().generated);
    const std::string label = reports();
    EXPECT_TRUE(label == "ERR_FILE_READ" || label == "ERR_SM_MAGIC_NUM") << label;
    render();
    EXPECT_EQ(reports(), "");  // it is not tried again
  }
}

TEST_F(ShadowsTest, TheHostIsAskedOnce) {
  place("block", "block", {0, 2, 0});
  shine("sun", qk_direction, {-2, 2, 0});
  shine("other", qk_direction, {-2, 2, 0.1f});
  g_answer = 1;
  render();
  // Two lights need a map, but a render asks only once. After a refusal the next render asks
  // again.
  EXPECT_EQ(g_questions, 1);
  EXPECT_FALSE(is_dark(3, 0));
  g_answer = 0;
  render();
  EXPECT_EQ(g_questions, 2);
  EXPECT_TRUE(is_dark(3, 0));
  g_answer = 2;
  render();
  EXPECT_FALSE(opt.shadows);
  EXPECT_FALSE(is_dark(3, 0));
  render();
  EXPECT_EQ(g_questions, 3);
  opt.shadows = true;
  g_answer = 4;
  EXPECT_THROW(render(), FatalReport);
  g_answer = 0;
  render();
  EXPECT_TRUE(is_dark(3, 0));
}

TEST_F(ShadowsTest, MapsAreMadeInSilenceWhenTheHostWantsIt) {
  place("ball", "ball", {0, 2, 0});
  for (const QdToken model : {qk_point, qk_spot, qk_direction}) {
    shine("lamp", model, {-5, 7, 1});
    for (const bool quiet : {false, true}) {
      g_scene->quiet = quiet;
      // Throws away earlier reports, so that only those of this render are searched.
      take_reports();
      render();
      const auto tells = std::ranges::any_of(take_reports(), [](const Reported &report) {
        return report.label.starts_with("ERR_SM_GEN");
      });
      EXPECT_NE(tells, quiet);
    }
    Qv_Remove(qk_light, "lamp", CMDEND);
  }
}

TEST_F(ShadowsTest, AfterAnAbortTheNextPictureIsRight) {
  place("ball", "ball", {0, 2, 0});
  shine("lamp", qk_point, {-5, 7, 1});
  shine("sun", qk_direction, {-2, 2, 0});
  const std::vector<float> whole = render();
  int aborted = 0;
  // Aborts at the first interrupt call, then at the 8th, the 15th and so on. After each abort a
  // full render must equal the undisturbed picture, so nothing half made may be kept.
  for (int calls = 0;; calls += 7) {
    g_calls_left = calls;
    Qv_Set_User_Interrupt_Handler(abort_later);
    bool ended = false;
    try {
      render();
    } catch (const FatalReport &) {
      ended = true;
    }
    Qv_Set_User_Interrupt_Handler(nullptr);
    // The render ended with calls to spare, so a larger count could not abort it either.
    if (!ended && g_calls_left > 0) break;
    aborted += ended;
    ASSERT_EQ(render(), whole) << calls;
  }
  // More than 15 aborts, 7 calls apart, need at least 106 interrupt calls in one render; with
  // fewer the test would prove little.
  EXPECT_GT(aborted, 15);
}

TEST_F(ShadowsTest, CallbacksCannotTakeMapsAway) {
  place("ball", "ball", {0, 2, 0});
  shine("lamp", qk_point, {-5, 7, 1});
  Qv_Light("lamp", qk_shadowmap, "more", qk_enabled, qk_on, CMDEND);
  const std::vector<float> whole = render();
  // Tries to take away a map and the light in the middle of a render. Both changes must be refused
  // with a report, and the picture must stay the same.
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *, QdInt *) {
    Qv_Light("lamp", qk_shadowmap, "more", qk_remove, CMDEND);
    Qv_Light("lamp", qk_enabled, qk_off, CMDEND);
  });
  EXPECT_EQ(render(), whole);
  EXPECT_TRUE(reports().starts_with("ERR_DURING_RENDER"));
}
