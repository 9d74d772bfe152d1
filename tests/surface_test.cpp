// Surfaces as hosts define, inquire, copy, compare, remove, list and store them.
#include "scene/surface.h"

#include <cstdlib>
#include <filesystem>
#include <functional>

#include "bdf_scene.h"
#include "scene/bdf_fields.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

// Numbers go into the argument lists by address, so each needs a named object of the Qd type that
// the call expects; a double in its place would not be converted.
const QdFloat kHalf = 0.5f, kQuarter = 0.25f, kTwo = 2, kZero = 0, kMinusOne = -1, kNinety = 90;
const QdColor kOrange = {1, 0.5f, 0.25f};

// Compares exactly, which works because 1, 0.5 and 0.25 have exact float values. The alpha has to
// be 1 too, as kOrange itself carries none.
bool is_orange(const QvRgba &colour) {
  return colour == QvRgba{1, 0.5f, 0.25f, 1};
}

class SurfaceTest : public LibraryTest {
 protected:
  // Gives null for a name that the current scene does not have; the tests use that to show that
  // nothing was created or that a removal worked.
  static Surface *find(const char *name) { return lookup_surface(name); }
};

TEST_F(SurfaceTest, ASceneStartsWithTwoThatStay) {
  std::string names;
  for (const Surface &surface : g_scene->surfaces) {
    // The cast to the base leaves the name and the user count out of the comparison, so just the
    // settings are held against the defaults.
    EXPECT_TRUE(static_cast<const SurfaceSettings &>(surface) == SurfaceSettings{});
    EXPECT_EQ(surface.users, 0);
    names += surface.name + " ";
    // Both removals have to be refused. The loop walks the same container, so a removal that went
    // through would change it under the iterator.
    Qv_Remove(qk_surface, surface.name.c_str(), CMDEND);
  }
  EXPECT_EQ(names, "default QUIVEX___SPECIAL_INHERITED_SURFACE_MARKER ");
  EXPECT_EQ(reports(), "ERR_SURF_RM_DEF ERR_SURF_RM_DEF");
  EXPECT_EQ(g_scene->surfaces.size(), 2u);
}

