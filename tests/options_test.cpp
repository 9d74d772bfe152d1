// Qv_Option and Qv_Inquire_Option.
#include <array>

#include "core/library.h"
#include "core/tokens.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

class OptionsTest : public LibraryTest {
 protected:
  // Refers to the scene's own options, so tests can compare what was stored with what is answered.
  SceneOptions &opt = g_scene->opt;

  /// Sets options and answers what was reported, without the lists of allowed words.
  template <class... Slots>
  std::string set(const char *keyword, Slots... slots) {
    Qv_Option(keyword, slots..., CMDEND);
    const std::string labels = reports();
    // When nothing was reported, the search gives npos, and npos + 1 wraps to 0, which yields an
    // empty string.
    return labels.substr(0, labels.find_last_not_of(' ') + 1);
  }
  /// The keyword that an option answers.
  template <class... Slots>
  std::string word(const char *keyword, Slots... slots) {
    // Stays null when the library writes no answer, and the caller then sees "nothing".
    QdToken answer = nullptr;
    Qv_Inquire_Option(keyword, slots..., &answer, CMDEND);
    return answer ? answer : "nothing";
  }
  template <class... Slots>
  std::array<QdInt, 2> numbers(const char *keyword, Slots... slots) {
    // Unlikely numbers show up in a comparison if a slot is left unwritten. There is room for two
    // because some options answer a pair.
    std::array<QdInt, 2> answer = {-999, -999};
    Qv_Inquire_Option(keyword, slots..., &answer, CMDEND);
    return answer;
  }
  template <class... Slots>
  QdInt number(const char *keyword, Slots... slots) {
    return numbers(keyword, slots...)[0];
  }
};

using Pair = std::array<QdInt, 2>;
// Numeric values are passed by address, and each element equals its index, so &kNumbers[3] passes
// a 3. Where a pair is read, the same address gives 3 and 4.
const QdInt kNumbers[] = {0, 1, 2, 3, 4, 5, 6, 7, 8};

}  // namespace

TEST_F(OptionsTest, SwitchesAreAnsweredAsTheyWereSet) {
  for (const char *keyword : {"bumpmapping", "clipping", "computeautoreflectmaps", "fastwireframe",
                              "lineclipping", "previewmode", "quiet", "shadows",
                              "showboundingboxes", "transparency", "usepostagestamp"}) {
    // Switches to the opposite of the present state, so the test does not depend on defaults, and
    // then back again.
    const std::string before = word(keyword, qk_enabled);
    const char *other = before == "on" ? "off" : "on";
    EXPECT_EQ(set(keyword, "enabled", other), "") << keyword;
    EXPECT_EQ(word(keyword, qk_enabled), other) << keyword;
    EXPECT_EQ(set(keyword, "enabled", before.c_str()), "");
    EXPECT_EQ(word(keyword, qk_enabled), before) << keyword;
  }
  for (const char *keyword : {"overwrites", "shadowmaps", "autoreflectmaps"}) {
    EXPECT_EQ(set("confirm", keyword, qk_enabled, qk_off), "");
    EXPECT_EQ(word("confirm", keyword, qk_enabled), "off") << keyword;
  }
  for (const char *keyword : {"compressmipmap", "preload", "savemipmap"}) {
    EXPECT_EQ(set("texture", keyword, qk_enabled, qk_on), "");
    EXPECT_EQ(word("texture", keyword, qk_enabled), "on") << keyword;
  }
  // Groups take effect in order, so the last one wins.
  EXPECT_EQ(set("verboseparsing", "enabled", "on", CMDSEP, "verboseparsing", "enabled", "off"), "");
  EXPECT_FALSE(verbose_parsing());
  EXPECT_FALSE(opt.confirm_autoreflectmaps || opt.confirm_overwrites || opt.confirm_shadowmaps);
  EXPECT_TRUE(opt.compress_mipmaps && opt.preload_textures && opt.save_mipmaps);
}

