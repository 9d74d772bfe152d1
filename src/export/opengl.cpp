// C source for OpenGL: a function for each instance, which draws its polygons.
#include "core/report.h"
#include "export/exporter.h"
#include "export/names.h"

namespace qv {

// Writes C source text in which each mesh becomes one function that draws its polygons with
// immediate-mode OpenGL calls. begin() writes the banner; mesh() then goes through the polygons in
// order, calling write_surface() where the surface changes and write_polygon() for the geometry.
// The last material is kept in material_, so that a repeated one can be left out within a
// function. A false from go_on() stops the mesh early and is passed on to the caller.
bool is_c_word(std::string_view name);  // c_words.cpp

namespace {

class OpenglExporter : public Exporter {
 public:
  OpenglExporter()
      : Exporter({.caller = "QV_Export_OpenGL_File()", .label = "OpenGL C Code", .is_text = true}) {
    option("output_vertex_normals", writes_normals_);
    option("output_vertex_colors", writes_colours_);
    option("output_vertex_textures", writes_textures_);
    option("output_materials", writes_materials_);
  }

 private:
  /// What the last material block set.
  struct Material {
    QdVector diffuse, specular;
    int shininess;
  };

  // Concave polygons are broken up beforehand because GL_POLYGON draws only convex ones reliably.
  CaptureOptions capture_options() const override {
    return {.colours = writes_colours_,
            .textures = writes_textures_,
            .normals = writes_normals_,
            .tangents = false,
            .tessellate_concave = true};
  }

  bool begin() override {
    write_banner(file(), "//", "OpenGL C Code");
    return true;
  }
  bool mesh(Mesh &mesh, const WalkState &place) override;

  void write_surface(const Surface &surface, bool is_first);
  void write_material(const Surface &surface, const Material &material);
  void write_polygon(const Mesh &mesh, const MeshPolygon &polygon, const Surface &surface);
  void write_call(std::string_view function, const QdVector &v) {
    file().print(function, '(', v.x, ", ", v.y, ", ", v.z, ");\n");
  }

