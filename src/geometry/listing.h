// What listings say of geometry.
#pragma once

#include <cstddef>

namespace qv {

/// Writes all objects as a script, to a file or with null to standard output.
void write_objects_script(const char *file_name);
/// The bytes of a polygon's entry, for the listing of options.
size_t polygon_datum_size();

}  // namespace qv
