/*
 * Keeps the list of picked places that hosts read as a chain of elements, and tells the renderer
 * what is picked. An instance pick gathers tree paths as candidates, cut short by the hierarchy
 * mode, and merge() then sets each against the elements already there to select or unselect.
 * Elements live in a std::list, so their addresses hold while the `next` chain and the index by
 * instance name refer to them; add(), erase() and rename() must keep these in step. prune() has to
 * run before a merge, which takes is_new to mean "added by this pick".
 */
#include "render/pick_list.h"

#include <algorithm>
#include <ranges>

#include "geometry/mesh.h"
#include "scene/scene.h"

namespace qv {
namespace {

// Depth of the nodes right below "world": entry 0 of a path is unused and "world" is entry 1.
constexpr int kBelowWorld = 2;

/// How much of a path the hierarchy mode picks.
size_t picked_depth(std::span<HierarchyNode *const> path) {
  // The path must not be empty, or the unsigned depth would wrap round.
  size_t depth = path.size() - 1;
  const QdToken mode = pick_list().info.hierarchy_mode;
  if (mode == qk_tree) return std::min<size_t>(depth, kBelowWorld);
  if (mode == qk_leaf) return depth;
  // Any other mode climbs from the leaf to the nearest instance without a master, and stops right
  // below "world" at the latest. In a path of six entries where 4 and 5 have masters and 3 has
  // none, the depth is 3.
  const auto groups = [](const HierarchyNode &node) {
    return !node.is_object() && !static_cast<const Instance &>(node).master;
  };
  while (depth > kBelowWorld && !groups(*path[depth])) --depth;
  return depth;
}

/// Calls use(node) for a node and all above it. A master object hangs at each of its instances.
class Climb {
 public:
  // Follows the parents up to an object or the top, then goes on from each instance of that
  // object. Only objects are remembered, so an instance that holds two instances of one object is
  // handed to `use` twice; `use` must bear repeats.
  template <class Use>
  void up_from(HierarchyNode *node, Use &&use) {
    for (; node && !node->is_object(); node = static_cast<Instance *>(node)->parent) use(*node);
    if (!node || !visited_.insert(node).second) return;
    use(*node);
    for (Instance *instance : static_cast<Object *>(node)->instances) up_from(instance, use);
  }

