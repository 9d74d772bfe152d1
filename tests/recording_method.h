// A render method that keeps what the pipeline hands to it, in the place of the z-buffer.
#pragma once

#include <string>
#include <vector>

#include "core/library.h"
#include "render/pass.h"
#include "scene/scene.h"
#include "support.h"

struct SeenPolygon {
  std::vector<QvPoint> eye, ndc;
  std::vector<QvRgba> colours;
  std::string instance, surface;
  qv::FacePlane plane;
  uint8_t single_values;
  bool inside_view;
};

/// The test's own answers to what the host is asked during a pass.
struct PassHost {
  std::vector<SeenPolygon> polygons;
  int finished = 0;  ///< pictures
  int starts = 0, ends = 0, polls = 0;
  int width = 0, height = 0;  ///< of the last picture
  void (*on_polygon)() = nullptr;
  void (*on_poll)(QdInt *answer) = nullptr;
};
inline PassHost g_host;

class RecordingMethod : public qv::RenderMethod {
 public:
  using RenderMethod::RenderMethod;
  void polygon(const qv::ScreenPolygon &polygon) override {
    const QvPipePoly &poly = polygon.poly;
    const int n = poly.num_vertices;
    g_host.polygons.push_back({{poly.vertices, poly.vertices + n},
                               {polygon.ndc, polygon.ndc + n},
                               {poly.colours, poly.colours + poly.num_colours},
                               polygon.place.instance ? polygon.place.instance->name : "",
                               polygon.surface.name,
                               polygon.plane,
                               poly.single_value_flags,
                               pass_.pipeline.is_inside_view()});
    if (g_host.on_polygon) g_host.on_polygon();
  }
  void finish() override { ++g_host.finished; }
};

inline void take_part_in_pass(QvUserInterruptInfo *info, QdInt *answer) {
  if (info->reason == 1) {
    ++g_host.starts;
    g_host.width = qv::g_render_state.x_resolution;
    g_host.height = qv::g_render_state.y_resolution;
    qv::RenderPass &pass = *qv::running_pass();
    if (pass.method) pass.method = std::make_unique<RecordingMethod>(pass);
  } else if (info->reason == 2) {
    ++g_host.ends;
  } else {
    ++g_host.polls;
    if (g_host.on_poll) g_host.on_poll(answer);
  }
}

/// Renders are recorded. The eye is on the z axis at 10 and sees -5 to 5 at z = 0.
class PassTest : public LibraryTest {
 protected:
  PassTest() {
    g_host = {};
    qv::SceneOptions &opt = qv::g_scene->opt;
    opt.render_level = qv::tok::ZBUFFER;
    opt.shading = qv::tok::OFF;
    qv::g_scene->quiet = true;
    auto &camera = qv::g_scene->active_camera->settings;
    camera.look_from = {0, 0, 10};
    Qv_Set_User_Interrupt_Handler(take_part_in_pass);
  }

  /// A pass of its own, at the point where polygons come.
  qv::RenderPass &open() {
    pass_.emplace(qv::PassRequest());
    EXPECT_TRUE(pass_->open());
    qv::Pipeline &pipeline = pass_->pipeline;
    pipeline.begin_instance(qv::g_scene->instances.front(), nullptr, false);
    pipeline.stand_at(qv::kIdentity);
    return *pass_;
  }
  void close() {
    if (pass_->is_open()) pass_->abort();
  }

  std::optional<qv::RenderPass> pass_;
};
