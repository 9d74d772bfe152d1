// Runs script files, or without any the lines that are typed: run_script [file ...]
#include <quivex/quivex.h>

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <iostream>
#include <string>

#include "lend_threads.h"

static void print(const QvScriptCallbackInfo *info, QdInt *) {
  if (info->kind == 0) std::fputs(info->text, stdout);
  std::fflush(stdout);
}

static bool had_problems = false;

static void print_problems(const QvErrorReport *report) {
  if (report->severity <= 2) return;
  Qv_Print_Err_Handler(report);
  had_problems = true;
}

static void start() {
  Qv_Initialize(nullptr, nullptr);
  Qv_Set_Error_Handler(print_problems);
  Qv_Set_User_Confirmation_Handler(nullptr);  // files are overwritten, and maps made, unasked
  Qv_Script_Command(qk_cbptr, print, CMDEND);
  lend_threads();
}

// Reads lines up to the end of a command: a definition goes on until its braces are closed.
static bool read_command(std::string &command) {
  command.clear();
  for (std::string line; std::getline(std::cin, line);) {
    command += line + '\n';
    if (std::ranges::count(command, '{') <= std::ranges::count(command, '}')) return true;
  }
  return !command.empty();
}

static void run_typed_lines() {
  if (isatty(STDIN_FILENO)) std::puts("Type commands, or 'quit'. 'list names' shows the scene.");
  Qv_Script_Command(qk_printprompt, CMDEND);
  for (std::string command; read_command(command);) {
    // A text without its last semicolon counts as a line, so that the next prompt follows.
    command.replace(command.find_last_not_of("; \t\n") + 1, std::string::npos, "\n");
    const QdInt status = Qv_Script_Command(qk_execute, command.c_str(), CMDEND);
    if (status & QV_SCRIPT_QUIT) return;
    if (status & QV_SCRIPT_RESET) {
      Qv_Reset();
      start();
    }
  }
}

int main(int argc, char **argv) {
  start();
  if (argc == 1) {
    run_typed_lines();
    return 0;
  }
  for (int i = 1; i < argc; ++i) {
    if (Qv_Script_Command(qk_read, argv[i], CMDEND) & QV_SCRIPT_QUIT) break;
  }
  return had_problems ? 1 : 0;
}
