// Texture definitions and projections, as far as the scene keeps them for its entities.
#pragma once

#include <optional>

#include "core/maths.h"
#include "scene/node.h"

namespace qv {

/// A texture's own transformation and its inverse, kept for the lookups.
struct TextureTransform {
  QdMatrix matrix = kIdentity;
  QdMatrix inverse = kIdentity;
  MatrixClass matrix_class = MatrixClass::identity;
};

struct QvTextureParams : Comm_Type {
  explicit QvTextureParams(std::string name) : Comm_Type(tok::TEXTURE, std::move(name)) {}

  bool procedural = false;  ///< else an image texture; only procedural textures have a transform
  bool enabled = true;
  bool bdf_save = true;
  int32_t users = 0;  ///< surface layers and maps that use it
  std::optional<TextureTransform> transform;
};

/// A colour map: a table of colours that patterns, backgrounds and solarizing look up.
struct ColourMap : Comm_Type {
  explicit ColourMap(std::string name) : Comm_Type(tok::COLOURMAP, std::move(name)) {}

  Code interpolation = tok::LINEAR;  ///< LINEAR or CARDINAL
  int32_t users = 0;
};
using ColourMapRef = CountedRef<ColourMap>;

/// An explicit texture projection of an object or an instance.
struct QvTxtrProjection {
  bool enabled = false;
  Code model = tok::SPHERICAL;      ///< ORTHOGRAPHIC, SPHERICAL, CYLINDRICAL or BOX
  Code coord_system = tok::OBJECT;  ///< PRIMITIVE, OBJECT, INSTANCE or WORLD
  QdVector origin = {0, 0, 0};
  QdVector upoint = {1, 0, 0}, vpoint = {0, 1, 0}, wpoint = {0, 0, 1};
  QdVector u_axis = {1, 0, 0}, v_axis = {0, 1, 0}, w_axis = {0, 0, 1};
  float u_length = 1, v_length = 1, w_length = 1;
};

}  // namespace qv
