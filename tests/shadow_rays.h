// Judges the shadows of a picture: rays are cast through the scene's own geometry, from the eye to
// what a pixel shows and from there to the light.
#pragma once

#include "geometry/spline.h"
#include "scene/light.h"
#include "screen.h"

/// The world-space triangles of all that is shown, in a tree of boxes.
class RayScene {
 public:
  using Vector = qv::Vector3d;

  /// Gathers what the current scene shows.
  RayScene();

  struct Hit {
    double distance;  ///< in lengths of the ray's direction
    int triangle = -1;

    explicit operator bool() const { return triangle >= 0; }
  };
  /// The nearest hit, or with `shadow` any that throws one.
  Hit cast(const Vector &from, const Vector &direction, double nearest, double farthest,
           bool shadow = false) const;

  struct Triangle {
    Vector corner, edges[2], normal;
    bool casts, catches, shadowed;
  };
  const Triangle &operator[](const Hit &hit) const { return triangles_[hit.triangle]; }

 private:
  /// Its children follow each other, or it has triangles.
  struct Box {
    double low[3], high[3];
    int first, count;  ///< a count of 0: the first child
  };
  void split(int box);

  std::vector<Triangle> triangles_;
  std::vector<Box> boxes_;
};

/// What is wrong with a light's shadows.
struct ShadowVerdict {
  enum Mark : uint8_t { not_judged, right, wrongly_lit, wrongly_dark, noisy };

  int judged = 0, lit = 0, dark = 0, noise = 0;  ///< pixels
  int shadows = 0;                               ///< that lie in the shadow in truth
  std::vector<Mark> marks;                       ///< as the picture's pixels
  double map_pixel = 0;  ///< its mean size on what is seen, in picture pixels
};

/// Renders the scene in the light alone, with and without shadows, and compares each pixel with a
/// ray. What lies within three pixels of the shadow map from a shadow's edge is not judged.
/// Surfaces and the light are left matt and white.
ShadowVerdict judge_shadows(Screen &screen, qv::Light &light, const RayScene &scene);
