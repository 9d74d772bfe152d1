// Scene descriptions for POV-Ray: triangles in world space, grouped by surface.
#include <algorithm>

#include "core/report.h"
#include "export/exporter.h"
#include "export/names.h"
#include "export/scene_facts.h"
#include "export/surface_image.h"
#include "materials/texture_image.h"
#include "scene/scene.h"

namespace qv {

// Writes a scene as POV-Ray text: background, camera, lights and texture declarations first, then
// the triangles of each mesh. begin() must finish before the first mesh(), because a triangle
// group refers to its texture by the name declared there. names_ ties both halves together by
// giving the same surface the same name each time. Within mesh(), neighbouring triangles of one
// surface share a group, and the texture is written once, as the group closes.
bool is_pov_word(std::string_view name);  // povray_words.cpp

namespace {

/// Issues each surface one name that POV-Ray takes for a texture.
class PovNames {
 public:
  // The key is the surface's address, so two surfaces with equal names are still told apart, and a
  // surface must stay where it is between begin() and mesh(). The returned reference stays valid
  // as the map grows.
  const std::string &of(const Surface &surface) {
    const auto [place, is_new] = names_.try_emplace(&surface);
    if (is_new) place->second = issued_.issue(wanted_name(surface.name));
    return place->second;
  }

 private:
  static std::string wanted_name(const std::string &name) {
    constexpr size_t kLongest = 39;
    const std::string legal = legal_name(name).substr(0, kLongest);
    // A name is usable if identifier() would not alter it and it is no POV-Ray word. Others get
    // the prefix: if is_pov_word() knows "box", a surface box becomes pov_box.
    const bool is_usable = identifier(legal) == legal && !is_pov_word(legal);
    return is_usable && name != kDefaultSurface ? legal : "pov_" + legal;
  }

  UniqueNames issued_{{.before_number = "_"}};
  std::unordered_map<const Surface *, std::string> names_;
};

class PovExporter : public Exporter {
 public:
  PovExporter() : Exporter({.caller = "QV_Export_POV_File()", .label = "POV", .is_text = true}) {
    option("output_vertex_normals", writes_normals_);
  }

 private:
  // Triangles are written with positions and normals only, so colours and texture coordinates are
  // not asked for. write_triangle() puts all corners of a polygon into one triangle statement,
  // which is why triangulate_all is needed.
  CaptureOptions capture_options() const override {
    return {.colours = false,
            .textures = false,
            .normals = writes_normals_,
            .tangents = false,
            .triangulate_all = true,
            .tessellate_concave = true};
  }

  bool begin() override;
  bool mesh(Mesh &mesh, const WalkState &place) override;

  void write_camera();
  void write_lights();
  void write_texture(const Surface &surface);
  void write_image(const Texture &texture);
  void write_triangle(const Mesh &mesh, const MeshPolygon &polygon);

  void print_point(const QdVector &p) { file().print("< ", p.x, ", ", p.y, ", ", p.z, " >"); }
  void print_colour(const QdVector &c) {
    file().print("color red ", c.x, " green ", c.y, " blue ", c.z);
  }

