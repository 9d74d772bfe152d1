/* Cameras, lights, render options and rendering. */
#ifndef QUIVEX_RENDER_H
#define QUIVEX_RENDER_H

#include "quivex/core.h"

#ifdef __cplusplus
extern "C" {
#endif

/* What Qv_Render tells of a render. */
typedef struct QvRenderStatistics {
  QdFloat polygons;
  QdFloat max_vertices;
  QdFloat shaded_samples;
  QdFloat lines;
  QdFloat seconds, seconds_precise, seconds_fraction;
  QdFloat scan_seconds, scan_seconds_precise, scan_seconds_fraction;
  QdFloat scanline_polygons, max_segments, edges, vertices;
  QdFloat peak_memory; /* bytes */
} QvRenderStatistics;

QUIVEX_API void Qv_Render(QdToken what, ...);

QUIVEX_API void Qv_Camera(const char *name, ...);
QUIVEX_API void Qv_Inquire_Camera(const char *name, ...);
QUIVEX_API void Qv_Inquire_Active_Camera(const char **name, ...);
QUIVEX_API void Qv_Manipulate_Camera(const char *name, ...);

QUIVEX_API void Qv_Light(const char *name, ...);
QUIVEX_API void Qv_Inquire_Light(const char *name, ...);

QUIVEX_API void Qv_Option(QdToken keyword, ...);
QUIVEX_API void Qv_Inquire_Option(QdToken keyword, ...);

/* The matrix from one space (world, camera, ndc, or primitive and an instance name) to another:
 * Qv_Inquire_Mapping(camera, &matrix, qk_from, qk_world, qk_to, qk_ndc, CMDEND). */
QUIVEX_API void Qv_Inquire_Mapping(const char *camera, QdMatrix *out, ...);

#ifdef __cplusplus
}
#endif

#endif
