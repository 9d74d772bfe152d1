// The walk of a render pass: which instances and primitives are drawn, with which matrices and
// surfaces.
#include <algorithm>

#include "geometry/line.h"
#include "render/pass.h"
#include "render/pick_list.h"

namespace qv {
namespace {

/// True for surfaces whose polygons reach out of the box that their primitive has.
bool grows_geometry(const Surface *surface) {
  const RenderModel *model = surface && surface->render_model ? &*surface->render_model : nullptr;
  return model && (model->extrude.enabled || model->fake_shadow.enabled);
}

bool is_surface_switch(const Primitive &primitive) {
  return primitive.kind == tok::SURFACE;
}

/// True when the pass leaves the instance out, wherever it is.
bool is_left_out(const PassRequest &request, const Instance &instance, const WalkState &state) {
  if (!instance.shows_geometry() || state.hidden) return true;
  // When polygons are picked, instances outside the selection are not left out here.
  if (request.selected_only && !picks_polygons() && !state.in_selection) return true;
  if (request.changed_only && !is_changed_selection(state)) return true;
  // The request's own test comes last, so it sees only instances that passed the others.
  return request.leaves_out && request.leaves_out(instance);
}

/// Draws the primitives of one instance.
class InstanceRenderer {
 public:
  // begin_instance must have run before, as the object is taken from the pipeline's current
  // instance.
  InstanceRenderer(RenderPass &pass, const WalkState &state)
      : pass_(pass),
        pipeline_(pass.pipeline),
        state_(state),
        object_(*pipeline_.instance()->master),
        surface_(state.surface),
        wireframe_(pass.options.render_level == tok::WIREFRAME),
        shows_boxes_(wireframe_ && pass.options.show_bounding_boxes),
        tests_boxes_(pass.clips && pass.options.boundingbox_clipping &&
                     (!pass.host || pass.host->request().clip_test_wanted)) {}

  void run() {
    pipeline_.stand_at(state_.world_matrix());
    box_ = object_.bounding_box;
    // One switch to a surface that grows is enough to spoil the box test for the whole object,
    // since the object's box covers all its primitives.
    grows_ = grows_geometry(surface_) || std::ranges::any_of(object_.primitives, [](const auto &p) {
               return is_surface_switch(*p) &&
                      grows_geometry(static_cast<const SurfaceSwitch &>(*p).surface.get());
             });
    // An object with a box is tested once, here. Without one, each primitive is tested by itself
    // in render().
    if (box_ && !is_in_view()) return;
    if (box_ && shows_boxes_) {
      pipeline_.set_surface(*surface_);
      pipeline_.draw_box(*box_);
      return;
    }
    if (pass_.host) pass_.host->instance(*pipeline_.instance());

    // Tells whether the primitive before moved the pipeline. If only the first of three has a
    // matrix, the instance's own is restored before the second and left alone for the third.
    bool own_matrix = false;
    for (const auto &primitive : object_.primitives) {
      if (is_surface_switch(*primitive)) {
        const SurfaceRef &next = static_cast<const SurfaceSwitch &>(*primitive).surface;
        // A switch without a surface leaves the one before in force.
        if (next) surface_ = next.get();
        continue;
      }
      if (primitive->matrix) {
        pipeline_.stand_at(matrix_multiply(*primitive->matrix, state_.world_matrix()));
      } else if (own_matrix) {
        pipeline_.stand_at(state_.world_matrix());
      }
      own_matrix = primitive->matrix.has_value();
      render(*primitive);
    }
  }

 private:
  /// Also notes whether clipping can be spared.
  bool is_in_view() {
    // Clipping is the default, so geometry that isn't tested below is still clipped.
    pipeline_.set_inside_view(false);
    // Polygons may reach out of a box that grows, so the box can't prove them to be outside or
    // wholly inside.
    if (!tests_boxes_ || !box_ || grows_) return true;
    const Inside place = pass_.volume.place_of(*box_, pipeline_.primitive_view().to_eye);
    pipeline_.set_inside_view(place == Inside::wholly);
    return place != Inside::outside;
  }

  void render(Primitive &primitive) {
    if (!object_.bounding_box) {
      // The bounds are asked for only when something uses them. Without any, the primitive counts
      // as being in view.
      box_ = tests_boxes_ || shows_boxes_ ? primitive.bounds(true) : std::nullopt;
      if (!is_in_view()) return;
    }
    if (pipeline_.wants().picked_only && primitive.kind != tok::INDEXEDPOLYGONS) return;

    pipeline_.set_surface(*surface_);
    if (box_ && shows_boxes_) {
      pipeline_.draw_box(*box_);
    } else if (primitive.kind == tok::LINE) {
      const Line &line = static_cast<const Line &>(primitive);
      // Lines show up in wireframes only; other methods pass over them.
      if (wireframe_) pipeline_.draw_line(line.from, line.to);
    } else if (!is_deferred(primitive)) {
      primitive.render(pipeline_);
    }
  }

  bool is_deferred(Primitive &primitive) {
    // Deferring needs a box that the polygons keep to. The call to defer stands last because a
    // true answer means that the method has taken the primitive over, and it isn't rendered here.
    return box_ && !grows_ && pass_.options.deferred && primitive.kind != tok::POLYGON &&
           pass_.method && pass_.method->defer(primitive, *box_);
  }

  RenderPass &pass_;
  Pipeline &pipeline_;
  const WalkState &state_;
  Object &object_;
  Surface *surface_;
  const bool wireframe_, shows_boxes_, tests_boxes_;
  std::optional<BoundingBox> box_;  ///< of the object, else of the primitive
  bool grows_ = false;
};

}  // namespace

Walk draw_instance(RenderPass &pass, WalkState &state) {
  auto &instance = static_cast<Instance &>(state.node());
  // The walk goes on even so, which lets nodes below this one be drawn.
  if (is_left_out(pass.request, instance, state)) return Walk::go_on;
  pass.pipeline.begin_instance(instance, state.surface, state.in_selection);
  // Cleared before drawing and read after it, so that a wish for axes left by an earlier instance
  // doesn't count for this one.
  pass.axes_wanted = false;
  InstanceRenderer(pass, state).run();
  if (pass.axes_wanted) draw_selected_axes(pass, state);
  return Walk::go_on;
}

Surface *get_instance_surface(const Instance &instance) {
  // The instance's own surface wins over that of its master. The result is null when neither has
  // one.
  if (instance.surface) return instance.surface.get();
  return instance.master ? instance.master->surface.get() : nullptr;
}

}  // namespace qv
