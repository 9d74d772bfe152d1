// Picking: what a ray, a window, a name or a surface meets is selected or unselected.
#pragma once

#include "render/pick_aim.h"
#include "render/pick_list.h"

namespace qv {

/// What the method of the pick list's settings aims with.
struct PickTarget {
  const Instance *instance = nullptr;  ///< byinstancename
  const Surface *surface = nullptr;    ///< bysurfacename
  PickRay ray;                         ///< byrayintersect
  PickWindow window;                   ///< bywindow
};

/// Picks by the method that the settings name.
void pick(PickTarget &target);

}  // namespace qv
