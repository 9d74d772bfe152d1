// Reports: texts from message files, what the handler receives, and the last error.
#include "core/report.h"

#include <fstream>
#include <thread>

#include "core/held_reports.h"
#include "core/message_files.h"
#include "core/message_format.h"
#include "core/message_table.h"
#include "core/scene_state.h"
#include "recording_method.h"

using namespace qv;

namespace {

TEST(FormatMessage, NeverMisreadsItsArguments) {
  struct Case {
    const char *text, *expected;
  };
  // Each text gets the same three arguments: "name", 7 and 0.5. A directive takes the next
  // argument by its real type and keeps only the width and precision, so %x prints 0.5. What can't
  // be used, such as %n or a huge width, is copied as it stands and takes no argument.
  for (const Case &c : {
           Case{"%s: %d of %g", "name: 7 of 0.5"},
           {"%d %s %s", "name 7 0.5"},        // other types than the arguments have
           {"%s %s %s %s%d", "name 7 0.5 "},  // more directives than arguments
           {"%n%s", "%nname"},                // no writing
           {"%*d %s", "%*d name"},            // no width from the arguments
           {"%-6s|%04d|%.3f", "name  |0007|0.500"},
           {"%.2s %3.1ld %x", "na   7 0.5"},
           {"%s%%, 50%", "name%, 50%"},
           {"%999999999d", "%999999999d"},
       }) {
    EXPECT_EQ(format_text(c.text, "name", 7, 0.5), c.expected) << c.text;
  }
}

class ReportTest : public LibraryTest {
 protected:
  /// Makes the lines the only message file.
  void write_messages(const std::string &lines) {
    // Binary mode keeps the line ends as the test wrote them, on any platform.
    std::ofstream(path("test.msg"), std::ios::binary) << lines;
    Qv_Set_Environment("QX_SEARCHPATH_ERRMSGS", "$(QX_WORKING_DIR)");
    // The empty names before the commas must be skipped without harm.
    Qv_Set_Environment("QX_ERRMSG_FILENAMES", ",,test.msg");
    // Drops whatever reports came before, so that a test sees only its own.
    take_reports();
  }
  std::string message() {
    const auto reports = take_reports();
    return reports.empty() ? "" : reports.back().message;
  }
};

TEST_F(ReportTest, EveryLabelHasItsTextInTheInstalledFiles) {
  for (const Message &entry : kMessages) {
    const MessageText found = look_up_message(entry.label);
    ASSERT_EQ(found.text, entry.text) << entry.label;
    ASSERT_TRUE(found.problems.empty()) << found.problems[0];
  }
}

TEST_F(ReportTest, ReadsEditedFiles) {
  write_messages("# comment\r\n\r\n  MINE \t first %s\r\nMINE second\nBROKEN\nBROKEN mended\n");
  Qv_Report_Error(3, "MINE", "x");
  const auto told = take_reports();
  // The trouble with the file is reported before the message that led to reading it.
  ASSERT_EQ(told.size(), 2u);
  EXPECT_EQ(told[0].severity, 4);
  EXPECT_EQ(told[0].message,
            "QV_Retrieve_Err_Msg(): Syntax error in error message file 'test.msg' at line 5: "
            "BROKEN\n");
  EXPECT_EQ(told[1].message, "first x\n");
  Qv_Report_Error(3, "BROKEN");
  EXPECT_EQ(message(), "mended\n");

  // The stream is closed at the end of this statement, so the new text is on disk before the next
  // report. No setting changes, so the library must notice the edited file by itself.
  std::ofstream(path("test.msg")) << "MINE changed under way\n";
  Qv_Report_Error(3, "MINE", "x");
  EXPECT_EQ(message(), "changed under way\n");
}

TEST_F(ReportTest, HostsArgumentsAreReadAsTheTextAsks) {
  write_messages("MINE %s %ld %c %.1f %u %5d|%n%s\nERR_FIND_OBJ %d %n %s %f %s\n");
  // The types must fit the directives, as with printf. The values are chosen to be damaged by a
  // wrong read: 1L << 40 needs 64 bits and 4000000000 does not fit into an int. Reading stops at
  // %n, so the last string is not used.
  Qv_Report_Error(3, "MINE", "text", 1L << 40, 'c', 2.5, 4000000000u, -3, "not read");
  EXPECT_EQ(message(), "text 1099511627776 c 2.5 4000000000    -3|%n\n");
  // An edited text of the library's own label does not change what is read.
  Qv_Report_Error(4, "ERR_FIND_OBJ", "caller()", "box");
  // The two arguments are known to be strings, so %d prints the first as text. %f and the last %s
  // find nothing left and print nothing, which leaves two blanks.
  EXPECT_EQ(message(), "caller() %n box  \n");
}

TEST_F(ReportTest, MissingTexts) {
  write_messages("MINE text\n");
  Qv_Report_Error(3, "OTHER");
  auto told = take_reports();
  // One report tells that the text is missing, and the original one still arrives with a
  // substitute text.
  ASSERT_EQ(told.size(), 2u);
  EXPECT_NE(told[0].message.find("Could not find error label 'OTHER'"), std::string::npos);
  EXPECT_EQ(told[1].label, "OTHER");
  EXPECT_EQ(told[1].message, "No error message found.\n");

  Qv_Set_Environment("QX_ERRMSG_FILENAMES", "nowhere.msg");
  Qv_Report_Error(3, "MINE");
  told = take_reports();
  ASSERT_EQ(told.size(), 2u);
  EXPECT_NE(told[0].message.find("could not locate any"), std::string::npos);
}

// A search path that is itself wrong cannot be reported through the files it leads to.
TEST_F(ReportTest, RecursionIsFatalAndSurvivable) {
  Qv_Set_Environment("QX_SEARCHPATH_ERRMSGS", "$(");
  // Reporting the broken path needs a message text, and looking that up runs into the same path
  // again.
  EXPECT_THROW(Qv_Report_Error(3, "ERR_LIB_INITD", "x"), FatalReport);
  EXPECT_NE(message().find("Recursion detected"), std::string::npos);
  Qv_Set_Environment("QX_SEARCHPATH_ERRMSGS", "$(QX_HOME)/runtime");
  // Once the path is mended, the next report works normally, so the recursion guard was released
  // despite the exception.
  Qv_Report_Error(3, "ERR_LIB_INITD", "x");
  EXPECT_EQ(reports(), "ERR_LIB_INITD");
}

TEST_F(ReportTest, HostileFiles) {
  std::string noise(100000, '\0');
  // The formula gives the same bytes in each run, so a failure can be repeated.
  for (size_t i = 0; i < noise.size(); ++i) noise[i] = static_cast<char>(i * i * 31 + i / 7);
  write_messages(noise + "\nERR_LIB_INITD %s%s%n%s%d" + std::string(507, 'x') + "\xC3\xA9");
  Qv_Report_Error(3, "ERR_LIB_INITD", "");
  const auto told = take_reports();
  ASSERT_GT(told.size(), 1u);
  // The one argument is empty and the other directives find none, so only %n and the row of x
  // remain. The two-byte character at the end is dropped whole, with no half of it left over.
  EXPECT_EQ(told.back().message, "%n" + std::string(507, 'x') + "\n");
}

TEST_F(ReportTest, LastErrorOutlivesTheHandlersOwnCommands) {
  Qv_Set_Error_Handler([](const QvErrorReport *report) {
    QdInt exists;
    Qv_File_Exists("x", &exists);
    // The condition keeps the nested report, which has severity 1, from causing another one
    // without end.
    if (report->severity == 4) Qv_Report_Error(1, "ERR_LIB_INITD", "nested");
  });
  Qv_Report_Error(4, "ERR_FIND_OBJ", "caller()", "box");
  const QvLastError *error;
  Qv_Inquire_Last_Error(&error);
  // The handler's own commands ran after the error was noted, yet the inquiry still gives the
  // outer error.
  EXPECT_STREQ(error->label, "ERR_FIND_OBJ");
  EXPECT_EQ(error->severity, 4);
  install_test_handler();
}

TEST_F(ReportTest, DebugMessagesAreRecordedOnly) {
  Qv_Report_Error(2, "ERR_FIND_OBJ", "caller()", "box");
  EXPECT_TRUE(take_reports().empty());
  // The handler was not called, but the last error is kept even for a message that is held back.
  EXPECT_STREQ(current_scene_state()->last_error.label, "ERR_FIND_OBJ");
  current_scene_state()->debug_messages = true;
  Qv_Report_Error(2, "ERR_FIND_OBJ", "caller()", "box");
  EXPECT_EQ(take_reports().size(), 1u);
  current_scene_state()->debug_messages = false;
}

TEST_F(ReportTest, ScriptsHavePlacesAndAMaximumOfErrors) {
  ScriptPosition &script = current_scene_state()->script;
  script.open_files = 1;
  script.file_name = "house.scr";
  script.line = 12;
  script.max_errors = 3;
  Qv_Report_Error(1, "ERR_LIB_INITD", "x");  // does not count
  EXPECT_TRUE(
      message().starts_with("found near line 12 of script file 'house.scr'. Cause:\n--> x"));
  Qv_Report_Error(3, "ERR_LIB_INITD", "x");
  Qv_Report_Error(4, "ERR_LIB_INITD", "x");
  take_reports();
  // The errors of severity 3 and 4 above made two; this one reaches the maximum of 3, and the
  // fatal label takes its place in the reports.
  EXPECT_THROW(Qv_Report_Error(3, "ERR_LIB_INITD", "x"), FatalReport);
  EXPECT_EQ(reports(), "FATAL_SCR_2MNY");

  script = {};
  script.error_count = 99;
  Qv_Report_Error(3, "ERR_LIB_INITD", "x");  // outside a script the count starts anew
  EXPECT_EQ(script.error_count, 0);
}

// What a fatal report speaks of may go with the pass that it ends.
TEST_F(PassTest, FatalReportsAreWordedBeforeTheTearDown) {
  // Static, because the handler below can't capture.
  static std::string name;
  name = "box";
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *info, QdInt *) {
    // Reason 2 marks the end of the pass, which the fatal report brings about. Changing the name
    // there stands for data that goes away with the pass.
    if (info->reason == 2) name[0] = '?';
  });
  open();
  take_reports();
  EXPECT_THROW(report(Severity::fatal, "ERR_FIND_OBJ", "test()", name), FatalReport);
  // The changed name proves that the pass had ended by now, while the message still holds the old
  // one.
  EXPECT_EQ(name, "?ox");
  EXPECT_NE(take_reports().back().message.find("'box'"), std::string::npos);
}

TEST_F(ReportTest, ReportsOfOtherThreadsWaitForTheRenderingOne) {
  HeldReports held;
  bool went_on = false;
  std::thread([&] {
    // Reports made inside hold() are kept instead of being handed to the handler. A fatal one ends
    // the work at once, so went_on stays false, but no exception leaves the thread.
    held.hold([&] {
      report(Severity::error, "ERR_LITE_TOO_CLOSE", "work", std::string("lamp"));
      report(Severity::fatal, "FATAL_OUT_OF_MEM", "work", 7);
      went_on = true;
    });
  }).join();
  EXPECT_FALSE(went_on);
  EXPECT_EQ(reports(), "");
  // The kept reports are made here in their old order, and the fatal one now throws on the thread
  // that can deal with it.
  EXPECT_THROW(held.make(), FatalReport);
  EXPECT_EQ(reports(), "ERR_LITE_TOO_CLOSE FATAL_OUT_OF_MEM");
}

}  // namespace
