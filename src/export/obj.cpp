// Wavefront OBJ files, with their materials in an MTL file beside them.
#include <filesystem>

#include "core/report.h"
#include "core/text.h"
#include "export/exporter.h"
#include "export/names.h"
#include "export/scene_facts.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// The material file of an OBJ file: its name in lower case up to the first dot, with ".mtl".
std::string material_path(const std::string &path) {
  const size_t name = path.find_last_of('/') + 1;  // 0 when there is none
  return path.substr(0, name) + string_to_lower(split_file_base_name(path)) + ".mtl";
}

// Writes each instance as its coordinates, channel by channel, followed by its faces. The
// materials are written from begin(), before any polygon, so that the mtllib line can stand at the
// top. Both files take material names from material_names_, which makes each usemtl match its
// newmtl.
class ObjExporter : public Exporter {
 public:
  ObjExporter()
      : Exporter({.caller = "QV_Export_Wavefront_File()", .label = "Wavefront", .is_text = true}) {
    option("output_material_file", writes_materials_);
    option("backup_files", backs_up_);
  }

 private:
  // Neither colours nor tangents are written below, so the capture can leave them out.
  CaptureOptions capture_options() const override {
    return {.colours = false, .tangents = false, .tessellate_concave = true};
  }

  bool begin() override {
    write_banner(file(), "#", "Wavefront OBJ");
    // Beside a device there is no place for another file.
    if (!writes_materials_ || !std::filesystem::is_regular_file(file().path())) return true;
    const std::string path = material_path(file().path());
    // False after an interrupt or a failed write. A material file that cannot be opened does not
    // end the export.
    if (!write_materials(path)) return false;
    file().print("mtllib ", split_file_base_name(path), ".mtl\n\n");
    return true;
  }

  bool mesh(Mesh &mesh, const WalkState &place) override {
    constexpr int32_t kLargeMesh = 2000;
    if (mesh.num_polygons() > kLargeMesh) {
      report(Severity::info, "INFO_IP_EXPORT_FILE_NAME", "QV_Wavefront_Write_Mesh_Data()",
             "Wavefront");
    }
    const std::string &name = place.node().name;
    file().print("# Coordinates for object '", comment_text(name), "'\n\n");
    if (!write_coordinates(mesh) || !write_faces(mesh, name)) return false;
    ++stats().objects;
    stats().polygons += mesh.num_polygons();
    // Only after write_faces(), which adds these counts to the indices of this mesh. After a first
    // mesh with 8 vertices, index 1 of the second is written as 9.
    vertices_before_ += mesh[kVertices].data.size();
    textures_before_ += mesh[kTextures].data.size();
    normals_before_ += mesh[kNormals].data.size();
    return true;
  }

  bool write_coordinates(const Mesh &mesh);
  bool write_faces(const Mesh &mesh, const std::string &name);
  bool write_materials(const std::string &path);
  void write_material(const Surface &surface);

  bool writes_materials_ = true;
  bool backs_up_ = false;
  ExportFile material_file_;
  LegalNames material_names_, group_names_;
  // The indices count through the whole file.
  int64_t vertices_before_ = 0, textures_before_ = 0, normals_before_ = 0;
};

bool ObjExporter::write_coordinates(const Mesh &mesh) {
  // Writes one channel and asks the host at every 1000th entry, beginning with the first. An empty
  // channel writes nothing and counts as complete.
  const auto write_all = [&](MeshChannelId id, auto write) {
    const vec<QdVector> &data = mesh[id].data;
    for (size_t i = 0; i < data.size(); ++i) {
      if (!go_on(i, data.size())) return false;
      write(data[i]);
    }
    return true;
  };
  if (!write_all(kVertices, [&](const QdVector &v) { file().print("v ", v, '\n'); })) return false;
  file().print("# ", mesh[kVertices].data.size(), " vertices\n\n");
  if (!write_all(kTextures,
                 [&](const QdVector &uv) { file().print("vt ", uv.x, ' ', uv.y, " 0.0\n"); })) {
    return false;
  }
  file().print("# ", mesh[kTextures].data.size(), " texture vertices\n\n");
  if (!write_all(kNormals, [&](const QdVector &n) { file().print("vn ", n, '\n'); })) return false;
  file().print("# ", mesh[kNormals].data.size(), " normals\n");
  return true;
}

