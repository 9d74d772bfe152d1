#include "quivex/render.h"

#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

class RenderCommandTest : public LibraryTest {};

TEST_F(RenderCommandTest, RefusedRequestsRenderNothing) {
  const float aspect = 1.5f, no_aspect = 0, window[] = {0, 1, 0.25f, 0.5f},
              outside[] = {0, 2, 0, 1};
  QvRenderStatistics statistics;
  statistics.polygons = -1;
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
  EXPECT_EQ(statistics.polygons, 0);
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
  EXPECT_EQ(qv_current_scene->instances.size(), 2u);

  Qv_Flush(qk_images, qk_texture, "default", CMDEND);
  Qv_Flush(qk_shadowmaps, CMDEND);
  Qv_Flush(qk_postagestamp, CMDEND);
  Qv_Flush("structures", CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(qv_current_scene->instances.size(), 1u);
}

}  // namespace
