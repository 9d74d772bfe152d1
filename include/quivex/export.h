/* Writing scenes in the file formats of other 3D programs. */
#ifndef QUIVEX_EXPORT_H
#define QUIVEX_EXPORT_H

#include "quivex/keywords.h"
#include "quivex/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Writes the current scene to one or more files. Each group of arguments is a format (qk_3dstudio,
 * qk_cob, qk_dxf, qk_opengl, qk_pov, qk_rib, qk_strata, qk_vrml or qk_wavefront), qk_params and two
 * arrays: the names of options, ended by a null pointer, and their values. A value is the address of
 * a text, or a number or flag in its place. Every format needs the option "filename".
 *
 *   const char *names[] = {"filename", "output_material_file", NULL};
 *   const void *values[] = {"house.obj", (void *)1};
 *   Qv_Export(&status, qk_wavefront, qk_params, names, values, CMDEND);
 *
 * `status` may be null; it becomes 0 when all files were written, else 1. A file that could not be
 * completed is removed. */
QUIVEX_API void Qv_Export(QdInt *status, ...);

#ifdef __cplusplus
}
#endif

#endif
