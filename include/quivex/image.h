/* Output drivers and image files. docs/host-pictures.md lists what they take. */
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

typedef struct QvDevicePoint {
  QdShort x, y; /* rows count as the driver's origin_mode says */
} QvDevicePoint;

/* Lines of a wireframe, from point to point. */
typedef struct QvPolylineRecord {
  const QvDevicePoint *points;
  QdInt count;
  uint16_t closed; /* 1: another line leads from the last point to the first */
  uint16_t polygon_selected, instance_selected;
  const char *instance_name, *object_name; /* null: none */
  uint8_t axis_x, axis_y, axis_z; /* 1: the line belongs to that axis of a selected instance */
  uint8_t answer; /* set by the driver to non-zero: it wants the instance's axes if it is selected */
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

QUIVEX_API void QV_Setup_BMP_Output_Driver(const char *name);
QUIVEX_API void QV_Setup_GIF_Output_Driver(const char *name);
QUIVEX_API void QV_Setup_JPEG_Output_Driver(const char *name);
QUIVEX_API void QV_Setup_TARGA_Output_Driver(const char *name);
QUIVEX_API void QV_Setup_TIFF_Output_Driver(const char *name);

/* --- palettes and dithering ------------------------------------------------------------------- */

/* For the callbacks of a driver that has reported a number of colours: a palette that suits it,
 * sent to its setcolormap, and the place in it for a colour at a pixel. */
QUIVEX_API void Qv_Generic_Colormap_Setup(void);
QUIVEX_API void Qv_Generic_Colormap_Shutdown(void);
QUIVEX_API uint16_t Qv_Generic_Map_Color(QdInt x, QdInt y, const QdColor *colour);

/* Makes the dithering tables for 2 to 256 shades of each channel. Channels with the same shades
 * share one. A success of 0 tells that the counts were refused. */
QUIVEX_API void Qv_SetupDitherMatrices(QdInt red_shades, QdInt green_shades, QdInt blue_shades,
                                       const QvDitherTable **red, const QvDitherTable **green,
                                       const QvDitherTable **blue, QdInt *success);
QUIVEX_API void Qv_FreeDitherMatrices(const QvDitherTable **red, const QvDitherTable **green,
                                      const QvDitherTable **blue);

/* Writes a grey ramp of red_shades colours, or a cube of red x green x blue colours, in which blue
 * varies fastest. */
QUIVEX_API void Qv_Compute_Colormap(QdInt grey, QdInt red_shades, QdInt green_shades,
                                    QdInt blue_shades, QdColor *palette);

/* Turns an image's bytes, places in its own palette, into places in the colour cube of at most 256
 * colours that Qv_Compute_Colormap makes. */
QUIVEX_API void Qv_Dither_Image(uint8_t *image, const QdColor *palette, QdInt width, QdInt height,
                                QdInt red_shades, QdInt green_shades, QdInt blue_shades,
                                QdInt *success);

/* --- image files ------------------------------------------------------------------------------ */

/* An image being loaded, row by row:
 *
 *   Qv_Image_Load(&image, "QX_SEARCHPATH_TEXTURES", &status, qk_readheader, qk_gif, name, CMDEND);
 *   Qv_Image_Load(&image, NULL, &status, qk_readscanline, CMDEND);   for each row
 *   Qv_Image_Load(&image, NULL, &status, qk_close, CMDEND);
 *
 * The status is 0 for success, else 1. A failure closes the image. */
typedef struct QdImageLoadInfo {
  QdShort width, height;
  QdShort channels;                    /* 1: red only, 3, or 4 with alpha */
  uint16_t rows_bottom_up;             /* 1: the first row is the bottom row */
  uint8_t *red, *green, *blue, *alpha; /* one row each */
  void *file;                          /* the library's own */
  const char *path;                    /* of the file found */
  QdShort file_type;
  uint16_t mark;
  QdShort current_row;
} QdImageLoadInfo;

/* An image being saved by all enabled output drivers. The caller sets the first four fields, and
 * fills the planes before each row:
 *
 *   Qv_Image_Save(&image, &status, qk_writeheader, CMDEND);
 *   Qv_Image_Save(&image, &status, qk_writescanline, CMDEND);   for each row
 *   Qv_Image_Save(&image, &status, qk_close, CMDEND); */
typedef struct QdImageSaveInfo {
  QdShort width, height;               /* 2 to 8192 */
  QdShort channels;                    /* 1: red only, to 4 with alpha */
  QdShort orientation;                 /* 0: the top row comes first, 1: the bottom row */
  uint8_t *red, *green, *blue, *alpha; /* one row each */
  QvRgba *line;                        /* the library's own */
  uint16_t mark;
  QdShort current_row;
} QdImageSaveInfo;

QUIVEX_API void Qv_Image_Load(QdImageLoadInfo *image, const char *path_variable, QdInt *status,
                              QdToken command, ...);
QUIVEX_API void Qv_Image_Save(QdImageSaveInfo *image, QdInt *status, QdToken command, ...);

#ifdef __cplusplus
}
#endif

#endif
