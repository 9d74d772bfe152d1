/*
 * Drives a script run. run() prints a prompt, lets parse_command() carry out one command, finishes
 * its line and calls the host, until the input ends. A run also stops early when end_run() has set
 * a status, when abort() has cleared running_, or when the host's answer makes call_host() throw
 * ScriptAborted. Callbacks and reports can re-enter this code or remove the scene, so state is
 * changed before the host is called, and scene_exists() is asked before members are touched on the
 * way out.
 */
#include "script/interpreter.h"

#include <exception>
#include <utility>

#include "core/library.h"
#include "core/message_format.h"
#include "core/report.h"
#include "scene/bdf.h"
#include "scene/scene.h"
#include "script/parser.h"

namespace qv {
namespace {

/// Sets a flag of a scene's script and restores it on every way out. A host may reset the library
/// before it leaves a fatal report: then the flag has gone with its scene.
class ScopedFlag {
 public:
  ScopedFlag(const Scene &scene, bool &flag) : scene_id_(scene.id), flag_(flag) { flag_ = true; }
  ~ScopedFlag() {
    if (scene_exists(scene_id_)) flag_ = false;
  }
  ScopedFlag(const ScopedFlag &) = delete;
  ScopedFlag &operator=(const ScopedFlag &) = delete;

 private:
  const int32_t scene_id_;
  bool &flag_;
};

}  // namespace

/// Stands on the stack of a run. What leaves it by an exception closes its files.
class Interpreter::Run {
 public:
  explicit Run(Interpreter &script) : script_(script), scene_id_(script.scene_.id) {
    script_.running_ = true;
    // Qualified, because the begin() template of Interpreter hides the one of Abortable.
    script_.Abortable::begin();
  }
  ~Run() {
    if (!scene_exists(scene_id_)) return;
    // Compared with the count taken at the start, so that a run begun while an older exception
    // unwinds is not taken for one that failed.
    if (std::uncaught_exceptions() > exceptions_) script_.abort();
    script_.running_ = false;
    script_.end();
  }
  Run(const Run &) = delete;

