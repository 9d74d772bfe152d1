/*
 * Drives a renderer that the host supplies as a callback: the steps of a pass become request
 * codes, sent with one shared record, request_. open() has to come first, since it loads the
 * host's two user words and the defaults that the host may overwrite. initialize() then starts
 * pass 1, instances and polygons follow, and end_pass() and begin_pass() alternate for as long as
 * the host keeps the pass count above the pass number. A refused request ends in a fatal report.
 */
#include "render/host_renderer.h"

#include <utility>

#include "core/library.h"
#include "core/report.h"
#include "render/pass.h"

namespace qv {

/// True when the host's renderer answers with success. An aborted render does not ask.
bool HostRenderer::call(uint16_t code) {
  SceneOptions::HostRenderer &host = g_scene->opt.custom;
  const auto callback = reinterpret_cast<QvCustomRendererCallback>(host.callback);
  if (!callback) return true;
  // Cleared before the call, so a callback that leaves the status alone counts as success.
  request_.status = 0;
  request_.code = code;
  callback(&g_render_state, &request_);
  // The user words go back into the options after each call, where the next open() picks them up.
  host.param1 = request_.user_word1;
  host.param2 = request_.user_word2;
  return request_.status == 0 || g_abort_in_progress;
}

void HostRenderer::send(uint16_t code) {
  if (!call(code)) {
    report(Severity::fatal, "ERR_UDR_REQUEST", "Send_CustomRenderer_Request()", code);
  }
}

void HostRenderer::describe_view() {
  request_.view_matrix = pass_.view.world_to_eye;
  request_.form_scale_x = pass_.size.x_scale;
  request_.form_scale_y = pass_.size.y_scale;
  if (pass_.size.is_area()) describe_area();
}

/// For the host, the camera's window shrinks to the area, whose middle lies on the line of sight.
void HostRenderer::describe_area() {
  PlacedCamera camera = pass_.camera;
  Camera::Settings &settings = camera.settings;
  const auto &[left, bottom, right, top] = window_part(settings, pass_.size, pass_.size.area());
  // If window_part() gives 0 to 1 in a window 2 wide, the scale is 0.5 and the jitter loses the
  // middle, 0.5.
  request_.form_scale_x = (right - left) / settings.window_width;
  request_.form_scale_y = (top - bottom) / settings.window_height;
  CameraJitter &jitter = require_jitter(settings);
  jitter.window_x -= (left + right) / 2;
  jitter.window_y -= (bottom + top) / 2;
  View view = pass_.view;
  view.look_through(camera, pass_.size, pass_.request.follow);
  request_.view_matrix = view.world_to_eye;
}

bool HostRenderer::open() {
  const SceneOptions::HostRenderer &host = g_scene->opt.custom;
  if (!host.callback) {
    report(Severity::error, "ERR_UDR_NO_CALLBACK", "open_pipeline()");
    return false;
  }
  request_.user_word1 = host.param1;
  request_.user_word2 = host.param2;
  request_.pass_count = 1;
  request_.clip_test_wanted = 1;
  // A size that the host leaves alone stays -1 and reaches size_wish() as such.
  request_.image_width = request_.image_height = -1;
  request_.pixel_aspect = -1;
  // Set before the request, so that shut_down() still reaches the host when the request fails.
  is_open_ = true;
  send(QV_UDR_OPEN);
  return true;
}

void HostRenderer::initialize() {
  request_.pass_number = 1;
  describe_view();
  if (pass_.options.display_mode != tok::POLYFILE) send(QV_UDR_INITIALIZE);
}

void HostRenderer::instance(const Instance &instance) {
  request_.instance_name = instance.name.c_str();
  const std::optional<BoundingBox> box = object_bounds(*instance.master);
  request_.bbox_min = box ? box->minimum : kNoBoxMinimum;
  request_.bbox_max = box ? box->maximum : -kNoBoxMinimum;
  request_.instance_matrix = pass_.pipeline.place().object_to_world;
  send(QV_UDR_INSTANCE);
}

void HostRenderer::polygon(QvPipePoly &polygon) {
  polygon.surface_name = pass_.pipeline.surface()->name.c_str();
  request_.inside_view = request_.clip_test_wanted && pass_.pipeline.is_inside_view();
  request_.polygon = &polygon;
  if (!call(QV_UDR_POLYGON)) {
    report(Severity::fatal, "ERR_UDR_POLYDATA", "process_poly_arrays()");
  }
}

bool HostRenderer::end_pass() {
  send(QV_UDR_END_PASS);
  return request_.pass_count > request_.pass_number;
}

void HostRenderer::begin_pass() {
  ++request_.pass_number;
  describe_view();
  send(QV_UDR_NEXT_PASS);
}

void HostRenderer::shut_down() {
  // The flag is cleared before the request goes out, so a second call sends nothing.
  if (std::exchange(is_open_, false)) send(QV_UDR_SHUT_DOWN);
}

}  // namespace qv
