// The shading of surface samples: lights, highlights, chrome and atmosphere, in eye space.
//
// The maths works on eight samples of a surface at once (SampleLanes).
#pragma once

#include <span>

#include "materials/surface_sample.h"
#include "render/pass.h"

namespace qv {

/// Replaces the colours of a polygon's vertices by lit ones.
void shade_polygon_vertices(RenderPass &pass, std::span<const QvPoint> vertices,
                            const QvPoint *normals, int num_normals, QvRgba *colours,
                            int num_colours, const Surface &surface, const Instance *instance,
                            const QdVector &face_normal);

// --- eight samples at once -----------------------------------------------------------------------

/// What samples that are shaded together have in common.
struct ShadeGroup {
  RenderPass &pass;
  int64_t &shaded_samples;  ///< counts them
  const Surface &surface;
  const LightSet &lights;
  Mask active;  ///< the lanes that hold a sample
  Mask x;       ///< pixel columns
  int y;
  bool use_shadows, use_maps;
  const ReflectionMaps *reflections = nullptr;
  const SurfaceSpread *spread = nullptr;  ///< of the samples, for the reflections
  const Mask *shows_back = nullptr;       ///< null: only the normals tell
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
void shade_vertices(RenderPass &pass, const Surface &surface, const Instance *instance, int count,
                    VertexLanes &vertices);

/// Folds the highlight into the colour that shows through a transparent surface.
LANE_FUNCTION LaneColour combine_transparent_shade(const ShadedLanes &shaded, Lanes alpha,
                                                   const Surface &surface) {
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

/// How deep the shadow is on samples of a surface that only catches shadows: they are black, and as
/// opaque as that.
void shadow_depths(const ShadeGroup &group, const SampleLanes &samples, Lanes &out);

// --- parts of it ---------------------------------------------------------------------------------

/// The direction in which the eye's ray leaves a mirror. `offset` is added to its normal.
QdVector reflection_vector(const QdVector &point, const QdVector &normal, const QdVector &offset);

/// What a surface's chrome shows at a sample. The alpha is 0.
QvRgba sample_chrome_map(const Chrome &chrome, const QdVector &point, const QdVector &normal,
                         const QdVector &offset, const View &view);

}  // namespace qv