bool ObjExporter::write_faces(const Mesh &mesh, const std::string &name) {
  const bool has_textures = !mesh[kTextures].empty(), has_normals = !mesh[kNormals].empty();
  // Takes the place of a corner among all corners of the mesh. With vertex 5, texture 3 and normal
  // 2 it writes "5/3/2"; without textures "5//2", where the empty field keeps the normal in third
  // place, and without normals "5/3". A corner that lacks a value the mesh has elsewhere is
  // written as "5" alone.
  const auto write_corner = [&](size_t i) {
    file().print(' ', mesh.indices(kVertices)[i] + vertices_before_);
    const int32_t texture = has_textures ? mesh.indices(kTextures)[i] : kNoValue;
    const int32_t normal = has_normals ? mesh.indices(kNormals)[i] : kNoValue;
    // In a mesh with both, a corner has both or none.
    if ((has_textures && texture < 0) || (has_normals && normal < 0)) return;
    if (has_textures) {
      file().print('/', texture + textures_before_);
    } else if (has_normals) {
      file().print('/');
    }
    if (has_normals) file().print('/', normal + normals_before_);
  };

  // Starts afresh for each mesh, so every object names its material even if the one before it used
  // the same.
  const Surface *surface = nullptr;
  const auto use_surface = [&](const Surface &next) {
    surface = &next;
    file().print("usemtl ", material_names_.of(next.name), '\n');
  };
  // There is a first surface, because instance() does not pass empty meshes on.
  use_surface(*mesh.surfaces[0]);
  // Groups have a table apart from materials, so a group and a material may share a name.
  // Instances with the same name get the same group name.
  file().print("\ng ", group_names_.of(name), "\ns off\n");
  for (const MeshPolygon polygon : mesh.polygons()) {
    if (!go_on(polygon.number, mesh.sizes.size(), kPolygonsBetweenPolls)) return false;
    const Surface &own = *mesh.surfaces[polygon.number].get();
    // Compares addresses, and the polygons keep their order: a mesh that alternates between two
    // surfaces gets a usemtl line at each change.
    if (&own != surface) use_surface(own);
    file().print('f');
    for (int32_t i = 0; i < polygon.size; ++i) write_corner(polygon.first + i);
    file().print('\n');
  }
  file().print("# ", mesh.num_polygons(), " polygons\n");
  return true;
}

bool ObjExporter::write_materials(const std::string &path) {
  constexpr char kCaller[] = "QV_Wavefront_Write_Surfaces()", kLabel[] = "Wavefront material";
  // The polygons themselves may go to a file with that name.
  const bool is_free = path != file().path();
  // Has to happen before open(), which writes to the same path. If the export itself goes to
  // "scene.mtl", the two paths are equal and neither step may touch the file.
  if (is_free && backs_up_) backup_file(path, "QX_WORKING_DIR");
  if (!is_free || !material_file_.open(path)) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", kCaller, kLabel, path);
    return true;  // the polygons are worth having without them
  }
  // The option for line endings reaches only the main file, so it is passed on here.
  material_file_.set_line_end(file().line_end());
  write_banner(material_file_, "#", kLabel);
  const std::vector<const Surface *> surfaces = surfaces_in_use();
  for (size_t i = 0; i < surfaces.size(); ++i) {
    // Asks the host before every material. After an interrupt the material file is still open, and
    // the destructor of material_file_ removes it.
    if (!go_on(i, surfaces.size(), 1)) return false;
    write_material(*surfaces[i]);
  }
  // Unlike a file that could not be opened, one that could not be completed ends the whole export.
  if (material_file_.finish()) return true;
  report(Severity::error, "OUTERR_FILE_WRITE", kCaller, kLabel, path);
  return false;
}

void ObjExporter::write_material(const Surface &surface) {
  ExportFile &to = material_file_;
  const auto print_colour = [&](const char *keyword, const QvRgba &colour, float scale) {
    // The format has no separate factor for each colour, so it is multiplied in: a red of 0.8 with
    // a diffuse factor of 0.5 is written as 0.4.
    to.print('\t', keyword, ' ', QdVector{colour.r, colour.g, colour.b} * scale, '\n');
  };
  ++stats().surfaces;
  to.print("newmtl ", material_names_.of(surface.name), '\n');
  to.print("\tNs ", surface.shininess, "\n\td ", surface.face_opacity, "\n\tillum 2\n");
  print_colour("Kd", surface.colour, surface.diffuse);
  print_colour("Ks", specular_colour(surface), surface.specular);
  print_colour("Ka", ambient_colour(surface), surface.ambient);
  to.print('\n');
}

}  // namespace

// The class is local to this source file, so formats.cpp can reach it only through this function.
std::unique_ptr<Exporter> make_obj_exporter() {
  return std::make_unique<ObjExporter>();
}

}  // namespace qv
