// What commands have rendered: the tree or a part of it, or instances by themselves.
#include "core/library.h"
#include "core/output.h"
#include "core/report.h"
#include "materials/textures.h"
#include "render/pass.h"
#include "render/render.h"

namespace qv {
namespace {

/// Draws one instance as if it stood alone in the world.
void display(RenderPass &pass, Instance &instance) {
  WalkState state;
  Surface *surface = get_instance_surface(instance);
  // Without a surface of its own the instance takes the first one of the scene.
  state.surface = surface ? surface : &g_scene->surfaces.front();
  state.surface_provider = &instance;
  state.in_selection = instance.selected;
  state.hidden = instance.hidden;
  // The path holds this instance alone and the matrix is its own, so nothing above it in a tree
  // moves it or lends it a surface.
  state.nodes = {&instance};
  state.matrices = {instance.matrix};
  draw_instance(pass, state);
}

PassRequest display_request() {
  retry_failed_images();
  PassRequest request;
  // Cameras and lights tied to an instance then use its own matrix too, in keeping with how
  // display() places things.
  request.follow = Follow::own_matrix;
  return request;
}

}  // namespace

void render_world() {
  render_pass({});
}

void render_instance_subtree(std::string_view name) {
  const Instance *instance = find_instance(name);
  // An unknown name starts no pass.
  if (!instance) return;
  PassRequest request;
  request.subset = instance;
  render_pass(std::move(request));
}

void render_world_selected() {
  PassRequest request;
  request.selected_only = true;
  render_pass(std::move(request));
}

void render_world_changed_selection() {
  PassRequest request;
  request.changed_only = true;
  render_pass(std::move(request));
}

void display_all_with_show_check() {
  if (check_for_instances()) return;
  // The loop below goes through the flat list of instances and ignores the tree, so the user is
  // asked first when there is one. Space gives up; another key goes on.
  if (!g_scene->world->children.empty()) {
    print_text(
        "There are hierarchical instances. Are you sure you don't want to do a 'show'?\n"
        "Press the <SPACE BAR> to terminate now...");
    const int key = read_key();
    print_text("\n");
    if (key == ' ') return;
  }
  render_pass(display_request(), [](RenderPass &pass) {
    for (Instance &instance : g_scene->instances) display(pass, instance);
  });
}

void display_instance(Instance &instance) {
  render_pass(display_request(), [&](RenderPass &pass) { display(pass, instance); });
}

void display_group(const Group &group) {
  if (check_for_groups()) return;
  // Checked before the pass starts, so an empty group leaves the picture as it is.
  if (group.members.empty()) {
    report(Severity::error, "ERR_GRP_DISP", "display_group()", group.name);
    return;
  }
  render_pass(display_request(), [&](RenderPass &pass) {
    for (Entity *member : group.members) {
      // A group can hold other kinds of entity. They are passed over, and the cast is valid only
      // after this test.
      if (member->kind == tok::INSTANCE) display(pass, static_cast<Instance &>(*member));
    }
  });
}

}  // namespace qv
