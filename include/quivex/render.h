/* Cameras, lights, render options and rendering. docs/host-pictures.md lists what they take. */
#ifndef QUIVEX_RENDER_H
#define QUIVEX_RENDER_H

#include "quivex/geometry.h"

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

/* What a host's own renderer is asked. It is set with the options `customcbptr`, `customparam1` and
 * `customparam2`, and used by the render level `custom`. */
enum {
  QV_UDR_OPEN = 0,       /* a render begins: say what is wanted */
  QV_UDR_INITIALIZE = 1, /* the view is known; left out when the display is a polygon file */
  QV_UDR_INSTANCE = 2,   /* an instance follows */
  QV_UDR_POLYGON = 3,
  QV_UDR_END_PASS = 4,
  QV_UDR_NEXT_PASS = 5,
  QV_UDR_SHUT_DOWN = 6 /* also after a render that was aborted, where `status` is ignored */
};

/* One record serves all requests of a render. The host answers in it. */
typedef struct QvUdrRequest {
  uint16_t code;
  QdInt user_word1, user_word2; /* what the host puts here comes back with the next request */
  uint16_t status;              /* anything but 0 ends the render with a fatal report */

  /* The host's wishes. */
  uint8_t device_output; /* open and close the output device as well */
  uint16_t pass_count;
  uint8_t texture_wanted; /* only at QV_UDR_OPEN, like the image's size */
  uint8_t tangents_wanted;
  uint8_t clip_test_wanted;          /* leave out what lies outside of the view; set at first */
  QdShort image_width, image_height; /* -1: the size that the options give */
  QdFloat pixel_aspect;              /* -1: likewise */

  uint16_t pass_number;               /* from 1 */
  QdFloat form_scale_x, form_scale_y; /* the camera's window grows by them to fill the image */
  QdMatrix view_matrix;               /* from the world to the eye */

  const char *instance_name;
  QdVector bbox_min, bbox_max; /* of its master object; endless for one without a box */
  QdMatrix instance_matrix;    /* from the object, or the primitive, to the world */

  uint8_t inside_view; /* the polygon's primitive lies wholly in view */
  QvPipePoly *polygon; /* in world coordinates */
} QvUdrRequest;

typedef void (*QvCustomRendererCallback)(QvRenderState *state, QvUdrRequest *request);

/* What the render level `zscanline` asks of a host that lends it threads. The callback is set with
 * the option `multiprocessor`. For each band of rows, requests come in this order. */
enum {
  QV_MP_WORKERS = 2, /* answer the number of threads in `a`; with 1 or less the band needs none */
  QV_MP_OPEN = 0,
  QV_MP_START = 3,
  QV_MP_RUN = 7,         /* call `work` with `argument`, on any thread */
  QV_MP_WORK_BEGINS = 8, /* sent by the work, from its thread */
  QV_MP_LOCK = 5,        /* enter the one section that all threads share */
  QV_MP_UNLOCK = 6,      /* leave it */
  QV_MP_WORK_ENDS = 10,
  QV_MP_WAIT = 12, /* return when the work is done; `a` is the number of calls handed over */
  QV_MP_STOP = 4,
  QV_MP_CLOSE = 1
};

typedef struct QvMultiprocessorRequest {
  uint16_t code;
  QdInt user_word1, user_word2; /* what the host puts here comes back with the next request */
  QdInt a;
  void (*work)(void *argument);
  void *argument;
} QvMultiprocessorRequest;

typedef void (*QvMultiprocessorCallback)(QvMultiprocessorRequest *request);

/* A place in the tree that was picked: the instances from "world" to the picked one. */
typedef struct QvPickElement {
  uint16_t selected;
  uint16_t state;   /* why it was last unselected: a QV_UNPICKED_... */
  uint16_t is_new;  /* made by the last pick */
  uint16_t changed; /* the last pick changed which of its polygons are selected */
  QdShort depth;
  const char *const *path_names; /* by depth: "world" at 1, nothing at 0 */
  const QdToken *path_kinds; /* qk_instance, or qk_object for a master object without primitives */
  void *reserved_pointer;
  const char *instance_name; /* the last of the path */
  const char *object_name;   /* its master object's, or null */
  const struct QvPickElement *next;
  QdInt reserved_word;
} QvPickElement;

enum {
  QV_UNPICKED_BY_INNER = 0,     /* something in it was unselected */
  QV_UNPICKED_FOR_INNER = 1,    /* something in it was selected instead */
  QV_UNPICKED_ITSELF = 2,       /* or taken over by what encloses it, or moved elsewhere */
  QV_UNPICKED_BY_ENCLOSING = 3, /* what encloses it was unselected */
  QV_UNPICKED_ALL = 4,
  QV_UNPICKED_EMPTY = 5,  /* none of its polygons is selected any more */
  QV_UNPICKED_BY_NEXT = 6 /* another pick took its place */
};

