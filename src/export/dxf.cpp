// DXF drawings: lines of group codes and lines of values in turn. Their z axis points up.
#include <algorithm>

#include "core/report.h"
#include "export/exporter.h"
#include "export/names.h"
#include "export/scene_facts.h"

namespace qv {
namespace {

// The values serve as indices into kEntities in write_header(), and the option's names are listed
// in the same order. A new type has to be added to all three.
enum EntityType { kPolyface, k3dFace };
// Tied in the same way to kLayers and to the names of the layer option.
enum LayerMode { kByObject, kBySurface, kOneLayer };

/// A polyface mesh counts its vertices and faces in 16 bits.
constexpr size_t kMostElements = 32767;

// begin() writes the header and the layers and opens the section of entities, mesh() adds to it,
// and end() closes it, so they have to run in this order. Layer names go through layers_ both in
// the table and at the entities, which lets the two agree.
class DxfExporter : public Exporter {
 public:
  DxfExporter()
      : Exporter({.caller = "QV_Export_DXF_File()",
                  .label = "DXF",
                  .is_text = true,
                  .skips_hidden = true}) {
    option("output_entity_type", entity_type_, {"polyface_mesh", "3dface"});
    option("reverse_poly_orientation", reverses_);
    option("force_triangulation", triangulates_);
    option("layer_separation_mode", layer_mode_,
           {"by_object_name", "by_surface_name", "one_layer"});
  }

 private:
  // Only positions are written, so the other attributes are not asked for. Polygons are limited to
  // four corners because a 3DFACE has four points and a face of a polyface is written with the
  // codes 71 to 74.
  CaptureOptions capture_options() const override {
    return {.colours = false,
            .textures = false,
            .normals = false,
            .tangents = false,
            .triangulate_all = triangulates_,
            .tessellate_concave = true,
            .triangulate_over_4 = true};
  }

  bool begin() override;
  bool mesh(Mesh &mesh, const WalkState &place) override;
  bool end() override {
    file().print("0\nENDSEC\n0\nEOF\n");
    return true;
  }

  void write_header();
  bool write_layers();
  void write_layer(const std::string &name, int colour);
  bool find_object_layers(std::vector<std::string> &names);

  void write_point(int code_base, const QdVector &point);
  bool write_polygons(const Mesh &mesh, const std::string &layer);
  bool write_3dfaces(const Mesh &mesh, const std::string &layer);
  bool write_polyfaces(const Mesh &mesh, const std::string &layer);

  /// Calls use(k, index) for a polygon's corners in the order in which they are written.
  template <class Use>
  void for_each_corner(std::span<const int32_t> corners, Use use) const {
    const auto count = static_cast<int>(corners.size());
    // The position k counts up either way; only the corner changes. Reversed, the corners 5, 6, 7
    // arrive as (0, 7), (1, 6), (2, 5).
    for (int k = 0; k < count; ++k) use(k, corners[reverses_ ? count - 1 - k : k]);
  }

