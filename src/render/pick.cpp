/*
 * Carries out one pick: selects or unselects the instances or polygons that a name, a surface, a
 * ray or a window singles out. pick() settles the method and mostly hands over to walk_and_pick
 * with one of two pickers, whose visit() gathers candidates during the walk of the tree and whose
 * apply() changes the selection afterwards. For a ray, NearestPlace keeps the best hit so far, and
 * its distance narrows later box tests. RunningPick must be built first, since it resets the
 * record that the pickers write to and clears its pointers at the end.
 */
#include "render/pick.h"

#include <algorithm>
#include <cfloat>
#include <unordered_map>

#include "core/library.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr float kNothingMet = 1e7f;  // as hosts know it

PickPath path_of(const WalkState &state) {
  return {state.nodes.begin(), state.nodes.begin() + state.depth + 1};
}

/// The matrix from a primitive's space to the world.
QdMatrix primitive_to_world(const Primitive &primitive, const WalkState &state) {
  // Vectors are rows here, so the primitive's own matrix stands first and the instance's world
  // matrix second.
  return primitive.matrix ? matrix_multiply(*primitive.matrix, state.world_matrix())
                          : state.world_matrix();
}

Mesh *mesh_of(Primitive &primitive) {
  const bool is_mesh = primitive.kind == tok::INDEXEDPOLYGONS;
  return is_mesh ? &static_cast<IndexedPolygons &>(primitive).mesh : nullptr;
}

/// The nearest place that the ray has met. Hosts see it in the pick's record.
class NearestPlace {
 public:
  explicit NearestPlace(QvPickInfo &info) : info_(info) {}

  /// What lies beyond is not the nearest.
  float reach() const { return path_.empty() ? FLT_MAX : info_.closest_distance; }

  /// False when the ray has met something nearer.
  bool take(float distance, const WalkState &state) {
    // The negated comparison refuses a NaN distance too. An equal distance is refused as well: of
    // two hits at 5.0, the one that the walk reaches first stays.
    if (!(distance < reach())) return false;
    path_ = path_of(state);
    info_.closest_distance = distance;
    // Points into path_, whose storage may change with the assignment above, so it is set anew for
    // each nearer hit.
    info_.closest_path = reinterpret_cast<const void *const *>(path_.data());
    info_.closest_depth = static_cast<QdShort>(state.depth);
    return true;
  }

  const PickPath &path() const { return path_; }

 private:
  QvPickInfo &info_;
  PickPath path_;
};

/// Finds instances and selects or unselects them.
class InstancePicker {
 public:
  explicit InstancePicker(PickTarget &target) : info_(pick_list().info), target_(target) {}

  void visit(const WalkState &state) {
    const auto &instance = static_cast<const Instance &>(state.node());
    // A named instance counts even when it shows no geometry, so this test comes first.
    if (info_.method == qk_byinstancename) {
      found_.add(path_of(state));
    } else if (!instance.shows_geometry()) {
      return;
    } else if (info_.method == qk_byrayintersect) {
      // Only updates nearest_; the winner is known after the walk, and apply() adds it.
      meet_ray(*instance.master, state);
    } else if (info_.method == qk_bywindow ? is_in_window(*instance.master, state)
                                           : has_surface(*instance.master, state)) {
      found_.add(path_of(state));
    }
  }

  void apply() {
    if (!nearest_.path().empty()) found_.add(nearest_.path());
    pick_list().merge(found_);
  }

 private:
  /// By the surface in force at the instance, or one that its first primitive gets.
  bool has_surface(const Object &object, const WalkState &state) const {
    if (state.surface == target_.surface) return true;
    // Looks at the surface switches ahead of the first other primitive. One that comes later
    // doesn't count.
    for (const auto &primitive : object.primitives) {
      if (primitive->kind != tok::SURFACE) return false;
      if (static_cast<SurfaceSwitch &>(*primitive).surface == target_.surface) return true;
    }
    return false;
  }

