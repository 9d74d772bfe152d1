// The beginning and the end of a render pass.
#include <utility>

#include "core/library.h"
#include "core/report.h"
#include "image/device.h"
#include "materials/environment_maps.h"
#include "render/clip.h"
#include "render/custom.h"
#include "render/display_area.h"
#include "render/methods.h"
#include "render/pipeline_dump.h"
#include "render/raytrace.h"
#include "render/shadow_map.h"
#include "render/stages.h"
#include "render/statistics.h"
#include "render/view.h"
#include "scene/scene.h"

namespace qv {

// The one pass there is. `open` tells whether it runs, and `traits` is null outside it, so the
// helpers below that read `traits` may be called only between open_pipeline and the reset in
// release_pass.
RenderPass g_pass;

namespace {

// For CUSTOM the answer comes from the host's request, which is why open_pipeline calls
// open_custom_renderer before it asks here.
bool uses_device() {
  switch (g_pass.traits->code) {
    case tok::SHADOWMAP:
      return false;
    case tok::CUSTOM:
      return g_udr_request.device_output;
    default:
      return true;
  }
}

/// What the pass asks of primitives and surfaces.
void choose_contents() {
  const QvScene &scene = *qv_current_scene;
  const SceneOptions &opt = scene.opt;
  const MethodTraits &method = *g_pass.traits;
  const bool wireframe = method.code == tok::WIREFRAME;
  const bool to_polygon_file = opt.display_mode == tok::POLYFILE;

  // A wireframe with both kinds of clipping switched off is the one projecting case that skips
  // clipping. set_up_view reads this flag, so it has to be chosen first.
  g_pass.clips = !method.has(MethodTraits::background_only) &&
                 !(wireframe && !opt.clipping && !opt.boundingbox_clipping);
  g_pass.renderer_shades = method.has(MethodTraits::takes_lit_colours);
  g_pipe_wants = {};
  // A polygon file gets normals and colours whatever the method, since the polygons themselves are
  // the result. A wireframe needs them only to draw normals or tangents.
  g_pipe_wants.vertex_attributes = to_polygon_file || method.has(MethodTraits::vertex_attributes) ||
                                   (wireframe && (opt.show_normals || opt.show_tangents));
  // The z-buffer looks textures up only where it shades pixel by pixel.
  const bool method_textures = method.has(MethodTraits::textures) &&
                               (method.code != tok::ZBUFFER || opt.shading == tok::SMOOTH_SHADING);
  // A shadow map takes textures even while texturing is switched off. The other methods need the
  // option as well, and nothing is textured when the scene has no textures.
  g_pass.textured =
      !scene.textures.empty() &&
      (method.code == tok::SHADOWMAP || (opt.texturing && (to_polygon_file || method_textures)));
}

EyeOptions eye_options(Follow follow) {
  const bool shows_surfaces = g_pass.traits->code != tok::WIREFRAME;
  return {.follow = follow, .lights = shows_surfaces, .environment_maps = shows_surfaces};
}

void set_up_view(PassKind kind) {
  Camera_Type &camera = *qv_current_scene->active_camera;
  // Only a display pass follows the camera's own matrix; each other kind of pass follows its path.
  setup_eye(camera, eye_options(kind == PassKind::display ? Follow::own_matrix : Follow::path));
  setup_view_mapping(camera);
  if (g_pass.clips) setup_view_clipping();
}

/// One line per axis of the world, drawn at the end of a wireframe.
void draw_world_axes() {
  Surface_Type surface("axes");
  setup_surface_for_render(surface);
  // The ends of the axes are given in world coordinates, so object space is made equal to world
  // space for them.
  g_pass.object_to_world = g_pass.world_to_object = kIdentity;
  set_instance_view_matrices(kIdentity, kIdentity);
  g_pass.inside_view = false;
  const float length = qv_current_scene->opt.axes_scale;
  for (const QvPoint &end : {QvPoint{length, 0, 0, 1}, {0, length, 0, 1}, {0, 0, length, 1}}) {
    PipeArrays &arrays = pipe_reserve(2);
    arrays.vertices[0] = {0, 0, 0, 1};
    arrays.vertices[1] = end;
    arrays.colours[0] = {1, 1, 1, 1};
    QvPipePoly line = init_pipe_poly(2);
    // A single colour serves both ends of the line, so only the first entry of the array is
    // filled.
    line.num_colours = 1;
    line.closed = 0;
    render_polygon(line);
  }
  // `surface` lives only in this function, so it must not stay the current one after the return.
  restore_current_surface(nullptr);
}

/// Takes the picture out of the method. True when the host's renderer wants another pass.
bool finish_method() {
  const QvScene &scene = *qv_current_scene;
  const MethodTraits &method = *g_pass.traits;
  // The axes are polygons like others and have to reach the method before its finish, which hands
  // the rows out.
  if (method.code == tok::WIREFRAME && scene.opt.axes && scene.devices_open) draw_world_axes();
  if (method.code == tok::CUSTOM) {
    // When the host wants another pass, the eye is set up anew and the pass stays open: true goes
    // up through close_pipeline, and release_pass is not reached.
    if (!end_custom_renderer_pass()) return false;
    setup_eye(*scene.active_camera, eye_options(Follow::path));
    begin_custom_renderer_pass();
    return true;
  }
  // There is no method when the polygons went to a file, so there is no picture to take out.
  if (!g_pass.method) return false;
  start_scan_clock();
  g_pass.method->finish();
  stop_scan_clock();
  return false;
}

/// Frees the pass and closes the device, whatever state they are in.
void release_pass() {
  const bool quiet = qv_current_scene->quiet;
  // The statistics are recorded first, as the method can no longer be asked for its counts once it
  // is destroyed.
  record_statistics();
  g_pass.method.reset();
  if (uses_device()) {
    flush_output_device();
    if (qv_current_scene->devices_open && qv_current_scene->opt.close_device) close_output_device();
  }
  Shutdown_CustomRenderer_Callback();
  // Saved across the reset of g_pass below. After an abort no further pass of the map follows, so
  // the flag is dropped then.
  bool mirrored = g_pass.mirrored;
  if (qv_abort_in_progress) {
    restore_display_area();
    remove_shadowmap_camera();
    restore_after_envmap();
    // `traits` is still needed here and in uses_device, so g_pass must not be cleared any earlier.
    if (g_pass.traits->code == tok::RAYTRACE) free_raytrace_data();
    mirrored = false;
  }
  g_pass = {};
  g_pass.mirrored = mirrored;  // it lasts for all passes of a map
  g_pipe_wants = {};
  choose_stages();
  free_pipeline_arrays();
  free_clip_buffers();
  close_pipe_dump();
  notify_user_interrupt(2, -1, -1);
  if (!quiet) report(Severity::info, "INFO_PIPELINE_CLOSED", "close_pipeline()");
}

// Returns false in all cases, so that open_pipeline can clean up and fail in one statement.
bool fail_to_open() {
  release_pass();
  return false;
}

}  // namespace

bool open_pipeline(PassKind kind) {
  constexpr char kCaller[] = "open_pipeline()";
  // A pass that was left open is thrown away first, because g_pass has room for only one.
  abandon_pass();
  End_SendPolyDataDirectlyToHost();
  QvScene &scene = *qv_current_scene;
  const SceneOptions &opt = scene.opt;
  const MethodTraits *method = find_method(opt.render_level);
  const bool to_polygon_file = opt.display_mode == tok::POLYFILE;
  const bool host_draws = opt.render_level == tok::CUSTOM;
  // A method without a maker passes only if nothing has to be made: when the polygons go to a file
  // or the host draws.
  if (!method || !(method->make || to_polygon_file || host_draws)) {
    report(Severity::error, "ERR_RENDER_LEVEL", kCaller, token_to_word(opt.render_level));
    return false;
  }

  // From here on a failure must go through fail_to_open, which undoes what has been begun.
  // `traits` has to be set before choose_contents and uses_device read it.
  g_pass.open = true;
  g_pass.traits = method;
  if (!scene.quiet) report(Severity::info, "INFO_PIPELINE_OPEN", kCaller);
  reset_statistics();
  choose_contents();
  init_output_resolution();
  scene.image_save_active = false;
  if (host_draws) {
    if (!open_custom_renderer()) return fail_to_open();
    // The host can only take textures away: if choose_contents found none to be used, its wish
    // does not bring them back.
    g_pass.textured &= g_udr_request.texture_wanted != 0;
    compute_output_resolution(nullptr, g_udr_request.image_width, g_udr_request.image_height,
                              g_udr_request.pixel_aspect);
  }
  if (uses_device() && !open_output_device()) return fail_to_open();

  set_up_view(kind);
  scene.random_seeds = {};
  setup_surface_for_render(scene.surfaces.front());
  open_pipe_dump();
  if (host_draws && !to_polygon_file) Init_CustomRenderer_Callback();
  // Made only once resolution, device, view and first surface are set up. With a polygon file no
  // method is made, and finish_method then has nothing to finish.
  if (method->make && !to_polygon_file) g_pass.method = method->make();

  const bool in_rows = method->has(MethodTraits::scans_rows);
  // Methods that work in rows announce the range from 0 to the image height; the others pass -1
  // for both numbers, as they have no progress in rows.
  notify_user_interrupt(1, in_rows ? 0 : -1, in_rows ? qv_render_state.y_resolution : -1);
  return true;
}

// True means that the pass is still open and the host's renderer wants the scene once more. During
// an abort the method is not finished, so its picture is discarded and only the cleaning up is
// done.
bool close_pipeline() {
  End_SendPolyDataDirectlyToHost();
  if (!g_pass.open) return false;
  if (!qv_abort_in_progress && finish_method()) return true;
  release_pass();
  return false;
}

void abandon_pass() {
  if (!g_pass.open) return;
  struct Abort {
    // The old value is put back when the function is left, so a call made during an abort does not
    // end that abort. The flag has to stand while close_pipeline runs, as that is what makes it
    // skip finish_method.
    bool before = std::exchange(qv_abort_in_progress, true);
    ~Abort() { qv_abort_in_progress = before; }
  } abort;
  close_pipeline();
}

}  // namespace qv
