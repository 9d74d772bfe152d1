// A scene owns everything that the host builds. The library works on the current one.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "core/scene_state.h"
#include "scene/hierarchy.h"
#include "scene/options.h"
#include "scene/output_driver.h"

namespace qv {

class Interpreter;
class PickList;
class UserData;

struct Scene : SceneState {
  Scene();
  ~Scene();

  Code render_method() const override {
    return pass_method != tok::DISABLED ? pass_method : opt.render_level;
  }
  void count_users() override;

  /// Change bits, which a script command hands to its host.
  enum : uint32_t {
    kScriptOpened = 0x1000,
    kHierarchyChanged = 0x2000,
    kTransformChanged = 0x4000,
    kInstanceChanged = 0x8000
  };

  const int32_t id;  ///< the handle that the host knows
  SceneOptions opt;
  uint32_t change_bits = 0;

  // Owners stand behind what they use, so that they go first.
  NamedList<ColourMap> colour_maps;
  std::vector<std::weak_ptr<TextureImage>> texture_images;  ///< those that mappings share
  NamedList<Texture> textures;
  NamedList<Surface> surfaces;  ///< the first is "default"
  NamedList<Object> objects;
  NamedList<Instance> instances;  ///< the first is "world"
  NamedList<Group> groups;
  NamedList<Light> lights;
  NamedList<Camera> cameras;
  NamedList<OutputDriver> output_drivers;

  Instance *world = nullptr;
  Camera *active_camera = nullptr;

  // The definition of a master object that is under way.
  Object *object_being_defined = nullptr;
  Primitive *current_primitive = nullptr;
  std::unique_ptr<Primitive> open_polygon;  ///< joins the object when it is complete
  int defined_primitives = 0;

  std::unique_ptr<UserData> user_data;
  std::shared_ptr<Interpreter> interpreter;  ///< of the command language; made when first needed
  std::shared_ptr<PickList> picks;           ///< likewise
  /// Told of each instance that goes: the pick list wants to know.
  std::function<void(const Instance &)> instance_goes = nullptr;

  bool devices_open = false;
  Code pass_method =
      tok::DISABLED;  ///< of the render pass under way, which may have options of its own
};

extern Scene *g_scene;

inline Code current_render_method() {
  return g_scene->render_method();
}

// What else goes with these changes, commands/scenes.h does.

/// Counts anew who uses the scene's surfaces, textures and colour maps.
void count_users(Scene &scene);

/// Creates a scene with its default entities and makes it current.
Scene &add_scene();
/// The handle of the newest scene; 0 when there is none.
int32_t newest_scene();
/// False once the scene is deleted: ids are never used again.
bool scene_exists(int32_t id);
/// Makes another scene current.
void select_scene(int32_t id);
/// Deletes a scene; the newest one left becomes current, if there is one.
void delete_scene(int32_t id);
/// Empties the current scene and creates its default entities anew. Options stay.
void reset_scene();

}  // namespace qv
