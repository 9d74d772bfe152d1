/*
 * Keeps the chain of stages that polygons pass through. choose_stages writes the wanted ones to
 * the front of g_stages, with a last stage behind them, and first_stage hands out the start. A
 * NextStage points into this array, so a new choice while a polygon is under way would change the
 * rest of its path.
 */
#include "render/stages.h"

#include <array>

#include "render/methods.h"
#include "scene/scene.h"

namespace qv {
namespace {

bool deliver_polygon(QvPipePoly &poly, NextStage) {
  send_polygon_to_host(poly);
  return true;
}

// Room for the longest chain: three stages of the model, two of a wireframe and the last one.
// Until the first choice, polygons go straight to the host.
std::array<PolygonStage, 6> g_stages = {deliver_polygon};

PolygonStage last_stage() {
  if (!g_pass.open) return deliver_polygon;
  // A custom renderer goes before the display mode, so it gets the polygons even when that is
  // POLYFILE.
  if (g_pass.traits->code == tok::CUSTOM) return give_polygon_to_custom_renderer;
  if (qv_current_scene->opt.display_mode == tok::POLYFILE) return write_polygon_to_file;
  return process_poly_arrays;
}

}  // namespace

NextStage first_stage() {
  return NextStage(g_stages.data());
}

void choose_stages() {
  PolygonStage *stage = g_stages.data();
  const bool wireframe = g_pass.open && g_pass.traits->code == tok::WIREFRAME;
  if (g_pass.surface && g_pass.surface->render_model) {
    const QvRenderModelParams &model = *g_pass.surface->render_model;
    if (model.outline.enabled && (g_pipe_wants.vertex_attributes || !wireframe)) {
      *stage++ = outline_fill_processor;
    }
    if (model.extrude.enabled) *stage++ = extrude_processor;
    if (model.fake_shadow.enabled) *stage++ = fake_shadow_processor;
  }
  if (wireframe) {
    if (qv_current_scene->opt.show_tangents) *stage++ = show_tangents_stage;
    if (qv_current_scene->opt.show_normals) *stage++ = show_normals_stage;
  }
  // What these stages add may reach out of the primitive's box.
  if (stage != g_stages.data()) g_pass.inside_view = false;
  *stage = last_stage();
}

}  // namespace qv
