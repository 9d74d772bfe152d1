/*
 * Drives the commands that take keyword lists to set, query, copy, rename and remove objects and
 * instances, and checks both the stored values and the reports that faults leave. The fixture
 * builds a small scene in which nothing hangs below the world yet; tests that need a hierarchy
 * attach it themselves. In a list, CMDSEP parts the groups and CMDEND ends it. Reading reports()
 * also empties it, so each check covers only what has happened since the one before.
 */
#include <cfloat>

#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

class EntityCommandsTest : public LibraryTest {
 protected:
  EntityCommandsTest() {
    Object *cube = add_object("cube");
    // add_primitive names no object: what follows goes into the cube just added.
    add_primitive<SurfaceSwitch>(nullptr);
    add_primitive<Primitive>(tok::BOX).bounding_box = {{-1, -1, -1}, {1, 1, 1}};
    // Together with the box above, this makes the bounds of the cube run from -1, -1, -1 to 3, 1,
    // 1, which the inquiries and the worldspace extents rely on.
    add_primitive<Primitive>(tok::SPHERE).bounding_box = {{0, 0, 0}, {3, 1, 1}};
    EXPECT_EQ(cube->primitives.size(), 3u);
    create_null_object("holder");
    add_instance("cube", "one");
    add_instance("cube", "two");
    create_null_instance("frame");
    g_scene->lights.add("lamp");
  }

  static Instance &one() { return *find_instance("one"); }
};

// Makes vectors comparable in one check, with a readable failure. Six decimals are kept, so
// smaller differences go unseen.
std::string text(const QdVector &v) {
  return std::to_string(v.x) + ' ' + std::to_string(v.y) + ' ' + std::to_string(v.z);
}
// The answer when there is nothing to measure: minimum at the lowest float and maximum at the
// highest, a box that holds everything and not an inverted one.
const QdVector kLowest = {-FLT_MAX, -FLT_MAX, -FLT_MAX}, kHighest = {FLT_MAX, FLT_MAX, FLT_MAX};

