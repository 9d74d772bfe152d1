// A scene owns everything that the host builds. The library works on the current one.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/scene_state.h"
#include "scene/hierarchy.h"
#include "scene/options.h"
#include "scene/output_driver.h"

namespace qv {

class Interpreter;
class UserData;

struct QvScene : SceneState {
  QvScene();
  ~QvScene();

  Code render_method() const override { return opt.render_level; }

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
  NamedList<QvTextureParams> textures;
  NamedList<Surface_Type> surfaces;  ///< the first is "default"
  NamedList<QvObject> objects;
  NamedList<QvInstance> instances;  ///< the first is "world"
  NamedList<QvGroup> groups;
  NamedList<QvLight> lights;
  NamedList<Camera_Type> cameras;
  NamedList<OutputDriver> output_drivers;

  QvInstance *world = nullptr;
  Camera_Type *active_camera = nullptr;

  // The definition of a master object that is under way.
  QvObject *object_being_defined = nullptr;
  QvPrimitiveEntry *current_primitive = nullptr;
  std::unique_ptr<QvPrimitiveEntry> open_polygon;  ///< joins the object when it is complete
  int defined_primitives = 0;

  std::unique_ptr<UserData> user_data;
  std::shared_ptr<Interpreter> interpreter;  ///< of the command language; made when first needed

  bool image_save_active = false;
  bool devices_open = false;
};

extern QvScene *qv_current_scene;

inline Code current_render_method() {
  return qv_current_scene->opt.render_level;
}

// What else goes with these changes, commands/scenes.h does.

/// Creates a scene with its default entities and makes it current.
QvScene &Allocate_New_Scene();
/// The handle of the newest scene; 0 when there is none.
int32_t newest_scene();
/// False once the scene is deleted: ids are never used again.
bool scene_exists(int32_t id);
/// Makes another scene current.
void select_scene(int32_t id);
/// Deletes a scene; the newest one left becomes current, if there is one.
void QV_Delete_Scene(int32_t id);
/// Empties the current scene and creates its default entities anew. Options stay.
void reset_scene();

}  // namespace qv
