// The frame of all exporters: arguments, options, names, aborts and files that can't be written.
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "core/report.h"
#include "export/names.h"
#include "export/scene_facts.h"
#include "export_scene.h"
#include "scene/bdf.h"
#include "textures.h"

using ExportFrame = ExportTest;

namespace {

// The abort and full disk tests run over this list, so a format added here is covered by both.
std::vector<QdToken> all_formats() {
  return {qk_3dstudio, qk_cob, qk_dxf, qk_opengl, qk_pov, qk_rib, qk_vrml, qk_wavefront};
}

}  // namespace

TEST_F(ExportFrame, ReadsItsArguments) {
  const std::string one = path("1.obj"), two = path("2.dxf");
  const char *names[] = {"filename", nullptr};
  const void *first[] = {one.c_str()}, *second[] = {two.c_str()}, *nowhere[] = {"/none/x.dxf"};
  QdInt status = -1;
  // Removes the file as well, so that a later check can't be satisfied by one left from an earlier
  // command.
  const auto has = [&](const std::string &file) {
    const bool exists = std::filesystem::exists(file);
    std::filesystem::remove(file);
    return exists;
  };

  Qv_Export(&status, qk_wavefront, qk_params, names, first, CMDSEP, "dxf", "params", names, second,
            CMDEND);
  EXPECT_EQ(status, 0);
  const std::vector<Reported> all = take_reports();
  EXPECT_EQ(all.back().label, "INFO_EXPORT_STATS");
  EXPECT_NE(all.back().message.find("4 objects, 40 polygons, 3 surfaces"), std::string::npos);
  EXPECT_TRUE(has(one) && has(two));

  // One failure is a failure of the whole command, and the others are written.
  Qv_Export(&status, qk_dxf, qk_params, names, nowhere, CMDSEP, qk_dxf, qk_params, names, second,
            CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_TRUE(has(two));
  EXPECT_EQ(reports(), "OUTERR_FILE_OPEN_WRITE");

  // An unknown format is reported and its arguments are skipped up to the next CMDSEP. It does not
  // count as a failure: the status stays 0.
  Qv_Export(&status, qk_zbuffer, "left", "out", CMDSEP, qk_dxf, qk_params, names, second, CMDEND);
  EXPECT_EQ(status, 0);
  EXPECT_TRUE(has(two));
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN2");

  // A surplus argument makes the status 1 although the file has been written.
  Qv_Export(&status, qk_dxf, qk_params, names, second, "more", CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_TRUE(has(two));
  EXPECT_EQ(reports(), "ERR_CMDSEP_EXPECTED");

  Qv_Export(&status, qk_dxf, qk_zbuffer, names, second, CMDEND);
  EXPECT_EQ(reports(), "ERR_WRONG_TOKEN");
  // CMDEND stands where the pointer to the values is expected.
  Qv_Export(&status, qk_dxf, qk_params, names, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_PARAMS_PTR");
  Qv_Export(&status, qk_dxf, CMDEND);
  EXPECT_EQ(reports(), "ERR_EXPORT_NO_FILE");
  EXPECT_EQ(status, 1);
  Qv_Export(nullptr, qk_dxf, qk_params, names, second, CMDEND);
  EXPECT_TRUE(has(two));
  EXPECT_EQ(reports(), "");
}

TEST_F(ExportFrame, ReportsWrongOptionsAndGoesOn) {
  // Three odd options bring two reports, and the export still succeeds.
  EXPECT_EQ(run(qk_dxf, "s.dxf",
                {{"nonsense", "x"}, {"output_entity_type", "ball"}, {"line_ending_type", "none"}}),
            0);
  EXPECT_EQ(reports(), "ERR_GEOM_EXPORT_BAD_TOKEN ERR_GEOM_EXPORT_BAD_DATA");
  EXPECT_NE(text_of("s.dxf").find("Uses Polyface Mesh"), std::string::npos);
  for (const auto &[word, line_end] :
       {std::pair{"cr", "999\r"}, {"lf", "999\n"}, {"crlf", "999\r\n"}}) {
    EXPECT_EQ(run(qk_dxf, "s.dxf", {{"line_ending_type", word}}), 0);
    // The file begins with a 999 line, so its first bytes show which line ending was used.
    EXPECT_EQ(text_of("s.dxf").substr(0, strlen(line_end)), line_end);
  }
}

namespace {
// Global because the interrupt handler is a lambda without captures and can't reach a test's
// locals.
int g_polls_left;
}

TEST_F(ExportFrame, AnAbortLeavesNoFile) {
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *info, QdInt *abort) {
    if (info->reason == 3 && --g_polls_left < 0) *abort = 1;
  });
  for (const QdToken format : all_formats()) {
    int polls = 0;
    // Aborts at each poll in turn: with polls at 0 the first poll aborts, with 1 the second. The
    // loop ends once a run has no more polls than are let through, so polls is then the number of
    // polls in a whole export.
    for (;; ++polls) {
      g_polls_left = polls;
      try {
        if (run(format, "s.out") == 0) break;
      } catch (const FatalReport &) {
        // Some aborts are fatal, and the host leaves by an exception.
      }
      EXPECT_FALSE(std::filesystem::exists(path("s.out"))) << format << " " << polls;
    }
    EXPECT_GT(polls, 1) << format;
    EXPECT_TRUE(std::filesystem::exists(path("s.out")));
    std::filesystem::remove(path("s.out"));
  }
}

// A host can leave the handler of a fatal report by a jump: the file is gone before.
TEST_F(ExportFrame, AFatalReportLeavesNoFile) {
  // Static so that both handlers, which can't capture, can reach them. They are assigned
  // separately because a static is initialized just once.
  static std::string file;
  static bool existed;
  file = path("s.3ds");
  existed = false;
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *info, QdInt *) {
    // Waits for a poll at which the file is already on the disk. Without this, its absence later
    // would not prove that it was deleted.
    if (info->reason != 3 || !std::filesystem::exists(file)) return;
    existed = true;
    Qv_Remove(qk_instance, "frame", CMDEND);  // the walk stands there
    qv::report(qv::Severity::fatal, "FATAL_USER_ABORT", "a test");
  });
  Qv_Set_Error_Handler([](const QvErrorReport *report) {
    if (report->severity != 5) return;
    // Checked inside the handler, before the exception, since a host that jumps away from here
    // gives the library no later chance to clean up.
    EXPECT_FALSE(std::filesystem::exists(file));
    throw 1;
  });
  EXPECT_THROW(run(qk_3dstudio, "s.3ds"), int);
  EXPECT_TRUE(existed);
  EXPECT_FALSE(std::filesystem::exists(file));
  // The removal during the walk has not taken the instance away, and the export below shows that
  // the library still works after being left by an exception.
  EXPECT_TRUE(qv::find_instance("frame"));
  Qv_Reset_User_Interrupt_Handler();
  install_test_handler();
  EXPECT_EQ(run(qk_3dstudio, "s.3ds"), 0);
}

