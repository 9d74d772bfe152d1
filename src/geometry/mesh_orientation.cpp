// Which way the polygons of a mesh face.
#include "core/library.h"
#include "core/report.h"
#include "geometry/mesh_operations.h"
#include "geometry/mesh_search.h"

namespace qv {

namespace {

/// Turns the flagged polygons round, and their normals with them. A normal that others use as well
/// is doubled.
void reverse_polygons(Mesh &mesh, PolygonFlags flags) {
  MeshChannel &normals = mesh[kNormals];
  if (!normals.empty()) {
    vec<uint8_t> kept(normals.data.size());  // used by polygons that stay as they are
    for (const MeshPolygon polygon : mesh.polygons()) {
      if (flags[polygon.number]) continue;
      for (const int32_t index : mesh.corners(kNormals, polygon)) {
        if (index >= 1) kept[index - 1] = true;
      }
    }
    // Zero means not made yet. The original number of normals is enough here, because each corner
    // is visited once and so the index read is never one appended below.
    vec<int32_t> reversed(normals.data.size());  // the index of the negative of each
    for (const MeshPolygon polygon : mesh.polygons()) {
      if (!flags[polygon.number]) continue;
      for (size_t i = polygon.first; i < polygon.first + polygon.size; ++i) {
        // Looked up afresh for each corner, because unshare_indices below can give the normals a
        // list of their own in the middle of the loop.
        const int32_t index = mesh.indices(kNormals)[i];
        if (index < 1) continue;
        int32_t &own = reversed[index - 1];
        // A normal that only flagged polygons use is negated in place and keeps its index. One
        // that is kept elsewhere gets a negative at the end: with 20 normals, the first such one
        // becomes 21, and later flagged corners with the same normal find 21 in reversed.
        if (!own && !kept[index - 1]) {
          own = index;
          normals.data[index - 1] = -normals.at(index);
        } else if (!own) {
          unshare_indices(mesh, kNormals);
          normals.data.push_back(-normals.at(index));
          own = static_cast<int32_t>(normals.data.size());
        }
        // The two differ only after a normal was appended, and by then the indices are no longer
        // shared. Writing here cannot change the vertices' corners.
        if (own != index) normals.indices[i] = own;
      }
    }
  }
  for (const MeshPolygon polygon : mesh.polygons()) {
    if (flags[polygon.number]) reverse_polygon(mesh, polygon);
  }
}

/// The edges of all outlines.
class OutlineEdges {
 public:
  // An outline has one edge per corner, so the number of indices is enough room for all edges. The
  // number given to chains_ is the edge's place in edges_, which is why it is taken before the
  // push.
  explicit OutlineEdges(const Mesh &mesh) : chains_(mesh.num_indices()) {
    edges_.reserve(mesh.num_indices());
    for (const MeshPolygon polygon : mesh.polygons()) {
      if (polygon.size < 3) continue;
      for_each_edge(mesh, polygon, [&](int32_t from, int32_t to) {
        chains_.add(hash(from, to), static_cast<int32_t>(edges_.size()));
        edges_.push_back({from, to, polygon.number});
      });
    }
  }

  template <class Use>
  static void for_each_edge(const Mesh &mesh, const MeshPolygon &polygon, Use use) {
    // Holes are left out. The last corner leads back to the first: the outline 4, 7, 9 gives 4-7,
    // 7-9 and 9-4.
    std::span<const int32_t> outline = mesh.corners(kVertices, polygon);
    outline = outline.first(outer_contour(outline).size);
    for (size_t k = 0; k < outline.size(); ++k) {
      use(outline[k], outline[k + 1 < outline.size() ? k + 1 : 0]);
    }
  }

  /// Calls use(polygon, same_direction) for the polygons along an edge.
  template <class Use>
  void visit(int32_t from, int32_t to, Use use) const {
    // A chain may also hold other edges with the same hash, so both ends are compared. The polygon
    // that asks is among the answers.
    for (int32_t i = chains_.newest(hash(from, to)); i >= 0; i = chains_.next(i)) {
      const Edge &edge = edges_[i];
      if (edge.from == from && edge.to == to) {
        use(edge.polygon, true);
      } else if (edge.from == to && edge.to == from) {
        use(edge.polygon, false);
      }
    }
  }

 private:
  struct Edge {
    int32_t from, to, polygon;
  };

