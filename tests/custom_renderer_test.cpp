// The conversation with a renderer of the host's.
#include "geometry/polygon.h"
#include "recording_method.h"
#include "render/render.h"

namespace qv {
namespace {

// What the callback and the tests share. It has to be global because the callback is a plain
// function and cannot carry a fixture with it. The tests set the wishes before a render, and
// answer leaves here what it was sent.
struct HostRenderer {
  // The code of each request as one digit, in order of arrival: 0 opens, 1 initialises, 2 is an
  // instance, 3 a polygon, 4 the end of a pass, 5 comes between two passes and 6 shuts down.
  std::string requests;
  int passes = 1, pass_number = 0;
  // -1 matches no request, so nothing is refused.
  int failing_code = -1;
  float place = 50;  ///< of the instance; far outside of the view at first
  bool wants_clip_test = true, wants_device = false;
  bool wants_texture = false, wants_tangents = false;
  bool inside_view = false, has_uv = false, has_tangents = false;  ///< the last polygon
  std::vector<QvPoint> vertices, normals;
  QvUdrRequest last = {};
};
HostRenderer g_renderer;

// Plays the renderer: it notes the request, fills in its wishes when it is opened, checks or
// copies the scene data, and finally sets the status.
void answer(QvRenderState *, QvUdrRequest *request) {
  g_renderer.requests += std::to_string(request->code);
  g_renderer.pass_number = request->pass_number;
  if (request->code == QV_UDR_OPEN) {
    request->pass_count = static_cast<uint16_t>(g_renderer.passes);
    request->clip_test_wanted = g_renderer.wants_clip_test;
    request->device_output = g_renderer.wants_device;
    request->texture_wanted = g_renderer.wants_texture;
    request->tangents_wanted = g_renderer.wants_tangents;
    request->image_width = 50;
    request->image_height = 40;
  } else if (request->code == QV_UDR_INSTANCE) {
    EXPECT_STREQ(request->instance_name, "a");
    EXPECT_EQ(request->instance_matrix.m[3][0], g_renderer.place);
    EXPECT_EQ(request->bbox_min.x, -1);
    EXPECT_EQ(request->view_matrix.m[3][2], 10);
  } else if (request->code == QV_UDR_POLYGON) {
    const QvPipePoly &poly = *request->polygon;
    EXPECT_STREQ(poly.surface_name, "default");
    g_renderer.inside_view = request->inside_view;
    g_renderer.has_uv = poly.has_uv;
    g_renderer.has_tangents = poly.has_tangents;
    // The tests read these after the render, when the pointers in the request need not be valid
    // any more, hence the copies.
    g_renderer.vertices.assign(poly.vertices, poly.vertices + poly.num_vertices);
    g_renderer.normals.assign(poly.normals, poly.normals + poly.num_normals);
  }
  // Taken before the status is set. The pointers in it are still the library's, so after the
  // render only its plain values are of use.
  g_renderer.last = *request;
  // The word is handed on from request to request and ends up in the option param1, which lets a
  // test count the requests.
  ++request->user_word1;
  // Anything but 0 refuses the request.
  request->status = request->code == g_renderer.failing_code;
}

// Builds a world with one triangle in object t and its instance a, 50 units to the side, and makes
// answer the renderer.
class CustomRendererTest : public PassTest {
 protected:
  CustomRendererTest() {
    // The global outlives each test, so it is reset first; place is read from it further down.
    g_renderer = {};
    SceneOptions &opt = g_scene->opt;
    opt.render_level = tok::CUSTOM;
    opt.custom.callback = reinterpret_cast<void *>(answer);
    auto polygon = std::make_unique<Polygon>();
    for (const QdVector &v : {QdVector{-1, -1, 0}, {1, -1, 0}, {0, 1, 0}}) polygon->add_vertex(v);
    Object &object = *create_null_object("t");
    object.primitives.push_back(std::move(polygon));
    // The polygon was put in directly, so the box is set by hand to fit it.
    object.bounding_box = {{-1, -1, 0}, {1, 1, 0}};
    instance_ = add_instance("t", "a");
    instance_->matrix.m[3][0] = g_renderer.place;
    attach_child(tok::INSTANCE, "world", "a");
    // With the clip test the instance would be left out, being outside of the view.
    g_renderer.wants_clip_test = false;
  }

