// The formats that a scene can be exported to.
#pragma once

#include "core/tokens.h"
#include "export/exporter.h"

namespace qv {

/// The exporter of a format; null when the keyword names none.
std::unique_ptr<Exporter> make_exporter(Keyword format);

}  // namespace qv
