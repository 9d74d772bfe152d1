// A host of the installed library: provokes a warning, reads it back and survives a fatal report.
#include <quivex/quivex.h>

#include <cstring>

struct Fatal {};

static void handle(const QvErrorReport *report) {
  if (report->severity == 5) throw Fatal();
}

int main() {
  Qv_Initialize(nullptr, nullptr);
  Qv_Set_Error_Handler(handle);
  Qv_Initialize(nullptr, nullptr);
  const QvLastError *error;
  Qv_Inquire_Last_Error(&error);
  if (!error->label || std::strcmp(error->label, "ERR_LIB_INITD") != 0) return 1;

  Qv_Object_Define("open", CMDEND);
  try {
    Qv_Object_Define("nested", CMDEND);
    return 2;
  } catch (const Fatal &) {
  }
  Qv_Reset();
}
