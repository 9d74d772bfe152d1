// Editing the matrices that the scene stores.
#pragma once

#include <string_view>

#include "core/args.h"
#include "scene/texture.h"

namespace qv {

/// Multiplies a translation, scale, rotation or shear into a matrix: after what it does already, or
/// with `premultiply` before it. False after a report, with the matrix unchanged.
bool apply_transformation(const char *caller, const Transformation &operation, QdMatrix &target,
                          bool premultiply);

/// The same for a named object, instance, light, group or procedural texture. The name "all" stands
/// for every object, instance or light. A group moves its member instances. Groups, textures and
/// "all" cannot be premultiplied.
bool apply_matrix_operation(const Transformation &operation, bool premultiply, Code kind,
                            std::string_view name);

/// Multiplies an operation into the transformation of a texture or a layer, or replaces it by that
/// of tok::MATRIX. False after a report, with nothing changed.
bool transform_texture(const char *caller, const Transformation &operation,
                       std::optional<TextureTransform> &transform);

/// Replaces the matrix of an object, an instance, a light or a procedural texture.
bool change_matrix(Code kind, std::string_view name, const QdMatrix &matrix);

}  // namespace qv