  bool writes_normals_ = false, writes_colours_ = false, writes_textures_ = false;
  bool writes_materials_ = false;
  Material material_ = {};
  // An instance that is at several places gets as many functions.
  UniqueNames functions_{{.before_number = "_", .is_reserved = is_c_word}};
};

QdVector vector_of(const QvRgba &colour) {
  return {colour.r, colour.g, colour.b};
}

bool same(const QdVector &a, const QdVector &b) {
  return a.x == b.x && a.y == b.y && a.z == b.z;
}

/// What OpenGL takes: more than 128 is an error, and small values would make huge highlights.
int opengl_shininess(int shininess) {
  // Zero passes through unchanged, and write_surface() then takes black as the specular colour.
  // For example, 5 becomes 15, 40 stays and 200 becomes 128.
  if (shininess >= 1 && shininess < 15) return 15;
  return std::min(shininess, 128);
}

bool OpenglExporter::mesh(Mesh &mesh, const WalkState &place) {
  report(Severity::info, "INFO_IP_EXPORT_FILE_NAME", "QV_OpenGL_Write_Mesh_Data()", "OpenGL");
  const std::string name = comment_text(place.node().name);
  file().print("\n/* Polygons for object '", name, "' (", mesh.num_polygons(), " polygons) */\n\n");
  file().print(functions_.issue(identifier(place.node().name)), "()\n{\n");

  // There is one entry for each polygon, so the mesh must have at least one. The loop compares
  // surfaces by address: two equal but separate surfaces count as a change.
  const Surface *surface = mesh.surfaces[0].get();
  write_surface(*surface, true);
  for (const MeshPolygon polygon : mesh.polygons()) {
    if (!go_on(polygon.number, mesh.sizes.size(), kPolygonsBetweenPolls)) return false;
    if (mesh.surfaces[polygon.number] != surface) {
      surface = mesh.surfaces[polygon.number].get();
      write_surface(*surface, false);
    }
    write_polygon(mesh, polygon, *surface);
  }
  file().print("}\t/* End of polygons for object '", name, "' */\n");
  ++stats().objects;
  stats().polygons += mesh.num_polygons();
  return true;
}

/// Within a function, only materials tell its surfaces apart.
void OpenglExporter::write_surface(const Surface &surface, bool is_first) {
  if (!writes_materials_) {
    if (is_first) write_call("\tglColor3f", vector_of(surface.colour));
    return;
  }
  const int shininess = opengl_shininess(surface.shininess);
  const Material next = {
      .diffuse = vector_of(surface.colour),
      .specular = shininess > 0 ? vector_of(surface.specular_colour) : QdVector{0, 0, 0},
      .shininess = shininess};
  const bool changes = !same(next.diffuse, material_.diffuse) ||
                       !same(next.specular, material_.specular) ||
                       next.shininess != material_.shininess;
  // material_ may stem from the previous function, which the calling program need not have run. So
  // is_first forces a full block in each function, and the comparison saves output only after
  // that.
  if (is_first || changes) write_material(surface, next);
  material_ = next;
}

void OpenglExporter::write_material(const Surface &surface, const Material &material) {
  const QdVector &specular = material.specular;
  file().print("\n\t/* Material attributes for surface '", comment_text(surface.name), "' */\n");
  file().print(
      "\t/* This causes the polygon's ambient & diffuse colors to be derived from the glColor() "
      "value. */\n"
      "\tglColorMaterial(GL_FRONT_AND_BACK, GL_AMBIENT_AND_DIFFUSE);\n"
      "\tglMaterialf(GL_FRONT_AND_BACK, GL_SHININESS, ",
      material.shininess, ");\n\t/* Set the specular shading color. */\n");
  // The braces give each array a scope of its own, so one function can declare specular many
  // times.
  file().print("\t{\n\t\tGLfloat specular[4] = {", specular.x, ", ", specular.y, ", ", specular.z,
               ", 1};\n\t\tglMaterialfv(GL_FRONT_AND_BACK, GL_SPECULAR, specular);\n\t}\n");
  write_call("\tglColor3f", material.diffuse);
  file().print('\n');
}

void OpenglExporter::write_polygon(const Mesh &mesh, const MeshPolygon &polygon,
                                   const Surface &surface) {
  // Indices count from 1, and a smaller one means that the corner has no value. The vertex
  // position is dereferenced without a test, so every corner must have one.
  const auto value = [&](MeshChannelId id, int32_t corner) -> const QdVector * {
    if (mesh[id].empty()) return nullptr;
    const int32_t index = mesh.corners(id, polygon)[corner];
    return index < 1 ? nullptr : &mesh[id].at(index);
  };
  file().print("\tglBegin(GL_POLYGON);\n");
  bool has_normals = true;
  // Normals are used for all corners or for none: one missing corner gives the whole polygon a
  // single computed normal, set before the first vertex.
  for (int32_t i = 0; i < polygon.size; ++i) has_normals &= value(kNormals, i) != nullptr;
  if (!has_normals) {
    QdVector normal;
    make_indexed_normal(mesh, polygon, normal);
    write_call("\t\tglNormal3f", normal);
  }
  for (int32_t i = 0; i < polygon.size; ++i) {
    if (has_normals) write_call("\t\tglNormal3f", *value(kNormals, i));
    if (const QdVector *uv = value(kTextures, i)) {
      file().print("\t\tglTexCoord2f(", uv->x, ", ", uv->y, ");\n");
    }
    if (const QdVector *colour = value(kColours, i)) {
      // With materials the colour feeds the diffuse term, so it is scaled by the surface's factor:
      // 0.5 with a factor of 0.8 gives 0.4.
      write_call("\t\tglColor3f", writes_materials_ ? *colour * surface.diffuse : *colour);
    }
    // glVertex3f() takes up the current normal, texture coordinates and colour, so it must come
    // last for each corner.
    write_call("\t\tglVertex3f", *value(kVertices, i));
  }
  file().print("\tglEnd();\n");
}

}  // namespace

std::unique_ptr<Exporter> make_opengl_exporter() {
  return std::make_unique<OpenglExporter>();
}

}  // namespace qv
