/*
 * Writes a scene as nested chunks. begin() opens the two outer chunks with lengths of 0 and writes
 * materials and settings into them, mesh() adds objects, and end() fills in the two lengths, so
 * they must run in this order. All chunks between are closed by scope, which keeps their lengths
 * right on an early return too. Pieces cuts a mesh where 16-bit counts would not reach, and each
 * piece becomes an object with its own vertices, faces, materials and smoothing masks.
 */
#include "export/3ds.h"

#include "core/report.h"
#include "export/3ds_smoothing.h"
#include "geometry/mesh_operations.h"
#include "scene/scene.h"

namespace qv {

std::string Names3ds::issue(std::string_view name) {
  std::string base(name == "default" ? "default#1" : name.substr(0, longest_));
  while (base.size() > 1 && base.back() == ' ') base.pop_back();
  std::string candidate = base;
  // The last number is kept for each base, so a repeated name does not try the earlier ones again.
  // The set also catches a name that came in looking like a numbered one. Where the digits need
  // room, the base gives up characters: with a length of 10, "LongSphere" becomes "LongSpher1".
  for (int &number = last_number_[base]; !issued_.insert(candidate).second;) {
    const std::string digits = std::to_string(++number);
    candidate = base;
    candidate.resize(longest_ - digits.size(), '_');
    candidate += digits;
  }
  return candidate;
}

void write_percentage_3ds(ExportFile &file, double part) {
  Chunk3ds chunk(file, 0x0030);
  // Fractions are cut off: 0.375 gives 37. A negative part stays negative, in two's complement,
  // and the lower bound keeps it within int16_t.
  file.u16(static_cast<int16_t>(std::clamp(part * 100, -32768.0, 100.0)));
}

// --- values --------------------------------------------------------------------------------------

void Exporter3ds::write_text(std::string_view text) {
  file().bytes(text);
  file().u8(0);
}

void Exporter3ds::write_colour(uint32_t id, const QdColor &colour, float scale) {
  Chunk3ds chunk(file(), id);
  for (const float part : {colour.r, colour.g, colour.b}) file().f32(std::min(part * scale, 1.0f));
}

void Exporter3ds::write_byte_colour(uint32_t id, const QdColor &colour, double scale) {
  Chunk3ds chunk(file(), id);
  for (const double part : {colour.r, colour.g, colour.b}) {
    // Clamped first, because a double out of range has no defined value as an integer. At scale 1,
    // 0.5 gives 127.
    file().u8(static_cast<uint32_t>(std::clamp(part * scale * 255, 0.0, 255.0)));
  }
}

// --- the file ------------------------------------------------------------------------------------

namespace {

// Where the lengths stand that are known at the end.
constexpr uint64_t kFileLength = 2, kSceneLength = 18;

}  // namespace

bool Exporter3ds::begin() {
  const auto write_version = [&](uint32_t id) {
    Chunk3ds chunk(file(), id);
    file().u32(3);
  };
  // This chunk and the next are opened by hand, as they outlast the scope of begin().
  file().u16(0x4D4D);
  file().u32(0);
  write_version(0x0002);
  // The outer header of 6 bytes and the version chunk of 10 put this chunk at 16 and its length at
  // 18, where kSceneLength expects it. Anything more written ahead of it would move that.
  file().u16(0x3D3D);
  file().u32(0);
  write_version(0x3D3E);

  if (!write_materials()) return false;
  const CameraFacts camera = active_camera_facts();
  // Issued early because the views refer to the camera, whose chunk follows later. An empty name
  // leaves that chunk out.
  const std::string camera_name =
      is_reserved_name(camera.camera.name) ? "" : object_names_.issue(camera.camera.name);
  write_views(camera_name);
  write_ambient_light();
  write_background();
  write_fog();
  if (!camera_name.empty()) write_camera(camera, camera_name);
  write_lights();
  return true;
}

bool Exporter3ds::end() {
  const auto size = static_cast<uint32_t>(file().position());
  file().patch_u32(kFileLength, size);
  // A length counts from the chunk's number, 2 bytes before the length itself. So a file of 1000
  // bytes gives 984 here.
  file().patch_u32(kSceneLength, size - (kSceneLength - 2));
  return true;
}

// --- meshes --------------------------------------------------------------------------------------

namespace {

/// Of vertices and of faces in one object.
constexpr size_t kMostElements = 65500;

}  // namespace

/// Consecutive triangles of a mesh that fit into one object, with the vertices that they use.
class Exporter3ds::Pieces {
 public:
  // Refers to the indices of the mesh, which must outlive this and stay unchanged. place_ has an
  // entry for each vertex of the mesh.
  explicit Pieces(const Mesh &mesh)
      : indices_(mesh.indices(kVertices)), place_(mesh[kVertices].data.size(), kNowhere) {}

