// What the folders below call in those above them, until each has found its header.
#pragma once

#include "geometry/primitive_blocks.h"
#include "image/output.h"
#include "render/automatic_maps.h"
#include "render/background_scheme.h"
#include "render/pick_list.h"
#include "render/render.h"
#include "scene/colour_map.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {

bool convert_object_to_indexed_polygons(Object &object, int which);
void write_objects_script(const char *file_name);
size_t polygon_datum_size();
void delete_output_driver(const char *name);
void list_output_drivers(const char *name);

}  // namespace qv
