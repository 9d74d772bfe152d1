// Hosts that leave callbacks by a jump, from wherever they call next, and commands called from
// within others.
#include <csetjmp>
#include <filesystem>
#include <functional>
#include <thread>

#include "support.h"
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace {

// Checks that a command left by longjmp or by an exception does not spoil those after it, and that
// commands called from within callbacks cannot take away what the outer one works with. The
// primitive made by generate draws one triangle and is a main source of callbacks; globals tell it
// when to jump or to remove things. A jump goes to g_way_out, which must have been set by a
// function that has not returned yet.
std::jmp_buf g_way_out;
bool g_leaves, g_removes;
int g_moments;  ///< until a callback is left; 0 or less: none is
int g_deleted;

// The counter reaches 0 as it jumps, so one setting leaves one callback: with 3, two calls pass,
// the third jumps and later ones do nothing.
void pass_moment() {
  if (g_moments > 0 && --g_moments == 0) std::longjmp(g_way_out, 1);
}

/// True when a callback has left the command.
[[gnu::noinline]] bool is_left(const std::function<void()> &command) {
  if (setjmp(g_way_out) != 0) return true;
  command();
  return false;
}

// Answers the requests for one triangle two units wide. INIT starts again at the first polygon,
// POLYGON offers one and then says there are no more, and VERTEX marks the third corner as the
// last. The box is refused, so extents have to come from the polygon. Requests arrive in separate
// calls, hence the static state.
void generate(QvUdpRequest *request) {
  static constexpr QdVector kCorners[] = {{-1, -1, 0}, {1, -1, 0}, {0, 1, 0}};
  static int polygon, corner;
  if (g_removes) {
    Qv_Remove(qk_object, "mine", CMDEND);
    Qv_Script_Command(qk_execute, "remove (instance = i); remove (object = mine);", CMDEND);
  }
  // Counted before the possible jump, so a deletion that is left still counts.
  if (request->code == QV_UDP_DELETE) ++g_deleted;
  pass_moment();
  switch (request->code) {
    case QV_UDP_INIT:
      polygon = 0;
      break;
    case QV_UDP_BOX:
      request->status = QV_UDP_FAILED;
      break;
    case QV_UDP_POLYGON:
      if (g_leaves) std::longjmp(g_way_out, 1);
      request->status = polygon++ == 0 ? QV_UDP_OK : QV_UDP_NO_MORE;
      corner = 0;
      break;
    case QV_UDP_VERTEX:
      request->vertex = &kCorners[corner++];
      request->status = corner == 3 ? QV_UDP_LAST_VERTEX : QV_UDP_OK;
      break;
  }
}

class WorkTest : public LibraryTest {
 protected:
  WorkTest() {
    g_leaves = g_removes = false;
    g_moments = g_deleted = 0;
    const QdInt word = 0;
    Qv_Object_Define("mine", CMDEND);
    Qv_Primitive(qk_userdefined, generate, &word, &word, CMDEND);
    Qv_Object_End(CMDEND);
    Qv_Add_Instance(qk_instance, "i", qk_object, "mine", CMDEND);
    Qv_Attach(qk_instance, "i", qk_instance, "world", CMDEND);
    reports();
  }

  static float width() {
    QdVector minimum = {}, maximum = {};
    Qv_Compute_Worldspace_Extents(&minimum, &maximum, CMDEND);
    return maximum.x - minimum.x;
  }

#ifdef __SANITIZE_ADDRESS__
 private:
  __lsan::ScopedDisabler disabler_;  // a jump may lose some memory
#endif
};

// Puts 300000 bytes of stack between the caller and the call. volatile and the access after the
// call keep the array in place while the call runs.
[[gnu::noinline]] void call_from_large_frame(const std::function<void()> &call) {
  volatile char large[300000];
  large[0] = 0;
  call();
  large[1] = large[0];
}

TEST_F(WorkTest, AJumpOutOfACallbackEndsItsCommand) {
  static std::string file;
  file = path("scene.bdf");
  static std::function<void()> command;
  const std::function<void()> commands[] = {
      [] { width(); },
      [] { Qv_Render(CMDEND); },
      [] {
        QdInt status;
        Qv_BDF_Write(file.c_str(), &status, CMDEND);
      },
      [] { Qv_Script_Command(qk_execute, "show;", CMDEND); },
  };
  // What a left command must not disturb: a script is read to its end, rendering and extents work,
  // no unfinished file remains and nothing is reported.
  const std::function<void()> expect_all_works = [this] {
    EXPECT_EQ(Qv_Script_Command(qk_execute, "!a = 1;", CMDEND), QV_SCRIPT_DONE);
    Qv_Render(CMDEND);
    EXPECT_EQ(width(), 2);
    EXPECT_FALSE(std::filesystem::exists(file));
    EXPECT_EQ(reports(), "");
  };
  const std::function<void(const std::function<void()> &)> places[] = {
      [](const auto &call) { call(); },
      call_from_large_frame,
      [](const auto &call) { std::thread(call).join(); },
  };
  for (const auto &one : commands) {
    for (const auto &place : places) {
      command = one;
      g_leaves = true;
      // A jump comes back here with 1 and skips the branch. ADD_FAILURE is reached when the
      // command ends without asking for a polygon.
      if (setjmp(g_way_out) == 0) {
        command();
        ADD_FAILURE();
      }
      // Cleared first, since the checks call generate again, one of them on another thread, from
      // where a jump to this stack would be undefined.
      g_leaves = false;
      place(expect_all_works);
    }
  }
}

TEST_F(WorkTest, ACommandThatIsLeftHoldsNothing) {
  Qv_Script_Command(qk_execute,
                    "texture veins (procedural, name = marble);"
                    "surface stone (texturelayer a (texturelink = veins));"
                    "define object ball { surface = stone; sphere (radius = 1); }"
                    "add instance (ball, ball); attach (childinstance = ball);"
                    "light lamp (model = spot, shadowmap default (enabled = on));"
                    "option (resolution = (8, 8), confirm (shadowmaps = off));"
                    "background (surface = stone);",
                    CMDEND);
  static std::string file;
  file = path("scene");
  const auto count = [] {
    QdInt users = -1;
    Qv_Inquire_Surface("stone", qk_referencecount, &users, CMDEND);
    return users;
  };
  const QdInt users = count();
  EXPECT_EQ(reports(), "");
  // Reports and interrupt queries count as moments too, beside the requests to generate, so a
  // command can be left at those places as well.
  Qv_Set_Error_Handler([](const QvErrorReport *) { pass_moment(); });
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *, QdInt *answer) {
    *answer = 0;
    pass_moment();
  });

  const std::function<void()> commands[] = {
      [] { Qv_Render(CMDEND); },
      [] {
        const char *names[] = {"filename", nullptr};
        const void *values[] = {file.c_str()};
        QdInt status;
        Qv_Export(&status, qk_wavefront, qk_params, names, values, CMDEND);
      },
      [] {
        QdInt status;
        Qv_BDF_Write(file.c_str(), &status, CMDEND);
      },
      [] {
        Qv_Script_Command(qk_execute, "surface stone (texturelayer b (texturelink = no));", CMDEND);
      },
  };
  for (const auto &command : commands) {
    int moment = 1;
    // Leaves the command at its first callback, then at its second and so on, until it runs to its
    // end: with five callbacks, moment stops at 6. The reference count of stone must be the same
    // after each jump.
    for (; g_moments = moment, is_left(command); ++moment) ASSERT_EQ(count(), users) << moment;
    EXPECT_GT(moment, 1);
    // The run that was not left may have a remainder, and the next callback would then jump into a
    // frame that has gone.
    g_moments = 0;
  }
  install_test_handler();
  Qv_Render(CMDEND);
  // Takes stone from the background and from ball. It can then be removed without a report, unless
  // a left command still holds it.
  Qv_Script_Command(qk_execute, "background (colour = (0, 0, 0)); remove (object = ball);", CMDEND);
  reports();
  Qv_Remove(qk_surface, "stone", CMDEND);
  EXPECT_EQ(reports(), "");
}

