/* Scenes, master objects, instances and their hierarchy; see docs/host-commands.md. */
#ifndef QUIVEX_SCENE_H
#define QUIVEX_SCENE_H

#include "quivex/core.h"

#ifdef __cplusplus
extern "C" {
#endif

/* What an enumeration's callback receives. Names belong to the library. */
typedef struct QvEnumerateInfo {
  QdInt call_index; /* from 1 */
  QdInt num_matches;
  QdInt name_bytes, second_name_bytes; /* of all matches, with their terminating zeros */
  const char *name;                    /* null when nothing matches */
  const char *second_name;             /* of a sub-list's entry */
  QdToken kind, sub_kind;
  void *entity, *entry;
  intptr_t user1, user2;
} QvEnumerateInfo;

/* Non-zero stops the enumeration. */
typedef QdInt (*QvEnumerateCallback)(QvEnumerateInfo *info);

/* One node of the tree, as Qv_Walk_Tree sees it. */
typedef struct QvWalkInfo {
  const char *name;
  uint32_t path_key; /* tells paths to the same instance apart */
  intptr_t user1, user2;
  uint16_t empty_instance, empty_object;
  uint16_t in_selection;
  const char *selected_ancestor;
  uint16_t opened, hidden;
  const char *surface;          /* in force at the node */
  const char *surface_provider; /* the node that supplies it */
  QdToken surface_provider_kind;
  QdInt depth; /* of "world" 1 */
  uint8_t has_next_sibling, has_children, empty_master;
  QdMatrix world_matrix, local_matrix;
  QdInt (*callback)(struct QvWalkInfo *info, QdInt *result);
  struct QvWalkInfo *records; /* record k belongs to the path's node at depth k + 1 */
  void *node, *selected_ancestor_node;
  void *const *node_stack; /* the path's nodes by their depth; "world" also at 0 */
  void *surface_record;
  const QdMatrix *world_matrix_reference; /* as the walk keeps it, until the callback returns */
  uint8_t inherited_hidden;
} QvWalkInfo;

/* The callback must not take nodes out of the tree, unless it then stops the walk.
 * Results: 0 go on, 1 stop, 2 or 4 skip all below this node, 3 skip the node's own children. */
typedef QdInt (*QvWalkTreeCallback)(QvWalkInfo *info, QdInt *result);

QUIVEX_API void Qv_Scene_Maintenance(QdToken command, ...);

QUIVEX_API void Qv_Object(const char *name, ...);
QUIVEX_API void Qv_Instance(const char *name, ...);
QUIVEX_API void Qv_Inquire_Object(const char *name, ...);
QUIVEX_API void Qv_Inquire_Instance(const char *name, ...);

QUIVEX_API void Qv_Enumerate(QdInt *count, const char *pattern, QdShort ignore_case, intptr_t user1,
                             intptr_t user2, QvEnumerateCallback callback, QdToken kind, ...);
QUIVEX_API void Qv_Handle_Name_Exists(const char *name, QdInt *exists, QdToken kind, ...);
QUIVEX_API void Qv_Colorname_Add(const char *name, QdToken model, const void *colour, ...);
QUIVEX_API void Qv_Inquire_Colorname(const char *name, QdColor *colour, ...);

QUIVEX_API void Qv_Copy(QdToken kind, ...);
QUIVEX_API void Qv_Remove(QdToken kind, ...);
QUIVEX_API void Qv_Rename(QdToken kind, ...);
QUIVEX_API void Qv_Compare(QdToken kind, ...);
QUIVEX_API void Qv_Flush(QdToken what, ...);

QUIVEX_API void Qv_Attach(QdToken kind, ...);
QUIVEX_API void Qv_Reattach(QdToken kind, ...);
QUIVEX_API void Qv_Detach(QdToken kind, ...);
QUIVEX_API void Qv_Surfacelink(QdToken kind, ...);
QUIVEX_API void Qv_Transform(QdToken kind, ...);
QUIVEX_API void Qv_Matrix_Append_Transform(QdMatrix *matrix, ...);

QUIVEX_API void Qv_Walk_Tree(QdInt *count, intptr_t user1, intptr_t user2,
                             QvWalkTreeCallback callback, ...);
QUIVEX_API void Qv_Compute_Worldspace_Extents(QdVector *minimum, QdVector *maximum, ...);

/* Data of the host's own, stored with the scene: `count` values of the type 1 char, 2 QdShort,
 * 3 QdInt, 4 QdFloat, 5 QdColor, 6 QdVector or 7 QdMatrix. With `save`, scene files keep them.
 * Answers 1 for success. */
QUIVEX_API QdInt Qv_User_Data_Set(const char *name, QdShort save, QdInt count, QdShort type,
                                  const void *data);
QUIVEX_API QdInt Qv_User_Data_Inquire(const char *name, QdShort *save, QdInt *count, QdShort *type,
                                      void **data);
QUIVEX_API QdInt Qv_User_Data_Delete(const char *name);
/* Scene files. The status is 0 for success, else 1. */
QUIVEX_API void Qv_BDF_Write(const char *file_name, QdInt *status, ...);
QUIVEX_API void Qv_BDF_Read(const char *file_name, QdInt *status, ...);

#ifdef __cplusplus
}
#endif

#endif