  static uint64_t hash(int32_t from, int32_t to) {
    // The smaller index goes first, so 4-7 and 7-4 land in the same chain and one lookup finds
    // both directions.
    return mix_hash(static_cast<uint64_t>(std::min(from, to)) << 32, std::max(from, to));
  }

  vec<Edge> edges_;
  HashChains chains_;
};

}  // namespace

void flip_all_normals(Mesh &mesh) {
  // Each stored normal is negated once, however many corners use it. No copies are needed as in
  // reverse_polygons, because the whole mesh turns.
  for (QdVector &normal : mesh[kNormals].data) normal = -normal;
  for (const MeshPolygon polygon : mesh.polygons()) {
    if (polygon.size >= 3) reverse_polygon(mesh, polygon);
  }
}

bool flip_normals_inout(Mesh &mesh, bool outward) {
  const std::optional<BoundingBox> box = vertex_bounds(mesh);
  if (!box) return false;
  const vec<QdVector> &vertices = mesh[kVertices].data;
  // Measuring from the mean of the vertices makes the result for an open mesh independent of where
  // it lies, and keeps the products small for a mesh far from the origin.
  double centre[3] = {};
  for (const QdVector &v : vertices) {
    for (int axis = 0; axis < 3; ++axis) centre[axis] += component(v, axis);
  }
  for (double &c : centre) c /= static_cast<double>(vertices.size());

  double volume = 0;  // six times that of the pyramids over all faces
  for (const MeshPolygon polygon : mesh.polygons()) {
    if (polygon.size < 3) continue;
    const std::span<const int32_t> corners = mesh.corners(kVertices, polygon);
    const size_t size = outer_contour(corners).size;
    const auto at = [&](size_t k, int axis) {
      return component(vertices[corners[k] - 1], axis) - centre[axis];
    };
    // Splits the outline into a fan from corner 0, so four corners give 0-1-2 and 0-2-3. Each
    // triple product is signed, so the excess triangles of a concave outline cancel out.
    for (size_t k = 1; k + 1 < size; ++k) {
      for (int x = 0; x < 3; ++x) {
        const int y = (x + 1) % 3, z = (x + 2) % 3;
        volume += at(0, x) * (at(k, y) * at(k + 1, z) - at(k, z) * at(k + 1, y));
      }
    }
  }

  const QdVector extent = box->maximum - box->minimum;
  const double size = std::sqrt(dot(extent, extent));
  // The limit grows with the cube of the diagonal, up to 0.01: a diagonal of 10 gives 0.001, and
  // one of 100 is capped. A flat mesh stays below it and is left alone, as is one whose volume is
  // not a number.
  const double least = std::min(0.01, 1e-6 * size * size * size);
  if (!((outward ? -volume : volume) > least)) return false;
  flip_all_normals(mesh);
  return true;
}

// Spreads from a seed across common edges, breadth first. The seed keeps its direction and decides
// for all that it reaches; each separate piece gets its own seed. A polygon is settled when first
// reached, so where neighbours cannot all agree, some edges stay in conflict.
int32_t unify_orientation(Mesh &mesh) {
  const OutlineEdges edges(mesh);
  vec<MeshPolygon> polygons;
  polygons.reserve(mesh.sizes.size());
  for (const MeshPolygon polygon : mesh.polygons()) polygons.push_back(polygon);

  int32_t count = 0;
  vec<uint8_t> reached(polygons.size()), flipped(polygons.size());
  vec<int32_t> queue;
  queue.reserve(polygons.size());
  for (const MeshPolygon &seed : polygons) {
    if (reached[seed.number] || seed.size < 3) continue;
    reached[seed.number] = true;
    queue.push_back(seed.number);
    // The queue is not cleared between seeds, so the walk starts at the seed just added and goes
    // on while neighbours are appended.
    for (size_t next = queue.size() - 1; next < queue.size(); ++next) {
      const int32_t p = queue[next];
      OutlineEdges::for_each_edge(mesh, polygons[p], [&](int32_t from, int32_t to) {
        edges.visit(from, to, [&](int32_t q, bool same_direction) {
          if (reached[q]) return;
          reached[q] = true;
          queue.push_back(q);
          // Neighbours agree when they run along their edge in opposite directions.
          flipped[q] = flipped[p] != static_cast<uint8_t>(same_direction);
          count += flipped[q];
        });
      });
    }
  }
  // Turning waits until the end because the edges were recorded with the original directions. That
  // is also why the step above has to take flipped[p] into account.
  if (count > 0) reverse_polygons(mesh, flipped);
  return count;
}

}  // namespace qv
