// Splits script text into the tokens of the grammar.
#pragma once

#include <string>
#include <string_view>
#include <unordered_set>

#include "script/input.h"
#include "script/value.h"

namespace qv {

class Scanner {
 public:
  explicit Scanner(ScriptInput &input) : input_(input) {}

  /// The number of the next token, 0 at the end of all input.
  int next(Value &value);

  int last_token() const { return token_; }
  /// The text of the last token, empty for the end of a file.
  std::string_view last_text() const { return text_; }

  /// Keeps a text for as long as the command lasts.
  Name keep(std::string_view text);
  void forget_texts() {
    if (!kept_.empty()) kept_ = {};
  }

 private:
  int scan(Value &value);
  int number(Value &value);
  int word(Value &value);
  int variable(Value &value);
  bool string(Value &value);
  void skip_comment();

  ScriptInput &input_;
  int token_ = 0;
  std::string_view text_;
  std::string key_;
  std::unordered_set<std::string> kept_;
};

}  // namespace qv
