/*
 * Checks the matrices that carry texture coordinates to polygon corners, first straight into
 * space, then through the eye to the image plane and back. The apply helper multiplies a texture
 * point by such a matrix, and expect_near compares the outcome with the corner it should reach.
 * The last test needs its steps in order: the camera's projection goes into the view first, then
 * the polygon's mapping fills the view's two matrices, and then these are read.
 */
#include "render/texture_mapping.h"

#include <gtest/gtest.h>

#include "render/view.h"

namespace qv {
namespace {

/// A texture point through a map, with the divisor in that column.
QdVector apply(const QdMatrix &m, float u, float v, int divisor) {
  // The point is the row vector (u, v, 1), so the matrix's third row is the translation and its
  // fourth row plays no part.
  const auto at = [&](int column) {
    return u * m.m[0][column] + v * m.m[1][column] + m.m[2][column];
  };
  const float w = at(divisor);
  // With divisor 3, columns 0 to 2 are a place in space. With divisor 2, column 2 is the divisor
  // itself, which leaves no third coordinate, hence the 0.
  return {at(0) / w, at(1) / w, divisor == 3 ? at(2) / w : 0};
}

void expect_near(const QdVector &a, const QdVector &b) {
  EXPECT_NEAR(a.x, b.x, 1e-4f);
  EXPECT_NEAR(a.y, b.y, 1e-4f);
  EXPECT_NEAR(a.z, b.z, 1e-4f);
}

const QdVector kUnit[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
const QdVector kSlanted[] = {{0.5f, 0.5f, 0}, {2, 0.25f, 0}, {3, 2, 0}, {0.25f, 1, 0}};

TEST(TextureMapping, TakesTextureCornersToPolygonCorners) {
  const std::vector<QvPoint> polygons[] = {
      {{1, 2, 3, 1}, {4, 2, 3, 1}, {1, 5, 3, 1}},
      {{0, 0, 0, 1}, {3, 0, 0, 1}, {2, 1, 0, 1}, {0, 2, 0, 1}},
      {{1, 1, 1, 1}, {3, 1, 2, 1}, {3, 3, 3, 1}, {1, 3, 2, 1}},
      {{5, 0, 0, 1}, {5, 0, 1, 1}, {5, 1, 1, 1}, {5, 1, 0, 1}},
  };
  for (const auto &polygon : polygons) {
    for (const QdVector *texture : {kUnit, kSlanted}) {
      const std::span texcoords(texture, polygon.size());
      QdMatrix m;
      ASSERT_TRUE(polygon_texture_map(polygon, texcoords, m));
      for (size_t i = 0; i < polygon.size(); ++i) {
        expect_near(apply(m, texture[i].x, texture[i].y, 3), xyz(polygon[i]));
      }
    }
  }
}

TEST(TextureMapping, RefusesPolygonsWithoutAMap) {
  // Swapping the last two corners of a unit triangle reverses its sense of turning. The first test
  // maps the triangle below with unmirrored coordinates, so the refusal is due to this order.
  const QdVector mirrored[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}};
  const QvPoint triangle[] = {{1, 2, 3, 1}, {4, 2, 3, 1}, {1, 5, 3, 1}};
  const QvPoint doubled[] = {{0, 0, 0, 1}, {3, 0, 0, 1}, {3, 0, 0, 1}, {0, 2, 0, 1}};
  const QvPoint line[] = {{0, 0, 0, 1}, {0, 0, 1, 1}, {0, 0, 3, 1}, {0, 0, 2, 1}};
  const QvPoint pentagon[5] = {};
  const QdVector texcoords[5] = {};
  QdMatrix m;
  EXPECT_FALSE(polygon_texture_map(triangle, mirrored, m));
  EXPECT_FALSE(polygon_texture_map(doubled, kUnit, m));
  EXPECT_FALSE(polygon_texture_map(line, kUnit, m));
  EXPECT_FALSE(polygon_texture_map(pentagon, texcoords, m));
}

TEST(TextureMapping, GoesToTheImageAndBackInBothProjections) {
  const QvPoint quad[] = {{0, 0, 0, 1}, {3, 0, 1, 1}, {2, 1, 1, 1}, {0, 2, 0.4f, 1}};
  const QvPoint triangle[] = {quad[0], quad[1], quad[2]};
  View view;
  view.world_to_eye = kIdentity;
  make_translate_matrix(view.world_to_eye, {0, 0, 5}, false);
  for (const bool perspective : {true, false}) {
    Camera camera("c");
    camera.settings.projection = perspective ? tok::PERSPECTIVE : tok::ORTHOGRAPHIC;
    view.project_into(camera.settings, {});
    QdMatrix turn = kIdentity;
    make_rotate_matrix(turn, tok::Y_AXIS, 20, false);
    const std::span<const QvPoint> polygons[] = {quad, triangle};
    for (const auto &polygon : polygons) {
      std::vector<QdVector> texcoords(kSlanted, kSlanted + polygon.size());
      ASSERT_TRUE(setup_polygon_mapping(polygon, texcoords, turn, view));
      for (size_t i = 0; i < polygon.size(); ++i) {
        const QvPoint eye = transform_point(transform_point(polygon[i], turn), view.world_to_eye);
        const QvPoint ndc = view.to_ndc(eye);
        const QdVector t = kSlanted[i];
        // The quadrilateral is not quite flat, so its map goes to the plane nearest to it.
        const float tolerance = polygon.size() == 3 ? 1e-5f : 0.05f;
        const QdVector place = apply(view.texture_to_ndc, t.x, t.y, 2);
        EXPECT_NEAR(place.x, ndc.x, tolerance);
        EXPECT_NEAR(place.y, ndc.y, tolerance);
        // The way back starts from the mapped place, not from the corner's own projection, so the
        // quadrilateral's lack of flatness does not loosen this check.
        expect_near(apply(view.ndc_to_texture, place.x, place.y, 2), t);
      }
    }
  }
}

}  // namespace
}  // namespace qv
