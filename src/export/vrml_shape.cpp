// The polygons of a VRML file, with their surfaces.
#include "core/report.h"
#include "export/vrml.h"
#include "materials/texture_image.h"
#include "scene/scene.h"

namespace qv {
namespace {

QdVector vector_of(const QvRgba &colour) {
  return {colour.r, colour.g, colour.b};
}

}  // namespace

// Chooses between writing the mesh whole and splitting it by surface. False from any of the
// writers below means that the export was stopped, and is passed on.
bool VrmlExporter::mesh(Mesh &mesh, const WalkState &place) {
  constexpr int32_t kLargeMesh = 2000;
  ++stats().objects;
  stats().polygons += mesh.num_polygons();
  if (mesh.num_polygons() > kLargeMesh) {
    report(Severity::info, "INFO_IP_EXPORT_FILE_NAME", "QV_VRML_Database_Callback()", "VRML");
  }
  file().print(is_vrml1() ? "" : "\n\t\t", "# Data for object '", comment_text(place.node().name),
               "'\n");
  // A VRML 1.0 shape has any number of materials, but one image.
  if (is_vrml1() && !shows_images(mesh)) return write_vrml1_shape(mesh);
  // Each piece has a single surface, as a VRML 2.0 Shape has one appearance and a VRML 1.0 shape
  // here writes one image.
  return for_each_surface(mesh, [&](const Mesh &piece, Surface &surface) {
    return is_vrml1() ? write_vrml1_shape(piece) : write_vrml2_shape(piece, surface);
  });
}

// In VRML 1.0, coordinates, normals and textures are state that later nodes use, so they must
// precede the face sets. The Separator keeps that state from reaching the next mesh.
bool VrmlExporter::write_vrml1_shape(const Mesh &mesh) {
  const auto &vertices = mesh[kVertices].data, &normals = mesh[kNormals].data;
  file().print("Separator {\n\tCoordinate3 {\n\t\tpoint [    # ", vertices.size(), " vertices\n");
  if (!write_points(vertices, 3)) return false;
  file().print("\t\t]\n\t}\n");
  if (!normals.empty()) {
    file().print("\tNormal {\n\t\tvector [      # ", normals.size(), " normals\n");
    if (!write_points(normals, 3)) return false;
    file().print("\t\t]\n\t}\n\tNormalBinding { value PER_VERTEX_INDEXED }\n");
  }
  // The first surface can speak for all: mesh() passes either a mesh in which no surface shows an
  // image or a piece with one surface.
  const auto image = image_for(mesh, *mesh.surfaces[0]);
  if (image) {
    write_image(*image);
    const vec<QdVector> &points = mesh[kTextures].data;
    file().print("\tTextureCoordinate2 {\n\t\tpoint [      # ", points.size(), " texture coords\n");
    if (!write_texture_points(points, 3)) return false;
    file().print("\t\t]\n\t}\n");
  }

  file().print("\t# ", mesh.num_polygons(), " polygons\n");
  Run run = {};
  size_t next_corner = 0;
  // Gathers neighbouring polygons with the same surface into one face set. Surfaces A, A, B with
  // 4, 4 and 3 corners give the runs {0, 2, 0} and {2, 3, 8}. A surface that returns later starts
  // another run.
  for (const MeshPolygon polygon : mesh.polygons()) {
    // Must come before the continue below, as the next run starts after the corners of all
    // polygons so far.
    next_corner += polygon.size;
    run.end = polygon.number + 1;
    if (run.end < mesh.num_polygons() && mesh.surfaces[run.end] == mesh.surfaces[run.first]) {
      continue;
    }
    if (!write_face_set(mesh, run, image.has_value())) return false;
    run = {run.end, run.end, next_corner};
  }
  file().print("}\n");
  return true;
}

// USE makes the material that write_material() defined under this name current for the face set.
// All index lists cover the same run, so that they match corner by corner.
bool VrmlExporter::write_face_set(const Mesh &mesh, const Run &run, bool has_image) {
  file().print("\tUSE ", name_of(*mesh.surfaces[run.first]),
               "\n\tIndexedFaceSet {\n\t\tcoordIndex [\n");
  if (!write_indices(mesh, kVertices, run, 2)) return false;
  file().print("\t\t]\n");
  if (!mesh[kNormals].empty()) {
    file().print("\t\tnormalIndex [\n");
    if (!write_indices(mesh, kNormals, run, 2)) return false;
    file().print("\t\t]\t\n");
  }
  // The indices need the TextureCoordinate2 node, which is written only when there is an image.
  if (has_image) {
    file().print("\t\ttextureCoordIndex [\n");
    if (!write_indices(mesh, kTextures, run, 2)) return false;
    file().print("\t\t]\t\n");
  }
  file().print("\t}\n");
  return true;
}

// Expects a mesh with one surface, and so writes all its polygons as one run from corner 0.
// Material and image belong to the Appearance, which has to be closed before the geometry starts.
bool VrmlExporter::write_vrml2_shape(const Mesh &mesh, const Surface &surface) {
  const Run all = {0, mesh.num_polygons(), 0};
  const auto &vertices = mesh[kVertices].data, &normals = mesh[kNormals].data;
  file().print("\t\tShape {\n\t\t\tappearance Appearance {\n");
  write_vrml2_material(surface);
  const auto image = image_for(mesh, surface);
  if (image) write_image(*image);
  file().print(
      "\t\t\t}\n\t\t\tgeometry IndexedFaceSet {\n\t\t\t\tcoord Coordinate {\n"
      "\t\t\t\t\tpoint [    # ",
      vertices.size(), " vertices\n");
  if (!write_points(vertices, 6)) return false;
  file().print("\t\t\t\t\t]\n\t\t\t\t}\n\t\t\t\t# ", mesh.num_polygons(),
               " polygons\n\t\t\t\tcoordIndex [\n");
  if (!write_indices(mesh, kVertices, all, 5)) return false;
  file().print("\t\t\t\t]\n");
  if (!normals.empty()) {
    file().print("\t\t\t\tnormal Normal {\n\t\t\t\t\tvector [      # ", normals.size(),
                 " normals\n");
    if (!write_points(normals, 6)) return false;
    file().print("\t\t\t\t\t]\n\t\t\t\t}\n\t\t\t\tnormalIndex [\n");
    if (!write_indices(mesh, kNormals, all, 5)) return false;
    // With normals per vertex, normalIndex is read corner by corner in step with coordIndex,
    // including each -1.
    file().print(
        "\t\t\t\t]\n\t\t\t\tnormalPerVertex TRUE\n\t\t\t\tsolid           FALSE\n"
        "\t\t\t\t# creaseAngle     0.5\n");
  }
  if (image) {
    const vec<QdVector> &points = mesh[kTextures].data;
    file().print("\t\t\t\ttexCoord TextureCoordinate {\n\t\t\t\t\tpoint [      # ", points.size(),
                 " texture coords\n");
    if (!write_texture_points(points, 6)) return false;
    file().print("\t\t\t\t\t]\n\t\t\t\t}\n\t\t\t\ttexCoordIndex [\n");
    if (!write_indices(mesh, kTextures, all, 5)) return false;
    file().print("\t\t\t\t]\n");
  }
  file().print("\t\t\t}  # End of IndexedFaceSet\n\t\t}  # End of Shape node\n");
  return true;
}

// Written in full for each shape, so a surface that several shapes share is counted each time. The
// name stands in a comment only. VRML 2.0 has a single number for ambient light, hence no ambient
// colour. The glow takes the surface's own colour unless it has a separate luminous one.
void VrmlExporter::write_vrml2_material(const Surface &surface) {
  ++stats().surfaces;
  const QvRgba &luminous = surface.use_luminous_colour ? surface.luminous_colour : surface.colour;
  constexpr std::string_view kIndent = "\t\t\t\t\t";
  file().print(
      "\t\t\t\t# Surface definition: ", name_of(surface), "\n\t\t\t\tmaterial Material {\n",
      kIndent, "diffuseColor ", vector_of(surface.colour) * surface.diffuse, '\n', kIndent,
      "ambientIntensity ", surface.ambient, '\n', kIndent, "specularColor ",
      vector_of(specular_colour(surface)) * surface.specular, '\n', kIndent, "emissiveColor ",
      vector_of(luminous) * surface.luminous, '\n', kIndent, "shininess ", vrml_shininess(surface),
      '\n', kIndent, "transparency ", 1 - surface.face_opacity, "\n\t\t\t\t}\n");
}

// --- images --------------------------------------------------------------------------------------

std::optional<SurfaceImage> VrmlExporter::image_for(const Mesh &mesh,
                                                    const Surface &surface) const {
  // Without texture coordinates an image could not be placed, so the mesh counts as having none.
  if (!writes_textures_ || mesh[kTextures].empty()) return std::nullopt;
  return surface_image(surface, ImageUse::diffuse_colour);
}

bool VrmlExporter::shows_images(const Mesh &mesh) const {
  const Surface *last = nullptr;
  for (const SurfaceRef &surface : mesh.surfaces) {
    // Neighbouring polygons often share a surface, and this spares looking up its image again.
    if (surface.get() == last) continue;
    if (image_for(mesh, *surface)) return true;
    last = surface.get();
  }
  return false;
}

// Writes the image, then its transform. An image that can't be embedded falls back to a file
// reference. In VRML 1.0 the transform is a node of its own, in VRML 2.0 another field of the
// Appearance.
void VrmlExporter::write_image(const SurfaceImage &image) {
  const ImageMapping &mapping = image.texture.mapping;
  const std::string &name = mapping.image->file_name;
  const std::optional<VrmlImage> embedded =
      embeds_images_ ? read_vrml_image(name, file().path()) : std::nullopt;
  // With a repeat of 2 and an offset of 0.25, VRML 1.0 gets a translation of -0.5 and VRML 2.0 one
  // of -0.25. Both take the coordinate 0.25 to 0.
  const float u = image.u_repeat, v = image.v_repeat;
  // VRML 1.0 moves the coordinates after it has scaled them, VRML 2.0 before.
  const float u_shift = -image.u_offset * (is_vrml1() ? u : 1);
  const float v_shift = -image.v_offset * (is_vrml1() ? v : 1);

  const std::string_view indent = is_vrml1() ? "\t" : "\t\t\t\t";
  const auto wrap = [&](std::string_view field, bool repeats) {
    const char *const word =
        is_vrml1() ? (repeats ? "REPEAT" : "CLAMP") : (repeats ? "TRUE" : "FALSE");
    file().print(indent, '\t', field, ' ', word, '\n');
  };
  file().print(indent, is_vrml1() ? "Texture2 {\n"
                       : embedded ? "texture PixelTexture {\n"
                                  : "texture ImageTexture {\n");
  wrap(is_vrml1() ? "wrapS" : "repeatS", mapping.wrap_u);
  wrap(is_vrml1() ? "wrapT" : "repeatT", mapping.wrap_v);
  if (embedded) {
    // The size and the number of channels must come before the pixels, since a reader needs them
    // to know how many numbers follow.
    file().print(indent, "\timage ", embedded->width, ' ', embedded->height, ' ',
                 embedded->channels, " \n");
    write_vrml_pixels(file(), *embedded);
  } else {
    file().print(indent, is_vrml1() ? "\tfilename " : "\turl ", quoted(image_url(name)), '\n');
  }
  file().print(indent, "}\n", indent,
               is_vrml1() ? "Texture2Transform {\n" : "textureTransform TextureTransform {\n",
               indent, "\t center 0 0\n");
  if (!is_vrml1()) file().print(indent, "\t rotation 0\n");
  file().print(indent, is_vrml1() ? "\t scaleFactor " : "\t scale ", u, ' ', v, '\n', indent,
               "\t translation ", tidy(u_shift), ' ', tidy(v_shift), '\n', indent, "}\n");
}

/// Browsers show JPEG and GIF images only, so that users have to convert the others.
std::string VrmlExporter::image_url(const std::string &file_name) const {
  // A file whose type can't be determined is named .gif, like those that are no JPEG.
  Code type = 0;
  const bool is_jpeg = determine_file_type(file_name, type) && type == tok::JPEG;
  const std::string name = split_file_base_name(file_name) + (is_jpeg ? ".jpg" : ".gif");
  // The test for an empty prefix also matters for back() below, which needs at least one
  // character.
  if (!adds_prefix_ || url_prefix_.empty()) return name;
  std::string url = url_prefix_;
  std::ranges::replace(url, '\\', '/');
  // Adds a slash only if the prefix lacks one: the prefix "maps\wood" and the name "oak.gif" give
  // "maps/wood/oak.gif".
  return url.back() == '/' ? url + name : url + '/' + name;
}

// --- lists ---------------------------------------------------------------------------------------

bool VrmlExporter::write_points(const vec<QdVector> &points, int tabs) {
  const std::string indent(tabs, '\t');
  for (size_t i = 0; i < points.size(); ++i) {
    // Stopping here leaves the list open in the file; the false travels up through the shape
    // writers to mesh().
    if (!go_on(i, points.size())) return false;
    file().print(indent, ' ', tidy(points[i]), i + 1 < points.size() ? ",\n" : "\n");
  }
  return true;
}

bool VrmlExporter::write_texture_points(const vec<QdVector> &points, int tabs) {
  const std::string indent(tabs, '\t');
  for (size_t i = 0; i < points.size(); ++i) {
    if (!go_on(i, points.size())) return false;
    // VRML texture coordinates have two parts, so z is dropped.
    file().print(indent, ' ', points[i].x, ' ', points[i].y, i + 1 < points.size() ? ",\n" : "\n");
  }
  return true;
}

bool VrmlExporter::write_indices(const Mesh &mesh, MeshChannelId id, const Run &run, int tabs) {
  const std::string indent(tabs, '\t');
  // Polygons differ in size, so the place of the first index can't be computed from the polygon
  // number; the run brings it along. From there the pointer moves one index per corner.
  const int32_t *index = mesh.indices(id).data() + run.first_corner;
  for (int32_t i = run.first; i < run.end; ++i) {
    if (!go_on(i, mesh.sizes.size(), kPolygonsBetweenPolls)) return false;
    file().print(indent);
    // Mesh indices count from 1 and those of VRML from 0: a triangle 1, 2, 3 becomes "0, 1, 2,
    // -1". An index of 0 is raised to 0 after the subtraction, as a -1 would end the polygon
    // early.
    for (int k = 0; k < mesh.sizes[i]; ++k) file().print(std::max(*index++ - 1, 0), ", ");
    file().print(i + 1 < run.end ? "-1,\n" : "-1\n");
  }
  return true;
}

}  // namespace qv
