// Actions that define meshes of indexed polygons. Their values go straight into the mesh's arrays.
#pragma once

#include "geometry/mesh_builder.h"
#include "script/actions_objects.h"

namespace qv {

struct MeshDraft : Draft {
  MeshCounts counts;
  std::optional<BoundingBox> box;
  bool smooth = false;  ///< the normals are computed
  float crease_angle = 40;
  vec<uint32_t> smoothing_masks;  ///< of the polygons so far; without any the angle counts

  std::optional<MeshBuilder> builder;  ///< once the counts are complete
  MeshChannelId channel = kVertices;
  int32_t polygons = 0;                       ///< vertex lists so far
  vec<int32_t> indices;                       ///< of the list being read
  const std::string *surface_name = nullptr;  ///< the last one, which many polygons repeat
  Surface *named_surface = nullptr;
  Surface *surface = nullptr;  ///< of the polygon being read
};

inline MeshDraft &mesh(Interpreter &script) {
  return settings<MeshDraft>(script);
}
inline MeshCounts &counts(Interpreter &script) {
  return mesh(script).counts;
}

void set_mesh_box(Interpreter &script, const QdVector &minimum, const QdVector &maximum);
void begin_mesh(Interpreter &script);
void end_mesh(Interpreter &script);

void begin_channel(Interpreter &script, int32_t channel);
void add_mesh_value(Interpreter &script, const QdVector &value);
void add_texture_pair(Interpreter &script, NumberPair uv);

void add_smoothing_group(Interpreter &script, int32_t group);
void add_mesh_index(Interpreter &script, int32_t index);
void set_polygon_surface(Interpreter &script, Name name);
void end_mesh_polygon(Interpreter &script, int32_t declared_corners);
void end_index_group(Interpreter &script);

/// The channel uses the vertices' indices.
void share_indices(Interpreter &script);
/// The same where the word `shared` stands; false after a report for another one.
bool share_indices(Interpreter &script, Name word);

}  // namespace qv
