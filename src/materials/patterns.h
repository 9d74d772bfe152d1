// Procedural patterns: colours and bumps that follow from a place in space.
#pragma once

#include "core/lanes.h"
#include "scene/texture.h"

namespace qv {

/// The spaces around the samples of a primitive, all seen from eye space.
struct PatternSpaces {
  const QdMatrix &world_to_eye, &eye_to_world;
  QdVector eye_up = {0, 1, 0};                 ///< the world's y axis in eye space
  const QdMatrix *eye_to_primitive = nullptr;  ///< null where there is no primitive
};

/// How a surface layer lays a texture into space.
struct PatternPlacement {
  bool in_world = false;  ///< else the pattern stays with the primitive
  const TextureTransform *layer = nullptr, *texture = nullptr;  ///< null for none
};

struct PatternSamples {
  LaneVector point;   ///< in the pattern's own space
  LaneVector normal;  ///< in eye space, of unit length
  LaneColour colour;
};

/// A texture's pattern, ready for the samples of a primitive. It refers to what it is made from.
class Pattern {
 public:
  Pattern(const PatternParams &params, const PatternSpaces &spaces,
          const PatternPlacement &placement);

  /// False for a pattern that only changes normals, and for none.
  bool has_colour() const { return has_colour_; }

  /// The pattern at points of eye space. Bumps change the normals. Colours are written if the
  /// pattern has any; their alpha is 1 unless a colour map says otherwise.
  void apply(const LaneVector &eye_points, LaneVector &normals, LaneColour &colours) const;

  // What the functions of the patterns read.
  const PatternParams &params;
  const int octaves;
  const float frequency;
  const QdVector eye_up;
  const QdMatrix *const eye_to_primitive;

  /// A parameter from 0 on; one that isn't set has its default.
  float param(int index, float fallback) const {
    return params.param[index] >= 1e-5f ? params.param[index] : fallback;
  }

 private:
  QdMatrix eye_to_pattern_;
  void (*evaluate_)(const Pattern &, PatternSamples &) = nullptr;
  bool has_colour_ = false;
};

}  // namespace qv
