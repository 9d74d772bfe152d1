// Master objects, instances and groups, and the tree that instances form below "world".
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "core/maths.h"
#include "scene/bounding_box.h"
#include "scene/exceptions.h"
#include "scene/node.h"
#include "scene/primitive.h"
#include "scene/raytrace_data.h"
#include "scene/surface.h"
#include "scene/texture.h"

namespace qv {

struct Camera;
struct OutputDriver;
struct Instance;
struct Light;
struct Object;

/// The children of a node: instances of objects with primitives first, by name, then the others as
/// they were attached. An instance of an object without primitives is filed by its name too, and
/// counts as the first of the others from then on.
class ChildList {
 public:
  using iterator = RefList<Instance>::iterator;

  iterator begin() const { return all_.begin(); }
  iterator end() const { return all_.end(); }
  Instance *back() const { return *std::prev(end()); }
  bool empty() const { return all_.empty(); }
  size_t size() const { return all_.size(); }

  void add(Instance &child);
  void remove(Instance &child);
  void clear();
  /// Renames a child, which takes its new place among the sorted ones.
  void rename(Instance &child, std::string name);

 private:
  struct ByName {
    bool operator()(const Instance *a, const Instance *b) const;
  };

  iterator first_other() const;

  RefList<Instance> all_;
  std::set<Instance *, ByName> sorted_;  ///< the children in front of first_other()
};

/// The global axes, neither computed nor set yet.
inline constexpr QdAxes kInitialAxes = {kIdentity, 1, 0, 0, 1};

/// A node that can have children: an empty instance, or a master object without primitives.
struct HierarchyNode : Entity {
  HierarchyNode(Code kind, std::string name) : Entity(kind, std::move(name)) {}

  bool is_object() const { return kind == tok::OBJECT; }

  QdMatrix matrix = kIdentity;
  ChildList children;  ///< change it through attach_child and detach_child only
  SurfaceRef surface;
  std::unique_ptr<TextureProjection> projection;  ///< explicit texture projection
  bool opened = true;
  QdAxes axes = kInitialAxes;
};

/// A master object: a list of primitives.
struct Object : HierarchyNode {
  explicit Object(std::string name);

  std::vector<std::unique_ptr<Primitive>> primitives;  ///< in definition order
  RefList<Instance> instances;                         ///< in the order of their creation
  std::optional<BoundingBox> bounding_box;
};

/// The settings of one instance that are its own, not its master's.
struct InstanceAttributes {
  Code culling_override = tok::DISABLED;
  bool casts_shadows = true;
  bool shadowed = true;  ///< receives shadows
  bool hidden = false;
  bool inherit_hidden = false;
  std::vector<DisabledLight> disabled_lights;  ///< newest first
  AutoCubeMap auto_cube_map;
  AutoReflectMap auto_reflect_map;
};

struct Instance : HierarchyNode, InstanceAttributes {
  /// An instance of a master object, or without one an empty instance.
  Instance(std::string name, Object *master);
  ~Instance();

  /// An instance of an object with primitives.
  bool shows_geometry() const { return master && !master->primitives.empty(); }

  Object *const master;
  HierarchyNode *parent = nullptr;  ///< null while it is attached to none
  bool selected = false;            ///< picked
  bool left_out_of_maps = false;    ///< the automatic maps of some instances may leave it out
  std::unique_ptr<RaytraceData> raytrace;  ///< once prepared for ray tracing
};

/// A named collection of objects, instances and lights; an entity is in one group at most.
struct Group : Entity {
  explicit Group(std::string name) : Entity(tok::GROUP, std::move(name)) {}
  RefList<Entity> members;
};

// --- finding: null after a report ---------------------------------------------------------------

Object *find_object(std::string_view name);
Instance *find_instance(std::string_view name);
Group *find_group(std::string_view name);
Light *find_light(std::string_view name);
Camera *find_camera(std::string_view name);
Texture *find_texture(std::string_view name);
OutputDriver *find_output_driver(std::string_view name);

// --- creating: null after a report when the name is taken ---------------------------------------

/// A new master object, which becomes the one being defined.
Object *add_object(std::string_view name);
Object *create_null_object(std::string_view name);
Instance *add_instance(std::string_view object_name, std::string_view name);
Instance *create_null_instance(std::string_view name);

/// The box that an object was given, else the one around its primitives; nothing when none has one.
std::optional<BoundingBox> object_bounds(const Object &object);

/// Derives an object's local axes from its bounding box; with `force` also when they are valid.
void compute_object_axes(Object &object, bool force);

/// Appends a primitive to the object being defined and makes it the current one.
Primitive &add_primitive_entry(std::unique_ptr<Primitive> primitive);

template <class T, class... Args>
T &add_primitive(Args &&...args) {
  return static_cast<T &>(add_primitive_entry(std::make_unique<T>(std::forward<Args>(args)...)));
}

/// Makes a surface current for the primitives that follow in the object being defined.
void set_object_surface(Surface &surface);

// --- groups -------------------------------------------------------------------------------------

void append_to_group(Code kind, std::string_view group_name, std::string_view entity_name);
void delete_node_from_group(Code kind, std::string_view entity_name);
inline Group *group_of(const Entity &entity) {
  return entity.group;
}

/// True after a report when the scene has no groups, or no instances besides "world".
bool check_for_groups();
bool check_for_instances();

// --- the tree -----------------------------------------------------------------------------------

bool attach_child(Code parent_kind, std::string_view parent_name, std::string_view child_name);
bool detach_child(std::string_view child_name);

struct InstanceMove {
  Instance &instance;
  bool was_in_selection, is_in_selection;
};
/// Moves an instance so that its place in the world and its appearance stay. Nothing after a
/// report. Commands call reattach_instance, which tells the pick list.
std::optional<InstanceMove> move_instance(std::string_view child_name, std::string_view parent_name,
                                          Code parent_kind);

/// Attaches a camera to an empty instance; one that is attached already moves there.
void attach_camera(std::string_view camera, std::string_view instance);
void detach_camera(std::string_view camera);

/// Links a surface to an object or an instance; an empty name unlinks.
void link_node_surface(Code kind, std::string_view name, std::string_view surface_name);

void copy_instance(std::string_view source, std::string_view copy);
void copy_instance_children(std::string_view source, std::string_view destination);

// --- removing -----------------------------------------------------------------------------------

void remove_group(Group &group);
void delete_object(Object &object);
void delete_instance(Instance &instance);
/// Takes an entity out of its group; an empty group goes with its last member.
void remove_from_group(Entity &entity);

}  // namespace qv
