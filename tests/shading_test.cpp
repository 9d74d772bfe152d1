// Closed forms of the shading model. The eye is at the origin and looks along z.
#include "render/shading.h"

#include <cmath>
#include <numbers>

#include "render/atmosphere.h"
#include "support.h"

using namespace qv;

namespace {

constexpr float kDegree = std::numbers::pi_v<float> / 180;

// Shades one sample and compares the colour with a formula. Both view matrices are the identity,
// so world and eye coordinates agree, and without the scene's own lights and ambient term a result
// comes from the lights that the test adds. The surface is handed over anew at each shade() and
// may change at any time, but lights and options are taken up when the pass is built, so a change
// to them needs pass_.reset() first.
class ShadingTest : public LibraryTest {
 protected:
  ShadingTest() {
    view_.world_to_eye = view_.eye_to_world = kIdentity;
    g_scene->lights.clear();
    g_scene->opt.transparency = false;
    surface().ambient = 0;
  }

  static Surface &surface() { return g_scene->surfaces.front(); }

  /// A white light without decay; `place` is its position, or the direction towards it.
  Light &add_light(Code model, const QdVector &place) {
    // An existing pass has placed its lights already and would not know the new one.
    pass_.reset();
    // The name follows from the number of lights, so it is unique as long as a test removes none.
    Light &light = g_scene->lights.add("light" + std::to_string(g_scene->lights.size()));
    light.settings.model = model;
    light.settings.decay = 0;
    light.settings.shine_from = place;
    return light;
  }
  /// A pass with lights and options as they are now.
  RenderPass &pass() {
    if (!pass_) {
      pass_.emplace(PassRequest());
      pass_->view = view_;
      // Lights are placed here and not again while the pass lives.
      pass_->lights.place(view_, Follow::path, pass_->options);
    }
    return *pass_;
  }

  // The sample lies 10 in front of the eye and by default faces it. The colour (1, 0.5, 0)
  // separates the terms: red shows diffuse light in full, green shows half of it, and blue stays 0
  // unless something untinted, such as a highlight, is added.
  SampleLanes sample(const QdVector &normal = {0, 0, -1}) {
    return {.point = lanes(QdVector{0, 0, 10}),
            .face_normal = lanes(normal),
            .normal = lanes(normal),
            .values = {surface(), lanes(QvRgba{1, 0.5f, 0, 1})}};
  }
  QvRgba shade(const SampleLanes &samples) {
    // The group refers to the current pass, so the count of shaded samples goes into that pass's
    // statistics and starts again after a reset.
    const ShadeGroup group = {.pass = pass(),
                              .shaded_samples = pass().statistics.shaded_samples,
                              .surface = surface(),
                              .lights = pass().lights.reaching(instance_),
                              .active = Mask{-1},
                              .x = {},
                              .y = 0,
                              .use_shadows = false,
                              .use_maps = false};
    ShadedLanes shaded;
    shade_samples(group, samples, true, shaded);
    // The inputs are the same in all lanes, so lane 0 stands for the result.
    return one_of(shaded.base, 0);
  }

