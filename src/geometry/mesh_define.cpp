// Meshes from the arrays of a host.
#include <numeric>

#include "core/colour.h"
#include "core/colour_names.h"
#include "core/library.h"
#include "core/report.h"
#include "geometry/mesh.h"
#include "geometry/primitive_command.h"
#include "quivex/geometry.h"
#include "scene/scene.h"

namespace qv {

namespace {

// What the host gave for one channel, by pointer into its own arrays. A count of 0 means that the
// channel is absent.
struct GivenChannel {
  int32_t count = 0;
  const void *data = nullptr;        ///< QdVector; for colours also QdColor, or names
  const int32_t *indices = nullptr;  ///< null: those of the vertices
};

// Everything known about a mesh before any of it is built. The arrays stay the host's;
// new_host_mesh() copies what the mesh needs.
struct GivenMesh {
  int32_t polygons = 0;
  const int32_t *sizes = nullptr;
  GivenChannel channels[kMeshChannels];
  Code colour_model = tok::RGB;
  const char *const *surfaces = nullptr;
  int32_t index_offset = 0;
  bool clockwise = false;
  std::optional<BoundingBox> box;
  std::optional<int32_t> num_indices;  ///< that the arrays hold, when the host says it
};

// --- coordinates ---------------------------------------------------------------------------------

vec<QdVector> copy_colours(Code model, const GivenChannel &given) {
  vec<QdVector> colours;
  colours.reserve(given.count);
  for (int32_t i = 0; i < given.count; ++i) {
    // White stays for a null or empty name. The model decides how the untyped data is read: as
    // name pointers for COLORNAME, as QdColor otherwise.
    QdColor colour = {1, 1, 1};
    if (model != tok::COLORNAME) {
      colour = convert_colour(model, static_cast<const QdColor *>(given.data)[i]);
    } else if (const char *name = static_cast<const char *const *>(given.data)[i]; name && *name) {
      colour = rgb(lookup_colour(name));
    }
    colours.push_back({colour.r, colour.g, colour.b});
  }
  return colours;
}

void copy_coordinates(const GivenMesh &given, Mesh &mesh) {
  for (int id = 0; id < kMeshChannels; ++id) {
    const GivenChannel &from = given.channels[id];
    // The channel's data stays empty, and store_indices() skips it for that reason.
    if (from.count == 0) continue;
    vec<QdVector> &data = mesh.channels[id].data;
    if (id == kColours) {
      data = copy_colours(given.colour_model, from);
    } else {
      const auto *const vectors = static_cast<const QdVector *>(from.data);
      data.assign(vectors, vectors + from.count);
    }
    if (id == kNormals || id == kUTangents || id == kVTangents) {
      for (QdVector &direction : data) vector_normalize_length(direction);
    }
  }
}

// --- indices -------------------------------------------------------------------------------------

/// Checks and stores the index lists of one channel, polygon by polygon.
class IndexLists {
 public:
  // A channel without indices of its own reads the vertices', but is still checked against its own
  // count, so an index that suits the vertices can be too large here.
  IndexLists(const GivenMesh &given, MeshChannelId id)
      : given_(given.channels[id].indices ? given.channels[id].indices
                                          : given.channels[kVertices].indices),
        offset_(given.index_offset),
        count_(given.channels[id].count),
        name_(token_of(kMeshChannelNames[id].keyword)) {}

  // A negative index other than the marker does not affect the whole list, as it does in
  // store_values(): settle() reports it and puts 1 in its place.
  void store_vertices(size_t first, std::span<int32_t> out) const {
    for (size_t k = 0; k < out.size(); ++k) out[k] = settle(first + k);
    check_hole_markers(out, first);
  }

