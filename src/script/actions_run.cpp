/*
 * Turns script commands into renders, displays, text that is sent out and settings of the run. The
 * picture functions need no interpreter, while several others ask it whether the command stands in
 * a file, because resetting, skipping a comment and switching the listing off each depend on that.
 * Commands of one word share a dispatcher, whose method words just store a choice in the scene's
 * options and draw nothing themselves.
 */
#include "script/actions_run.h"

#include <unistd.h>

#include <cstdio>

#include "commands/listing.h"
#include "commands/render.h"
#include "core/library.h"
#include "core/message_format.h"
#include "core/report.h"
#include "image/output.h"
#include "render/pass.h"
#include "scene/scene.h"
#include "script/value_forms.h"

namespace qv {

// --- pictures ------------------------------------------------------------------------------------

void show_world() {
  render({});
}

void show_instance(Name instance) {
  render({.instance = instance.c_str()});
}

// The local object lives until the function returns, so it spans the whole display.
void display_all() {
  const RunningRender running;
  display_all_with_show_check();
}

void display_one(Name name) {
  const RunningRender running;
  // A name that finds no instance displays nothing.
  if (Instance *instance = find_instance(name)) display_instance(*instance);
}

void display_members(Name name) {
  const RunningRender running;
  if (const Group *group = find_group(name)) display_group(*group);
}

// --- the run -------------------------------------------------------------------------------------

void request_reset(Interpreter &script) {
  if (script.in_file()) {
    report(Severity::error, "YACC_RESET_SCR", kScriptParser, g_scene->script.file_name);
  } else {
    script.end_run(QV_SCRIPT_RESET);
  }
}

void switch_listing(Interpreter &script, bool on) {
  // Listing can be switched on anywhere but switched off just from within a file. Elsewhere the
  // request gives a warning and the setting stays as it was.
  if (on || script.in_file()) {
    script.set_listing(on);
  } else {
    report(Severity::warning, "YACC_LISTSC", kScriptParser);
  }
}

void wait_for_key() {
  press_any_key();
  std::putchar('\n');
}

void print_answer(Interpreter &script, float value) {
  // %g keeps six significant digits, so 1234567 is sent as 1.23457e+06.
  script.send(format_text("\tAnswer = %g\n", value).c_str());
}

void print_text(Interpreter &script, Name text) {
  script.send(text.c_str());
  script.send("\n");
}

void change_folder(Name folder) {
  // A script can't tell whether the folder is there, so one that isn't is no error.
  [[maybe_unused]] const int failed = chdir(folder.c_str());
}

static void skip_comment(Interpreter &script) {
  if (script.in_file()) {
    script.input().skip_comment_block();
  } else {
    report(Severity::error, "YACC_COMMENT_SCR", "parse_single_command()");
  }
}

void run_plain_command(Interpreter &script, Code word) {
  // A reference into the scene's options, so an assignment below outlasts the command.
  Code &method = g_scene->opt.render_level;
  switch (word) {
    case tok::OPTION:
      if (script.listing()) list_options();
      return;
    case tok::COMMENT:
      return skip_comment(script);
    case tok::CLOSE:
      close_output_device();
      return;
    case tok::WIRE:
      method = tok::WIREFRAME;
      return;
    case tok::HIDE:
      method = tok::HIDDENRAS;
      return;
    case tok::ZBUF:
      method = tok::ZBUFFER;
      return;
    case tok::ZSCAN:
      method = tok::ZSCANLINE;
      return;
    case tok::PIPE:
      method = tok::IRISPIPE;
      return;
    default:
      report_unknown_code("parse_single_command()");
  }
}

}  // namespace qv
