// Actions of the commands that drive a run.
#pragma once

#include "script/interpreter.h"

namespace qv {

void print_answer(Interpreter &script, float value);
void print_text(Interpreter &script, Name text);

}  // namespace qv
