// What the pipeline makes of a polygon on its way to the render method.
#include "render/pipeline.h"

#include <cmath>
#include <filesystem>
#include <fstream>

#include "core/library.h"
#include "recording_method.h"

namespace qv {
namespace {

// Sends polygons by hand into the pipeline of an open pass and looks at what reached the recording
// host in g_host.polygons. A test calls open() before send(), since send() uses the pipeline of
// the pass that is running.
class PipelineTest : public PassTest {
 protected:
  // Goes the way a primitive's polygon goes: reserve room, fill the shared arrays, then make the
  // record for as many corners. The answer is the pipeline's own, false when the polygon was
  // dropped.
  bool send(const std::vector<QvPoint> &points) {
    Pipeline &pipeline = pass_->pipeline;
    PolygonArrays &arrays = pipeline.reserve(static_cast<int>(points.size()));
    std::ranges::copy(points, arrays.vertices.begin());
    QvPipePoly poly = pipeline.new_polygon(static_cast<int>(points.size()));
    return pipeline.send(poly);
  }
  /// Faces the eye at z = 0.
  static std::vector<QvPoint> square() {
    // The corners run anticlockwise as seen from positive z, where the eye stands. This order
    // makes it a front, so reversing it gives the back.
    return {{-1, -1, 0, 1}, {1, -1, 0, 1}, {1, 1, 0, 1}, {-1, 1, 0, 1}};
  }
  static std::vector<QvPoint> square_from_behind() {
    std::vector<QvPoint> points = square();
    std::ranges::reverse(points);
    return points;
  }
};

}  // namespace

TEST_F(PipelineTest, HandsOnPolygonsAsTheEyeSeesThem) {
  Surface &surface = g_scene->surfaces.front();
  surface.colour = {0.5f, 0.25f, 1, 1};
  open();
  ASSERT_TRUE(send(square()));
  ASSERT_EQ(g_host.polygons.size(), 1u);
  const SeenPolygon &seen = g_host.polygons[0];
  ASSERT_EQ(seen.eye.size(), 4u);
  // The eye is 10 away from the plane z = 0, and depth grows away from it. The window runs from 0
  // to 1 and spans x and y from -5 to 5 at that depth, so x = -1 lands at 0.5 - 1/10 = 0.4 and y =
  // 1 at 0.6.
  EXPECT_NEAR(seen.eye[0].x, -1, 1e-5f);
  EXPECT_NEAR(seen.eye[0].z, 10, 1e-5f);
  EXPECT_NEAR(seen.ndc[0].x, 0.4f, 1e-5f);
  EXPECT_NEAR(seen.ndc[2].y, 0.6f, 1e-5f);
  // The normal points back at the eye, and normal · point + d is 0 on the plane: -1 * 10 + 10.
  EXPECT_NEAR(seen.plane.normal.z, -1, 1e-5f);
  EXPECT_NEAR(seen.plane.d, 10, 1e-5f);
  // The one surface colour is spread over all four corners, while the flag still tells that they
  // are equal.
  ASSERT_EQ(seen.colours.size(), 4u);
  EXPECT_EQ(seen.colours[3].g, 0.25f);
  EXPECT_TRUE(seen.single_values & kOneColour);
  EXPECT_EQ(seen.surface, "default");

  // Stages may share what a polygon points at.
  EXPECT_EQ(pass_->pipeline.reserve(4).vertices[0].z, 0);
}

TEST_F(PipelineTest, AMirroredPolygonKeepsItsSides) {
  open();
  for (const float across : {1.0f, -1.0f}) {
    QdMatrix matrix = kIdentity;
    // A scale of -1 in x turns the order of the corners around. The normal must come out the same
    // for both, or a mirrored object would show its inside.
    matrix.m[0][0] = across;
    pass_->pipeline.stand_at(matrix);
    ASSERT_TRUE(send(square()));
    EXPECT_EQ(g_host.polygons.back().plane.normal.z, -1) << across;
  }
}

TEST_F(PipelineTest, ClipsToTheWindow) {
  open();
  // At z = 0 the window ends at x = 5 and y = 5, so the square from 0 to 20 is cut to 0 to 5,
  // which is 0.5 to 1 in the window.
  ASSERT_TRUE(send({{0, 0, 0, 1}, {20, 0, 0, 1}, {20, 20, 0, 1}, {0, 20, 0, 1}}));
  for (const QvPoint &p : g_host.polygons.at(0).ndc) {
    EXPECT_TRUE(std::abs(p.x - 0.5f) < 1e-5f || std::abs(p.x - 1) < 1e-5f) << p.x;
    EXPECT_TRUE(std::abs(p.y - 0.5f) < 1e-5f || std::abs(p.y - 1) < 1e-5f) << p.y;
  }
  // This one starts at x = 20, wholly outside, so nothing reaches the host and the count stays at
  // 1.
  EXPECT_FALSE(send({{20, 0, 0, 1}, {21, 0, 0, 1}, {21, 1, 0, 1}}));
  EXPECT_EQ(g_host.polygons.size(), 1u);
}

TEST_F(PipelineTest, CullsTheSideThatSceneAndInstanceAskFor) {
  using namespace tok;
  // DISABLED in the instance leaves the choice to the scene, and any other value wins over it:
  // with BACK in the scene and OFF in the instance both sides show. The mirrored rows expect the
  // same as their unmirrored twins, so a mirror must not swap the sides.
  const struct {
    Code scene, instance;
    bool mirrored, shows_front, shows_back;
  } kCases[] = {
      {OFF, DISABLED, false, true, true},    {BACK, DISABLED, false, true, false},
      {FRONT, DISABLED, false, false, true}, {BACK, OFF, false, true, true},
      {OFF, FRONT, false, false, true},      {FRONT, BACK, false, true, false},
      {BACK, DISABLED, true, true, false},   {OFF, FRONT, true, false, true},
  };
  Instance &instance = *add_instance(create_null_object("o")->name, "i");
  for (const auto &c : kCases) {
    PassRequest request;
    request.options.culling = c.scene;
    if (c.mirrored) request.mirror = {{0, 0, 0}, {1, 0, 0}};
    instance.culling_override = c.instance;
    // The request is fixed once the pass exists, so each case builds a new pass, and close() ends
    // it before the next.
    pass_.emplace(std::move(request));
    ASSERT_TRUE(pass_->open());
    pass_->clips = false;
    pass_->pipeline.begin_instance(instance, nullptr, false);
    pass_->pipeline.stand_at(kIdentity);
    SCOPED_TRACE(testing::Message() << c.scene << ' ' << c.instance);
    EXPECT_EQ(send(square()), c.shows_front);
    EXPECT_EQ(send(square_from_behind()), c.shows_back);
    close();
  }

  open();
  g_scene->instances.front().culling_override = BACK;
  pass_->pipeline.begin_instance(g_scene->instances.front(), nullptr, false);
  pass_->pipeline.stand_at(kIdentity);
  std::ranges::copy(square_from_behind(), pass_->pipeline.reserve(4).vertices.begin());
  // With BACK culled, the reversed square is dropped as an ordinary polygon. The same record goes
  // through once it is marked as a hole, so holes are exempt from culling.
  QvPipePoly hole = pass_->pipeline.new_polygon(4);
  EXPECT_FALSE(pass_->pipeline.send(hole));
  hole.is_hole = 1;
  EXPECT_TRUE(pass_->pipeline.send(hole));
}

TEST_F(PipelineTest, DropsWhatCannotBeSeen) {
  open();
  EXPECT_FALSE(send({{0, -1, 0, 1}, {0, 1, 0, 1}, {0, 0, -5, 1}}));  // seen edge-on
  // Corners that are not finite drop the polygon without a report, unlike too few corners below.
  EXPECT_FALSE(send({{0, 0, 0, 1}, {1, 0, 0, 1}, {NAN, 1, 0, 1}}));
  EXPECT_FALSE(send({{0, 0, 0, 1}, {1, 0, 0, 1}, {0, INFINITY, 0, 1}}));
  EXPECT_EQ(reports(), "");
  EXPECT_FALSE(send({{0, 0, 0, 1}}));
  EXPECT_EQ(reports(), "ERR_2FEWVERT");

  // A box that lies about what is in it must not bring a point at the eye into the projection.
  pass_->pipeline.set_inside_view(true);
  // The first corner has z = 10, the depth of the eye, so its distance is 0 and the division by it
  // would blow up. The polygon must be refused with a report and not reach the host.
  EXPECT_FALSE(send({{2, 3, 10, 1}, {1, 0, 0, 1}, {1, 1, 5, 1}}));
  EXPECT_EQ(reports(), "FATAL_PERS_BLOWUP");
  EXPECT_TRUE(g_host.polygons.empty());
}

TEST_F(PipelineTest, RefusesCountsThatDoNotFit) {
  const struct {
    // Each case has one count that does not fit four corners: three colours, then two normals.
    int normals, colours;
    const char *label;
  } kCases[] = {{0, 3, "ERR_COLOURS_NE"}, {2, 1, "ERR_NORM_NE"}};
  for (const auto &c : kCases) {
    open();
    pass_->pipeline.reserve(4);
    QvPipePoly poly = pass_->pipeline.new_polygon(4);
    poly.num_normals = c.normals;
    poly.num_colours = c.colours;
    EXPECT_THROW(pass_->pipeline.send(poly), FatalReport);
    EXPECT_EQ(reports(), c.label);
    // The error must also end the running pass, or open() in the next round would meet an
    // unfinished one.
    EXPECT_FALSE(running_pass());
  }
}

TEST_F(PipelineTest, TakesPolygonsOfAnySize) {
  constexpr int kCorners = 40000;
  g_scene->opt.render_level = tok::ZSCANLINE;  // takes them whole, however rounding bends them
  open();
  std::vector<QvPoint> points;
  for (int i = 0; i < kCorners; ++i) {
    // The ellipse is 7 wide to each side and the window ends at 5, so both ends are cut off. About
    // half of the 40000 corners lie between, well above the quarter asked for below.
    const double angle = 6.283185307179586 * i / kCorners;
    points.push_back(
        {static_cast<float>(7 * std::cos(angle)), static_cast<float>(std::sin(angle)), 0, 1});
  }
  ASSERT_TRUE(send(points));
  EXPECT_GT(g_host.polygons[0].eye.size(), kCorners / 4u);
  for (const QvPoint &p : g_host.polygons[0].eye) ASSERT_LE(std::abs(p.x), 5.0001f);
}

TEST_F(PipelineTest, AnUnshadedTransparentColourIsWeighted) {
  g_scene->surfaces.front().face_opacity = 0.25f;
  open();
  send(square());
  // White times the opacity 0.25 gives 0.25. With transparency switched off, the second pass
  // leaves it at 1; its polygon is number 1 because the host keeps the first pass's.
  EXPECT_EQ(g_host.polygons.at(0).colours[0].r, 0.25f);
  close();
  g_scene->opt.transparency = false;
  open();
  send(square());
  EXPECT_EQ(g_host.polygons.at(1).colours[0].r, 1);
}

TEST_F(PipelineTest, AsksTheHostAfterEachPolygon) {
  open();
  send(square());
  send(square());
  EXPECT_EQ(g_host.polls, 2);
  // An answer other than 0 asks to stop, which leaves send() as an exception.
  g_host.on_poll = [](QdInt *answer) { *answer = 1; };
  EXPECT_THROW(send(square()), FatalReport);
  EXPECT_EQ(reports(), "FATAL_USER_ABORT");
}

TEST_F(PipelineTest, ListsPolygonsForDebugging) {
  const std::filesystem::path before = std::filesystem::current_path();
  // The log goes to the working directory, so the test moves to its own folder for the pass and
  // back before any check can end it.
  std::filesystem::current_path(folder());
  g_scene->opt.debug_selector = -888;
  open();
  send(square());
  // The slanted edge passes outside the window's corner at (5, 5), so the triangle is cut to a
  // square: hence "clipped to 4 vertices". The next polygon lies wholly outside and gives the
  // culled line.
  send({{0, 0, 0, 1}, {20, 0, 0, 1}, {0, 20, 0, 1}});
  send({{20, 0, 0, 1}, {21, 0, 0, 1}, {21, 1, 0, 1}});
  pass_->finish();
  std::filesystem::current_path(before);
  std::ifstream file(path("debug.log"));
  const std::string text(std::istreambuf_iterator<char>(file), {});
  for (const char *part : {"primitive-space coordinates:\n\t(Vertices)\n\tV:(-1,-1,0,1)\n",
                           "NDC coordinates:\n\t0 : (0.4,0.4)\n", "clipped to 4 vertices",
                           "*** The polgyon was culled"}) {
    EXPECT_NE(text.find(part), std::string::npos) << part;
  }
}

}  // namespace qv
