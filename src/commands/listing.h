// Listings of the scene as text, for the command language. They print nothing but their reports
// when a name is not found.
#pragma once

#include "core/args.h"
#include "scene/hierarchy.h"

namespace qv {

/// Lists one kind of entity or setting. `argument` is a name, a pattern or a file; null or empty
/// stands for all of them, or for the text output.
void list_data(Code kind, const char *argument);

void list_masters(const char *name);
void list_instances(const char *name);
void list_groups(const char *name);
/// The tree below "world", to a file or with null to standard output.
void list_children(const char *file_name);

void list_options();
/// The scene's settings for qk_autocubenvmap or qk_autoreflectmap.
void list_auto_map_options(QdToken kind);
/// The settings that an instance has of its own for its maps.
void list_auto_maps(const Instance &instance);

/// The entities of the scene with all that they hold.
void list_all();
/// Their names only.
void list_defined_names();

// The extents of an object's points: under its own matrix, or under that of an instance. Only
// polygons and indexed polygons have points.
void bounds_object(std::string_view name);
void list_dimensions(std::string_view name);

}  // namespace qv
