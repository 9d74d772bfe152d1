// The parser that Bison makes of the files in grammar/.
#pragma once

namespace qv {

class Interpreter;

/// What script_parse answers, besides 1 for a command and 2 for one that is nested too deeply.
constexpr int kEndOfInput = 0;

}  // namespace qv

/// Parses and carries out one command.
int script_parse(qv::Interpreter &script);