  /// Primitives are met where their polygons are, and those that have none where their boxes are.
  void meet_ray(const Object &object, const WalkState &state) {
    const std::optional<BoundingBox> &whole = object.bounding_box;
    const auto at_whole = whole ? meet_box(*whole, state.world_matrix()) : std::nullopt;
    // Missing the object's box spares its primitives. An object without a box can't be ruled out,
    // so its primitives are tested one by one.
    if (whole && !at_whole) return;
    for (const auto &primitive : object.primitives) {
      if (primitive->kind == tok::SURFACE) continue;
      const QdMatrix to_world = primitive_to_world(*primitive, state);
      const std::optional<BoundingBox> box = primitive->bounds(true);
      const auto at_box = box ? meet_box(*box, to_world) : std::nullopt;
      if (box && !at_box) continue;
      // The box test has already brought the ray into this space, so its result is used again
      // instead of inverting the matrix twice.
      const auto ray = at_box ? at_box->ray : target_.ray.into(to_world);
      if (!ray) continue;
      if (const Mesh *mesh = mesh_of(*primitive)) {
        if (const auto hit = first_polygon(*mesh, *ray)) nearest_.take(hit->distance, state);
      } else if (const auto &around = at_box ? at_box : at_whole) {
        // A box was met here, the primitive's own or else the object's; without either, the
        // primitive isn't rendered at all. If it sends polygons, they decide: a ray that goes
        // through the box but misses them meets nothing. The box's distance serves only a
        // primitive that sends none.
        const SurfaceHit hit = meet_polygons(*primitive, *ray);
        if (hit.distance) {
          nearest_.take(*hit.distance, state);
        } else if (!hit.has_polygons) {
          nearest_.take(around->distance, state);
        }
      }
    }
  }

  std::optional<BoxHit> meet_box(const BoundingBox &box, const QdMatrix &to_world) const {
    // Passing the nearest distance so far lets boxes well behind it drop out early.
    return target_.ray.meet(box, to_world, nearest_.reach());
  }

  bool is_in_window(const Object &object, const WalkState &state) {
    // With a box around the object, its primitives matter only when the box is partly inside and
    // all_inside is set. One mesh that lies inside altogether is then enough.
    if (object.bounding_box) {
      const Inside place = target_.window.place_of(*object.bounding_box, state.world_matrix());
      return is_enough(place) ||
             (place == Inside::partly && std::ranges::any_of(object.primitives, [&](auto &p) {
                return is_mesh_inside(*p, state);
              }));
    }
    return std::ranges::any_of(object.primitives, [&](auto &primitive) {
      const std::optional<BoundingBox> box = primitive->bounds(true);
      // A primitive without a box counts only as a mesh that lies inside altogether, whatever
      // all_inside says.
      if (!box) return is_mesh_inside(*primitive, state);
      const Inside place = target_.window.place_of(*box, primitive_to_world(*primitive, state));
      return is_enough(place) || (place == Inside::partly && is_mesh_inside(*primitive, state));
    });
  }

  bool is_enough(Inside place) const {
    return place == Inside::wholly || (place == Inside::partly && !info_.all_inside);
  }

  bool is_mesh_inside(Primitive &primitive, const WalkState &state) {
    const Mesh *mesh = mesh_of(primitive);
    if (!mesh) return false;
    int32_t inside = 0;
    target_.window.for_each_polygon(*mesh, primitive_to_world(primitive, state), true,
                                    [&](int32_t) { ++inside; });
    // for_each_polygon passes over polygons with fewer than three corners, so the total leaves
    // them out too: sizes 4, 3 and 2 need two polygons inside. The test for more than 0 keeps a
    // mesh without usable polygons from counting as inside.
    return inside > 0 &&
           inside == std::ranges::count_if(mesh->sizes, [](uint16_t size) { return size >= 3; });
  }

  QvPickInfo &info_;
  PickTarget &target_;
  PickCandidates found_;
  // Must stay below info_: members are built in the order of their declaration, and this one takes
  // that reference.
  NearestPlace nearest_{info_};
};

/// Finds polygons of meshes, and selects or unselects them when the tree has been walked: instances
/// share their master's polygons, and each of those is to change once only.
class PolygonPicker {
 public:
  // qk_all and qk_invert bring their own mode and ignore the host's select_mode; the other methods
  // follow it.
  explicit PolygonPicker(PickTarget &target)
      : info_(pick_list().info),
        target_(target),
        mode_(info_.method == qk_all      ? qk_select
              : info_.method == qk_invert ? qk_toggle
                                          : info_.select_mode) {}

  void visit(const WalkState &state) {
    const auto &instance = static_cast<const Instance &>(state.node());
    if (!instance.shows_geometry() || is_out_of_sight(*instance.master, state)) return;
    bool any = false;
    // Starts with the surface in force at the instance and follows the switches in order, so each
    // mesh is tried with the last one before it.
    const Surface *surface = state.surface;
    for (const auto &primitive : instance.master->primitives) {
      if (primitive->kind == tok::SURFACE) {
        surface = static_cast<SurfaceSwitch &>(*primitive).surface.get();
      } else if (Mesh *mesh = mesh_of(*primitive); mesh && !mesh->empty()) {
        // The |= doesn't stop at the first success, so later meshes are searched as well.
        any |= find_in(*mesh, *primitive, surface, state);
      }
    }
    if (any) places_.push_back(path_of(state));
  }