  bool writes_normals_ = true;
  PovNames names_;
};

QdVector vector_of(const QvRgba &colour) {
  return {colour.r, colour.g, colour.b};
}

bool PovExporter::begin() {
  write_banner(file(), "//", "POV");
  file().print(
      "// !! NOTE: You will probably have to hand-edit the texture filetype and the\n"
      "//          texture projection method of the 'image_map' command (if specified)\n\n"
      "background { ");
  print_colour(vector_of(g_scene->opt.background.colour));
  file().print(" }\n\n");
  write_camera();
  write_lights();
  for (const Surface &surface : g_scene->surfaces) {
    if (!is_reserved_name(surface.name)) write_texture(surface);
  }
  return true;
}

void PovExporter::write_camera() {
  const CameraFacts facts = active_camera_facts();
  if (is_reserved_name(facts.camera.name)) return;
  ++stats().cameras;
  file().print("// Camera name = ", comment_text(facts.camera.name), "\ncamera {\n\tlocation ");
  print_point(facts.look_from);
  // right is negative because POV-Ray's axes are left-handed, and this mirrors the picture back. A
  // window 4 wide and 3 high gives up < 0, 3, 0 > and right < -4, 0, 0 >.
  file().print("\n\tup < 0, ", facts.window_height, ", 0 >\n\tright < ", -facts.window_width,
               ", 0, 0 >\n\tdirection < 0, 0, ", facts.camera.settings.window_distance,
               " >\n\tsky ");
  print_point(facts.look_up);
  // look_at turns the camera by the sky vector known at that point, so sky has to come first.
  file().print("\n\tlook_at ");
  print_point(facts.look_at);
  file().print("\n}\n");
}

void PovExporter::write_lights() {
  for (const Light &light : g_scene->lights) {
    const Light::Settings &settings = light.settings;
    if (is_reserved_name(light.name) || !settings.enabled || settings.model == tok::AMBIENT_COMP) {
      continue;
    }
    if (settings.model == tok::LIGHT_DIRECTION) {
      report(Severity::warning, "INFO_EXPORT_POV_DIR_LITE", "QV_POV_Write_CameraAndLights()",
             light.name);
      continue;
    }
    ++stats().lights;
    const LightFacts facts = light_facts(light);
    file().print("\n// Light name = ", comment_text(light.name), "\nlight_source {\n\t");
    print_point(facts.position);
    file().print("\n\t");
    const QdColor &colour = settings.colour;
    // light_source has no separate intensity, so it goes into the colour: (1, 0.5, 0) at intensity
    // 2 is written as 2, 1, 0.
    print_colour(QdVector{colour.r, colour.g, colour.b} * settings.intensity);
    if (settings.model == tok::LIGHT_SPOT) {
      file().print("\n\tspotlight\n\tpoint_at ");
      print_point(facts.target);
      // The light is full out to radius and fades to nothing at falloff, so delta is the width of
      // the soft edge: a cutoff of 30 with a delta of 5 gives radius 25 and falloff 30.
      file().print("\n\tradius ", settings.cutoff - settings.delta, "\n\tfalloff ", settings.cutoff,
                   "\n\ttightness 10");
    }
    file().print("\n}\n");
  }
}

void PovExporter::write_texture(const Surface &surface) {
  ++stats().surfaces;
  file().print("\n#declare ", names_.of(surface), " = texture {\n\tpigment {\n");
  if (const auto image = surface_image(surface)) {
    write_image(image->texture);
  } else {
    file().print("\t\t");
    print_colour(vector_of(surface.colour));
    file().print('\n');
  }
  file().print("\t}\n\tfinish {\n\t\tambient ", surface.ambient, "\n\t\tdiffuse ", surface.diffuse,
               "\n\t\tphong ", surface.specular, "\n\t\treflection ", surface.reflect, '\n');
  constexpr float kLeastRefraction = 1.0001f;
  // An index of 1 bends no light, so values up to just above it get no refraction statement.
  if (surface.index_of_refraction > kLeastRefraction) {
    file().print("\t\trefraction 1\n\t\tior ", surface.index_of_refraction, '\n');
  }
  file().print("\t\tphong_size ", surface.shininess, "\n\t}\n}\n");
}

// The trailing space separates the word from the file name after it. Types without a case of their
// own become dump, and the note that begin() writes tells the user to check the type.
const char *image_word(Code type) {
  switch (type) {
    case tok::GIF:
      return "gif ";
    case tok::TARGA:
      return "tga ";
    case tok::JPEG:
      return "jpeg ";
    case tok::TIFFIMG:
      return "tiff ";
    case tok::BMP:
      return "bmp ";
    default:
      return "dump ";
  }
}

void PovExporter::write_image(const Texture &texture) {
  const ImageMapping &mapping = texture.mapping;
  file().print("\t\timage_map {\n\t\t\t", image_word(mapping.image->type),
               quoted(mapping.image->file_name), '\n');
  // once acts on both directions together, so an image that wraps in just one of them is still
  // repeated in both.
  if (!mapping.wrap_u && !mapping.wrap_v) file().print("\t\t\tonce\n");
  file().print(
      "\t\t\tmap_type 1     // We'll default to a spherical projection map since we can't "
      "associated uv texture coordinates with the triangles.\n\t\t}\n");
}

bool PovExporter::mesh(Mesh &mesh, const WalkState &place) {
  report(Severity::info, "INFO_IP_EXPORT_FILE_NAME", "QV_POV_Write_Mesh_Data()", "POV");
  const std::string name = comment_text(place.node().name);
  const vec<SurfaceRef> &surfaces = mesh.surfaces;
  const bool is_union = std::ranges::any_of(
      surfaces, [&](const SurfaceRef &surface) { return surface != surfaces[0]; });
  file().print("\n// Triangles for object '", name, "' (", mesh.num_polygons(),
               " triangles)\nobject {\n");
  if (is_union) file().print("union {    // Union of all triangles with different surfaces\n");

  // A group is a run of neighbouring triangles, not all triangles of a surface. Surfaces A A B A
  // give a union of two triangles, then an object with B and another with A.
  const auto continues = [&](size_t i) {
    return i + 1 < surfaces.size() && surfaces[i + 1] == surfaces[i];
  };
  bool opens_group = true;
  for (const MeshPolygon polygon : mesh.polygons()) {
    const size_t i = polygon.number;
    if (!go_on(i, surfaces.size(), kPolygonsBetweenPolls)) return false;
    const std::string &surface = names_.of(*surfaces[i]);
    if (opens_group) {
      file().print(continues(i) ? "union {" : "object {", "    // Surface '", surface, "'\n");
    }
    write_triangle(mesh, polygon);
    opens_group = !continues(i);
    if (opens_group) file().print("texture { ", surface, " }\n}\n");
  }
  file().print(is_union ? "}\n" : "", "}     // End of triangles for object '", name, "'\n");
  ++stats().objects;
  stats().polygons += mesh.num_polygons();
  return true;
}

void PovExporter::write_triangle(const Mesh &mesh, const MeshPolygon &polygon) {
  const auto has_value = [](int32_t index) { return index > 0; };
  // One corner without a normal makes the triangle flat, since smooth_triangle needs a normal
  // after each point. The test for an empty channel comes first, so that its corners are not read.
  const bool is_smooth = writes_normals_ && !mesh[kNormals].empty() &&
                         std::ranges::all_of(mesh.corners(kNormals, polygon), has_value);
  file().print(is_smooth ? "smooth_triangle { " : "triangle { ");
  for (int32_t k = 0; k < polygon.size; ++k) {
    if (k > 0) file().print(", ");
    print_point(mesh[kVertices].at(mesh.corners(kVertices, polygon)[k]));
    if (!is_smooth) continue;
    file().print(", ");
    print_point(mesh[kNormals].at(mesh.corners(kNormals, polygon)[k]));
  }
  file().print(" }\n");
}

}  // namespace

std::unique_ptr<Exporter> make_pov_exporter() {
  return std::make_unique<PovExporter>();
}

}  // namespace qv
