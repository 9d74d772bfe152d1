/*
 * Writes the scene as a run of chunks that form a tree by parent numbers, not by nesting.
 * instance() first brings path_ up to date and reserves a chunk number; a group or a mesh then
 * takes that number, and a mesh's materials follow with the mesh as their parent. A node without a
 * chunk passes on the one above it, so its children still find a parent. The scene chunk waits
 * until the first group or mesh needs it. Sizes are patched when a TrueSpaceChunk goes out of
 * scope, so each must end before the next begins.
 */
#include "export/truespace.h"

#include <algorithm>
#include <unordered_map>

#include "core/colour.h"
#include "core/report.h"
#include "export/scene_facts.h"
#include "materials/texture_image.h"
#include "scene/scene.h"

namespace qv {

TrueSpaceChunk::TrueSpaceChunk(ExportFile &file, const TrueSpaceChunkType &type, uint32_t id,
                               uint32_t parent)
    : file_(file) {
  file.bytes(type.name);
  file.u16(type.major);
  file.u16(type.minor);
  file.u32(id);
  file.u32(parent);
  // The size isn't known yet, so four zero bytes hold its place as the last field of the header.
  file.u32(0);
  data_ = file.position();
}

TrueSpaceChunk::~TrueSpaceChunk() {
  // The size counts the data without the header. With data_ at 120 and the end at 150, 30 is
  // written at 116.
  file_.patch_u32(data_ - 4, static_cast<uint32_t>(file_.position() - data_));
}

void write_truespace_header(ExportFile &file) {
  file.bytes("Caligari V00.01BLH             \n");
}

void write_truespace_text(ExportFile &file, std::string_view text) {
  // The length has 16 bits, so longer text is cut to 65535 bytes to keep the count and the
  // characters in step.
  text = text.substr(0, 0xffff);
  file.u16(text.size());
  file.bytes(text);
}

void write_truespace_colour(ExportFile &file, const QvRgba &colour) {
  // Only the upper end is limited: 1.4 becomes 1, while a negative part stays as it is.
  for (const float part : {colour.r, colour.g, colour.b}) file.f32(std::min(part, 1.0f));
}

namespace {

constexpr TrueSpaceChunkType kScene = {"Scen", 0, 3}, kViews = {"Vews", 0, 4},
                             kGroup = {"Grou", 0, 1}, kMesh = {"PolH", 0, 2},
                             kMaterial = {"Mat1", 0, 5}, kEnd = {"END ", 1, 0};

/// The windows of the editor. Most of it are floats.
constexpr uint32_t kViewData[] = {
    0x00020001, 0x00000000, 0x00010000, 0xcccd0003, 0x8889bbcc, 0x999abc08, 0x22223f81, 0x00013f82,
    0x00020004, 0x00020000, 0x3f23bc2a, 0x00000000, 0xbf1fec03, 0x3f47e705, 0x00000000, 0x4120000d,
    0x41000008, 0x41000010, 0xbf1fec03, 0x3f47e705, 0x00000000, 0xbed3d261, 0xbea97519, 0x3f591e09,
    0xbf298a47, 0xbf07a1d2, 0xbf07a1d2, 0x00020021, 0x3f000000, 0x00000000, 0xbf800000, 0x00000000,
    0x00000000, 0x00000000, 0x00000000, 0x3f800000, 0xbf800000, 0x00000000, 0x00000000, 0x80000000,
    0xbf800000, 0x00000000, 0x00000000, 0x00000000, 0xbf800000, 0x00020001, 0x3f000000, 0x00000000,
    0xbf800000, 0x80000000, 0x00000000, 0x00000000, 0x3f800000, 0x00000000, 0xbf800000, 0x80000000,
    0x00000000, 0x80000000, 0x00000000, 0x3f800000, 0x00000000, 0xbf800000, 0x00000000, 0x00020001,
    0x3f000000, 0x00000000, 0x00000000, 0x3f800000, 0x00000000, 0x3f800000, 0x00000000, 0x00000000,
    0x00000000, 0x3f800000, 0x00000000, 0x00000000, 0x80000000, 0x3f800000, 0xbf800000, 0x00000000,
    0x00000000, 0x00020000, 0x3f800000, 0x00000000, 0xbf1fec03, 0x3f47e705, 0x00000000, 0x41200000,
    0x41000000, 0x41000000, 0xbf1fec03, 0x3f47e705, 0x00000000, 0xbed3d261, 0xbea97519, 0x3f591e09,
    0xbf298a47, 0xbf07a1d2, 0xbf07a1d2,
};

/// The file's x axis points to the left, and its z axis up.
constexpr QdMatrix kToFile = {{{-1, 0, 0, 0}, {0, 0, 1, 0}, {0, 1, 0, 0}, {0, 0, 0, 1}}};

/// Of the last export that set it; later ones keep it.
int16_t g_autofacet_angle = 0;

class TrueSpaceExporter : public Exporter {
 public:
  TrueSpaceExporter()
      : Exporter({.caller = "QV_Export_trueSpace_File()",
                  .label = "Caligari trueSpace",
                  .skips_hidden = true,
                  .keeps_holes = true,
                  .announces_capture = true}) {
    option("autofacet_angle", g_autofacet_angle);
  }

