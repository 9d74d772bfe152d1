/*
 * Checks what texture layers do to the normal and the shading values of a surface. sample() builds
 * the layers from the surface as it stands, applies them to a group of equal samples and returns
 * one of these, so a test changes the layer, the texture or the scene options and then samples
 * again. Many checks use (0.9, 0.1), a texel with full red and blue and no green, or (0.9, 0.9), a
 * white one.
 */
#include "materials/texture_layers.h"

#include "materials/textures.h"
#include "textures.h"

using namespace qv;

namespace {

/// What layers have made of a sample.
struct Sample {
  QdVector normal;
  struct Values {
    QvRgba diffuse_colour, ambient_colour, specular_colour;
    float face_opacity, diffuse;
  } values;
};

/// Samples of one surface with an image of 4 x 4 texels: red grows with x, green with y, and blue
/// is full on the right half.
class TextureLayersTest : public TextureImageTest {
 protected:
  TextureLayersTest() {
    const std::string path = folder() + "/grid.tga";
    write_targa(path, 4, 4, [](int x, int y) {
      return std::array{x * 85, y * 85, x < 2 ? 0 : 255};
    });
    // Point sampling takes a single texel, which keeps the expected values simple: u = 0.9 falls
    // in column 3 of 4, where red is 3 * 85 = 255.
    TextureSettings settings;
    settings.mapping.sampling = tok::POINTSAMPLE;
    update_texture("grid", settings, {.image_file = path, .image_type = tok::TARGA});
    surface.layers.resize(1);
    surface.layers[0].texture = TextureRef(g_scene->textures.find("grid"));
  }

  TextureLayer &layer() { return surface.layers[0]; }

  /// The values at a place of the image after all layers.
  Sample sample(float u, float v, const TextureLayers::Use &use = {}, float pixel = 0.25f) {
    const TextureLayers layers(surface, {.world_to_eye = kIdentity, .eye_to_world = kIdentity},
                               use);
    const TextureFootprint footprint = {lanes(u),
                                        lanes(v),
                                        lanes(pixel),
                                        Lanes{},
                                        Lanes{},
                                        lanes(pixel),
                                        lanes(QdVector{2, 0, 0}),
                                        lanes(QdVector{0, 2, 0})};
    SampleLanes samples;
    samples.normal = samples.face_normal = lanes(QdVector{0, 0, -1});
    samples.point = lanes(QdVector{0, 0, 1});
    samples.values = {surface, lanes(surface.colour)};
    // Mask{} - 1 sets all bits in all lanes, so none is left out. The lanes got equal input, and
    // reading lane 3 below stands for the others.
    layers.apply(footprint, Mask{} - 1, samples);
    const ShadeValues &values = samples.values;
    return {one_of(samples.normal, 3),
            {one_of(values.diffuse_colour, 3), one_of(values.ambient_colour, 3),
             one_of(values.specular_colour, 3), values.face_opacity[3], values.diffuse[3]}};
  }
  static void expect_colour(const QvRgba &c, float r, float g, float b) {
    EXPECT_NEAR(c.r, r, 1e-5f);
    EXPECT_NEAR(c.g, g, 1e-5f);
    EXPECT_NEAR(c.b, b, 1e-5f);
  }

