#include <numbers>
#include <unordered_map>

#include "core/library.h"
#include "core/report.h"
#include "geometry/mesh_operations.h"
#include "geometry/mesh_search.h"

namespace qv {

namespace {

/// Normals that add up to less point against each other.
constexpr float kCancelled = 0.001f;

constexpr char kCaller[] = "QV_IndexedPolygons_Calc_Normals()";

/// The faces around a vertex, the last polygon first. One that uses it twice counts twice.
using Neighbours = std::span<const int32_t>;

/// The faces of a mesh by their vertices.
class VertexFaces {
 public:
  /// False after an interrupt.
  bool build(const Mesh &mesh) {
    starts_.assign(mesh[kVertices].data.size() + 2, 0);
    for_each_corner(mesh, [&](int32_t, int32_t vertex) { ++starts_[vertex + 1]; });
    for (size_t i = 1; i < starts_.size(); ++i) starts_[i] += starts_[i - 1];
    // Filled from their ends, the lists run backwards.
    faces_.resize(starts_.back());
    vec<size_t> ends(starts_.begin() + 1, starts_.end());
    return for_each_corner(
        mesh, [&](int32_t face, int32_t vertex) { faces_[--ends[vertex]] = face; }, true);
  }

  Neighbours around(int32_t vertex) const {
    return {faces_.data() + starts_[vertex], starts_[vertex + 1] - starts_[vertex]};
  }

 private:
  template <class Use>
  static bool for_each_corner(const Mesh &mesh, Use use, bool progress = false) {
    for (const MeshPolygon polygon : mesh.polygons()) {
      if (progress && polygon.number % 500 == 0) {
        report(Severity::info, "INFO_IP_COMPNORM_PASS1", kCaller, polygon.number,
               mesh.num_polygons());
        if (check_user_interrupt(polygon.number, mesh.num_polygons())) return false;
      }
      if (polygon.size < 3) continue;
      for (const int32_t vertex : mesh.corners(kVertices, polygon)) {
        if (vertex != kHoleMarker) use(polygon.number, vertex);
      }
    }
    return true;
  }

  vec<size_t> starts_;  ///< by the vertex's index, which counts from 1
  vec<int32_t> faces_;
};

/// Normals as they are created. One that was among the last is used again.
class NormalPool {
 public:
  int32_t index_of(const QdVector &normal) {
    int32_t newest = -1;
    const int32_t oldest = static_cast<int32_t>(normals_.size()) - kWindow;
    recent_.visit_near(normal, [&](int32_t i) {
      if (i < oldest || i < newest) return false;
      if (!is_same(normals_[i], normal)) return true;
      newest = i;
      return false;
    });
    if (newest < 0) {
      newest = static_cast<int32_t>(normals_.size());
      recent_.add(normal, newest);
      normals_.push_back(normal);
    }
    return newest + 1;
  }
  vec<QdVector> take() { return std::move(normals_); }

 private:
  static constexpr int32_t kWindow = 300;
  static constexpr float kTolerance = 1e-5f;

  static bool is_same(const QdVector &a, const QdVector &b) {
    return std::abs(a.x - b.x) < kTolerance && std::abs(a.y - b.y) < kTolerance &&
           std::abs(a.z - b.z) < kTolerance;
  }

