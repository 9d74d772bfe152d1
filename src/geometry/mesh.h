// Indexed-polygon meshes: polygons whose corners point into shared arrays of coordinates.
//
//   for (const MeshPolygon polygon : mesh.polygons()) {
//     for (const int32_t index : mesh.corners(kVertices, polygon)) {
//       if (index != kHoleMarker) use(mesh[kVertices].data[index - 1]);
//     }
//   }
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <span>

#include "core/memory.h"
#include "core/tokens.h"
#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

enum MeshChannelId { kVertices, kNormals, kColours, kTextures, kUTangents, kVTangents, kOpacities };
inline constexpr int kMeshChannels = 7;

/// In a vertex list, stands between a polygon's outline and its holes.
inline constexpr int32_t kHoleMarker = -999;
/// In the lists of the other channels, like any index below 1: the corner has no value there.
inline constexpr int32_t kNoValue = -1;
/// Scene files keep the corners of a polygon in 16 bits.
inline constexpr int32_t kMaxCorners = 0xffff;

struct MeshChannel {
  vec<QdVector> data;    ///< x y z, red green blue, or u v w
  vec<int32_t> indices;  ///< into data, from 1; one per corner, polygon after polygon
  /// It has no indices of its own and uses those of the vertices.
  bool shared = false;

  bool empty() const { return data.empty(); }
  const QdVector &at(int32_t index) const { return data[index - 1]; }
};

struct MeshPolygon {
  int32_t number;  ///< from 0
  int32_t size;    ///< entries of its lists, hole markers included
  size_t first;    ///< of those entries
};

enum MeshPolygonFlag : uint8_t { kHasHoles = 1, kConcave = 2 };

/// What an indexed-polygon primitive consists of. Hosts read its arrays in place.
struct Mesh {
  vec<uint16_t> sizes;       ///< of the polygons
  vec<SurfaceRef> surfaces;  ///< one per polygon, or none. Without its own a polygon takes the last
  vec<uint8_t> selected;     ///< non-zero for picked polygons; empty until something was picked
  vec<uint8_t> flags;        ///< MeshPolygonFlag
  std::array<MeshChannel, kMeshChannels> channels;

  MeshChannel &operator[](MeshChannelId id) { return channels[id]; }
  const MeshChannel &operator[](MeshChannelId id) const { return channels[id]; }

  bool empty() const { return sizes.empty(); }
  int32_t num_polygons() const { return static_cast<int32_t>(sizes.size()); }
  size_t num_indices() const { return channels[kVertices].indices.size(); }

  /// The indices in force for a channel: its own or those of the vertices.
  const vec<int32_t> &indices(MeshChannelId id) const {
    return channels[channels[id].shared ? kVertices : id].indices;
  }
  std::span<const int32_t> corners(MeshChannelId id, const MeshPolygon &polygon) const {
    return {indices(id).data() + polygon.first, static_cast<size_t>(polygon.size)};
  }

  class Polygons {
   public:
    class Iterator {
     public:
      Iterator(const uint16_t *size, int32_t number) : size_(size), number_(number) {}
      MeshPolygon operator*() const { return {number_, *size_, first_}; }
      Iterator &operator++() {
        first_ += *size_++;
        ++number_;
        return *this;
      }
      bool operator!=(const Iterator &other) const { return size_ != other.size_; }

     private:
      const uint16_t *size_;
      int32_t number_;
      size_t first_ = 0;
    };

    explicit Polygons(const vec<uint16_t> &sizes) : sizes_(sizes) {}
    Iterator begin() const { return {sizes_.data(), 0}; }
    Iterator end() const { return {sizes_.data() + sizes_.size(), 0}; }

   private:
    const vec<uint16_t> &sizes_;
  };
  Polygons polygons() const { return Polygons(sizes); }
};

struct IndexedPolygons : Primitive {
  explicit IndexedPolygons(Mesh mesh = {})
      : Primitive(tok::INDEXEDPOLYGONS), mesh(std::move(mesh)) {}

  void render(PolygonSink &sink) override;
  bool visit_points(const std::function<void(const QdVector &)> &visit) const override;
  void count_surfaces() const override {
    for (const SurfaceRef &surface : mesh.surfaces) surface.count_again();
  }
  void list() const override;
  void write(BdfWriter &file) const override;