TEST_F(OptionsTest, ChoicesAndDefaults) {
  const struct {
    const char *keyword, *initial, *other;
    Code code;
    Code SceneOptions::*field;
  } kChoices[] = {
      {"renderlevel", "zscanline", "custom", tok::CUSTOM, &SceneOptions::render_level},
      {"shading", "smooth", "gouraud", tok::GOURAUD_SHADING, &SceneOptions::shading},
      {"shading", "gouraud", "off", tok::OFF, &SceneOptions::shading},
      {"culling", "off", "back", tok::BACK, &SceneOptions::culling},
      {"field", "off", "lower", tok::LOWER, &SceneOptions::field},
  };
  // The rows build on each other: the second shading row expects the gouraud that the first one
  // set. It also shows that the refused "camera" in between left the value alone.
  for (const auto &[keyword, initial, other, code, field] : kChoices) {
    EXPECT_EQ(word(keyword), initial);
    EXPECT_EQ(set(keyword, other), "");
    EXPECT_EQ(opt.*field, code) << keyword;
    EXPECT_EQ(word(keyword), other);
    EXPECT_EQ(set(keyword, "camera"), "ERR_BAD_TOKEN_LIST");
  }
  opt.culling = tok::DISABLED;  // as a scene file may have it
  EXPECT_EQ(word("culling"), "disabled");
  // A value that is no render level is not reported; the answer is just left unwritten.
  opt.render_level = tok::SHADOWMAP;
  EXPECT_EQ(word("renderlevel"), "nothing");
  EXPECT_EQ(word("renderextvers"), "off");
  EXPECT_EQ(numbers("resolution"), Pair({-1, -1}));
  EXPECT_EQ(numbers("antialias", "oversample"), Pair({1, 4}));
  EXPECT_EQ(number("subdivisions", "nurbpatch", "usubdiv"), 14);
  EXPECT_EQ(reports(), "");
}

TEST_F(OptionsTest, GroupsEndAtTheirSeparators) {
  // An empty call and empty groups are allowed.
  Qv_Option(CMDEND);
  Qv_Option(CMDSEP, CMDSEP, CMDEND);
  EXPECT_EQ(reports(), "");
  // What was read before a refused group stays; an unknown keyword costs its own group only.
  EXPECT_EQ(
      set("culling", "front", CMDSEP, "camera", "x", CMDSEP, "shading", "flat", CMDSEP, "confirm",
          "overwrites", "enabled", "off", "shadowmaps", "enabled", "off", CMDSEP, "culling", "off"),
      "ERR_BAD_TOKEN2 ERR_CMDSEP_EXPECTED");
  // The last group would have turned culling off. It is not read, because the missing separator
  // after the values of "confirm" ends the whole call, unlike the unknown "camera", which is
  // skipped up to its separator.
  EXPECT_EQ(opt.culling, tok::FRONT);
  EXPECT_EQ(opt.shading, tok::FLAT_SHADING);
  // The value in front of the missing separator had already been stored, while the shadowmaps
  // behind it were not touched.
  EXPECT_FALSE(opt.confirm_overwrites);
  EXPECT_TRUE(opt.confirm_shadowmaps);
  Qv_Option("confirm", "overwrites", "enabled", "off", "shadowmaps", CMDEND);
  EXPECT_NE(take_reports().at(0).message.find("'shadowmaps' after the values of 'confirm'"),
            std::string::npos);
  // The value is missing altogether here, and in the next call another keyword stands in the place
  // of "enabled".
  EXPECT_EQ(set("shadows", "enabled"), "ERR_BAD_PARAMS_ONOFF");
  EXPECT_EQ(set("shadows", "texture", "off"), "ERR_WRONG_TOKEN");
  EXPECT_FALSE(opt.shadows);
}

