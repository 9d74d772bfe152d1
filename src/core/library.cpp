#include "core/library.h"

#include <termios.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <utility>

#include "core/abortable.h"
#include "core/report.h"
#include "core/scene_state.h"
#include "core/script_hooks.h"

namespace qv {

bool g_initialised = false;
bool g_initialising = false;
bool g_abort_in_progress = false;
QvRenderState g_render_state = {};

namespace {

QvUserInterruptHandler g_interrupt_handler = nullptr;
QvUserConfirmHandler g_confirmation_handler = nullptr;

/// Answers when the host has no handler of its own: goes on, and says so.
void default_confirmation_handler(const QvUserConfirmRequest *request, QdInt *answer) {
  constexpr char kCaller[] = "QV_Default_User_Confirmation_Handler()";
  *answer = 1;
  switch (request->type) {
    case 1:
      report(Severity::error, "ERR_NO_USER_CONF", kCaller, request->file_name, request->directory);
      break;
    case 2:
      report(Severity::error, "ERR_NO_USER_CONF_SM", kCaller);
      *answer = 0;
      break;
    case 3:
      report(Severity::error, "ERR_NO_USER_CONF_ENV", kCaller);
      *answer = 0;
      break;
  }
}

QdToken render_method_token() {
  switch (current_scene_state()->render_method()) {
    case tok::ZSCANLINE:
      return qk_zscanline;
    case tok::ZBUFFER:
      return qk_zbuffer;
    case tok::PAINTERS:
      return qk_painters;
    case tok::HIDDENRAS:
      return qk_hiddenras;
    case tok::SHADOWMAP:
      return qk_shadowmap;
    default:
      return qk_wireframe;
  }
}

/// True when the host's callback answers to abort.
bool call_interrupt_handler(int32_t reason, int32_t a, int32_t b) {
  if (!g_interrupt_handler) return false;
  QvUserInterruptInfo info = {reason, a, b, render_method_token(), 0};
  g_interrupt_handler(&info, &info.answer);
  return info.answer != 0;
}

}  // namespace

void check_lib_initialized(const char *caller) {
  if (!g_initialised && !g_initialising) {
    report(Severity::fatal, "FATAL_LIB_NOT_INIT", caller);
  }
}

void api_definition_entry_check(const char *caller) {
  check_lib_initialized(caller);
  clear_last_error();
}

void api_entry_check(const char *caller) {
  api_definition_entry_check(caller);
  if (current_scene_state()->defining_object) end_abandoned_work();  // it may be a script's
  if (current_scene_state()->defining_object) {
    report(Severity::fatal, "FATAL_INSIDE_OBJ_DEF", caller);
  }
}

bool refuse(ReportLabel<const char *> label, const char *caller) {
  if (!std::exchange(reports_refusal(), true)) {
    report(Severity::error, label, caller);
    reports_refusal() = false;
  }
  return true;
}

bool refused_during_render(const char *caller) {
  return is_rendering() && refuse("ERR_DURING_RENDER", caller);
}

void reset_handlers() {
  reset_error_handler();
  g_confirmation_handler = default_confirmation_handler;
  g_interrupt_handler = nullptr;
}

AbortMark::AbortMark() {
  g_abort_in_progress = true;
  g_render_state.abort_request = 1;
}

AbortMark::~AbortMark() {
  g_abort_in_progress = false;
  g_render_state.abort_request = 0;
}

void abort_renderer() {
  if (!g_initialised) return;
  // One that a fatal report interrupts will not be returned to: this one goes on with it.
  const AbortMark mark;
  abort_abortables();
  script_hooks.abort_files();
}

void forget_abort() {
  forget_work();
  g_abort_in_progress = false;
  g_render_state.abort_request = 0;
}

void abort_program() {
  std::fputs("\nAborting program due to an un-recoverable error.\n", stderr);
  std::exit(255);
}

bool check_user_interrupt(int32_t a, int32_t b) {
  return call_interrupt_handler(3, a, b);
}

void poll_user_abort(const char *caller) {
  if (check_user_interrupt(-1, -1)) report(Severity::fatal, "FATAL_USER_ABORT", caller);
}

void notify_user_interrupt(int32_t reason, int32_t a, int32_t b) {
  call_interrupt_handler(reason, a, b);
}

QvUserConfirmHandler user_confirmation_handler() {
  return g_confirmation_handler;
}

int read_key() {
  termios before;
  if (tcgetattr(STDIN_FILENO, &before) != 0) return -1;
  termios raw = before;
  raw.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO);
  raw.c_cc[VMIN] = 1;
  raw.c_cc[VTIME] = 0;
  std::fflush(stdout);
  tcsetattr(STDIN_FILENO, TCSANOW, &raw);
  unsigned char key;
  const bool pressed = read(STDIN_FILENO, &key, 1) == 1;
  tcsetattr(STDIN_FILENO, TCSANOW, &before);
  return pressed ? key : -1;
}

