// The walk of a render pass: which instances and primitives are drawn, with which matrices and
// surfaces.
#include <algorithm>

#include "geometry/line.h"
#include "materials/environment_maps.h"
#include "render/clip.h"
#include "render/custom.h"
#include "render/methods.h"
#include "render/view.h"
#include "scene/scene.h"

namespace qv {
namespace {

void use_matrix(const QdMatrix &to_world) {
  g_pass.object_to_world = to_world;
  matrix_invert(to_world, g_pass.world_to_object);
  set_instance_view_matrices(g_pass.object_to_world, g_pass.world_to_object);
  if (g_pass.traits->code == tok::CUSTOM) g_udr_request.instance_matrix = to_world;
}

/// True for surfaces whose polygons reach out of the box that their primitive has.
bool grows_geometry(const Surface_Type *surface) {
  const QvRenderModelParams *model =
      surface && surface->render_model ? &*surface->render_model : nullptr;
  return model && (model->extrude.enabled || model->fake_shadow.enabled);
}

bool is_surface_switch(const QvPrimitiveEntry &primitive) {
  return primitive.kind == tok::SURFACE;
}

/// True when the pass leaves the instance out, wherever it is.
bool is_left_out(const QvInstance &instance, const QvWalkState &state) {
  if (!instance.shows_geometry() || state.hidden) return true;
  if (g_pass.selected_only && !picks_polygons() && !state.in_selection) return true;
  if (g_pass.changed_only && !is_changed_selection(state)) return true;
  return instance.left_out_of_maps && is_left_out_of_current_map(instance);
}

/// Draws the primitives of one instance.
class InstanceRenderer {
 public:
  explicit InstanceRenderer(const QvWalkState &state)
      : state_(state), object_(*g_pass.instance->master), surface_(state.surface) {}

  void run() {
    use_matrix(state_.world_matrix());
    tests_boxes_ = g_pass.clips && qv_current_scene->opt.boundingbox_clipping &&
                   (!is(tok::CUSTOM) || g_udr_request.clip_test_wanted);
    box_ = object_.bounding_box;
    grows_ = grows_geometry(surface_) || std::ranges::any_of(object_.primitives, [](const auto &p) {
               return is_surface_switch(*p) &&
                      grows_geometry(static_cast<const SurfaceSwitch &>(*p).surface.get());
             });
    if (box_ && !is_in_view()) return;
    if (box_ && shows_boxes()) {
      setup_surface_for_render(*surface_);
      render_bbox_only(*box_);
      return;
    }
    if (is(tok::CUSTOM)) custom_renderer_instance(*g_pass.instance);

    bool own_matrix = false;
    for (const auto &primitive : object_.primitives) {
      if (is_surface_switch(*primitive)) {
        const SurfaceRef &next = static_cast<const SurfaceSwitch &>(*primitive).surface;
        if (next) surface_ = next.get();
        continue;
      }
      if (primitive->matrix) {
        use_matrix(matrix_multiply(*primitive->matrix, state_.world_matrix()));
      } else if (own_matrix) {
        use_matrix(state_.world_matrix());
      }
      own_matrix = primitive->matrix.has_value();
      render(*primitive);
    }
  }

 private:
  static bool is(Code method) { return g_pass.traits->code == method; }
  static bool shows_boxes() {
    return is(tok::WIREFRAME) && qv_current_scene->opt.show_bounding_boxes;
  }

  /// Also notes whether clipping can be spared.
  bool is_in_view() {
    g_pass.inside_view = false;
    if (!tests_boxes_ || !box_ || grows_) return true;
    const Inside place = bbox_clip_test(*box_);
    g_pass.inside_view = place == Inside::wholly;
    return place != Inside::outside;
  }

  void render(QvPrimitiveEntry &primitive) {
    if (!object_.bounding_box) {
      box_ = tests_boxes_ || shows_boxes() ? primitive.bounds(true) : std::nullopt;
      if (!is_in_view()) return;
    }
    if (g_pass.selected_only && picks_polygons() && primitive.kind != tok::INDEXEDPOLYGONS) return;

    setup_surface_for_render(*surface_);
    if (box_ && shows_boxes()) {
      render_bbox_only(*box_);
    } else if (primitive.kind == tok::LINE) {
      if (is(tok::WIREFRAME)) render_line(static_cast<const Line &>(primitive));
    } else if (!is_deferred(primitive)) {
      primitive.render();
    }
  }

  bool is_deferred(QvPrimitiveEntry &primitive) {
    return box_ && !grows_ && qv_current_scene->opt.deferred && primitive.kind != tok::POLYGON &&
           g_pass.method && g_pass.method->defer(primitive, *box_);
  }

  static void render_line(const Line &line) {
    PipeArrays &arrays = pipe_reserve(2);
    arrays.vertices[0] = vector_to_point(line.from);
    arrays.vertices[1] = vector_to_point(line.to);
    QvPipePoly poly = init_pipe_poly(2);
    poly.closed = 0;
    render_polygon(poly);
  }

  const QvWalkState &state_;
  QvObject &object_;
  Surface_Type *surface_;
  std::optional<QvBoundingBox> box_;  ///< of the object, else of the primitive
  bool tests_boxes_ = false;
  bool grows_ = false;
};

}  // namespace

Walk render_instance_callback(QvWalkState &state) {
  auto &instance = static_cast<QvInstance &>(state.node());
  if (is_left_out(instance, state)) return Walk::go_on;
  g_pass.instance = &instance;
  g_pass.inherited_surface = state.surface;
  g_pass.in_selection = state.in_selection;
  g_pass.culled_side = culled_side_of(instance);
  g_pass.axes_wanted = false;
  InstanceRenderer(state).run();
  if (g_pass.axes_wanted) draw_selected_axes(state);
  return Walk::go_on;
}

Surface_Type *get_instance_surface(const QvInstance &instance) {
  if (instance.surface) return instance.surface.get();
  return instance.master ? instance.master->surface.get() : nullptr;
}

int culled_side_of(const QvInstance &instance) {
  const Code scene = qv_current_scene->opt.culling, own = instance.culling_override;
  const Code culling = own == tok::DISABLED ? scene : own;
  return culling == tok::BACK ? back_side() : culling == tok::FRONT ? -back_side() : 0;
}

int back_side() {
  const auto &invert = qv_current_scene->active_camera->settings.invert;
  return g_pass.mirrored || (invert && invert->enabled) ? -1 : 1;
}

}  // namespace qv