TEST_F(OptionsTest, Resolution) {
  // Good sizes have both sides at 2 or more, or are the pairs 0, 0 and -1, -1. A refused size
  // leaves the one before it, which the loop carries along in expected.
  const struct {
    QdInt x, y;
    bool good;
  } kSizes[] = {{1, 1, false},     {0, 5, false},      {2, 1, false},
                {40000, 5, false}, {2, 2, true},       {0, 0, true},
                {320, 200, true},  {-70000, 0, false}, {-1, -1, true}};
  Pair expected = {-1, -1};
  for (const auto &[x, y, good] : kSizes) {
    const QdInt size[] = {x, y};
    EXPECT_EQ(set("resolution", size), good ? "" : "ERR_SCR_REZ") << x << " " << y;
    if (good) expected = {x, y};
    EXPECT_EQ(numbers("resolution"), expected);
    // Without a size of its own the renderer falls back to a width of 640. After 320 by 200 the
    // refused -70000 keeps 320, and -1, -1 brings back 640.
    EXPECT_EQ(g_render_state.x_resolution, expected[0] > 0 ? expected[0] : 640);
  }
}

TEST_F(OptionsTest, Antialias) {
  // 65536 would turn into 0 if it were cut to 16 bits before the check.
  const QdInt good[] = {2, 3}, zero[] = {0, 4}, negative[] = {-1, 4}, wide[] = {65536, 1};
  EXPECT_EQ(set("antialias", "enabled", "on", "oversample", good, "oversample", zero, "oversample",
                wide, CMDSEP, "culling", "back"),
            "ERR_AA_OSP ERR_AA_OSP");
  // Sample counts that are zero or too large are reported, but reading goes on to the next group.
  EXPECT_EQ(opt.culling, tok::BACK);
  // A negative count, by contrast, ends the reading, so the "off" behind it has no effect and
  // antialiasing stays on.
  EXPECT_EQ(set("antialias", "oversample", negative, "enabled", "off"), "ERR_BAD_NEG_LONG2");
  EXPECT_EQ(word("antialias", "enabled"), "on");
  EXPECT_EQ(numbers("antialias", "oversample"), Pair({2, 3}));
}