  void apply() {
    if (!nearest_.path().empty()) {
      mark(*met_.mesh, met_.polygon);
      places_.push_back(nearest_.path());
    }
    // Returning before unselect_all() lets the earlier selection stand when the pick meets
    // nothing.
    if (places_.empty()) return;
    if (info_.method == qk_byinstancename) info_.first_hit = 0;
    // replaces_others() reads whether the polygon met is selected, so it has to run before
    // anything is unselected or changed.
    if (replaces_others()) pick_list().unselect_all(info_.method == qk_byinstancename);
    std::unordered_set<const Mesh *> changed;
    // Each mesh is changed once, however many places show it. With qk_toggle and two instances of
    // one master, a change per place would turn a polygon on and off again.
    for (auto &[mesh, marks] : marks_) {
      if (change(*mesh, marks)) changed.insert(mesh);
    }
    for (const PickPath &path : places_) {
      const Object &master = *static_cast<Instance *>(path.back())->master;
      if (std::ranges::any_of(master.primitives,
                              [&](auto &p) { return changed.contains(mesh_of(*p)); })) {
        update_element(path, master);
      }
    }
  }

 private:
  bool is_out_of_sight(const Object &object, const WalkState &state) {
    return object.bounding_box && !is_in_aim(*object.bounding_box, state.world_matrix());
  }

  bool is_in_aim(const BoundingBox &box, const QdMatrix &to_world) {
    if (info_.method == qk_bywindow) {
      return target_.window.place_of(box, to_world) != Inside::outside;
    }
    if (info_.method != qk_byrayintersect) return true;
    return target_.ray.meet(box, to_world, nearest_.reach()).has_value();
  }

  /// Marks what is meant. False when nothing is, or not yet.
  bool find_in(Mesh &mesh, Primitive &primitive, const Surface *surface, const WalkState &state) {
    if (info_.method == qk_bysurfacename) return find_surface(mesh, surface);
    if (info_.method != qk_byrayintersect && info_.method != qk_bywindow) {
      marks_[&mesh].assign(mesh.sizes.size(), 1);
      return true;
    }
    const QdMatrix to_world = primitive_to_world(primitive, state);
    if (primitive.bounding_box && !is_in_aim(*primitive.bounding_box, to_world)) return false;
    if (info_.method == qk_byrayintersect) {
      meet_ray(mesh, to_world, state);
      // A nearer polygon may still come, so the place isn't recorded yet; apply() does that.
      return false;
    }
    bool any = false;
    target_.window.for_each_polygon(mesh, to_world, info_.all_inside, [&](int32_t polygon) {
      mark(mesh, polygon);
      any = true;
    });
    return any;
  }

  bool find_surface(Mesh &mesh, const Surface *surface) {
    bool any = false;
    for (size_t i = 0; i < mesh.surfaces.size(); ++i) {
      // A null entry keeps the surface of the polygon before it, and at the start the one passed
      // in. With entries A, null, B and target A, polygons 0 and 1 are marked. An inherited entry
      // matches nothing, as parse_method lets no null target through.
      if (const Surface *own = mesh.surfaces[i].get()) {
        surface = own->name == kInheritedSurface ? nullptr : own;
      }
      if (surface != target_.surface) continue;
      mark(mesh, static_cast<int32_t>(i));
      any = true;
    }
    return any;
  }

  void meet_ray(Mesh &mesh, const QdMatrix &to_world, const WalkState &state) {
    const auto ray = target_.ray.into(to_world);
    const auto hit = ray ? first_polygon(mesh, *ray) : std::nullopt;
    // met_ changes only when take() accepts the hit, so that the polygon and the nearest path
    // belong together.
    if (!hit || !nearest_.take(hit->distance, state)) return;
    met_ = {&mesh, hit->number};
    info_.closest_polygon_flag = mesh.selected.empty() ? nullptr : &mesh.selected[hit->number];
  }

  void mark(Mesh &mesh, int32_t polygon) {
    vec<uint8_t> &marks = marks_[&mesh];
    marks.resize(mesh.sizes.size());
    marks[polygon] = 1;
  }

  /// True when what was selected before gives way.
  bool replaces_others() const {
    if (info_.multiselect) return false;
    if (info_.method == qk_byinstancename) return mode_ == qk_select;
    // A ray that meets a selected polygon leaves the others selected. The method is tested first
    // because met_.mesh is null for the other methods; when a ray has met nothing, apply() returns
    // before it asks.
    return info_.method == qk_byrayintersect && mode_ != qk_unselect &&
           (met_.mesh->selected.empty() || !met_.mesh->selected[met_.polygon]);
  }