 private:
  Interpreter &script_;
  const int32_t scene_id_;
  const FreeCallbacks free_;
  const int exceptions_ = std::uncaught_exceptions();
};

Interpreter::Interpreter(Scene &scene)
    : scene_(scene),
      input_(scene.script, [this](std::string_view line) { echo(line); }),
      scanner_(input_) {}

// --- runs ----------------------------------------------------------------------------------------

QdInt Interpreter::execute_script_string(const char *commands) {
  input_.start_string(commands);
  return run(false);
}

QdInt Interpreter::run_script_file(const std::string &name) {
  input_.close_all();
  // close_all() does not reset the line to 1. open_file() stores this value as the line to return
  // to when the file closes.
  scene_.script.line = 1;
  scene_.script.error_count = 0;
  listing_ = true;
  return read_file(name) ? run(true) : QV_SCRIPT_DONE;
}

bool Interpreter::read_file(const std::string &name) {
  if (!input_.open_file(name)) return false;
  scene_.change_bits |= Scene::kScriptOpened;
  return true;
}

QdInt Interpreter::run(bool of_file) {
  ScriptPosition &position = scene_.script;
  position.error_count = 0;
  position.errors_cleared = false;
  listing_ = true;
  prompt_length_ = 0;
  end_status_ = 0;
  const Run under_way(*this);
  const int32_t scene_id = scene_.id;
  for (;;) {
    if (listing_) print_prompt();
    const int level = input_.open_files();
    const int result = parse_command();
    input_.end_command();
    make_last_calls();
    if (!scene_exists(scene_id)) return QV_SCRIPT_ABORTED;  // reset after a fatal report in these
    // A file that has ended has prompted with lines of its own.
    if (input_.open_files() < level) last_prompted_line_ = input_.line() - 1;
    if (!in_file()) listing_ = true;
    if (end_status_ != 0 || !running_) break;
    // The run of a string makes this call at the end of its input too, the run of a file just
    // after commands. It may throw ScriptAborted, and the destructor of Run then closes the files.
    if (result != kEndOfInput || !of_file) call_host(1, nullptr);
    if (result == kEndOfInput) break;
  }
  if (listing_) print_prompt();
  if (end_status_ != 0) return end_status_;
  return position.error_count > 0 || position.errors_cleared ? QV_SCRIPT_ERRORS : QV_SCRIPT_DONE;
}

int Interpreter::parse_command() {
  input_.begin_command();
  const Kept draft(std::make_unique<std::unique_ptr<Draft>>());
  // draft_ is set just while a command is parsed, and drop_command() clears it both after success
  // and after an exception. Code outside a command must therefore test it, as edits_in_place()
  // does.
  draft_ = &*draft;
  scanner_.forget_texts();
  const ScopedFlag mark(scene_, scene_.script.parsing);
  const int32_t scene_id = scene_.id;
  int result;
  try {
    result = script_parse(*this);
  } catch (...) {
    if (scene_exists(scene_id)) drop_command();
    throw;
  }
  draft->reset();
  drop_command();  // at once, while reports still name the place
  return result;
}

void Interpreter::drop_command() {
  // The exchange lets a second call for the same command do nothing.
  if (std::exchange(draft_, nullptr)) abandon_definition();
}

bool Interpreter::edits_in_place() const {
  return draft_ && *draft_ && (*draft_)->edits_in_place();
}

void Interpreter::abort() {
  input_.close_all();
  last_prompted_line_ = input_.line() - 1;
  running_ = aborting_ = false;
  listing_ = true;
  scene_.script.parsing = false;
}

void Interpreter::abandon_definition() {
  if (!scene_.defining_object) return;
  // Cleared before the object is deleted and reported, so that a call that comes back here
  // meanwhile returns at the test above.
  scene_.defining_object = false;
  scene_.open_polygon.reset();
  scene_.current_primitive = nullptr;
  if (Object *object = std::exchange(scene_.object_being_defined, nullptr)) {
    // Copied, because the report needs the name after the object has gone.
    const std::string name = object->name;
    delete_object(*object);
    report(Severity::error, "ERR_DEL_UNC_OBJ", "recover_from_error()", name);
  }
}

void Interpreter::syntax_error(const std::string &message) {
  ScriptPosition &position = scene_.script;
  // With max_errors at 3 and two errors counted, the next one in a file makes 3 >= 3 and is fatal.
  // Outside a file this line counts nothing.
  if (in_file() && ++position.error_count >= position.max_errors) {
    position.error_count = 0;
    report(Severity::fatal, "FATAL_SCR_2MNY");
  }
  const std::string place =
      in_file() ? format_text("found near line %d of script file '%s'. Cause:\n--> %s.\n",
                              position.line, position.file_name, message)
                : format_text("found near line %d. Cause:\n--> %s.\n", position.line, message);
  // Copied, because last_text() is a view into the source, whose text goes if the error handler
  // closes the files.
  const std::string token(scanner_.last_text());
  call_error_handler(Severity::error, "", place.c_str());
  if (!token.empty()) {
    call_error_handler(Severity::error, "", ("Was not expecting: " + token + "\n").c_str());
  }
  if (scene_.defining_object) {
    input_.skip_body(scanner_.last_token());
  } else {
    input_.skip_command(scanner_.last_token());
  }
}

// --- the host's callback -------------------------------------------------------------------------

void Interpreter::call_host(uint16_t kind, const char *text) {
  if (!callback_ || quiet_ || aborting_) return;
  const std::string file = scene_.script.file_name;  // the host may close it
  const QvScriptCallbackInfo info = {kind, text, in_file() ? file.c_str() : nullptr, input_.line(),
                                     prompt_length_};
  QdInt answer = 0;
  callback_(&info, &answer);
  // running_ is false outside a run, or when the callback has itself aborted the run. Nothing is
  // left to stop then, so the answer is ignored.
  if (answer == 0 || !running_) return;

  // While this flag is set, further calls of call_host() return at its first line, so the host
  // cannot answer again during the clean-up.
  const ScopedFlag mark(scene_, aborting_);
  abandon_definition();
  if (listing_) print_prompt();
  abort();
  throw ScriptAborted();
}

bool Interpreter::send(const char *text) {
  if (!callback_) return false;
  call_host(0, text);
  return true;
}

void Interpreter::echo(std::string_view line) {
  if (!callback_ || !listing_) return;
  constexpr size_t kLongest = 298;  // hosts get longer lines in pieces
  const std::string text = std::string(line) + '\n';
  // A line of 300 characters has 301 with its newline and goes out as pieces of 298 and 3.
  for (size_t i = 0; i < text.size(); i += kLongest) send(text.substr(i, kLongest).c_str());
}

void Interpreter::print_prompt() {
  const int32_t line = input_.line();
  if (line == last_prompted_line_) return;
  const std::string prompt = std::to_string(line) + "> ";
  prompt_length_ = static_cast<uint16_t>(prompt.size());
  // Set before sending, so that a callback which asks for the prompt of this line again returns
  // early instead of recursing.
  last_prompted_line_ = line;
  send(prompt.c_str());
}

// --- what other folders call ---------------------------------------------------------------------

Interpreter &script_interpreter() {
  std::shared_ptr<Interpreter> &script = g_scene->interpreter;
  if (!script) script = std::make_shared<Interpreter>(*g_scene);
  return *script;
}

void abort_script_files() {
  if (g_scene && g_scene->interpreter) g_scene->interpreter->abort();
}

void recover_from_error() {
  if (g_scene && g_scene->interpreter) g_scene->interpreter->drop_command();
}

bool send_to_script_callback(const char *text) {
  return g_scene && g_scene->interpreter && g_scene->interpreter->send(text);
}

bool script_runs() {
  if (!g_scene || !g_scene->interpreter || !g_scene->interpreter->running()) return false;
  end_abandoned_work();
  // Asked again, so that the answer reflects the state that end_abandoned_work() leaves.
  return g_scene->interpreter->running();
}

bool script_edits_in_place() {
  return g_scene && g_scene->interpreter && g_scene->interpreter->edits_in_place();
}

void list_variables() {
  script_interpreter().variables().list();
}

}  // namespace qv