  void store_values(size_t first, std::span<const int32_t> vertex_list,
                    std::span<int32_t> out) const {
    // The sign of a list is judged without the positions of hole markers. A negative index among
    // the rest makes the whole list kNoValue, and a mix with other indices is reported as well.
    bool negative = false, positive = false;
    for (size_t k = 0; k < out.size(); ++k) {
      const int32_t index = given_[first + k];
      if (vertex_list[k] == kHoleMarker || index == kHoleMarker) continue;
      (index < 0 ? negative : positive) = true;
    }
    if (negative) {
      if (positive) {
        report(Severity::error, "ERR_INDX_POSNEG", "QV_Add_IndexPolygons_Indices()", name_, first);
      }
      std::ranges::fill(out, kNoValue);
      return;
    }
    for (size_t k = 0; k < out.size(); ++k) {
      // The vertex list decides where hole markers go, whatever the host put at that place in this
      // list.
      out[k] = vertex_list[k] == kHoleMarker ? kHoleMarker : settle(first + k);
    }
  }

 private:
  // Turns the index at a position into one from 1 to count_, reporting what does not fit and
  // storing the nearest end instead. With an offset of 1 and 8 values, 0 becomes 1 and 7 becomes
  // 8, while 8 becomes 9, which is reported and stored as 8. The hole marker passes unchanged.
  int32_t settle(size_t position) const {
    constexpr char kCaller[] = "QV_Add_IndexPolygons_Indices()";
    const int32_t given = given_[position];
    if (given == kHoleMarker) return given;
    // Negative indices get no offset, since it could lift them into the valid range: an offset of
    // 4 would turn -3 into 1. The sum is made in 64 bits so that it cannot overflow.
    const int64_t index = given < 0 ? given : int64_t{given} + offset_;
    if (index < 1) {
      report(Severity::error, "ERR_INDX_BADINDEX", kCaller, position + 1, name_, index);
      return 1;
    }
    if (index > count_) {
      report(Severity::error, "ERR_INDX_MAXINDEX", kCaller, position + 1, name_, index, count_);
      return count_;
    }
    return static_cast<int32_t>(index);
  }

