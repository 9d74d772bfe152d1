// Start and end of the library, its entry guard, and the handlers of the host.
#include "core/library.h"

#include <pty.h>
#include <unistd.h>

#include <cstring>

#include "core/report.h"
#include "core/scene_state.h"
#include "support.h"

// Runs the library's start, reset, error reports and interrupt hook as a host would, and checks
// the labels, answers and exit codes that come back. The fixture tests work on a library that is
// already up, with a handler that turns a fatal report into a FatalReport exception. A test that
// swaps this error handler has to put it back with install_test_handler. The death tests let a
// process end for real.
extern "C" const char *survive_fatal_reports(int times);

namespace {

// Gives the label of the fatal report that the command throws, or an empty string when it returns
// normally. This works only while the throwing handler is installed.
std::string fatal_label(auto command) {
  try {
    command();
  } catch (const FatalReport &report) {
    return report.label;
  }
  return "";
}

void inquire_version() {
  const char *text;
  Qv_Inquire_Version(&text);
}

TEST_F(LibraryTest, SecondInitializeOnlyWarns) {
  Qv_Set_Environment("QX_HOME", "/mine");
  Qv_Initialize(nullptr, nullptr);
  const QvLastError *error;
  // The pointer leads to the live record, not to a copy, so it can be read again below after
  // another command.
  Qv_Inquire_Last_Error(&error);
  EXPECT_STREQ(error->label, "ERR_LIB_INITD");
  EXPECT_EQ(error->severity, 3);
  const char *home;
  Qv_Inquire_Environment("QX_HOME", &home);
  EXPECT_STREQ(home, "/mine");
  EXPECT_EQ(error->label, nullptr);  // the next command clears it
}

TEST_F(LibraryTest, GuardRefusesCommandsInsideADefinition) {
  qv::current_scene_state()->defining_object = true;
  EXPECT_EQ(fatal_label(inquire_version), "FATAL_INSIDE_OBJ_DEF");
  qv::current_scene_state()->defining_object = false;
  EXPECT_EQ(fatal_label(inquire_version), "");
}

TEST_F(LibraryTest, ResetEndsTheLibraryUntilItIsInitializedAgain) {
  Qv_Reset();
  // The second reset meets a library that is already down and must be as quiet as the first.
  Qv_Reset();
  const QvLastError *error;
  Qv_Inquire_Last_Error(&error);
  EXPECT_EQ(error->label, nullptr);
  EXPECT_EQ(error->severity, 1);
  // Drops what was collected so far, so that the first entry below belongs to the refused command.
  take_reports();
  EXPECT_THROW(inquire_version(), FatalReport);
  EXPECT_NE(take_reports().at(0).message.find("'FATAL_LIB_NOT_INIT'"), std::string::npos);

  Qv_Initialize(QUIVEX_TEST_HOME, nullptr);
  EXPECT_NO_THROW(inquire_version());
}

TEST_F(LibraryTest, HostInCSurvivesFatalReports) {
  EXPECT_STREQ(survive_fatal_reports(3), "FATAL_USER_ABORT");
  install_test_handler();
  EXPECT_FALSE(qv::g_abort_in_progress);
  EXPECT_EQ(fatal_label(inquire_version), "");
}

// A tear-down that fails fatally must not start another one, nor leave its marks behind.
TEST_F(LibraryTest, FatalReportDuringAnAbort) {
  // Static, because a lambda that serves as a plain function pointer cannot capture.
  static int handled;
  handled = 0;
  Qv_Set_Error_Handler([](const QvErrorReport *) {
    if (++handled == 1) {
      qv::g_abort_in_progress = true;  // as if the pipeline were just being closed
      // This report enters the same handler again with the count at 2, which throws "second"
      // through both handler calls.
      qv::report(qv::Severity::fatal, "FATAL_USER_ABORT", "close()");
    }
    throw FatalReport{"second"};
  });
  EXPECT_EQ(fatal_label([] { Qv_Report_Error(3, "ERR_LIB_INITD", "test()"); }), "second");
  EXPECT_EQ(handled, 2);
  EXPECT_FALSE(qv::g_abort_in_progress);
  install_test_handler();
}

TEST_F(LibraryTest, InterruptHandlerNeedNotAnswer) {
  static QvUserInterruptInfo seen;
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *info, QdInt *) { seen = *info; });
  // The handler leaves the answer alone, so the preset one has to mean "go on".
  EXPECT_FALSE(qv::check_user_interrupt(7, 9));
  EXPECT_EQ(seen.reason, 3);
  EXPECT_EQ(seen.value_a, 7);
  EXPECT_EQ(seen.value_b, 9);
  EXPECT_STREQ(seen.rendering_method, "zscanline");

  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *, QdInt *answer) { *answer = -1; });
  EXPECT_TRUE(qv::check_user_interrupt(0, 0));
  Qv_Set_User_Interrupt_Handler(nullptr);
  EXPECT_FALSE(qv::check_user_interrupt(0, 0));
}

