// Whole scene files.
#pragma once

#include "core/args.h"
#include "scene/bdf.h"

namespace qv {

/// Writes the current scene, or the selected part of it. False after a report.
bool write_scene_file(const char *name, uint32_t select_mask, const BdfSelection &selection,
                      bool confirm_overwrite);

/// Reads a file into the current scene. False after a report; what was complete by then stays.
/// `path_variable` names the search path, null for the name as it is.
bool read_scene_file(const char *name, uint32_t select_mask, const BdfSelection &selection,
                     const char *path_variable);
bool read_scene(std::span<const unsigned char> bytes, const std::string &path, uint32_t select_mask,
                const BdfSelection &selection);

// The same with the keyword groups of Qv_BDF_Write and Qv_BDF_Read.
bool write_scene_file(const char *name, Args &args);
bool read_scene_file(const char *name, Args &args);

// The block of the scene's options.
void write_bdf_options(BdfWriter &file);
bool read_bdf_options(BdfReader &file);

}  // namespace qv