  View view_;
  const Instance *instance_ = nullptr;  ///< that the samples are of
  // Empty until pass() is called; a reset makes the next call build it from the current lights and
  // options.
  std::optional<RenderPass> pass_;
};

/// Towards a light that stands `degrees` off the line to the eye.
QdVector towards(float degrees) {
  // towards(0) is (0, 0, -1), straight back to the eye, and towards(90) is (1, 0, 0). With the
  // default normal the cosine of the light is therefore cos(degrees).
  return {std::sin(degrees * kDegree), 0, -std::cos(degrees * kDegree)};
}

TEST_F(ShadingTest, ALitPlaneHasTheCosineOfTheLight) {
  surface().specular = 0;
  surface().diffuse = 0.8f;
  Light &light = add_light(tok::LIGHT_DIRECTION, {});
  // At 60 degrees red is 0.8 * 0.5 = 0.4 and green 0.2. At 95 and 150 the light is behind the
  // surface, where the cosine is negative and has to be cut off at 0.
  for (const float angle : {0.0f, 30.0f, 60.0f, 85.0f, 95.0f, 150.0f}) {
    light.settings.shine_from = towards(angle);
    pass_.reset();
    const QvRgba colour = shade(sample());
    const float expected = 0.8f * std::max(std::cos(angle * kDegree), 0.0f);
    EXPECT_NEAR(colour.r, expected, 1e-5) << angle;
    EXPECT_NEAR(colour.g, expected / 2, 1e-5) << angle;
    EXPECT_EQ(colour.b, 0);
  }
  // The loop resets the pass for each angle, so this counts the last sample alone. It is counted
  // although the light at 150 degrees does not reach it.
  EXPECT_EQ(pass().statistics.shaded_samples, 1);
}

TEST_F(ShadingTest, ASpotEndsAtItsCutoff) {
  surface().specular = 0;
  surface().diffuse = 1;
  // The spot stands at the eye and the sample straight ahead of it, so the light falls on the
  // surface at a right angle and the cosine term is 1. What remains is the falloff within the
  // cone.
  Light &spot = add_light(tok::LIGHT_SPOT, {0, 0, 0});
  spot.settings.dropoff = 3;
  spot.settings.cos_cutoff = std::cos(20 * kDegree);
  spot.settings.cos_inner = std::cos(10 * kDegree);
  const auto lit = [&](float off_axis) {
    // The axis is turned and the sample stays, which puts the sample off_axis degrees from the
    // middle of the cone.
    spot.settings.shine_at = -towards(off_axis);
    pass_.reset();
    return shade(sample()).r;
  };
  const float c = std::cos(15 * kDegree);
  // Between the inner cone and the cutoff the light fades linearly in the cosine, not in the
  // angle. At 15 degrees that is 0.0262 / 0.0451, about 0.58; times the cube of the cosine, 0.90,
  // it gives about 0.52.
  const float edge =
      (c - std::cos(20 * kDegree)) / (std::cos(10 * kDegree) - std::cos(20 * kDegree));
  EXPECT_NEAR(lit(0), 1, 1e-5);
  EXPECT_NEAR(lit(8), std::pow(std::cos(8 * kDegree), 3), 1e-5);
  EXPECT_NEAR(lit(15), c * c * c * edge, 1e-4);
  EXPECT_EQ(lit(20.1f), 0);
  // Without dropoff the cutoff no longer counts either: 50 degrees is far outside the 20 and still
  // gets full light.
  spot.settings.dropoff = 0;
  EXPECT_NEAR(lit(50), 1, 1e-5) << "without a cone";
}

TEST_F(ShadingTest, LightDecaysBeyondItsDistance) {
  surface().specular = 0;
  surface().diffuse = 1;
  Light &light = add_light(tok::LIGHT_POINT, {0, 0, 0});
  // The sample is 10 away. With a distance of 5 the factor is (5 / 10) to the power of the decay:
  // 1, 0.5, 0.25, 0.125. With a distance of 20 the sample is nearer than that, and the factor
  // stays 1 instead of growing to 2, 4 or 8.
  for (const int decay : {0, 1, 2, 3}) {
    light.settings.decay = static_cast<int16_t>(decay);
    light.settings.distance = 5;
    pass_.reset();
    EXPECT_NEAR(shade(sample()).r, std::pow(0.5f, decay), 1e-5) << decay;
    light.settings.distance = 20;
    pass_.reset();
    EXPECT_NEAR(shade(sample()).r, 1, 1e-5) << decay;
  }
}

TEST_F(ShadingTest, HighlightsFollowPhongAndTakeTheMetalsColour) {
  surface().diffuse = 0;
  surface().specular = 0.6f;
  surface().shininess = 20;
  add_light(tok::LIGHT_DIRECTION, towards(12));
  // Eye and normal share one direction, so the light's reflection passes the eye at the same 12
  // degrees. The highlight is 0.6 * cos(12)^20, about 0.39.
  const float expected = 0.6f * std::pow(std::cos(12 * kDegree), 20);
  // The base colour has no blue, so this is the untinted highlight; with phong_metal it takes the
  // base colour, and blue falls to 0.
  EXPECT_NEAR(shade(sample()).b, expected, 1e-4);
  surface().phong_metal = 1;
  EXPECT_NEAR(shade(sample()).r, expected, 1e-4);
  EXPECT_NEAR(shade(sample()).g, expected / 2, 1e-4);
  EXPECT_EQ(shade(sample()).b, 0);
  // A shininess of 0 means no highlight. Taken as an exponent it would give 1, and so a highlight
  // of 0.6 everywhere.
  surface().shininess = 0;
  EXPECT_EQ(shade(sample()).r, 0);
}

TEST_F(ShadingTest, BlinnReflectsAsFresnelSays) {
  surface().shading_model = tok::BLINN;
  surface().diffuse = 0;
  surface().specular = 1;
  surface().blinn_c3 = 1;
  add_light(tok::LIGHT_DIRECTION, towards(0));
  // Light, eye and normal coincide, which leaves the reflection at a right angle, ((n - 1) / (n +
  // 1))^2: 0.04 for 1.5 and 0.25 for 3. For 0.5 that formula would give 0.11, but an index below 1
  // is expected to reflect in full.
  for (const auto &[index, reflected] : {std::pair(1.5f, 0.04f), {3.0f, 0.25f}, {0.5f, 1.0f}}) {
    surface().blinn_refraction = index;
    EXPECT_NEAR(shade(sample()).r, reflected, 1e-5) << index;
  }
  surface().blinn_c3 = 0;
  EXPECT_EQ(shade(sample()).r, 0) << "and no NaN";
}

TEST_F(ShadingTest, TheSideThatMostLightsShineOnDecidesJustPastTheEdge) {
  surface().specular = 0;
  surface().diffuse = 1;
  // A negative cosine makes a normal that points away from the eye, as interpolated normals can
  // near a silhouette.
  const auto seen_from = [&](float cosine) {  // of the way to the eye
    return sample({std::sqrt(1 - cosine * cosine), 0, -cosine});
  };
  add_light(tok::LIGHT_DIRECTION, {1, 0, 0});
  add_light(tok::LIGHT_DIRECTION, {1, 0, 0}).settings.intensity = 0.5f;
  add_light(tok::LIGHT_DIRECTION, {-1, 0, 0}).settings.intensity = 0.25f;
  // At -0.1 the normal is kept, since two of the three lights are on its side: 1 + 0.5 = 1.5 of
  // light. At -0.3 it is turned to the eye, and the single light of 0.25 on the other side is what
  // counts.
  EXPECT_NEAR(shade(seen_from(-0.1f)).g, 0.5f * 1.5f * std::sqrt(0.99f), 1e-5);
  EXPECT_NEAR(shade(seen_from(-0.3f)).g, 0.5f * 0.25f * std::sqrt(0.91f), 1e-5);
}

TEST_F(ShadingTest, AmbientLuminousAndDisabledLights) {
  surface().ambient = 0.5f;
  surface().diffuse = 1;
  surface().specular = 0;
  add_light(tok::AMBIENT_COMP, {}).settings.intensity = 0.4f;
  Light &lamp = add_light(tok::LIGHT_DIRECTION, towards(0));
  Instance instance("instance", nullptr);
  instance_ = &instance;
  SampleLanes samples = sample();
  // The ambient part is 0.5 * 0.4 = 0.2 and the lamp adds 1; green halves the sum to 0.6.
  EXPECT_NEAR(shade(samples).g, 0.5f * (0.2f + 1), 1e-5);
  instance.disabled_lights.push_back({&lamp, true, false, true});
  pass_.reset();
  EXPECT_NEAR(shade(samples).g, 0.5f * 0.2f, 1e-5);
  // Luminous blends from the lit colour to the plain one: half of the lit 0.1 plus half of 0.5 is
  // 0.3. At 1 the lights no longer matter.
  samples.values.luminous = lanes(0.5f);
  EXPECT_NEAR(shade(samples).g, 0.5f * 0.5f * 0.2f + 0.5f * 0.5f, 1e-5);
  samples.values.luminous = lanes(1);
  EXPECT_EQ(shade(samples).g, 0.5f);
}

TEST_F(ShadingTest, ALightOnTheSampleIsReported) {
  // The light has the sample's own position, so there is no direction to it.
  add_light(tok::LIGHT_POINT, {0, 0, 10});
  shade(sample());
  EXPECT_EQ(reports(), "ERR_LITE_TOO_CLOSE");
}

TEST_F(ShadingTest, ChromeShowsItsFourColours) {
  const Chrome chrome;
  // The ray along z meets a mirror tilted by half of the way that it is to turn.
  const auto shown = [&](float up) {
    // Tilting a mirror by an angle turns the reflection by twice as much. For up = 90 the normal
    // leans 45 degrees and the ray (0, 0, 1) leaves as (0, 1, 0), to the zenith.
    const float tilt = up / 2 * kDegree;
    return sample_chrome_map(chrome, {0, 0, 1}, {0, std::sin(tilt), -std::cos(tilt)}, {0, 0, 0},
                             view_);
  };
  const auto expect_colour = [](const QvRgba &actual, const QvRgba &expected) {
    EXPECT_NEAR(actual.r, expected.r, 1e-3);
    EXPECT_NEAR(actual.b, expected.b, 1e-3);
  };
  expect_colour(shown(90), chrome.zenith);
  // The colours jump at the horizon: a hair above it is the sky's, a hair below it the horizon's.
  expect_colour(shown(0.01f), chrome.sky);
  expect_colour(shown(-0.01f), chrome.horizon);
  expect_colour(shown(-90), chrome.ground);
}

TEST_F(ShadingTest, FogAndMistGrowWithDistance) {
  SceneOptions &opt = g_scene->opt;
  opt.fog = {.enabled = true,
             .colour = {1, 1, 1, 1},
             .near_distance = 10,
             .far_distance = 20,
             .near_blend = 0.1f,
             .far_blend = 0.9f};
  const QdVector point = {0, 0, 1};
  const auto fogged = [&](double distance, float rise = 0) {
    // White fog over black makes red equal to the share of the fog.
    QvRgba colour = {0, 0, 0, 1};
    pass_.reset();
    apply_atmosphere(pass(), 0, 0, distance, point + QdVector{0, rise, 0}, colour);
    return colour.r;
  };
  EXPECT_FLOAT_EQ(fogged(10), 0.1f);
  // Halfway between the distances the blend is halfway between 0.1 and 0.9; past the far distance
  // it stays at 0.9.
  EXPECT_FLOAT_EQ(fogged(15), 0.5f);
  EXPECT_FLOAT_EQ(fogged(99), 0.9f);
  opt.fog.type = tok::EXPONENTIAL;
  EXPECT_EQ(fogged(10), 0);
  EXPECT_NEAR(fogged(15), 0.9 * (1 - std::exp(-2.3)), 1e-6);
  // An exponent growing evenly from the 2.3 at halfway would give about 0.89 here, so the far
  // blend must take over just before the far distance.
  EXPECT_FLOAT_EQ(fogged(19.99), 0.9f);

  opt.fog.enabled = false;
  opt.mist.enabled = true;
  opt.mist.colour = {1, 1, 1, 1};
  const double half = std::log(2.0);
  EXPECT_NEAR(fogged(1), 1 - std::exp(-half * half), 1e-6);
  // The exponent grows in proportion to the distance: the share is about 0.38 at 1 and 0.76 at 3.
  EXPECT_NEAR(fogged(3), 1 - std::exp(-3 * half * half), 1e-6);
  EXPECT_NEAR(fogged(3, 0.001f), fogged(3), 1e-3) << "the eye's height shows as a line";
  opt.mist.base_altitude = 100;
  EXPECT_EQ(fogged(1, 5), 1) << "deep in the mist";
}

TEST_F(ShadingTest, VerticesAreLitAsSingleSamplesAre) {
  add_light(tok::LIGHT_POINT, {3, 4, 1}).settings.decay = 1;
  add_light(tok::LIGHT_DIRECTION, towards(40));
  std::vector<QvPoint> vertices, normals;
  std::vector<QvRgba> colours;
  // 11 is prime, so lanes of any usual width leave a last group that is partly filled.
  for (int i = 0; i < 11; ++i) {
    const auto x = static_cast<float>(i);
    vertices.push_back({x - 5, 1, 9 + x / 7, 1});
    normals.push_back(vector_to_point(towards(8 * x - 40)));
    colours.push_back({x / 11, 1 - x / 11, 0.5f, 0.25f});
  }
  g_scene->opt.shading = tok::GOURAUD_SHADING;
  // The vertices' colours are replaced in place, so a copy is lit and the originals stay for the
  // comparison.
  std::vector<QvRgba> lit = colours;
  shade_polygon_vertices(pass(), vertices, normals.data(), 11, lit.data(), 11, surface(), nullptr,
                         {0, 0, -1});
  for (int i = 0; i < 11; ++i) {
    SampleLanes samples = sample(xyz(normals[i]));
    samples.point = lanes(xyz(vertices[i]));
    samples.values = {surface(), lanes(colours[i])};
    const QvRgba expected = shade(samples);
    EXPECT_EQ(lit[i].r, expected.r) << i;
    EXPECT_EQ(lit[i].g, expected.g) << i;
    EXPECT_EQ(lit[i].a, 0.25f);
  }

  g_scene->opt.shading = tok::FLAT_SHADING;
  // The scene's flat shading wins over the surface's wish for Gouraud: the first and last vertex
  // get one colour, though their own colours differ.
  surface().shading_override = tok::GOURAUD_SHADING;
  pass_.reset();
  shade_polygon_vertices(pass(), vertices, normals.data(), 11, colours.data(), 11, surface(),
                         nullptr, {0, 0, -1});
  EXPECT_EQ(colours[0].b, colours[10].b);
  EXPECT_EQ(colours[0].g, colours[10].g);
}

TEST_F(ShadingTest, TransparencyKeepsTheHighlight) {
  SceneOptions &opt = g_scene->opt;
  opt.transparency = true;
  opt.shading = tok::FLAT_SHADING;
  surface().diffuse = 0.5f;
  surface().specular = 0.3f;
  add_light(tok::LIGHT_DIRECTION, towards(0));
  const QvPoint vertex = {0, 0, 10, 1};
  const auto lit = [&](float alpha) {
    QvRgba colour = {1, 1, 1, alpha};
    // Without normals for the vertices the polygon's own normal is used, here facing eye and
    // light.
    shade_polygon_vertices(pass(), {&vertex, 1}, nullptr, 0, &colour, 1, surface(), nullptr,
                           {0, 0, -1});
    return colour;
  };
  // Alpha scales the diffuse part but not the highlight: 0.3 + 0.4 * 0.5 = 0.5. The highlight adds
  // to alpha as well, or it would vanish on clear glass.
  EXPECT_NEAR(lit(0.4f).r, 0.3f + 0.4f * 0.5f, 1e-5);
  EXPECT_NEAR(lit(0.4f).a, 0.3f + 0.4f, 1e-5);
  // An alpha as small as 0.005 counts as 0; otherwise this would be 0.305.
  EXPECT_NEAR(lit(0.005f).a, 0.3f, 1e-5);
  surface().edge_enabled = true;
  surface().edge_opacity = 0.9f;
  EXPECT_NEAR(lit(0.4f).a, 0.3f + 0.4f, 1e-5) << "seen face-on";
}

}  // namespace