/* The picks of a scene, to be read in place. */
typedef struct QvPickInfo {
  QdInt selection_changed, unselection_changed; /* by the last pick */
  QdInt num_selected, num_unselected;           /* elements after the last pick */
  const QvPickElement *elements;
  QdToken type;   /* qk_instance or qk_polygon */
  QdToken method; /* of the last pick */
  QdToken select_mode, hierarchy_mode;
  uint16_t multiselect, all_inside;
  const void *pick_surface, *pick_instance; /* while a pick is under way */
  QvPoint ray_origin, ray_direction;        /* of the last pick by a ray, in the world */
  QdFloat closest_distance;                 /* of its hit, 1e7 for none */
  /* While a pick is under way: the nearest place that a ray has met, by depth. */
  const void *const *closest_path;
  QdShort closest_depth;
  const uint8_t *closest_polygon_flag; /* null while no polygon of the mesh has been selected */
  uint8_t first_hit;                   /* 1 until polygons are selected by an instance's name */
} QvPickInfo;

/* Selects instances, or with qk_type, qk_polygon single polygons of meshes: those that a ray or a
 * part of the view meets, by their name or surface, or all.
 *
 *   Qv_Pick(qk_selectmode, qk_select, CMDSEP,
 *           qk_method, qk_bywindow, qk_camera, "default", qk_imageaspectratio, &aspect,
 *           qk_cropwindow, corners, CMDEND);
 *
 * Without qk_multiselect a window is a ray through its centre. With it, primitives that are no
 * meshes are met where their bounding box is. */
QUIVEX_API void Qv_Pick(QdToken keyword, ...);
/* The names of qk_surfacesofselected are to be freed, each of them and both arrays, with
 * Qv_Free_Memory. */
QUIVEX_API void Qv_Inquire_Pick(QdToken keyword, ...);

/* Callbacks that a render or a pick makes may inquire. Refused with an error, until it has ended,
 * are another render, and Qv_Reset, Qv_Scene_Maintenance, Qv_Flush, Qv_BDF_Read, Qv_Copy,
 * Qv_Remove, Qv_Rename, Qv_Attach, Qv_Reattach, Qv_Detach, Qv_Surfacelink and Qv_Pick. Other
 * commands that change what is rendered should wait as well. Qv_Abort_Renderer ends it. */
QUIVEX_API void Qv_Render(QdToken what, ...);

QUIVEX_API void Qv_Camera(const char *name, ...);
QUIVEX_API void Qv_Inquire_Camera(const char *name, ...);
QUIVEX_API void Qv_Inquire_Active_Camera(const char **name, ...);
QUIVEX_API void Qv_Manipulate_Camera(const char *name, ...);

QUIVEX_API void Qv_Light(const char *name, ...);
QUIVEX_API void Qv_Inquire_Light(const char *name, ...);

/* The options of the current scene. The inquiry takes the same keywords, with pointers for the
 * answers where the values stand:
 * Qv_Option(qk_shading, qk_flat, CMDSEP, qk_resolution, size, CMDEND). */
QUIVEX_API void Qv_Option(QdToken keyword, ...);
QUIVEX_API void Qv_Inquire_Option(QdToken keyword, ...);

/* Fog and mist. Distances, thickness and altitude are in units of the world:
 * Qv_Atmosphere(qk_fog, qk_enabled, qk_on, qk_fardistance, &far, CMDSEP,
 *               qk_mist, qk_thickness, &thickness, CMDEND). */
QUIVEX_API void Qv_Atmosphere(QdToken group, ...);
QUIVEX_API void Qv_Inquire_Atmosphere(QdToken group, ...);

/* What is seen behind everything: a colour, a colour map, a gradient, a pattern or a surface. A
 * gradient or pattern ends with a separator of its own, so that another group takes two:
 * Qv_Background(qk_colorscheme, qk_gradient, qk_color1, qk_rgb, &top, CMDSEP, CMDSEP,
 *               qk_enabled, qk_on, CMDEND). */
QUIVEX_API void Qv_Background(QdToken group, ...);
QUIVEX_API void Qv_Inquire_Background(QdToken group, ...);

/* The matrix from one space (world, camera, ndc, or primitive and an instance name) to another:
 * Qv_Inquire_Mapping(camera, &matrix, qk_from, qk_world, qk_to, qk_ndc, CMDEND). */
QUIVEX_API void Qv_Inquire_Mapping(const char *camera, QdMatrix *out, ...);

#ifdef __cplusplus
}
#endif

#endif