// Sets several groups in one command and reads them back in one inquiry. Values left out of the
// first call, such as reflect, diffuse and the luminous colour's switch, are inquired as well and
// have to come back as defaults.
TEST_F(SurfaceTest, InquiriesAnswerWhatWasSet) {
  Qv_Surface("s", qk_color, qk_rgb, &kOrange, CMDSEP, qk_ambientcolor, qk_enabled, qk_on, qk_color,
             qk_rgb, &kOrange, CMDSEP, qk_opacity, qk_facecoeff, &kHalf, qk_edgeexp, &kTwo, qk_edge,
             qk_enabled, qk_on, CMDSEP, qk_shadingcoeffs, qk_luminous, &kTwo, qk_ior, &kTwo, CMDSEP,
             qk_shadingoverride, qk_flat, CMDSEP, qk_passtochildren, qk_enabled, qk_off, CMDSEP,
             qk_shadowcatcher, qk_enabled, qk_on, CMDSEP, qk_bdfsave, qk_enabled, qk_off, CMDEND);
  QdColor colour = {}, ambient = {};
  // Zero differs from each answer expected below, so a value that the inquiry leaves untouched
  // fails its check.
  QdFloat face = 0, reflect = 0, exponent = 0, luminous = 0, ior = 0, diffuse = 0;
  QdToken ambient_on, edge, override_, pass, catcher, save, luminous_on;
  // No count of users is negative, so the 0 expected later can come from the inquiry alone.
  QdInt users = -1;
  Qv_Inquire_Surface("s", qk_color, &colour, CMDSEP, qk_ambientcolor, qk_color, &ambient,
                     qk_enabled, &ambient_on, CMDSEP, qk_luminouscolor, qk_enabled, &luminous_on,
                     CMDSEP, qk_opacity, qk_facecoeff, &face, qk_reflectcoeff, &reflect, qk_edgeexp,
                     &exponent, qk_edge, qk_enabled, &edge, CMDSEP, qk_shadingcoeffs, qk_luminous,
                     &luminous, qk_ior, &ior, qk_diffuse, &diffuse, CMDSEP, qk_shadingoverride,
                     &override_, CMDSEP, qk_passtochildren, qk_enabled, &pass, CMDSEP,
                     qk_shadowcatcher, qk_enabled, &catcher, CMDSEP, qk_bdfsave, qk_enabled, &save,
                     CMDSEP, qk_referencecount, &users, CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_TRUE(is_orange(opaque(colour)) && is_orange(opaque(ambient)));
  EXPECT_EQ(face, 0.5f);
  EXPECT_EQ(reflect, 1);
  EXPECT_EQ(exponent, 2);
  EXPECT_EQ(luminous, 2);
  EXPECT_EQ(ior, 2);
  EXPECT_EQ(diffuse, 0.4f);
  EXPECT_EQ(ambient_on, qk_on);
  EXPECT_EQ(luminous_on, qk_off);
  EXPECT_EQ(edge, qk_on);
  EXPECT_EQ(override_, qk_flat);
  EXPECT_EQ(pass, qk_off);
  EXPECT_EQ(catcher, qk_on);
  EXPECT_EQ(save, qk_off);
  EXPECT_EQ(users, 0);

  // Neither of the next two inquiries may write here: the first ends where an address belongs, and
  // the second asks for "S", which is not "s" because names differ by case.
  face = -1;
  Qv_Inquire_Surface("s", qk_opacity, qk_facecoeff, CMDEND);
  Qv_Inquire_Surface("S", qk_opacity, qk_facecoeff, &face, CMDEND);
  EXPECT_EQ(reports(), "ERR_UNEXPECTED_END ERR_FIND_SURFACE");
  EXPECT_EQ(face, -1);
}

// A refused list creates nothing; an existing surface keeps what came before the refused value.
TEST_F(SurfaceTest, RefusesWhatItCannotTake) {
  const QdInt negative_count = -1;
  const QdColor negative = {0, -1, 0};
  using Change = std::function<void(const char *)>;
  // Each change sets the orange colour first and then gives something that is refused. One list
  // thus shows both outcomes: for a new name the good colour is dropped with the rest, for an
  // existing one it stays.
  const struct {
    Change change;
    const char *label;
  } cases[] = {
#define CHANGE(...) [&](const char *s) { Qv_Surface(s, qk_color, qk_rgb, &kOrange, __VA_ARGS__); }
      {CHANGE(CMDSEP, qk_shadingcoeffs, qk_ior, &kHalf, CMDEND), "ERR_BAD_IOR"},
      {CHANGE(CMDSEP, qk_shadingcoeffs, qk_diffuse, &kMinusOne, CMDEND), "ERR_BAD_NEG_FLOAT"},
      {CHANGE(CMDSEP, qk_opacity, qk_facecoeff, &kTwo, CMDEND), "ERR_BAD_NORM_FLOAT"},
      {CHANGE(CMDSEP, qk_model, qk_phong, qk_shininess, &negative_count, CMDEND),
       "ERR_BAD_NEG_LONG"},
      {CHANGE(CMDSEP, qk_model, qk_phong, qk_c3, &kHalf, CMDEND), "ERR_BAD_TOKEN_LIST"},
      {CHANGE(CMDSEP, qk_ambientcolor, qk_enabled, qk_on, qk_color, qk_rgb, &negative, CMDEND),
       "ERR_BAD_COLOR_COMP"},
      {CHANGE(CMDSEP, qk_chrome, qk_reflectcoeff, &kTwo, CMDEND), "ERR_BAD_NORM_FLOAT"},
      {CHANGE(qk_bdfsave, CMDEND), "ERR_CMDSEP_EXPECTED"},
      {CHANGE(CMDSEP, qk_camera, CMDEND), "ERR_BAD_TOKEN2"},
#undef CHANGE
  };
  // The name "new" has to stay free through all cases, while "old" is added and removed again in
  // each round.
  for (const auto &c : cases) {
    c.change("new");
    // The first report is the one that names the cause. Taking the reports also empties the list,
    // so the next case does not find the labels of this one; at() throws if nothing was reported.
    EXPECT_EQ(take_reports().at(0).label, c.label);
    EXPECT_EQ(find("new"), nullptr) << c.label;

    Surface &old = g_scene->surfaces.add("old");
    c.change("old");
    take_reports();
    EXPECT_TRUE(is_orange(old.colour)) << c.label;
    // Puts back the two things that a refused list may leave behind, the colour and an opened
    // chrome record. What remains must equal the defaults, so the switch that stands before the
    // refused ambient colour must not have been kept either.
    old.colour = {1, 1, 1, 1};
    old.chrome.reset();
    EXPECT_TRUE(static_cast<SurfaceSettings &>(old) == SurfaceSettings{}) << c.label;
    // Frees the name, so that the next round starts with fresh settings under "old".
    Qv_Remove(qk_surface, "old", CMDEND);
  }

  // What is skipped does no harm.
  Qv_Surface("new", qk_camera, "eye", CMDSEP, qk_color, qk_rgb, &kOrange, CMDEND);
  // The unknown token costs its own group and no more: reading goes on after the next CMDSEP, and
  // the surface is created. In the last case above no separator followed the token, and there the
  // whole command failed.
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN2");
  EXPECT_TRUE(is_orange(find("new")->colour));
}

// Phong and Blinn keep separate values, and qk_metal means the one of the model in force. Changing
// to another model sets that model's values to its defaults before the rest of the group is read.
TEST_F(SurfaceTest, AnotherShadingModelStartsWithItsDefaults) {
  const QdInt ten = 10;
  Qv_Surface("s", qk_model, qk_phong, qk_shininess, &ten, qk_metal, &kHalf, CMDSEP, qk_model,
             qk_phong, CMDSEP, qk_model, qk_blinn, qk_c3, &kHalf, qk_metal, &kQuarter, CMDEND);
  const Surface &s = *find("s");
  // Naming Phong a second time is no change, so the 10 survives; the step to Blinn leaves Phong's
  // values alone as well.
  EXPECT_EQ(s.shininess, 10);
  // The metal starts at -1, which no answer below equals, so a missing answer shows.
  const auto inquire_metal = [](QdToken &model) {
    QdFloat metal = -1;
    Qv_Inquire_Surface("s", qk_model, &model, qk_metal, &metal, CMDEND);
    return metal;
  };
  QdToken model;
  EXPECT_EQ(inquire_metal(model), 0.25f);
  EXPECT_EQ(model, qk_blinn);
  Qv_Surface("s", qk_model, qk_phong, CMDEND);
  // Phong had 0.5 before Blinn took over. Coming back resets it to 0 and the shininess from 10 to
  // 32, while Blinn's c3 keeps its 0.5 until Blinn is chosen anew.
  EXPECT_EQ(inquire_metal(model), 0);
  EXPECT_EQ(model, qk_phong);
  EXPECT_EQ(s.shininess, 32);
  EXPECT_EQ(s.blinn_c3, 0.5f);

  // The shininess is kept in 16 bits with a sign, so larger numbers wrap without a report: 70000 -
  // 65536 = 4464 and 40000 - 65536 = -25536. The first pair is the largest number that comes back
  // unchanged.
  for (const auto &[given, kept] : {std::pair{32767, 32767}, {70000, 4464}, {40000, -25536}}) {
    const QdInt shininess = given;
    QdInt answer = 0;
    Qv_Surface("s", qk_model, qk_phong, qk_shininess, &shininess, CMDEND);
    Qv_Inquire_Surface("s", qk_model, &model, qk_shininess, &answer, CMDEND);
    EXPECT_EQ(answer, kept);
  }
  EXPECT_EQ(reports(), "");
}

// Follows one surface from having no chrome to two rotations and a reset. Each step builds on the
// matrix that the step before left, so their order matters.
TEST_F(SurfaceTest, ChromeRotationsAddUp) {
  QdColor ground;
  QdMatrix matrix;
  QdToken enabled;
  const auto inquire = [&] {
    Qv_Inquire_Surface("s", qk_chrome, qk_groundcolor, &ground, qk_matrix, &matrix, qk_enabled,
                       &enabled, CMDEND);
  };
  Qv_Surface("s", CMDEND);
  inquire();
  // Without chrome the ground colour is answered as white. Once a chrome command has been given,
  // the default of the chrome record itself, 0.39, shows up.
  EXPECT_EQ(ground.r, 1);
  Qv_Surface("s", qk_chrome, qk_enabled, qk_on, qk_rotate, qk_yaxis, &kNinety, CMDEND);
  inquire();
  EXPECT_EQ(ground.r, 0.39f);
  EXPECT_EQ(enabled, qk_on);
  QdMatrix expected = kIdentity;
  // The command turns the opposite way from make_rotate_matrix: 90 degrees given by the host match
  // -90 here.
  make_rotate_matrix(expected, tok::Y_AXIS, -90, false);
  EXPECT_TRUE(matrix == expected);
  Qv_Surface("s", qk_chrome, qk_rotate, qk_yaxis, &kNinety, CMDEND);
  inquire();
  // Two quarter turns make a half turn, whose cosine is -1. The sine and cosine of the steps are
  // rounded, hence the tolerance.
  EXPECT_NEAR(matrix.m[0][0], -1, 1e-6);
  Qv_Surface("s", qk_chrome, qk_resetmatrix, CMDEND);
  inquire();
  EXPECT_TRUE(matrix == kIdentity);
  EXPECT_EQ(reports(), "");
}

TEST_F(SurfaceTest, RenderingModelsComeWithWhatTurnsThemOn) {
  // Both models are named but switched off, so no record is made and the line width and mode given
  // with them are dropped.
  Qv_Surface("s", qk_rendermodel, qk_polywire, qk_enabled, qk_off, qk_linewidth, &kZero, qk_mode,
             qk_outline, CMDSEP, qk_rendermodel, qk_fakeshadow, qk_enabled, qk_off, CMDEND);
  const Surface &s = *find("s");
  EXPECT_FALSE(s.render_model);
  Qv_Surface("s", qk_rendermodel, qk_polywire, qk_linewidth, &kZero, qk_mode, qk_interior, CMDSEP,
             qk_rendermodel, qk_extrude, qk_enabled, qk_on, CMDEND);
  ASSERT_TRUE(s.render_model);
  // A width of 0 is not kept as it is but raised to 0.01.
  EXPECT_EQ(s.render_model->outline.width, 0.01f);
  // The outline's settings are kept although the outline itself stays off, as the inquiry below
  // confirms; the record exists, so they have a place to stay.
  EXPECT_EQ(s.render_model->outline.mode, tok::INTERIOR);
  EXPECT_TRUE(s.render_model->extrude.enabled);

  QdFloat area = 0;
  QdToken mode, outline, extrude;
  Qv_Inquire_Surface("s", qk_rendermodel, qk_polywire, qk_mode, &mode, qk_mininteriorarea, &area,
                     qk_enabled, &outline, CMDSEP, qk_rendermodel, qk_extrude, qk_enabled, &extrude,
                     CMDEND);
  EXPECT_EQ(mode, qk_interior);
  EXPECT_EQ(area, 1e-5f);
  EXPECT_EQ(outline, qk_off);
  EXPECT_EQ(extrude, qk_on);

  // Without a model's name the group ends the command, which counts as complete.
  Qv_Surface("new", qk_shadowcatcher, qk_enabled, qk_on, CMDSEP, qk_rendermodel, CMDSEP, qk_color,
             qk_rgb, &kOrange, CMDEND);
  EXPECT_TRUE(find("new")->shadow_catcher);
  // The colour stands behind the nameless group and is not reached. The shadow catcher stands
  // before it and is kept, unlike in a refused list, where a new surface would not exist at all.
  EXPECT_FALSE(is_orange(find("new")->colour));
  EXPECT_EQ(reports(), "");
}

// Copies once over a surface that exists and has a user, and once to a name that is free. In both
// cases the settings are taken over but not the count of users.
TEST_F(SurfaceTest, CopiesKeepTheirPlaceAndUsers) {
  Qv_Surface("s", qk_color, qk_rgb, &kOrange, CMDSEP, qk_chrome, qk_rotate, qk_xaxis, &kNinety,
             CMDEND);
  Qv_Surface("old", CMDEND);
  // Counts as a user of "old" for the rest of the test, which is what makes the removal at the end
  // fail.
  const SurfaceRef user = find("old");
  for (const char *copy : {"old", "new"}) {
    // Starts at -1, so that a comparison that gives no answer is told apart from one that finds a
    // difference.
    const auto is_same = [&] {
      QdInt same = -1;
      Qv_Compare(qk_surface, "s", copy, &same, CMDEND);
      return same;
    };
    Qv_Copy(qk_surface, "s", copy, CMDEND);
    EXPECT_EQ(is_same(), 1);
    // Changes the copy's chrome alone. If the copy shared the chrome record with "s", both would
    // change together and the next comparison would still answer 1.
    Qv_Surface(copy, qk_chrome, qk_resetmatrix, CMDEND);
    EXPECT_EQ(is_same(), 0);
  }
  EXPECT_EQ(find("new")->users, 0);
  Qv_Copy(qk_surface, "s", "s", CMDEND);
  Qv_Copy(qk_surface, "none", "s", CMDEND);
  Qv_Remove(qk_surface, "old", CMDEND);
  Qv_Remove(qk_surface, "new", CMDEND);
  // One report for the copy onto itself, one for the unknown source and one for removing "old"
  // while it is in use. Removing "new" works without a report.
  EXPECT_EQ(reports(), "ERR_COPY_SURFACE ERR_FIND_SURFACE ERR_SURF_RM_PTRS");
  EXPECT_EQ(find("old")->users, 1);
  EXPECT_EQ(find("new"), nullptr);
}

TEST_F(SurfaceTest, ListingsShowWhatIsThere) {
  // Catches what list_surfaces prints to standard output. Nothing else may print between the two
  // capture calls, or it would end up in the text.
  const auto listing = [](const char *name) {
    testing::internal::CaptureStdout();
    list_surfaces(name);
    return testing::internal::GetCapturedStdout();
  };
  // Compares the whole text, so a changed default, label or indent fails here. The later cases
  // look for parts only.
  EXPECT_EQ(listing("default"),
            "\tName: \"default\"\n"
            "\t\tNumber of instances/objects pointing at surface = 0\n"
            "\t\tColour (1 1 1 1).\n"
            "\t\tBDF save flag is on\n"
            "\t\t'Pass To Children' flag is on\n"
            "\t\tAmbient surface colour enable is off.\n"
            "\t\t\tAmbient surface colour is (1 1 1 1).\n"
            "\t\tLuminous surface colour enable is off.\n"
            "\t\t\tLuminous surface colour is (1 1 1 1).\n"
            "\t\tOpacity values:\n"
            "\t\t\tFace opacity = 1\n"
            "\t\t\tReflect opacity = 1\n"
            "\t\t\tEdge opacity = 1\n"
            "\t\t\tEdge opacity exponent = 1\n"
            "\t\t\tEdge opacity enable is off\n"
            "\t\tSpecular highlight colour enable is off.\n"
            "\t\t\tSpecular highlight colour is (1 1 1 1).\n"
            "\t\tShading coefficients:\n"
            "\t\t\tLuminous = 0\n"
            "\t\t\tAmbient = 0.3\n"
            "\t\t\tDiffuse = 0.4\n"
            "\t\t\tSpecular = 0.7\n"
            "\t\t\tReflect (ray traced) = 0\n"
            "\t\t\tIndex-of-refraction (ray traced) = 1\n"
            "\t\tShading model is Phong. Shininess = 32, metal = 0\n"
            "\t\tShading level override is: Disabled\n"
            "\t\tShadow catcher flag is off\n"
            "\t\tSolarize override option is: Disabled. No colour map selected.\n"
            "\t\tNo textures associated with surface\n");

  Surface &s = g_scene->surfaces.add("s");
  s.shading_model = tok::BLINN;
  // Both records exist now but everything in them is off, which gives the first listing; the
  // second one is taken after switching them on.
  s.chrome.emplace();
  s.render_model.emplace();
  const std::string off = listing("s");
  s.chrome->enabled = s.render_model->outline.enabled = s.render_model->extrude.enabled = true;
  s.render_model->extrude.back_face = true;
  const std::string on = listing("s");
  const struct {
    // A reference to one of the two listings above, which both outlive the table.
    const std::string &text;
    const char *part;
  } cases[] = {
      {off,
       "Blinn.\n\t\t\t'c3' = 0.2, index of refraction = 8, metal = 0\n"
       "\t\tChrome environment mapping is off\n"
       "\t\tSpecial rendering models enabled: none.\n\t\tShading level"},
      {on,
       "mapping is on\n\t\t\treflection coefficient = 1\n"
       "\t\t\tground colour = (0.39 0.39 0.98 1).\n"},
      {on, "enabled: \n\t\t\tPolygon outline/fill post-processor.\n"},
      {on, "\t\t\t\tMode: Outline\n\t\t\t\tDelta area = 1e-05.\n"},
      {on, "\t\t\t\tBack face colour = (0 0 0 1).\n\t\t\t\tBack face enabled.\n\t\tShading level"},
  };
  // The parts run across line ends, so they also check which lines follow each other, for example
  // that nothing stands between the back face and the shading level.
  for (const auto &c : cases) {
    EXPECT_NE(c.text.find(c.part), std::string::npos) << c.part << c.text;
  }
}

// --- scene files --------------------------------------------------------------------------------

/// A surface with no setting at its default.
SurfaceSettings unusual_settings() {
  SurfaceSettings s;
  float next = 0;
  // Each call gives a new multiple of 1/128, which a float holds exactly, so values that get
  // swapped are noticed and comparisons can be exact. The 55 calls reach 55/128, about 0.43, which
  // stays within the range from 0 to 1 that opacities need.
  const auto unit = [&] { return next += 1.0f / 128; };
  const auto colour = [&] { return QvRgba{unit(), unit(), unit(), 1}; };
  s.pass_to_children = false;
  s.shading_override = tok::GOURAUD_SHADING;
  s.shading_model = tok::BLINN;
  s.solarize_override = tok::ON;
  // The map belongs to the scene that is current during this call, so the settings refer to that
  // scene's map even after another scene is added.
  s.colour_map = &g_scene->colour_maps.add("sunset.cmp");
  s.colour_map->interpolation = tok::CARDINAL;
  for (QvRgba *c : {&s.colour, &s.luminous_colour, &s.ambient_colour, &s.specular_colour}) {
    *c = colour();
  }
  s.use_luminous_colour = s.shadow_catcher = s.edge_enabled = true;
  for (float *f : {&s.face_opacity, &s.reflect_opacity, &s.edge_opacity, &s.edge_exponent,
                   &s.luminous, &s.ambient, &s.diffuse, &s.specular, &s.reflect, &s.phong_metal,
                   &s.blinn_c3, &s.blinn_refraction, &s.blinn_metal}) {
    *f = unit();
  }
  // Values below 1 are refused for this setting, so unit() would not do here.
  s.index_of_refraction = 1.5f;
  s.shininess = 32767;

  Chrome &chrome = s.chrome.emplace();
  chrome.enabled = true;
  chrome.reflection = unit();
  // The rotation is empty until it gets a matrix, and the next line dereferences it, so the
  // identity has to come first.
  chrome.rotation = kIdentity;
  make_rotate_matrix(*chrome.rotation, tok::X_AXIS, 30, false);
  chrome.ground = colour();
  chrome.zenith = colour();

  RenderModel &models = s.render_model.emplace();
  // These lists fill members by position, and the calls within braces run from left to right. A
  // member inserted into one of the model types shifts the values behind it.
  models.zbuffer_outline = {true, colour()};
  models.outline = {true, unit(), tok::BOTH, colour(), unit()};
  models.extrude = {true, colour(), colour(), -2, true, false, true, true, {1, 2, 3, 1}};
  models.fake_shadow = {true, {false, true, true}, {1, 2, 3}, 7, {colour(), colour(), colour()}};
  return s;
}

class SurfaceFile : public SurfaceTest {
 protected:
  // Writes the surfaces of the current scene and returns the bytes of the file. Asking before
  // overwriting is switched off because the tests write the same path repeatedly. With all set,
  // surfaces whose save flag is off are written too.
  std::vector<unsigned char> write(bool all = false) {
    QdInt status = -1, mask = kBdfSurfaces;
    Qv_BDF_Write(path("s.bdf").c_str(), &status, qk_selectmask, &mask, CMDSEP, qk_confirm,
                 qk_overwrites, qk_enabled, qk_off, CMDSEP, qk_ignorebdfsaveflags, qk_enabled,
                 all ? qk_on : qk_off, CMDEND);
    EXPECT_EQ(status, 0);
    return file_bytes(path("s.bdf"));
  }
  // Reads what write() left last into the scene that is current now, usually a new one. The status
  // starts at -1, so 0 has to come from the call.
  QdInt read() {
    QdInt status = -1;
    Qv_BDF_Read(path("s.bdf").c_str(), &status, CMDEND);
    return status;
  }

  /// Reads a block of packets in a file of that version.
  static bool read_block(int minor_version, const std::function<void(BdfWriter &)> &write) {
    char *data = nullptr;
    size_t size = 0;
    FILE *stream = open_memstream(&data, &size);
    {
      // Block and writer live in a scope of their own, so both are finished, the block first,
      // before the stream is closed.
      BdfWriter file(stream);
      const BdfWriter::Block block(file, 1004);
      write(file);
    }
    // The address and size from open_memstream are settled by closing the stream, so the reader
    // must not be built earlier.
    std::fclose(stream);
    BdfReader file({reinterpret_cast<unsigned char *>(data), size}, "test.bdf");
    // The memory holds a bare block without the start of a file, so the version is set by hand.
    file.minor_version = minor_version;
    BdfReader::Header header;
    const bool ok = file.read_header(header) && read_bdf_surface(file, {});
    std::free(data);
    return ok;
  }
};

TEST_F(SurfaceFile, ReadingAndWritingAgainGivesTheSameBytes) {
  const SurfaceSettings settings = unusual_settings();
  // Assigned through the base, so that the surface keeps its name and its count of users.
  static_cast<SurfaceSettings &>(g_scene->surfaces.add("s")) = settings;
  static_cast<SurfaceSettings &>(*find("default")) = settings;
  const auto first = write();
  ASSERT_TRUE(has_program("python3"));
  const auto script = std::filesystem::path(__FILE__).replace_filename("bdf_independent.py");
  // A script outside the library gets the file too and has to exit with 0. The round trip below
  // would not notice a mistake that writer and reader share.
  EXPECT_EQ(std::system(("python3 " + script.string() + " " + path("s.bdf")).c_str()), 0);

  add_scene();
  // The new scene already has a map of that name. The surfaces read in have to refer to this one,
  // which is why the expected settings get it in place of the old scene's map.
  const ColourMapRef map = &g_scene->colour_maps.add("sunset.cmp");
  map->interpolation = tok::CARDINAL;
  const SurfaceRef user = find("default");
  EXPECT_EQ(read(), 0);
  EXPECT_EQ(reports(), "");
  SurfaceSettings expected = settings;
  expected.colour_map = map;
  for (const char *name : {"s", "default"}) {
    ASSERT_TRUE(find(name));
    EXPECT_TRUE(static_cast<SurfaceSettings &>(*find(name)) == expected) << name;
  }
  // The default surface takes over the settings from the file in place, so whoever refers to it
  // still does.
  EXPECT_EQ(find("default")->users, 1);
  // The two that each scene starts with, and "s".
  EXPECT_EQ(g_scene->surfaces.size(), 3u);
  EXPECT_TRUE(write() == first);

  // Once more: the name is taken.
  EXPECT_EQ(read(), 0);
  // The default surface is overwritten again, but an ordinary name that is taken gets a number, so
  // one surface is added.
  EXPECT_TRUE(find("s#2"));
  EXPECT_EQ(g_scene->surfaces.size(), 4u);
}

TEST_F(SurfaceFile, LeavesOutWhatIsNotToBeSaved) {
  Qv_Surface("s", qk_bdfsave, qk_enabled, qk_off, CMDEND);
  for (const bool all : {false, true}) {
    write(all);
    add_scene();
    EXPECT_EQ(read(), 0);
    EXPECT_EQ(find("s") != nullptr, all);
    // Makes the scene with "s" current again, which the next round needs for writing.
    delete_scene(g_scene->id);
  }
}

TEST_F(SurfaceFile, OlderVersionsHaveOtherPackets) {
  // The same three packets are read as versions 1, 5 and 9, so differences in the result come from
  // the version alone.
  const auto write = [](BdfWriter &file) {
    file.string(7, "old");
    file.floats(2025, 0.1f, 0.2f, 0.25f);
    file.floats(2026, 9.9f, 0.5f);
    file.floats(2027, 0.5f, 4, 0.25f);
  };
  ASSERT_TRUE(read_block(1, write));
  const Surface &old = *find("old");
  EXPECT_EQ(old.ambient, 0.1f);
  EXPECT_EQ(old.specular, 0.25f);
  // The 9.9 is cut to a whole number, not rounded.
  EXPECT_EQ(old.shininess, 9);
  EXPECT_EQ(old.phong_metal, 0.5f);
  EXPECT_EQ(old.blinn_refraction, 4);
  ASSERT_TRUE(read_block(5, write));
  EXPECT_EQ(find("old#2")->ambient, 0.1f);
  // In version 5 the packet with 9.9 no longer sets the shininess, which keeps its default, while
  // the three coefficients are still read as before.
  EXPECT_EQ(find("old#2")->shininess, 32);
  EXPECT_EQ(reports(), "");

  EXPECT_FALSE(read_block(9, write));  // three numbers where six belong
  EXPECT_TRUE(reports().ends_with("ERR_BDF_BADCNT"));
  // A wrong count of numbers fails the whole block, so no surface is left behind, although its
  // name had been read before.
  EXPECT_EQ(find("old#3"), nullptr);
}

TEST_F(SurfaceFile, ValuesOutOfRangeAreReportedAndIgnored) {
  // A value out of range, unlike a wrong count, does not fail the block: it is reported, the
  // setting keeps its default, and the values next to it are still taken.
  ASSERT_TRUE(read_block(9, [](BdfWriter &file) {
    file.string(7, "s");
    file.floats(2025, 0.5f, -1, 0.5f, 0.5f, 0.5f, 0.5f);
    file.floats(2327, 1e9f, 0.5f, 2, 1, 0);
    file.shorts(2326, 9);
    file.shorts(2319, 1);  // no surface has it
  }));
  const Surface &s = *find("s");
  EXPECT_EQ(s.ambient, 0.5f);
  EXPECT_EQ(s.diffuse, 0.4f);
  EXPECT_EQ(s.index_of_refraction, 1);
  EXPECT_EQ(s.shininess, 32);
  EXPECT_EQ(s.blinn_c3, 0.2f);
  EXPECT_EQ(s.shading_model, tok::PHONG);
  EXPECT_NE(reports().find("ERR_BDF_VALUE"), std::string::npos);
}

}  // namespace
