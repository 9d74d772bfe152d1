// StudioPro files, and the listing of the hierarchy that goes with them.
#include <filesystem>

#include "export_scene.h"

TEST_F(ExportTest, StrataHoldsTheFrameOfAFile) {
  ASSERT_EQ(run(qk_strata, "s.vis"), 0);
  // The text holds zero bytes, at which a plain C string would end, so its length is given: a
  // first line of 32 bytes and 20 more from END on.
  const std::string expected(
      "Caligari V00.01BLH             \nEND \1\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 52);
  EXPECT_EQ(text_of("s.vis"), expected);
  for (const Reported &report : take_reports()) EXPECT_NE(report.label, "INFO_EXPORT_STATS");

  const char *names[] = {"filename", nullptr};
  // On Linux /dev/full opens normally but refuses what is written to it, so the export fails at
  // writing its header and not at opening the file.
  const void *device[] = {"/dev/full"};
  QdInt status;
  Qv_Export(&status, qk_strata, qk_params, names, device, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_NE(reports().find("ERR_EXPORT_STRATA_HEADER"), std::string::npos);
}

TEST_F(ExportTest, StrataListsEachObjectOnce) {
  using namespace qv;
  // Two cars with a wheel each: the wheel belongs to the object, and is walked once.
  create_null_object("car");
  place("frame", "wheel", "world", {0, 0, 0});
  detach_child("wheel");
  attach_child(tok::OBJECT, "car", "wheel");
  for (const char *name : {"car 1", "car 2"}) {
    add_instance("car", name);
    attach_child(tok::INSTANCE, "world", name);
  }
  Qv_Set_Environment("QX_WORKING_DIR", folder().c_str());
  g_scene->opt.confirm_overwrites = false;
  ASSERT_EQ(run(qk_strata, "s.vis"), 0);
  // Without debug_selector the export succeeds but leaves no listing behind.
  EXPECT_FALSE(std::filesystem::exists(path("strahier.txt")));
  g_scene->opt.debug_selector = 1;
  ASSERT_EQ(run(qk_strata, "s.vis"), 0);
  EXPECT_EQ(reports(), "");

  std::string text = text_of("strahier.txt");
  std::erase(text, '\r');
  EXPECT_NE(text.find("  I: car 2\n  O: car (defined at -1)\n  No primitive name\n"
                      "  Array index: 1\n    I: wheel\n    O: frame (defined at -1)\n"
                      "    P: indexedpolygons (type 410)\n    Array index: 2\n"),
            std::string::npos)
      << text;
  // Each word follows its length, two bytes with the low one first, and the words stand in reverse
  // order: 5 for test., 1 for a, 2 for is, 4 for This.
  EXPECT_NE(text.find(std::string("Vur3\2\0\1\0\4\0\5\0test.\1\0a\2\0is\4\0This", 30)),
            std::string::npos);
}
