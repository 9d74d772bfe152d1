// The edges of bodies, where their polygons turn from front to back.
#include "screen.h"

namespace {

class SilhouetteTest : public LibraryTest {
 protected:
  /// Looks along the z axis at a body of radius 1, which is lit from the left.
  SilhouetteTest() {
    const QdFloat window[] = {3, 3};
    Qv_Camera("default", qk_lookfrom, by(QdVector{0, 0, 10}), CMDSEP, qk_lookat, by(QdVector{}),
              CMDSEP, qk_focallength, by(10.0f), CMDSEP, qk_window, window, CMDEND);
    Qv_Light("lamp", qk_model, qk_direction, CMDSEP, qk_shinedir, by(QdVector{-1, 0, 0}), CMDEND);
    Qv_Surface("chalk", qk_shadingcoeffs, qk_ambient, by(0.0f), qk_diffuse, by(1.0f), qk_specular,
               by(0.0f), CMDEND);
  }

  Screen screen_{90, 90};
};

TEST_F(SilhouetteTest, TheDarkSideOfABallHasNoBrightRim) {
  define_object("ball", [] { Qv_Primitive(qk_sphere, CMDEND); });
  place("ball", "ball", "chalk");
  for (const QdToken method : {qk_zscanline, qk_zbuffer, qk_painters}) {
    SCOPED_TRACE(method);
    const Picture &picture = screen_.render(method);
    EXPECT_GT(picture.at(20, 45).r, 0.7f);
    for (int y = 0; y < 90; ++y) {
      for (int x = 50; x < 90; ++x) ASSERT_LT(picture.at(x, y).r, 0.05f) << x << ' ' << y;
    }
  }
}

TEST_F(SilhouetteTest, BentQuadrilateralsStayWhereTheirCornersAre) {
  define_object("twist", [] {
    Qv_Primitive(qk_superquadric, qk_twistangle, by(90.0f), CMDSEP, qk_e1, by(0.3f), CMDSEP, qk_e2,
                 by(0.3f), CMDEND);
  });
  place("twist", "twist", "chalk");
  const Picture triangles = screen_.render(qk_zbuffer);
  const Picture &planes = screen_.render(qk_zscanline);
  int different = 0;
  for (size_t i = 0; i < planes.pixels.size(); ++i) {
    different += difference(planes.pixels[i], triangles.pixels[i]) > 0.25f;
  }
  EXPECT_LT(different, 120);
}

}  // namespace
