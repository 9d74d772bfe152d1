// The surfaces of what is picked.
#include <algorithm>

#include "geometry/mesh.h"
#include "render/pick_list.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// Names in the order of their first appearance.
class NameSet {
 public:
  void add(const Surface *surface) {
    // Surfaces are told apart by their address.
    if (surface && surface->name != kInheritedSurface && known_.insert(surface).second) {
      names_.push_back(surface->name);
    }
  }
  // Leaves the set without its names, so it is called once, at the end.
  std::vector<std::string> take() { return std::move(names_); }

 private:
  std::unordered_set<const Surface *> known_;
  std::vector<std::string> names_;
};

/// Of the surfaces that single polygons have, those of picked ones.
void add_polygon_surfaces(const Mesh &mesh, const Surface *surface, NameSet &names) {
  // No marks means that nothing is picked here, and the loop would read past the empty array.
  if (picks_polygons() && mesh.selected.empty()) return;
  for (size_t i = 0; i < mesh.surfaces.size(); ++i) {
    // A polygon without a surface has that of the one before it, so unpicked polygons must be
    // followed too. With red, none and blue and only the second picked, red is added.
    if (mesh.surfaces[i]) surface = mesh.surfaces[i].get();
    if (!picks_polygons() || mesh.selected[i]) names.add(surface);
  }
}

void add_object_surfaces(const Object &object, NameSet &names) {
  const Surface *surface = nullptr;
  for (const auto &primitive : object.primitives) {
    if (primitive->kind == tok::SURFACE) {
      surface = static_cast<SurfaceSwitch &>(*primitive).surface.get();
      names.add(surface);
    } else if (primitive->kind == tok::INDEXEDPOLYGONS) {
      // The surface is passed by value, so what the polygons of a mesh switch to does not reach
      // the next primitive.
      add_polygon_surfaces(static_cast<IndexedPolygons &>(*primitive).mesh, surface, names);
    }
  }
}

}  // namespace

PickedSurfaces picked_surfaces() {
  NameSet of_instances, of_objects;
  std::unordered_set<const Object *> seen;
  const auto add_object = [&](const Object *object) {
    if (object && seen.insert(object).second) add_object_surfaces(*object, of_objects);
  };
  for (const PickElement &element : pick_list().elements()) {
    const Instance *picked = g_scene->instances.find(element.instance_name);
    if (!element.selected || !picked) continue;
    walk_tree(
        [&](WalkState &state) {
          const auto &instance = static_cast<const Instance &>(state.node());
          const bool has_own = instance.surface || (instance.master && instance.master->surface);
          // An instance below without a surface of its own shows one from above that is listed
          // already. Only the picked one can inherit from outside this walk.
          if (has_own || &instance == picked) of_instances.add(state.surface);
          add_object(instance.master);
          return Walk::go_on;
        },
        {.subset = picked});
  }
  return {of_instances.take(), of_objects.take()};
}

}  // namespace qv