  /// True when a polygon has changed.
  bool change(Mesh &mesh, const vec<uint8_t> &marks) const {
    if (mesh.selected.empty()) {
      // An empty array means that no polygon is selected, so there is nothing to unselect.
      if (mode_ == qk_unselect) return false;
      mesh.selected.resize(mesh.sizes.size());
    }
    bool changed = false;
    for (size_t i = 0; i < marks.size(); ++i) {
      if (!marks[i]) continue;
      const uint8_t selected = mode_ == qk_toggle ? !mesh.selected[i] : mode_ == qk_select;
      changed |= selected != mesh.selected[i];
      mesh.selected[i] = selected;
    }
    return changed;
  }

  void update_element(const PickPath &path, const Object &master) const {
    PickElement &element = pick_list().polygons_changed_at(path);
    if (has_picked_polygons(master)) {
      element.selected = 1;
    } else if (info_.method != qk_bywindow || mode_ != qk_unselect) {
      element.selected = 0;
      element.state = QV_UNPICKED_EMPTY;
      for (const auto &primitive : master.primitives) {
        // Drops arrays that hold only zeros, since an empty one already says that nothing is
        // selected.
        if (Mesh *mesh = mesh_of(*primitive)) mesh->selected = {};
      }
    }
  }

  QvPickInfo &info_;
  PickTarget &target_;
  const QdToken mode_;
  std::unordered_map<Mesh *, vec<uint8_t>> marks_;  ///< one per polygon
  std::vector<PickPath> places_;                    ///< where they are
  NearestPlace nearest_{info_};
  struct {
    Mesh *mesh = nullptr;
    int32_t polygon = 0;
  } met_;  ///< by the ray, at the nearest place
};

template <class Picker>
void walk_and_pick(PickTarget &target) {
  Picker picker(target);
  walk_tree(
      [&](WalkState &state) {
        const HierarchyNode &node = state.node();
        const bool is_meant = !target.instance || target.instance == &node;
        // Object levels are walked but not visited, which is why the pickers may cast the node to
        // an Instance.
        if (is_meant && !node.is_object() && !state.hidden) picker.visit(state);
        // Goes on even after the named instance is found, as it may stand at several places in the
        // tree.
        return Walk::go_on;
      },
      {.object_levels = true});
  picker.apply();
}

/// A pick under way. Hosts that are asked for boxes can't change the scene meanwhile, but they can
/// leave the pick by an exception, and reset the library before.
class RunningPick {
 public:
  // Shares ownership of the list, so the destructor still has a record to clear if a host resets
  // the library during the pick.
  explicit RunningPick(const PickTarget &target) : list_(g_scene->picks) {
    QvPickInfo &info = list_->info;
    info.closest_distance = kNothingMet;
    info.pick_instance = static_cast<const Entity *>(target.instance);
    info.pick_surface = static_cast<const Entity *>(target.surface);
    info.first_hit = 1;
  }
  // These pointers hold for this pick only, so they are cleared even when an exception ends it.
  // closest_distance stays for hosts to read.
  ~RunningPick() {
    QvPickInfo &info = list_->info;
    info.pick_instance = info.pick_surface = nullptr;
    info.closest_path = nullptr;
    info.closest_depth = 0;
    info.closest_polygon_flag = nullptr;
  }
  RunningPick(const RunningPick &) = delete;

 private:
  const RunningRender running_;
  const std::shared_ptr<PickList> list_;
};

}  // namespace

void pick(PickTarget &target) {
  PickList &list = pick_list();
  QvPickInfo &info = list.info;
  const RunningPick running(target);
  list.prune();
  // A window picks through its centre when multiselect is off or when it is too thin to hold
  // anything. From here on, the pickers and the record see byrayintersect. A window beside the
  // view stays a window, since no part of it is left to have a centre.
  if (info.method == qk_bywindow && !target.window.is_beside_view() &&
      (!info.multiselect || target.window.is_point())) {
    target.ray = target.window.centre_ray();
    info.method = qk_byrayintersect;
  }
  if (info.method == qk_byrayintersect) {
    info.ray_origin = vector_to_point(target.ray.origin);
    info.ray_direction = vector_to_point(target.ray.direction);
  }

  if (info.method == qk_none) {
    list.unselect_all(true);
  } else if (info.type == qk_polygon) {
    walk_and_pick<PolygonPicker>(target);
  } else if (info.method == qk_all) {
    PickCandidates world;
    world.add(PickPath{g_scene->world, g_scene->world});
    list.merge(world);
  } else if (info.method != qk_invert) {
    // Names, surfaces, rays and windows come here. qk_invert takes no branch for instances, so it
    // selects nothing.
    walk_and_pick<InstancePicker>(target);
  }
  list.count();
}

}  // namespace qv
