// Scenes as C source for OpenGL, compiled and drawn.
#include "export_scene.h"

TEST_F(ExportTest, OpenglSourceDrawsTheScene) {
  ASSERT_EQ(run(qk_opengl, "s.c",
                {{"output_materials", number(1)}, {"output_vertex_normals", number(1)}}),
            0);
  EXPECT_EQ(reports(), "");
  // Preprocesses a lone include to find out whether the off-screen OpenGL header is installed, so
  // that a missing package gives a clear message.
  ASSERT_EQ(output_of("echo '#include <GL/osmesa.h>' | cc -E - > /dev/null"), "")
      << "needs the package libosmesa6-dev";
  EXPECT_EQ(
      output_of("cc -w -I{} " QUIVEX_TEST_DATA "/draw_opengl.c -o {}/draw -lOSMesa && {}/draw"),
      "0 0 0\n255 255 255\n255 255 255\n255 153 0\n0 0 255\n0 0 0\n");
}

TEST_F(ExportTest, OpenglNamesAreC) {
  for (const char *name : {"left-arm", "left_arm", "int", "*/ x", "floor", "index"}) {
    place("frame", name, "world", {0, 0, 0});
  }
  ASSERT_EQ(run(qk_opengl, "s.c", {{"line_ending_type", "lf"}}), 0);
  const std::string text = text_of("s.c");
  // Characters that C does not allow become underscores, and a name that is taken or reserved gets
  // a number: left-arm claims left_arm first, so the real left_arm becomes left_arm_2.
  for (const char *function : {"\nleft_arm()\n", "\nleft_arm_2()\n", "\nint_2()\n", "\n___x()\n",
                               "\nindex_2()\n", "glNormal3f(0, 0, 1);"}) {
    EXPECT_NE(text.find(function), std::string::npos) << function;
  }
  EXPECT_NE(text.find("object '*_ x'"), std::string::npos);
  ASSERT_TRUE(has_program("cc"));
  // Including math.h brings in the declaration of floor, which a generated function of that name
  // would clash with.
  EXPECT_EQ(output_of("cc -w -include GL/gl.h -include math.h -c {}/s.c -o {}/s.o"), "");
}

TEST_F(ExportTest, OpenglMaterialsFollowTheSurfaces) {
  using namespace qv;
  Surface &first = *g_scene->surfaces.find("a.b");
  Surface &second = *g_scene->surfaces.find("a_b");
  first.shininess = 5;
  const auto blocks = [&] {
    EXPECT_EQ(run(qk_opengl, "s.c", {{"output_materials", number(1)}}), 0);
    const std::string text = text_of("s.c");
    std::string found;
    for (size_t at = 0; (at = text.find("GL_SHININESS, ", at)) != std::string::npos;) {
      // Skips the 14 characters of the searched text, which also moves the next search onwards.
      at += 14;
      found += text.substr(at, text.find(')', at) - at) + ' ';
    }
    return found;
  };
  EXPECT_EQ(blocks(), "32 15 32 ");
  second.shininess = 200;
  // 200 is cut to 128, the highest shininess that OpenGL accepts.
  EXPECT_EQ(blocks(), "32 15 128 ");
  // Copies the settings but not the rest of the surface. With equal settings the third block
  // disappears.
  static_cast<SurfaceSettings &>(second) = first;
  EXPECT_EQ(blocks(), "32 15 ");
}
