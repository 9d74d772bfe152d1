// The list of picked instances and polygons.
#pragma once

#include <string_view>

#include "scene/hierarchy.h"

namespace qv {

void reset_pick_tables();
void free_pick_data();
void pick_rename_instance(std::string_view old_name, std::string_view new_name);
void pick_remove_instance_entries(std::string_view name);
void pick_instance_moved(Instance &instance, const HierarchyNode &parent, bool was_in_selection,
                         bool is_in_selection);

}  // namespace qv
