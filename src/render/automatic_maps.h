// The automatic maps of instances: pictures of their surroundings, which surfaces reflect.
#pragma once

#include <optional>
#include <string_view>

#include "render/view.h"

namespace qv {

struct Instance;

/// Renders the maps of all instances whose surfaces ask for them, before a picture shows them.
void render_automatic_maps();

// These render the map of one instance anew, whatever it wears. False after a report. There is no
// picture where nothing is to be seen.

/// Six views from the middle of the instance.
bool render_auto_cube_map(Instance &instance);
/// The camera's view in a mirror, which stands in the space of the instance's object. Without one
/// the object itself is taken for a mirror, across its thinnest side.
bool render_auto_reflect_map(Instance &instance, const std::optional<MirrorPlane> &mirror = {});

/// Write an instance's map to files, and render it before that if need be, or if `anew` asks for
/// it. False when not all files were written.
bool write_cube_map_files(std::string_view instance, std::string_view file_base, bool anew);
bool write_reflect_map_file(std::string_view instance, std::string_view file_name, bool anew);

/// Free the images of an instance's maps, or with null of all.
void free_automatic_cube_maps(const char *instance_name);
void free_automatic_reflect_map(const char *instance_name);

}  // namespace qv
