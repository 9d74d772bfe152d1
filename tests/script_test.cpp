// Runs of the command language: strings, files, the host's callback, and what errors cost.
#include <fstream>
#include <string>

#include "core/environment.h"
#include "support.h"

namespace {

std::string g_heard;    ///< the texts that the callback has received
const char *g_stop_at;  ///< the callback ends the run at this text
// Counts how often listen has asked for the end of the run; the first request should be enough.
int g_calls_while_ending;

// Adds the text before it compares, so the stopping text may have arrived in several pieces. With
// g_stop_at null the run is never ended from here.
void listen(const QvScriptCallbackInfo *info, QdInt *abort) {
  if (info->kind != 0) return;
  g_heard += info->text;
  if (!g_stop_at || !g_heard.ends_with(g_stop_at)) return;
  ++g_calls_while_ending;
  *abort = 1;
}

class ScriptTest : public LibraryTest {
 protected:
  // The globals outlive each test, so they are reset before the callback is installed and can be
  // called.
  ScriptTest() {
    g_heard.clear();
    g_stop_at = nullptr;
    g_calls_while_ending = 0;
    Qv_Set_Environment("QX_SEARCHPATH_SCRIPTS", folder().c_str());
    Qv_Script_Command(qk_cbptr, listen, CMDEND);
  }

  void write(const std::string &name, const std::string &text) {
    std::ofstream(path(name)) << text;
  }
  int run(const std::string &commands) {
    return Qv_Script_Command(qk_execute, commands.c_str(), CMDEND);
  }
  // Drops the status bits above the low eight, so that tests can compare the outcome of the file
  // alone.
  int read(const char *name) { return Qv_Script_Command(qk_read, name, CMDEND) & 0xff; }

