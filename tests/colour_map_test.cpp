/*
 * Colour maps are loaded here from small text files that each test writes into its own folder,
 * which the fixture's constructor sets as the search path. A test then loads the map by name,
 * looks up colours in it and compares the labels that were reported. Reading the reports empties
 * them, so a check covers what happened since the last one. The scene's list of maps shows when an
 * unused map goes.
 */
#include "scene/colour_map.h"

#include <fstream>

#include "materials/textures.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

class ColourMapTest : public LibraryTest {
 protected:
  ColourMapTest() { Qv_Set_Environment("QX_SEARCHPATH_COLORMAPS", folder().c_str()); }

  void write(const std::string &name, const std::string &text) {
    // The temporary stream closes the file at the end of this statement, so the next lookup finds
    // the whole text.
    std::ofstream(path(name)) << text;
  }
};

TEST_F(ColourMapTest, BlendsBetweenItsEntries) {
  write("grey.cmp",
        "# grey\n\ncmaplength 3\nentry 0 0 0\nnormentry 0.5 0.5 0.5 0.25\nentry 255 255 255\n");
  const ColourMapRef map = find_or_load_colormap("grey");
  ASSERT_TRUE(map);
  EXPECT_EQ(reports(), "");
  struct Case {
    float t, grey, alpha;
  };
  // The entries lie at t = 0, 0.5 and 1. At 0.25 alpha is halfway from 1, the value without a
  // fourth number, to 0.25, that is 0.625. Beyond the ends the nearest entry holds, and NaN gives
  // the first.
  for (const Case &c : {Case{-2, 0, 1},
                        {0, 0, 1},
                        {0.25f, 0.25f, 0.625f},
                        {0.5f, 0.5f, 0.25f},
                        {1, 1, 1},
                        {1.5f, 1, 1},
                        {NAN, 0, 1}}) {
    const QvRgba colour = lookup_colormap(*map, c.t);
    EXPECT_NEAR(colour.g, c.grey, 2e-5) << c.t;
    EXPECT_NEAR(colour.a, c.alpha, 2e-5) << c.t;
  }
}

TEST_F(ColourMapTest, CardinalMapsRunFromTheSecondToTheLastButOneEntry) {
  write("c.cmp",
        "interpolation cardinal\ncmaplength 5\nentry 0 0 0\nentry 51 0 0\nentry 102 0 0\n"
        "entry 204 0 0\nentry 255 0 0\n");
  const ColourMapRef map = find_or_load_colormap("c.cmp");
  ASSERT_TRUE(map);
  EXPECT_FLOAT_EQ(lookup_colormap(*map, 0).r, 0.2f);
  EXPECT_FLOAT_EQ(lookup_colormap(*map, 0.5f).r, 0.4f);
  EXPECT_FLOAT_EQ(lookup_colormap(*map, 1).r, 0.8f);
  // Halfway between 0.2 and 0.4 the outer neighbours, 0 and 0.8, weigh -1/16 each: (1.8 + 3.6 -
  // 0.8) / 16 = 0.2875.
  EXPECT_FLOAT_EQ(lookup_colormap(*map, 0.25f).r, (9 * 0.2f + 9 * 0.4f - 0.8f) / 16);
}

TEST_F(ColourMapTest, ReportsWhatIsWrongWithAFile) {
  struct Case {
    const char *text, *labels;
    bool loaded;
  };
  const std::string two = "cmaplength 2\nentry 0 0 0\nentry 1 1 1\n";
  const Case cases[] = {
      {"cmaplength 2\nentry 0 0 0\nfoo 1 2 3\nentry 1 1 1\n", "ERR_CMAP_ERR1", true},
      {"cmaplength 2\nentry 0 0 0\nentry 300 0 0\nentry 1 1 1\n", "ERR_CMAP_ERR2", true},
      {"cmaplength 2\nentry 0 0 0\nnormentry nan 0 0\nentry 1 1 1\n", "ERR_CMAP_ERR2", true},
      {"cmaplength 2\ncmaplength 3\nentry 0 0 0\nentry 1 1 1\n", "ERR_CMAP_ERR1", true},
      {"cmaplength 1\n", "ERR_CMAP_ERR3", false},
      {"cmaplength 65538\n", "ERR_CMAP_ERR3", false},
      {"entry 0 0 0\n", "ERR_CMAP_ERR4", false},
      {"cmaplength 2\nentry 0 0 0\nentry 0 0 0\nentry 0 0 0\n", "ERR_CMAP_ERR5", false},
      {"cmaplength 2\nentry 0 0 0\n", "ERR_CMAP_ERR6", false},
      {"", "ERR_CMAP_ERR6", false},
      {"interpolation cardinal\ncmaplength 2\nentry 0 0 0\nentry 0 0 0\n", "ERR_CMAP_ERR8", false},
  };
  for (const Case &c : cases) {
    write("x.cmp", c.text);
    EXPECT_EQ(!!find_or_load_colormap("x"), c.loaded) << c.text;
    EXPECT_EQ(reports(), c.labels) << c.text;
    // The reference from the lookup above has gone, so no map may be left; otherwise the next
    // round could find the old x instead of its new text.
    find_or_load_colormap("none");
    EXPECT_TRUE(g_scene->colour_maps.empty());
  }
}

TEST_F(ColourMapTest, StaysWhileSomebodyHoldsIt) {
  const char *const text = "cmaplength 2\nentry 0 0 0\nentry 255 0 0\n";
  write("a.cmp", text);
  write("b.cmp", text);
  ColourMapRef first = find_or_load_colormap("a"), second = find_or_load_colormap("a.cmp");
  EXPECT_TRUE(first == second);
  EXPECT_EQ(first->users, 2);

  // The second argument is the reference to fall back on when the file is missing.
  first = find_or_load_colormap("missing", first);
  EXPECT_EQ(reports(), "ERR_CMAP_NOFILE");
  EXPECT_TRUE(first == second);  // a failure changes nothing

  first = find_or_load_colormap("b", std::move(first));
  EXPECT_EQ(g_scene->colour_maps.size(), 2u);
  // Unlike a missing file, "none" gives an empty reference, and the map of a goes with its last
  // holder.
  second = find_or_load_colormap("none", std::move(second));
  EXPECT_FALSE(second);
  EXPECT_EQ(g_scene->colour_maps.size(), 1u);

  first = nullptr;  // now its file may be another
  write("b.cmp", "cmaplength 2\nentry 0 0 0\nentry 0 255 0\n");
  EXPECT_EQ(lookup_colormap(*find_or_load_colormap("b"), 1).g, 1);
}

}  // namespace
