// The local axes that every master object and every instance has.
#pragma once

#include "scene/bdf.h"

namespace qv {

void list_axes(const QdAxes &axes);

void QV_Write_BDF_QdAxis(BdfWriter &file, const QdAxes &axes);
bool QV_Read_BDF_QdAxis(BdfReader &file, QdAxes &axes);

}  // namespace qv