 private:
  /// A node on the path to the current one, and the chunk that stands for it: its own, or that of
  /// the nearest node above it that has one. 0 is the scene's.
  struct PathNode {
    const HierarchyNode *node;
    uint32_t chunk;
  };
  struct Material {
    const Surface *surface;
    uint32_t chunk;
  };

  CaptureOptions capture_options() const override {
    // Only vertices, texture coordinates and surfaces of a mesh are written, so the rest needn't
    // be captured.
    return {.colours = false, .normals = false, .tangents = false};
  }

  bool begin() override {
    // Brought into range before any material is written, as the angle goes into a single byte
    // there: 200 becomes 120, and -5 becomes 0.
    g_autofacet_angle = std::clamp<int16_t>(g_autofacet_angle, 0, 120);
    write_truespace_header(file());
    // Flushing now lets a failed write show before the scene is walked.
    file().flush();
    if (!file().failed()) return true;
    report(Severity::error, "ERR_EXPORT_COB_HEADER", caller(), file().path());
    return false;
  }
  bool instance(const WalkState &place) override;
  bool mesh(Mesh &mesh, const WalkState &place) override;
  bool end() override {
    // It has no data, so its size stays 0.
    TrueSpaceChunk chunk(file(), kEnd, 0, 0);
    return true;
  }

  void follow_path(const WalkState &place);
  uint32_t enter_chunk(const std::string &name);
  void write_scene(const std::string &name);
  void write_group(const Instance &instance);

  void write_name(std::string_view name) {
    file().u16(0);
    write_truespace_text(file(), name);
  }
  void write_place(const Instance &instance, const QdMatrix &to_world);

  bool write_coordinates(const Mesh &mesh, const std::string &name);
  bool write_faces(const Mesh &mesh, const std::string &name);
  void write_contour(const Mesh &mesh, const MeshPolygon &polygon, const Contour &contour);
  uint32_t material_number(const Surface &surface);
  bool write_materials();

  UniqueNames names_;
  // Counts from 1, because 0 stands for no chunk. Numbers may have gaps, since nodes and surfaces
  // that are not written use them up too.
  uint32_t next_chunk_ = 1;
  uint32_t scene_chunk_ = 0;  ///< 0 until there is one
  uint32_t node_chunk_ = 0;   ///< the number kept for the current node
  std::vector<PathNode> path_;

