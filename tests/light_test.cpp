// Lights as hosts define, attach, copy and inquire them, and their way into eye space.
#include "scene/light.h"

#include <cmath>
#include <cstring>
#include <functional>

#include "bdf_scene.h"
#include "core/maths.h"
#include "render/pass_lights.h"
#include "render/shadow_map.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

// Lets the tests look at the stored lights themselves. Lights are made with the host's commands
// and then read as Light objects, so a check sees what a command stored and not just what an
// inquiry answers.
class LightTest : public LibraryTest {
 protected:
  // Null when the current scene has no light of that name. The scene is looked up at the time of
  // the call, so after add_scene the same name means a light of the new scene.
  static Light *find(const char *name) { return g_scene->lights.find(name); }

  static void expect_near(const QdVector &actual, const QdVector &expected) {
    EXPECT_NEAR(actual.x, expected.x, 1e-5);
    EXPECT_NEAR(actual.y, expected.y, 1e-5);
    EXPECT_NEAR(actual.z, expected.z, 1e-5);
  }
};

// The commands take their numbers by address, so even simple values need a named object.
const QdFloat kHalf = 0.5f, kMinusOne = -1, kZero = 0, kNinety = 90, kThirty = 30, kFour = 4;
const QdVector kOrigin = {0, 0, 0};

TEST_F(LightTest, ANewLightHasDefaults) {
  Qv_Light("lamp", CMDEND);
  const Light &lamp = *find("lamp");
  EXPECT_EQ(lamp.settings.model, tok::LIGHT_POINT);
  // The default light stands at (100, 100, 100) and aims at the origin, which makes the distance
  // 100 times the root of 3, about 173.2.
  EXPECT_NEAR(lamp.settings.distance, 100 * std::sqrt(3.0), 1e-4);
  ASSERT_EQ(lamp.shadow_maps.size(), 1u);
  EXPECT_EQ(lamp.shadow_maps.front().name, "default");
  EXPECT_FALSE(lamp.shadow_maps.front().enabled);

  const Light &ambient = *find("defaultambient");
  EXPECT_EQ(ambient.settings.model, tok::AMBIENT_COMP);
  EXPECT_TRUE(ambient.shadow_maps.empty());
  EXPECT_EQ(reports(), "");
}

TEST_F(LightTest, TheDistanceStaysWhenItIsGivenOrAtLeastOne) {
  const QdVector from = {0, 3, 4};
  // The position alone would give a distance of 5, the length of (0, 3, 4), but a distance given
  // in the same list wins.
  Qv_Light("lamp", qk_distance, &kHalf, CMDSEP, qk_shinefrom, &from, CMDEND);
  // The reference is used across all later commands, which works because a change edits the light
  // in place.
  const Light::Settings &lamp = find("lamp")->settings;
  EXPECT_EQ(lamp.distance, 0.5f);
  // This list gives no distance, and the stored 0.5 is below one, so the distance is worked out
  // again from the position: 5.
  Qv_Light("lamp", qk_intensity, &kHalf, CMDEND);
  EXPECT_EQ(lamp.distance, 5);
  // Position and aim now coincide and would give 0. The stored 5 is at least one, so it is left as
  // it is and nothing is reported.
  Qv_Light("lamp", qk_shinefrom, &kOrigin, CMDEND);
  EXPECT_EQ(lamp.distance, 5);
  EXPECT_EQ(reports(), "");

  // A distance of zero while the light stands on its aim cannot be repaired from the position, so
  // both the position and the distance go back to defaults.
  Qv_Light("lamp", qk_distance, &kZero, CMDEND);
  EXPECT_EQ(reports(), "ERR_LITE_SH_AT");
  EXPECT_EQ(lamp.distance, 173);
  EXPECT_EQ(lamp.shine_from.x, 100);

  // Unlike the command above, this call replaces a distance that is at least one: (0, 6, 8) gives
  // 10.
  set_light_vector("lamp", {0, 6, 8});
  EXPECT_EQ(lamp.distance, 10);
}

