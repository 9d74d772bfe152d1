/*
 * Calls the public commands for rendering and flushing with good and bad argument lists, and calls
 * them again from callbacks while a render is running. Refused commands must report one label and
 * change nothing. The callback tests put a triangle before the camera, do something disruptive at
 * a progress call and then render once more: a complete picture without reports shows that the
 * library has recovered.
 */
#include "quivex/render.h"

#include <csetjmp>

#include "scene/scene.h"
#include "screen.h"

using namespace qv;

namespace {

class RenderCommandTest : public LibraryTest {};

TEST_F(RenderCommandTest, RefusedRequestsRenderNothing) {
  const float aspect = 1.5f, no_aspect = 0, window[] = {0, 1, 0.25f, 0.5f},
              outside[] = {0, 2, 0, 1};
  QvRenderStatistics statistics;
  // No render counts -1 polygons, so the value shows whether the statistics were written.
  statistics.polygons = -1;
  // The statistics group comes first in each call and is valid, so a report stems from the groups
  // behind it.
  const auto render = [&](auto... groups) {
    Qv_Render(qk_statistics, &statistics, CMDSEP, groups..., CMDEND);
    return reports();
  };
  EXPECT_EQ(render(qk_area, qk_imageaspectratio, &aspect), "ERR_RENDER_CROP");
  EXPECT_EQ(render(qk_area, qk_cropwindow, window), "ERR_RENDER_NO_AR");
  EXPECT_EQ(render(qk_area, qk_imageaspectratio, &no_aspect), "ERR_RENDER_AR_NZ");
  EXPECT_EQ(render(qk_area, qk_cropwindow, outside), "ERR_BAD_NORM_FLOAT2");
  EXPECT_EQ(render(qk_selected, qk_on), "ERR_WRONG_TOKEN");
  EXPECT_EQ(render(qk_instance, CMDSEP), "ERR_BAD_PARAMS_PTR");
  EXPECT_EQ(render(qk_instance, "world", qk_selected), "ERR_CMDSEP_EXPECTED");
  EXPECT_EQ(render("no keyword"), "ERR_BAD_TOKEN");
  EXPECT_EQ(statistics.polygons, -1);
  EXPECT_EQ(render(qk_selected), "");
  // A lone "selected" is a valid request. It renders nothing here, but the statistics are now
  // filled in.
  EXPECT_EQ(statistics.polygons, 0);
}

/// A triangle that every render shows on the screen.
class RenderCallbackTest : public LibraryTest {
 protected:
  RenderCallbackTest() {
    define_object("t", [] { add_polygon({{-1, -1, 0}, {1, -1, 0}, {0, 1, 0}}); });
    place("t", "a");
    Qv_Camera("default", qk_lookfrom, by(QdVector{0, 0, 10}), CMDEND);
  }

  // The handler is a plain function pointer and can't capture, so the action is passed through a
  // static member. Reason 3 is the progress call; the start and the end of a pass are left alone.
  static void on_progress(void (*act)()) {
    action = act;
    Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *info, QdInt *) {
      if (info->reason == 3) action();
    });
  }
  void expect_whole_picture() {
    // The action must be off first, or it would disturb this render as well.
    Qv_Reset_User_Interrupt_Handler();
    screen_.render();
    EXPECT_EQ(screen_.rows.size(), 40u);
    EXPECT_EQ(reports(), "");
  }

  Screen screen_{40, 40};
  const QdToken methods_[4] = {qk_zscanline, qk_zbuffer, qk_painters, qk_hiddenras};
  static inline void (*action)();
};

TEST_F(RenderCallbackTest, AbortEndsTheRender) {
  Qv_Option(qk_quiet, qk_enabled, qk_off, CMDEND);  // for the reports that abort
  for (const QdToken method : methods_) {
    Qv_Option(qk_renderlevel, method, CMDEND);
    on_progress(Qv_Abort_Renderer);
    EXPECT_THROW(Qv_Render(CMDEND), FatalReport) << method;
    EXPECT_EQ(reports(), "FATAL_USER_ABORT");
    expect_whole_picture();

    // The second round aborts from inside the error handler. The abort raises a fatal report of
    // its own, which comes back to this handler with severity 5 and is thrown from there.
    Qv_Set_Error_Handler([](const QvErrorReport *report) {
      if (report->severity == 5) throw FatalReport{report->label};
      Qv_Abort_Renderer();
    });
    EXPECT_THROW(Qv_Render(CMDEND), FatalReport) << method;
    // Without the test handler back in place, reports() would have nothing to show.
    install_test_handler();
    expect_whole_picture();
  }
}

TEST_F(RenderCallbackTest, RefusesWhatWouldPullTheSceneAway) {
  static bool done;
  for (const QdToken method : methods_) {
    Qv_Option(qk_renderlevel, method, CMDEND);
    done = false;
    on_progress([] {
      // Progress is called repeatedly, but the commands run only the first time, so exactly seven
      // refusals are due.
      if (std::exchange(done, true)) return;
      QdInt id = 0;
      Qv_Render(CMDEND);
      Qv_Remove(qk_object, "t", CMDEND);
      Qv_Detach(qk_instance, "a", CMDEND);
      Qv_Flush(qk_structures, CMDEND);
      Qv_Scene_Maintenance(qk_add, &id, CMDEND);
      Qv_Texture("default", qk_procedural, CMDEND);
      Qv_Reset();
    });
    Qv_Render(CMDEND);
    std::string refusals;
    for (int i = 0; i < 7; ++i) refusals += i ? " ERR_DURING_RENDER" : "ERR_DURING_RENDER";
    EXPECT_EQ(reports(), refusals) << method;
    // The triangle is still there and attached, so none of the refused commands had an effect.
    expect_whole_picture();
  }
}

TEST_F(RenderCallbackTest, AJumpOutOfACallbackEndsTheRender) {
  static std::jmp_buf way_out;
  on_progress([] { std::longjmp(way_out, 1); });
  // The jump returns here with 1, so the render is not started a second time. Qv_Render never
  // returns normally, and the next render has to clear up what the broken one left open.
  if (setjmp(way_out) == 0) Qv_Render(CMDEND);
  expect_whole_picture();
}

TEST_F(RenderCommandTest, Flush) {
  create_null_instance("box");
  Qv_Flush(qk_structures, qk_on, CMDEND);
  Qv_Flush(qk_mipmaps, qk_light, "x", CMDEND);
  Qv_Flush(qk_images, qk_texture, "default", CMDSEP, CMDEND);
  Qv_Flush(qk_radius, CMDEND);
  Qv_Flush(qk_shadowmaps, qk_radius, CMDEND);
  EXPECT_EQ(reports(),
            "ERR_CMDEND_EXPECTED ERR_WRONG_TOKEN ERR_CMDEND_EXPECTED ERR_BAD_TOKEN ERR_BAD_TOKEN2");
  // The world and "box" are still there: the first flush was refused for its extra argument before
  // it removed anything.
  EXPECT_EQ(g_scene->instances.size(), 2u);

  Qv_Flush(qk_images, qk_texture, "default", CMDEND);
  Qv_Flush(qk_shadowmaps, CMDEND);
  Qv_Flush(qk_postagestamp, CMDEND);
  // The keyword as ordinary text works like the token, and this time "box" goes.
  Qv_Flush("structures", CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(g_scene->instances.size(), 1u);
}

}  // namespace
