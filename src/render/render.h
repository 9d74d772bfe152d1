// Pictures of the current scene.
#pragma once

#include <span>
#include <string_view>

#include "quivex/render.h"

namespace qv {

void render_world();
void render_instance_subtree(std::string_view instance);
void render_world_selected();
void render_world_changed_selection();
/// Renders a part of the picture, from x0, y0 to x1, y1 as fractions of its size, as a picture of its
/// own. It has the pixels of the whole one.
void display_area(std::span<const float, 4> corners);
void get_render_statistics(QvRenderStatistics &out);

/// Prints the matrices of the last view, to a file or with null to standard output.
void list_matrices(const char *file_name);
/// The bytes of a span of the scanline renderer, for the listing of options.
size_t segment_size();

}  // namespace qv
