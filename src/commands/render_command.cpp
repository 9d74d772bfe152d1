// Qv_Render.
#include "commands/render.h"

#include <optional>

#include "core/args.h"
#include "core/library.h"
#include "core/memory.h"
#include "core/report.h"
#include "materials/textures.h"
#include "render/automatic_maps.h"
#include "render/shadow_map.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// Shadow maps and automatic maps show only where every pixel is shaded.
bool uses_maps(const SceneOptions &opt) {
  // Both conditions must hold: with a Z-buffer level but a shading other than smooth, no maps are
  // made.
  const bool shades_pixels = opt.render_level == tok::ZSCANLINE ||
                             opt.render_level == tok::PAINTERS || opt.render_level == tok::ZBUFFER;
  return shades_pixels && opt.shading == tok::SMOOTH_SHADING;
}

}  // namespace

void render(const RenderRequest &request) {
  // Lives until the function returns, so its scope takes in the maps as well as the picture and
  // its statistics.
  const RunningRender running;
  const SceneOptions &opt = g_scene->opt;
  retry_failed_images();
  // The maps come before the picture, which is to show them. Automatic maps need texturing
  // switched on besides their own option; shadow maps need only theirs.
  if (opt.shadows && uses_maps(opt)) render_shadow_maps();
  if (opt.compute_autoreflectmaps && opt.texturing && uses_maps(opt)) render_automatic_maps();

  // The first match wins and the rest is ignored: a request with both a crop window and an
  // instance draws the window of the whole view, not the instance alone.
  if (request.selected) {
    render_world_selected();
  } else if (request.crop) {
    // The span has a fixed length, so `crop` must point at four floats; the pointer alone cannot
    // show that it does.
    display_area(std::span<const float, 4>(request.crop, 4));
  } else if (request.changed_selection) {
    render_world_changed_selection();
  } else if (request.instance) {
    render_instance_subtree(request.instance);
  } else {
    render_world();
  }
  if (request.statistics) get_render_statistics(*request.statistics);
  heap_shrink();
}

namespace {

bool parse_area(Args &args, RenderRequest &request) {
  // The negative start value means that no ratio was given, which works because the loop lets only
  // ratios above zero through.
  float image_aspect = -1;  // demanded, but the picture knows its own
  while (!Args::is_marker(args.peek())) {
    QdToken part;
    if (!args.parse_token_list(part, {qk_imageaspectratio, qk_cropwindow})) return false;
    if (part == qk_cropwindow) {
      if (!args.parse_float_array(4, false, true, request.crop)) return false;
      continue;
    }
    if (!args.parse_float(image_aspect)) return false;
    // Written as a negation so that a NaN is refused along with zero and negative values.
    if (!(image_aspect > 0)) {
      report(Severity::error, "ERR_RENDER_AR_NZ", args.caller());
      return false;
    }
  }
  if (image_aspect < 0) {
    report(Severity::error, "ERR_RENDER_NO_AR", args.caller());
  } else if (!request.crop) {
    report(Severity::error, "ERR_RENDER_CROP", args.caller());
  } else {
    return true;
  }
  return false;
}

// Without a further word the whole selection is drawn. Any word that does follow has to be the one
// for changes, and then only `changed_selection` is set, so that render() takes the other branch.
bool parse_selected(Args &args, RenderRequest &request) {
  if (Args::is_marker(args.peek())) {
    request.selected = true;
    return true;
  }
  request.changed_selection = args.expect_token(qk_changed);
  return request.changed_selection;
}

/// False after a report: nothing is to be rendered.
bool parse_render_request(Args &args, RenderRequest &request) {
  while (const QdToken keyword = args.next_group()) {
    bool ok = false;
    switch (keyword_of(keyword)) {
      case kw_area:
        ok = parse_area(args, request);
        break;
      case kw_instance:
        ok = args.parse_handle_name(request.instance);
        break;
      case kw_selected:
        ok = parse_selected(args, request);
        break;
      case kw_statistics:
        ok = args.parse_pointer(request.statistics);
        break;
      default:
        // An unknown keyword does not spoil the request as long as it can be skipped. `continue`
        // passes over end_group(), which belongs to groups that were read.
        if (!args.skip_bad_token()) return false;
        continue;
    }
    if (!ok || !args.end_group()) return false;
  }
  // Leaving the loop is not yet success: the request counts only if the arguments really came to
  // their end.
  return args.ended();
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Render(QdToken what, ...) {
  COMMAND_ARGS(args, "Qv_Render()", what);
  // `what` is a named parameter and so not among the variable arguments. Put back in front, it is
  // read as the first group's keyword like those after it.
  args.prepend(what);
  api_entry_check(args.caller());
  if (refused_during_render(args.caller())) return;
  RenderRequest request;
  if (parse_render_request(args, request)) render(request);
}
