// Shadow maps: the scene as a light sees it, made before a picture, and looked up while it is
// shaded.
#pragma once

#include <vector>

#include "core/lanes.h"
#include "render/view.h"
#include "scene/shadow_map.h"

namespace qv {

/// Makes the maps that the lights need for a picture.
void render_shadow_maps();

/// How far around a point a map of that many pixels is looked up.
float shadow_radius(const ShadowMapSettings &settings, int width);

/// How far behind a surface a map may keep its depth: as far as the points within a radius lie,
/// when they are on the surface too or on what it bends into. Whole blocks of pixels are tested
/// first, so a slanting one gets the size of a block more.
LANE_FUNCTION Lanes most_shadow_gap(Lanes slope, Lanes pixel, float radius) {
  return (radius + ShadowMapImage::kBlock) * slope + (radius + 1) * 3 * pixel;
}

/// The shadow maps of a light, ready for the points that a view shows.
class LightShadows {
 public:
  /// Reads what images the light's maps lack from their files.
  LightShadows(Light &light, const View &view, const SceneOptions &options);

  /// True when the light has no map that could throw a shadow.
  bool empty() const { return maps_.empty(); }
  /// True when the light's shadows darken the ambient light too.
  bool dims_ambient() const { return dims_ambient_; }

  /// How much of the light reaches points of surfaces in eye space, 0 to 1, and how far the shadow
  /// there darkens the ambient light. Only the wanted lanes have answers.
  void find(const LaneVector &points, const LaneVector &normals, const Mask &wanted, Lanes &visible,
            Lanes &attenuation) const;

 private:
  /// An image with the grid of samples that are taken around a point in it.
  struct Face {
    Face(const ShadowMapImage &image, const ShadowMapSettings &settings, const View &view);

    const ShadowMapImage *image;
    QdMatrix to_pixels;  ///< from eye space; column 3 gives the depth from the light
    float radius;
    int columns, rows;
    float column_width, row_height;
    float pixel;  ///< its size in the scene; with perspective at the depth 1
    QdVector normal_x, normal_y, normal_z;  ///< a normal's parts in the picture
    float bias = 0, bias_range = 0;
  };
  struct Map {
    std::vector<Face> faces;
    float attenuation;
  };
  struct Answer;
  class Jitter;
  class SurfacePlane;

  LANE_FUNCTION static Answer look_up(const Face &face, const LaneVector &points,
                                      const LaneVector &normals, const Mask &wanted);
  LANE_FUNCTION static Lanes lit_share(const Face &face, Lanes x, Lanes y,
                                       const SurfacePlane &plane, Jitter jitter);

  std::vector<Map> maps_;
  bool dims_ambient_ = false;
};

}  // namespace qv
