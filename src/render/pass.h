// A render pass: everything that a picture is made with, from its options to its last row.
//
//   render_pass({});                      the active camera's picture, on the output devices
//
//   PassRequest request;                  any other picture, also while one is made
//   request.camera = ...;
//   request.target = std::make_unique<MyTarget>(...);
//   request.leaves_out = [&](const Instance &instance) { return &instance == mirror; };
//   render_pass(std::move(request));
//
// Nothing in the scene is changed for a pass. What takes part in it gets it as a parameter.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "core/abortable.h"
#include "render/background.h"
#include "render/clip.h"
#include "render/finish.h"
#include "render/host_renderer.h"
#include "render/image_target.h"
#include "render/method.h"
#include "render/pass_lights.h"
#include "render/pipeline.h"
#include "render/statistics.h"
#include "render/view.h"
#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {

struct MethodTraits;

struct PassRequest {
  SceneOptions options = g_scene->opt;          ///< options.render_level is the method
  std::optional<Camera::Settings> camera = {};  ///< else the scene's active one
  Follow follow = Follow::path;
  /// Takes the picture. Null: the output devices, or for a shadow map nobody.
  std::unique_ptr<ImageTarget> target = nullptr;
  std::optional<MirrorPlane> mirror = {};  ///< the world is seen in it
  std::optional<Viewport> area = {};       ///< of the picture that is put out; else the whole

  /// For a shadow map: whose face the depths go to.
  struct {
    ShadowMap *map = nullptr;
    int face = 0;
  } shadow = {};

  // What is drawn.
  const Instance *subset = nullptr;  ///< with all below it; null: the whole tree
  bool selected_only = false, changed_only = false;
  std::function<bool(const Instance &)> leaves_out = nullptr;
};

class RenderPass : public Abortable {
 public:
  explicit RenderPass(PassRequest request);
  ~RenderPass() override;

  /// False after a report when there is no such method, or its target cannot be opened.
  bool open();
  /// All polygons have been sent: makes the picture. True when the host's own renderer wants the
  /// polygons once more.
  bool finish();
  void abort() override;
  bool is_open() const { return open_; }

  /// Hands a row to the target, from the top one down; null shows the background only. Rows count
  /// from 0 at the bottom. `frame_row` is the row of the whole picture: another one in field
  /// rendering, and where only an area is put out.
  void put_out(int row, int frame_row, const QvRgba *line);

  /// True when the pass tells the host nothing of its progress.
  bool is_quiet() const {
    return g_scene->quiet || options.render_level == tok::SHADOWMAP ||
           options.display_mode == tok::CUBICALENVMAP;
  }

  /// What decides about the size of its image.
  SizeRules size_rules() const { return {options, camera.settings, request.area}; }

  // --- what it is made with ----------------------------------------------------------------------

  PassRequest request;
  const SceneOptions &options;
  const MethodTraits *const traits;  ///< of the method; never null while the pass is open
  PlacedCamera camera;
  ImageSize size;
  View view;
  ViewVolume volume;
  bool clips = false;     ///< polygons are cut to the volume
  bool textured = false;  ///< texturing is active
  PassLights lights;
  Finishes finishes{*this};
  Background background;
  PassStatistics statistics;

  // --- the road of a polygon ---------------------------------------------------------------------

  Pipeline pipeline;
  std::unique_ptr<RenderMethod> method;
  std::unique_ptr<HostRenderer> host;   ///< in its place for the render level `custom`
  std::unique_ptr<ImageTarget> target;  ///< null: nobody takes the picture
  bool axes_wanted = false;  ///< an output driver has asked for the axes of the instance under way

 private:
  void choose_contents();
  void place_camera();
  bool open_target();
  void set_up_view();
  void look_at_area();
  void draw_world_axes();
  void close();
  void return_to_outer_pass();

  bool wants_vertex_attributes_ = false;

  /// The pass that this one interrupts, and what of it has to be put back.
  struct {
    RenderPass *pass = nullptr;
    QvRenderState state;
  } outer_;
  bool open_ = false, working_ = true, target_open_ = false, host_knows_end_ = false;
};

/// The innermost pass under way, null for none.
RenderPass *running_pass();

/// Renders a picture of the instance tree. False after a report when there is none.
bool render_pass(PassRequest request);
/// The same, but `draw` sends what is in it: as often as the method wants.
bool render_pass(PassRequest request, const std::function<void(RenderPass &)> &draw);

/// What the walk calls for each instance: draws it when it belongs to the pass and is in view.
Walk draw_instance(RenderPass &pass, WalkState &state);
/// Draws the axes of the instance, or of its parent, if they are selected.
void draw_selected_axes(RenderPass &pass, const WalkState &state);

/// The surface that an instance supplies: its own, or its master object's; null for none.
Surface *get_instance_surface(const Instance &instance);

// The script's `display`: instances with their own matrices only, without their children.
void display_all_with_show_check();
void display_instance(Instance &instance);
void display_group(const Group &group);

}  // namespace qv