  vec<QdVector> normals_;
  PointGrid recent_{kTolerance, 4 * kWindow};
};

/// `smooth(polygon, neighbours, faces)` answers the sum of the normals that a corner takes.
template <class Smooth>
std::optional<int32_t> calc_normals(Mesh &mesh, Smooth smooth) {
  if (mesh.empty()) return 0;
  // A face without area has no normal and does not bend its neighbours'.
  vec<QdVector> faces(mesh.sizes.size());
  for (const MeshPolygon polygon : mesh.polygons()) {
    QdVector normal;
    if (polygon.size >= 3 && make_indexed_normal(mesh, polygon, normal)) {
      faces[polygon.number] = normal;
    }
  }
  VertexFaces vertex_faces;
  if (!vertex_faces.build(mesh)) return std::nullopt;

  NormalPool pool;
  vec<int32_t> indices(mesh.num_indices(), kNoValue);
  for (const MeshPolygon polygon : mesh.polygons()) {
    const int32_t p = polygon.number, count = mesh.num_polygons();
    if (p % 1000 == 0) report(Severity::info, "INFO_IP_COMPNORM_PASS2", kCaller, p, count);
    if (p % 500 == 0 && check_user_interrupt(p, count)) return std::nullopt;
    if (polygon.size < 3) continue;
    int32_t *out = &indices[polygon.first];
    for (const int32_t vertex : mesh.corners(kVertices, polygon)) {
      if (vertex == kHoleMarker) {
        *out++ = kHoleMarker;
        continue;
      }
      const Neighbours neighbours = vertex_faces.around(vertex);
      QdVector normal = faces[p];
      if (neighbours.size() > 1) {
        normal = smooth(p, neighbours, faces);
        if (vector_normalize_length(normal) < kCancelled) normal = faces[p];
      }
      if (dot(normal, normal) == 0) normal = {0, 0, 1};
      *out++ = pool.index_of(normal);
    }
  }

  MeshChannel &normals = mesh[kNormals];
  normals = {pool.take(), std::move(indices)};
  if (normals.empty()) normals = {};
  return static_cast<int32_t>(normals.data.size());
}

/// What the corners at a vertex have in common, where so many faces meet that it counts.
template <class Common>
class CrowdedVertices {
 public:
  /// Null for a vertex with few faces; new for one that was not asked for before.
  Common *at(Neighbours neighbours) {
    constexpr size_t kCrowd = 64;
    return neighbours.size() < kCrowd ? nullptr : &found_[neighbours.data()];
  }

 private:
  std::unordered_map<const int32_t *, Common> found_;
};

/// The sum of normals if none of them is farther than an angle from any other.
std::optional<QdVector> sum_within(Neighbours neighbours, const vec<QdVector> &faces, float angle) {
  constexpr float kRounding = 0.1f;  // in degrees
  QdVector sum = {};
  for (const int32_t q : neighbours) sum = sum + faces[q];
  QdVector middle = sum;
  vector_normalize_length(middle);
  const double least = std::cos(std::max(angle - kRounding, 0.0f) / 2 * (std::numbers::pi / 180));
  for (const int32_t q : neighbours) {
    if (!(dot(middle, faces[q]) > least)) return std::nullopt;
  }
  return sum;
}

}  // namespace

std::optional<int32_t> calc_normals_by_angle(Mesh &mesh, float crease_angle) {
  const auto threshold = static_cast<float>(std::cos(crease_angle * (std::numbers::pi / 180)));
  struct Common {
    bool is_known = false;
    std::optional<QdVector> sum;
  };
  CrowdedVertices<Common> crowded;
  return calc_normals(mesh, [&](int32_t p, Neighbours neighbours, const vec<QdVector> &faces) {
    if (Common *common = crowded.at(neighbours)) {
      if (!std::exchange(common->is_known, true)) {
        common->sum = sum_within(neighbours, faces, crease_angle);
      }
      if (common->sum) return *common->sum;
    }
    QdVector sum = {};
    for (const int32_t q : neighbours) {
      if (q == p || std::clamp(dot(faces[p], faces[q]), -1.0f, 1.0f) > threshold) {
        sum = sum + faces[q];
      }
    }
    return sum;
  });
}

std::optional<int32_t> calc_normals_by_masks(Mesh &mesh, std::span<const uint32_t> masks) {
  struct Common {
    uint32_t mask = 0;
    QdVector sum = {};
  };
  CrowdedVertices<Common> crowded;
  return calc_normals(mesh, [&](int32_t p, Neighbours neighbours, const vec<QdVector> &faces) {
    if (masks[p] == 0) return faces[p];
    Common *common = crowded.at(neighbours);
    if (common && common->mask == masks[p]) return common->sum;
    // A neighbour brings its other groups along.
    uint32_t group = masks[p], before;
    do {
      before = group;
      for (const int32_t q : neighbours) {
        if (masks[q] & group) group |= masks[q];
      }
    } while (group != before);
    QdVector sum = {};
    for (const int32_t q : neighbours) {
      if (masks[q] & group) sum = sum + faces[q];
    }
    if (common) *common = {masks[p], sum};
    return sum;
  });
}

}  // namespace qv
