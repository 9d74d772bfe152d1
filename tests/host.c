/* A host written in C, which leaves its error handler by a jump. */
#include "quivex/quivex.h"

#include <setjmp.h>
#include <string.h>

static jmp_buf g_recovery;
static char g_label[64];

static void leave(const QvErrorReport *report) {
  if (report->severity != 5) return;
  strncpy(g_label, report->label, sizeof g_label - 1);
  longjmp(g_recovery, 1);
}

/* Runs into a fatal report `times` times; answers its label. */
const char *survive_fatal_reports(int times);
const char *survive_fatal_reports(int times) {
  volatile int left = times;
  Qv_Set_Error_Handler(leave);
  (void)setjmp(g_recovery);
  if (left-- > 0) Qv_Report_Error(5, "FATAL_USER_ABORT", "host()");
  return g_label;
}
