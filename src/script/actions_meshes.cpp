/*
 * Builds a mesh of indexed polygons while its description is read. Counts and options gather in
 * the MeshDraft; begin_mesh turns the counts into a builder, which the value and index actions
 * then fill, channel by channel. Polygons and channel lists share the draft's index list, which is
 * emptied after each of them. end_mesh takes the finished mesh, computes normals if wanted and
 * hands it on as a primitive entry.
 */
#include "script/actions_meshes.h"

#include <algorithm>

#include "core/report.h"
#include "geometry/mesh_operations.h"
#include "scene/hierarchy.h"
#include "script/value_forms.h"

namespace qv {

// --- the whole mesh ------------------------------------------------------------------------------

void set_mesh_box(Interpreter &script, const QdVector &minimum, const QdVector &maximum) {
  // Equal bounds pass, so a flat box is allowed. A refused box leaves the draft as it was.
  if (minimum.x > maximum.x || minimum.y > maximum.y || minimum.z > maximum.z) {
    report(Severity::error, "ERR_BB_MIN_MAX", "yacc_set_prim_bb()");
  } else {
    mesh(script).box = {minimum, maximum};
  }
}

void begin_mesh(Interpreter &script) {
  MeshDraft &draft = mesh(script);
  if (draft.counts.polygons < 1 || draft.counts.indices < 1 || draft.counts.values[kVertices] < 1) {
    report(Severity::fatal, "ERR_INDX_PPOS", "yacc_alloc_indexedpolygons()");
  }
  draft.builder.emplace(draft.counts);
}

void end_mesh(Interpreter &script) {
  MeshDraft &draft = mesh(script);
  std::unique_ptr<IndexedPolygons> primitive = draft.builder->finish_mesh(draft.box);
  if (!draft.smoothing_masks.empty()) {
    // Masks reach only as far as the last polygon with a group. With 10 polygons and the last
    // group given at the seventh, 7 masks grow to 10, and the new ones hold no group.
    draft.smoothing_masks.resize(primitive->mesh.sizes.size());
    calc_normals_by_masks(primitive->mesh, draft.smoothing_masks);
  } else if (draft.smooth) {
    calc_normals_by_angle(primitive->mesh, draft.crease_angle);
  }
  add_primitive_entry(std::move(primitive));
}

// --- values --------------------------------------------------------------------------------------

void begin_channel(Interpreter &script, int32_t channel) {
  mesh(script).channel = static_cast<MeshChannelId>(channel);
}

void add_mesh_value(Interpreter &script, const QdVector &value) {
  MeshDraft &draft = mesh(script);
  draft.builder->add_point(draft.channel, value);
}

void add_texture_pair(Interpreter &script, NumberPair uv) {
  add_mesh_value(script, {uv.first, uv.second, 1});
}

// --- polygons ------------------------------------------------------------------------------------

void add_smoothing_group(Interpreter &script, int32_t group) {
  MeshDraft &draft = mesh(script);
  if (group < 1 || group > 32) {
    report(Severity::warning, "YACC_SMOOTH_GROUP", kScriptParser, group);
    return;
  }
  draft.smoothing_masks.resize(draft.polygons + size_t{1});
  // Group 1 sets bit 0 and group 32 sets bit 31; several groups of one polygon add up in its mask.
  draft.smoothing_masks.back() |= 1u << (group - 1);
}

void add_mesh_index(Interpreter &script, int32_t index) {
  vec<int32_t> &indices = mesh(script).indices;
  if (indices.size() == kMaxCorners) {
    report(Severity::fatal, "YACC_TOOMANY_INDICES", kScriptParser, kMaxCorners);
  }
  indices.push_back(index);
}

void set_polygon_surface(Interpreter &script, Name name) {
  MeshDraft &draft = mesh(script);
  // Pointers are compared, not characters: the same one again skips the lookup, and equal text
  // elsewhere only costs another.
  if (name.text != draft.surface_name) {
    draft.surface_name = name.text;
    draft.named_surface = find_surface_or_report(check_handle(script, name));
  }
  draft.surface = draft.named_surface;
}

void end_mesh_polygon(Interpreter &script, int32_t declared_corners) {
  MeshDraft &draft = mesh(script);
  if (static_cast<int64_t>(draft.indices.size()) != declared_corners) {
    report(Severity::fatal, "YACC_BAD_INDICES", kScriptParser, declared_corners);
  }
  draft.builder->add_indices(kVertices, draft.indices, draft.surface);
  draft.indices.clear();
  // Without this, a polygon that names no surface would take that of the one before.
  draft.surface = nullptr;
  ++draft.polygons;
}

void end_index_group(Interpreter &script) {
  MeshDraft &draft = mesh(script);
  // Unlike a vertex list, this one carries no surface and does not raise the polygon count, by
  // which smoothing masks are placed.
  draft.builder->add_indices(draft.channel, draft.indices);
  draft.indices.clear();
}

void share_indices(Interpreter &script) {
  MeshDraft &draft = mesh(script);
  draft.builder->share_indices(draft.channel);
}

bool share_indices(Interpreter &script, Name word) {
  if (*word.text != "shared") {
    script.syntax_error("indices are numbers or the word shared");
    return false;
  }
  share_indices(script);
  return true;
}

}  // namespace qv
