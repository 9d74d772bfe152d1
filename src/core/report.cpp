#include "core/report.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <utility>

#include "core/held_reports.h"
#include "core/library.h"
#include "core/message_files.h"
#include "core/message_format.h"
#include "core/message_table.h"
#include "core/scene_state.h"
#include "core/script_hooks.h"

namespace qv {
namespace {

constexpr size_t kMaxMessage = 511;  // hosts copy messages into buffers of 512 bytes

QvErrorHandler g_handler = Qv_Abort_Err_Handler;
char g_last_label[32];  ///< what the last error of a scene points at

/// The label that is being looked up, null when none is: a report made then cannot be told.
const char *g_label_looked_up = nullptr;

/// The current scene's state. Without a scene there is still a place to look for the last error.
SceneState &scene_state() {
  static SceneState none;
  SceneState *state = current_scene_state();
  return state ? *state : none;
}

void set_last_error(const char *label, Severity severity) {
  std::snprintf(g_last_label, sizeof g_last_label, "%s", label);
  scene_state().last_error = {g_last_label, static_cast<QdInt>(severity)};
}

/// Calls the host's handler. `message` ends in a newline. It is freed before: a host written in C
/// leaves a fatal report by a jump, which runs no destructors.
void call_handler(Severity severity, const char *label, std::string &&message) {
  if (message.size() > kMaxMessage) {
    size_t end = kMaxMessage - 1;
    while ((message[end] & 0xC0) == 0x80) --end;  // not within a UTF-8 character
    message.resize(end);
    message += '\n';
  }
  char text[kMaxMessage + 1];
  std::memcpy(text, message.c_str(), message.size() + 1);
  std::string().swap(message);
  if (severity == Severity::fatal) forget_abort();
  const QvErrorReport report = {static_cast<QdInt>(severity), label, text};
  g_handler(&report);
}

MessageText look_up(const char *label) {
  g_label_looked_up = label;
  MessageText found = look_up_message(label);
  g_label_looked_up = nullptr;
  return found;
}

std::string script_position(const ScriptPosition &script) {
  if (script.open_files > 0 && !script.file_name.empty()) {
    return format_text("found near line %d of script file '%s'. Cause:\n--> ", script.line,
                       script.file_name);
  }
  return script.parsing ? format_text("found near line %d. Cause:\n--> ", script.line)
                        : std::string();
}

/// Counts an error or a warning; true when a script has made as many as it may.
bool too_many_script_errors(ScriptPosition &script) {
  if (script.open_files == 0) {
    if (script.error_count > 0) script.errors_cleared = true;
    script.error_count = 0;
    return false;
  }
  return ++script.error_count >= script.max_errors;
}

/// `format` makes the message of a label's text.
template <class Format>
void make_report(Severity severity, const char *label, Format format) {
  if (!g_initialised) {
    call_handler(Severity::fatal, "",
                 format_text("%s: Tried to report error label '%s' before\n"
                             "rendering library was initialized.\n",
                             "Qv_Report_Error()", label));
    if (severity == Severity::fatal) abort_program();
    return;
  }
  if (g_label_looked_up) {
    const char *first = std::exchange(g_label_looked_up, nullptr);
    call_handler(
        Severity::fatal, "",
        format_text("%s: Recursion detected.\n"
                    "While trying to report error label '%s', another error was\n"
                    "encountered while trying to report the first error. The second error has the\n"
                    "error label '%s'.\n\n"
                    "Probable causes: the error message file was probably not be found,\n"
                    "the environment path(s) pointing to the error message file is incorrect,\n"
                    "or the error reporter got into a recursive loop.\n",
                    "Qv_Report_Error()", first, label));
    abort_program();
  }

  if ((severity == Severity::warning || severity == Severity::error) &&
      too_many_script_errors(scene_state().script)) {
    label = "FATAL_SCR_2MNY";
    severity = Severity::fatal;
  }
  char recorded[sizeof g_last_label];
  std::snprintf(recorded, sizeof recorded, "%s", label);
  set_last_error(recorded, severity);

  const bool is_told = severity != Severity::debug || scene_state().debug_messages;
  std::string message;
  std::vector<std::string> problems;  // of the message files
  if (is_told) {
    // Before the tear-down, which closes the scripts and may free what the arguments point at.
    MessageText found = look_up(label);
    message = script_position(scene_state().script) + format(found.text);
    problems = std::move(found.problems);
  }
  if (severity == Severity::fatal) {
    script_hooks.drop_definition();
    abort_renderer();
  }
  if (is_told) {
    for (std::string &problem : std::exchange(problems, {})) {
      call_handler(Severity::error, "", std::move(problem));
    }
    message += '\n';
    call_handler(severity, label, std::move(message));
    std::fflush(stdout);
    if (severity == Severity::fatal) abort_program();
  }
  // The handler may have called commands, which clear it.
  set_last_error(recorded, severity);
}

void print_report(const QvErrorReport &report, FILE *stream) {
  constexpr const char *kPrefixes[] = {
      "[Quivex INFO MESSAGE]:\n-->> ", "[Quivex DEBUG INFO]:\n-->> ",
      "[Quivex WARNING]:\n-->> ",      "[Quivex RECOVERABLE ERROR]:\n-->> ",
      "[Quivex FATAL ERROR]:\n-->> ",
  };
  if (report.severity < 1 || report.severity > 5) report_unknown_code("QV_Print_Error_Type()");
  if (static_cast<Severity>(report.severity) == Severity::debug && !scene_state().debug_messages) {
    return;
  }
  std::fputs(kPrefixes[report.severity - 1], stream);
  std::fputs(report.message, stream);
  if (static_cast<Severity>(report.severity) == Severity::fatal) abort_program();
}

}  // namespace

void report_arguments(Severity severity, const char *label, std::span<const ReportArg> arguments) {
  if (HeldReports::take(severity, label, arguments)) return;
  make_report(severity, label,
              [&](std::string_view text) { return format_message(text, arguments); });
}

void report_unknown_code(const char *caller) {
  report(Severity::fatal, "FATAL_DEF_REACHED", caller);
}

void clear_last_error() {
  scene_state().last_error = {nullptr, 0};
}

void call_error_handler(Severity severity, const char *label, const char *message) {
  call_handler(severity, label, message);
}

void reset_error_handler() {
  g_handler = Qv_Print_Err_Handler;
}

}  // namespace qv

using namespace qv;

void Qv_Report_Error(QdInt severity, const char *label, ...) {
  va_list list;
  va_start(list, label);
  make_report(static_cast<Severity>(severity), label ? label : "", [&](std::string_view text) {
    // The library's own labels keep their arguments, whatever an edited file asks for.
    const std::string_view own = find_message(label ? label : "");
    return format_message(text, fetch_arguments(own.empty() ? text : own, list));
  });
  va_end(list);
}

void Qv_Inquire_Last_Error(const QvLastError **pair) {
  SceneState &state = scene_state();
  if (!g_initialised && !g_initialising) state.last_error = {nullptr, 1};
  *pair = &state.last_error;
}

void Qv_Set_Error_Handler(QvErrorHandler handler) {
  api_entry_check("Qv_Set_Error_Handler()");
  g_handler = handler ? handler : Qv_Print_Err_Handler;
}

void Qv_Reset_Error_Handler() {
  clear_last_error();
  reset_error_handler();
}

void Qv_Print_Err_Handler(const QvErrorReport *report) {
  print_report(*report, stderr);
}

void Qv_Ignore_Err_Handler(const QvErrorReport *) {}

void Qv_Abort_Err_Handler(const QvErrorReport *report) {
  print_report(*report, stderr);
  abort_program();
}
