// The local axes that every master object and every instance has.
#pragma once

#include "scene/bdf.h"

namespace qv {

void list_axes(const QdAxes &axes);

void write_axes(BdfWriter &file, const QdAxes &axes);
bool read_axes(BdfReader &file, QdAxes &axes);

}  // namespace qv
