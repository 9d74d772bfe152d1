// The frame of all exporters: arguments, options, names, aborts and files that can't be written.
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "export/names.h"
#include "export/scene_facts.h"
#include "export_scene.h"
#include "scene/bdf.h"

using ExportFrame = ExportTest;

TEST_F(ExportFrame, ReadsItsArguments) {
  const std::string one = path("1.obj"), two = path("2.dxf");
  const char *names[] = {"filename", nullptr};
  const void *first[] = {one.c_str()}, *second[] = {two.c_str()}, *nowhere[] = {"/none/x.dxf"};
  QdInt status = -1;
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

  Qv_Export(&status, qk_zbuffer, "left", "out", CMDSEP, qk_dxf, qk_params, names, second, CMDEND);
  EXPECT_EQ(status, 0);
  EXPECT_TRUE(has(two));
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN2");

  Qv_Export(&status, qk_dxf, qk_params, names, second, "more", CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_TRUE(has(two));
  EXPECT_EQ(reports(), "ERR_CMDSEP_EXPECTED");

  Qv_Export(&status, qk_dxf, qk_zbuffer, names, second, CMDEND);
  EXPECT_EQ(reports(), "ERR_WRONG_TOKEN");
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
  EXPECT_EQ(run(qk_dxf, "s.dxf",
                {{"nonsense", "x"}, {"output_entity_type", "ball"}, {"line_ending_type", "none"}}),
            0);
  EXPECT_EQ(reports(), "ERR_GEOM_EXPORT_BAD_TOKEN ERR_GEOM_EXPORT_BAD_DATA");
  EXPECT_NE(text_of("s.dxf").find("Uses Polyface Mesh"), std::string::npos);
  for (const auto &[word, line_end] :
       {std::pair{"cr", "999\r"}, {"lf", "999\n"}, {"crlf", "999\r\n"}}) {
    EXPECT_EQ(run(qk_dxf, "s.dxf", {{"line_ending_type", word}}), 0);
    EXPECT_EQ(text_of("s.dxf").substr(0, strlen(line_end)), line_end);
  }
}

namespace {
int g_polls_left;
}

TEST_F(ExportFrame, AnAbortLeavesNoFile) {
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *info, QdInt *abort) {
    if (info->reason == 3 && --g_polls_left < 0) *abort = 1;
  });
  for (const QdToken format : {qk_wavefront, qk_dxf, qk_opengl, qk_pov, qk_rib, qk_vrml}) {
    int polls = 0;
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

// Files may not grow beyond a size: to the library, the disk is full.
TEST_F(ExportFrame, AFullDiskLeavesNoFile) {
  rlimit old;
  getrlimit(RLIMIT_FSIZE, &old);
  const rlimit small = {600, old.rlim_max};
  const auto old_handler = std::signal(SIGXFSZ, SIG_IGN);
  for (const QdToken format : {qk_wavefront, qk_dxf, qk_opengl, qk_pov, qk_rib, qk_vrml}) {
    setrlimit(RLIMIT_FSIZE, &small);
    const QdInt status = run(format, "s.out", {{"output_material_file", number(0)}});
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_EQ(status, 1);
    EXPECT_NE(reports().find("OUTERR_FILE_WRITE"), std::string::npos);
    EXPECT_FALSE(std::filesystem::exists(path("s.out"))) << format;
  }
  std::signal(SIGXFSZ, old_handler);
  // What is no file of its own stays.
  const char *names[] = {"filename", nullptr};
  const void *device[] = {"/dev/full"};
  QdInt status;
  Qv_Export(&status, qk_dxf, qk_params, names, device, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_TRUE(std::filesystem::exists("/dev/full"));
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
  const QdVector along_x = {3, 0, 0};
  Qv_Light("sun", qk_shinefrom, &along_x, CMDEND);
  for (const char *light : {"spot 2", "sun"}) {
    Qv_Attach(qk_light, light, qk_instance, "shelf", CMDEND);
  }
  Qv_Attach(qk_camera, "view 1", qk_instance, "shelf", CMDEND);

  const LightFacts spot = light_facts(*find_light("spot 2"));
  expect_near(spot.position, {-10, 0, 0});
  expect_near(spot.target, {10, 0, 0});
  expect_near(spot.direction, {1, 0, 0});
  expect_near(light_facts(*find_light("sun")).direction, {0, -1, 0});
  expect_near(light_facts(*find_light("bulb")).position, {0, 20, 0});

  const CameraFacts camera = active_camera_facts();
  expect_near(camera.look_from, {10, 0, 30});
  expect_near(camera.look_up, {-1, 0, 0});
  expect_near(transform_position({10, 0, 0}, camera.world_to_eye), {0, 0, 30});
}

TEST(ExportNames, AreUnique) {
  qv::UniqueNames names;
  std::string issued;
  for (const char *name : {"box #2", "box", "box", "Box", "box"}) issued += names.issue(name) + ";";
  EXPECT_EQ(issued, "box #2;box;box #3;Box;box #4;");

  qv::LegalNames legal(true);
  EXPECT_EQ(legal.of("a.b"), "a_b");
  EXPECT_EQ(legal.of("A_B"), "A_B_2");
  EXPECT_EQ(legal.of("a.b"), "a_b");
  EXPECT_EQ(qv::identifier("3box"), "_3box");
}
