// The lit colours of a polygon's vertices, for flat and Gouraud shading.
#include <algorithm>

#include "render/shading.h"

namespace qv {
// Lights the first count lanes together and writes the result over vertices.colour; active masks
// out the lanes from count on. Neither shadows nor maps take part, and the vertex normal also
// stands in for the face normal.
VECTORISED void shade_vertices(RenderPass &pass, const Surface &surface, const Instance *instance,
                               int count, VertexLanes &vertices) {
  SampleLanes samples;
  samples.point = vertices.point;
  samples.face_normal = samples.normal = vertices.normal;
  samples.values = {surface, vertices.colour};

  const bool transparent = pass.options.transparency;
  const ShadeGroup group = {.pass = pass,
                            .shaded_samples = pass.statistics.shaded_samples,
                            .surface = surface,
                            .lights = pass.lights.reaching(instance),
                            .active = kLaneNumbers < count,
                            .x = Mask{},
                            .y = 0,
                            .use_shadows = false,
                            .use_maps = false};
  ShadedLanes shaded;
  shade_samples(group, samples, !transparent, shaded);
  const Lanes alpha = vertices.colour.a;
  vertices.colour = transparent ? combine_transparent_shade(shaded, alpha, surface)
                                : LaneColour{shaded.base.r, shaded.base.g, shaded.base.b, alpha};
}

void shade_polygon_vertices(RenderPass &pass, std::span<const QvPoint> vertices,
                            const QvPoint *normals, int num_normals, QvRgba *colours,
                            int num_colours, const Surface &surface, const Instance *instance,
                            const QdVector &face_normal) {
  const int count = static_cast<int>(vertices.size());
  VertexLanes lanes = {};
  // One vertex is lit with the face normal and its colour is spread over the whole polygon, so
  // normals is not read here. The polygon needs at least one vertex, and colours needs room for
  // count entries.
  if (pass.options.shading == tok::FLAT_SHADING || surface.shading_override == tok::FLAT_SHADING) {
    lanes.set(0, vertices[0], vector_to_point(face_normal), colours[0]);
    shade_vertices(pass, surface, instance, 1, lanes);
    std::fill_n(colours, count, one_of(lanes.colour, 0));
    return;
  }
  // The last group may be partial: with 8 lanes, ten vertices would go as 8 and then 2.
  for (int begin = 0; begin < count; begin += kLanes) {
    const int group = std::min(kLanes, count - begin);
    for (int i = 0; i < group; ++i) {
      const int vertex = begin + i;
      // A vertex beyond the last normal takes the last one, so a single normal can serve the whole
      // polygon. There must be at least one.
      lanes.set(i, vertices[vertex], normals[std::min(vertex, num_normals - 1)],
                colours[std::min(vertex, num_colours - 1)]);
    }
    shade_vertices(pass, surface, instance, group, lanes);
    for (int i = 0; i < group; ++i) colours[begin + i] = one_of(lanes.colour, i);
  }
}

}  // namespace qv