 private:
  std::unordered_set<const HierarchyNode *> visited_;
};

/// Calls use(instance) for the instances whose paths may lead through a node.
template <class Use>
void for_each_through(const HierarchyNode &node, Use use) {
  std::vector<const HierarchyNode *> pending = {&node};
  std::unordered_set<const HierarchyNode *> objects;
  // A master shared by many instances is entered once, as what lies below it is the same each
  // time. One without children leads nowhere.
  const auto add_object = [&](const Object *object) {
    if (object && !object->children.empty() && objects.insert(object).second) {
      pending.push_back(object);
    }
  };
  // An object's own instances come before it in a path, so the descent below would not meet them.
  if (node.is_object()) {
    for (const Instance *instance : static_cast<const Object &>(node).instances) use(*instance);
  }
  while (!pending.empty()) {
    const HierarchyNode *next = pending.back();
    pending.pop_back();
    pending.insert(pending.end(), next->children.begin(), next->children.end());
    if (next->is_object()) continue;
    const auto &instance = static_cast<const Instance &>(*next);
    use(instance);
    add_object(instance.master);
  }
}

template <class Use>
void for_each_mesh(const Object &object, Use use) {
  for (const auto &primitive : object.primitives) {
    if (primitive->kind == tok::INDEXEDPOLYGONS)
      use(static_cast<IndexedPolygons &>(*primitive).mesh);
  }
}

}  // namespace

void PickCandidates::add(std::span<HierarchyNode *const> path) {
  path = path.first(picked_depth(path) + 1);
  // Two hits with the same end count once, and the first path stays even if the second led through
  // another instance of a master.
  if (ends_.insert(path.back()).second) paths_.emplace_back(path.begin(), path.end());
}

// --- an element ---------------------------------------------------------------------------------

PickElement::PickElement(const PickPath &path) : QvPickElement{} {
  selected = is_new = 1;
  follow(path);
}

// Entry 0 stays blank. The last node has to be an instance, since its master gives the object
// name.
void PickElement::follow(const PickPath &path) {
  depth = static_cast<QdShort>(path.size() - 1);
  names_.resize(path.size());
  kinds_.resize(path.size());
  for (size_t i = 1; i < path.size(); ++i) {
    names_[i] = path[i]->name;
    kinds_[i] = path[i]->is_object() ? qk_object : qk_instance;
  }
  const auto &instance = static_cast<const Instance &>(*path.back());
  if (instance.master) object_name_ = instance.master->name;
  publish();
}

// The base struct shows hosts plain pointers into the strings held here. Assigning a name can move
// its characters, so each change of names must end with this call.
void PickElement::publish() {
  name_pointers_.assign(names_.size(), nullptr);
  for (size_t i = 1; i < names_.size(); ++i) name_pointers_[i] = names_[i].c_str();
  path_names = name_pointers_.data();
  path_kinds = kinds_.data();
  instance_name = name_pointers_.back();
  object_name = object_name_.empty() ? nullptr : object_name_.c_str();
}

/// An instance is in one place only, which may be another one than it was picked at, unless it
/// belongs to an object that has several.
bool PickElement::is_at(const PickPath &path) const {
  if (names_.back() != path.back()->name) return false;
  if (std::none_of(path.begin() + 1, path.end(), [](auto *node) { return node->is_object(); })) {
    return true;
  }
  // With an object on the way, one end name stands for several places, so the whole path must
  // match. For "world", "a", "part", "x" against "world", "b", "part", "x" the loop fails at entry
  // 2.
  if (names_.size() != path.size()) return false;
  for (size_t i = path.size() - 1; i > 0; --i) {
    if (names_[i] != path[i]->name) return false;
  }
  return true;
}

void PickElement::rename(QdToken kind, std::string_view old_name, std::string_view new_name) {
  for (size_t i = 1; i < names_.size(); ++i) {
    // An instance and an object may share a name, so the kind decides as well.
    if (kinds_[i] == kind && names_[i] == old_name) names_[i] = new_name;
  }
  if (kind == qk_object && object_name_ == old_name) object_name_ = new_name;
  publish();
}

// --- the list -----------------------------------------------------------------------------------

void PickList::reset() {
  elements_.clear();
  by_name_.clear();
  // This also clears the head of the chain, whose elements are gone by now.
  info = {};
  info.type = qk_instance;
  info.select_mode = qk_toggle;
  info.hierarchy_mode = qk_tree;
  info.all_inside = 1;
}

PickElement &PickList::add(const PickPath &path) {
  // Taken before the new element goes in, as back() would then be the new one itself.
  PickElement *const last = elements_.empty() ? nullptr : &elements_.back();
  PickElement &element = elements_.emplace_back(path);
  (last ? last->next : info.elements) = &element;
  by_name_.emplace(element.instance_name, std::prev(elements_.end()));
  return element;
}

PickList::Place PickList::erase(Place element) {
  // Several elements can share an instance name, so the entry is told by its iterator. The lookup
  // needs instance_name to equal the key, which rename() sees to.
  const auto [first, last] = by_name_.equal_range(element->instance_name);
  by_name_.erase(
      std::find_if(first, last, [&](const auto &entry) { return entry.second == element; }));
  (element == elements_.begin() ? info.elements : std::prev(element)->next) = element->next;
  return elements_.erase(element);
}

// The element stays in the list with its reason for hosts to read, until prune() takes it out.
void PickList::unselect(PickElement &element, uint16_t reason) {
  element.selected = 0;
  element.state = reason;
  if (Instance *instance = g_scene->instances.find(element.instance_name)) {
    instance->selected = false;
  }
}

bool PickList::is_stale(const PickElement &element) const {
  const Instance *instance = g_scene->instances.find(element.instance_name);
  return !element.selected || !instance || instance->hidden;
}

void PickList::prune() {
  for (auto element = elements_.begin(); element != elements_.end();) {
    if (is_stale(*element)) {
      // A hidden instance still carries its mark, which has to be cleared before the element goes.
      if (element->selected) unselect(*element, QV_UNPICKED_ITSELF);
      element = erase(element);
    } else {
      element->is_new = element->changed = 0;
      ++element;
    }
  }
}

void PickList::unselect_all(bool release) {
  for (Instance &instance : g_scene->instances) instance.selected = false;
  for (const Object &object : g_scene->objects) {
    for_each_mesh(object, [&](Mesh &mesh) {
      // Zeroed marks keep their number, so that a pick can set them by index; an empty array reads
      // as nothing picked.
      if (release) {
        mesh.selected = {};
      } else {
        std::ranges::fill(mesh.selected, 0);
      }
    });
  }
  for (PickElement &element : elements_) {
    if (!element.selected) continue;
    element.selected = 0;
    element.state = QV_UNPICKED_ALL;
    element.changed = 1;
  }
}

// With "car" picked and "wheel" found below it, select leaves the list alone, toggle swaps "car"
// for "wheel", and any other mode unselects "car" and adds nothing.
void PickList::merge(const PickCandidates &found) {
  const bool selects = info.select_mode == qk_select, toggles = info.select_mode == qk_toggle;
  // What lies below another candidate goes with it, and what lies below one was picked before.
  std::unordered_map<const HierarchyNode *, std::vector<PickElement *>> picked_below;
  // Files each element under the candidates above it. This has to be done before the loop below
  // adds elements, so that it holds earlier picks only.
  for (PickElement &element : elements_) {
    Instance *const instance = g_scene->instances.find(element.instance_name);
    Climb().up_from(instance, [&](HierarchyNode &node) {
      if (&node != instance && found.contains(&node)) picked_below[&node].push_back(&element);
    });
  }

  bool added = false;
  for (const PickPath &path : std::views::reverse(found.paths())) {
    auto &instance = static_cast<Instance &>(*path.back());
    std::vector<PickElement *> around;
    bool is_inner = false;
    Climb().up_from(&instance, [&](HierarchyNode &node) {
      is_inner |= &node != &instance && found.contains(&node);
      if (!node.is_object()) {
        for_each_of(node.name, [&](PickElement &element) { around.push_back(&element); });
      }
    });
    if (is_inner) continue;

    bool covered = false;
    for (PickElement *element : around) {
      // A place found again stays picked in select mode and is unselected in the others. Either
      // way it counts as covered, so it gets no second element.
      if (element->is_at(path)) {
        covered = true;
        element->follow(path);
        if (!selects) {
          unselect(*element, QV_UNPICKED_ITSELF);
        } else if (info.method == qk_bysurfacename) {
          element->changed = 1;
        }
      } else if (selects) {
        covered = true;
      } else {
        unselect(*element, toggles ? QV_UNPICKED_FOR_INNER : QV_UNPICKED_BY_INNER);
        covered |= !toggles;
      }
    }
    // Selecting "car" while "wheel" is picked unselects "wheel" here and then adds "car", which
    // includes it.
    for (PickElement *element : picked_below[&instance]) {
      unselect(*element, selects || toggles ? QV_UNPICKED_ITSELF : QV_UNPICKED_BY_ENCLOSING);
    }
    if (covered || !(selects || toggles)) continue;
    add(path);
    instance.selected = true;
    added = true;
  }

  const bool replaces = info.method == qk_byinstancename || info.method == qk_byrayintersect ||
                        info.method == qk_bywindow;
  // A pick that only unselected something leaves the former elements alone. Otherwise is_new tells
  // the fresh ones from those to be replaced.
  if (!added || info.multiselect || !replaces) return;
  for (PickElement &element : elements_) {
    if (element.selected && !element.is_new) unselect(element, QV_UNPICKED_BY_NEXT);
  }
}

PickElement &PickList::polygons_changed_at(const PickPath &path) {
  PickElement *found = nullptr;
  for_each_of(path.back()->name, [&](PickElement &element) {
    if (element.is_at(path)) found = &element;
  });
  if (found) {
    found->follow(path);
  } else {
    found = &add(path);
  }
  found->changed = 1;
  return *found;
}

void PickList::count() {
  // These are still the figures of the last call. Comparing them catches a list that only shrank:
  // one unselected element then and none now sets unselection_changed.
  const QdInt selected_before = info.num_selected, unselected_before = info.num_unselected;
  bool any_new = false, any_changed = false;
  info.num_selected = info.num_unselected = 0;
  for (const PickElement &element : elements_) {
    ++(element.selected ? info.num_selected : info.num_unselected);
    any_new |= element.is_new;
    any_changed |= element.changed;
  }
  if (info.type == qk_polygon) {
    info.selection_changed = info.unselection_changed = any_changed;
    return;
  }
  // Before the pick, all elements were selected.
  const bool any_unselected = info.num_unselected > 0;
  info.selection_changed = any_new || any_unselected || info.num_selected != selected_before;
  info.unselection_changed = any_unselected || info.num_unselected != unselected_before;
}

void PickList::rename(const HierarchyNode &node, std::string_view new_name) {
  if (elements_.empty()) return;
  const QdToken kind = node.is_object() ? qk_object : qk_instance;
  for_each_through(node, [&](const Instance &instance) {
    for_each_of(instance.name,
                [&](PickElement &element) { element.rename(kind, node.name, new_name); });
  });
  // The index is keyed by instance names alone. Its keys change only now, because the loop above
  // still looks elements up by the old name; left as they were, erase() would miss its entry.
  if (node.is_object()) return;
  while (auto entry = by_name_.extract(node.name)) {
    entry.key() = new_name;
    by_name_.insert(std::move(entry));
  }
}

void PickList::remove(std::string_view instance_name) {
  // Looked up anew each time, as erase() takes the found entry out of the index.
  for (auto found = by_name_.end();
       (found = by_name_.find(std::string(instance_name))) != by_name_.end();) {
    erase(found->second);
  }
}

// --- for others ---------------------------------------------------------------------------------

PickList &pick_list() {
  // The scene owns both the list and the hook, so the hook holds a plain pointer. Through it,
  // elements go when their instance does.
  if (!g_scene->picks) {
    g_scene->picks = std::make_shared<PickList>();
    g_scene->instance_goes = [list = g_scene->picks.get()](const Instance &instance) {
      list->remove(instance.name);
    };
  }
  return *g_scene->picks;
}

bool picks_polygons() {
  return pick_list().info.type == qk_polygon;
}

bool is_changed_selection(const WalkState &state) {
  bool changed = false;
  // Objects are skipped since the index knows instance names only. The first change found ends the
  // climb.
  for (int depth = state.depth; depth > 0 && !changed; --depth) {
    if (state.nodes[depth]->is_object()) continue;
    pick_list().for_each_of(state.nodes[depth]->name,
                            [&](const PickElement &element) { changed |= element.is_changed(); });
  }
  return changed;
}

bool is_in_pick_list(const HierarchyNode &node) {
  bool selected = false;
  if (!node.is_object()) {
    pick_list().for_each_of(node.name,
                            [&](const PickElement &element) { selected |= element.selected; });
  }
  return selected;
}

void pick_instance_moved(Instance &instance, bool was_in_selection, bool is_in_selection) {
  if (picks_polygons() || !was_in_selection || !is_in_selection || !instance.selected) return;
  instance.selected = false;
  pick_list().for_each_of(instance.name, [](PickElement &element) {
    pick_list().unselect(element, QV_UNPICKED_ITSELF);
  });
}

bool has_picked_polygons(const Object &object) {
  bool picked = false;
  for_each_mesh(object, [&](const Mesh &mesh) {
    picked |= std::ranges::any_of(mesh.selected, [](uint8_t flag) { return flag != 0; });
  });
  return picked;
}

}  // namespace qv
