// The passes: what of the scene they draw, and in which order.
#include "render/pass.h"

#include "core/services.h"
#include "core/library.h"
#include "core/output.h"
#include "core/report.h"
#include "render/raytrace.h"
#include "render/render.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// Opens the pipeline, draws as often as the method wants, and closes it.
template <class Draw>
void run_pass(PassKind kind, Draw draw) {
  try {
    if (!open_pipeline(kind)) return;
    do {
      draw();
    } while (close_pipeline());
  } catch (...) {
    abandon_pass();
    throw;
  }
}

void render_tree(const QvInstance *subset, bool RenderPass::*filter = nullptr) {
  if (qv_current_scene->opt.render_level == tok::RAYTRACE) prepare_raytrace(subset);
  run_pass(PassKind::show, [&] {
    if (filter) g_pass.*filter = true;
    if (qv_current_scene->opt.render_level == tok::RAYTRACE) return;
    walk_tree(render_instance_callback, {.subset = subset});
  });
}

/// Draws one instance as if it stood alone in the world.
void display(QvInstance &instance) {
  QvWalkState state;
  Surface_Type *surface = get_instance_surface(instance);
  state.surface = surface ? surface : &qv_current_scene->surfaces.front();
  state.surface_provider = &instance;
  state.in_selection = instance.selected;
  state.hidden = instance.hidden;
  state.nodes = {&instance};
  state.matrices = {instance.matrix};
  render_instance_callback(state);
}

}  // namespace

void render_world() {
  render_tree(nullptr);
}

void render_instance_subtree(std::string_view name) {
  if (const QvInstance *instance = find_instance(name)) render_tree(instance);
}

void render_world_selected() {
  render_tree(nullptr, &RenderPass::selected_only);
}

void render_world_changed_selection() {
  render_tree(nullptr, &RenderPass::changed_only);
}

void display_all_with_show_check() {
  if (check_for_instances()) return;
  if (!qv_current_scene->world->children.empty()) {
    QV_Printf(
        "There are hierarchical instances. Are you sure you don't want to do a 'show'?\n"
        "Press the <SPACE BAR> to terminate now...");
    const int key = read_key();
    QV_Printf("\n");
    if (key == ' ') return;
  }
  run_pass(PassKind::display, [] {
    for (QvInstance &instance : qv_current_scene->instances) display(instance);
  });
}

void display_instance(QvInstance &instance) {
  run_pass(PassKind::display, [&] { display(instance); });
}

void display_group(const QvGroup &group) {
  if (check_for_groups()) return;
  if (group.members.empty()) {
    report(Severity::error, "ERR_GRP_DISP", "display_group()", group.name);
    return;
  }
  run_pass(PassKind::display, [&] {
    for (Comm_Type *member : group.members) {
      if (member->kind == tok::INSTANCE) display(static_cast<QvInstance &>(*member));
    }
  });
}

void poll_user_abort(const char *caller) {
  if (check_user_interrupt(-1, -1)) report(Severity::fatal, "FATAL_USER_ABORT", caller);
}

}  // namespace qv
