#include "script/actions_run.h"

#include "core/message_format.h"

namespace qv {

void print_answer(Interpreter &script, float value) {
  script.send(format_text("\tAnswer = %g\n", value).c_str());
}

void print_text(Interpreter &script, Name text) {
  script.send(text.c_str());
  script.send("\n");
}

}  // namespace qv