TEST_F(WorkTest, AScriptTellsAtOnceThatAPrimitiveHasGone) {
  width();
  static int deleted_before;
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *, QdInt *answer) {
    // Asked while the script runs: 1 means the deletion was told before the statement after
    // remove, not at the end of the script.
    deleted_before = g_deleted;
    *answer = 0;
  });
  Qv_Script_Command(qk_execute, "remove (object = mine); show;", CMDEND);
  Qv_Reset_User_Interrupt_Handler();
  reports();
  EXPECT_EQ(deleted_before, 1);
}

TEST_F(WorkTest, AnEmptiedSceneIsWholeBeforeItsPrimitivesGo) {
  width();
  // Leaves the flush at its first callback, the deletion. A final count of 1 shows that the later
  // render does not tell it again.
  g_moments = 1;
  EXPECT_TRUE(is_left([] { Qv_Flush(qk_structures, CMDEND); }));
  Qv_Render(CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(g_deleted, 1);
}

// What the picture is made with goes only after it.
TEST_F(WorkTest, AFatalReportCanEmptyTheScene) {
  Qv_Script_Command(qk_execute, "surface air (colour = (0, 0, 1)); background (surface = air);",
                    CMDEND);
  EXPECT_EQ(reports(), "");
  Qv_Set_Error_Handler([](const QvErrorReport *report) {
    if (report->severity != 5) return;
    // Empties the scene while the render that reports is still at work, then throws through that
    // render.
    Qv_Flush(qk_structures, CMDEND);
    throw FatalReport{report->label};
  });
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *, QdInt *answer) { *answer = 1; });
  EXPECT_THROW(Qv_Render(CMDEND), FatalReport);
  install_test_handler();
  Qv_Reset_User_Interrupt_Handler();
  Qv_Render(CMDEND);
  EXPECT_EQ(reports(), "");
}

