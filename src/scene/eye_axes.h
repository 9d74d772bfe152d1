// The axes of an eye, from where it is and where it looks.
#pragma once

#include "core/maths.h"
#include "core/report.h"

namespace qv {

struct EyeAxes {
  QdVector right, up, ahead;
};

/// The reports on vectors that make no view.
struct EyeLabels {
  ReportLabel<const char *> no_up, no_direction, up_along_sight;
};

/// False after a report when the vectors make no view.
bool find_eye_axes(const QdVector &from, const QdVector &at, QdVector up, const char *caller,
                   const EyeLabels &labels, EyeAxes &axes);

}  // namespace qv
