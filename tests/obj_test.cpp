// Wavefront files, and what another program reads from them.
#include <map>

#include "export_scene.h"
#include "scene/bdf.h"
#include "scene/scene.h"

namespace {

struct ReadObj {
  // Lines of one keyword keep the order they have in the file, which lets tests address them by
  // index.
  std::map<std::string, std::vector<std::string>> lines;  ///< by keyword, without it
  explicit ReadObj(const std::string &text) {
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) {
      const size_t blank = line.find(' ');
      // A line without a blank is stored under its whole text with an empty value. Carriage
      // returns are not removed, so callers ask for lf line endings.
      lines[line.substr(0, blank)].push_back(blank == std::string::npos ? ""
                                                                        : line.substr(blank + 1));
    }
  }
};

}  // namespace

TEST_F(ExportTest, ObjIsReadByAnotherProgram) {
  ASSERT_EQ(run(qk_wavefront, "Scene.OBJ"), 0);
  EXPECT_EQ(reports(), "");
  ASSERT_TRUE(has_program("assimp"));
  const std::string info = output_of("assimp info {}/Scene.OBJ");
  for (const char *expected :
       {"Minimum point      (-4.000000 -4.000000 -1.000000)",
        "Maximum point      (17.000000 4.000000 5.000000)", "Faces:              32",
        "0 (frame): [8 / 0 / 8", "1 (3_crates__left): [8 / 0 / 12", "'a_b'", "'a_b_2'"}) {
    // The frame has 4 outer and 4 inner corners, and a polygon of 8 corners with one hole falls
    // into 8 + 2 - 2 = 8 triangles. With 12 from the listed crate mesh, 12 of the 32 faces are
    // left for the rest.
    EXPECT_NE(info.find(expected), std::string::npos) << expected << "\n" << info;
  }
  // A triangulated frame of 8 x 8 around a hole of 2 x 2.
  EXPECT_EQ(output_of("assimp export {}/Scene.OBJ {}/scene.stl > /dev/null"), "");
}

TEST_F(ExportTest, ObjCountsThroughTheFile) {
  place("crate", "second", "world", {0, 50, 0});
  ASSERT_EQ(run(qk_wavefront, "a.obj", {{"line_ending_type", "lf"}}), 0);
  const std::string text = text_of("a.obj");
  EXPECT_EQ(text.find('\r'), std::string::npos);
  ReadObj obj(text);
  EXPECT_EQ(obj.lines["v"].size(), 8u + 16 + 16);
  // The frame's 8 vertices come first, so index 8 + 15 is the last of the 16 in the second shape.
  EXPECT_EQ(obj.lines["v"][8 + 15], "5 51 1");
  // Vertex numbers start at 1 and run on through the file: the last shape owns 25 to 40. Numbers
  // that began again for each shape could not exceed 16.
  EXPECT_EQ(obj.lines["f"].back(), "36 35 39 38");
  EXPECT_EQ(obj.lines["g"], (std::vector<std::string>{"frame", "second", "3_crates__left"}));
  EXPECT_EQ(obj.lines["mtllib"], std::vector<std::string>{"a.mtl"});
  for (const char *at_its_end : {"# 16 vertices", "# 0 texture vertices", "s off"}) {
    EXPECT_NE(text.find(at_its_end), std::string::npos) << at_its_end;
  }
}

TEST_F(ExportTest, ObjKeepsShapesFarAwayAndSmallOnes) {
  place("crate", "far", "world", {200000, 0, 0});
  place("crate", "small", "world", {0, 0, 0});
  // Shrinks x only. Corners at x = -1 and 7 land at -0.0001 and 0.0007, which too few decimals
  // would turn into 0, while the far crate needs whole units at 200000.
  qv::find_instance("small")->matrix.m[0][0] = 1e-4f;
  ASSERT_EQ(run(qk_wavefront, "a.obj", {{"line_ending_type", "lf"}}), 0);
  const std::vector<std::string> vertices = ReadObj(text_of("a.obj")).lines["v"];
  for (const char *vertex : {"199999 1 1", "200001 1 1", "-0.0001 1 1", "0.0007 1 1"}) {
    EXPECT_NE(std::ranges::find(vertices, vertex), vertices.end()) << vertex;
  }
}

