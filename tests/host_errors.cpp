// A host of the installed library: provokes a warning, reads it back and survives a fatal report,
// and a callback that it leaves by a jump.
#include <quivex/quivex.h>

#include <csetjmp>
#include <cstring>

struct Fatal {};

static void handle(const QvErrorReport *report) {
  if (report->severity == 5) throw Fatal();
}

static std::jmp_buf way_out;

static void leave(QvUserInterruptInfo *, QdInt *) {
  std::longjmp(way_out, 1);
}

static void render_whole(QdToken, ...) {
  Qv_Set_User_Interrupt_Handler(nullptr);
  Qv_Render(CMDEND);
}

// What is called first stands on the stack where the next one will.
static void call(void (*command)(QdToken, ...)) {
  if (setjmp(way_out) == 0) command(CMDEND);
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
  Qv_Object_End(CMDEND);

  Qv_Set_User_Interrupt_Handler(leave);
  call(Qv_Render);
  call(render_whole);
  Qv_Inquire_Last_Error(&error);
  if (error->severity > 2) return 3;
  Qv_Reset();
}