// Files may not grow beyond a size: to the library, the disk is full.
TEST_F(ExportFrame, AFullDiskLeavesNoFile) {
  rlimit old;
  getrlimit(RLIMIT_FSIZE, &old);
  // Only the soft limit is lowered. An ordinary process could not raise a lowered hard limit
  // again.
  const rlimit small = {600, old.rlim_max};
  // By default this signal ends the process. When it is ignored, the write fails with an error
  // that the exporter can report.
  const auto old_handler = std::signal(SIGXFSZ, SIG_IGN);
  for (const QdToken format : all_formats()) {
    setrlimit(RLIMIT_FSIZE, &small);
    const QdInt status = run(format, "s.out", {{"output_material_file", number(0)}});
    // The limit holds for the whole process, so it is lifted before anything else, such as the
    // test's own output, is written to a file.
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_EQ(status, 1);
    EXPECT_NE(reports().find("OUTERR_FILE_WRITE"), std::string::npos);
    EXPECT_FALSE(std::filesystem::exists(path("s.out"))) << format;
  }
  std::signal(SIGXFSZ, old_handler);
  // What is no file of its own stays.
  const char *names[] = {"filename", nullptr};
  // On Linux every write to this device fails as if the disk were full. The clean-up after the
  // failure must not delete the device itself.
  const void *device[] = {"/dev/full"};
  QdInt status;
  Qv_Export(&status, qk_dxf, qk_params, names, device, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_TRUE(std::filesystem::exists("/dev/full"));
  device[0] = "/dev/null";
  Qv_Export(&status, qk_wavefront, qk_params, names, device, CMDEND);
  EXPECT_EQ(status, 0);
  EXPECT_FALSE(std::filesystem::exists("/dev/null.mtl"));
}

TEST_F(ExportFrame, BringsImagesAcross) {
  using namespace qv;
  write_targa(path("brick 1.tga"), 2, 2, speckle);
  Texture &texture = g_scene->textures.add("brick");
  attach_texture_image(texture.mapping, path("brick 1.tga"), tok::TARGA);
  Surface &surface = g_scene->surfaces.add("2nd wall");
  surface.layers.emplace_back().texture = &texture;
  add_object("card");
  set_object_surface(surface);
  Mesh mesh = make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{1, 2, 3}});
  // The first corner has 0.25 so that its coordinate can be told from plain zeros and ones in the
  // exported text.
  mesh[kTextures].data = {{0.25f, 0, 1}, {1, 0, 1}, {0, 1, 1}};
  mesh[kTextures].shared = true;
  add_primitive<IndexedPolygons>(std::move(mesh));
  g_scene->object_being_defined = nullptr;
  place("card", "card", "world", {0, 0, 0});
  EXPECT_EQ(reports(), "");

  const void *const on = number(1);
  // Each format changes the names in its own way: the surface 2nd wall keeps its blank in 3DS,
  // gets an underscore in Wavefront and also a prefix in POV, while VRML refers to a GIF instead
  // of the Targa file.
  const struct {
    QdToken format;
    std::vector<std::pair<const char *, const void *>> options;
    std::vector<const char *> expected;
  } cases[] = {
      {qk_3dstudio, {}, {"2nd wall", "BRICK 1.TGA"}},
      {qk_cob, {}, {"brick 1.tga"}},
      {qk_opengl, {{"output_vertex_textures", on}}, {"glTexCoord2f(0.25, 0)"}},
      {qk_pov, {}, {"pov_2nd_wall", "brick 1.tga"}},
      {qk_rib, {{"output_texture_data", on}}, {"brick 1", "\"color_brick\""}},
      {qk_vrml, {{"output_texture_data", on}}, {"brick 1.gif"}},
      {qk_wavefront, {}, {"2nd_wall", "vt 0.25 0"}},
  };
  for (const auto &test : cases) {
    EXPECT_EQ(run(test.format, "s.out", test.options), 0);
    const std::string text = text_of("s.out");
    for (const char *part : test.expected) {
      EXPECT_NE(text.find(part), std::string::npos) << test.format << " " << part;
    }
  }
}

