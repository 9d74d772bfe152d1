/* Quivex: a 3D rendering library. This is the one header that a host includes;
 * docs/host-commands.md tells how its commands are called. An installation has docs/ and examples/
 * in share/doc/quivex. */
#ifndef QUIVEX_H
#define QUIVEX_H

#include "quivex/core.h"
#include "quivex/export.h"
#include "quivex/geometry.h"
#include "quivex/image.h"
#include "quivex/materials.h"
#include "quivex/render.h"
#include "quivex/scene.h"
#include "quivex/script.h"

#endif
