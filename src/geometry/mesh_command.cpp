// Qv_Manipulate_IndexedPolygons: changes to a mesh that an object has.
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "geometry/define.h"
#include "geometry/mesh_operations.h"
#include "quivex/geometry.h"
#include "scene/scene.h"

namespace qv {

namespace {

constexpr int32_t kFailed = -1;  ///< also: interrupted
constexpr int32_t kNothingLeft = -2;

/// The mesh of an object that polygons of another one can join: it must lie in the same space.
IndexedPolygons *find_mesh_to_join(Object &object, const IndexedPolygons &source) {
  // The first match wins; two primitives that both lack a matrix also match.
  for (const auto &primitive : object.primitives) {
    if (primitive->kind == tok::INDEXEDPOLYGONS && primitive->matrix == source.matrix) {
      return static_cast<IndexedPolygons *>(primitive.get());
    }
  }
  return nullptr;
}

/// Copies polygons into another object, which is created if need be, or as a new primitive into the
/// same one.
int32_t copy_flagged_polygons(const Object &object, const IndexedPolygons &source,
                              const char *target_name, PolygonFlags flags) {
  // Any flag other than 0 counts: 0, 1, 0, 2, 1 gives 3. With none set the function leaves before
  // the target is looked up, so no empty object is created.
  const auto count = static_cast<int32_t>(flags.size() - std::ranges::count(flags, 0));
  if (count == 0) return 0;
  Scene &scene = *g_scene;
  Object *target = scene.objects.find(target_name);
  if (!target) target = create_null_object(target_name);
  if (!target->children.empty()) {
    // An object has either children or primitives.
    report(Severity::error, "ERR_EXISTS_OBJ", "Qv_Manipulate_IndexedPolygons()", target_name);
    return 0;
  }

  // Within the same object the search could return the source itself, and append_polygons() would
  // then read and extend one mesh at once.
  IndexedPolygons *joined = target == &object ? nullptr : find_mesh_to_join(*target, source);
  if (!joined) {
    auto added = std::make_unique<IndexedPolygons>();
    added->matrix = source.matrix;
    joined = added.get();
    // The object holds its primitives by pointer, so growing this list does not move `source`,
    // even when both are in the same object.
    target->primitives.push_back(std::move(added));
  }
  append_polygons(joined->mesh, source.mesh, flags);
  joined->bounding_box = vertex_bounds(joined->mesh);
  // The joined mesh's box is in the primitive's own space and has to go through its matrix before
  // it can widen the object's. An object without a box is not given one here.
  if (target->bounding_box) {
    const BoundingBox &box = *joined->bounding_box;
    unite(target->bounding_box, joined->matrix ? transform_box(box, *joined->matrix) : box);
  }
  complete_object(*target);
  return count;
}

/// The operations on one mesh. Those that remove all of it remove the primitive.
class MeshCommand {
 public:
  MeshCommand(Args &args, Object &object, IndexedPolygons &primitive)
      : args_(args), object_(object), primitive_(primitive), mesh_(primitive.mesh) {}

  // Performs the groups in order and returns the result of the last one performed; kFailed stands
  // until there is one. False from perform() ends the loop, while an empty `done` means an unknown
  // keyword, which is passed over if skip_bad_token() allows it.
  int32_t run() {
    int32_t result = kFailed;
    while (const QdToken keyword = args_.next_group()) {
      std::optional<int32_t> done;
      if (!perform(keyword_of(keyword), done)) break;
      if (!done) {
        if (!args_.skip_bad_token()) break;
        continue;
      }
      result = *done;
      // Removing the primitive destroys what primitive_ and mesh_ refer to, so the loop must end
      // at once and leave further groups unread.
      if (mesh_.empty()) {
        remove_primitive();
        break;
      }
      if (!args_.end_group()) break;
    }
    return result;
  }

 private:
  /// False after a report. `result` stays empty for a keyword that is not known.
  bool perform(Keyword keyword, std::optional<int32_t> &result) {
    switch (keyword) {
      case kw_calcnormals:
        return calc_normals(result);
      case kw_clearallsurfaces:
        mesh_.surfaces = {};
        result = 0;
        return true;
      case kw_combine:
        return combine(result);
      case kw_copysubset: {
        const char *target;
        PolygonFlags flags;
        if (!args_.parse_handle_name(target) || !parse_flags(flags)) return false;
        result = copy_flagged_polygons(object_, primitive_, target, flags);
        return true;
      }
      case kw_deletesubset:
        return delete_subset(result);
      case kw_flipallnormals:
        flip_all_normals(mesh_);
        result = mesh_.num_polygons();
        return true;
      case kw_flipnormalsinward:
      case kw_flipnormalsoutward: {
        const bool outward = keyword == kw_flipnormalsoutward;
        result = flip_normals_inout(mesh_, outward) ? mesh_.num_polygons() : 0;
        return true;
      }
      case kw_removedblsided: {
        float tolerance;
        if (!args_.parse_nonneg_float(tolerance)) return false;
        result = remove_double_sided_polygons(mesh_, tolerance).value_or(kNothingLeft);
        return true;
      }
      case kw_surfacelink:
        return link_surface(result);
      case kw_unifyorientation:
        result = unify_orientation(mesh_);
        return true;
      default:
        return true;
    }
  }

  // Gives a view of the host's array, not a copy: one byte for each polygon the mesh has now.
  // After a group that cut 5 polygons to 3, the next array is read as 3 bytes. The host must
  // supply at least that many.
  bool parse_flags(PolygonFlags &flags) {
    const uint8_t *bytes;
    if (!args_.parse_pointer(bytes)) return false;
    flags = {bytes, mesh_.sizes.size()};
    return true;
  }

