// The host's own renderer: the render level `custom`.
#pragma once

#include "quivex/render.h"
#include "scene/hierarchy.h"

namespace qv {

/// The record that carries every request.
extern QvUdrRequest g_udr_request;

/// Asks the host what it wants. False after a report when it has set no callback.
bool open_custom_renderer();
void Init_CustomRenderer_Callback();
void custom_renderer_instance(const QvInstance &instance);
void custom_renderer_polygon(QvPipePoly &polygon);
/// Ends a pass; true when the host wants another, which it may then begin.
bool end_custom_renderer_pass();
void begin_custom_renderer_pass();
/// Does nothing when the host's renderer is not open.
void Shutdown_CustomRenderer_Callback();

}  // namespace qv