  Surface surface{"surface"};
};

TEST_F(TextureLayersTest, TheDiffuseColourBringsAlongThoseWithoutTheirOwn) {
  surface.use_specular_colour = true;
  surface.specular_colour = {0.5f, 0.5f, 0.5f, 1};
  Sample::Values values = sample(0.9f, 0.1f).values;
  expect_colour(values.diffuse_colour, 1, 0, 1);
  expect_colour(values.ambient_colour, 1, 0, 1);
  expect_colour(values.specular_colour, 0.5f, 0.5f, 0.5f);

  // Once ambient has its own settings it no longer follows diffuse: the texel (1, 0, 1) times the
  // multiplier plus the bias gives (0.5, 0.25, 0).
  layer().ambient_colour = {.enabled = true, .multiplier = {0.5f, 1, 0}, .bias = {0, 0.25f, 0}};
  values = sample(0.9f, 0.1f).values;
  expect_colour(values.diffuse_colour, 1, 0, 1);
  expect_colour(values.ambient_colour, 0.5f, 0.25f, 0);
}

TEST_F(TextureLayersTest, BlendsByShareAndMask) {
  surface.colour = {0, 0, 0, 1};
  layer().colour.blend = 0.5f;
  expect_colour(sample(0.9f, 0.9f).values.diffuse_colour, 0.5f, 0.5f, 0.5f);
  layer().colour.blend = -1;
  expect_colour(sample(0.9f, 0.9f).values.diffuse_colour, 0, 0, 0);
  layer().colour.blend = 1;
  layer().colour.mask = tok::RGB;  // the luminance of pure blue and red is 0.41
  expect_colour(sample(0.9f, 0.1f).values.diffuse_colour, 0.41f, 0, 0.41f);
}

TEST_F(TextureLayersTest, PlacesTheImageAndKeepsToIt) {
  // The place in the image is (u - offset) * scale. So 0.6 gives 0.2, a black texel, 0.95 gives
  // 0.9, and 0.45 gives -0.1, which wraps to 0.9. Without wrapping, -0.1 lies outside the image
  // and the surface keeps its white.
  layer().u_scale = 2;
  layer().u_offset = 0.5f;
  expect_colour(sample(0.6f, 0.1f).values.diffuse_colour, 0, 0, 0);
  expect_colour(sample(0.95f, 0.1f).values.diffuse_colour, 1, 0, 1);
  expect_colour(sample(0.45f, 0.1f).values.diffuse_colour, 1, 0, 1);  // repeated
  layer().texture->mapping.wrap_u = false;
  expect_colour(sample(0.45f, 0.1f).values.diffuse_colour, 1, 1, 1);
}

TEST_F(TextureLayersTest, AFilterForAllTexturesBringsItsPyramid) {
  ImageMapping &mapping = g_scene->textures.find("grid")->mapping;
  const auto red = [&] { return sample(0.3f, 0.5f, {}, 2).values.diffuse_colour.r; };
  mapping.sampling = tok::EWA;
  const float slow = red();
  mapping.ewa_pyramid = true;
  const float fast = red();
  // The two ways have to differ here, or the comparisons below could not tell which one was used.
  EXPECT_NE(fast, slow);
  // Returns the texture to its defaults and keeps just the image, so the filter and the pyramid
  // can come from the scene options alone.
  mapping = {.image = mapping.image};
  g_scene->opt.filter_override = tok::EWA;
  EXPECT_EQ(red(), slow);
  g_scene->opt.ewa_pyramid = true;
  EXPECT_EQ(red(), fast);
}

TEST_F(TextureLayersTest, ChangesOpacitiesAndCoefficients) {
  layer().colour.enabled = false;
  // The texel's luminance is 0.41. Inverted it gives an opacity of 1 - 0.41 = 0.59, while the
  // diffuse coefficient is scaled to 0.5 * 0.41.
  layer().face_opacity.enabled = layer().face_opacity.inverted = true;
  layer().diffuse.enabled = true;
  layer().diffuse.mix = 1;
  surface.diffuse = 0.5f;
  const Sample::Values values = sample(0.9f, 0.1f).values;
  EXPECT_NEAR(values.face_opacity, 0.59f, 1e-5f);
  EXPECT_NEAR(values.diffuse, 0.5f * 0.41f, 1e-5f);
  expect_colour(values.diffuse_colour, 1, 1, 1);
  EXPECT_EQ(sample(0.9f, 0.9f).values.face_opacity, 0);

  EXPECT_EQ(sample(0.9f, 0.1f, {.opacity = false}).values.face_opacity, 1);
  // With opacity_only the layer still changes the opacity but leaves the diffuse coefficient at
  // the surface's 0.5.
  const Sample::Values opacity_only = sample(0.9f, 0.1f, {.opacity_only = true}).values;
  EXPECT_NEAR(opacity_only.face_opacity, 0.59f, 1e-5f);
  EXPECT_EQ(opacity_only.diffuse, 0.5f);
}

TEST_F(TextureLayersTest, BumpsTurnAwayFromTheHeights) {
  layer().colour.enabled = false;
  layer().bump = true;
  // Across so small a pixel the height does not change, so the normal stays as it was.
  const QdVector flat = sample(0.5f, 0.5f, {}, 1e-6f).normal;
  EXPECT_NEAR(flat.z, -1, 1e-5f);
  const QdVector slope = sample(0.5f, 0.4f).normal;  // brighter to the right
  EXPECT_LT(slope.x, -0.05f);
  // A negative multiplier turns rising heights into falling ones, and the normal leans the other
  // way.
  layer().bump_u.multiplier = -0.2f;
  EXPECT_GT(sample(0.5f, 0.4f).normal.x, 0.05f);
  EXPECT_NEAR(dot(slope, slope), 1, 1e-5f);
}

TEST_F(TextureLayersTest, LeavesOutWhatIsSwitchedOff) {
  EXPECT_TRUE(surface_has_active_texture(surface));
  layer().enabled = false;
  EXPECT_FALSE(surface_has_active_texture(surface));
  // The texel at this place is black, so white shows that the layer had no part in the result.
  expect_colour(sample(0.1f, 0.1f).values.diffuse_colour, 1, 1, 1);
}

}  // namespace
