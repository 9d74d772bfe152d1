// Meshes in listings and as script text.
#include <charconv>

#include "core/files.h"
#include "core/output.h"
#include "core/report.h"
#include "geometry/capture.h"
#include "geometry/listing.h"
#include "geometry/mesh.h"
#include "scene/scene.h"

namespace qv {

namespace {

/// The surface that a channel's text names with a polygon, null for none.
const Surface *own_surface(const Mesh &mesh, MeshChannelId id, const MeshPolygon &polygon) {
  // Surfaces are told along with the vertices' indices only, so that they appear once for each
  // polygon.
  return id == kVertices && !mesh.surfaces.empty() ? mesh.surfaces[polygon.number].get() : nullptr;
}

}  // namespace

// --- listings ------------------------------------------------------------------------------------

namespace {

// An empty channel is left out altogether, and a shared one shows its values but only a note in
// place of indices.
void list_channel(const Mesh &mesh, MeshChannelId id) {
  const MeshChannel &channel = mesh[id];
  const char *const title = kMeshChannelNames[id].title;
  if (channel.empty()) return;
  print_text("\n\t\t\t%s:\n", title);
  for (const QdVector &v : channel.data) print_text("\t\t\t\t%.3f %.3f %.3f\n", v.x, v.y, v.z);

  print_text("\n\t\t\t%s indice list:\n", title);
  if (channel.shared) {
    print_text("\t\t\t\t%s indices shared with vertex indices\n", title);
    return;
  }
  std::string line;
  for (const MeshPolygon polygon : mesh.polygons()) {
    line = "\t\t\t\t";
    // The number of corners stands only with the vertices, since the other channels have the same
    // polygons.
    if (id == kVertices) line.append("(").append(std::to_string(polygon.size)).append(")  ");
    for (const int32_t index : mesh.corners(id, polygon)) {
      line.append(std::to_string(index)).append(" ");
    }
    const Surface *const surface = own_surface(mesh, id, polygon);
    if (surface) {
      const bool inherited = surface->name == kInheritedSurface;
      line.append(", \"").append(inherited ? "(surface inherited from parent)" : surface->name);
      line.append("\"");
    }
    print_text("%s\n", line.c_str());
  }
}

}  // namespace

// The counts cover all channels, also those with no values, while the lists after them skip the
// empty ones.
void IndexedPolygons::list() const {
  constexpr const char *kCounts[kMeshChannels] = {
      "vertices",   "normals",    "colours",       "texture coordinates",
      "U tangents", "V tangents", "opacity values"};
  print_text("\t\tIndexedPolygons:\n");
  print_bounding_box(bounding_box);
  print_text("\n\t\t\tNumber of polygons = %zu\n", mesh.sizes.size());
  print_text("\t\t\tNumber of indices per group = %zu\n", mesh.num_indices());
  for (int id = 0; id < kMeshChannels; ++id) {
    print_text("\t\t\tNumber of %s = %zu\n", kCounts[id], mesh.channels[id].data.size());
  }
  for (int id = 0; id < kMeshChannels; ++id) list_channel(mesh, static_cast<MeshChannelId>(id));
  print_text("\n");
}

// --- scripts -------------------------------------------------------------------------------------

namespace {

/// Six digits where they tell the number, else as many as it takes to read it back.
char *write_number(char *first, char *last, float value) {
  // 0.1f reads back equal from "0.1" and stays short. 16777216 would become "1.67772e+07", which
  // reads back as 16777200, so it is written again in the shortest form that is exact.
  char *const end = std::to_chars(first, last, value, std::chars_format::general, 6).ptr;
  float read = 0;
  std::from_chars(first, end, read);
  return read == value ? end : std::to_chars(first, last, value).ptr;
}

/// Script text on its way to a file. Numbers do not depend on the locale.
class ScriptText {
 public:
  // The file is borrowed and must stay open until this object is gone, because the destructor
  // still writes to it.
  explicit ScriptText(FILE *file) : file_(file) {}
  // A copy would write the same collected text a second time.
  ScriptText(const ScriptText &) = delete;
  ~ScriptText() { flush(); }

  ScriptText &operator<<(std::string_view text) {
    // Text gathers in memory and goes to the file once there is more than 64 KiB of it, which
    // spares a call for each small piece.
    constexpr size_t kBlock = 1 << 16;
    text_ += text;
    if (text_.size() > kBlock) flush();
    return *this;
  }
  ScriptText &operator<<(size_t number) { return *this << std::to_string(number); }
  ScriptText &operator<<(int32_t number) { return *this << std::to_string(number); }
  /// "(0.5, 1, 0)"
  ScriptText &operator<<(const QdVector &v) {
    // Three floats of at most 15 characters, such as "-1.17549435e-38", with brackets and
    // separators come to 51.
    char text[60];
    char *end = text;
    // The first number follows the opening bracket, the others a comma and a space.
    char before = '(';
    for (const float value : {v.x, v.y, v.z}) {
      *end++ = before;
      if (before == ',') *end++ = ' ';
      end = write_number(end, std::end(text), value);
      before = ',';
    }
    *end++ = ')';
    return *this << std::string_view(text, end - text);
  }

 private:
  void flush() {
    std::fwrite(text_.data(), 1, text_.size(), file_);
    text_.clear();
  }