  // Angle mode takes one number, mask mode an array with a 32-bit mask per polygon. If the
  // calculation returns nothing the result is kFailed, but the command still goes on to the next
  // group.
  bool calc_normals(std::optional<int32_t> &result) {
    QdToken mode;
    if (!args_.parse_token_list(mode, {qk_angle, qk_bitmasks})) return false;
    if (mode == qk_angle) {
      float angle;
      if (!args_.parse_nonneg_float(angle)) return false;
      result = calc_normals_by_angle(mesh_, angle).value_or(kFailed);
    } else {
      const uint32_t *masks;
      if (!args_.parse_pointer(masks)) return false;
      result = calc_normals_by_masks(mesh_, {masks, mesh_.sizes.size()}).value_or(kFailed);
    }
    return true;
  }

  bool combine(std::optional<int32_t> &result) {
    QdToken channel;
    float tolerance;
    if (!args_.parse_token_list(channel, {qk_all, qk_vertex, qk_color, qk_normal, qk_texture,
                                          qk_utangent, qk_vtangent, qk_opacity}) ||
        !args_.parse_nonneg_float(tolerance)) {
      return false;
    }
    const auto removed =
        channel == qk_all
            ? combine_channels(mesh_, tolerance)
            : combine_coordinates(
                  mesh_, static_cast<MeshChannelId>(channel_of(keyword_of(channel))), tolerance);
    // An emptied mesh takes precedence over the number removed; run() then removes the primitive.
    result = mesh_.empty() ? kNothingLeft : removed.value_or(kNothingLeft);
    return true;
  }

  bool delete_subset(std::optional<int32_t> &result) {
    uint8_t *flags;
    if (!args_.parse_pointer(flags)) return false;
    // Spans the polygons as they were before the removal. Taken afterwards, the size would be too
    // small and the last flags would not be turned round.
    const std::span<uint8_t> all(flags, mesh_.sizes.size());
    result = replace_with_unflagged_polygons(mesh_, all);
    // With nothing removed, box and flags stay as they are; with nothing left, run() removes the
    // primitive. Otherwise flags 0, 2, 0 come back as 1, 0, 1.
    if (*result == 0 || mesh_.empty()) return true;
    primitive_.bounding_box = vertex_bounds(mesh_);
    // The host finds marked what is left.
    for (uint8_t &flag : all) flag = !flag;
    return true;
  }

  bool link_surface(std::optional<int32_t> &result) {
    const char *name;
    PolygonFlags flags;
    if (!args_.parse_handle_name(name) || !parse_flags(flags)) return false;
    // Looked up before the mesh is touched, so an unknown name leaves its surface list as it was.
    Surface *const surface = find_surface_or_report(name);
    if (!surface) return false;
    // An empty list means that no polygon has a surface. The loop below needs an entry per
    // polygon, so the list is brought to that form first and compacted again afterwards.
    if (mesh_.surfaces.empty()) mesh_.surfaces.resize(flags.size());
    expand_surface_list(mesh_);
    result = 0;
    for (size_t i = 0; i < flags.size(); ++i) {
      if (!flags[i]) continue;
      mesh_.surfaces[i] = surface;
      // Counts flagged polygons, also those that had this surface already.
      ++*result;
    }
    compact_surface_list(mesh_);
    return true;
  }

  void remove_primitive() {
    std::erase_if(object_.primitives,
                  [&](const auto &primitive) { return primitive.get() == &primitive_; });
    // An object is not left without primitives here, so object_ too may be gone after this call.
    if (object_.primitives.empty()) delete_object(object_);
  }

  Args &args_;
  Object &object_;
  IndexedPolygons &primitive_;
  Mesh &mesh_;
};

int32_t manipulate_mesh(Args &args, const char *name, int32_t number) {
  if (!check_handle_name(args.caller(), name)) return kFailed;
  Object *const object = find_object(name);
  if (!object) return kFailed;
  if (object->primitives.empty()) {
    report(Severity::error, "ERR_MANIP_IP_NO_PRIM", args.caller(), name);
    return kFailed;
  }
  // The sign is tested before the cast, which would turn -1 into a huge number. With 3 primitives
  // the valid numbers are 0 to 2.
  if (number < 0 || static_cast<size_t>(number) >= object->primitives.size()) {
    report(Severity::error, "ERR_MANIP_IP_BAD_NUM", args.caller());
    return kFailed;
  }
  Primitive &primitive = *object->primitives[number];
  if (primitive.kind != tok::INDEXEDPOLYGONS) {
    report(Severity::error, "ERR_MANIP_IP_NO_IP_PRIMS", args.caller(), name);
    return kFailed;
  }
  // The cast relies on the check of the kind just above.
  return MeshCommand(args, *object, static_cast<IndexedPolygons &>(primitive)).run();
}

}  // namespace
}  // namespace qv

QdInt Qv_Manipulate_IndexedPolygons(const char *object, QdInt number, ...) {
  COMMAND_ARGS(args, "Qv_Manipulate_IndexedPolygons()", number);
  qv::api_entry_check(args.caller());
  return qv::manipulate_mesh(args, object, number);
}

QdInt Qv_Make_Indexed_Normal(const QdVector *vertices, const QdInt *indices, QdShort count,
                             QdVector *normal) {
  // A negative count is taken as 0; converted directly it would become a huge size.
  const size_t size = count > 0 ? count : 0;
  return qv::make_indexed_normal(vertices, {indices, size}, *normal);
}