TEST_F(ExportTest, ObjKeepsCornersWithoutNormals) {
  using namespace qv;
  add_object("mixed");
  Mesh mesh = make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}}, {{1, 2, 3}, {2, 4, 3}});
  mesh[kNormals].data.push_back({0, 0, 1});
  // The first triangle uses the one normal, and the second has none at its corners.
  mesh[kNormals].indices = {1, 1, 1, kNoValue, kNoValue, kNoValue};
  add_primitive<IndexedPolygons>(std::move(mesh));
  // Closes the definition before the object is placed.
  g_scene->object_being_defined = nullptr;
  place("mixed", "mixed", "world", {0, 0, 0});
  ASSERT_EQ(
      run(qk_wavefront, "a.obj", {{"output_material_file", number(0)}, {"line_ending_type", "lf"}}),
      0);
  ReadObj obj(text_of("a.obj"));
  EXPECT_EQ(obj.lines.count("mtllib"), 0u);
  EXPECT_EQ(obj.lines["vn"], std::vector<std::string>{"0 0 1"});
  const std::vector<std::string> &faces = obj.lines["f"];
  // Eight vertices stand before this mesh, so its points 1, 2, 3 become 9, 10, 11. The second
  // triangle, 2, 4, 3, becomes 10, 12, 11 and must not carry a normal number.
  EXPECT_NE(std::ranges::find(faces, "9//1 10//1 11//1"), faces.end());
  EXPECT_NE(std::ranges::find(faces, "10 12 11"), faces.end());
}

TEST_F(ExportTest, MtlHoldsTheSurfacesInUse) {
  qv::Surface &surface = *qv::g_scene->surfaces.find("a.b");
  surface.use_ambient_colour = surface.use_specular_colour = true;
  surface.ambient_colour = {0.5f, 0.5f, 0.5f, 1};
  surface.specular_colour = {1, 1, 0, 1};
  surface.face_opacity = 0.25f;
  ASSERT_EQ(run(qk_wavefront, "a.b.obj", {{"line_ending_type", "lf"}}), 0);
  // The material file's name stops at the first dot, so a.b.obj goes with a.mtl. Colours are
  // written with their strength multiplied in: ambient 0.5 comes out as 0.15 and specular 1 as
  // 0.7.
  const std::string text = text_of("a.mtl");
  EXPECT_NE(text.find("newmtl a_b\n\tNs 32\n\td 0.25\n\tillum 2\n\tKd 0.4 0.24000001 0\n"
                      "\tKs 0.7 0.7 0\n\tKa 0.15 0.15 0.15\n\n"),
            std::string::npos)
      << text;
  EXPECT_EQ(text.find("unused"), std::string::npos);
  EXPECT_EQ(text.find("QUIVEX"), std::string::npos);

  // The old one moves out of the way when that is asked for.
  ASSERT_EQ(run(qk_wavefront, "a.obj", {{"backup_files", number(1)}}), 0);
  // The four files are a.b.obj, a.obj, the new a.mtl and the old one under another name.
  EXPECT_NE(output_of("ls {} | wc -l").find("4"), std::string::npos);

  // The polygons' own file is never taken for it.
  ASSERT_EQ(run(qk_wavefront, "b.mtl", {{"backup_files", number(1)}}), 0);
  // Both files would be called b.mtl. The material file is given up with a report, and the
  // polygons stay.
  EXPECT_EQ(reports(), "OUTERR_FILE_OPEN_WRITE");
  EXPECT_NE(text_of("b.mtl").find("3_crates__left"), std::string::npos);
}
