// The scene as the lights see it: what may throw a shadow, and how far it all reaches.
#pragma once

#include <array>
#include <vector>

#include "core/maths.h"

namespace qv {

struct Primitive;
struct Surface;

/// Where light comes from: a place, or for parallel light the direction towards it.
struct LightSource {
  bool parallel;
  QdVector place;

  QdVector way_from(const QdVector &point) const { return parallel ? place : place - point; }
};

/// The corners of a box that stands anywhere in the world.
using BoxCorners = std::array<QdVector, 8>;

class ShadowScene {
 public:
  /// Gathers what is shown now.
  ShadowScene();

  /// The boxes of what can throw shadows in a light. A flat thing may be left out when each shadow
  /// that it throws falls on another of them, as a ground's do.
  std::vector<BoxCorners> casters(const LightSource &light) const;
  /// Those of everything, whether it throws shadows or catches them.
  const std::vector<BoxCorners> &boxes() const { return boxes_; }

 private:
  /// Something flat. Its normal points to either side.
  struct Plate {
    size_t box;
    QdVector normal;
    float width;
  };

  void add(Primitive &primitive, QdMatrix matrix, const Surface *surface, bool casts);

  std::vector<BoxCorners> boxes_;
  std::vector<bool> casts_;
  std::vector<Plate> plates_;  ///< the widest first
};

}  // namespace qv
