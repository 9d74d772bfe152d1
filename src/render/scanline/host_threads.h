// Threads that the host lends to the scanline renderer.
#pragma once

#include <functional>

namespace qv {

/// True when the host has threads for the next row.
bool host_lends_threads();

/// Runs work on a thread of the host and returns when it is done. What it throws is thrown here.
void run_on_host_thread(const std::function<void()> &work);

/// Ends the use of the host's threads where an abort has left it open.
void release_host_threads();

}  // namespace qv
