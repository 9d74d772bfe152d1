/* Surfaces. */
#ifndef QUIVEX_MATERIALS_H
#define QUIVEX_MATERIALS_H

#include "quivex/core.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- records that hosts receive --------------------------------------------------------------- */

/* A postage stamp: a small picture with a palette. Its buffers come from Qv_Alloc_Memory and belong
 * to the library. A host may fill the stamps of surfaces and procedural textures. */
typedef struct SnapShotImage_Info {
  uint16_t complete; /* `indices` holds a finished picture */
  uint16_t failed;   /* it could not be made */
  uint16_t present;  /* it was made or read */
  uint16_t width, height;
  uint16_t source_width, source_height; /* of the image that it was made from */
  uint16_t bits_per_index;
  uint16_t extra;
  uint8_t *data;
  uint8_t *palette; /* 256 times red, green and blue */
  uint8_t *indices; /* width times height, row by row */
  uint32_t data_length, palette_length, index_length;
} SnapShotImage_Info;

/* --- surfaces --------------------------------------------------------------------------------- */

QUIVEX_API void Qv_Surface(const char *name, ...);
QUIVEX_API void Qv_Inquire_Surface(const char *name, ...);

#ifdef __cplusplus
}
#endif

#endif
