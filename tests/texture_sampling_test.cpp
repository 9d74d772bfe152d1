/*
 * Compares the texture sampler with a slow reference that works out one channel in double
 * precision. The function expected places the point in the window and chooses the levels, and
 * expected_on_level blends the texels of one level. The tests write a speckled Targa file, build a
 * sampler from its mapping and sample through that; they build it after changing the mapping, as
 * it takes its settings from there. Texel centres, extreme numbers and the stamps that can stand
 * in for images are covered as well.
 */
#include "materials/texture_sampling.h"

#include <cmath>
#include <random>

#include "textures.h"

using namespace qv;

namespace {

/// The same sample worked out slowly, for one channel and one level.
double expected_on_level(const TextureImage &image, const ImageMapping &m, int level, double u,
                         double v) {
  const int edge = 1 << level;
  struct Axis {
    int near, far;
    double weight;
  };
  const auto axis = [&](double x, int size, double start, double end, bool wrap) -> Axis {
    // At a coarse level the shift can bring a narrow side to 0; the one texel left then takes the
    // full weight.
    if (size == 0) return {0, 0, 1};
    const int low = static_cast<int>(start * size);
    // The small amount taken off keeps an end that falls exactly on a texel boundary out of the
    // next texel: an end of 1 with size 50 gives 49.
    const int high = std::min(static_cast<int>(end * size - 0.0001), size - 1);
    x = std::max(x * edge - 0.0001, 0.0);
    while (x >= high + 1) x -= high - low + 1;
    // With wrapping, a place just below the window blends its last and first texels. Otherwise
    // both are the first texel, so the weight cancels out, however large it is.
    if (x < low) return {wrap ? high : low, low, low - x};
    const int near = static_cast<int>(x);
    const double f = x - near;
    // Texel centres lie at one half. At f = 0.7 the second texel is the next one and the first
    // weighs 0.8; at f = 0.2 it is the one before, and the first weighs 0.7.
    int far = f >= 0.5 ? near + 1 : near - 1;
    if (far > high) far = wrap ? low : high;
    if (far < low) far = wrap ? high : low;
    return {near, far, f >= 0.5 ? 1.5 - f : f + 0.5};
  };
  const TextureWindow &w = m.window;
  const Axis a = axis(u, image.width >> (image.top_level - level), w.u_min, w.u_max, m.wrap_u);
  const Axis b = axis(v, image.height >> (image.top_level - level), w.v_min, w.v_max, m.wrap_v);
  const auto texel = [&](int x, int y) {
    return texel_channel(image.level(level)[y * edge + x], 0) / 255.0;
  };
  return (texel(a.near, b.near) * a.weight + texel(a.far, b.near) * (1 - a.weight)) * b.weight +
         (texel(a.near, b.far) * a.weight + texel(a.far, b.far) * (1 - a.weight)) * (1 - b.weight);
}

double expected(const TextureImage &image, const ImageMapping &m, double u, double v, double size) {
  // With wrapping, -1.25 becomes -0.25 and then 0.75. Without it just 1 is added, so -1.25 stays
  // negative at -0.25.
  const auto place = [](double x, bool wrap) {
    if (wrap) x -= std::trunc(x);
    return x < 0 ? x + 1 : x;
  };
  const TextureWindow &w = m.window;
  u = (w.u_min + place(u, m.wrap_u) * w.width()) * image.u_extent();
  v = (w.v_min + place(v, m.wrap_v) * w.height()) * image.v_extent();
  size *= std::max(w.width(), w.height()) * m.mipmap_blur;
  const auto on = [&](int level) { return expected_on_level(image, m, level, u, v); };
  if (size >= 1) return on(0);
  // How many texels a level's edge would need for its texels to match the sample's size. A side of
  // 48 lies between 32 and 64, so share is 48 / 32 - 1 = 0.5 and both levels count equally.
  const double side = 1 / (size * std::min(image.u_extent(), image.v_extent()));
  if (side >= image.edge()) return on(image.top_level);
  int level = image.top_level - 1;
  while ((1 << level) > side) --level;
  const double share = side / (1 << level) - 1;
  // Close to a level, that level is used alone: a side of 33 gives a share of 0.03, one of 63
  // gives 0.97.
  if (share <= 0.05) return on(level);
  if (share >= 0.95) return on(level + 1);
  return on(level) * (1 - share) + on(level + 1) * share;
}

class TextureSamplingTest : public TextureImageTest {
 protected:
  ImageMapping mapping(int width, int height) {
    write_targa(path("a.tga"), width, height, speckle);
    ImageMapping result;
    result.image = image(path("a.tga"));
    return result;
  }
  static TextureSampler sampler(const ImageMapping &mapping) {
    return TextureSampler::make(mapping, "test()").value();
  }
};

TEST_F(TextureSamplingTest, EightSamplesAreWhatEachOfThemIs) {
  const ImageMapping whole = mapping(100, 60);
  std::vector<ImageMapping> mappings(4, whole);
  mappings[1].wrap_u = false;
  mappings[2].window = {0.213f, 0.107f, 0.772f, 0.906f};
  mappings[3].window = {0.403f, 0.306f, 0.452f, 0.809f};
  mappings[3].wrap_v = false;
  std::mt19937 random(1);
  // Places reach beyond the image on both sides, and sizes run from about 0.001 to 2.8, so that
  // single levels, blends and samples larger than the image can all occur.
  std::uniform_real_distribution<float> place(-1.5f, 2.5f), exponent(-10, 1.5f);
  for (const ImageMapping &m : mappings) {
    const TextureSampler facts = sampler(m);
    for (int group = 0; group < 500; ++group) {
      Lanes u, v, size;
      for (int i = 0; i < kLanes; ++i) {
        u[i] = place(random);
        v[i] = place(random);
        size[i] = std::exp2(exponent(random));
      }
      LaneColour colour;
      sample_texture_image(facts, u, v, size, Mask{} - 1, colour);
      for (int i = 0; i < kLanes; ++i) {
        ASSERT_NEAR(colour.r[i], expected(*m.image, m, u[i], v[i], size[i]), 2e-3)
            << u[i] << " " << v[i] << " " << size[i];
        // The sampler of whole lanes and the one for a single place must agree exactly; the slow
        // reference only has to be near.
        ASSERT_EQ(colour.g[i], sample_texture_image(facts, u[i], v[i], size[i]).g);
        ASSERT_EQ(colour.a[i], 1);
      }
    }
  }
}

TEST_F(TextureSamplingTest, TexelCentresAnswerTheTexels) {
  for (const Code filter : {tok::POINTSAMPLE, tok::BILINEAR, tok::MIPMAP}) {
    ImageMapping m = mapping(64, 48);
    m.sampling = filter;
    const TextureSampler facts = sampler(m);
    for (int y = 0; y < 48; ++y) {
      for (int x = 0; x < 64; ++x) {
        const float u = (static_cast<float>(x) + 0.5f) / 64,
                    v = (static_cast<float>(y) + 0.5f) / 48;
        // With a sample one texel wide at a texel's centre, even the blending filters must answer
        // that texel alone.
        const QvRgba c = sample_texture_image(facts, u, v, 1.0f / 64);
        ASSERT_EQ(std::lround(c.r * 255), speckle(x, y)[0]) << filter << " " << x << " " << y;
        ASSERT_EQ(std::lround(c.b * 255), speckle(x, y)[2]);
      }
    }
  }
}

TEST_F(TextureSamplingTest, SurvivesAnyNumber) {
  ImageMapping m = mapping(5, 200);
  for (const TextureWindow &window :
       {TextureWindow{}, {1, 1, 1, 1}, {0.5f, 0.5f, 0.5f, 0.5f}, {0.9f, 1, 0.1f, 0}}) {
    m.window = window;
    m.wrap_u = !m.wrap_u;
    const TextureSampler facts = sampler(m);
    const float numbers[] = {0,      -0.0f, 1,        -1,        1e30f, -1e30f,
                             1e-40f, 1e-7f, INFINITY, -INFINITY, NAN};
    for (const float u : numbers) {
      for (const float v : numbers) {
        for (const float size : numbers) {
          const QvRgba c = sample_texture_image(facts, u, v, size);
          // A comparison with NaN is false, so a NaN colour fails here too. The little above 1
          // leaves room for rounding.
          ASSERT_TRUE(c.r >= 0 && c.r <= 1.00001f) << u << " " << v << " " << size;
        }
      }
    }
  }
}

TEST_F(TextureSamplingTest, StampsTakeThePlaceOfPicturesWhereAskedFor) {
  ImageMapping m = mapping(64, 64);
  g_scene->opt.use_postage_stamps = true;
  EXPECT_EQ(sampler(m).stamp, nullptr);
  EXPECT_EQ(reports(), "ERR_NO_STAMP");

  PostageStamp stamp;
  stamp.width = 2;
  stamp.height = 1;
  stamp.complete = 1;
  ASSERT_TRUE(PostageStamp::allocate(stamp.palette, stamp.palette_length, 768));
  // Byte 3 is the red of palette entry 1, which the second index selects further down. The other
  // bytes are not set here, so the black expected of the first pixel relies on allocate clearing
  // them.
  stamp.palette[3] = 255;
  m.image->stamp = stamp;
  EXPECT_EQ(sampler(m).stamp, nullptr);  // it has no indices
  ASSERT_TRUE(PostageStamp::allocate(stamp.indices, stamp.index_length, 2));
  stamp.indices[1] = 1;
  m.image->stamp = stamp;
  const TextureSampler facts = sampler(m);
  EXPECT_EQ(sample_texture_image(facts, 0.2f, 0.5f, 0), (QvRgba{0, 0, 0, 1}));
  EXPECT_EQ(sample_texture_image(facts, 0.99999f, 0.99999f, 0), (QvRgba{1, 0, 0, 1}));
}

}  // namespace