TEST_F(ExportFrame, KnowsPlacesInTheWorld) {
  using namespace qv;
  const auto expect_near = [](const QdVector &v, const QdVector &expected) {
    EXPECT_NEAR(v.x, expected.x, 1e-5f);
    EXPECT_NEAR(v.y, expected.y, 1e-5f);
    EXPECT_NEAR(v.z, expected.z, 1e-5f);
  };
  // The shelf turns by a quarter around z, and stands at x = 10.
  find_instance("shelf")->matrix = {{{0, 1, 0, 0}, {-1, 0, 0, 0}, {0, 0, 1, 0}, {10, 0, 0, 1}}};
  // For a directional light this is the side it shines from, not a place. Its length of 3 must not
  // show in the resulting direction.
  const QdVector along_x = {3, 0, 0};
  Qv_Light("sun", qk_shinefrom, &along_x, CMDEND);
  for (const char *light : {"spot 2", "sun"}) {
    Qv_Attach(qk_light, light, qk_instance, "shelf", CMDEND);
  }
  Qv_Attach(qk_camera, "view 1", qk_instance, "shelf", CMDEND);

  const LightFacts spot = light_facts(*find_light("spot 2"));
  // The shelf takes (x, y, z) to (10 - y, x, z), so the light at (0, 20, 0) comes to (-10, 0, 0)
  // and its target at the origin to (10, 0, 0).
  expect_near(spot.position, {-10, 0, 0});
  expect_near(spot.target, {10, 0, 0});
  expect_near(spot.direction, {1, 0, 0});
  // The turn takes (3, 0, 0) to (0, 3, 0). The light travels away from there, and the shelf's
  // shift must not enter into a direction.
  expect_near(light_facts(*find_light("sun")).direction, {0, -1, 0});
  expect_near(light_facts(*find_light("bulb")).position, {0, 20, 0});

  const CameraFacts camera = active_camera_facts();
  expect_near(camera.look_from, {10, 0, 30});
  expect_near(camera.look_up, {-1, 0, 0});
  // The point looked at lies 30 in front of the eye, along positive z.
  expect_near(transform_position({10, 0, 0}, camera.world_to_eye), {0, 0, 30});
}

