/* Output drivers and image files. */
#ifndef QUIVEX_IMAGE_H
#define QUIVEX_IMAGE_H

#include "quivex/core.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- what a driver's callbacks receive -------------------------------------------------------- */

typedef struct QvScanlineInfo {
  QdInt first_x;
  QdInt row; /* device row, counted as the driver's origin_mode says */
  QdInt count;
  QdInt constant;              /* 1: the whole row has the colour of its first pixel */
  const QdColor *colour_line;  /* premultiplied by alpha */
  const QdFloat *alpha_line;
  QdInt reserved;
  QdInt first_index;           /* added to every palette index */
  const uint16_t *index_line;  /* rows of quantised images: palette indices instead of colours */
} QvScanlineInfo;

/* A driver's free-form options. */
typedef struct QvOdOptionList {
  const char *const *names;
  const char *const *values;
  uint16_t count;
} QvOdOptionList;

/* What a driver tells about its device with Qv_Notify_Of_OD_Config_Change. */
typedef struct QvOdConfig {
  QdInt x_resolution, y_resolution; /* -1, -1: no preference */
  QdFloat pixel_aspect;
  QdInt colour_count; /* 0: true colour */
  QdInt reserved;
  QdInt origin_mode; /* 0: row 0 is the top row, 1: the bottom row */
} QvOdConfig;

/* A wireframe line on its way to a driver. */
typedef struct QvPolylineRecord {
  const QdShort (*points)[2]; /* device pixels */
  QdInt count;
  QdInt closed;
  const char *instance; /* the instance the line belongs to */
  QdInt polygon_selected, instance_selected;
  uint8_t answer; /* set by the driver to non-zero: it also wants the instance's axes */
} QvPolylineRecord;

/* Ordered-dithering tables of one colour channel. */
typedef struct QvDitherTable {
  uint8_t magic[16][16];
  uint8_t div[256];
  uint8_t mod[256];
} QvDitherTable;

/* The fixed palette of a colour-mapped device. */
typedef struct QvGenericColormap {
  const QvDitherTable *red, *green, *blue; /* channels with the same shades share one */
  QdInt palette_count;
  QdInt palette_first;
  QdColor *palette;
  uint16_t dither;
  QdInt wanted_shades[3]; /* -1: chosen from the number of colours */
  QdInt used_shades[3];
  uint16_t grey_map;
  uint16_t matrices_ready;
} QvGenericColormap;

/* Callbacks answer 0 for success. */
typedef QdShort (*QvOdCallback)(QvRenderState *state);
typedef QdShort (*QvOdCreateInstance)(QvRenderState *state, void **instance);
typedef QdShort (*QvOdDrawPolygon)(QvRenderState *state, QvPolylineRecord *line);
typedef QdShort (*QvOdScanline)(QvRenderState *state, const QvScanlineInfo *line);
typedef QdShort (*QvOdSetColor)(QvRenderState *state, const QdColor *colour, QdFloat alpha);
typedef QdShort (*QvOdSetColormap)(QvRenderState *state, QdInt count, QdInt first,
                                   const QdColor *colours);
typedef QdShort (*QvOdSetOptions)(QvRenderState *state, const QvOdOptionList *options);
typedef QdShort (*QvOdSetPixel)(QvRenderState *state, QdInt x, QdInt row, QdInt count,
                                QdInt reserved);

typedef struct QvOutputDriver {
  void *node;
  uint16_t enabled;
  const char *description;
  const char *filename;
  void *instance; /* the driver's own */
  QdToken type;   /* file, framebuffer, userdefined or debug */
  QdToken format; /* of type file: targa, tiff, dgprle, gif, jpeg or bmp */
  QdToken mode;   /* rgb, rgba, rgbz, rgbaz, a, z or az */
  QdInt x_resolution, y_resolution;
  QdFloat pixel_aspect;
  QdInt colour_count;
  QdInt reserved;
  QdInt origin_mode;
  QdInt opened;
  QdInt greyscale;
  QdFloat display_gamma;
  QvOdOptionList options;
  QvGenericColormap colormap;
  uint16_t imagequantize;
  QdShort numcolors; /* colours to quantise to; below 2: as the device has */

  QvOdCallback clear;
  QvOdCallback close;
  QvOdCreateInstance createinstance;
  QvOdDrawPolygon drawpolygon;
  QvOdCallback flush;
  QvOdCallback initialize;
  QvOdScanline outencscanline;
  QvOdScanline outputscanline;
  QvOdSetColor setbackgroundcolor;
  QvOdSetColormap setcolormap;
  QvOdSetColor setforegroundcolor;
  QvOdSetOptions setoptions;
  QvOdSetPixel setpixel;
} QvOutputDriver;

/* --- commands --------------------------------------------------------------------------------- */

QUIVEX_API void Qv_Output_Driver(const char *name, ...);
QUIVEX_API void Qv_Inquire_Output_Driver(const char *name, ...);
QUIVEX_API void Qv_Notify_Of_OD_Config_Change(QvOdConfig *config);

QUIVEX_API void QV_Setup_TARGA_Output_Driver(const char *name);

#ifdef __cplusplus
}
#endif

#endif