  bool is_last() const { return end_ == num_polygons(); }

  // Goes on where the last piece ended; a triangle that add_triangle refuses opens the next one.
  // An empty piece has room for any triangle, so each call gets further until the last.
  void next() {
    // Resetting just the vertices of the last piece spares a pass over the whole mesh for each
    // piece.
    for (const int32_t vertex : vertices_) place_[vertex] = kNowhere;
    vertices_.clear();
    for (first_ = end_; !is_last() && end_ - first_ < kMostElements; ++end_) {
      if (!add_triangle()) break;
    }
    std::ranges::sort(vertices_);
    // Until now the entries only marked vertices as taken; their places are known after sorting.
    // Vertices 7, 2 and 9 get the places 1, 0 and 2.
    for (size_t i = 0; i < vertices_.size(); ++i) place_[vertices_[i]] = static_cast<int32_t>(i);
  }

  size_t first() const { return first_; }
  size_t num_polygons() const { return indices_.size() / 3; }
  size_t size() const { return end_ - first_; }
  /// Places in the mesh, from 0.
  const vec<int32_t> &vertices() const { return vertices_; }
  /// Where the corner of a triangle is among those.
  int32_t vertex_at(size_t polygon, int corner) const {
    // The triangle is counted within the whole mesh and must belong to the current piece. Indices
    // of the mesh start at 1.
    return place_[indices_[3 * polygon + corner] - 1];
  }

 private:
  static constexpr int32_t kNowhere = -1;

  /// False, and nothing changed, when its vertices are too many.
  bool add_triangle() {
    const size_t before = vertices_.size();
    for (int corner = 0; corner < 3; ++corner) {
      const int32_t vertex = indices_[3 * end_ + corner] - 1;
      if (place_[vertex] != kNowhere) continue;
      place_[vertex] = 0;
      vertices_.push_back(vertex);
    }
    if (vertices_.size() <= kMostElements) return true;
    // Takes back what this triangle has added: with 65499 vertices before and two new ones, both
    // go again and the piece ends.
    for (; vertices_.size() > before; vertices_.pop_back()) place_[vertices_.back()] = kNowhere;
    return false;
  }

