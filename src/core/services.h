// What the core calls in the folders above it, which define it.
#pragma once

#include "core/scene_state.h"
#include "core/vocabulary.h"

namespace qv {

// --- scene -----------------------------------------------------------------------------------------

/// Creates a scene when there is none.
void ensure_scene();
void delete_all_scenes();
/// Brings the caches and working state of all folders to their start.
void QV_Global_Init();
Code current_render_method();
/// Ends an image save that an abort has interrupted; false when none was running.
bool cancel_image_save();

// --- render ----------------------------------------------------------------------------------------

/// Closes a render pass, finished or aborted. True when a host renderer wants another pass.
bool close_pipeline();

// --- script ----------------------------------------------------------------------------------------

/// Closes the script files and drops the command being parsed.
void abort_script_files();
/// Drops the object, surface, camera or light whose definition a fatal report interrupts.
void recover_from_error();
/// Hands a text to the host's script callback; false when there is none.
bool send_to_script_callback(const char *text);

}  // namespace qv
