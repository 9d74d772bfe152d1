/* Basic types of the Quivex interface. */
#ifndef QUIVEX_TYPES_H
#define QUIVEX_TYPES_H

#include <stddef.h>
#include <stdint.h>

#define QUIVEX_API __attribute__((visibility("default")))

/* A keyword: one of the qk_ variables of keywords.h, or the keyword's plain text. */
typedef const char *QdToken;

/* CMDSEP separates the keyword groups of an argument list, CMDEND ends the list. */
#define CMDEND ((QdToken)0)
#define CMDSEP ((QdToken)1)

typedef float QdFloat;
typedef int32_t QdInt;
typedef int16_t QdShort;

typedef struct QdVector {
  QdFloat x, y, z;
} QdVector;

typedef struct QdColor {
  QdFloat r, g, b;
} QdColor;

/* Points are row vectors: p' = p M, so the fourth row holds the translation. */
typedef struct QdMatrix {
  QdFloat m[4][4]; /* m[row][column] */
} QdMatrix;

/* Angles in radians; w holds the order code, 0 to 23. */
typedef struct QdEulerAngles {
  QdFloat x, y, z, w;
} QdEulerAngles;

typedef struct QdQuat {
  QdFloat x, y, z, w; /* w is the scalar part */
} QdQuat;

/* A local coordinate frame: the rows of `frame` are the X, Y and Z axis and the origin. */
typedef struct QdAxes {
  QdMatrix frame;
  QdFloat scale;
  QdShort axes_valid;
  QdShort origin_valid;
  QdShort aligned_to_global_axes;
} QdAxes;

/* Homogeneous point and colour with alpha, as the display pipeline carries them. */
typedef struct QvPoint {
  QdFloat x, y, z, w;
} QvPoint;

typedef struct QvRgba {
  QdFloat r, g, b, a;
} QvRgba;

#endif