TEST_F(LightTest, ConesAndDirectionsAreRepaired) {
  const auto cosine = [](double degrees) { return std::cos(degrees * std::acos(-1.0) / 180); };
  // The inner angle is the cutoff less the delta: 30 - 4 = 26. A cutoff of 90 or 0 is replaced by
  // 22.5, so a delta of 4 leaves 18.5 and a delta of 0 leaves 22.5. With cutoff 4 and delta 30 the
  // inner angle would be negative, so it becomes equal to the outer one.
  const struct {
    const QdFloat *cutoff, *delta;
    double outer, inner;
    const char *labels;
  } cases[] = {
      {&kThirty, &kFour, 30, 26, ""},
      {&kNinety, &kFour, 22.5, 18.5, "ERR_LITE_CUTOFF"},
      {&kZero, &kZero, 22.5, 22.5, "ERR_LITE_CUTOFF"},
      {&kFour, &kThirty, 4, 4, "ERR_LITE_DELTA"},
  };
  for (const auto &c : cases) {
    // The same light is changed in each pass. Both angles are given each time, so a repair in one
    // pass does not reach into the next.
    Qv_Light("spot", qk_model, qk_spot, CMDSEP, qk_cutoff, c.cutoff, CMDSEP, qk_delta, c.delta,
             CMDEND);
    EXPECT_NEAR(find("spot")->settings.cos_cutoff, cosine(c.outer), 1e-6);
    EXPECT_NEAR(find("spot")->settings.cos_inner, cosine(c.inner), 1e-6);
    EXPECT_EQ(reports(), c.labels);
  }
  Qv_Light("spot", qk_shinefrom, &kOrigin, CMDEND);
  EXPECT_EQ(reports(), "ERR_LITE_SH_CLOSE");

  // A directional light keeps its direction in shine_from. The zero vector points nowhere, so (1,
  // 1, 1) takes its place.
  Qv_Light("sun", qk_model, qk_direction, CMDSEP, qk_shinedir, &kOrigin, CMDEND);
  EXPECT_EQ(reports(), "ERR_LITE_DIRVEC");
  expect_near(find("sun")->settings.shine_from, {1, 1, 1});
}

