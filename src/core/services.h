// What the core calls in the folders above it, which define it.
#pragma once

namespace qv {

/// Ends an image save that an abort has interrupted; false when none was running.
bool cancel_image_save();
/// Closes a render pass, finished or aborted. True when a host renderer wants another pass.
bool close_pipeline();

}  // namespace qv
