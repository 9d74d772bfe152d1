/*
 * Checks the weight tables of the texture filter kernels, and how support and window values are
 * accepted or refused. The tests change one global setting and read it back through
 * ewa_settings().
 */
#include "materials/ewa_filter.h"

#include <cmath>

#include "materials/textures.h"
#include "textures.h"

using namespace qv;

namespace {

class EwaFilterTest : public TextureImageTest {
 protected:
  // The filter setting is shared by the whole process, so each test puts the Gaussian back.
  ~EwaFilterTest() override { change_ewa_filter(tok::GAUSSIAN, {}); }

  static std::vector<float> weights(Code kernel, const std::vector<float> &values = {}) {
    change_ewa_filter(kernel, values);
    return ewa_settings().weights();
  }
};

TEST_F(EwaFilterTest, KernelsHaveTheirPublishedWeights) {
  const struct {
    Code kernel;
    float first, quarter, last;  ///< at the middle, half way to the edge, and on it
  } cases[] = {
      {tok::BOX, 1, 1, 0},
      {tok::TENT, 1, 0.5f, 0},
      {tok::QUADRATIC, 0.75f, 0.28125f, 0},
      {tok::CUBIC, 2 / 3.0f, 1 / 6.0f, 0},
      {tok::CATROM, 1, 0, 0},
      {tok::MITCHELL, 8 / 9.0f, 1 / 18.0f, 0},
      {tok::GAUSSIAN, 1, 0.324652f, 0.011109f},
      {tok::SINC, 1, 0, 0},
      {tok::BESSEL, 0.785398f, -0.103769f, 0},
  };
  for (const auto &[kernel, first, quarter, last] : cases) {
    const std::vector<float> w = weights(kernel);
    EXPECT_NEAR(w.front(), first, 1e-4f) << kernel;
    // The table runs over the squared distance: a quarter of the way through it is half way to the
    // edge, as 0.5 * 0.5 = 0.25. The tent therefore has 0.5 there, not 0.75.
    EXPECT_NEAR(w[w.size() / 4], quarter, 2e-3f) << kernel;
    EXPECT_NEAR(w.back(), last, 1e-4f) << kernel;
  }
}

TEST_F(EwaFilterTest, WindowsAndSupportTakeEffectAtOnce) {
  const std::vector<float> plain = weights(tok::SINC, {4});
  const std::vector<float> windowed = weights(tok::SINC, {4, 1, 6});
  const size_t i = plain.size() / 4;
  EXPECT_NEAR(windowed[i], plain[i] * 2 / M_PI, 1e-3f);

  reports();
  weights(tok::TENT, {2, 0, 6});
  weights(tok::SINC, {2, 1, 7});
  weights(tok::SINC, {0});
  EXPECT_EQ(reports(), "ERR_FILT_FIR_WIN ERR_FILT_BAD_WIN ERR_FILT_SUP_POS");
  // Refused values do not bring back the earlier setting: the support is 2, not 4 or 0, and the
  // window set before is gone.
  EXPECT_EQ(ewa_settings().support, 2);
  EXPECT_EQ(ewa_settings().window, EwaWindow::none);
}

}  // namespace