  // Of the mesh under way.
  std::vector<Material> materials_;
  // The index of each surface in materials_; both must be cleared together.
  std::unordered_map<const Surface *, uint32_t> material_numbers_;
};

bool TrueSpaceExporter::instance(const WalkState &place) {
  // This must come first, also for nodes that get no chunk, as their children rely on the path.
  follow_path(place);
  const Instance &instance = instance_at(place);
  if (instance.shows_geometry()) return Exporter::instance(place);
  // The world and instances with neither an object nor children get no group.
  const bool is_empty = !instance.master && !place.has_children;
  if (&instance != g_scene->world && !is_empty) write_group(instance);
  return true;
}

/// Makes path_ lead to the current node, which has a number but no chunk yet.
void TrueSpaceExporter::follow_path(const WalkState &place) {
  const size_t depth = place.depth;
  size_t known = 0;
  // Entry 0 of place.nodes is left out, so path_[0] matches nodes[1]. The current node is never
  // taken as known, even if it equals the last one, so it starts again with its parent's chunk.
  // After A, B, C, a step to A, B, D keeps two entries and adds D.
  while (known < path_.size() && known + 1 < depth && path_[known].node == place.nodes[known + 1]) {
    ++known;
  }
  path_.resize(known);
  while (path_.size() < depth) {
    // A new node starts with the chunk of the node above. If it never gets its own, its children
    // inherit that one.
    path_.push_back({place.nodes[path_.size() + 1], path_.empty() ? 0 : path_.back().chunk});
  }
  node_chunk_ = next_chunk_++;
}

/// Answers the parent of the current node's chunk, which must follow. The scene comes before the
/// first of them.
uint32_t TrueSpaceExporter::enter_chunk(const std::string &name) {
  // The scene borrows the name of the first group or mesh. Its number is taken after that node's:
  // if the world used 1 and the first group 2, the scene gets 3, and the group names 3 as its
  // parent.
  if (scene_chunk_ == 0) write_scene(name);
  // The inherited chunk must be read before the node's own number replaces it for the nodes below.
  const uint32_t parent = path_.back().chunk;
  path_.back().chunk = node_chunk_;
  return parent == 0 ? scene_chunk_ : parent;
}

/// The name of the image behind the scene, or nothing.
std::string background_image() {
  const auto &background = g_scene->opt.background;
  if (background.scheme != tok::SURFACE || !background.surface) return "";
  // The first image of the surface serves, whether or not it changes the colour.
  const auto image = surface_image(*background.surface);
  return image ? truespace_image_name(image->texture.mapping.image->file_name) : "";
}

void TrueSpaceExporter::write_scene(const std::string &name) {
  const SceneOptions &options = g_scene->opt;
  scene_chunk_ = next_chunk_++;
  {
    // The inner scope ends the scene chunk before the views begin; otherwise its size would take
    // them in.
    TrueSpaceChunk chunk(file(), kScene, scene_chunk_, 0);
    file().u16(0);
    write_name(name);
    write_truespace_colour(file(), options.background.colour);
    write_truespace_text(file(), background_image());
    file().vector({0, 0, 0});
    file().u16(0);
    file().u16(options.fog.enabled);
    write_truespace_colour(file(), options.fog.colour);
    file().f32(options.fog.near_distance);
    file().f32(options.fog.far_distance);
    file().f32(options.fog.fog_background ? 1 : 0);
    file().f32(0.3f);
  }
  TrueSpaceChunk views(file(), kViews, 0, 0);
  for (const uint32_t word : kViewData) file().u32(word);
}

void TrueSpaceExporter::write_group(const Instance &instance) {
  // The name is issued before enter_chunk(), which may need it for the scene.
  const std::string name = names_.issue(instance.name);
  const uint32_t parent = enter_chunk(name);
  TrueSpaceChunk chunk(file(), kGroup, node_chunk_, parent);
  write_name(name);
  write_place(instance, kIdentity);
}

/// The local axes, and the matrix that takes the coordinates to the file's axes.
void TrueSpaceExporter::write_place(const Instance &instance, const QdMatrix &to_world) {
  const QdAxes &own = instance.axes;
  // The instance's own frame counts only when both its axes and its origin are valid; otherwise
  // the identity takes its place.
  const QdMatrix &local = own.axes_valid && own.origin_valid ? own.frame : kIdentity;
  // The leftmost matrix applies first: local axes, then the world, then the file's axes.
  const QdMatrix axes = matrix_multiply(matrix_multiply(local, to_world), kToFile);
  // Row 3 holds the origin, which comes before the three axes. An identity frame gives (0, 0, 0),
  // (-1, 0, 0), (0, 0, 1) and (0, 1, 0).
  for (const int row : {3, 0, 1, 2}) {
    file().vector({axes.m[row][0], axes.m[row][1], axes.m[row][2]});
  }
  // The matrix is written by columns, as three lines of four floats: -1 0 0 0, then 0 0 1 0, then
  // 0 1 0 0. The fourth column is constant and left out.
  for (int column = 0; column < 3; ++column) {
    for (const auto &row : kToFile.m) file().f32(row[column]);
  }
}

// --- meshes --------------------------------------------------------------------------------------

constexpr char kMeshCaller[] = "QV_COB_Write_Mesh_Data_SubEntryPoint()";

bool TrueSpaceExporter::mesh(Mesh &mesh, const WalkState &place) {
  constexpr int32_t kLargeMesh = 2000;
  if (mesh.num_polygons() > kLargeMesh) {
    report(Severity::info, "INFO_IP_EXPORT_FILE_NAME", "QV_COB_Write_Mesh_Data()",
           "Caligari trueSpace");
  }
  const std::string name = names_.issue(place.node().name);
  const uint32_t parent = enter_chunk(name);
  // Material numbers belong to one mesh, so a surface that two meshes share is written once for
  // each of them.
  materials_.clear();
  material_numbers_.clear();
  {
    // This scope must close before write_materials() opens chunks of its own. When writing stops
    // early, the size is still patched on the way out.
    TrueSpaceChunk chunk(file(), kMesh, node_chunk_, parent);
    write_name(name);
    write_place(instance_at(place), place.world_matrix());
    if (!write_coordinates(mesh, name) || !write_faces(mesh, name)) return false;
  }
  ++stats().objects;
  stats().polygons += mesh.num_polygons();
  return write_materials();
}

bool TrueSpaceExporter::write_coordinates(const Mesh &mesh, const std::string &name) {
  const vec<QdVector> &vertices = mesh[kVertices].data, &textures = mesh[kTextures].data;
  report(Severity::info, "INFO_EXPORT_COB_WRVERT", kMeshCaller, name, vertices.size());
  file().u32(vertices.size());
  for (size_t i = 0; i < vertices.size(); ++i) {
    // A false answer ends the writing, and mesh() passes it on.
    if (!go_on(i, vertices.size())) return false;
    file().vector(vertices[i]);
  }
  file().u32(textures.size());
  if (textures.empty()) return true;
  report(Severity::info, "INFO_EXPORT_COB_WRTXTR", kMeshCaller, name, textures.size());
  for (size_t i = 0; i < textures.size(); ++i) {
    if (!go_on(i, textures.size())) return false;
    file().f32(textures[i].x);
    file().f32(textures[i].y);
  }
  return true;
}

/// Calls use(contour) for each hole that has corners.
template <class Use>
void for_each_hole(std::span<const int32_t> vertex_list, Use use) {
  for_each_contour(vertex_list, [&](const Contour &contour) {
    // The outer contour starts at corner 0, so any later start means a hole.
    if (contour.first > 0 && contour.size > 0) use(contour);
  });
}

bool TrueSpaceExporter::write_faces(const Mesh &mesh, const std::string &name) {
  constexpr uint32_t kFace = 0, kHole = 8;
  const int32_t count = mesh.num_polygons();
  report(Severity::info, "INFO_EXPORT_COB_WRFACE", kMeshCaller, name, count);
  // The count comes before the records, so the holes are counted in a pass of their own. Both
  // passes use for_each_hole() and so agree: three polygons, one of them with two holes, make 5
  // records.
  uint32_t records = count;
  for (const MeshPolygon polygon : mesh.polygons()) {
    for_each_hole(mesh.corners(kVertices, polygon), [&](const Contour &) { ++records; });
  }
  file().u32(records);

  for (const MeshPolygon polygon : mesh.polygons()) {
    if (!go_on(polygon.number, count, 4000)) return false;
    const auto corners = mesh.corners(kVertices, polygon);
    const Contour outline = outer_contour(corners);
    file().u8(kFace);
    file().u16(outline.size);
    // This is the surface's index within the mesh, not the number of its chunk. Hole records have
    // none.
    file().u16(material_number(*mesh.surfaces[polygon.number]));
    write_contour(mesh, polygon, outline);
    for_each_hole(corners, [&](const Contour &hole) {
      file().u8(kHole);
      file().u16(hole.size);
      write_contour(mesh, polygon, hole);
    });
  }
  return true;
}

/// The corners from the last to the first: the faces of these files turn clockwise.
void TrueSpaceExporter::write_contour(const Mesh &mesh, const MeshPolygon &polygon,
                                      const Contour &contour) {
  const size_t first = polygon.first + contour.first;
  // Comparing before the decrement lets the unsigned index stop at first, even when that is 0.
  // With first at 15 and a size of 3, it visits 17, 16 and 15.
  for (size_t i = first + contour.size; i-- > first;) {
    // Indices count from 1 in the mesh and from 0 in the file. Without texture coordinates each
    // corner refers to 0, and the limit below keeps an index of 0 from wrapping round.
    const int32_t texture = mesh[kTextures].empty() ? 1 : mesh.indices(kTextures)[i];
    file().u32(mesh.indices(kVertices)[i] - 1);
    file().u32(std::max(texture - 1, 0));
  }
}

// --- materials -----------------------------------------------------------------------------------

/// Surfaces are numbered as the mesh comes to them.
uint32_t TrueSpaceExporter::material_number(const Surface &surface) {
  // The size before the insertion is the new surface's index in materials_. Surfaces A, B, A thus
  // get 0, 1, 0.
  const auto [place, is_new] = material_numbers_.try_emplace(&surface, materials_.size());
  // The chunk number is reserved while the mesh chunk is still open; the material chunk itself
  // comes after it.
  if (is_new) materials_.push_back({&surface, next_chunk_++});
  return place->second;
}

bool TrueSpaceExporter::write_materials() {
  for (size_t i = 0; i < materials_.size(); ++i) {
    if (!go_on(i, materials_.size(), 20)) return false;
    ++stats().surfaces;
    const auto &[surface, chunk_number] = materials_[i];
    // A skipped surface still uses up its index, so the numbers of those after it match what the
    // faces refer to.
    if (is_reserved_name(surface->name)) continue;
    TrueSpaceChunk chunk(file(), kMaterial, chunk_number, node_chunk_);
    write_truespace_material(file(), *surface, static_cast<uint16_t>(i), g_autofacet_angle);
  }
  return true;
}

}  // namespace

std::unique_ptr<Exporter> make_truespace_exporter() {
  return std::make_unique<TrueSpaceExporter>();
}

}  // namespace qv
