// The size and the end of the output, for those who change what it depends on.
#pragma once

namespace qv {

void init_output_resolution();
/// Recomputes the output resolution; closes the output devices when it has changed.
void check_camera_resolution_change();
/// False after a report when a driver could not finish its image.
bool close_output_device();

}  // namespace qv
