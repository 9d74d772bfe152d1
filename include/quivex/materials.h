/* Surfaces and textures. docs/host-materials.md lists what they take. */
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

/* What Qv_Inquire_Texture tells of an image. The top level of its pyramid is a square of `edge`
 * texels a side, whose bottom row comes first; the image lies in its lower left corner. The planes
 * hold a byte for each texel. They are null where the image has none, and valid until it is
 * unloaded. */
typedef struct QvTextureImageInfo {
  uint16_t x_resolution, y_resolution;
  uint16_t edge;
  uint16_t channels;
  uint16_t status; /* 0 when the record is filled, else 1 */
  const uint8_t *red, *green, *blue, *alpha;
} QvTextureImageInfo;

/* --- surfaces --------------------------------------------------------------------------------- */

QUIVEX_API void Qv_Surface(const char *name, ...);
QUIVEX_API void Qv_Inquire_Surface(const char *name, ...);

/* --- textures --------------------------------------------------------------------------------- */

/* Defines or changes a texture; the kind is `image` or `procedural`. */
QUIVEX_API void Qv_Texture(const char *name, QdToken kind, ...);
/* The kind that it answers is `notfound` when there is no such texture. */
QUIVEX_API void Qv_Inquire_Texture(const char *name, QdToken *kind, ...);

/* The projection that gives the polygons of an `object` or `instance` their texture coordinates. */
QUIVEX_API void Qv_TxtrParam(QdToken kind, const char *name, ...);
QUIVEX_API void Qv_Inquire_TxtrParam(QdToken kind, const char *name, ...);

/* --- automatic maps --------------------------------------------------------------------------- */

/* Write what an instance sees of its surroundings to files that surfaces can show as their maps:
 * six TIFF pictures with a ".CUB" list of them, and the picture of a flat mirror. `force` renders
 * the map anew, otherwise one that is there is taken. The list of arguments ends with CMDEND. The
 * status is 1 when all files were written, else 0. */
QUIVEX_API void Qv_Make_CubicalEnvMap(const char *instance, const char *file_base, QdInt force,
                                      QdInt *status, ...);
QUIVEX_API void Qv_Make_PlanarReflectMap(const char *instance, const char *file_name, QdInt force,
                                         QdInt *status, ...);

/* --- images ----------------------------------------------------------------------------------- */

/* Scales a picture of 1 to 4 bytes a pixel by area averaging. Without a destination it makes one,
 * to be freed with Qv_Free_Memory. Returns the destination, or null when nothing was scaled. */
QUIVEX_API void *Qv_Image_Scale(const void *source, QdShort source_width, QdShort source_height,
                                QdShort channels, void *destination, QdShort width, QdShort height);

#ifdef __cplusplus
}
#endif

#endif