  FILE *file_;
  std::string text_;
};

// Writes the values, then one bracketed group of indices for each polygon. A triangle in the
// vertices' list looks like: 3, ( 1,2,3, surface = "red"), and the other channels leave out the
// leading count.
void write_indexedpolygons_script_arrays(ScriptText &out, const Mesh &mesh, MeshChannelId id) {
  const MeshChannel &channel = mesh[id];
  if (channel.empty()) return;
  out << "\t" << kMeshChannelNames[id].script_word << " = (\n";
  for (const QdVector &value : channel.data) out << "\t" << value << ",\n";
  // The word "shared" stands in place of the groups when the channel uses the vertices' indices.
  if (channel.shared) {
    out << "\t), indices = ( shared ),\n";
    return;
  }
  out << "\t), indices = (\n";
  for (const MeshPolygon polygon : mesh.polygons()) {
    out << "\t";
    if (id == kVertices) out << polygon.size << ", ";
    out << "( ";
    const char *separator = "";
    for (const int32_t index : mesh.corners(id, polygon)) {
      out << separator << index;
      separator = ",";
    }
    if (const Surface *surface = own_surface(mesh, id, polygon)) {
      out << ", surface = \"" << surface->name << "\"";
    }
    out << "),\n";
  }
  out << "),\n";
}

/// A script can't give a mesh any matrix, so the matrix goes into the values.
Mesh with_matrix_applied(const Mesh &source, const QdMatrix &matrix) {
  // The values change in a copy, so the mesh in the scene stays as it is.
  Mesh mesh = source;
  QdMatrix inverse;
  matrix_invert(matrix, inverse);
  // Colours, texture coordinates and opacities do not depend on where the mesh lies. For the other
  // channels the id tells place_in_world what kind of value it gets.
  for (const MeshChannelId id : {kVertices, kNormals, kUTangents, kVTangents}) {
    for (QdVector &value : mesh[id].data) value = place_in_world(id, value, matrix, inverse);
  }
  // Mirroring turns round the direction in which the corners run as seen from one side, so each
  // polygon is reversed to make up for it.
  if (mirrors(matrix)) {
    for (const MeshPolygon polygon : mesh.polygons()) reverse_polygon(mesh, polygon);
  }
  return mesh;
}

// Leaves the outer bracket open: write_objects closes it after the call.
void write_indexedpolygons_script(ScriptText &out, const Mesh &mesh,
                                  const std::optional<BoundingBox> &box) {
  constexpr const char *kCounts[kMeshChannels] = {"numvertices", "numnormals",   "numcolours",
                                                  "numtextures", "numutangents", "numvtangents",
                                                  "numopacities"};
  out << "indexedpolygons (\n";
  out << "\tnumpolygons = " << mesh.sizes.size() << ",\n";
  out << "\tnumindices = " << mesh.num_indices() << ",\n";
  for (int id = 0; id < kMeshChannels; ++id) {
    out << "\t" << kCounts[id] << " = " << mesh.channels[id].data.size() << ",\n";
  }
  // A primitive without a box gets no such line, rather than an empty box.
  if (box) {
    out << "\tboundingbox = (" << box->minimum << ", " << box->maximum << "),\n";
  }
  for (int id = 0; id < kMeshChannels; ++id) {
    write_indexedpolygons_script_arrays(out, mesh, static_cast<MeshChannelId>(id));
  }
}

void write_objects(FILE *file) {
  ScriptText out(file);
  for (const Object &object : g_scene->objects) {
    // The heading waits for the first mesh, so an object with no indexed polygons leaves no trace
    // in the script.
    bool begun = false;
    // Meshes before any switch have the object's own surface. Nothing is written yet, so the first
    // mesh names its surface if it has one.
    const Surface *surface = object.surface.get(), *written = nullptr;
    for (const auto &primitive : object.primitives) {
      if (primitive->kind == tok::SURFACE) {
        // A switch is only remembered here and is written when a mesh follows: after switches to A
        // and then B, the mesh is preceded by B alone.
        surface = static_cast<const SurfaceSwitch &>(*primitive).surface.get();
      }
      if (primitive->kind != tok::INDEXEDPOLYGONS) continue;
      if (!begun) out << "define object \"" << object.name << "\" {\n";
      begun = true;
      if (surface != written && surface) out << "surface = \"" << surface->name << "\";\n";
      written = surface;
      const Mesh &mesh = static_cast<const IndexedPolygons &>(*primitive).mesh;
      if (const std::optional<QdMatrix> &matrix = primitive->matrix) {
        // The box has to follow the values, which get the matrix worked into them.
        std::optional<BoundingBox> box = primitive->bounding_box;
        if (box) box = transform_box(*box, *matrix);
        write_indexedpolygons_script(out, with_matrix_applied(mesh, *matrix), box);
      } else {
        write_indexedpolygons_script(out, mesh, primitive->bounding_box);
      }
      out << "\t);\n";
    }
    if (begun) out << "}\n\n";
  }
}

}  // namespace

void write_objects_script(const char *file_name) {
  if (g_scene->objects.empty()) {
    print_text("No objects are currently defined\n");
    return;
  }
  // Standard output is not opened here and so is not closed either.
  if (!file_name) return write_objects(stdout);
  File file = open_file(file_name, "w", false, nullptr);
  if (!file) {
    print_text("Error opening file '%s'\n", file_name);
    return;
  }
  // The text still held in memory is written when this call returns, which has to happen before
  // the file is closed.
  write_objects(file.get());
  // Output may still be buffered until the file is closed, so a failed write may show only here.
  if (!close_written_file(std::move(file))) {
    report(Severity::error, "OUTERR_FILE_WRITE", running_command(), "list", file_name);
  }
}

}  // namespace qv
