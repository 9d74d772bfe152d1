// The scene-file block that spheres, cones, cylinders and discs share.
#pragma once

#include <memory>

#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

inline constexpr uint16_t kQuadricBlock = 0x424;

/// The block's fields. Each kind uses some of them, with a meaning of its own.
struct QuadricData {
  Code kind = 0;
  Code axis = 0;  ///< 0: unknown
  QdVector first_point = {}, second_point = {};
  float radius = 0, second_radius = 0;
  float angle = 360;  ///< of the sweep, in degrees
  bool closed = false, capped = false, twist = false;
  int16_t u_subdivisions = 0, v_subdivisions = 0;
};

void write_quadric(BdfWriter &file, const QuadricData &data, const std::optional<BoundingBox> &box);
std::unique_ptr<Primitive> read_quadric(BdfReader &file, const char *caller);

}  // namespace qv
