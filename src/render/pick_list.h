// What is picked in a scene: the list that hosts read, one element for each picked place in the
// tree. Picked polygons are marked in their meshes as well.
#pragma once

#include <list>
#include <span>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "quivex/render.h"
#include "scene/walk.h"

namespace qv {

struct Mesh;

/// The nodes from "world" to a picked one by their depth, as a walk gives them; entry 0 is not
/// used.
using PickPath = std::vector<HierarchyNode *>;

/// Places that an instance pick has found, each instance once and in the order they were found.
class PickCandidates {
 public:
  void add(std::span<HierarchyNode *const> path);
  bool contains(const HierarchyNode *node) const { return ends_.contains(node); }
  const std::vector<PickPath> &paths() const { return paths_; }

 private:
  std::vector<PickPath> paths_;
  std::unordered_set<const HierarchyNode *> ends_;
};

class PickElement : public QvPickElement {
 public:
  explicit PickElement(const PickPath &path);
  PickElement(const PickElement &) = delete;

  bool is_at(const PickPath &path) const;
  /// Takes the names of the path over.
  void follow(const PickPath &path);
  /// True when the last pick selected it, unselected it or changed its polygons.
  bool is_changed() const { return !selected || is_new || changed; }
  void rename(QdToken kind, std::string_view old_name, std::string_view new_name);

 private:
  void publish();

  std::vector<std::string> names_;
  std::vector<const char *> name_pointers_;
  std::vector<QdToken> kinds_;
  std::string object_name_;
};

class PickList {
 public:
  PickList() { reset(); }
  PickList(const PickList &) = delete;

  /// Drops all elements and puts the settings back.
  void reset();

  /// Drops unselected elements and those of instances that are gone or hidden. The others are
  /// neither new nor changed from then on.
  void prune();
  /// Unselects everything, polygons too. Their marks are released, or for a pick that sets others
  /// only cleared.
  void unselect_all(bool release);
  /// Selects or unselects what an instance pick has found, as the select mode says.
  void merge(const PickCandidates &found);
  /// The element of a place where polygons were picked; made when there is none.
  PickElement &polygons_changed_at(const PickPath &path);
  /// Counts the elements and notes whether the last pick changed anything.
  void count();

  void unselect(PickElement &element, uint16_t reason);
  /// To be called before an instance or an object gets another name.
  void rename(const HierarchyNode &node, std::string_view new_name);
  void remove(std::string_view instance_name);

  const std::list<PickElement> &elements() const { return elements_; }
  /// Calls use(element) for the elements that end at an instance of that name.
  template <class Use>
  void for_each_of(const std::string &instance_name, Use use) const {
    const auto [first, last] = by_name_.equal_range(instance_name);
    for (auto found = first; found != last; ++found) use(*found->second);
  }

  QvPickInfo info;

 private:
  using Place = std::list<PickElement>::iterator;

  PickElement &add(const PickPath &path);
  Place erase(Place element);
  bool is_stale(const PickElement &element) const;

  std::list<PickElement> elements_;
  std::unordered_multimap<std::string, Place> by_name_;
};

/// Of the current scene.
PickList &pick_list();

/// True while single polygons are picked rather than instances.
bool picks_polygons();
/// True when the last pick changed the instance or one above it.
bool is_changed_selection(const WalkState &state);
/// True when the node is an instance that is selected in the list.
bool is_in_pick_list(const HierarchyNode &node);

/// An instance has got another parent. Inside a selection it is not selected by itself any more.
void pick_instance_moved(Instance &instance, bool was_in_selection, bool is_in_selection);

/// True when some polygon of the object is picked.
bool has_picked_polygons(const Object &object);

/// The names of the surfaces that the picked instances and those below them have, and of those in
/// their master objects.
struct PickedSurfaces {
  std::vector<std::string> of_instances, of_objects;
};
PickedSurfaces picked_surfaces();

}  // namespace qv