  /// What the callback has heard, without prompts and echoed lines.
  std::string answers() {
    std::string all = std::exchange(g_heard, {}), out;
    for (size_t at = 0; (at = all.find("Answer = ", at)) != std::string::npos;) {
      // Steps over the nine characters of "Answer = " to the value, which runs to the end of its
      // line.
      at += 9;
      if (!out.empty()) out += ' ';
      out += all.substr(at, all.find('\n', at) - at);
    }
    return out;
  }
};

TEST_F(ScriptTest, Expressions) {
  struct Case {
    const char *expression, *value;
  };
  // Division groups from the left, so 8 / 2 / 2 is 2 and not 8, and halves round away from zero.
  // Numbers have single precision: 1e99 is too large and becomes inf, 1e-99 becomes 0.
  for (const Case &c : {
           Case{"2 + 3 * 4", "14"},
           {"8 / 2 / 2", "2"},
           {"(1 + 2) * 3", "9"},
           {"7 - (2 + 3)", "2"},
           {"-(4) * -.5", "2"},
           {"1.5e2 + 1.", "151"},
           {"-(pow(2, 0.5 * 6))", "-8"},
           {"round(-2.5)", "-3"},
           {"round(2.5)", "3"},
           {"sign(0) + sign(-3)", "-1"},
           {"radians(180)", "3.14159"},
           {"degrees(!PI / 2)", "90"},
           {"abs(-3) + floor(2.9)", "5"},
           {"ln(exp(3))", "3"},
           {"log(1000)", "3"},
           {"1e99", "inf"},
           {"1e-99", "0"},
           {"sin(0) + cos(0)", "1"},
       }) {
    // The command has no semicolon, which a string may leave out at its end.
    run("printf(" + std::string(c.expression) + ")");
    EXPECT_EQ(answers(), c.value) << c.expression;
  }
  EXPECT_EQ(reports(), "");

  // Declaring a variable again sets it back to 0. An unknown variable is reported and counts as 1.
  run("!a = (1 + 2) * 3; printf(!a); float !a; printf(!a); printf(!nothing);");
  EXPECT_EQ(answers(), "9 0 1");
  EXPECT_EQ(reports(), "ERR_VAR_NOTINTABLE");
  // A minus directly before a digit belongs to the number, so there is no operator here, whereas
  // "7 - (2 + 3)" above has one.
  run("printf(4 -2);");  // two numbers
  EXPECT_EQ(take_reports().size(), 2u);
}

TEST_F(ScriptTest, VariableNamesAndTheirNumberAreLimited) {
  // The first name has 20 characters after the exclamation mark and is accepted. The second has
  // 21, so it is reported, and then also not found, which gives 1.
  run("!a2345678901234567890 = 5; printf(!a2345678901234567890);"
      "printf(!a23456789012345678901);");
  EXPECT_EQ(answers(), "5 1");
  EXPECT_EQ(reports(), "ERR_VARNAME_LEN ERR_VAR_NOTINTABLE");
  // Together with the long name above, this makes 199 variables of the test's own, the last that
  // fit.
  for (int i = 0; i < 198; ++i) run("!v" + std::to_string(i) + " = 1");
  EXPECT_EQ(reports(), "");
  EXPECT_THROW(run("!one_more = 1;"), FatalReport);
  // A full table still lets existing variables change, and the fatal report before must not block
  // later runs.
  run("!v0 = 6; printf(!v0)");
  EXPECT_EQ(answers(), "6");
}

TEST_F(ScriptTest, StringsRunWithWhateverWhiteSpace) {
  // The texts put blank lines, carriage returns, comments and a continued line around or inside
  // one command, which must run exactly once each time.
  for (const char *text : {"\n\nprintf(1)", "printf(1);  \n", "printf(1) \t\n", "  printf\n(\r\n1)",
                           "# x\nprintf(1);# y", "printf \\\n(1)"}) {
    EXPECT_EQ(run(text), QV_SCRIPT_DONE) << text;
    EXPECT_EQ(answers(), "1") << text;
  }
  for (const char *text : {"", " \n", ";", ";;"}) EXPECT_EQ(run(text), QV_SCRIPT_DONE) << text;
  EXPECT_EQ(Qv_Script_Command(CMDEND), QV_SCRIPT_DONE);
  EXPECT_EQ(reports(), "");

  // Neither the long run of spaces nor the very long word may harm the command between them.
  run(std::string(70000, ' ') + "printf(2);" + std::string(100000, 'x') + ";");
  EXPECT_EQ(answers(), "2");
  // A comment block in C style is reported when it stands in a string; FilesReadFiles uses one in
  // a file.
  run("printf(1); /* printf(2); */ printf(3);");
  EXPECT_EQ(reports().substr(0, 11), "LEX_C_STYLE");
}

TEST_F(ScriptTest, LongTextsAreCut) {
  // The text is cut to 255 characters with a report, but the command still runs with what is left,
  // and so does the next one.
  run("setenv(\"QX_HOME\", \"" + std::string(300, 'x') + "\"); printf(1);");
  EXPECT_EQ(answers(), "1");
  EXPECT_EQ(reports(), "LEX_LONG_TEXT");
  EXPECT_EQ(qv::environment_value("QX_HOME"), std::string(255, 'x'));
}

TEST_F(ScriptTest, FilesReadFiles) {
  write("inner.scr", "printf(2); printf(3);");
  // The inner file runs at the place of its read command, so 2 and 3 come before the 9 that
  // follows on the same line. The comment contains another one and ends only at the second closing
  // mark.
  write("outer.scr",
        "printf(1);\r\nread \"inner.scr\"; printf(9);\r\n/* a /* b */ ; */ printf(4);\n");
  const int status = Qv_Script_Command(qk_read, "outer.scr", CMDEND);
  EXPECT_EQ(status, QV_SCRIPT_DONE | QV_SCRIPT_FILE_READ);
  EXPECT_EQ(answers(), "1 2 3 9 4");
  run("printf(0); read(\"inner.scr\"); read inner.scr;\nprintf(1);");
  EXPECT_EQ(answers(), "0 2 3 2 3 1");

  // The file reads itself before it prints. Five levels open, the next is refused, and then each
  // level goes on to its printf, which gives five answers.
  write("loop.scr", "read \"loop.scr\";\nprintf(1);");
  EXPECT_EQ(read("loop.scr"), QV_SCRIPT_ERRORS);
  EXPECT_EQ(answers(), "1 1 1 1 1");
  EXPECT_EQ(reports(), "ERR_SCRPTLVL");
  // A file that can't be opened is reported, yet the status is that of a run without errors.
  EXPECT_EQ(read("no.scr"), QV_SCRIPT_DONE);
  EXPECT_EQ(reports(), "ERR_SCRPOPEN");
}

TEST_F(ScriptTest, HostsHearLinesAndPrompts) {
  write("a.scr", "printf(\"x\");\n\n" + std::string(400, ' '));
  read("a.scr");
  // The prompt follows a finished command and not each line, so the line of spaces has none of its
  // own. The echo ends it with a newline that the file lacks.
  EXPECT_EQ(g_heard, "1> printf(\"x\");\nx\n2> \n" + std::string(400, ' ') + "\n1> ");
  g_heard.clear();
  write("b.scr", "read \"a.scr\";\n;");
  read("b.scr");
  EXPECT_TRUE(g_heard.ends_with("2> ;\n1> ")) << g_heard;  // again, after those of a.scr
  g_heard.clear();
  // Quiet comes earlier in the same call, so it already silences the prompts, echo and output of
  // the read.
  Qv_Script_Command(qk_quiet, qk_enabled, qk_on, CMDSEP, qk_read, "a.scr", CMDEND);
  EXPECT_EQ(g_heard, "");
}

TEST_F(ScriptTest, AHostEndsTheRun) {
  write("a.scr", "printf(1);\nprintf(2);\nprintf(3);\n");
  // This is the echo of the second line, which the callback hears before the line runs. The run
  // therefore ends with only the first answer.
  g_stop_at = "printf(2);\n";
  EXPECT_EQ(read("a.scr"), QV_SCRIPT_ABORTED);
  EXPECT_EQ(answers(), "1");
  EXPECT_EQ(g_calls_while_ending, 1);
  g_stop_at = nullptr;
  // Quit ends only its own run, as the next one still answers with 7.
  EXPECT_EQ(run("printf(5); quit; printf(6);"), QV_SCRIPT_QUIT);
  run("printf(7)");
  EXPECT_EQ(answers(), "5 7");
}

TEST_F(ScriptTest, ARunningScriptStartsNoOther) {
  Qv_Script_Command(
      qk_cbptr,
      +[](const QvScriptCallbackInfo *info, QdInt *) {
        // The printed text arrives without its newline, so it can be compared as a whole.
        if (info->kind == 0 && std::string_view(info->text) == "go") {
          Qv_Script_Command(qk_execute, "printf(1)", CMDEND);
        }
      },
      CMDEND);
  run("printf(\"go\");");
  EXPECT_EQ(reports(), "ERR_SCR_RUNNING");
}

// The first line fails, and the callback then calls a library function on an instance that doesn't
// exist. The result of the read must still tell of the script's error.
TEST_F(ScriptTest, AFileWithAnErrorIsNoSuccessWhateverTheHostDoes) {
  write("bad.scr", "printf(?);\nprintf(\"go\");");
  Qv_Script_Command(
      qk_cbptr,
      +[](const QvScriptCallbackInfo *info, QdInt *) {
        if (!info->file) Qv_Remove(qk_instance, "nobody", CMDEND);
      },
      CMDEND);
  EXPECT_EQ(read("bad.scr"), QV_SCRIPT_ERRORS);
}

// The callback tries to remove the scene and to reset the library in the middle of a run. Both are
// refused with a report, so the command after the printf still has a scene to work on.
TEST_F(ScriptTest, ARunKeepsItsScene) {
  Qv_Script_Command(
      qk_cbptr,
      +[](const QvScriptCallbackInfo *info, QdInt *) {
        if (info->kind != 0 || std::string_view(info->text) != "go") return;
        const QdInt id = 1;
        Qv_Scene_Maintenance(qk_remove, &id, CMDEND);
        Qv_Reset();
      },
      CMDEND);
  run("printf(\"go\"); nullnode (instance = i);");
  EXPECT_EQ(reports(), "ERR_DURING_SCRIPT ERR_DURING_SCRIPT");
}

// Each command is left open over three lines, and the echo of the middle one calls the host while
// the command holds its target. All three removals are refused, whichever entity is being edited.
TEST_F(ScriptTest, ACommandKeepsWhatItEdits) {
  Qv_Surface("s", CMDEND);
  run("light l (intensity = 1);");
  reports();
  Qv_Script_Command(
      qk_cbptr,
      +[](const QvScriptCallbackInfo *info, QdInt *) {
        if (info->kind != 0 || !std::string_view(info->text).ends_with("# go\n")) return;
        Qv_Remove(qk_instance, "i", CMDEND);
        Qv_Remove(qk_surface, "s", CMDEND);
        Qv_Remove(qk_light, "l", CMDEND);
      },
      CMDEND);
  for (const char *edit : {"instance i (hidden = on,", "localaxes (instance = i, scale = 2,",
                           "surface s (passtochildren = on,", "light l (intensity = 1,"}) {
    run("nullnode (instance = i);");
    // Drops the reports from making i again, which may exist from the round before.
    reports();
    write("edit.scr", std::string(edit) + "\n# go\n);");
    read("edit.scr");
    EXPECT_EQ(reports(), "ERR_DURING_SCRIPT ERR_DURING_SCRIPT ERR_DURING_SCRIPT") << edit;
  }
  // Here the same line comes before any command is open, so the removals succeed. That also proves
  // that i, s and l outlived the rounds above.
  write("none.scr", "# go\nnullnode (instance = i);");
  read("none.scr");
  EXPECT_EQ(reports(), "");
}

TEST_F(ScriptTest, AHostResetsTheLibraryWithinAFatalReport) {
  // The handler resets the library while the script that caused the report is still on the stack,
  // then leaves by an exception. Reports below severity 5 are ignored.
  Qv_Set_Error_Handler(+[](const QvErrorReport *report) {
    if (report->severity != 5) return;
    Qv_Reset();
    throw FatalReport{report->label};
  });
  EXPECT_THROW(run("surface s (reflectmap (textureimage = (targa, \"\")));"), FatalReport);
  // The reset has taken the library's setup with it, so it is started anew and gets the usual
  // handler before the next run.
  Qv_Initialize(QUIVEX_TEST_HOME, folder().c_str());
  install_test_handler();
  EXPECT_EQ(run("!a = 1"), QV_SCRIPT_DONE);
}

TEST_F(ScriptTest, AnErrorCostsItsCommandOnly) {
  struct Case {
    const char *text, *answers;
  };
  // After an error the parser skips to the end of the command. Without its semicolon printf(1)
  // takes printf(2) down with it, while semicolons inside braces don't end the skipping. A last
  // command without a semicolon is an error in a file, though not in a string.
  for (const Case &c : {
           Case{"printf(1 1); printf(2);", "2"},
           {"printf(;\nprintf(2);", "2"},
           {"printf(1)\nprintf(2);\nprintf(3);", "3"},
           {"define object { a ; { b ; } ; }\nprintf(2);", "2"},
           {"nonsense } printf(1); printf(2);", "2"},
           {"printf(2); printf(3)", "2"},
           {"printf(1); printf((1, 2);printf(2);", "1 2"},
       }) {
    write("bad.scr", c.text);
    EXPECT_EQ(read("bad.scr"), QV_SCRIPT_ERRORS) << c.text;
    EXPECT_EQ(answers(), c.answers) << c.text;
    // An unfinished command takes nothing from the file around it.
    write("around.scr", "read \"bad.scr\";\nprintf(9);");
    EXPECT_EQ(read("around.scr"), QV_SCRIPT_ERRORS) << c.text;
    EXPECT_EQ(answers(), c.answers + std::string(" 9")) << c.text;
    take_reports();
  }
}

TEST_F(ScriptTest, ErrorsNameTheirPlace) {
  write("fatal.scr", "\n\nsurface s (reflectmap (textureimage = (targa, \"\")));");
  EXPECT_THROW(read("fatal.scr"), FatalReport);
  EXPECT_TRUE(take_reports().back().message.starts_with("found near line 3 of script file"));

  write("bad.scr", "\n\nprintf(1 ?);\nprintf(!x);\n");
  read("bad.scr");
  const std::vector<Reported> all = take_reports();
  ASSERT_EQ(all.size(), 3u);
  EXPECT_TRUE(all[0].message.starts_with(
      "found near line 3 of script file 'bad.scr'. Cause:\n--> parse error"));
  EXPECT_EQ(all[1].message, "Was not expecting: ?\n");
  EXPECT_TRUE(all[2].message.starts_with("found near line 4 of script file 'bad.scr'."));

  run("printf(\"x\" 1);");
  EXPECT_TRUE(take_reports()[0].message.ends_with("parse error, expecting `')''.\n"));
}

TEST_F(ScriptTest, TooManyErrorsAreFatal) {
  // With a limit of 2, the second faulty line is already fatal and the printf(1) after it is not
  // reached.
  write("bad.scr", "printf(?);\nprintf(?);\nprintf(1);");
  const QdInt limit = 2;
  Qv_Script_Command(qk_maxerrors, &limit, CMDEND);
  EXPECT_THROW(read("bad.scr"), FatalReport);
  EXPECT_EQ(answers(), "");
  run("printf(1)");  // no file is left open
  EXPECT_EQ(answers(), "1");
}

TEST_F(ScriptTest, CommentBlocksAndUnclosedComments) {
  // Two comments open and only one closes, so the rest of the file, with printf(2), belongs to the
  // comment.
  write("a.scr", "printf(1); /* /* */ \nprintf(2);");
  EXPECT_EQ(read("a.scr"), QV_SCRIPT_ERRORS);
  EXPECT_EQ(reports(), "LEX_COMMENT_END");
  EXPECT_EQ(answers(), "1");
}

TEST_F(ScriptTest, DeepNestingAndNoise) {
  // A nesting of 3000 is still parsed; 20000 must end in a report and not exhaust the program's
  // own stack.
  run("printf(" + std::string(3000, '(') + "1" + std::string(3000, ')') + ")");
  EXPECT_EQ(answers(), "1");
  run("printf(" + std::string(20000, '('));
  EXPECT_TRUE(take_reports()[0].message.ends_with("parser stack overflow.\n"));

  const std::string good =
      "printf(1 + sin(!PI)); float !a; !a = (2 * 3); printf(\"x\"); /* c */ {}";
  // The fixed seed gives the same noise in every run, so a failure can be repeated. No results are
  // compared; the parser only has to survive.
  uint32_t seed = 1;
  for (int round = 0; round < 300; ++round) {
    std::string text = good;
    for (int i = 0; i < 5; ++i) {
      seed = seed * 1664525 + 1013904223;
      // The position comes from the upper 24 bits and the character from the top 8. That may be a
      // zero byte, where the string run ends but the file goes on.
      text[(seed >> 8) % text.size()] = static_cast<char>(seed >> 24);
    }
    write("noise.scr", text);
    read("noise.scr");
    run(text);
  }
}

TEST_F(ScriptTest, Completion) {
  const char *word = nullptr;
  QdShort result;
  keyword_search("", &word, &result);
  EXPECT_EQ(result, 0);
  // Without a match the result is 0 and word is left alone, so it is still null after both
  // searches.
  keyword_search("fogg", &word, &result);
  EXPECT_EQ(result, 0);
  EXPECT_EQ(word, nullptr);
  keyword_search("superq", &word, &result);
  EXPECT_EQ(result, 1);
  EXPECT_STREQ(word, "superquadric");
  EXPECT_EQ(g_heard, "");
  keyword_search("numver", &word, &result);
  EXPECT_EQ(result, 1);
  keyword_search("xrep", &word, &result);
  EXPECT_EQ(result, 1);
  keyword_search("shadowmapf", &word, &result);
  EXPECT_EQ(result, 1);
  // Several matches are listed through the callback, and word gets the part they all begin with. A
  // single match, as above, prints nothing.
  keyword_search("mar", &word, &result);  // patterns
  EXPECT_EQ(result, -6);
  EXPECT_STREQ(word, "marble");
  EXPECT_EQ(g_heard, "\n\tmarble marble2 marble3 marble4 \n");
  keyword_search("radi", &word, &result);  // a word and a function
  EXPECT_EQ(result, 2);
  EXPECT_TRUE(g_heard.ends_with("\n\tradius\n\n\tradians(\n"));
}

}  // namespace
