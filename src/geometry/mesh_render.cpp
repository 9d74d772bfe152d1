/*
 * Hands a mesh to a sink, polygon by polygon when the sink does not take it whole. For each
 * polygon the surface is set first, then the outline and its holes are sent, with only those
 * values that the sink wants. All contours pass through the same arrays, lent by the sink, so one
 * must be sent before the next is gathered. Holes of an outline that was not sent are skipped.
 */
#include "geometry/mesh.h"
#include "geometry/polygon_sink.h"

namespace qv {

namespace {

/// Sends the polygons of one mesh.
class MeshRenderer {
 public:
  // The arrays are reserved for the largest polygon with all its contours, so a single contour
  // always fits. There must be at least one polygon, or the result of max_element could not be
  // dereferenced.
  MeshRenderer(const Mesh &mesh, PolygonSink &sink)
      : mesh_(mesh),
        sink_(sink),
        wants_(sink.wants()),
        arrays_(sink.reserve(*std::ranges::max_element(mesh.sizes))) {}

  void render() {
    for (const MeshPolygon polygon : mesh_.polygons()) {
      // Comes before the tests that skip a polygon: an empty entry stands for the surface before
      // it, so a skipped polygon may name the one that later polygons use.
      if (wants_.surfaces && !mesh_.surfaces.empty())
        use_surface(mesh_.surfaces[polygon.number].get());
      if (polygon.size < 3) continue;
      if (wants_.picked_only && !is_selected(polygon)) continue;
      render(polygon);
    }
  }

 private:
  bool is_selected(const MeshPolygon &polygon) const {
    return !mesh_.selected.empty() && mesh_.selected[polygon.number];
  }

  void use_surface(Surface *surface) {
    if (!surface || surface == surface_) return;
    surface_ = surface;
    sink_.set_surface(surface->name == kInheritedSurface ? sink_.inherited_surface() : *surface);
  }

  void render(const MeshPolygon &polygon) {
    const std::span<const int32_t> vertex_list = mesh_.corners(kVertices, polygon);
    const Contour outline = outer_contour(vertex_list);
    if (outline.size == vertex_list.size()) {
      send(polygon, outline, 0, nullptr);
      return;
    }
    // Holes too short to be sent must not count at the end of the list. With an outline of 4, a
    // hole of 3 and a hole of 2, each after a marker, faces give an end of 8 and a rest of 4 for
    // the outline; with lines the end is 11 and the rest 7.
    size_t end = 0;  // of the last contour that is sent
    for_each_contour(vertex_list, [&](const Contour &contour) {
      if (has_enough_corners(contour)) end = contour.first + contour.size;
    });
    // Holes lie in the plane of the outline, whichever way they turn.
    QdVector normal;
    make_indexed_normal(mesh_, polygon, normal);
    bool visible = true;
    for_each_contour(vertex_list, [&](const Contour &contour) {
      const size_t contour_end = contour.first + contour.size;
      const size_t rest = end > contour_end ? end - contour_end : 0;
      if (contour.first == 0) {
        visible = send(polygon, contour, rest, nullptr);
      } else if (visible) {
        send(polygon, contour, rest, &normal);
      }
    });
  }

  bool has_enough_corners(const Contour &contour) const {
    return contour.size >= (wants_.lines ? 2 : 3);
  }

  /// False when the contour has too few corners or was dropped. `rest` is the length of the list up
  /// to the end of the last hole.
  bool send(const MeshPolygon &polygon, const Contour &contour, size_t rest,
            const QdVector *plane_of_hole) {
    if (!has_enough_corners(contour)) return false;
    const int size = static_cast<int>(contour.size);
    QvPipePoly poly = sink_.new_polygon(size);
    poly.closed = size > 2;
    poly.texture_kinds = 0xc0;
    poly.polygon_selected = is_selected(polygon);
    poly.is_hole = plane_of_hole != nullptr;
    poly.plane_normal = plane_of_hole;
    poly.hole_vertex_count = static_cast<QdInt>(rest);

    const size_t first = polygon.first + contour.first;
    gather(kVertices, first, size, arrays_.vertices, vector_to_point);
    if (wants_.vertex_attributes) {
      // gather may have filled part of the array before it fails. The count is set only on
      // success, so such leftovers are not announced.
      if (gather(kNormals, first, size, arrays_.normals, vector_to_point)) poly.num_normals = size;
      if (gather_colours(first, size)) poly.num_colours = size;
      poly.has_uv =
          wants_.uv && gather(kTextures, first, size, arrays_.texcoords, [](const QdVector &t) {
            return QdVector{t.x, t.y, 1};
          });
    }
    // A sink that wants lines gets tangents only together with the other vertex attributes.
    if (wants_.tangents && (wants_.vertex_attributes || !wants_.lines)) {
      poly.has_tangents = gather(kUTangents, first, size, arrays_.tangents_u, vector_to_point) &&
                          gather(kVTangents, first, size, arrays_.tangents_v, vector_to_point);
    }
    return sink_.send(poly);
  }

  /// Copies a contour's values of a channel. False when a corner has none.
  template <class T, class Convert>
  bool gather(MeshChannelId id, size_t first, int size, vec<T> &out, Convert convert) const {
    const MeshChannel &channel = mesh_[id];
    if (channel.empty()) return false;
    const int32_t *const indices = mesh_.indices(id).data() + first;
    for (int k = 0; k < size; ++k) {
      if (indices[k] < 1) return false;
      out[k] = convert(channel.at(indices[k]));
    }
    return true;
  }

  bool gather_colours(size_t first, int size) {
    vec<QvRgba> &out = arrays_.colours;
    const QvRgba own = wants_.colour;
    const bool coloured = gather(kColours, first, size, out, [&](const QdVector &c) {
      return QvRgba{c.x, c.y, c.z, own.a};
    });
    // Without colours of its own, a mesh gets its opacities combined with the sink's colour,
    // unless the sink wants values only as defined.
    if (!wants_.opacities || (!coloured && wants_.as_defined)) return coloured;
    // The conversion sees only the opacity, so k follows the corner that gather is at. A red
    // corner with opacity 0.25 keeps its red from the first pass and gets 0.25 as alpha.
    int k = 0;
    const bool faded = gather(kOpacities, first, size, out, [&](const QdVector &opacity) {
      QvRgba colour = coloured ? out[k] : own;
      colour.a = opacity.x;
      ++k;
      return colour;
    });
    return coloured || faded;
  }

  const Mesh &mesh_;
  PolygonSink &sink_;
  const PolygonWants &wants_;
  PolygonArrays &arrays_;
  Surface *surface_ = nullptr;  ///< last set
};

}  // namespace

void IndexedPolygons::render(PolygonSink &sink) {
  // The check for an empty mesh has to come first, as MeshRenderer needs a polygon to size its
  // arrays.
  if (!mesh.empty() && !sink.mesh(mesh)) MeshRenderer(mesh, sink).render();
}

bool IndexedPolygons::visit_points(const std::function<void(const QdVector &)> &visit) const {
  // Visits each stored vertex once, however many corners share it, and also those that no polygon
  // uses.
  std::ranges::for_each(mesh[kVertices].data, visit);
  return true;
}

}  // namespace qv