TEST_F(EntityCommandsTest, ObjectSettingsAndInquiries) {
  QdVector minimum, maximum;
  // The starting values differ from the expected answers, so a count of 0 or a null name proves
  // that the inquiry has written it.
  QdInt children = 9, instances = 9, primitives = 9, index = 0;
  const char *child = "", *surface = "";
  QdToken opened = nullptr;
  QdMatrix matrix = {};
  Qv_Inquire_Object("cube", qk_boundingbox, &minimum, &maximum, CMDSEP, qk_numchildren, &children,
                    CMDSEP, qk_numinstances, &instances, CMDSEP, qk_numprimitives, &primitives,
                    CMDSEP, qk_childinstance, &index, &child, CMDSEP, qk_surfacelink, &surface,
                    CMDSEP, qk_opened, qk_enabled, &opened, CMDSEP, qk_matrix, &matrix, CMDEND);
  EXPECT_EQ(text(minimum), text({-1, -1, -1}));
  EXPECT_EQ(text(maximum), text({3, 1, 1}));
  EXPECT_EQ(children, 0);
  EXPECT_EQ(instances, 2);
  EXPECT_EQ(primitives, 3);
  // The cube has no children, so index 0 finds none and the name comes back null, without a
  // report.
  EXPECT_EQ(child, nullptr);
  EXPECT_EQ(surface, nullptr);
  EXPECT_EQ(opened, qk_on);
  EXPECT_EQ(matrix.m[2][2], 1);

  QdAxes axes = {kIdentity, 4, 1, 1, 0}, *stored = nullptr;
  const QdVector low = {-2, -2, -2}, high = {2, 2, 2};
  // Gives the matrix a shift that qk_resetmatrix below has to undo.
  find_object("cube")->matrix.m[3][0] = 8;
  // Keywords may be given as plain strings instead of tokens, even within the same list.
  Qv_Object("cube", qk_boundingbox, &low, &high, CMDSEP, "opened", "enabled", "off", CMDSEP,
            qk_localaxes, &axes, CMDSEP, qk_resetmatrix, CMDSEP, qk_converttoip, CMDEND);
  Qv_Inquire_Object("cube", qk_boundingbox, &minimum, &maximum, CMDSEP, qk_opened, qk_enabled,
                    &opened, CMDSEP, qk_localaxes, &stored, CMDSEP, qk_matrix, &matrix, CMDEND);
  EXPECT_EQ(text(maximum), text(high));
  EXPECT_EQ(opened, qk_off);
  EXPECT_EQ(stored->scale, 4);
  EXPECT_EQ(matrix.m[3][0], 0);

  Qv_Inquire_Object("holder", qk_boundingbox, &minimum, &maximum, CMDEND);
  EXPECT_EQ(text(minimum) + text(maximum), text(kLowest) + text(kHighest));
  EXPECT_EQ(reports(), "");

  // What came before a fault stays.
  Qv_Object("cube", qk_opened, qk_enabled, qk_on, CMDSEP, qk_radius, &index, CMDSEP, qk_boundingbox,
            &high, &low, CMDSEP, qk_opened, qk_enabled, qk_off, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN2 ERR_BB_MIN_MAX");
  // The unknown keyword costs only its own group, since the swapped corners after it are still
  // reported. That second fault ends the list, so the last group, which would switch opened off,
  // is not carried out.
  EXPECT_TRUE(find_object("cube")->opened);
  Qv_Object("cube", qk_converttoip, qk_on, CMDEND);
  Qv_Object("none", qk_opened, qk_enabled, qk_on, CMDEND);
  // The keyword takes no value, so anything but a separator or the end after it is a fault.
  Qv_Object("cube", qk_resetmatrix, qk_opened, CMDEND);
  EXPECT_EQ(reports(), "ERR_WRONG_TOKEN_2 ERR_FIND_OBJ ERR_CMDSEP_EXPECTED");
}

TEST_F(EntityCommandsTest, InstanceSettingsAndInquiries) {
  g_scene->change_bits = 0;
  Qv_Instance("one", qk_castsshadows, qk_enabled, qk_off, CMDSEP, qk_cullingoverride, qk_back,
              CMDEND);
  // Shadow casting and culling do not mark the scene as changed, while the hidden flag and its
  // inheritance in the next call do.
  EXPECT_EQ(g_scene->change_bits, 0u);
  Qv_Instance("one", qk_hidden, qk_enabled, qk_off, CMDSEP, qk_inherithiddenflag, qk_enabled, qk_on,
              CMDEND);
  EXPECT_EQ(g_scene->change_bits, Scene::kInstanceChanged);

  // Parent kind and name start out as non-null values, so the nulls checked below must come from
  // the inquiry: an instance without a parent answers null for both.
  QdToken casts = nullptr, shadowed = nullptr, hidden = nullptr, inherits = nullptr,
          culling = nullptr, parent_kind = qk_on;
  const char *master = nullptr, *parent = "";
  Qv_Inquire_Instance("one", qk_castsshadows, qk_enabled, &casts, CMDSEP, qk_shadowed, qk_enabled,
                      &shadowed, CMDSEP, qk_hidden, qk_enabled, &hidden, CMDSEP,
                      qk_inherithiddenflag, qk_enabled, &inherits, CMDSEP, qk_cullingoverride,
                      &culling, CMDSEP, qk_masterobject, &master, CMDSEP, qk_parent, &parent_kind,
                      &parent, CMDEND);
  EXPECT_EQ(casts, qk_off);
  EXPECT_EQ(shadowed, qk_on);
  EXPECT_EQ(hidden, qk_off);
  EXPECT_EQ(inherits, qk_on);
  EXPECT_EQ(culling, qk_back);
  EXPECT_STREQ(master, "cube");
  EXPECT_EQ(parent_kind, nullptr);
  EXPECT_EQ(parent, nullptr);

  attach_child(tok::OBJECT, "holder", "one");
  Qv_Inquire_Instance("one", qk_parent, &parent_kind, &parent, CMDEND);
  EXPECT_EQ(parent_kind, qk_object);
  EXPECT_STREQ(parent, "holder");
  EXPECT_EQ(reports(), "");
}

TEST_F(EntityCommandsTest, AutomaticMaps) {
  // Both bad resolutions lie outside the accepted range. The large one is 65536 + 2, which would
  // turn into a plausible 2 if it were cut to 16 bits before the check.
  const QdInt four = 4, one_pixel = 1, too_large = 65538, resolution = 128;
  const QdInt samples[] = {2, 3}, no_samples[] = {5, 0};
  const QdVector offset = {1, 2, 3};
  // The sub-keywords need no separators; a separator opens the next group of the instance.
  Qv_Instance("one", qk_autocubenvmap, qk_framecount, &four, qk_imageresolution, &resolution,
              qk_antialias, qk_oversample, samples, qk_enabled, qk_on, qk_originoffset, &offset,
              qk_useglobalvalues, qk_enabled, qk_off, qk_disabledinstance, "two", qk_add,
              qk_antialias, qk_enabled, qk_on, CMDSEP, qk_hidden, qk_enabled, qk_on, CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_TRUE(one().hidden);

  QdInt frames = 0, pixels = 0, over[2] = {}, disabled = 9;
  QdToken antialias = nullptr, global = nullptr, culling = nullptr;
  QdVector origin = {};
  // Cube map and reflection map keep separate lists: "two" was disabled for the cube map only, so
  // the reflection map answers 0. Culling was not set and answers off.
  Qv_Inquire_Instance("one", qk_autocubenvmap, qk_framecount, &frames, qk_imageresolution, &pixels,
                      qk_antialias, qk_enabled, &antialias, qk_oversample, over, qk_originoffset,
                      &origin, qk_useglobalvalues, qk_enabled, &global, qk_cullingoverride,
                      &culling, CMDSEP, qk_autoreflectmap, qk_disabledinstance, &disabled, CMDEND);
  EXPECT_EQ(frames, 4);
  EXPECT_EQ(pixels, 128);
  // Packs both factors into one number, 2 * 10 + 3, so swapped values would show as 32.
  EXPECT_EQ(over[0] * 10 + over[1], 23);
  EXPECT_EQ(antialias, qk_on);
  EXPECT_EQ(global, qk_off);
  EXPECT_EQ(culling, qk_off);
  EXPECT_EQ(text(origin), text(offset));
  EXPECT_EQ(disabled, 0);
  EXPECT_EQ(one().auto_cube_map.disabled_instances, std::vector{find_instance("two")});

  // Refused values leave the old ones, and the group goes on; what it says of itself ends it.
  Qv_Instance("one", qk_autocubenvmap, qk_imageresolution, &one_pixel, qk_imageresolution,
              &too_large, qk_antialias, qk_oversample, no_samples, qk_shadows, qk_enabled, qk_off,
              qk_disabledinstance, "one", qk_add, CMDSEP, qk_hidden, qk_enabled, qk_off, CMDEND);
  EXPECT_EQ(reports(), "ERR_ENVMAP_REZ ERR_ENVMAP_REZ ERR_AA_OSP ERR_ENVMAP_EQINSTADD");
  EXPECT_EQ(one().auto_cube_map.settings.image_resolution, 128);
  // The pair {5, 0} is refused as a whole; its valid first half must not replace the 2.
  EXPECT_EQ(one().auto_cube_map.settings.oversample_x, 2);
  EXPECT_FALSE(one().auto_cube_map.settings.shadows);
  // The first list had switched this on, so the group after the separator was carried out even
  // though the one before it ended in a fault.
  EXPECT_FALSE(one().hidden);
  // The reflection map does not accept this keyword, which the cube map does. Only the first 18
  // characters are compared, the length of that report name, so further reports may follow.
  Qv_Instance("one", qk_autoreflectmap, qk_originoffset, &offset, CMDEND);
  EXPECT_EQ(reports().substr(0, 18), "ERR_BAD_TOKEN_LIST");
}

TEST_F(EntityCommandsTest, LightOverrides) {
  // Switching on what is not off is nothing, even for a light that there is not.
  Qv_Instance("one", qk_lightoverride, "none", qk_diffuse, qk_enabled, qk_on, CMDEND);
  // Later settings in the list win: diffuse goes off and on again while specular stays off.
  // Illumination was not mentioned and reads as on.
  Qv_Instance("one", qk_lightoverride, "lamp", qk_diffuse, qk_enabled, qk_off, qk_specular,
              qk_enabled, qk_off, qk_diffuse, qk_enabled, qk_on, CMDEND);
  QdToken diffuse = nullptr, specular = nullptr, illumination = nullptr;
  Qv_Inquire_Instance("one", qk_lightoverride, "lamp", qk_diffuse, qk_enabled, &diffuse,
                      qk_specular, qk_enabled, &specular, qk_illumination, qk_enabled,
                      &illumination, CMDEND);
  EXPECT_EQ(diffuse, qk_on);
  EXPECT_EQ(specular, qk_off);
  EXPECT_EQ(illumination, qk_on);
  EXPECT_EQ(reports(), "");
  Qv_Instance("one", qk_lightoverride, "none", qk_diffuse, qk_enabled, qk_off, CMDEND);
  // The second instance has no override for the lamp, and the inquiry reports that instead of
  // answering with the usual on. Switching something off for a light that does not exist is
  // reported too.
  Qv_Inquire_Instance("two", qk_lightoverride, "lamp", qk_diffuse, qk_enabled, &diffuse, CMDEND);
  EXPECT_EQ(reports(), "ERR_FIND_LIGHT ERR_FIND_LIGHTOVERRIDE");
}

TEST_F(EntityCommandsTest, CopyRemoveRenameCompare) {
  const QdColor red = {1, 0.5f, 0.25f};
  QdColor copy = {};
  Qv_Copy(qk_color, &red, &copy, CMDEND);
  // The three channels are sums of powers of two, so 1.75 is exact and can be compared without a
  // tolerance.
  EXPECT_EQ(copy.r + copy.g + copy.b, 1.75f);
  Qv_Copy("instance", "one", "three", CMDEND);
  EXPECT_NE(g_scene->instances.find("three"), nullptr);
  Qv_Rename(qk_instance, "three", "four", CMDEND);
  EXPECT_NE(g_scene->instances.find("four"), nullptr);
  Qv_Remove(qk_instance, "four", CMDEND);
  EXPECT_EQ(g_scene->instances.find("four"), nullptr);
  EXPECT_EQ(reports(), "");

  // The 7 stands for untouched: comparing instances is refused and must not write a result.
  QdInt same = 7;
  // Seven faulty calls with one report each, in this order: no name, a kind that cannot be copied,
  // a list that does not end, a kind that cannot be removed, a lone quotation mark as name, and
  // kinds that cannot be renamed or compared.
  Qv_Copy(qk_instance, nullptr, "x", CMDEND);
  Qv_Copy(qk_group, "one", "x", CMDEND);
  Qv_Copy(qk_instance, "one", "x", qk_on);
  Qv_Remove(qk_children, "one", CMDEND);
  Qv_Remove(qk_instance, "\"", CMDEND);
  Qv_Rename(qk_color, "one", "x", CMDEND);
  Qv_Compare(qk_instance, "one", "two", &same, CMDEND);
  EXPECT_EQ(reports(),
            "ERR_BAD_PARAMS_PTR ERR_BAD_TOKEN ERR_CMDEND_EXPECTED2 ERR_BAD_TOKEN ERR_BAD_NAME2 "
            "ERR_BAD_TOKEN ERR_BAD_TOKEN");
  EXPECT_EQ(same, 7);
  Qv_Compare(qk_surface, "default", "none", &same, CMDEND);
  // A name that does not exist counts as different and gives 0.
  EXPECT_EQ(same, 0);
}

TEST_F(EntityCommandsTest, WorldspaceExtents) {
  QdVector minimum, maximum;
  // Leaves the corners in minimum and maximum as well as returning them as text, so the checks
  // below call it first and then read a single coordinate. Without an argument the keyword is
  // CMDEND and the list ends there at once.
  const auto extents = [&](QdToken keyword = CMDEND) {
    Qv_Compute_Worldspace_Extents(&minimum, &maximum, keyword, CMDEND);
    return text(minimum) + ", " + text(maximum);
  };
  const std::string nothing = text(kLowest) + ", " + text(kHighest);
  // The instances exist but none hangs below the world yet, so there is nothing to measure.
  EXPECT_EQ(extents(), nothing);

  attach_child(tok::INSTANCE, "world", "frame");
  attach_child(tok::INSTANCE, "frame", "one");
  attach_child(tok::INSTANCE, "frame", "two");
  // The frame shifts both cubes by 10 in x. The quarter turn makes the first one span -1 to 1 in x
  // and -1 to 3 in y; the second keeps its x from -1 to 3 and moves up by 5. Joined, x runs from 9
  // to 13, y reaches 3 and z starts at -1.
  make_translate_matrix(find_instance("frame")->matrix, {10, 0, 0}, false);
  make_rotate_matrix(one().matrix, tok::Z_AXIS, 90, false);
  make_translate_matrix(find_instance("two")->matrix, {0, 0, 5}, false);
  one().casts_shadows = false;
  EXPECT_NEAR((extents(), minimum.x), 9, 1e-5);
  EXPECT_NEAR(maximum.x, 13, 1e-5);
  EXPECT_NEAR(maximum.y, 3, 1e-5);
  EXPECT_EQ(minimum.z, -1);
  // The keyword leaves out instances that cast no shadows. The first cube drops out, and the
  // lowest z is that of the second, 5 - 1 = 4.
  EXPECT_EQ((extents(qk_excludensci), minimum.z), 4);

  find_instance("frame")->hidden = true;
  // A hidden parent hides only the children that inherit the flag, so the second cube still counts
  // until it is hidden itself.
  one().inherit_hidden = true;
  EXPECT_EQ((extents(), minimum.z), 4);
  find_instance("two")->hidden = true;
  EXPECT_EQ(extents(), nothing);
  EXPECT_EQ(reports(), "");

  // Marks the result to show that a call with a bad keyword leaves the corners alone.
  minimum.x = 77;
  Qv_Compute_Worldspace_Extents(&minimum, &maximum, qk_radius, CMDEND);
  Qv_Compute_Worldspace_Extents(&minimum, &maximum, "no keyword", CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN2 ERR_BAD_TOKEN");
  EXPECT_EQ(minimum.x, 77);
}

}  // namespace
