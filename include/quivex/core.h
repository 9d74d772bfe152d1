/* Library core: life cycle, handlers, reports, environment and files, maths, colour. */
#ifndef QUIVEX_CORE_H
#define QUIVEX_CORE_H

#include "quivex/keywords.h"
#include "quivex/types.h"

#ifdef __cplusplus
extern "C" {
#endif

struct QvOutputDriver;

/* --- records that handlers receive ------------------------------------------------------------ */

typedef struct QvErrorReport {
  QdInt severity;      /* 1 message, 2 debug, 3 warning, 4 error, 5 fatal */
  const char *label;   /* empty for what concerns the reports themselves */
  const char *message; /* at most 511 characters, valid during the call only */
} QvErrorReport;

typedef struct QvLastError {
  const char *label; /* null: no error */
  QdInt severity;
} QvLastError;

typedef struct QvUserInterruptInfo {
  QdInt reason; /* 1 work starts, 2 it has ended, 3 progress */
  QdInt value_a, value_b;
  QdToken rendering_method;
  QdInt answer; /* 0 go on, anything else abort */
} QvUserInterruptInfo;

typedef struct QvUserConfirmRequest {
  QdInt type; /* 1 overwrite a file, 2 create shadow maps, 3 create automatic maps */
  const char *file_name;
  const char *directory;
} QvUserConfirmRequest;

typedef struct QvLocalDateTime {
  QdShort hour, minute, second, day;
  QdShort month; /* 0 to 11 */
  QdShort year;  /* since 1900 */
} QvLocalDateTime;

/* The first argument of every output-driver callback. */
typedef struct QvRenderState {
  struct QvOutputDriver *current_driver; /* the driver whose callback is being called */
  QdInt requested_x_resolution, requested_y_resolution;
  QdInt corrected_x_resolution, corrected_y_resolution;
  QdInt x_resolution, y_resolution; /* what the renderers produce */
  QdInt first_column, first_row, last_column, last_row;
  QdInt abort_request;
  QdInt wireframe, fast_wireframe;
} QvRenderState;

typedef void (*QvErrorHandler)(const QvErrorReport *report);
typedef void (*QvUserInterruptHandler)(QvUserInterruptInfo *info, QdInt *answer);
typedef void (*QvUserConfirmHandler)(const QvUserConfirmRequest *request, QdInt *answer);

/* --- life cycle ------------------------------------------------------------------------------- */

/* Starts the library. `home` is the folder of the installed data, `working_dir` the one that files
 * are written to; null takes QX_HOME and QX_WORKING_DIR of the environment, else the folder of the
 * installation and the current directory. */
QUIVEX_API void Qv_Initialize(const char *home, const char *working_dir);
QUIVEX_API void Qv_Reset(void);
/* Ends the render that is running, from within any of its callbacks. It does what the interrupt
 * handler's answer to abort does: a fatal report, which the error handler has to leave if the host
 * is to survive. */
QUIVEX_API void Qv_Abort_Renderer(void);
QUIVEX_API void Qv_Exit_Cleanup(void);
QUIVEX_API void Qv_Exit_Program(void);
QUIVEX_API void Qv_Abort_Program(void);
QUIVEX_API void Qv_Inquire_Version(const char **text);
QUIVEX_API void Qv_Inquire_Copyright(const char **text);

/* --- errors ----------------------------------------------------------------------------------- */

/* After a fatal report (severity 5) the process ends when the handler returns. A host that must
 * survive leaves its handler: C++ by an exception, C by longjmp, which may leak some memory.
 * Before Qv_Initialize and after Qv_Reset every report is fatal to the built-in handlers. A null
 * handler stands for Qv_Print_Err_Handler. */
QUIVEX_API void Qv_Set_Error_Handler(QvErrorHandler handler);
QUIVEX_API void Qv_Reset_Error_Handler(void);
QUIVEX_API void Qv_Print_Err_Handler(const QvErrorReport *report);
QUIVEX_API void Qv_Ignore_Err_Handler(const QvErrorReport *report);
QUIVEX_API void Qv_Abort_Err_Handler(const QvErrorReport *report);
/* The text of the label comes from the message files. Behind the label stand the arguments that its
 * text asks for, as with printf; %n and * are not supported. */
QUIVEX_API void Qv_Report_Error(QdInt severity, const char *label, ...);
QUIVEX_API void Qv_Inquire_Last_Error(const QvLastError **pair);

/* --- interrupts, confirmations, console ------------------------------------------------------- */

QUIVEX_API void Qv_Set_User_Interrupt_Handler(QvUserInterruptHandler handler);
QUIVEX_API QvUserInterruptHandler Qv_Inquire_User_Interrupt_Handler(void);
QUIVEX_API void Qv_Reset_User_Interrupt_Handler(void);
QUIVEX_API void QV_Setup_User_Interrupt_Struct(QvUserInterruptInfo *info);
QUIVEX_API void Qv_Set_User_Confirmation_Handler(QvUserConfirmHandler handler);
QUIVEX_API QvUserConfirmHandler Qv_Inquire_User_Confirmation_Handler(void);
QUIVEX_API void Qv_Reset_User_Confirmation_Handler(void);
/* Waits for one key press, without echo; -1 when standard input is no console. */
QUIVEX_API QdInt Qv_Get_Key(void);
QUIVEX_API void Qv_Get_Local_DateTime(QvLocalDateTime *out);

/* --- memory, environment, files --------------------------------------------------------------- */

QUIVEX_API void *Qv_Alloc_Memory(QdInt report, QdInt zero_fill, size_t size);
QUIVEX_API void *Qv_Realloc_Memory(QdInt report, void *block, size_t size);
QUIVEX_API void Qv_Free_Memory(void *block);

QUIVEX_API void Qv_Set_Environment(const char *name, const char *value);
QUIVEX_API void Qv_Inquire_Environment(const char *name, const char **value);

/* Paths that the library stores need room for 300 characters; one that is longer comes back empty.
 *
 * Opens a stdio stream (FILE *), to be closed with Qv_Fclose_File. */
QUIVEX_API void *Qv_Search_And_Open_File(const char *name, const char *mode, QdShort confirm,
                                         const char *path_variable, char *found_path);
QUIVEX_API void Qv_Fclose_File(void *stream);
QUIVEX_API void Qv_File_Exists(const char *name, QdInt *exists);
/* -1 when there is no such file; at most 2147483647. */
QUIVEX_API void Qv_Filesize(const char *name, const char *directory, QdInt *size);
QUIVEX_API void Qv_Convert_Pathname(char *path);
QUIVEX_API void Qv_Check_File_Extension(const char *name, char *out, const char *extension);
QUIVEX_API QdInt Qv_Handle_File_Backup(const char *name, const char *path_variable,
                                       char *backup_name);
QUIVEX_API QdInt Qv_Determine_Image_File_Type(const char *name, QdToken *type);

/* --- keywords, names, patterns ---------------------------------------------------------------- */

QUIVEX_API QdToken Qv_Inquire_Token(const char *text);
QUIVEX_API void Qv_Verify_Handle_Name(const char *name, QdShort is_file_name, QdInt *valid);
QUIVEX_API void Qv_Text_Has_Wildcards(const char *text, QdInt *result);
QUIVEX_API void Qv_Pattern_Match(const char *pattern, const char *text, QdShort ignore_case,
                                 QdInt *match, QdInt *pattern_ok);
QUIVEX_API void Qv_Verify_Search_Pattern(const char *pattern, QdInt *valid);

/* --- vectors ---------------------------------------------------------------------------------- */

QUIVEX_API void Qv_Vector_Scale(const QdVector *v, QdFloat s, QdVector *out);
QUIVEX_API void Qv_Vector_Add(const QdVector *a, const QdVector *b, QdVector *out);
QUIVEX_API void Qv_Vector_Subtract(const QdVector *a, const QdVector *b, QdVector *out);
QUIVEX_API void Qv_Vector_Zero(QdVector *v);
QUIVEX_API void Qv_Vector_Transform(QdInt n, QdShort row_vectors, QdShort no_divide, QdShort do_x,
                                    QdShort do_y, QdShort do_z, const QdVector *in,
                                    const QdMatrix *m, QdVector *out);
QUIVEX_API QdFloat Qv_Vector_Direction(const QdVector *a, const QdVector *b, QdVector *out);
QUIVEX_API void Qv_Vector_Reflect(QdVector *v);
QUIVEX_API QdFloat Qv_Vector_Normalize(QdVector *v);
QUIVEX_API QdInt Qv_Compute_Normal(const QdVector *points, QdShort n, QdVector *out);
QUIVEX_API void Qv_Compute_Cross_Product(const QdVector *a, const QdVector *b, QdVector *out);
QUIVEX_API QdFloat Qv_Compute_Polygon_Area(const QdVector *points, QdShort n);
QUIVEX_API QdFloat Qv_Compute_Power(QdFloat x, QdShort n);

/* --- matrices --------------------------------------------------------------------------------- */

QUIVEX_API void Qv_Matrix_Identity(QdMatrix *m);
QUIVEX_API void Qv_Matrix_Display(const QdMatrix *m, QdShort indent);
QUIVEX_API void Qv_Matrix_Copy(const QdMatrix *source, QdMatrix *destination);
/* The angle is in radians. */
QUIVEX_API void Qv_Matrix_Create_Axis_Rotation(QdFloat angle, const QdVector *axis, QdMatrix *out);
QUIVEX_API QdFloat Qv_Matrix_Adjoint(const QdMatrix *m, QdMatrix *adjoint);
QUIVEX_API QdInt Qv_Matrix_Invert(const QdMatrix *m, QdMatrix *inverse);
QUIVEX_API void Qv_Matrix_Transpose(const QdMatrix *m, QdMatrix *out);
/* The rotation is in degrees, about x, then y, then z. */
QUIVEX_API void Qv_Matrix_Decompose(const QdMatrix *m, QdVector *scale, QdVector *shear,
                                    QdVector *rotation, QdVector *translation);
/* order other than 0: a then b; order 0: b then a. */
QUIVEX_API void Qv_Matrix_Multiply(QdShort order, const QdMatrix *a, const QdMatrix *b,
                                   QdMatrix *out);

QUIVEX_API QdEulerAngles Qv_Euler_(QdFloat first, QdFloat second, QdFloat third, QdInt order);
QUIVEX_API QdQuat Qv_Euler_To_Quat(QdEulerAngles angles);
QUIVEX_API void Qv_Euler_To_QdMatrix(QdEulerAngles angles, QdMatrix *out);
QUIVEX_API QdEulerAngles Qv_Euler_From_QdMatrix(const QdMatrix *m, QdInt order);
QUIVEX_API QdEulerAngles Qv_Euler_From_Quat(QdQuat q, QdInt order);

QUIVEX_API void Qv_Init_QdAxes_Structure(QdAxes *axes);
QUIVEX_API uint16_t Qv_Crc16(const void *bytes, uint16_t length);

/* --- colour ----------------------------------------------------------------------------------- */

QUIVEX_API void Qv_Gamma_Correct(const QdColor *in, QdColor *out, QdInt count, QdFloat gamma);

#ifdef __cplusplus
}
#endif

#endif
