// A request for a picture, of a host or of a script.
#pragma once

#include "render/render.h"

namespace qv {

/// What is given first here decides; nothing: the whole world.
struct RenderRequest {
  const char *instance = nullptr;
  bool selected = false;
  bool changed_selection = false;
  const float *crop = nullptr;  ///< x0, y0, x1, y1, from 0 to 1; null: the whole view
  QvRenderStatistics *statistics = nullptr;
};

/// Makes the maps that the scene still lacks, then the picture.
void render(const RenderRequest &request);

}  // namespace qv