TEST_F(WorkTest, WhatACommandWorksWithStays) {
  g_removes = true;
  EXPECT_EQ(width(), 2);
  g_removes = false;
  EXPECT_TRUE(reports().starts_with("ERR_DURING_COMMAND"));

  // A handler that answers every report, also the refusal, in this way.
  static int refusals;
  refusals = 0;
  Qv_Set_Error_Handler([](const QvErrorReport *report) {
    // The handler's own Qv_Remove is refused, which calls the handler again. The Qv_Remove in that
    // inner call must bring no further refusal, so the count ends at 1 instead of growing without
    // end.
    refusals += std::string_view(report->label) == "ERR_DURING_COMMAND";
    Qv_Abort_Renderer();
    Qv_Remove(qk_instance, "i", CMDEND);
  });
  Qv_Instance("i", qk_radius, CMDSEP, qk_hidden, qk_enabled, qk_off, CMDEND);
  EXPECT_EQ(refusals, 1);
  install_test_handler();
  EXPECT_EQ(width(), 2);
}

// The driver between two files reports a fatal error when the picture is finished.
TEST_F(WorkTest, AFatalReportAtTheEndLeavesWholeFiles) {
  const auto add_file = [&](const char *name) {
    QV_Setup_TARGA_Output_Driver(name);
    Qv_Output_Driver(name, qk_filename, path(name).c_str(), CMDSEP, qk_enabled, qk_on, CMDEND);
  };
  const auto succeed = +[](QvRenderState *) -> QdShort { return 0; };
  const auto fail = +[](QvRenderState *) -> QdShort {
    Qv_Report_Error(5, "FATAL_USER_ABORT", "host()");
    return 0;
  };
  // moment comes after the working functions in the list, so for qk_od_fn_close the failing one
  // replaces succeed.
  for (const QdToken moment : {qk_od_fn_flush, qk_od_fn_close}) {
    add_file("a.tga");
    Qv_Output_Driver("host", qk_userdefined, "host", qk_od_fn_initialize, succeed, qk_od_fn_close,
                     succeed, moment, fail, CMDEND);
    add_file("b.tga");
    EXPECT_THROW(Qv_Render(CMDEND), FatalReport);
    EXPECT_TRUE(reports().ends_with("FATAL_USER_ABORT"));
    // What ends a file is written when it is closed.
    EXPECT_GT(std::filesystem::file_size(path("a.tga")), 10000u);
    EXPECT_EQ(std::filesystem::file_size(path("a.tga")), std::filesystem::file_size(path("b.tga")));
    Qv_Remove(qk_outputdriver, "host", CMDEND);
  }
}

}  // namespace