  Mesh mesh;
};

// --- contours ------------------------------------------------------------------------------------

/// A part of a polygon's vertex list between hole markers.
struct Contour {
  size_t first, size;
};

inline Contour contour_at(std::span<const int32_t> vertex_list, size_t first) {
  first = std::min(first, vertex_list.size());
  const auto begin = vertex_list.begin() + static_cast<std::ptrdiff_t>(first);
  const auto end = std::find(begin, vertex_list.end(), kHoleMarker);
  return {first, static_cast<size_t>(end - begin)};
}

inline Contour outer_contour(std::span<const int32_t> vertex_list) {
  return contour_at(vertex_list, 0);
}

/// Calls use(contour) for the outline and each hole.
template <class Use>
void for_each_contour(std::span<const int32_t> vertex_list, Use use) {
  for (size_t first = 0; first < vertex_list.size();) {
    const Contour contour = contour_at(vertex_list, first);
    use(contour);
    first = contour.first + contour.size + 1;
  }
}

/// Turns a polygon round in all channels, contour by contour.
void reverse_polygon(Mesh &mesh, const MeshPolygon &polygon);

/// Puts vertex 1 in the place of markers that separate nothing, and reports those and holes with
/// too few corners. `first` is the list's place in the mesh.
void check_hole_markers(std::span<int32_t> vertex_list, size_t first);

// --- the record ----------------------------------------------------------------------------------

struct MeshChannelNames {
  Keyword keyword;          ///< of a host's argument lists
  const char *title;        ///< in listings
  const char *script_word;  ///< in scripts
  const char *progress;     ///< in reports of progress
};
inline constexpr MeshChannelNames kMeshChannelNames[kMeshChannels] = {
    {kw_vertex, "Vertices", "vertices", "vertices"},
    {kw_normal, "Normals", "normals", "normals"},
    {kw_color, "Colors", "colors", "colors"},
    {kw_texture, "Texture Coordinates", "textures", "texture"},
    {kw_utangent, "U tangents", "utangents", "U tangents"},
    {kw_vtangent, "V tangents", "vtangents", "V tangents"},
    {kw_opacity, "Opacities", "opacities", "opacities"},
};
/// The channel that a keyword names, kMeshChannels for another keyword.
int channel_of(Keyword keyword);

/// The unit normal of a polygon's outline; false and (0, 0, 1) for a polygon without area.
bool make_indexed_normal(const QdVector *vertices, std::span<const int32_t> vertex_list,
                         QdVector &out);
inline bool make_indexed_normal(const Mesh &mesh, const MeshPolygon &polygon, QdVector &out) {
  return make_indexed_normal(mesh[kVertices].data.data(), mesh.corners(kVertices, polygon), out);
}

void update_polygon_flags(Mesh &mesh);

/// Lets channels whose indices equal those of the vertices share them.
void share_equal_indices(Mesh &mesh);
/// Gives a channel that shares the vertices' indices a copy of its own.
void unshare_indices(Mesh &mesh, MeshChannelId id);

/// The box around the vertices.
std::optional<BoundingBox> vertex_bounds(const Mesh &mesh);

/// True when every list has its length and every index its value. `shared` channels count too.
bool is_sound(const Mesh &mesh);

/// Gives the corners without a value in a channel a real one: `value`, which is appended.
void fill_missing_values(MeshChannel &channel, const QdVector &value);
/// The same for normals: each polygon without them gets its face's.
void fill_missing_normals(Mesh &mesh);

// --- files ---------------------------------------------------------------------------------------

inline constexpr uint16_t kMeshBlock = 1002;
std::unique_ptr<Primitive> read_mesh(BdfReader &file, const char *caller);

// --- hits ----------------------------------------------------------------------------------------

/// The polygon that a ray in the mesh's space meets first, counted from 1; 0 for none.
int32_t mesh_ray_hit(const Mesh &mesh, const QdVector &origin, const QdVector &direction,
                     QdVector &hit, float &distance);

class Args;
bool define_mesh(Args &args);

}  // namespace qv