  // Belongs to the scene; the tests move it and reach the triangle through it.
  Instance *instance_;
};

}  // namespace

TEST_F(CustomRendererTest, GetsThePolygonsOfEachPass) {
  g_renderer.passes = 3;
  g_scene->opt.custom.param1 = 100;
  render_world();
  // Open and initialise, then 2, 3, 4 for each of the three passes with 5 in between, then 6. That
  // makes 14 requests and takes param1 from 100 to 114.
  EXPECT_EQ(g_renderer.requests, "01234523452346");
  EXPECT_EQ(g_scene->opt.custom.param1, 114);
  EXPECT_EQ(g_renderer.pass_number, 3);
  ASSERT_EQ(g_renderer.vertices.size(), 3u);
  // Vertices arrive in world coordinates: 1 + 50 = 51.
  EXPECT_EQ(g_renderer.vertices[1].x, 51);
  // No normals were given, so the flat triangle gets a single one for all its corners.
  ASSERT_EQ(g_renderer.normals.size(), 1u);
  EXPECT_EQ(g_renderer.normals[0].z, 1);
  EXPECT_EQ(g_host.width, 50);
  EXPECT_EQ(g_host.height, 40);
  EXPECT_EQ(reports(), "");
}

TEST_F(CustomRendererTest, LooksAtAnAreaThroughAWindowOfItsOwn) {
  const float area[] = {0.5f, 0.5f, 1, 0.75f};
  display_area(area);
  const QvUdrRequest &view = g_renderer.last;
  const Camera::Settings &camera = g_scene->active_camera->settings;
  // Projects a point as a renderer would, with the middle of the window at 0.5. A point at 0.6 of
  // the whole view both ways lies at (0.6 - 0.5) / 0.5 = 0.2 across the area and at (0.6 - 0.5) /
  // 0.25 = 0.4 up.
  const QvPoint eye = transform_point({1, 1, 0, 1}, view.view_matrix);
  const float nearer = camera.window_distance / eye.z;
  EXPECT_NEAR(eye.x * nearer / (camera.window_width * view.form_scale_x) + 0.5f, 0.2f, 1e-5f);
  EXPECT_NEAR(eye.y * nearer / (camera.window_height * view.form_scale_y) + 0.5f, 0.4f, 1e-5f);
}

TEST_F(CustomRendererTest, MayLeaveClippingToTheLibrary) {
  g_renderer.wants_clip_test = true;
  render_world();
  // Neither an instance nor a polygon is sent, but the pass still takes place.
  EXPECT_EQ(g_renderer.requests, "0146");

  // Both change together because answer compares the matrix with place.
  instance_->matrix.m[3][0] = g_renderer.place = 0;
  render_world();
  EXPECT_TRUE(g_renderer.inside_view);
  g_renderer.wants_clip_test = false;
  render_world();
  // Without the test the library does not vouch for the polygon, even though it is in view.
  EXPECT_FALSE(g_renderer.inside_view);
}

TEST_F(CustomRendererTest, GetsTexturePlacesAndTangentsWhenItWantsThem) {
  TextureLayer &layer = g_scene->surfaces.front().layers.emplace_back();
  layer.texture = TextureRef(&g_scene->textures.add("bumps"));
  layer.bump = true;
  // The cast relies on the fixture's only primitive being a polygon.
  auto &polygon = static_cast<Polygon &>(*instance_->master->primitives.front());
  polygon.data.clear();
  for (const QdVector &v : {QdVector{-1, -1, 0}, {1, -1, 0}, {0, 1, 0}}) {
    polygon.add_texture(v);
    polygon.add_tangents({1, 0, 0}, {0, 1, 0});
    polygon.add_vertex(v);
  }
  g_scene->opt.texturing = g_scene->opt.bump_mapping = true;
  // Tangents come only together with texture places; asked for alone, they are left out.
  for (const auto &[texture, tangents] : {std::pair(false, true), {true, false}, {true, true}}) {
    g_renderer.wants_texture = texture;
    g_renderer.wants_tangents = tangents;
    render_world();
    EXPECT_EQ(g_renderer.has_uv, texture);
    EXPECT_EQ(g_renderer.has_tangents, texture && tangents);
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(CustomRendererTest, IsNotInitialisedForAPolygonFile) {
  g_scene->opt.display_mode = tok::POLYFILE;
  render_world();
  EXPECT_EQ(g_renderer.requests, "02346");
}

TEST_F(CustomRendererTest, ARefusalEndsTheRenderOnce) {
  // Whatever is refused, the shutdown follows exactly once, and a refused shutdown is not
  // repeated. A polygon has a label of its own.
  const struct {
    int code;
    const char *requests, *label;
  } kCases[] = {{QV_UDR_OPEN, "06", "ERR_UDR_REQUEST"},
                {QV_UDR_INITIALIZE, "016", "ERR_UDR_REQUEST"},
                {QV_UDR_POLYGON, "01236", "ERR_UDR_POLYDATA"},
                {QV_UDR_END_PASS, "012346", "ERR_UDR_REQUEST"},
                {QV_UDR_SHUT_DOWN, "012346", "ERR_UDR_REQUEST"}};
  for (const auto &[code, requests, label] : kCases) {
    g_renderer.requests.clear();
    g_renderer.failing_code = code;
    EXPECT_THROW(render_world(), FatalReport);
    EXPECT_EQ(g_renderer.requests, requests);
    EXPECT_EQ(reports(), label);
    // A pass left running by the exception would get in the way of the next round.
    EXPECT_FALSE(running_pass());
  }
}

TEST_F(CustomRendererTest, MustBeThere) {
  g_scene->opt.custom.callback = nullptr;
  render_world();
  EXPECT_EQ(reports(), "ERR_UDR_NO_CALLBACK");
  EXPECT_FALSE(running_pass());
}

TEST_F(CustomRendererTest, TheImageFileHasTheSizeThatItWants) {
  g_renderer.wants_device = true;
  Qv_Output_Driver("file", qk_file, qk_targa, CMDSEP, qk_filename, path("a.tga").c_str(), CMDSEP,
                   qk_enabled, qk_on, CMDEND);
  render_world();
  EXPECT_EQ(g_host.width, 50);
  EXPECT_EQ(g_host.height, 40);
  EXPECT_EQ(reports(), "OUTERR_OD_CLOSE");  // nobody has sent its rows
}

TEST_F(CustomRendererTest, ADeviceThatFailsEndsTheConversation) {
  g_renderer.wants_device = true;
  g_renderer.passes = 2;
  g_scene->opt.display_mode = tok::USERDEFINED;  // without a driver
  render_world();
  // The device is opened after the renderer's first answer, so only the shutdown follows. Unlike a
  // refusal, this does not throw.
  EXPECT_EQ(g_renderer.requests, "06");
  EXPECT_EQ(reports(), "OUTERR_NO_ODSEL");
  EXPECT_FALSE(running_pass());
}

}  // namespace qv
