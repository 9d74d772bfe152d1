/*
 * Turns the characters of the innermost source into grammar tokens. next() calls scan(), which
 * passes over blanks and comments and hands numbers, words, variables and quoted texts to a method
 * each. These advance the read position of ScriptInput directly and set text_ to a view of the
 * token for error messages. Texts passed to the grammar are copied by keep(), so they outlast the
 * source but not the command, as forget_texts() drops them before the next one.
 */
#include "script/scanner.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>

#include "core/report.h"
#include "script/maths.h"

namespace qv {
namespace {

// The token for the end of one file; 0 is left for the end of all input.
constexpr char kEndOfFile = 7;
constexpr size_t kLongestText = 255;

constexpr bool is_digit(char c) {
  return c >= '0' && c <= '9';
}
constexpr bool is_letter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

constexpr auto kWordCharacters = [] {
  // Indexed by byte value. Since path characters count, a:/b.c is a single word, while a minus
  // sign ends a word.
  std::array<bool, 256> table = {};
  for (int c = 0; c < 256; ++c) {
    table[c] = is_letter(char(c)) || is_digit(char(c)) || c == '_' || c == '.' || c == '/' ||
               c == ':' || c == '\\';
  }
  return table;
}();

/// What from_chars can't represent is infinite or 0, as the C library has it.
float out_of_range(const char *first, const char *last) {
  double wide = 0;
  // A double still tells the two cases apart: 1e-60 becomes 0 and 1e60 infinite. Beyond its range
  // the spelling decides: 1e-999 has a minus behind the exponent letter and gives 0, -1e999 gives
  // minus infinity. Without an exponent, a leading 0 or point means tiny.
  if (std::from_chars(first, last, wide).ec == std::errc()) {
    return std::abs(wide) < 1 ? 0.0f : std::copysign(INFINITY, static_cast<float>(wide));
  }
  const char *digit = first + (*first == '-');
  const char *exponent = std::find_if(digit, last, is_letter);
  const bool tiny = exponent != last ? exponent[1] == '-' : *digit == '0' || *digit == '.';
  return tiny ? 0.0f : *first == '-' ? -INFINITY : INFINITY;
}

}  // namespace

Name Scanner::keep(std::string_view text) {
  key_ = text;
  // Elements of an unordered_set keep their address when it grows, so names handed out earlier
  // stay valid, and equal texts share one.
  return {&*kept_.insert(key_).first};
}

int Scanner::next(Value &value) {
  return token_ = scan(value);
}

int Scanner::scan(Value &value) {
  for (;;) {
    // Comes before the position is read, since the host may close the file during the echo and so
    // change at_.
    if (input_.at_ >= input_.unechoed_) input_.echo_lines();
    const char *&at = input_.at_;
    const char *const start = at;
    text_ = {start, 1};
    const char c = *start;
    if (is_digit(c)) return number(value);
    if (is_letter(c)) return word(value);
    switch (c) {
      case '\n':
        ++input_.position_.line;
        [[fallthrough]];
      case ' ':
      case '\t':
        ++at;
        break;
      case '-':
      case '.':
        // A minus directly before a number belongs to it, so 5-3 yields the numbers 5 and -3 and
        // no minus token.
        if (is_digit(start[1]) || (c == '-' && start[1] == '.' && is_digit(start[2]))) {
          return number(value);
        }
        ++at;
        if (c == '-') return c;
        break;
      case '\\':
        ++at;  // before a newline, which then is a blank like any other
        break;
      case '#':
        // Stops at the newline, which the next round counts.
        at = std::find(start, input_.end(), '\n');
        break;
      case '/':
        ++at;
        if (*at != '*') return c;
        ++at;
        if (input_.open_files() > 0) {
          skip_comment();
        } else {
          report(Severity::error, "LEX_C_STYLE", running_command());
        }
        break;
      case '*':
        ++at;
        if (*at != '/') return c;
        ++at;
        report(Severity::error, "LEX_C_ENDCOMMENT", running_command());
        break;
      case '"':
        // Without a closing quote just the quote itself is skipped, and what follows is read as
        // ordinary tokens.
        if (string(value)) return tok::STRING;
        ++at;
        break;
      case '!':
        if (is_letter(start[1])) return variable(value);
        ++at;
        break;
      case '=':
      case '+':
      case '(':
      case ')':
      case '{':
      case '}':
      case '?':
      case ',':
      case ';':
        ++at;
        return c;
      case '\0':
        text_ = {};
        if (input_.open_files() == 0) return 0;
        // The end is told once while the file is still open, so that reports can name it. The next
        // call closes it and reads on in the outer source.
        if (!input_.file_ended_) {
          input_.file_ended_ = true;
          return kEndOfFile;
        }
        // A command that the outermost file leaves open ends with it; one of a string, which has
        // read that file, goes on.
        if (input_.open_files() == 1 && input_.command_level_ > 0) return 0;
        input_.close_file();
        break;
      default:
        ++at;
    }
  }
}

int Scanner::number(Value &value) {
  const char *const start = input_.at_;
  const auto [end, error] = std::from_chars(start, input_.end(), value.number);
  if (error != std::errc()) value.number = out_of_range(start, end);
  text_ = {start, end};
  input_.at_ = end;
  return tok::FLOAT_ARG;
}

int Scanner::word(Value &value) {
  const char *const start = input_.at_;
  const char *end = start + 1;
  while (kWordCharacters[static_cast<unsigned char>(*end)]) ++end;
  text_ = {start, end};

  // Without the parenthesis, a function name is looked up like any other word.
  if (*end == '(') {
    if (const Code function = math_function_code({start, end + 1})) {
      input_.at_ = end + 1;
      value.word = function;
      return function == tok::POWER ? tok::POWER : tok::FUNC;
    }
  }
  if (*end == ' ' && text_ == "help") {
    input_.at_ = std::find(end, input_.end(), '\n');
    return tok::HELPSTRING;
  }
  input_.at_ = end;
  if ((value.word = word_to_token(text_))) return value.word;
  if ((value.word = proc_texture_code_from_name(text_))) return tok::PROC_TEXTURE;
  value.text = keep(text_.substr(0, kLongestText));
  return tok::STRING;
}

int Scanner::variable(Value &value) {
  const char *const start = input_.at_;
  const char *end = start + 1;
  while (is_letter(*end) || is_digit(*end) || *end == '_') ++end;
  text_ = {start, end};
  input_.at_ = end;
  value.text = keep(text_.substr(1, kLongestText));
  return tok::VARIABLE;
}

/// False when no quote closes the text: a long one must end on its line.
bool Scanner::string(Value &value) {
  const char *const start = input_.at_ + 1;
  const size_t room = input_.end() - start;
  // The closing quote is sought in the next 256 characters or in the rest of the line, whichever
  // reaches further. A text of up to 255 characters may thus span lines.
  const char *const limit =
      std::max(start + std::min(room, kLongestText + 1), std::find(start, input_.end(), '\n'));
  const char *const end = std::find(start, limit, '"');
  if (end == limit) return false;
  const std::string_view text(start, end);
  text_ = {start - 1, end + 1};
  input_.at_ = end + 1;
  value.text = keep(text.substr(0, kLongestText));
  if (text.size() > kLongestText) {
    report(Severity::warning, "LEX_LONG_TEXT", running_command(), kLongestText);
  }
  return true;
}

void Scanner::skip_comment() {
  const char *&at = input_.at_;
  for (int depth = 1; depth > 0;) {
    if (at == input_.end()) {
      report(Severity::error, "LEX_COMMENT_END", running_command());
      return;
    }
    const char c = *at++;
    if (c == '\n') ++input_.position_.line;
    const bool closes = c == '*' && *at == '/';
    const bool opens = c == '/' && *at == '*';
    // Both characters of a mark are consumed, so the star of an opening mark cannot also begin a
    // closing one. Nested comments raise the depth to 2, and each needs its own end.
    if (closes || opens) ++at;
    depth += opens - closes;
  }
}

}  // namespace qv
