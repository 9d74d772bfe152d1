// Boxes around what master objects hold.
#pragma once

#include "scene/hierarchy.h"

namespace qv {

/// The box around an object's primitives in the space that the matrix leads to.
std::optional<BoundingBox> transformed_bounds(const Object &object, const QdMatrix &matrix);

}  // namespace qv
