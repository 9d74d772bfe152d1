/*
 * Passes a render on to a callback of the host, as a series of requests that share one global
 * record. Opening fills in defaults that the host may change, then come the first pass with its
 * instances and polygons, the end of the pass, perhaps further passes, and the shutdown. Each
 * request sets a code, calls the host and checks its status; a failure is reported as fatal.
 */
#include "render/custom.h"

#include <utility>

#include "core/library.h"
#include "core/report.h"
#include "image/device.h"
#include "render/pass.h"
#include "render/view.h"
#include "scene/scene.h"

namespace qv {

QvUdrRequest g_udr_request;

namespace {

bool g_is_open = false;

/// True when the host's renderer answers with success. An aborted render does not ask.
bool call_host(uint16_t code) {
  SceneOptions::HostRenderer &host = qv_current_scene->opt.custom;
  const auto callback = reinterpret_cast<QvCustomRendererCallback>(host.callback);
  if (!callback) return true;
  // Cleared before each call, so a host that leaves the status alone has succeeded.
  g_udr_request.status = 0;
  g_udr_request.code = code;
  callback(&qv_render_state, &g_udr_request);
  // The host's two words are kept in the scene options, from where the next open_custom_renderer()
  // loads them again.
  host.param1 = g_udr_request.user_word1;
  host.param2 = g_udr_request.user_word2;
  return g_udr_request.status == 0 || qv_abort_in_progress;
}

void Send_CustomRenderer_Request(uint16_t code) {
  if (!call_host(code)) {
    report(Severity::fatal, "ERR_UDR_REQUEST", "Send_CustomRenderer_Request()", code);
  }
}

void describe_view() {
  g_udr_request.view_matrix = g_view.world_to_eye;
  g_udr_request.form_scale_x = g_output_fit.x_scale;
  g_udr_request.form_scale_y = g_output_fit.y_scale;
}

}  // namespace

bool open_custom_renderer() {
  const SceneOptions::HostRenderer &host = qv_current_scene->opt.custom;
  g_udr_request = {};
  if (!host.callback) {
    report(Severity::error, "ERR_UDR_NO_CALLBACK", "open_pipeline()");
    return false;
  }
  g_udr_request.user_word1 = host.param1;
  g_udr_request.user_word2 = host.param2;
  // Defaults are set before the open request, so that the host can overwrite them in its answer.
  g_udr_request.pass_count = 1;
  g_udr_request.clip_test_wanted = 1;
  g_udr_request.image_width = g_udr_request.image_height = -1;
  g_udr_request.pixel_aspect = -1;
  // Set before the request, so that a shutdown during the host's answer still reaches the host.
  g_is_open = true;
  Send_CustomRenderer_Request(QV_UDR_OPEN);
  return true;
}

void Init_CustomRenderer_Callback() {
  g_udr_request.pass_number = 1;
  describe_view();
  Send_CustomRenderer_Request(QV_UDR_INITIALIZE);
}

void custom_renderer_instance(const QvInstance &instance) {
  g_udr_request.instance_name = instance.name.c_str();
  const std::optional<QvBoundingBox> box = object_bounds(*instance.master);
  // An object without bounds gets a minimum and a maximum of opposite sign from the same constant.
  g_udr_request.bbox_min = box ? box->minimum : kNoBoxMinimum;
  g_udr_request.bbox_max = box ? box->maximum : -kNoBoxMinimum;
  g_udr_request.instance_matrix = g_pass.object_to_world;
  Send_CustomRenderer_Request(QV_UDR_INSTANCE);
}

void custom_renderer_polygon(QvPipePoly &polygon) {
  polygon.surface_name = g_pass.surface->name.c_str();
  // A host that wants no clip test is always told 0 here, even for what is inside.
  g_udr_request.inside_view = g_udr_request.clip_test_wanted && g_pass.inside_view;
  // The record keeps this pointer after the call, but it is good only as long as the caller's
  // polygon.
  g_udr_request.polygon = &polygon;
  if (!call_host(QV_UDR_POLYGON)) {
    report(Severity::fatal, "ERR_UDR_POLYDATA", "process_poly_arrays()");
  }
}

bool end_custom_renderer_pass() {
  Send_CustomRenderer_Request(QV_UDR_END_PASS);
  // Read after the request, so the host may still raise the count while a pass ends. A count of 3
  // gives true after passes 1 and 2 and false after 3.
  return g_udr_request.pass_count > g_udr_request.pass_number;
}

void begin_custom_renderer_pass() {
  ++g_udr_request.pass_number;
  describe_view();
  Send_CustomRenderer_Request(QV_UDR_NEXT_PASS);
}

void Shutdown_CustomRenderer_Callback() {
  // The flag falls before the request goes out, so a second or nested call sends nothing.
  if (std::exchange(g_is_open, false)) Send_CustomRenderer_Request(QV_UDR_SHUT_DOWN);
}

}  // namespace qv
