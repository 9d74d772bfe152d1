// The shading of surface samples: lights, highlights, chrome and atmosphere, in eye space.
//
// The maths works on eight samples of a surface at once (SampleLanes). Shade_Pixel takes one.
#pragma once

#include <span>
#include <type_traits>

#include "core/maths.h"
#include "core/lanes.h"
#include "render/pass_lights.h"
#include "scene/surface.h"

namespace qv {

/// A surface's values at one sample, or in lanes at eight. Texture layers change them before the
/// samples are shaded.
template <class Colour, class Number>
struct SurfaceValues {
  Colour diffuse_colour, ambient_colour, luminous_colour, specular_colour;
  Number face_opacity, reflect_opacity;
  Number luminous, ambient, diffuse, specular, reflect;

  SurfaceValues() = default;
  /// The values of a surface, with a colour that takes the place of its own.
  QV_LANE_FUNCTION SurfaceValues(const Surface_Type &surface, const Colour &colour)
      : diffuse_colour(colour),
        ambient_colour(surface.use_ambient_colour ? spread(surface.ambient_colour) : colour),
        luminous_colour(surface.use_luminous_colour ? spread(surface.luminous_colour) : colour),
        specular_colour(surface.use_specular_colour ? spread(surface.specular_colour) : colour),
        face_opacity(spread(surface.face_opacity)),
        reflect_opacity(spread(surface.reflect_opacity)),
        luminous(spread(surface.luminous)),
        ambient(spread(surface.ambient)),
        diffuse(spread(surface.diffuse)),
        specular(spread(surface.specular)),
        reflect(spread(surface.reflect)) {}

  /// Changes only what depends on the colour.
  QV_LANE_FUNCTION void set_colour(const Surface_Type &surface, const Colour &colour) {
    diffuse_colour = colour;
    if (!surface.use_ambient_colour) ambient_colour = colour;
    if (!surface.use_luminous_colour) luminous_colour = colour;
    if (!surface.use_specular_colour) specular_colour = colour;
  }

 private:
  template <class T>
  QV_LANE_FUNCTION static auto spread(const T &value) {
    if constexpr (std::is_same_v<Number, float>) {
      return value;
    } else {
      return lanes(value);
    }
  }
};
using ShadeValues = SurfaceValues<QvRgba, float>;

/// A place on a surface.
struct SurfaceSample {
  QdVector point;
  QdVector face_normal;  ///< before bump mapping: decides which side faces the viewer
  QdVector normal;       ///< unit length
  ShadeValues values;
};

/// One sample of a surface in eye space.
struct QvShadeRequest : SurfaceSample {
  const Surface_Type *surface;
  const QvInstance *instance;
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

/// Shades a sample of a surface that only catches shadows: black, as opaque as the shadow is deep.
/// Answers that opacity.
float light_visibility(const QvShadeRequest &request, ShadeResult &out);

/// Replaces the colours of a polygon's vertices by lit ones.
void shade_polygon_vertices(std::span<const QvPoint> vertices, const QvPoint *normals,
                            int num_normals, QvRgba *colours, int num_colours,
                            const Surface_Type &surface, const QdVector &face_normal);

// --- eight samples at once
// ---------------------------------------------------------------------------

/// SurfaceSample in lanes: the same members in the same order.
struct SampleLanes {
  LaneVector point, face_normal, normal;
  SurfaceValues<LaneColour, Lanes> values;

  void set(int lane, const SurfaceSample &sample);
  SurfaceSample get(int lane) const;
};

/// What samples that are shaded together have in common.
struct ShadeGroup {
  const Surface_Type &surface;
  const LightSet &lights;
  Mask active;  ///< the lanes that hold a sample
  Mask x;       ///< pixel columns
  int y;
  bool use_shadows, use_maps;
};

struct ShadedLanes {
  LaneColour base, highlight;
  Lanes edge_factor;
};

/// Vertices of a surface that are lit together.
struct VertexLanes {
  LaneVector point, normal;
  LaneColour colour;

  void set(int lane, const QvPoint &vertex, const QvPoint &vertex_normal, const QvRgba &own) {
    point.x[lane] = vertex.x;
    point.y[lane] = vertex.y;
    point.z[lane] = vertex.z;
    normal.x[lane] = vertex_normal.x;
    normal.y[lane] = vertex_normal.y;
    normal.z[lane] = vertex_normal.z;
    colour.r[lane] = own.r;
    colour.g[lane] = own.g;
    colour.b[lane] = own.b;
    colour.a[lane] = own.a;
  }
};

/// Replaces the colours of the first `count` vertices by lit ones.
void shade_vertices(const Surface_Type &surface, const QvInstance *instance, int count,
                    VertexLanes &vertices);

/// Folds the highlight into the colour that shows through a transparent surface.
QV_LANE_FUNCTION LaneColour combine_transparent_shade(const ShadedLanes &shaded, Lanes alpha,
                                                      const Surface_Type &surface) {
  constexpr float kInvisible = 0.01f;
  if (surface.edge_enabled) {
    alpha = (alpha - surface.edge_opacity) * shaded.edge_factor + surface.edge_opacity;
  }
  alpha = alpha > kInvisible ? alpha : Lanes{};
  const auto &[base, highlight, edge_factor] = shaded;
  return {at_most(highlight.r + base.r * alpha, 1), at_most(highlight.g + base.g * alpha, 1),
          at_most(highlight.b + base.b * alpha, 1), at_most(highlight.a + alpha, 1)};
}

void shade_samples(const ShadeGroup &group, const SampleLanes &samples, bool single_output,
                   ShadedLanes &out);

// --- parts of it
// ---------------------------------------------------------------------------------------

/// The direction in which the eye's ray leaves a mirror. `offset` is added to its normal.
QdVector reflection_vector(const QdVector &point, const QdVector &normal, const QdVector &offset);

/// What a surface's chrome shows at a sample. The alpha is 0.
QvRgba sample_chrome_map(const QvChromeParams &chrome, const QdVector &point,
                         const QdVector &normal, const QdVector &offset);

/// Lets the texture layers of the request's surface change its values and its normal.
void ProcessTexture(QvShadeRequest &request, uint16_t texture_kinds);

}  // namespace qv