TEST_F(LibraryTest, DefaultConfirmationSaysWhatItDoes) {
  struct Case {
    int type, answer;
    const char *label;
  };
  for (const Case &c : {Case{1, 1, "ERR_NO_USER_CONF"}, Case{2, 0, "ERR_NO_USER_CONF_SM"},
                        Case{3, 0, "ERR_NO_USER_CONF_ENV"}, Case{7, 1, ""}}) {
    const QvUserConfirmRequest request = {c.type, "a.tif", "/tmp"};
    // None of the cases expects -5, so an answer that was not written would show.
    QdInt answer = -5;
    Qv_Inquire_User_Confirmation_Handler()(&request, &answer);
    EXPECT_EQ(answer, c.answer) << c.type;
    EXPECT_EQ(reports(), c.label);
  }
}

TEST(Console, ReadsOneKeyWithoutWaitingForALine) {
  int master, slave;
  ASSERT_EQ(openpty(&master, &slave, nullptr, nullptr, nullptr), 0);
  const int input = dup(STDIN_FILENO);
  dup2(slave, STDIN_FILENO);
  // No newline follows the key, so a terminal in line mode would hold it back.
  ASSERT_EQ(write(master, "q", 1), 1);
  EXPECT_EQ(Qv_Get_Key(), 'q');

  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  dup2(ends[0], STDIN_FILENO);
  // The pipe is empty and its write end is still open, so a plain read would block here for good.
  EXPECT_EQ(Qv_Get_Key(), -1);  // no console: does not wait

  dup2(input, STDIN_FILENO);
  for (int file : {master, slave, input, ends[0], ends[1]}) close(file);
}

// Each runs in a fresh process, where no library has been up yet.
class ProcessEnd : public testing::Test {
 protected:
  // This style executes the test program anew for the child instead of only forking, so it
  // inherits no state from earlier tests.
  ProcessEnd() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};
using ProcessEndDeathTest = ProcessEnd;

TEST_F(ProcessEndDeathTest, CommandBeforeInitialize) {
  EXPECT_EXIT(inquire_version(), testing::ExitedWithCode(255),
              "FATAL ERROR.*FATAL_LIB_NOT_INIT.*before.*Aborting program");
}

TEST_F(ProcessEndDeathTest, CommandsThatNeedNoLibrary) {
  EXPECT_EXIT(
      {
        Qv_Reset();
        Qv_Exit_Cleanup();
        Qv_Abort_Renderer();
        Qv_Exit_Program();
      },
      testing::ExitedWithCode(0), "");
}

TEST_F(ProcessEndDeathTest, FatalReportWhoseHandlerReturns) {
  // The ignored error of severity 4 returns; the fatal one ends the process although its handler
  // returned too. The pattern is anchored to show that no report text came first.
  EXPECT_EXIT(
      {
        Qv_Initialize(QUIVEX_TEST_HOME, nullptr);
        Qv_Set_Error_Handler(Qv_Ignore_Err_Handler);
        Qv_Report_Error(4, "ERR_LIB_INITD", "test()");
        Qv_Report_Error(5, "FATAL_USER_ABORT", "test()");
      },
      testing::ExitedWithCode(255), "^\nAborting program");
}

TEST_F(ProcessEndDeathTest, PrintHandlerWritesTheReport) {
  // The "%s" must come out as it stands, so the caller's text may not serve as a format.
  EXPECT_EXIT(
      {
        Qv_Initialize(QUIVEX_TEST_HOME, nullptr);
        Qv_Initialize(QUIVEX_TEST_HOME, nullptr);
        Qv_Report_Error(5, "FATAL_USER_ABORT", "100%s()");
      },
      testing::ExitedWithCode(255),
      "Quivex WARNING\\]:\n-->> Qv_Initialize\\(\\): .*Quivex FATAL ERROR\\]:\n-->> 100%s\\(\\): ");
}

}  // namespace
