/* Surfaces. */
#ifndef QUIVEX_MATERIALS_H
#define QUIVEX_MATERIALS_H

#include "quivex/core.h"

#ifdef __cplusplus
extern "C" {
#endif

QUIVEX_API void Qv_Surface(const char *name, ...);
QUIVEX_API void Qv_Inquire_Surface(const char *name, ...);

#ifdef __cplusplus
}
#endif

#endif
