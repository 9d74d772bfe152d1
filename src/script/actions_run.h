// Actions of the commands that drive a run: pictures, output of text, and settings of the run.
#pragma once

#include "core/colour_names.h"
#include "core/environment.h"
#include "script/interpreter.h"

namespace qv {

void show_world();
void show_instance(Name instance);

// Instances with their own matrices only, as if nothing was attached to anything.
void display_all();
void display_one(Name instance);
void display_members(Name group);

/// Asks the host to start the library anew, unless the command stands in a file.
void request_reset(Interpreter &script);
void switch_listing(Interpreter &script, bool on);
void wait_for_key();
void print_answer(Interpreter &script, float value);
void print_text(Interpreter &script, Name text);
void change_folder(Name folder);

/// The commands of one word.
void run_plain_command(Interpreter &script, Code word);

}  // namespace qv
