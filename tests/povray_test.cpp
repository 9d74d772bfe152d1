// Scenes for POV-Ray, rendered by it.
#include "export_scene.h"
#include "screen.h"

namespace {

constexpr int kWidth = 160, kHeight = 120;

}  // namespace

// Renders one scene both here and with POV-Ray and compares only which pixels are covered, not
// their colours, since the two shade differently.
TEST_F(ExportTest, PovRayShowsTheSameSilhouette) {
  using namespace qv;
  Screen screen(kWidth, kHeight);
  // Seen from the side and with a roll, so that a mirrored or shifted picture would show.
  Camera::Settings &camera = g_scene->active_camera->settings;
  camera.look_from = {-4, 9, 19};
  camera.look_at = {6, 0, 0};
  camera.look_up = {0.3f, 1, 0};
  camera.twist = 25;
  camera.form_mapping_type = tok::TYPE4;
  // Full ambient light keeps surfaces from going black where no light reaches them. The comparison
  // below takes black for background.
  for (Surface &surface : g_scene->surfaces) surface.ambient = 1;
  g_scene->surfaces.find("a.b")->index_of_refraction = 1.5f;

  const std::string bricks = QUIVEX_TEST_HOME "/textures/bricks.jpg";
  Texture &texture = g_scene->textures.add("bricks");
  attach_texture_image(texture.mapping, bricks, tok::JPEG);
  g_scene->surfaces.find("a_b")->layers.emplace_back().texture = &texture;
  // A light that is switched off must not be exported, which the search for its name checks.
  find_light("bulb")->settings.enabled = false;

  ASSERT_EQ(run(qk_pov, "s.pov"), 0);
  EXPECT_EQ(reports(), "INFO_EXPORT_POV_DIR_LITE");
  EXPECT_EQ(text_of("s.pov").find("Light name = bulb"), std::string::npos);
  ASSERT_TRUE(has_program("povray"));
  ASSERT_EQ(output_of("cd {} && povray +Is.pov +Os.ppm +FP +W160 +H120 -D > pov.log 2>&1"), "")
      << text_of("pov.log");
  const std::string image = text_of("s.ppm");
  // The pixels are the last 3 * 160 * 120 = 57600 bytes, so counting from the end skips the header
  // whatever its length.
  const size_t first = image.size() - 3 * kWidth * kHeight;
  const Picture &own = screen.render();
  const auto is_covered = [&](int x, int y) {
    // The file has its top row first while at() counts from the bottom, so row 0 asks for row 119.
    const QvRgba &pixel = own.at(x, kHeight - 1 - y);
    return pixel.r + pixel.g + pixel.b > 0;
  };
  int covered = 0, wrong = 0;
  // The outermost pixels are left out because each test looks at all four neighbours.
  for (int y = 1; y < kHeight - 1; ++y) {
    for (int x = 1; x < kWidth - 1; ++x) {
      const char *const pixel = &image[first + 3 * (y * kWidth + x)];
      const bool is_hit = pixel[0] || pixel[1] || pixel[2];
      covered += is_covered(x, y);
      // On the outline, the two may differ by a pixel.
      wrong += is_hit != is_covered(x, y) && is_hit != is_covered(x - 1, y) &&
               is_hit != is_covered(x + 1, y) && is_hit != is_covered(x, y - 1) &&
               is_hit != is_covered(x, y + 1);
    }
  }
  // Two empty pictures would agree as well, so enough of the scene must be in view.
  EXPECT_GT(covered, 2000);
  EXPECT_EQ(wrong, 0);
}

TEST_F(ExportTest, PovNamesAndGroups) {
  using namespace qv;
  const std::string long_name(50, 'n');
  // These names clash once they are made fit for POV-Ray. "brick wall" and "brick_wall" become the
  // same, so one gets "_2". "red" and "3d" get a "pov_" in front, and the surface that is really
  // called "pov_default" then has to give way to the renamed "default".
  for (const char *name : {"brick wall", "brick_wall", "red", "3d", "pov_default"}) {
    g_scene->surfaces.add(name);
  }
  g_scene->surfaces.add(long_name);
  add_object("flag");
  const Mesh triangle = make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{1, 2, 3}});
  // Two triangles share a surface and must end up in one union, while the third stands alone as an
  // object.
  for (const char *surface : {"a.b", "a.b", "red"}) {
    set_object_surface(*g_scene->surfaces.find(surface));
    add_primitive<IndexedPolygons>(triangle).matrix = translation({0, 0, 0});
  }
  g_scene->object_being_defined = nullptr;
  // The line break in the instance's name must not survive: the name is written into a one-line
  // comment, and the brace after the break would land in the scene's code.
  place("flag", "flag\n}", "world", {0, 0, 0});
  ASSERT_EQ(run(qk_pov, "s.pov", {{"line_ending_type", "lf"}}), 0);
  const std::string text = text_of("s.pov");
  for (const std::string &name :
       {std::string("pov_default"), std::string("brick_wall"), std::string("brick_wall_2"),
        std::string("pov_red"), std::string("pov_3d"), std::string("pov_default_2"),
        long_name.substr(0, 39)}) {
    EXPECT_NE(text.find("\n#declare " + name + " = texture {\n"), std::string::npos) << name;
  }
  const std::string line = "triangle { < 0, 0, 0 >, < 1, 0, 0 >, < 0, 1, 0 > }\n";
  EXPECT_NE(text.find("// Triangles for object 'flag_}' (3 triangles)\nobject {\n"
                      "union {    // Union of all triangles with different surfaces\n"
                      "union {    // Surface 'a_b'\n" +
                      line + line + "texture { a_b }\n}\nobject {    // Surface 'pov_red'\n" +
                      line + "texture { pov_red }\n}\n}\n}     // End of triangles"),
            std::string::npos)
      << text;
}