void press_any_key() {
  std::fputs("Press any key to continue...", stdout);
  read_key();
}

}  // namespace qv

using namespace qv;

void Qv_Abort_Renderer() {
  clear_last_error();
  // The render must not go on without its pass: only a fatal report never returns to it.
  if (is_rendering() && !g_abort_in_progress) {
    report(Severity::fatal, "FATAL_USER_ABORT", "Qv_Abort_Renderer()");
  }
  abort_renderer();
}

void Qv_Exit_Cleanup() {
  clear_last_error();
}

void Qv_Exit_Program() {
  if (g_initialised) clear_last_error();
  std::exit(0);
}

void Qv_Abort_Program() {
  abort_program();
}

void Qv_Inquire_Version(const char **text) {
  api_entry_check("Qv_Inquire_Version()");
  *text = kVersionText;
}

void Qv_Inquire_Copyright(const char **text) {
  api_entry_check("Qv_Inquire_Copyright()");
  *text = "Copyright (c) 2026 the Quivex developers.";
}

void Qv_Set_User_Interrupt_Handler(QvUserInterruptHandler handler) {
  api_entry_check("Qv_Set_User_Interrupt_Handler()");
  g_interrupt_handler = handler;
}

QvUserInterruptHandler Qv_Inquire_User_Interrupt_Handler() {
  api_entry_check("Qv_Inquire_User_Interrupt_Handler()");
  return g_interrupt_handler;
}

void Qv_Reset_User_Interrupt_Handler() {
  g_interrupt_handler = nullptr;
}

void QV_Setup_User_Interrupt_Struct(QvUserInterruptInfo *info) {
  *info = {3, -1, -1, render_method_token(), info->answer};
}

void Qv_Set_User_Confirmation_Handler(QvUserConfirmHandler handler) {
  api_entry_check("Qv_Set_User_Confirmation_Handler()");
  g_confirmation_handler = handler;
}

QvUserConfirmHandler Qv_Inquire_User_Confirmation_Handler() {
  api_entry_check("Qv_Inquire_User_Confirmation_Handler()");
  return g_confirmation_handler;
}

void Qv_Reset_User_Confirmation_Handler() {
  clear_last_error();
  g_confirmation_handler = default_confirmation_handler;
}

QdInt Qv_Get_Key() {
  return read_key();
}

void Qv_Get_Local_DateTime(QvLocalDateTime *out) {
  const std::time_t now = std::time(nullptr);
  std::tm local = {};
  localtime_r(&now, &local);
  *out = {static_cast<QdShort>(local.tm_hour), static_cast<QdShort>(local.tm_min),
          static_cast<QdShort>(local.tm_sec),  static_cast<QdShort>(local.tm_mday),
          static_cast<QdShort>(local.tm_mon),  static_cast<QdShort>(local.tm_year)};
}
