/*
 * Runs a render pass from its request to the closed target. render_pass() opens a pass, lets a
 * function send the polygons and repeats that for as long as finish() asks for more; an exception
 * closes the pass and is thrown on. Passes can be nested: each one keeps the pass it interrupts
 * along with the global render state, and closing puts both back. Opening follows a fixed order,
 * since the size depends on the camera, the view on the size, and a host renderer may still change
 * the size.
 */
#include "render/pass.h"

#include <algorithm>
#include <utility>

#include "core/library.h"
#include "core/report.h"
#include "core/tokens.h"
#include "render/methods.h"
#include "render/raytrace.h"

namespace qv {

// The head of a chain: each open pass points to the one it interrupts through outer_.pass.
static RenderPass *g_innermost = nullptr;

RenderPass *running_pass() {
  return g_innermost;
}

// `options` refers into `request`, and the members after it read the options, so `request` has to
// stay declared first. `traits` may be null here; open() checks it before use.
RenderPass::RenderPass(PassRequest wanted)
    : request(std::move(wanted)),
      options(request.options),
      traits(find_method(options.render_level)),
      background(options, !(options.render_level == tok::WIREFRAME && options.fast_wireframe)),
      pipeline(*this) {}

// Keeps the global pointer from outliving the pass. Only the pointer is put back here; the render
// state is restored by close().
RenderPass::~RenderPass() {
  if (g_innermost == this) g_innermost = outer_.pass;
}

void RenderPass::put_out(int row, int frame_row, const QvRgba *line) {
  // The other methods ask the host while they work.
  if (!traits->has(MethodTraits::polls_each_polygon) &&
      check_user_interrupt(size.height - row, size.height)) {
    report(Severity::fatal, "FATAL_USER_ABORT", "DrawScanLine()");
  }
  if (target) target->row(row, frame_row, line);
}

// --- the beginning -------------------------------------------------------------------------------

bool RenderPass::open() {
  constexpr char kCaller[] = "open_pipeline()";
  const bool to_polygon_file = options.display_mode == tok::POLYFILE;
  const bool host_draws = options.render_level == tok::CUSTOM;
  // A method without `make` will do when the polygons go to a file or the host draws them, as
  // neither needs a method object.
  if (!traits || !(traits->make || to_polygon_file || host_draws)) {
    report(Severity::error, "ERR_RENDER_LEVEL", kCaller, token_to_word(options.render_level));
    return false;
  }
  // Set before anything that may report, since close() skips most of its work for a pass that is
  // not open.
  open_ = true;
  begin();
  // The state is saved before start_render_state() sets it up for this pass.
  outer_ = {std::exchange(g_innermost, this), g_render_state};
  g_scene->pass_method = options.render_level;
  if (!is_quiet()) report(Severity::info, "INFO_PIPELINE_OPEN", kCaller);
  start_statistics(statistics, outer_.pass == nullptr);
  // Has to come before open_target(), where a host may still switch `textured` off.
  choose_contents();
  place_camera();
  size = size_rules().decide();
  start_render_state(size, options.render_level, options.fast_wireframe);
  if (!open_target()) {
    close();
    return false;
  }
  set_up_view();
  pipeline.open(wants_vertex_attributes_);
  pipeline.set_surface(g_scene->surfaces.front());
  if (host) host->initialize();
  if (traits->make && !to_polygon_file) method = traits->make(*this);

  const bool in_rows = traits->has(MethodTraits::scans_rows);
  // Methods that do not scan rows give -1 for both row numbers.
  notify_user_interrupt(1, in_rows ? 0 : -1, in_rows ? size.height : -1);
  return true;
}

/// What the pass asks of primitives and surfaces.
void RenderPass::choose_contents() {
  const bool wireframe = options.render_level == tok::WIREFRAME;
  const bool to_polygon_file = options.display_mode == tok::POLYFILE;
  clips = !traits->has(MethodTraits::background_only) &&
          !(wireframe && !options.clipping && !options.boundingbox_clipping);
  wants_vertex_attributes_ = to_polygon_file || traits->has(MethodTraits::vertex_attributes) ||
                             (wireframe && (options.show_normals || options.show_tangents));
  // The z-buffer looks textures up only where it shades pixel by pixel.
  const bool method_textures =
      traits->has(MethodTraits::textures) &&
      (options.render_level != tok::ZBUFFER || options.shading == tok::SMOOTH_SHADING);
  // A shadow map takes textures even with `texturing` off; all it needs is that the scene has
  // some.
  textured =
      !g_scene->textures.empty() && (options.render_level == tok::SHADOWMAP ||
                                     (options.texturing && (to_polygon_file || method_textures)));
}

void RenderPass::place_camera() {
  const Camera &active = *g_scene->active_camera;
  // The request's settings win over those of the active camera, but the name is the active
  // camera's in both cases.
  camera = {active.name, request.camera.value_or(active.settings), request.follow};
  if (options.render_level == tok::SHADOWMAP) camera.settings.drt.reset();
}

bool RenderPass::open_target() {
  if (options.render_level == tok::CUSTOM) {
    host = std::make_unique<HostRenderer>(*this);
    if (!host->open()) return false;
    // The host can decline textures but cannot switch them on against choose_contents().
    textured &= host->request().texture_wanted != 0;
    size = size_rules().decide(host->size_wish());
    publish_image_size(size);
    if (!host->request().device_output) return true;
  }
  // Moves the target out of the request, so a pass can be opened only once with it.
  target = std::move(request.target);
  if (!target && options.render_level != tok::SHADOWMAP) target = make_device_target();
  // Set before the target is opened, so close() also closes a target whose opening failed.
  target_open_ = target != nullptr;
  return !target || target->open(*this);
}

void RenderPass::set_up_view() {
  const MirrorPlane *mirror = request.mirror ? &*request.mirror : nullptr;
  view = last_view();
  // Lights are placed only when look_through() returns true, and only for methods that have
  // lights.
  if (view.look_through(camera, size, request.follow, mirror)) {
    if (traits->has(MethodTraits::has_lights)) lights.place(view, request.follow, options);
  }
  view.project_into(camera.settings, size);
  background.look_through(camera.settings, size, view);
  if (!clips) return;
  volume.set_window(camera.settings, size);
  if (mirror) volume.add_mirror(*mirror, view);
  if (size.is_area()) look_at_area();
}

/// With some pixels around, for the filters reach across its border.
void RenderPass::look_at_area() {
  constexpr int kMargin = 3;
  volume.look_at(window_part(camera.settings, size, size.area(kMargin)), false);
}

// --- the end -------------------------------------------------------------------------------------

bool RenderPass::finish() {
  // The axes go through the pipeline like other lines, so they are drawn before the pass is
  // closed.
  if (options.render_level == tok::WIREFRAME && options.axes) draw_world_axes();
  if (host) {
    // On true the pass stays open and the caller sends all polygons again, now for the new view.
    if (host->end_pass()) {
      // The host may have moved the camera.
      place_camera();
      set_up_view();
      host->begin_pass();
      return true;
    }
  } else if (method) {
    statistics.scan_clock.start();
    method->finish();
    statistics.scan_clock.stop();
  }
  close();
  return false;
}

/// One line for each axis of the world.
void RenderPass::draw_world_axes() {
  Surface surface("axes");
  pipeline.set_surface(surface);
  pipeline.stand_at(kIdentity);
  pipeline.set_inside_view(false);
  const QvRgba white = {1, 1, 1, 1};
  const float length = options.axes_scale;
  for (const QdVector &end : {QdVector{length, 0, 0}, {0, length, 0}, {0, 0, length}}) {
    pipeline.draw_line({}, end, &white);
  }
}

/// Ends the pass, whatever state it is in. The abort that a report here leads to does what is left.
void RenderPass::close() {
  // The flag is cleared first: if a report in this block aborts the pass, the second call of
  // close() skips the block.
  if (std::exchange(working_, false)) {
    record_statistics(*this);
    remember_view(view, pipeline.primitive_view());
    method.reset();
  }
  if (target_open_) target->close();
  target_open_ = false;
  if (host) host->shut_down();
  if (!open_) return;
  if (g_abort_in_progress && options.render_level == tok::RAYTRACE) free_raytrace_data();
  pipeline.release();
  // Marked as told before the host is called, so a further close() does not tell it again.
  if (!std::exchange(host_knows_end_, true)) notify_user_interrupt(2, -1, -1);
  open_ = false;
  end();
  return_to_outer_pass();
  if (!is_quiet()) report(Severity::info, "INFO_PIPELINE_CLOSED", "close_pipeline()");
}

void RenderPass::return_to_outer_pass() {
  g_innermost = outer_.pass;
  g_scene->pass_method = Code{tok::DISABLED};
  if (!outer_.pass) return;
  g_scene->pass_method = outer_.pass->options.render_level;
  // A request to abort made during the inner pass must survive the return to the older state, or
  // the outer pass would carry on.
  const QdInt aborting = g_render_state.abort_request;
  g_render_state = outer_.state;
  g_render_state.abort_request = aborting;
  publish_image_size(outer_.pass->size);
}

void RenderPass::abort() {
  close();
}

// --- a whole pass --------------------------------------------------------------------------------

namespace {

void draw_tree(RenderPass &pass) {
  // Ray tracing gets no polygons from the walk; render_pass() has prepared its data from the same
  // subset.
  if (pass.options.render_level == tok::RAYTRACE) return;
  walk_tree([&](WalkState &state) { return draw_instance(pass, state); },
            {.subset = pass.request.subset});
}

}  // namespace

bool render_pass(PassRequest request, const std::function<void(RenderPass &)> &draw) {
  const RunningRender running;
  const Kept pass(std::make_unique<RenderPass>(std::move(request)));
  bool opened = false;
  try {
    opened = pass->open();
    if (opened) {
      do {
        draw(*pass);
      } while (pass->finish());
    }
  } catch (...) {
    // An abort may have closed the pass already, and then only the exception is passed on.
    if (pass->is_open()) {
      const AbortMark mark;
      pass->abort();
    }
    throw;
  }
  return opened;
}

bool render_pass(PassRequest request) {
  // Has to come before the request is moved away in the next line.
  if (request.options.render_level == tok::RAYTRACE) prepare_raytrace(request.subset);
  return render_pass(std::move(request), draw_tree);
}

}  // namespace qv