// Formats that tell the front of a face by the order of its corners.
TEST_F(ExportFrame, MirroredInstancesKeepTheirFront) {
  ASSERT_TRUE(has_program("assimp"));
  // Exports the scene, converts it to STL and adds up the signed volumes of the tetrahedra between
  // the origin and each triangle. A triangle whose corners run the wrong way round counts
  // negative.
  const auto volume = [&](QdToken format, const std::string &name) {
    EXPECT_EQ(run(format, name), 0);
    // Empty output also means exit code 0, since output_of appends any other code.
    EXPECT_EQ(output_of("assimp export {}/" + name + " {}/s.stl > /dev/null"), "");
    std::istringstream words(text_of("s.stl"));
    std::vector<QdVector> corners;
    for (std::string word; words >> word;) {
      if (word != "vertex") continue;
      QdVector &p = corners.emplace_back();
      words >> p.x >> p.y >> p.z;
    }
    float sum = 0;
    for (size_t i = 0; i + 2 < corners.size(); i += 3) {
      sum += qv::dot(corners[i], qv::cross(corners[i + 1], corners[i + 2])) / 6;
    }
    return sum;
  };
  // The two boxes of side 2 have 8 each, wherever they stand. The frame is not closed, so it
  // counts as the pyramid down to the origin: its area is 64 - 4 = 60 and its height 5, which
  // gives 100.
  constexpr float kBoxes = 16, kUnderFrame = 60 * 5 / 3;
  for (const float mirror : {1, -1}) {
    // A negative x scale turns the crate's faces inside out unless the exporter reverses their
    // corners. The boxes would then count as -16 and the sum would be 84 instead of 116.
    qv::find_instance("shelf")->matrix.m[0][0] = mirror;
    for (const auto &[format, name] :
         {std::pair{qk_wavefront, "s.obj"}, {qk_dxf, "s.dxf"}, {qk_3dstudio, "s.3ds"}}) {
      EXPECT_NEAR(volume(format, name), kBoxes + kUnderFrame, 1e-3) << name << mirror;
    }
  }
}

TEST(ExportNames, AreUnique) {
  qv::UniqueNames names;
  std::string issued;
  // The second box can't become box #2, which was issued first, so it gets #3 and the next one #4.
  // Box differs in case and stays as it is.
  for (const char *name : {"box #2", "box", "box", "Box", "box"}) issued += names.issue(name) + ";";
  EXPECT_EQ(issued, "box #2;box;box #3;Box;box #4;");

  qv::LegalNames legal(true);
  EXPECT_EQ(legal.of("a.b"), "a_b");
  // A_B collides with the a_b given out for a.b, as case is ignored here. Asking for a.b again
  // returns its first answer rather than a new name.
  EXPECT_EQ(legal.of("A_B"), "A_B_2");
  EXPECT_EQ(legal.of("a.b"), "a_b");
  // An identifier may not begin with a digit, so an underscore goes in front.
  EXPECT_EQ(qv::identifier("3box"), "_3box");
}