  const vec<int32_t> &indices_;
  vec<int32_t> place_;
  vec<int32_t> vertices_;
  size_t first_ = 0, end_ = 0;
};

bool Exporter3ds::mesh(Mesh &mesh, const WalkState &place) {
  constexpr char kCaller[] = "QV_3DS_Write_Mesh_Data()";
  constexpr int32_t kLargeMesh = 2000;
  if (mesh.num_polygons() > kLargeMesh) {
    report(Severity::info, "INFO_IP_EXPORT_FILE_NAME", kCaller, "3D Studio");
  }
  // Asked for while the mesh still has its normals. No value ends the export, whereas an empty
  // list just leaves out the smoothing chunk.
  const std::optional<vec<uint32_t>> masks = smoothing_groups(mesh);
  if (!masks) return false;
  mesh[kNormals] = {};
  // write_coordinates uses one vertex number for points and texture coordinates alike, so their
  // indices must agree from here on.
  if (!combine_indices(mesh)) return false;

  const std::string &name = place.node().name;
  std::string object_name = object_names_.issue(name);
  Pieces pieces(mesh);
  pieces.next();
  const bool is_split = !pieces.is_last();
  if (is_split) report(Severity::info, "INFO_EXPORT_3DS_SPLIT", kCaller, name);
  for (int pass = 1;; ++pass) {
    // The plain name stays taken from above, so the pieces of "Sphere" are "Sphere___1",
    // "Sphere___2" and so on.
    if (is_split) object_name = object_names_.issue(name);
    if (!write_object(mesh, pieces, *masks, object_name, instance_at(place), place.hidden)) {
      return false;
    }
    ++stats().objects;
    if (pieces.is_last()) break;
    report(Severity::info, "INFO_EXPORT_3DS_SPLITPASS", kCaller, pass + 1);
    pieces.next();
  }
  // Objects are counted by piece, polygons once for the whole mesh.
  stats().polygons += mesh.num_polygons();
  return true;
}

bool Exporter3ds::write_object(const Mesh &mesh, const Pieces &piece,
                               std::span<const uint32_t> masks, const std::string &name,
                               const Instance &instance, bool is_hidden) {
  Chunk3ds object(file(), 0x4000);
  write_text(name);
  {
    // Closed before the flags, which belong to the object and not to its triangles.
    Chunk3ds triangles(file(), 0x4100);
    if (!write_coordinates(mesh, piece, name)) return false;
    if (!write_faces(mesh, piece, masks, name)) return false;
  }
  if (is_hidden) write_flag(0x4010);
  if (!instance.casts_shadows) write_flag(0x4012);
  if (!instance.shadowed) write_flag(0x4017);
  return true;
}

bool Exporter3ds::write_coordinates(const Mesh &mesh, const Pieces &piece,
                                    const std::string &name) {
  const vec<int32_t> &vertices = piece.vertices();
  const auto write_all = [&](uint32_t id, auto write) {
    Chunk3ds chunk(file(), id);
    // Fits into 16 bits because Pieces stops at kMostElements.
    file().u16(vertices.size());
    for (size_t i = 0; i < vertices.size(); ++i) {
      if (!go_on(i, vertices.size())) return false;
      write(vertices[i]);
    }
    return true;
  };
  report(Severity::info, "INFO_EXPORT_3DS_WRVERT", kObjectCaller, name, vertices.size());
  const vec<QdVector> &points = mesh[kVertices].data, &textures = mesh[kTextures].data;
  if (!write_all(0x4110, [&](int32_t vertex) { write_point(points[vertex]); })) return false;
  if (textures.empty()) return true;
  report(Severity::info, "INFO_EXPORT_3DS_WRTXTR", kObjectCaller, name, vertices.size());
  return write_all(0x4140, [&](int32_t vertex) {
    file().f32(textures[vertex].x);
    file().f32(textures[vertex].y);
  });
}

bool Exporter3ds::write_faces(const Mesh &mesh, const Pieces &piece,
                              std::span<const uint32_t> masks, const std::string &name) {
  constexpr uint32_t kAllEdgesVisible = 7;
  report(Severity::info, "INFO_EXPORT_3DS_WRFACE", kObjectCaller, name, piece.size());
  // Open until the function returns, so the chunks of materials and smoothing lie inside it.
  Chunk3ds faces(file(), 0x4120);
  file().u16(piece.size());
  for (size_t i = 0; i < piece.size(); ++i) {
    if (!go_on(i, piece.size(), 4000)) return false;
    for (int corner = 0; corner < 3; ++corner) {
      // Asks with the triangle's number in the mesh and gets the vertex's place in the piece.
      file().u16(piece.vertex_at(piece.first() + i, corner));
    }
    file().u16(kAllEdgesVisible);
  }
  write_face_materials(std::span(mesh.surfaces).subspan(piece.first(), piece.size()));
  if (masks.empty()) return true;
  report(Severity::info, "INFO_EXPORT_3DS_WRSMTH", kObjectCaller, name, piece.size());
  Chunk3ds smoothing(file(), 0x4150);
  for (const uint32_t mask : masks.subspan(piece.first(), piece.size())) file().u32(mask);
  return true;
}

/// The faces of each material, in the order in which those come.
void Exporter3ds::write_face_materials(std::span<const SurfaceRef> surfaces) {
  report(Severity::info, "INFO_EXPORT_3DS_MESHSURF", "QV_3DS_Write_Mesh_Surfaces()");
  // The map finds a surface's group, while the vector keeps the order of first appearance.
  // Surfaces A, B, A give A the faces 0 and 2, and B the face 1.
  std::vector<std::pair<const Surface *, vec<uint16_t>>> groups;
  std::unordered_map<const Surface *, size_t> group_of;
  for (size_t i = 0; i < surfaces.size(); ++i) {
    const Surface *const surface = surfaces[i].get();
    const auto [place, is_new] = group_of.try_emplace(surface, groups.size());
    if (is_new) groups.push_back({surface, {}});
    // Counted from the start of the piece, like the faces just written.
    groups[place->second].second.push_back(static_cast<uint16_t>(i));
  }
  for (const auto &[surface, faces] : groups) {
    Chunk3ds chunk(file(), 0x4130);
    const auto material = materials_.find(surface);
    // A surface without an entry in materials_ goes by its own name, at full length.
    write_text(material != materials_.end() ? material->second : surface->name);
    file().u16(faces.size());
    for (const uint16_t face : faces) file().u16(face);
  }
}

std::unique_ptr<Exporter> make_3ds_exporter() {
  return std::make_unique<Exporter3ds>();
}

}  // namespace qv
