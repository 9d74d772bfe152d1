// What can be done with entities of every kind.
#pragma once

#include <string_view>

#include "core/vocabulary.h"

namespace qv {

void remove_any(Code kind, std::string_view name);
/// False after a report.
bool rename_any(Code kind, std::string_view old_name, std::string_view new_name);

/// Copies a CAMERA, INSTANCE, LIGHT, SURFACE or TEXTURE, or with CHILDREN what hangs below an
/// instance. An entity that has the copy's name takes over the settings.
void copy_entity(Code kind, std::string_view source, std::string_view copy);

/// Moves an instance so that its place in the world and its appearance stay.
bool reattach_instance(std::string_view child, std::string_view parent, Code parent_kind);

}  // namespace qv
