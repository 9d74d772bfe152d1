/* The command language: whatever the library does, written as text. */
#ifndef QUIVEX_SCRIPT_H
#define QUIVEX_SCRIPT_H

#include "quivex/keywords.h"
#include "quivex/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* What Qv_Script_Command answers: one of these, joined with change bits. */
#define QV_SCRIPT_DONE 1
#define QV_SCRIPT_ERRORS 0x11 /* the run ended, and a file had errors */
#define QV_SCRIPT_ABORTED 2   /* the callback ended it */
#define QV_SCRIPT_RESET 4     /* the script asks the host to reset the library */
#define QV_SCRIPT_QUIT 8      /* the script asks the host to end */

#define QV_SCRIPT_FILE_READ 0x1000
#define QV_SCRIPT_HIERARCHY_CHANGED 0x2000
#define QV_SCRIPT_TRANSFORM_CHANGED 0x4000
#define QV_SCRIPT_INSTANCE_CHANGED 0x8000

typedef struct QvScriptCallbackInfo {
  uint16_t kind;    /* 0 text: a line read, a prompt, output of the library; 1 between commands */
  const char *text; /* null between commands */
  const char *file; /* the script file being read, null for a command string */
  QdInt line;
  uint16_t prompt_length;
} QvScriptCallbackInfo;

/* The record is valid during the call only. Setting `abort` to another value than 0 ends the
 * script. The callback can't run scripts itself, and must leave the scene in place. Within a
 * command that edits an entity, Qv_Remove, Qv_Flush and Qv_BDF_Read are refused. */
typedef void (*QvScriptCallback)(const QvScriptCallbackInfo *info, QdInt *abort);

/* Runs script text, from a string (qk_execute) or a file (qk_read), and sets how scripts run. */
QUIVEX_API QdInt Qv_Script_Command(QdToken first, ...);

/* Completes a word of the command language. `result` is 0 for no match, 1 for the one word that is
 * meant, 2 for several; -n for several that share their first n characters with `word`. The words
 * that match are printed when there are several. */
QUIVEX_API void keyword_search(const char *prefix, const char **word, QdShort *result);

#ifdef __cplusplus
}
#endif

#endif
