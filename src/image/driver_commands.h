// The commands that create, change and list output drivers.
#pragma once

#include "core/args.h"

namespace qv {

/// Creates the driver if need be and applies the keyword groups. After a failure, which has been
/// reported, a new driver is gone and an older one keeps its settings.
bool configure_output_driver(const char *name, Args &args);
void inquire_output_driver(const char *name, Args &args);
void delete_output_driver(const char *name);
/// Prints one driver, or with null all.
void list_output_drivers(const char *name);

}  // namespace qv
