/*
 * Checks that a View built from camera settings puts points where the window, viewport and
 * clipping planes say, and that Qv_Inquire_Mapping returns matrices that agree with each other and
 * with the scene. The fixture prepares the active camera; a test that changes a setting has to
 * call project() again before it reads view. The inquiry tests leave view alone and go through the
 * token-list interface, whose errors are read back with reports().
 */
#include <algorithm>
#include <fstream>
#include <iterator>

#include "quivex/render.h"
#include "render/render.h"
#include "render/view.h"
#include "scene/scene.h"
#include "support.h"

namespace qv {
namespace {

// The row and column are streamed so that a failure names the element. A tolerance of 0 demands
// equal values.
void expect_near(const QdMatrix &a, const QdMatrix &b, float tolerance = 1e-5f) {
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) EXPECT_NEAR(a.m[i][j], b.m[i][j], tolerance) << i << ' ' << j;
  }
}

class MappingTest : public LibraryTest {
 protected:
  // The base class and the member initialisers run before this body, so camera already points at
  // the active camera of the scene.
  MappingTest() {
    camera->settings.window_width = 2;
    camera->settings.window_height = 1.5f;
    camera->settings.window_distance = 1;
    camera->settings.hither = 0.1f;
    camera->settings.yon = 100;
  }
  void project() { view.project_into(camera->settings, {}); }

  Camera *camera = g_scene->active_camera;
  View view;
};

TEST_F(MappingTest, ProjectsIntoTheViewport) {
  project();
  // 0.66667 is the window distance 1 divided by the window height 1.5.
  EXPECT_NEAR(view.y_scale, 0.66667f, 1e-5f);
  // Once depth_offset is added, the hither plane at 0.1 lands on depth 0 and the yon plane at 100
  // on depth 1.
  EXPECT_NEAR(view.to_ndc({0, 0, 0.1f, 1}).z + view.depth_offset, 0, 1e-6f);
  EXPECT_NEAR(view.to_ndc({0, 0, 100, 1}).z + view.depth_offset, 1, 1e-6f);

  camera->settings.viewport = {.left = 0.2f, .bottom = 0.1f, .right = 0.9f, .top = 0.5f};
  // The corner lies at depth 1, the window distance, where both projections give the same result,
  // so one set of expected values serves for both. Half of the 2 by 1.5 window is (1, 0.75), which
  // must land on right 0.9 and top 0.5.
  for (const Code projection : {tok::PERSPECTIVE, tok::ORTHOGRAPHIC}) {
    camera->settings.projection = projection;
    project();
    // The window's upper right corner lies in the viewport's, seen from the projection plane.
    const QvPoint corner = {1, 0.75f, 1, 1};
    const QvPoint ndc = view.to_ndc(corner);
    EXPECT_NEAR(ndc.x, 0.9f, 1e-6f);
    EXPECT_NEAR(ndc.y, 0.5f, 1e-6f);
    // The matrix says the same, with the divisor in its third column, and so does its inverse.
    const QvPoint p = transform_point(corner, view.eye_to_ndc);
    EXPECT_NEAR(p.x / p.z, ndc.x, 1e-6f);
    EXPECT_NEAR(p.y / p.z, ndc.y, 1e-6f);
    const QvPoint back = transform_point({ndc.x, ndc.y, 0, 1}, view.ndc_to_eye);
    EXPECT_NEAR(back.x, 1, 1e-5f);
    EXPECT_NEAR(back.y, 0.75f, 1e-5f);
  }
}

TEST_F(MappingTest, LegalNearPlanesNeverComeTooClose) {
  camera->settings.hither = 1e-5f;
  project();
  EXPECT_FALSE(view.is_too_close(1e-5f));
  EXPECT_TRUE(view.is_too_close(0));
  // NaN fails ordered comparisons, so a plain test for a depth below a limit would let it through.
  EXPECT_TRUE(view.is_too_close(NAN));
  camera->settings.projection = tok::ORTHOGRAPHIC;
  project();
  // An orthographic view does not divide by depth, so even depth 0 is acceptable.
  EXPECT_FALSE(view.is_too_close(0));
}

