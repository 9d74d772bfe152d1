// Runs scripts: a loop that parses and carries out one command after the other. Each scene has an
// interpreter of its own, which keeps its variables and settings between runs.
#pragma once

#include <cassert>
#include <memory>
#include <string>

#include "core/abortable.h"
#include "quivex/script.h"
#include "script/input.h"
#include "script/scanner.h"
#include "script/variables.h"

namespace qv {

struct AutoMapSettings;
struct Scene;

/// What a command collects until its last rule completes: its settings, an entity in the making.
/// It goes with the command, finished or not, so that a syntax error leaves nothing behind.
struct Draft {
  virtual ~Draft() = default;
  /// True when settings go straight into an entity of the scene, which must stay until then.
  virtual bool edits_in_place() const { return false; }
};

class Interpreter : public Abortable {
 public:
  explicit Interpreter(Scene &scene);

  // --- runs --------------------------------------------------------------------------------------

  /// One run; a status for the host. An abort by the host arrives as a ScriptAborted.
  QdInt execute_script_string(const char *commands);
  QdInt run_script_file(const std::string &name);
  /// Goes on with the text of a file, and then with the next line of the one that asked for it.
  bool read_file(const std::string &name);
  bool running() const { return running_; }
  bool edits_in_place() const;
  /// Closes all files and drops the rest of the input. A run that is under way ends.
  void abort() override;
  /// Ends the command that is being parsed, and deletes an object whose definition is open. Its
  /// draft stays: a fatal report may come from it.
  void drop_command();

  // --- the host's callback -----------------------------------------------------------------------

  void set_callback(QvScriptCallback callback) { callback_ = callback; }
  void set_quiet(bool quiet) { quiet_ = quiet; }
  /// False when the host has no callback.
  bool send(const char *text);
  void print_prompt();

  // --- for the actions of the grammar ------------------------------------------------------------

  /// Starts the command's draft; a draft that is there goes.
  template <class T, class... Args>
  T &begin(Args &&...args) {
    draft_->reset();
    auto draft = std::make_unique<T>(std::forward<Args>(args)...);
    T &started = *draft;
    *draft_ = std::move(draft);
    return started;
  }
  /// The draft that the command's first rules have begun.
  template <class T>
  T &draft() {
    assert(dynamic_cast<T *>(draft_->get()));
    return static_cast<T &>(**draft_);
  }

  ScriptInput &input() { return input_; }
  Scanner &scanner() { return scanner_; }
  Variables &variables() { return variables_; }
  bool in_file() const { return input_.open_files() > 0; }

  /// The last list of numbers, the last matrix.
  NumberList numbers;
  QdMatrix matrix = {};
  /// The automatic-map settings that the command edits.
  AutoMapSettings *automap = nullptr;

  /// Ends the run after this command, with the status.
  void end_run(QdInt status) { end_status_ = status; }
  /// Off: lines are not echoed, and no prompt and no list of options is sent.
  void set_listing(bool on) { listing_ = on; }
  bool listing() const { return listing_; }

  /// Tells the host of a command that the grammar does not accept, and skips what is left of it.
  void syntax_error(const std::string &message);

 private:
  class Run;

  void abandon_definition();
  QdInt run(bool of_file);
  int parse_command();
  void echo(std::string_view line);
  void call_host(uint16_t kind, const char *text);

  Scene &scene_;
  ScriptInput input_;
  Scanner scanner_;
  Variables variables_;
  std::unique_ptr<Draft> *draft_ = nullptr;  ///< while a command is parsed

  QvScriptCallback callback_ = nullptr;
  bool quiet_ = false;
  bool listing_ = true;
  bool running_ = false;
  bool aborting_ = false;
  uint16_t prompt_length_ = 0;
  int32_t last_prompted_line_ = 0;
  QdInt end_status_ = 0;
};

/// The host's callback has asked for the end of the run.
struct ScriptAborted {};

/// The current scene's interpreter.
Interpreter &script_interpreter();

// What the folders below ask for. Each works on the current scene.
void abort_script_files();
void recover_from_error();
/// False when the host has no callback.
bool send_to_script_callback(const char *text);
bool script_runs();
bool script_edits_in_place();
void list_variables();

}  // namespace qv
