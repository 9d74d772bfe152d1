// The edges of bodies, where their polygons turn from front to back.
#include "core/maths.h"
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

TEST_F(SilhouetteTest, HiddenFacesDoNotShowAtTheEdges) {
  define_object("box", [] { Qv_Primitive(qk_box, CMDEND); });
  place("box", "box", "chalk");
  run_script("rotate (instance = box, yaxis, -30); rotate (instance = box, xaxis, 20);");
  run_script("option (culling = back);");
  const Picture front = screen_.render(qk_zbuffer);
  run_script("option (culling = off);");
  const Picture &both = screen_.render(qk_zbuffer);
  int different = 0;
  for (size_t i = 0; i < both.pixels.size(); ++i) {
    different += difference(front.pixels[i], both.pixels[i]) > 0.05f;
  }
  EXPECT_LT(different, 4);
}

TEST_F(SilhouetteTest, DentsAndHolesStayOpen) {
  using qv::operator*;
  // An L, and a frame whose hole turns the same way.
  for (const auto &[name, size] :
       {std::pair{std::string("small"), 0.001f}, {"plain", 1.0f}, {"large", 1e5f}}) {
    std::vector<QdVector> corners = {
        {-1.2f, -1, 0},   {-0.2f, -1, 0}, {-0.2f, 0, 0}, {-0.7f, 0, 0},  {-0.7f, 1, 0},
        {-1.2f, 1, 0},    {0, -1, 0},     {2, -1, 0},    {2, 1, 0},      {0, 1, 0},
        {0.4f, -0.5f, 0}, {1, -0.5f, 0},  {1, 0.5f, 0},  {0.4f, 0.5f, 0}};
    for (QdVector &corner : corners) corner = corner * size;
    define_object(name, [&] {
      add_mesh(corners, {{1, 2, 3, 4, 5, 6}, {7, 8, 9, 10, -999, 11, 12, 13, 14}});
    });
    add_glowing_surface(name, {1, 0, 0});
    place(name, name, name);
    Qv_Camera("default", qk_lookfrom, by(QdVector{0, 0, 10 * size}), CMDEND);
    run_script("camera default (clipping = (" + std::to_string(size) + ", " +
               std::to_string(100 * size) + "));");
    for (const char *shading : {"off", "flat", "gouraud", "smooth"}) {
      run_script(std::string("option (shading = ") + shading + ");");
      const Picture expected = screen_.render(qk_zscanline);
      ASSERT_GT(expected.at(20, 30).r, 0.9f);
      for (const QdToken method : {qk_zbuffer, qk_painters}) {
        const Picture &seen = screen_.render(method);
        int different = 0;
        for (size_t i = 0; i < seen.pixels.size(); ++i) {
          different += difference(expected.pixels[i], seen.pixels[i]) > 0.5f;
        }
        EXPECT_LT(different, 300) << size << shading << method;  // half a pixel along the edges
        EXPECT_EQ(seen.at(35, 65).r, 0) << size << shading << method;
        EXPECT_EQ(seen.at(65, 45).r, 0) << size << shading << method;
      }
    }
    run_script("detach (instance = " + name + ");");
  }
}

}  // namespace
