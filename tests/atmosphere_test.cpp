// Qv_Atmosphere and Qv_Inquire_Atmosphere.
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

class AtmosphereTest : public LibraryTest {
 protected:
  /// The number that an inquiry answers.
  static float number(QdToken group, QdToken keyword) {
    // Begins at -1, which no test expects, so an inquiry that writes nothing is noticed.
    float answer = -1;
    Qv_Inquire_Atmosphere(group, keyword, &answer, CMDEND);
    return answer;
  }

  // Bound while the fixture is built, after the base class, so a test that replaced g_scene would
  // leave it pointing at the old options.
  const SceneOptions &opt = g_scene->opt;
};

// Named constants, since the commands take numbers by address.
const QdFloat kZero = 0, kHalf = 0.5f, kTwo = 2, kFour = 4, kHundred = 100;
const QdColor kPink = {1, 0.5f, 0.25f};

TEST_F(AtmosphereTest, AnswersWhatWasSet) {
  // Within a group the keywords follow each other without a separator; CMDSEP parts the fog from
  // the mist only. A switch such as qk_usebgcolor is followed by qk_enabled and its state.
  Qv_Atmosphere(qk_fog, qk_enabled, qk_on, qk_fogtype, qk_exponential, qk_color, qk_rgb, &kPink,
                qk_neardistance, &kTwo, qk_fardistance, &kHundred, qk_nearblend, &kHalf,
                qk_farblend, &kHalf, qk_usebgcolor, qk_enabled, qk_on, qk_bgfogged, qk_enabled,
                qk_off, qk_linear, CMDSEP, qk_mist, qk_enabled, qk_on, qk_thickness, &kFour,
                qk_distance, &kTwo, qk_basealtitude, &kHalf, qk_upaxis, qk_zaxis, qk_bgmisted,
                qk_enabled, qk_off, CMDEND);
  EXPECT_EQ(reports(), "");
  QdToken enabled, type, uses_background, fogged, axis, misted;
  QdColor colour;
  Qv_Inquire_Atmosphere(qk_fog, qk_enabled, &enabled, qk_fogtype, &type, qk_color, &colour,
                        qk_usebgcolor, qk_enabled, &uses_background, qk_bgfogged, qk_enabled,
                        &fogged, CMDSEP, qk_mist, qk_upaxis, &axis, qk_bgmisted, qk_enabled,
                        &misted, CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(enabled, qk_on);
  EXPECT_EQ(type, qk_exponential);
  EXPECT_EQ(colour.g, 0.5f);
  EXPECT_EQ(uses_background, qk_on);
  EXPECT_EQ(fogged, qk_off);
  EXPECT_EQ(axis, qk_zaxis);
  EXPECT_EQ(misted, qk_off);
  EXPECT_EQ(number(qk_fog, qk_neardistance), 2);
  EXPECT_EQ(number(qk_fog, qk_fardistance), 100);
  EXPECT_EQ(number(qk_fog, qk_farblend), 0.5f);
  EXPECT_EQ(number(qk_mist, qk_thickness), 4);
  EXPECT_EQ(number(qk_mist, qk_distance), 2);
  EXPECT_EQ(number(qk_mist, qk_basealtitude), 0.5f);
}

TEST_F(AtmosphereTest, AGroupWithAnErrorChangesNothing) {
  // Near and far are both 100, which leaves no range between them. The error ends the command as
  // well, so the faultless mist group behind it isn't reached.
  Qv_Atmosphere(qk_fog, qk_enabled, qk_on, qk_neardistance, &kHundred, qk_fardistance, &kHundred,
                CMDSEP, qk_mist, qk_enabled, qk_on, CMDEND);
  EXPECT_EQ(reports(), "ERR_FOG_NEARFAR");
  Qv_Atmosphere(qk_fog, qk_enabled, qk_on, qk_nearblend, &kTwo, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_NORM_FLOAT");
  Qv_Atmosphere(qk_fog, qk_enabled, qk_on, qk_fogtype, qk_flat, CMDEND);
  EXPECT_EQ(reports(), "ERR_WRONG_TOKEN_2");
  // Each fog group had read "enabled, on" before its error, so a group may be stored only once it
  // has been read to its end.
  EXPECT_FALSE(opt.fog.enabled);
  EXPECT_FALSE(opt.mist.enabled);

  // Groups before it stay, and one that is not known is passed over.
  Qv_Atmosphere(qk_mist, qk_enabled, qk_on, CMDSEP, qk_sphere, &kTwo, CMDSEP, qk_fog, qk_enabled,
                qk_on, CMDSEP, qk_fog, qk_enabled, qk_off, qk_farblend, &kTwo, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN2 ERR_BAD_NORM_FLOAT");
  EXPECT_TRUE(opt.mist.enabled);
  EXPECT_TRUE(opt.fog.enabled);
}

TEST_F(AtmosphereTest, MistKeepsTheDivisorsThatCount) {
  // Sets 4 first, so that the refusal of 0 below can be seen to keep the last good distance and
  // not to fall back to a default. The thickness was not set and stays at 1.
  Qv_Atmosphere(qk_mist, qk_distance, &kFour, CMDEND);
  // Unlike an error in the fog, a zero here costs its own value alone: the group is read on and
  // the mist is enabled.
  Qv_Atmosphere(qk_mist, qk_distance, &kZero, qk_thickness, &kZero, qk_enabled, qk_on, CMDEND);
  EXPECT_EQ(reports(), "ERR_MIST_DIST ERR_MIST_THICK");
  EXPECT_TRUE(opt.mist.enabled);
  EXPECT_EQ(number(qk_mist, qk_distance), 4);
  EXPECT_EQ(number(qk_mist, qk_thickness), 1);
}

}  // namespace