  const int32_t *given_;
  int32_t offset_, count_;
  QdToken name_;
};

// The vertices go first: the other channels take hole markers from their finished lists, and their
// highest index decides which channels can share. The mesh must have its sizes and coordinates by
// now, and `total` must be the sum of the sizes.
void store_indices(const GivenMesh &given, Mesh &mesh, size_t total) {
  vec<int32_t> &vertex_indices = mesh[kVertices].indices;
  vertex_indices.resize(total);
  const IndexLists vertices(given, kVertices);
  for (const MeshPolygon polygon : mesh.polygons()) {
    vertices.store_vertices(polygon.first,
                            std::span(vertex_indices).subspan(polygon.first, polygon.size));
  }
  // The maximum needs a list that is not empty; check_mesh() has made sure of a polygon with at
  // least one corner.
  const int32_t highest = std::ranges::max(vertex_indices);

  for (int id = kNormals; id < kMeshChannels; ++id) {
    MeshChannel &channel = mesh.channels[id];
    if (channel.empty()) continue;
    // One that shares the vertices' indices but has fewer values gets lists that fit it.
    channel.shared = !given.channels[id].indices && given.channels[id].count >= highest;
    if (channel.shared) continue;
    // For example, 5 normals without indices under a highest vertex index of 8 get lists of their
    // own, in which 6, 7 and 8 are reported and become 5.
    channel.indices.resize(total);
    const IndexLists lists(given, static_cast<MeshChannelId>(id));
    for (const MeshPolygon polygon : mesh.polygons()) {
      lists.store_values(polygon.first, mesh.corners(kVertices, polygon),
                         std::span(channel.indices).subspan(polygon.first, polygon.size));
    }
  }
}

// --- surfaces ------------------------------------------------------------------------------------

vec<SurfaceRef> find_surfaces(const char *caller, const GivenMesh &given) {
  vec<SurfaceRef> surfaces(given.polygons);
  for (int32_t i = 0; i < given.polygons; ++i) {
    const char *const name = given.surfaces[i];
    // A null or empty name leaves the polygon without a surface. So does an unknown one, after a
    // report that counts polygons from 1; the mesh is still made.
    if (!name || !*name) continue;
    if (Surface *surface = lookup_surface(name)) {
      surfaces[i] = surface;
    } else {
      report(Severity::error, "ERR_INDX_SURF", caller, name, i + 1);
    }
  }
  return surfaces;
}

/// Adds the mesh to the object being defined; false after a report when its lists can't be right.
bool new_host_mesh(const GivenMesh &given) {
  constexpr char kCaller[] = "QV_Internal_Alloc_IndexedPolygons()";
  // Summed in 64 bits and compared before any index is read. Sizes 3, 4 and 3 need 10 indices, so
  // a record that says 9 is refused. Without a number from the host only the 32-bit limit applies.
  const int64_t total = std::accumulate(given.sizes, given.sizes + given.polygons, int64_t{0});
  if (total > INT32_MAX || total != given.num_indices.value_or(total)) {
    report(Severity::error, "ERR_INDX_VPP_CNT", kCaller);
    return false;
  }
  auto primitive = std::make_unique<IndexedPolygons>();
  Mesh &mesh = primitive->mesh;
  mesh.sizes.assign(given.sizes, given.sizes + given.polygons);
  if (given.surfaces) mesh.surfaces = find_surfaces(kCaller, given);
  copy_coordinates(given, mesh);
  store_indices(given, mesh, total);
  share_equal_indices(mesh);
  update_polygon_flags(mesh);
  // Turned round only once the indices are stored, because store_indices() matches the host's
  // lists with the vertex list position by position.
  if (given.clockwise) {
    for (const MeshPolygon polygon : mesh.polygons()) reverse_polygon(mesh, polygon);
  }

  primitive->bounding_box = given.box;
  if (given.box) {
    const auto &[minimum, maximum] = *given.box;
    // Equal bounds are accepted, so a flat mesh may have a box without thickness. An inverted box
    // is dropped after the report, and the one around the vertices takes its place.
    if (minimum.x > maximum.x || minimum.y > maximum.y || minimum.z > maximum.z) {
      report(Severity::error, "ERR_INDX_BB", kCaller);
      primitive->bounding_box.reset();
    }
  }
  if (!primitive->bounding_box) primitive->bounding_box = vertex_bounds(mesh);
  add_primitive_entry(std::move(primitive));
  return true;
}

// --- the command ---------------------------------------------------------------------------------

bool parse_channel(Args &args, int id, GivenMesh &mesh) {
  // Filled locally first, so that a channel is replaced only when its arguments have all been
  // parsed. If a channel is given twice, the later one counts.
  GivenChannel channel;
  if (id == kVertices) {
    if (!args.parse_posnz_long(channel.count) || !args.parse_pointer(channel.data) ||
        !args.parse_pointer(channel.indices)) {
      return false;
    }
  } else {
    if (!args.parse_nonneg_long(channel.count)) return false;
    if (channel.count == 0) {
      // A count of 0 is still followed by the other arguments, which are passed over: data and
      // indices, and for colours the model before them.
      for (int skipped = id == kColours ? 3 : 2; skipped > 0; --skipped) args.next_word();
    } else if ((id == kColours && !args.parse_colour_model(mesh.colour_model)) ||
               !args.parse_pointer(channel.data) ||
               !parse_optional_pointer(args, channel.indices)) {
      return false;
    }
  }
  mesh.channels[id] = channel;
  return true;
}

/// The whole mesh from a record of the host's.
void take_record(const QdIndexedPolygons &record, GivenMesh &mesh) {
  // The order must be that of MeshChannelId, because the loop below copies by id.
  const GivenChannel channels[kMeshChannels] = {
      {record.num_vertices, record.vertices, record.vertex_indices},
      {record.num_normals, record.normals, record.normal_indices},
      {record.num_colours, record.colours, record.colour_indices},
      {record.num_textures, record.textures, record.texture_indices},
      {record.num_utangents, record.utangents, record.utangent_indices},
      {record.num_vtangents, record.vtangents, record.vtangent_indices},
      {record.num_opacities, record.opacities, record.opacity_indices},
  };
  for (int id = 0; id < kMeshChannels; ++id) {
    // A null index pointer is kept and means the vertices' indices. A count below 1, or one
    // without data, makes the channel absent.
    const bool present = channels[id].count > 0 && channels[id].data;
    mesh.channels[id] = present ? channels[id] : GivenChannel();
  }
  mesh.colour_model = tok::RGB;
  mesh.polygons = record.num_polygons;
  mesh.num_indices = record.num_indices;
  mesh.sizes = record.vertices_per_polygon;
  mesh.surfaces = record.surface_names;
}

bool check_mesh(const char *caller, GivenMesh &mesh) {
  if (mesh.polygons < 1) {
    report(Severity::error, "ERR_INDX_NUMPOLY", caller);
    return false;
  }
  if (mesh.channels[kVertices].count == 0 || !mesh.channels[kVertices].indices) {
    report(Severity::error, "ERR_INDX_NOVERTICES", caller);
    return false;
  }
  if (!mesh.sizes) {
    report(Severity::error, "ERR_INDX_NUMVERT", caller);
    return false;
  }
  GivenChannel &u = mesh.channels[kUTangents], &v = mesh.channels[kVTangents];
  // One kind of tangents without the other is no reason to refuse the mesh: both are dropped after
  // the report and the rest is still made.
  if ((u.count == 0) != (v.count == 0)) {
    report(Severity::error, "ERR_INDX_UVTANG", caller);
    u = v = {};
  }
  for (int32_t i = 0; i < mesh.polygons; ++i) {
    const int32_t size = mesh.sizes[i];
    // Sizes 1 and 2 pass with a warning. Others outside the range end the definition, because the
    // sum of the sizes and the position of each index list depend on them.
    if (size < 1 || size > kMaxCorners) {
      report(Severity::error, "ERR_INDX_BADVERT", caller, i + 1, size);
      return false;
    }
    if (size < 3) report(Severity::warning, "ERR_INDX_2FEWVERT", caller, i + 1, size);
  }
  return true;
}

}  // namespace

bool define_mesh(Args &args) {
  GivenMesh mesh;
  const QdIndexedPolygons *record = nullptr;
  // Groups may come in any order, so this only collects them; checks that need several of them
  // wait until all are read.
  const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
    switch (keyword) {
      case kw_numpolygons:
        return args.parse_posnz_long(mesh.polygons);
      case kw_verticesperpoly:
        return args.parse_pointer(mesh.sizes);
      case kw_surfacelink:
        return parse_optional_pointer(args, mesh.surfaces);
      case kw_indiceoffset:
        return args.parse_long(mesh.index_offset);
      case kw_clockwise:
        // The word `enabled` may be left out.
        return find_token(args.peek()) == qk_enabled ? args.parse_enabled(mesh.clockwise)
                                                     : args.parse_onoff(mesh.clockwise);
      case kw_boundingbox: {
        BoundingBox box;
        if (!args.parse_vector(box.minimum) || !args.parse_vector(box.maximum)) return false;
        mesh.box = box;
        return true;
      }
      case kw_data:
        return args.parse_pointer(record);
      default: {
        const int id = channel_of(keyword);
        // channel_of() gives kMeshChannels for a keyword that names no channel. The empty result,
        // unlike false, hands it back as not known.
        if (id == kMeshChannels) return std::nullopt;
        return parse_channel(args, id, mesh);
      }
    }
  });
  if (!complete) return false;
  // Applied after parsing, so the record replaces channels, sizes and surfaces given by keyword,
  // even those that came behind it. Index offset, direction and box stay as the keywords set them.
  if (record) take_record(*record, mesh);
  return check_mesh(args.caller(), mesh) && new_host_mesh(mesh);
}

}  // namespace qv
