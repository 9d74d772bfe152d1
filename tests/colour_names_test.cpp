/*
 * Colour names come from a database file, with a line of red, green, blue and name for each
 * colour, and from the host, and these tests check both ways in. Most ask through inquire, which
 * packs the answer into one number, and then compare the reported labels. The file is read when
 * the names are first needed and the table is kept after that, so use has to come before the first
 * inquiry.
 */
#include "core/colour_names.h"

#include <fstream>
#include <random>

#include "core/scene_state.h"
#include "quivex/scene.h"
#include "support.h"

using namespace qv;

namespace {

class ColourNamesTest : public LibraryTest {
 protected:
  /// Makes a text the database file.
  void use(const std::string &text) {
    // Binary mode keeps carriage returns and random bytes as they are given.
    std::ofstream(path("colours"), std::ios::binary) << text;
    Qv_Set_Environment("QX_COLOR_DATABASE_FILE", path("colours").c_str());
  }
  /// Red, green and blue in 0 to 255, in one number.
  static int inquire(const char *name) {
    // The start value of -1 shows up if an inquiry leaves the colour alone, since it can pass
    // neither for black nor for the white of an unknown name.
    QdColor c = {-1, -1, -1};
    Qv_Inquire_Colorname(name, &c, CMDEND);
    const auto byte = [](float x) { return static_cast<int>(x * 255 + 0.5f); };
    return (byte(c.r) << 16) + (byte(c.g) << 8) + byte(c.b);
  }
};

TEST_F(ColourNamesTest, TheInstalledNames) {
  EXPECT_EQ(inquire("red"), 0xff0000);
  EXPECT_EQ(inquire("RED"), 0xff0000);
  EXPECT_EQ(inquire("LightSteelBlue"), 0xb0c4de);
  EXPECT_EQ(inquire("grey50"), 0x7f7f7f);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(inquire("nosuchcolour"), 0xffffff);
  EXPECT_EQ(reports(), "ERR_COLOR_DB_ERR6");
}

TEST_F(ColourNamesTest, BadLinesAreReportedAndSkipped) {
  // Blanks inside a name are dropped and 254.9 is cut to 254. The lines without a name or with a
  // word for a number give ERR1, and those with a component outside 0 to 255 or NaN give ERR2.
  use("# comment\r\n"
      "255 254.9 0 Warm \tWhite\r\n"
      "\n"
      "1 2 3\n"
      "1 two 3 four\n"
      "300 0 0 TooMuch\n"
      "1e99 0 0 FarTooMuch\n"
      "nan 0 0 Nothing\n"
      "1 2 3 ANameOfMoreThan19Characters\n"
      "4 5 6 Twice\n"
      "7 8 9 twice");
  EXPECT_EQ(inquire("warmwhite"), 0xfffe00);
  const std::vector<Reported> made = take_reports();
  ASSERT_EQ(made.size(), 6u);
  EXPECT_EQ(made[0].label, "ERR_COLOR_DB_ERR1");
  // Comments and blank lines count towards the line number.
  EXPECT_NE(made[0].message.find("line 4"), std::string::npos) << made[0].message;
  EXPECT_EQ(made[1].label, "ERR_COLOR_DB_ERR1");
  for (int i : {2, 3, 4}) EXPECT_EQ(made[i].label, "ERR_COLOR_DB_ERR2");
  EXPECT_EQ(made[5].label, "ERR_COLOR_DB_LD_OK");

  EXPECT_EQ(inquire("ANameOfMoreThan19Ch"), 0x010203);
  EXPECT_EQ(inquire("Twice"), 0x070809) << "the later line holds";
  EXPECT_EQ(reports(), "");
  // A stored name is cut to 19 characters, but a longer one in an inquiry is reported and not
  // found.
  EXPECT_EQ(inquire("ANameOfMoreThan19Cha"), 0xffffff);
  EXPECT_EQ(reports(), "ERR_COLOR_DB_ERR9 ERR_COLOR_DB_ERR6");
}

TEST_F(ColourNamesTest, AnythingCanStandInTheFile) {
  // The fixed seed gives the same texts in each run, so a failure can be repeated.
  std::mt19937 random(7);
  for (int round = 0; round < 100; ++round) {
    std::string text;
    for (int i = random() % 400; i > 0; --i) {
      // Two characters in three come from those that numbers and comments are made of, so that
      // many lines get past the first checks.
      text += random() % 3 ? "0123 .-+e#\n"[random() % 11] : static_cast<char>(random());
    }
    use(text);
    inquire("red");
    // Without this the table of the first round would answer and the later files would stay
    // unread.
    current_scene_state()->colour_names.reset();
  }
  use("");
  EXPECT_EQ(inquire("red"), 0xffffff);
}

TEST_F(ColourNamesTest, AHostAddsItsOwn) {
  const QdColor half = {0.5f, 0.5f, 0.5f}, bytes = {255, 128, 1};
  Qv_Colorname_Add("Half", qk_rgb, &half, CMDEND);
  Qv_Colorname_Add("Bytes", qk_rgb2, &bytes, CMDEND);
  Qv_Colorname_Add("Second", qk_colorname, "bytes", CMDEND);
  // 0.5 * 255 = 127.5 is cut to 127, hence 0x7f.
  EXPECT_EQ(inquire("half"), 0x7f7f7f);
  EXPECT_EQ(inquire("bytes"), 0xff8001);
  EXPECT_EQ(inquire("second"), 0xff8001);
  EXPECT_EQ(reports(), "");

  Qv_Colorname_Add("HALF", qk_rgb2, &bytes, CMDEND);
  EXPECT_EQ(inquire("half"), 0x7f7f7f);
  Qv_Colorname_Add("Other", qk_rgb2, &bytes, qk_rgb);
  EXPECT_EQ(reports(), "ERR_COLOR_DB_ERR5 ERR_CMDEND_EXPECTED2");

  // Unlike Qv_Colorname_Add, which refuses a name that is there, this overwrites it.
  copy_lookup_colour("red", "half");
  copy_lookup_colour("red", "scarlet");
  EXPECT_EQ(inquire("half"), 0xff0000);
  EXPECT_EQ(inquire("scarlet"), 0xff0000);
  copy_lookup_colour("red", "red");
  EXPECT_EQ(reports(), "ERR_COLOR_DB_ERR7");
}

TEST_F(ColourNamesTest, WithoutADatabaseOnlyTheHostsOwnAreThere) {
  Qv_Set_Environment("QX_COLOR_DATABASE_FILE", "no such file");
  const QdColor half = {0.5f, 0.5f, 0.5f};
  EXPECT_EQ(inquire("red"), 0xffffff);
  EXPECT_EQ(reports(), "ERR_NO_COLOR_DB ERR_COLOR_DB_ERR11 ERR_COLOR_DB_ERR6");
  // The name is added in spite of the reports, and as there is a table from now on, the next
  // inquiry no longer complains about the file.
  Qv_Colorname_Add("Half", qk_rgb, &half, CMDEND);
  EXPECT_EQ(reports(), "ERR_NO_COLOR_DB ERR_COLOR_DB_ERR10");
  EXPECT_EQ(inquire("half"), 0x7f7f7f);
  EXPECT_EQ(reports(), "");
}

TEST_F(ColourNamesTest, Listing) {
  use("255 0 0 Red\n0 0 128 Navy\n");
  testing::internal::CaptureStdout();
  show_colours();
  list_colour_names("r*");
  list_colour_names("x*");
  fflush(stdout);
  const std::string red = "\tRed                         : 1.00 0.00 0.00  (255   0   0)\n";
  // The full list is sorted by name, not in the order of the file. Red stands there twice, once
  // from that list and once from the pattern, which ignores case.
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Colour lookup list names:\n\n"
            "\tNavy                        : 0.00 0.00 0.50  (  0   0 128)\n" +
                red + red + "No matches found\n");
}

}  // namespace
