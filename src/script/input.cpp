/*
 * Holds the text of a script run as a stack of sources: slot 0 is the command string, and above it
 * lie the script files, each opened from the one below. Reading takes place in the innermost
 * source, between at_ and end_. Opening a file stores the outer place and closing it brings that
 * place back, together with the line and file name in the shared ScriptPosition. In a file, the
 * skip methods count each newline they pass, since reports and prompts take their line from there.
 */
#include "script/input.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>

#include "core/files.h"
#include "core/report.h"

namespace qv {
namespace {

constexpr std::string_view kBlanks = " \t\n";

/// Lines end in a newline alone, and a 0 byte ends the text of its line.
void normalise(std::string &text) {
  if (text.find('\r') != std::string::npos) {
    size_t length = 0;
    for (size_t i = 0; i < text.size(); ++i) {
      if (text[i] != '\r' || text[i + 1] != '\n') text[length++] = text[i];
    }
    text.resize(length);
  }
  if (text.find('\0') != std::string::npos) {
    // For the text a, 0, b, newline, c, dropping starts at the 0, takes b along and stops at the
    // newline, which stays. Line counts hold, and the scanner can take a 0 as the end of the
    // source.
    bool dropping = false;
    std::erase_if(text, [&](char c) {
      dropping = c != '\n' && (dropping || c == '\0');
      return dropping;
    });
  }
}

File open_script(const std::string &name) {
  for (const char *variable : {"QX_SEARCHPATH_SCRIPTS", "QX_SEARCHPATH_MASTERS"}) {
    if (File file = open_file(name, "rb", false, variable)) return file;
  }
  return nullptr;
}

/// False after a failed read. Meshes make files of many megabytes, so nothing is copied.
bool read_text(FILE *file, std::string &text) {
  struct stat status = {};
  const bool known = fstat(fileno(file), &status) == 0 && S_ISREG(status.st_mode);
  // The spare byte keeps a full read from filling the buffer, so the loop ends without doubling
  // it. There must be free room before each read, or fread() returns 0 as at the end of the file.
  text.resize(known ? status.st_size + 1 : 4096);
  size_t length = 0;
  while (const size_t count = std::fread(text.data() + length, 1, text.size() - length, file)) {
    length += count;
    if (length == text.size()) text.resize(2 * length);
  }
  text.resize(length);
  return !std::ferror(file);
}

}  // namespace

ScriptInput::ScriptInput(ScriptPosition &position, std::function<void(std::string_view)> echo)
    : position_(position), echo_(std::move(echo)) {
  position_.line = 1;
  set_text({}, true);
}

void ScriptInput::set_text(std::string text, bool echoed) {
  normalise(text);
  std::string &kept = sources_[open_files()].text;
  kept = std::move(text);
  at_ = kept.data();
  end_ = at_ + kept.size();
  // at_ does not pass end_, so end_ + 1 means that no line is left to echo.
  unechoed_ = echoed ? end_ + 1 : at_;
  file_ended_ = false;
}

void ScriptInput::start_string(std::string_view commands) {
  close_all();
  if (commands.empty()) return;
  const size_t last = commands.find_last_not_of(kBlanks);
  // For blank input last is npos, last + 1 wraps to 0, and the text becomes a lone semicolon and
  // newline.
  std::string text(commands.substr(0, last + 1));
  if (!text.ends_with(';')) text += ";\n";
  set_text(std::move(text), true);
}

bool ScriptInput::open_file(const std::string &name) {
  constexpr char kCaller[] = "QV_Open_Script_File()";
  if (open_files() == kMaxFiles) {
    report(Severity::error, "ERR_SCRPTLVL", kCaller, kMaxFiles);
    return false;
  }
  const File file = open_script(name);
  std::string text;
  if (!file || !read_text(file.get(), text)) {
    report(Severity::error, "ERR_SCRPOPEN", kCaller, name);
    return false;
  }

  // Comes before the place is stored, so that at_ and the line are those behind the reading
  // command. It may close a file that has ended, so the outer slot is looked up afterwards.
  end_command();
  Source &outer = sources_[open_files()];
  outer.at = at_;
  outer.unechoed = unechoed_;
  Source &source = sources_[++position_.open_files];
  source.name = position_.file_name = name;
  source.outer_line = position_.line;
  position_.line = 1;
  set_text(std::move(text), false);
  return true;
}

void ScriptInput::close_file() {
  Source &source = sources_[open_files()];
  position_.line = source.outer_line;
  source = {};
  Source &outer = sources_[--position_.open_files];
  position_.file_name = outer.name;
  at_ = outer.at;
  end_ = outer.text.data() + outer.text.size();
  unechoed_ = outer.unechoed;
  file_ended_ = false;
}

void ScriptInput::close_all() {
  while (open_files() > 0) close_file();
  set_text({}, true);
}

void ScriptInput::drop_line() {
  if (open_files() == 0) {
    at_ = end_;
    return;
  }
  const char *newline = std::find(at_, end_, '\n');
  if (newline != end_) {
    ++newline;
    ++position_.line;
  }
  at_ = newline;
}

void ScriptInput::echo_lines() {
  while (unechoed_ <= at_) {
    // The newline that ends the file is told as a line of its own.
    const char *newline = std::find(unechoed_, end_, '\n');
    const std::string_view line(unechoed_, newline);
    unechoed_ = newline + 1;
    echo_(line);  // The host may close the file meanwhile.
  }
}

void ScriptInput::end_command() {
  if (file_ended_) {
    close_file();
    return;
  }
  const char *next = at_;
  if (*next == '#') {
    next = std::find(next, end_, '\n');
  } else {
    while (*next == ' ' || *next == '\t') ++next;
  }
  // Anything else on the line belongs to the next command and stays.
  if (*next != '\n') return;
  at_ = next + 1;
  ++position_.line;
}

void ScriptInput::skip_command(int rejected) {
  if (open_files() == 0) {
    at_ = end_;
    return;
  }
  if (rejected == ';' || file_ended_) return;
  if (rejected == '{') return skip_body(0);
  while (at_ != end_) {
    const char c = *at_++;
    if (c == '\n') ++position_.line;
    if (c == ';') return;
    if (c == '{') return skip_body(0);
  }
}

void ScriptInput::skip_body(int rejected) {
  const int32_t first_line = line();
  // The brace that opens the body is already read. A rejected } closes it, so nothing is skipped;
  // a rejected { gives depth 2, and two closing braces are needed.
  int depth = 1 + (rejected == '{') - (rejected == '}');
  while (depth > 0) {
    if (open_files() == 0) {
      at_ = end_;
      return;
    }
    if (at_ == end_) {
      // A file opened since the command began may end inside the body, which then goes on in the
      // outer source. The one in which the command began may not.
      if (open_files() <= command_level_) {
        report(Severity::error, "LEX_CURLY1", running_command(), first_line);
        return;
      }
      close_file();
      continue;
    }
    const char c = *at_++;
    if (c == '\n') ++position_.line;
    depth += (c == '{') - (c == '}');
  }
}

void ScriptInput::skip_comment_block() {
  const int32_t first_line = line();
  do {
    drop_line();
    if (at_ == end_) {
      report(Severity::error, "LEX_COMT1", running_command(), first_line);
      return;
    }
  } while (!std::string_view(at_, end_).starts_with("comment"));
  drop_line();
}

}  // namespace qv