TEST_F(OptionsTest, RenderLevelTakesEffectAtTheEndOfItsGroup) {
  const QdInt limit = 500, params[] = {1, 2, 3};
  int host = 0;
  EXPECT_EQ(set("renderlevel", "zbuffer", "maxpolygons", &limit, "params", params, "customcbptr",
                &host, "customparam2", &limit, "processingmode", "preprocess"),
            "");
  EXPECT_EQ(opt.render_level, tok::ZBUFFER);
  // The limit of 500 was given along with zbuffer and therefore does not reach the setting of
  // irispipe.
  EXPECT_EQ(opt.irispipe_max_polygons, 10000);
  // The limit of 0 is refused after the method was read. As the method is stored only at the end
  // of the group, zbuffer stays.
  EXPECT_EQ(set("renderlevel", "irispipe", "maxpolygons", &kNumbers[0]), "ERR_BAD_POSNZ_LONG");
  EXPECT_EQ(opt.render_level, tok::ZBUFFER);
  EXPECT_EQ(set("renderlevel", "irispipe", "maxpolygons", &limit), "");

  QdToken method, mode;
  QdInt polygons = 0, param1 = -1, param2 = -1, unused[] = {7, 7, 7};
  void *callback = nullptr;
  // The method is answered first, without a keyword of its own. The calls above add up: the
  // callback and customparam2 come from the zbuffer call, the limit from the last one.
  Qv_Inquire_Option("renderlevel", &method, "maxpolygons", &polygons, "params", unused,
                    "customcbptr", &callback, "customparam1", &param1, "customparam2", &param2,
                    "processingmode", &mode, CMDEND);
  EXPECT_EQ(method, qk_irispipe);
  EXPECT_EQ(polygons, 500);
  // The values given for "params" are not kept, and the inquiry overwrites the three 7s with
  // zeros.
  EXPECT_EQ(unused[0] + unused[1] + unused[2], 0);
  EXPECT_EQ(callback, &host);
  EXPECT_EQ(param1, 0);
  EXPECT_EQ(param2, 500);
  EXPECT_EQ(mode, qk_preprocess);

  // The callback pointer is handed over itself, while numbers go by address.
  EXPECT_EQ(set("multiprocessor", "param1", &limit, "cbptr", &host, "param2", &kNumbers[3]), "");
  EXPECT_EQ(opt.multiprocessor.callback, &host);
  EXPECT_EQ(opt.multiprocessor.param1, 500);
  EXPECT_EQ(opt.multiprocessor.param2, 3);
  // A keyword in the place of the pointer is recognised and counts as a missing value.
  EXPECT_EQ(set("multiprocessor", "cbptr", qk_param1), "ERR_BAD_PARAMS_PTR");
  // These parameters can be set but not asked for. The refusal costs this group only, and "field"
  // is still answered.
  Qv_Inquire_Option("multiprocessor", "param1", &param1, CMDSEP, "field", &mode, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN2");
  EXPECT_EQ(mode, qk_off);
}

TEST_F(OptionsTest, Subdivisions) {
  // Kinds with a null second keyword are divided in one direction only.
  const struct {
    const char *kind, *first, *second;
  } kKinds[] = {{"cone", "usubdiv", nullptr},     {"cylinder", "usubdiv", nullptr},
                {"disc", "usubdiv", nullptr},     {"sweptcyl", "path", nullptr},
                {"sphere", "usubdiv", "vsubdiv"}, {"nurbpatch", "usubdiv", "vsubdiv"},
                {"patch", "usubdiv", "vsubdiv"},  {"superquadric", "usubdiv", "vsubdiv"},
                {"revolve", "path", "contour"},   {"gencyl", "path", "contour"}};
  for (const auto &[kind, first, second] : kKinds) {
    EXPECT_EQ(set("subdivisions", kind, first, &kNumbers[8]), "") << kind;
    EXPECT_EQ(number("subdivisions", kind, first), 8) << kind;
    if (!second) continue;
    EXPECT_EQ(set("subdivisions", kind, second, &kNumbers[7]), "") << kind;
    EXPECT_EQ(number("subdivisions", kind, second), 7) << kind;
    // Asks for the first value again, since setting the second must not disturb it.
    EXPECT_EQ(number("subdivisions", kind, first), 8) << kind;
  }
  EXPECT_EQ(set("subdivisions", "triangles", "enabled", "on"), "");
  EXPECT_EQ(word("subdivisions", "triangles", "enabled"), "on");

  const QdInt wide = 65536;
  // A cone has no second direction.
  EXPECT_EQ(set("subdivisions", "cone", "vsubdiv", &kNumbers[5]), "ERR_SUBDIV_OPT");
  // The second label appears because the group ends without one usable value. In the next call the
  // v value is good, so only the refused 65536 is reported.
  EXPECT_EQ(set("subdivisions", "sphere", "usubdiv", &kNumbers[0]),
            "ERR_SUBDIV_GT0 ERR_SUBDIV_OPT");
  EXPECT_EQ(set("subdivisions", "sphere", "usubdiv", &wide, "vsubdiv", &kNumbers[5]),
            "ERR_SUBDIV_GT0");
  EXPECT_EQ(opt.subdivisions.sphere_u, 8);
  EXPECT_EQ(opt.subdivisions.sphere_v, 5);

  QdInt untouched = -5, cone = 0;
  // The refused keyword leaves its slot unwritten, but reading goes on and "usubdiv" behind it is
  // answered.
  Qv_Inquire_Option("subdivisions", "cone", "vsubdiv", &untouched, "usubdiv", &cone, CMDEND);
  EXPECT_EQ(reports(), "ERR_SUBDIV_INQOPT");
  EXPECT_EQ(untouched, -5);
  EXPECT_EQ(cone, 8);
}

TEST_F(OptionsTest, TextureFilters) {
  EXPECT_EQ(word("texture", "filteroverride"), "disabled");
  // Behind `ewa` the next group may begin without a separator.
  EXPECT_EQ(set("texture", "filteroverride", "ewa", "culling", "back", CMDSEP, "shading", "flat"),
            "");
  EXPECT_EQ(opt.culling, tok::BACK);
  EXPECT_EQ(opt.shading, tok::FLAT_SHADING);
  EXPECT_TRUE(opt.ewa_pyramid);
  // 20 is the default, as the call gave no clamp.
  EXPECT_EQ(opt.ewa_clamp, 20);
  // Behind "ewa" its clamp may follow, and further words of the texture group as well.
  EXPECT_EQ(set("texture", "filteroverride", "ewa", "ewaclamp", &kNumbers[3], "enabled", "off"),
            "");
  EXPECT_FALSE(opt.texturing);

  QdToken filter, culling;
  QdInt clamp = 0;
  // The inquiry follows the same rule: a clamp may come after the filter, and so may the next
  // group without a separator.
  Qv_Inquire_Option("texture", "filteroverride", &filter, "ewaclamp", &clamp, "filteroverride",
                    &filter, "culling", &culling, CMDEND);
  EXPECT_EQ(filter, qk_ewa);
  EXPECT_EQ(clamp, 3);
  EXPECT_EQ(culling, qk_back);

  // Another filter does not reset what was set for ewa.
  EXPECT_EQ(set("texture", "filteroverride", "bilinear"), "");
  EXPECT_TRUE(opt.ewa_pyramid);
  EXPECT_EQ(opt.ewa_clamp, 3);
  // The clamp is accepted behind "ewa" only.
  EXPECT_EQ(set("texture", "filteroverride", "bilinear", "ewaclamp", &kNumbers[3]),
            "ERR_BAD_TOKEN_LIST");
  EXPECT_EQ(set("texture", "filteroverride", "ewa", "no keyword"), "ERR_BAD_TOKEN");
}

TEST_F(OptionsTest, ShownVectorsChangeTogether) {
  const QdFloat zero = 0, two = 2;
  const QdColor red = {1, 0, 0}, bad = {-1, 0, 0};
  // Values are gathered and stored when the group has been read, so the bad colour also undoes the
  // "on" in front of it.
  EXPECT_EQ(set("shownormals", "enabled", "on", "color", "rgb", &bad), "ERR_BAD_COLOR_COMP");
  EXPECT_FALSE(opt.show_normals);
  // The caller's colour has three components, so the alpha in the scene must survive a change of
  // colour.
  opt.normal_colour.a = 0.5f;
  EXPECT_EQ(
      set("shownormals", "scale", &two, "scale", &zero, "color", "rgb", &red, "enabled", "on"),
      "ERR_SHOWNORM_SF");
  QdToken enabled;
  QdFloat scale;
  QdColor colour;
  Qv_Inquire_Option("shownormals", "enabled", &enabled, "scale", &scale, "color", &colour, CMDEND);
  EXPECT_EQ(enabled, qk_on);
  // A scale of 0 is reported and skipped. The 2 before it stays, and the rest of the group still
  // takes effect.
  EXPECT_EQ(scale, 2);
  EXPECT_EQ(colour.g, 0);
  EXPECT_EQ(opt.normal_colour.a, 0.5f);
  // Normals and tangents have separate settings.
  EXPECT_FALSE(opt.show_tangents);
  EXPECT_EQ(opt.tangent_scale, 1);
}

TEST_F(OptionsTest, ShadowMap) {
  const QdFloat half = 0.5f, negative = -1;
  for (const char *keyword : {"attenuation", "bias0", "bias1", "minsize", "resfactor"}) {
    QdFloat answer = -1;
    EXPECT_EQ(set("shadowmap", keyword, &half), "");
    EXPECT_EQ(set("shadowmap", keyword, &negative), "ERR_BAD_NEG_FLOAT");
    // The refused -1 must have left the 0.5 in place.
    Qv_Inquire_Option("shadowmap", keyword, &answer, CMDEND);
    EXPECT_EQ(answer, 0.5f) << keyword;
  }
  // 65544 is 65536 + 8, so cutting it to 16 bits before the check would let it pass as 8.
  const QdInt wide = 65544;
  EXPECT_EQ(set("shadowmap", "minsamples", &kNumbers[4], "numsamples", &kNumbers[5],
                "shadowmapsize", &kNumbers[6], "cullingoverride", "disabled"),
            "");
  // Zero is allowed for the smallest number of samples and replaces the 4.
  EXPECT_EQ(set("shadowmap", "minsamples", &kNumbers[0]), "");
  EXPECT_EQ(set("shadowmap", "numsamples", &wide), "ERR_BAD_NEG_LONG");
  EXPECT_EQ(set("shadowmap", "shadowmapsize", &wide), "ERR_BAD_POSNZ_LONG");
  EXPECT_EQ(number("shadowmap", "minsamples"), 0);
  EXPECT_EQ(number("shadowmap", "numsamples"), 5);
  EXPECT_EQ(number("shadowmap", "shadowmapsize"), 6);
  EXPECT_EQ(word("shadowmap", "cullingoverride"), "disabled");

  EXPECT_EQ(set("shadowmap", "fix1", "enabled", "on", "fix2", "enabled", "on"), "");
  EXPECT_EQ(set("shadowmap", "fix2", "enabled", "off", "fix3", "enabled", "on"), "");
  // Each fix has a bit: 1, 2 and 4. The first call gives 1 + 2 = 3; the second clears 2 and adds
  // 4, which leaves 5.
  EXPECT_EQ(opt.shadowmap.flags, 5);
  EXPECT_EQ(word("shadowmap", "fix2", "enabled"), "off");
  EXPECT_EQ(word("shadowmap", "fix3", "enabled"), "on");
}

TEST_F(OptionsTest, AutomaticMaps) {
  const QdVector offset = {1, 2, 3};
  // An image resolution of 1 is reported without ending the group, as the frame count of 3 behind
  // it is still stored.
  EXPECT_EQ(set("autocubenvmap", "imageresolution", &kNumbers[1], "originoffset", &offset,
                "framecount", &kNumbers[3]),
            "ERR_ENVMAP_REZ");
  EXPECT_EQ(set("autocubenvmap", "imageresolution", &kNumbers[0]), "ERR_BAD_POSNZ_LONG");
  // Only the cube map has an origin offset.
  EXPECT_EQ(set("autoreflectmap", "originoffset", &offset), "ERR_BAD_TOKEN_LIST");
  EXPECT_EQ(number("autocubenvmap", "imageresolution"), 64);
  EXPECT_EQ(number("autocubenvmap", "framecount"), 3);
  // The cube map's frame count of 3 must not show up here.
  EXPECT_EQ(number("autoreflectmap", "framecount"), 1);

  // Inside the group these words mean the map's own switches, so the scene's shadows stay on.
  EXPECT_EQ(set("autoreflectmap", "antialias", "enabled", "on", "shadows", "enabled", "off"), "");
  EXPECT_TRUE(opt.auto_reflect_map.antialias);
  EXPECT_FALSE(opt.auto_reflect_map.shadows);
  EXPECT_TRUE(opt.shadows);

  // Behind the separator of `antialias` come words of the group, or else the next group.
  EXPECT_EQ(set("autocubenvmap", "antialias", "enabled", "on", CMDSEP, "texture", "enabled", "off",
                "antialias", "oversample", &kNumbers[2], CMDSEP, "culling", "front"),
            "");
  // "texture" still belongs to the map after the separator, so the scene's texturing is untouched.
  // "culling" is no word of the group and therefore begins the next one.
  EXPECT_FALSE(opt.auto_cube_map.texture);
  EXPECT_TRUE(opt.texturing);
  EXPECT_EQ(opt.culling, tok::FRONT);
  Pair samples;
  QdToken antialias, culling;
  // The first separator ends "antialias" and the second the map's group.
  Qv_Inquire_Option("autocubenvmap", "antialias", "enabled", &antialias, "oversample", &samples,
                    CMDSEP, CMDSEP, "culling", &culling, CMDEND);
  EXPECT_EQ(antialias, qk_on);
  // The samples were read as a pair from the address of kNumbers[2], thus 2 and 3.
  EXPECT_EQ(samples, Pair({2, 3}));
  EXPECT_EQ(culling, qk_front);

  EXPECT_EQ(set("autoreflectmaprendercount", &kNumbers[4]), "");
  EXPECT_EQ(set("autoreflectmaprendercount", &kNumbers[0]), "ERR_BAD_POSNZ_LONG");
  // The refused 0 leaves the 4.
  EXPECT_EQ(number("autoreflectmaprendercount"), 4);
  EXPECT_EQ(reports(), "");
}