TEST_F(LightTest, InquiriesAnswerWhatWasSet) {
  const QdColor colour = {0.25f, 0.5f, 1};
  const QdVector from = {1, 2, 3}, at = {4, 5, 6};
  const QdInt decay = 1, dropoff = 7;
  Qv_Light("spot", qk_model, qk_spot, CMDSEP, qk_color, qk_rgb, &colour, CMDSEP, qk_shinefrom,
           &from, CMDSEP, qk_shineat, &at, CMDSEP, qk_decay, &decay, CMDSEP, qk_dropoff, &dropoff,
           CMDSEP, qk_enabled, qk_off, CMDSEP, qk_diffuse, qk_enabled, qk_off, CMDSEP, qk_bdfsave,
           qk_enabled, qk_off, CMDSEP, qk_intensity, &kMinusOne, CMDEND);
  QdColor colour_out;
  QdVector from_out, at_out;
  QdInt decay_out, dropoff_out;
  QdFloat intensity_out;
  QdToken model, enabled, diffuse, specular, saved;
  // The position set with qk_shinefrom is asked for as qk_shinedir here, since both names stand
  // for the same stored vector.
  Qv_Inquire_Light("spot", qk_model, &model, CMDSEP, qk_color, &colour_out, CMDSEP, qk_shinedir,
                   &from_out, CMDSEP, qk_shineat, &at_out, CMDSEP, qk_decay, &decay_out, CMDSEP,
                   qk_dropoff, &dropoff_out, CMDSEP, qk_enabled, &enabled, CMDSEP, qk_diffuse,
                   qk_enabled, &diffuse, CMDSEP, qk_specular, qk_enabled, &specular, CMDSEP,
                   qk_bdfsave, qk_enabled, &saved, CMDSEP, qk_intensity, &intensity_out, CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(model, qk_spot);
  EXPECT_EQ(colour_out.r, 0.25f);
  expect_near(from_out, from);
  expect_near(at_out, at);
  EXPECT_EQ(decay_out, 1);
  EXPECT_EQ(dropoff_out, 7);
  // A negative intensity is legal and comes back unclamped.
  EXPECT_EQ(intensity_out, -1);
  EXPECT_EQ(enabled, qk_off);
  EXPECT_EQ(diffuse, qk_off);
  // Specular light was not mentioned in the list and stays on, so switching off the diffuse part
  // must not touch it.
  EXPECT_EQ(specular, qk_on);
  EXPECT_EQ(saved, qk_off);

  // The list ends where the address for the answer should be. The second call fails on the name,
  // and reports() then joins both labels in the order they came.
  Qv_Inquire_Light("spot", qk_cutoff, CMDEND);
  Qv_Inquire_Light("none", qk_cutoff, &intensity_out, CMDEND);
  EXPECT_EQ(reports(), "ERR_UNEXPECTED_END ERR_LIGHT_NOT_FOUND");
}

TEST_F(LightTest, ARefusedListCreatesNothingAndEndsAChange) {
  const QdInt too_large = 40000, none = 0;
  // Every list first sets the intensity to 0.5 and then fails: on a decay of 40000, a dropoff of
  // 0, a negative cutoff, a token that is no light model, or a missing separator. The good item in
  // front shows what becomes of changes made before the failure.
  const struct {
    std::function<void(const char *)> change;
    const char *label;
  } cases[] = {
      {[&](auto l) { Qv_Light(l, qk_intensity, &kHalf, CMDSEP, qk_decay, &too_large, CMDEND); },
       "ERR_BAD_NEG_LONG"},
      {[&](auto l) { Qv_Light(l, qk_intensity, &kHalf, CMDSEP, qk_dropoff, &none, CMDEND); },
       "ERR_BAD_POSNZ_LONG"},
      {[&](auto l) { Qv_Light(l, qk_intensity, &kHalf, CMDSEP, qk_cutoff, &kMinusOne, CMDEND); },
       "ERR_BAD_NEG_FLOAT"},
      {[&](auto l) { Qv_Light(l, qk_intensity, &kHalf, CMDSEP, qk_model, qk_box, CMDEND); },
       "ERR_BAD_TOKEN_LIST"},
      {[&](auto l) { Qv_Light(l, qk_intensity, &kHalf, qk_model, qk_spot, CMDEND); },
       "ERR_CMDSEP_EXPECTED"},
  };
  const size_t lights = g_scene->lights.size();
  for (const auto &c : cases) {
    c.change("new");
    // Compares just the beginning, so labels that follow the first one do not matter.
    EXPECT_EQ(reports().substr(0, std::strlen(c.label)), c.label);
    EXPECT_EQ(g_scene->lights.size(), lights) << c.label;
  }
  Qv_Light("old", CMDEND);
  for (const auto &c : cases) {
    const Light::Settings &old = find("old")->settings;
    // Set back to 1 in each pass; otherwise the 0.5 from the pass before would satisfy the check.
    find("old")->settings.intensity = 1;
    c.change("old");
    take_reports();
    // For a light that exists, the items before the bad one stay in force. The bad item itself
    // leaves the default in place.
    EXPECT_EQ(old.intensity, 0.5f) << c.label;
    EXPECT_EQ(old.decay, 2);
    EXPECT_EQ(old.dropoff, 1);
    EXPECT_EQ(old.cutoff, 22.5f);
    EXPECT_EQ(old.model, tok::LIGHT_POINT);
  }
}

TEST_F(LightTest, AttachingNeedsAFreeLightAndAnEmptyInstance) {
  create_null_object("shape");
  add_instance("shape", "shown");
  Instance *arm = create_null_instance("arm");
  create_null_instance("other");
  Qv_Light("lamp", CMDEND);
  // The instance "shown" has a master object, and a light may hang on an instance without one
  // only.
  Qv_Attach(qk_light, "lamp", qk_instance, "shown", CMDEND);
  EXPECT_EQ(reports(), "ERR_ATTACH_LITE_EMPTY_INST");
  Qv_Detach(qk_light, "lamp", CMDEND);
  EXPECT_EQ(reports(), "ERR_LITE_DETACH");
  Qv_Attach(qk_light, "lamp", qk_instance, "arm", CMDEND);
  // The second attachment is refused and the first one stands; the light does not move over.
  Qv_Attach(qk_light, "lamp", qk_instance, "other", CMDEND);
  EXPECT_EQ(reports(), "ERR_LITE_AL_ATTACH");
  EXPECT_EQ(find("lamp")->attached_instance, arm);

  // Removing the instance has to clear the pointer in the light, which would otherwise refer to an
  // instance that is gone.
  Qv_Remove(qk_instance, "arm", CMDEND);
  EXPECT_EQ(find("lamp")->attached_instance, nullptr);
  EXPECT_EQ(take_reports().at(0).label, "ERR_LITE_INST_DETACH");
}

TEST_F(LightTest, CopiesTakeEverythingButTheName) {
  Instance *arm = create_null_instance("arm");
  Qv_Light("lamp", qk_distance, &kHalf, CMDSEP, qk_shadowmap, "second", qk_attenuation, &kHalf,
           CMDEND);
  Qv_Light("old", CMDEND);
  find("lamp")->matrix.m[3][0] = 5;
  attach_light("lamp", "arm");
  // The first name makes the copy create a light, the second makes it overwrite one that exists.
  // Both must end up alike.
  for (const char *name : {"new", "old"}) {
    copy_light("lamp", name);
    const Light &copy = *find(name);
    EXPECT_EQ(copy.settings.distance, 0.5f);
    EXPECT_EQ(copy.matrix.m[3][0], 5);
    EXPECT_EQ(copy.attached_instance, arm);
    // The default map plus "second". A map that is added goes to the front, so the order has to be
    // copied as well.
    ASSERT_EQ(copy.shadow_maps.size(), 2u);
    EXPECT_EQ(copy.shadow_maps.front().name, "second");
    EXPECT_EQ(copy.shadow_maps.front().params.ambient_attenuation, 0);
  }
  // A light cannot be copied onto itself, and the source has to exist; both calls report and go
  // on.
  copy_light("lamp", "lamp");
  copy_light("none", "x");
  EXPECT_EQ(reports(), "ERR_COPY_LIGHT ERR_FIND_LIGHT");
}

TEST_F(LightTest, ADeletedLightLeavesNoTrace) {
  Instance &room = *create_null_instance("room");
  Qv_Light("lamp", CMDEND);
  change_disabled_light(room, "lamp", tok::DIFFUSE_COMP, false);
  // The lamp is the sole member of the group, so removing it empties the group, which is then
  // deleted too. That explains the second label.
  append_to_group(tok::LIGHT, "lamps", "lamp");
  Qv_Remove(qk_light, "lamp", CMDEND);
  EXPECT_EQ(reports(), "ERR_LITE_RM_GRP ERR_DEL_GRP");
  EXPECT_EQ(find("lamp"), nullptr);
  // The room had switched off the lamp's diffuse part. This entry must go along with the light it
  // refers to.
  EXPECT_TRUE(room.disabled_lights.empty());
}

TEST_F(LightTest, LightsFollowTheirMatrixAndTheirInstance) {
  Instance &outer = *create_null_instance("outer"), &inner = *create_null_instance("inner");
  attach_child(tok::INSTANCE, "world", "outer");
  attach_child(tok::INSTANCE, "outer", "inner");
  make_translate_matrix(outer.matrix, {0, 0, 100}, false);
  // Stretching along x alone makes positions and directions behave differently, which the checks
  // below depend on.
  make_scale_matrix(inner.matrix, {2, 1, 1}, false);

  const QdVector from = {1, 2, 3}, at = {1, 2, 0}, along = {1, 1, 0};
  Qv_Light("spot", qk_model, qk_spot, CMDSEP, qk_shinefrom, &from, CMDSEP, qk_shineat, &at, CMDEND);
  Qv_Light("sun", qk_model, qk_direction, CMDSEP, qk_shinedir, &along, CMDEND);
  make_translate_matrix(find("spot")->matrix, {10, 0, 0}, false);
  attach_light("spot", "inner");
  attach_light("sun", "inner");

  View view;
  // The matrix needs a value first, because with false as the last argument the make functions
  // combine their result with what is already there.
  view.world_to_eye = kIdentity;
  make_rotate_matrix(view.world_to_eye, tok::Z_AXIS, 90, false);
  matrix_invert(view.world_to_eye, view.eye_to_world);
  const auto in_eye = [&](const QdVector &v) { return transform_position(v, view.world_to_eye); };
  PassLights lights;
  const auto place = [&](Follow follow) { lights.place(view, follow, g_scene->opt); };
  const auto seen = [&](const char *name) {
    // Finds the placed entry by its Light pointer and returns a copy, since placing the lights
    // again changes the list. The light must be in the list: the result of the search is used
    // without a test.
    const auto &all = lights.reaching(nullptr).lights;
    return *std::ranges::find(all, find(name), &ShadingLight::light);
  };

  place(Follow::path);
  // From (1, 2, 3) the light's own matrix leads to (11, 2, 3), the inner instance doubles x to 22,
  // and the outer one adds 100 to z.
  expect_near(seen("spot").position, in_eye({22, 2, 103}));
  // The direction runs from the aim back to the light: (0, 0, 3) scaled to unit length. The view
  // turns about z and so leaves it unchanged.
  expect_near(seen("spot").direction, {0, 0, 1});
  // Stretched along x, a plane that faced (1, 1, 0) faces (1/2, 1, 0).
  const float length = std::hypot(0.5f, 1.0f);
  expect_near(seen("sun").direction, in_eye({0.5f / length, 1 / length, 0}));

  place(Follow::own_matrix);
  // Without the path, the light's own matrix and that of the instance it hangs on still count, but
  // the outer instance does not. Hence z stays 3.
  expect_near(seen("spot").position, in_eye({22, 2, 3}));
  EXPECT_EQ(reports(), "");

  // In a huge room the direction becomes a very short vector.
  make_scale_matrix(inner.matrix, {5000, 10000, 10000}, false);
  place(Follow::path);
  expect_near(seen("sun").direction, in_eye({std::sqrt(0.5f), std::sqrt(0.5f), 0}));

  detach_child("outer");
  g_scene->opt.shading = tok::FLAT_SHADING;
  // The sun hangs on the same instance, now cut off from the world, and would be checked too.
  // Switched off, it leaves the spot as the source of both labels.
  find("sun")->settings.enabled = false;
  place(Follow::path);
  EXPECT_EQ(reports(), "ERR_LITE_ACCESS ERR_SPOT_GOUR");
}

TEST_F(LightTest, ListingsShowWhatCountsForTheModel) {
  create_null_instance("arm");
  Qv_Light("spot", qk_model, qk_spot, CMDSEP, qk_shadowmap, "soft", qk_usecamera, "default",
           CMDEND);
  attach_light("spot", "arm");
  testing::internal::CaptureStdout();
  list_lights(nullptr);
  const std::string text = testing::internal::GetCapturedStdout();
  // Searching backwards from position 0 can match just at the start, so this tests how the text
  // begins.
  EXPECT_EQ(text.rfind("\nLights and their parameters:\n\t\"defaultambient\" :\n\t\tAmbient light\n"
                       "\t\ta colour of (1 1 1).\n\t\tand an intensity of 1.00\n",
                       0),
            0u);
  for (const char *part :
       {"\t\tSpot light at (100.0000 100.0000 100.0000),\n", "\t\tand a light decay factor of 2,\n",
        "attached to instance \"arm\".\n", "\t\t\t\tShadow map filename = none specified\n",
        "\t\t\t\tCamera 'default' is used", "\t\t\t\tCulling override: Off\n"}) {
    EXPECT_NE(text.find(part), std::string::npos) << part << text;
  }
}

// --- scene files --------------------------------------------------------------------------------

class LightFile : public LightTest {
 protected:
  // Writes the scene to one fixed file. Asking before an overwrite is switched off, because the
  // tests write the same path twice. With all set, lights marked as not to be saved are written as
  // well. The status starts at -1, so success has to be stored by the command.
  void write(bool all = false) {
    QdInt status = -1, mask = kBdfLights | kBdfInstances | kBdfObjects | kBdfCameras;
    Qv_BDF_Write(path("lights.bdf").c_str(), &status, qk_selectmask, &mask, CMDSEP, qk_confirm,
                 qk_overwrites, qk_enabled, qk_off, CMDSEP, qk_ignorebdfsaveflags, qk_enabled,
                 all ? qk_on : qk_off, CMDEND);
    EXPECT_EQ(status, 0);
  }
  void read() {
    QdInt status = -1;
    Qv_BDF_Read(path("lights.bdf").c_str(), &status, CMDEND);
    EXPECT_EQ(status, 0);
  }
};

TEST_F(LightFile, KeepsLightsAndWhatTheyAreAttachedTo) {
  create_null_object("shelf");  // a scene without objects writes no instances
  create_null_instance("arm");
  const QdFloat bias = 0.6f;
  Qv_Camera("eye", CMDEND);
  Qv_Light("lamp", qk_model, qk_spot, CMDSEP, qk_distance, &kHalf, CMDSEP, qk_cutoff, &kThirty,
           CMDSEP, qk_shadowmap, "sharp", qk_bias1, &bias, qk_enabled, qk_on, qk_usecamera, "eye",
           qk_cullingoverride, qk_front, CMDEND);
  Qv_Light("defaultambient", qk_intensity, &kHalf, CMDEND);
  find("lamp")->matrix.m[3][1] = 9;
  attach_light("lamp", "arm");
  write();
  const auto first = file_bytes(path("lights.bdf"));
  // Changed after writing, so that finding 0.5 again shows that the value came from the file.
  find("defaultambient")->settings.intensity = 1;

  // Into the same scene, where all names are taken, and into a new one.
  for (const bool again : {true, false}) {
    // In the first pass the names are taken, so the lamp, its instance and its camera arrive as
    // "lamp#2", "arm#2" and "eye#2", and must refer to each other and not to the old ones. The
    // ambient light is not renamed but takes the values of the file. The second pass starts with a
    // new scene and keeps the plain names.
    if (!again) add_scene();
    read();
    EXPECT_EQ(reports(), "");
    const std::string number = again ? "#2" : "";
    const Light *lamp = find(("lamp" + number).c_str());
    ASSERT_TRUE(lamp);
    EXPECT_EQ(lamp->settings.model, tok::LIGHT_SPOT);
    EXPECT_EQ(lamp->settings.distance, 0.5f);
    // The cutoff of 30 degrees is kept as its cosine, the root of 3/4.
    EXPECT_NEAR(lamp->settings.cos_cutoff, std::sqrt(0.75), 1e-6);
    EXPECT_EQ(lamp->matrix.m[3][1], 9);
    ASSERT_TRUE(lamp->attached_instance);
    EXPECT_EQ(lamp->attached_instance->name, "arm" + number);
    ASSERT_EQ(lamp->shadow_maps.size(), 2u);
    const ShadowMap &sharp = lamp->shadow_maps.front();
    EXPECT_EQ(sharp.name, "sharp");
    EXPECT_TRUE(sharp.enabled);
    EXPECT_EQ(sharp.params.bias1, bias);
    EXPECT_EQ(sharp.params.culling_override, tok::FRONT);
    ASSERT_TRUE(sharp.camera);
    EXPECT_EQ(sharp.camera->name, "eye" + number);
    EXPECT_EQ(find("defaultambient")->settings.intensity, 0.5f);
  }
  // This writes the new scene, which was filled from the file alone. Equal bytes show that a round
  // trip loses and reorders nothing in the file.
  write();
  EXPECT_EQ(file_bytes(path("lights.bdf")), first);
}

TEST_F(LightFile, LeavesOutWhatIsNotToBeSaved) {
  Qv_Light("lamp", qk_bdfsave, qk_enabled, qk_off, CMDEND);
  for (const bool all : {false, true}) {
    write(all);
    add_scene();
    read();
    EXPECT_EQ(find("lamp") != nullptr, all);
    // Goes back to the scene that holds the lamp; the second pass would otherwise write a scene
    // without it and could not find it after reading.
    if (!all) delete_scene(g_scene->id);
  }
}

}  // namespace