TEST_F(MappingTest, InquiredMappingsAgree) {
  Instance *instance = create_null_instance("i");
  make_rotate_matrix(instance->matrix, tok::X_AXIS, 30, false);
  // With false the translation is applied after the rotation already in the matrix, so it stays
  // (1, 2, 3) and is not rotated.
  make_translate_matrix(instance->matrix, {1, 2, 3}, false);
  attach_child(tok::INSTANCE, "world", "i");
  const QdMatrix view_before = last_view().world_to_eye;

  // The instance name has to follow the qk_primitive token directly, on whichever side that
  // stands, hence the three argument lists.
  const auto inquire = [&](QdToken from, QdToken to) {
    QdMatrix m = {};
    const char *name = "i";
    if (from == qk_primitive) {
      Qv_Inquire_Mapping("default", &m, qk_from, from, name, qk_to, to, CMDEND);
    } else if (to == qk_primitive) {
      Qv_Inquire_Mapping("default", &m, qk_from, from, qk_to, to, name, CMDEND);
    } else {
      Qv_Inquire_Mapping("default", &m, qk_from, from, qk_to, to, CMDEND);
    }
    return m;
  };
  // There and back is nothing, between all spaces without the projection.
  const QdToken spaces[] = {qk_primitive, qk_world, qk_camera};
  for (const QdToken from : spaces) {
    for (const QdToken to : spaces) {
      // Equal spaces are refused with ERR_INQ_MAPPING, so they are skipped here and replaced by
      // kIdentity further down.
      if (from == to) continue;
      expect_near(matrix_multiply(inquire(from, to), inquire(to, from)), kIdentity, 1e-4f);
    }
  }
  expect_near(inquire(qk_primitive, qk_world), instance->matrix);
  const QdMatrix to_eye = inquire(qk_world, qk_camera);
  EXPECT_NEAR(to_eye.m[3][2], std::sqrt(300.0f), 1e-4f);  // the eye is at (10, 10, 10)

  for (const QdToken space : spaces) {
    const QdMatrix to_camera = space == qk_camera ? kIdentity : inquire(space, qk_camera);
    const QdMatrix from_camera = space == qk_camera ? kIdentity : inquire(qk_camera, space);
    // Points are row vectors, so the mapping applied first stands on the left: into the camera and
    // then to NDC, and the reverse on the way back.
    expect_near(inquire(space, qk_ndc), matrix_multiply(to_camera, inquire(qk_camera, qk_ndc)),
                1e-4f);
    expect_near(inquire(qk_ndc, space), matrix_multiply(inquire(qk_ndc, qk_camera), from_camera),
                1e-4f);
  }
  // Inquiries must leave the last view untouched, hence the tolerance of 0.
  expect_near(last_view().world_to_eye, view_before, 0);
  EXPECT_EQ(reports(), "");
}

TEST_F(MappingTest, RefusedInquiriesAnswerTheIdentity) {
  const auto refused = [&](const char *label, const char *name, auto... arguments) {
    // Starting from zeros shows that the identity was written by the call.
    QdMatrix m = {};
    Qv_Inquire_Mapping(name, &m, arguments...);
    EXPECT_EQ(reports(), label);
    expect_near(m, kIdentity, 0);
  };
  refused("ERR_INQ_MAPPING", "default", qk_from, qk_world, qk_to, qk_world, CMDEND);
  refused("ERR_FIND_CAMERA", "none", qk_from, qk_world, qk_to, qk_ndc, CMDEND);
  refused("ERR_WRONG_TOKEN", "default", qk_to, qk_world, qk_to, qk_ndc, CMDEND);
  refused("ERR_CMDEND_EXPECTED", "default", qk_from, qk_world, qk_to, qk_ndc, qk_on, CMDEND);
  refused("ERR_FIND_INST", "default", qk_from, qk_primitive, "none", qk_to, qk_ndc, CMDEND);
  // A list that ends after the first space is no error: it answers the identity without a report.
  refused("", "default", qk_from, qk_world, CMDEND);
}

TEST_F(MappingTest, ListsItsMatricesToAFile) {
  list_matrices(path("matrices").c_str());
  std::ifstream file(path("matrices"));
  const auto lines = std::count(std::istreambuf_iterator<char>(file), {}, '\n');
  EXPECT_EQ(lines, 3 + 9 * 5);
  list_matrices(path("missing/matrices").c_str());
  EXPECT_EQ(reports(), "OUTERR_FILE_OPEN_WRITE");
}

}  // namespace
}  // namespace qv
