// The text that a script run reads: a command string, or script files that read each other.
#pragma once

#include <array>
#include <functional>
#include <string>
#include <string_view>

#include "core/scene_state.h"

namespace qv {

class ScriptInput {
 public:
  /// `echo` receives each line of a file, without its newline, before
  /// anything in it is read.
  ScriptInput(ScriptPosition &position, std::function<void(std::string_view)> echo);

  ScriptInput(const ScriptInput &) = delete;
  ScriptInput &operator=(const ScriptInput &) = delete;

  /// Drops all input and reads a command string. The line count goes on from the last one.
  void start_string(std::string_view commands);
  /// Reads a file, and then goes on behind the command that asked for it.
  bool open_file(const std::string &name);
  void close_all();

  int open_files() const { return position_.open_files; }
  int32_t line() const { return position_.line; }

  void begin_command() { command_level_ = open_files(); }
  /// What the last command has left on its line, and a file that has ended, are done with.
  void end_command();

  /// Skips what is left of a bad command after the token that was not expected.
  void skip_command(int rejected);
  /// The same inside the braced body of the command.
  void skip_body(int rejected);
  void skip_comment_block();

 private:
  friend class Scanner;

  static constexpr int kMaxFiles = 5;

  struct Source {
    std::string text;
    std::string name;
    const char *at = nullptr;  ///< where reading goes on once the inner file has ended
    const char *unechoed = nullptr;
    int32_t outer_line = 0;
  };

  void set_text(std::string text, bool echoed);
  void close_file();
  void drop_line();
  void echo_lines();
  const char *end() const { return end_; }

  ScriptPosition &position_;
  const std::function<void(std::string_view)> echo_;
  std::array<Source, kMaxFiles + 1> sources_;  ///< the first is the command string
  int command_level_ = 0;                      ///< the source in which the command began

  // Of the innermost source. Its text ends in a 0, so that looking one character ahead is safe.
  const char *at_ = nullptr, *end_ = nullptr;
  const char *unechoed_ = nullptr;  ///< start of the first line that was not echoed yet
  bool file_ended_ = false;         ///< its end was told, and it closes before the next token
};

}  // namespace qv
