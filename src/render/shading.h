// Shading of surface samples.
#pragma once

#include <span>

#include "core/maths.h"
#include "scene/light.h"

namespace qv {

/// A surface's values at one sample. Texture layers change them before the sample is shaded.
struct ShadeValues {
  QvRgba diffuse_colour, ambient_colour, luminous_colour, specular_colour;
  float face_opacity, reflect_opacity;
  float luminous, ambient, diffuse, specular, reflect;
};

/// The values of a surface, with a colour that takes the place of its own.
ShadeValues surface_values(const Surface_Type &surface, const QvRgba &colour);

/// One sample of a surface in eye space.
struct QvShadeRequest {
  QdVector point;
  QdVector face_normal;  ///< before bump mapping: decides which side faces the viewer
  QdVector normal;       ///< unit length
  const Surface_Type *surface;
  const QvInstance *instance;
  ShadeValues values;
  int x = 0, y = 0;
  bool use_shadows = false;
  bool use_maps = false;
};

/// With transparency the highlight is kept apart: it stays where the surface lets light through.
struct ShadeResult {
  QvRgba base;       ///< the whole colour in a render without transparency
  QvRgba highlight;  ///< its alpha is the weight
  float edge_factor = 1;
};

void Shade_Pixel(const QvShadeRequest &request, bool single_output, ShadeResult &out);

/// Replaces the colours of a polygon's vertices by lit ones.
void shade_polygon_vertices(std::span<const QvPoint> vertices, const QvPoint *normals,
                            int num_normals, QvRgba *colours, int num_colours,
                            const Surface_Type &surface, const QdVector &face_normal);

}  // namespace qv
