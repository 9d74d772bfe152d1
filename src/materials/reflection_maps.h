// Surroundings from pictures: what a surface mirrors of the cube, the sphere or the flat view that
// its maps hold.
#pragma once

#include <array>
#include <optional>

#include "materials/surface_sample.h"
#include "materials/texture_sampling.h"

namespace qv {

/// The corners of a pixel, around it.
using PixelCorners = std::array<LaneVector, 4>;

/// Six pictures that stand around the origin.
class CubeMap {
 public:
  using Faces = std::array<ImageMapping, CubeMapSettings::kFaces>;

  /// Nothing when no face has a picture, or one can't be had.
  static std::optional<CubeMap> make(const Faces &faces);

  /// What lies in directions of the world.
  void sample(const PixelCorners &directions, const Mask &active, LaneColour &out) const;

 private:
  std::array<std::optional<TextureSampler>, CubeMapSettings::kFaces> faces_;
};

/// One picture by longitude and latitude.
class SphereMap {
 public:
  static std::optional<SphereMap> make(const SphereMapSettings &map);

  /// What lies in directions of the map's own space; `covered` are those where the picture is.
  void sample(const PixelCorners &directions, const Mask &active, LaneColour &out,
              Mask &covered) const;

 private:
  const SphereMapSettings *map_;
  TextureSampler image_;
};

/// How points and normals change from pixel to pixel: to the next column and to the next row up.
struct SurfaceSpread {
  LaneVector point_dx = {}, point_dy = {};
  LaneVector normal_dx = {}, normal_dy = {};
};

/// Where samples lie in the picture that is rendered, 0 to 1, and how large its pixels are.
struct PicturePlace {
  Lanes u, v;
  float pixel_size;
};

/// The maps of a surface, ready for a pass. It refers to the surface.
class ReflectionMaps {
 public:
  /// What has been rendered for the instance that wears the surface.
  struct Automatic {
    const CubeMap::Faces *cube = nullptr;
    const ImageMapping *mirror = nullptr;
  };

  ReflectionMaps(const Surface &surface, const QdMatrix &eye_to_world, bool perspective,
                 const Automatic &automatic);

  bool empty() const { return !cube_ && !sphere_ && !mirror_; }

  /// Adds what the samples mirror to their highlights.
  void add(const SampleLanes &samples, const SurfaceSpread &spread, const PicturePlace &place,
           const Mask &active, LaneColour &highlight) const;

 private:
  const Surface &surface_;
  const bool perspective_;
  const QdMatrix eye_to_world_;
  QdMatrix eye_to_sphere_;
  std::optional<CubeMap> cube_;
  std::optional<SphereMap> sphere_;
  std::optional<TextureSampler> mirror_;
};

}  // namespace qv