  int entity_type_ = kPolyface;
  int layer_mode_ = kByObject;
  bool reverses_ = false;
  bool triangulates_ = false;
  LegalNames layers_{true};
};

// --- header --------------------------------------------------------------------------------------

bool DxfExporter::begin() {
  write_header();
  if (!write_layers()) return false;
  // The first ENDSEC closes the section TABLES, which write_layers() leaves open, even when there
  // are no layers.
  file().print("0\nENDSEC\n0\nSECTION\n2\nENTITIES\n");
  return true;
}

void DxfExporter::write_header() {
  constexpr const char *kLayers[] = {"Layer names derived from object names",
                                     "Layer names derived from surface (material) names",
                                     "Single layer"};
  constexpr const char *kEntities[] = {"Uses Polyface Mesh (PFACE) entity", "Uses 3D FACE entity"};
  file().print("999\n", comment_text(file().path()), '\n');
  file().print("999\nConverted by the Corvatrix geometry converter of Ravelt\n");
  file().print("999\nExport options: ", kLayers[layer_mode_], ", ", kEntities[entity_type_],
               triangulates_ ? ", Forced triangulation" : "",
               reverses_ ? ", Polygon orientations reversed" : "", ".\n");

  file().print("0\nSECTION\n2\nHEADER\n9\n$ACADVER\n1\nAC1008\n9\n$UCSORG\n");
  write_point(0, {0, 0, 0});
  file().print("9\n$UCSXDIR\n");
  write_point(0, {1, 0, 0});
  file().print("9\n$TILEMODE\n70\n1\n9\n$UCSYDIR\n");
  write_point(0, {0, 1, 0});
  if (const auto box = worldspace_extents()) {
    // What is far in front is low in the drawing's y.
    const auto &[low, high] = *box;
    file().print("9\n$EXTMIN\n");
    // write_point() negates z, so the limits change places: with z from -3 to 5, the drawing's y
    // goes from -5 to 3.
    write_point(0, {low.x, low.y, high.z});
    file().print("9\n$EXTMAX\n");
    write_point(0, {high.x, high.y, low.z});
  }
  file().print("0\nENDSEC\n");
}

// The line type SOLIDLINE is defined first because each layer refers to it by name.
bool DxfExporter::write_layers() {
  file().print(
      "0\nSECTION\n2\nTABLES\n0\nTABLE\n2\nLTYPE\n70\n1\n0\nLTYPE\n2\nSOLIDLINE\n70\n64\n"
      "3\nSolid line\n72\n65\n73\n0\n40\n0.0\n0\nENDTAB\n");
  std::vector<std::string> names;
  if (layer_mode_ == kOneLayer) {
    names.push_back("LAYER1");
  } else if (layer_mode_ == kBySurface) {
    for (const Surface *surface : surfaces_in_use()) names.push_back(layers_.of(surface->name));
  } else if (!find_object_layers(names)) {
    return false;
  }
  if (names.empty()) return true;
  // The number of layers stands ahead of them, which is why the names are collected before any is
  // written.
  file().print("0\nTABLE\n2\nLAYER\n70\n", names.size(), '\n');
  for (const std::string &name : names) write_layer(name, layer_mode_ == kOneLayer ? 7 : 1);
  file().print("0\nENDTAB\n");
  return true;
}

void DxfExporter::write_layer(const std::string &name, int colour) {
  file().print("0\nLAYER\n2\n", name, "\n70\n0\n62\n", colour, "\n6\nSOLIDLINE\n");
}

/// The layers of all instances that will be written. An instance can have several places.
bool DxfExporter::find_object_layers(std::vector<std::string> &names) {
  std::unordered_set<const HierarchyNode *> seen;
  constexpr size_t kInstancesBetweenPolls = 5;
  size_t visited = 0;
  bool complete = true;
  walk_tree([&](WalkState &place) {
    if (place.hidden || !instance_at(place).shows_geometry()) return Walk::go_on;
    // Asks for an interrupt at every fifth instance only. The answer is kept outside the walk,
    // since the caller has to know whether the list is complete.
    complete = ++visited % kInstancesBetweenPolls != 0 || go_on(0, 20);
    // A node that is met again in another place has its layer already.
    if (seen.insert(&place.node()).second) names.push_back(layers_.of(place.node().name));
    return complete ? Walk::go_on : Walk::stop;
  });
  return complete;
}

// --- entities ------------------------------------------------------------------------------------

bool DxfExporter::mesh(Mesh &mesh, const WalkState &place) {
  report(Severity::info, "INFO_IP_EXPORT_FILE_NAME", "QV_DXF_Database_Callback2()", "DXF");
  ++stats().objects;
  // Counted here, before the mesh is split by surface, so that an object counts once however many
  // pieces it has.
  stats().polygons += mesh.num_polygons();
  if (layer_mode_ == kBySurface) {
    return for_each_surface(mesh, [&](Mesh &piece, const Surface &surface) {
      return write_polygons(piece, layers_.of(surface.name));
    });
  }
  return write_polygons(mesh, layer_mode_ == kOneLayer ? "LAYER1" : layers_.of(place.node().name));
}

// Writes x, -z and y, as the drawing's z axis points up. The codes are 10, 20 and 30 above the
// base: the point 1, 2, 3 with base 0 gives 10: 1, 20: -3, 30: 2, and with base 3 the codes are
// 13, 23 and 33.
void DxfExporter::write_point(int code_base, const QdVector &point) {
  int code = code_base;
  for (const float value : {point.x, -point.z, point.y}) {
    file().print(code += 10, '\n');
    // Also catches the negative zero that comes from negating a z of 0.
    if (tidy(value) == 0) {
      file().print("0.0\n");
    } else {
      file().print(value, '\n');
    }
  }
}

bool DxfExporter::write_polygons(const Mesh &mesh, const std::string &layer) {
  return entity_type_ == k3dFace ? write_3dfaces(mesh, layer) : write_polyfaces(mesh, layer);
}

bool DxfExporter::write_3dfaces(const Mesh &mesh, const std::string &layer) {
  for (const MeshPolygon polygon : mesh.polygons()) {
    if (!go_on(polygon.number, mesh.sizes.size(), kPolygonsBetweenPolls)) return false;
    file().print("0\n3DFACE\n8\n", layer, '\n');
    for_each_corner(mesh.corners(kVertices, polygon), [&](int k, int32_t index) {
      write_point(k, mesh[kVertices].at(index));
      // A 3DFACE has four points, so a triangle repeats its last one. The test goes by the order
      // of writing, which makes it right for reversed polygons, too.
      if (polygon.size == 3 && k == 2) write_point(3, mesh[kVertices].at(index));
    });
  }
  return true;
}

/// Writes consecutive polygons as one polyface mesh, and begins another where the mesh is full.
bool DxfExporter::write_polyfaces(const Mesh &mesh, const std::string &layer) {
  // Has two uses in turn: while polygons are collected, 1 marks a vertex as taken; afterwards it
  // holds the vertex's number in the polyface.
  vec<int32_t> number(mesh[kVertices].data.size());  // of a vertex in the polyface; 0: not in it
  vec<int32_t> used;
  const auto end = mesh.polygons().end();
  for (auto next = mesh.polygons().begin(); next != end;) {
    const auto first = next;
    size_t count = 0;
    used.clear();
    // Takes polygons until the faces or the vertices reach the limit. The first polygon of a
    // polyface fits in any case, having at most four corners, so each round of the outer loop
    // moves on.
    for (; next != end && count < kMostElements; ++next, ++count) {
      const size_t before = used.size();
      for (const int32_t index : mesh.corners(kVertices, *next)) {
        if (std::exchange(number[index - 1], 1) == 0) used.push_back(index);
      }
      if (used.size() <= kMostElements) continue;
      // The polygon didn't fit, so its new vertices are taken back. With 32766 in use and two more
      // needed, the list returns to 32766, and "next" still points to this polygon, which begins
      // the following polyface.
      for (size_t i = before; i < used.size(); ++i) number[used[i] - 1] = 0;
      used.resize(before);
      break;
    }
    std::ranges::sort(used);

    // Both counts come ahead of the records, so the polygons have to be chosen before anything is
    // written.
    file().print("0\nPOLYLINE\n8\n", layer, "\n66\n1\n70\n64\n71\n", used.size(), "\n72\n", count,
                 '\n');
    for (size_t i = 0; i < used.size(); ++i) {
      if (!go_on(i, used.size())) return false;
      // Faces refer to vertices by their place in this polyface, from 1: the mesh's vertices 4, 9
      // and 12 become 1, 2 and 3. All vertices must be numbered before the first face is written.
      number[used[i] - 1] = static_cast<int32_t>(i + 1);
      file().print("0\nVERTEX\n8\n", layer, '\n');
      write_point(0, mesh[kVertices].at(used[i]));
      file().print("70\n192\n");
    }
    for (auto polygon = first; polygon != next; ++polygon) {
      if (!go_on((*polygon).number, mesh.sizes.size(), kPolygonsBetweenPolls)) return false;
      file().print("0\nVERTEX\n8\n", layer, "\n10\n0\n20\n0\n30\n0\n70\n128\n");
      for_each_corner(mesh.corners(kVertices, *polygon), [&](int k, int32_t index) {
        file().print(71 + k, '\n', number[index - 1], '\n');
      });
    }
    file().print("0\nSEQEND\n");
    // The next polyface relies on zeros here. Clearing only what was used spares a pass over the
    // whole mesh for each polyface.
    for (const int32_t index : used) number[index - 1] = 0;
  }
  return true;
}

}  // namespace

std::unique_ptr<Exporter> make_dxf_exporter() {
  return std::make_unique<DxfExporter>();
}

}  // namespace qv
