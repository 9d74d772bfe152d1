/*
 * Tests cameras from the commands that set and ask for them, through the scene that owns them, to
 * the scene files and listings that show them. The fixture reaches a camera's settings directly,
 * so a test can set what it needs without a command and check what a command really changed. Whole
 * cameras are compared by the bytes of the file that the scene writes. Refused values are checked
 * twice: by the label of the report and by what the camera holds afterwards. New cameras stand
 * beside the one named "default", which the tests expect to find in each scene.
 */
#include "render/camera_manipulation.h"

#include <cstring>
#include <fstream>
#include <functional>
#include <iterator>

#include "commands/entities.h"
#include "core/files.h"
#include "core/library.h"
#include "quivex/quivex.h"
#include "scene/bdf.h"
#include "scene/scene.h"
#include "support.h"

namespace qv {
namespace {

using Settings = Camera::Settings;

class CameraTest : public LibraryTest {
 protected:
  // The camera must exist, since the result of the search is not checked. The reference leads to
  // the scene's own settings, so writing to it changes the camera.
  static Settings &settings(const char *name) { return find_camera(name)->settings; }

  /// Writes the scene's cameras and answers the file's bytes.
  std::vector<unsigned char> write() {
    constexpr QdInt kCameras = 0x80;
    // Starts as a failure, so a command that never sets it is noticed.
    QdInt status = -1;
    // The mask limits the file to cameras. The question before overwriting is switched off,
    // because some tests write to the same path more than once.
    Qv_BDF_Write(path("scene.bdf").c_str(), &status, qk_selectmask, &kCameras, CMDSEP, qk_confirm,
                 qk_overwrites, qk_enabled, qk_off, CMDEND);
    EXPECT_EQ(status, 0);
    std::ifstream file(path("scene.bdf"), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  QdInt read() {
    QdInt status = -1;
    Qv_BDF_Read(path("scene.bdf").c_str(), &status, CMDEND);
    return status;
  }
  /// Reads one camera block with the packets that `write` puts into it.
  bool read_block(const std::function<void(BdfWriter &)> &write, int minor_version = 9) {
    // Opened for both writing and reading, since the block is read back through the same stream.
    const File stream(std::fopen(path("block").c_str(), "w+b"));
    BdfWriter writer(stream.get());
    {
      // The inner scope writes the end of the block before the stream is rewound.
      const BdfWriter::Block block(writer, 1026);
      write(writer);
    }
    // Between writing and reading, a C stream must be flushed or repositioned. This does it and
    // goes back to the first byte.
    std::rewind(stream.get());
    std::vector<unsigned char> bytes;
    EXPECT_TRUE(read_whole_file(stream.get(), bytes));
    BdfReader file(bytes, "block");
    // Set before the block is read, because the length of some packets depends on the version.
    file.minor_version = minor_version;
    BdfReader::Header header;
    // The camera reader expects the block's header to be taken already.
    return file.read_header(header) && read_bdf_camera(file, {});
  }
};

// --- the commands -------------------------------------------------------------------------------

TEST_F(CameraTest, AnswersWhatWasSet) {
  // Values that differ from each other and from the defaults, so that an answer in the wrong place
  // would show.
  const QdFloat clipping[] = {1, 50}, window[] = {4, 3}, offset[] = {0.5f, -0.5f};
  const QdFloat focal_length = 2, form = 1.5f, pixel_aspect = 1.1f, twist = 30;
  const QdInt resolution[] = {320, 200};
  const QdVector from = {1, 2, 3}, at = {4, 5, 6}, up = {0, 0, 1}, origin = {0, 1, 0},
                 x_point = {0, 2, 0}, y_point = {0, 1, 1};
  // The mirror plane is attached to this instance by name, so it must be there before the command.
  create_null_instance("pool");
  // CMDSEP ends each option. The parts of the invert option follow one another without it, because
  // they belong to one option.
  Qv_Camera("c", qk_active, CMDSEP, qk_bdfoverwrite, qk_enabled, qk_on, CMDSEP, qk_bdfsave,
            qk_enabled, qk_off, CMDSEP, qk_clipping, clipping, CMDSEP, qk_focallength,
            &focal_length, CMDSEP, qk_formaspectratio, &form, CMDSEP, qk_formmappingtype, qk_type5,
            CMDSEP, qk_invert, qk_enabled, qk_on, qk_origin, &origin, qk_xpoint, &x_point,
            qk_ypoint, &y_point, qk_attach, qk_instance, "pool", CMDSEP, qk_lookfrom, &from, CMDSEP,
            qk_lookat, &at, CMDSEP, qk_lookup, &up, CMDSEP, qk_paroverride, &pixel_aspect, CMDSEP,
            qk_projection, qk_orthographic, CMDSEP, qk_resolutionoverride, resolution, CMDSEP,
            qk_subpixeloffset, offset, CMDSEP, qk_twist, &twist, CMDSEP, qk_window, window, CMDEND);
  EXPECT_EQ(reports(), "");

  // One place for each answer, cleared first, so that an answer that is never given does not pass
  // for the value that was set.
  struct {
    QdInt active, resolution[2];
    QdToken overwrite, save, form_type, enabled, carrier_kind, projection;
    const char *carrier;
    QdFloat clipping[2], focal_length, form, pixel_aspect, offset[2], twist, window[2];
    QdVector from, at, up, origin, x_point, y_point;
  } out = {};
  // Asks with the same keywords in the same order, but passes the address of a place where the
  // setting command passes a value.
  Qv_Inquire_Camera(
      "c", qk_active, &out.active, CMDSEP, qk_bdfoverwrite, qk_enabled, &out.overwrite, CMDSEP,
      qk_bdfsave, qk_enabled, &out.save, CMDSEP, qk_clipping, out.clipping, CMDSEP, qk_focallength,
      &out.focal_length, CMDSEP, qk_formaspectratio, &out.form, CMDSEP, qk_formmappingtype,
      &out.form_type, CMDSEP, qk_invert, qk_enabled, &out.enabled, qk_origin, &out.origin,
      qk_xpoint, &out.x_point, qk_ypoint, &out.y_point, qk_attach, &out.carrier_kind, &out.carrier,
      CMDSEP, qk_lookfrom, &out.from, CMDSEP, qk_lookat, &out.at, CMDSEP, qk_lookup, &out.up,
      CMDSEP, qk_paroverride, &out.pixel_aspect, CMDSEP, qk_projection, &out.projection, CMDSEP,
      qk_resolutionoverride, out.resolution, CMDSEP, qk_subpixeloffset, out.offset, CMDSEP,
      qk_twist, &out.twist, CMDSEP, qk_window, out.window, CMDEND);
  EXPECT_EQ(reports(), "");
  // Compares all bytes of two objects. Arrays come in by reference, so `sizeof` covers all their
  // elements and not just a pointer.
  const auto same = [](const auto &a, const auto &b) { return std::memcmp(&a, &b, sizeof a) == 0; };
  EXPECT_EQ(out.active, 1);
  EXPECT_EQ(out.overwrite, qk_on);
  EXPECT_EQ(out.save, qk_off);
  EXPECT_EQ(out.form_type, qk_type5);
  EXPECT_EQ(out.enabled, qk_on);
  EXPECT_EQ(out.carrier_kind, qk_instance);
  EXPECT_STREQ(out.carrier, "pool");
  EXPECT_EQ(out.projection, qk_orthographic);
  EXPECT_EQ(out.focal_length, focal_length);
  EXPECT_EQ(out.form, form);
  EXPECT_EQ(out.pixel_aspect, pixel_aspect);
  EXPECT_EQ(out.twist, twist);
  EXPECT_TRUE(same(out.clipping, clipping) && same(out.window, window));
  EXPECT_TRUE(same(out.offset, offset) && same(out.resolution, resolution));
  EXPECT_TRUE(same(out.from, from) && same(out.at, at) && same(out.up, up));
  EXPECT_TRUE(same(out.origin, origin) && same(out.x_point, x_point) && same(out.y_point, y_point));

  const char *active = nullptr;
  Qv_Inquire_Active_Camera(&active);
  EXPECT_STREQ(active, "c");
  // The resolution override of the active camera reaches the render state as well.
  EXPECT_EQ(g_render_state.x_resolution, 320);
}

TEST_F(CameraTest, ANewCameraHasDefaultsAndIsNotActive) {
  Qv_Camera("c", CMDEND);
  EXPECT_EQ(g_scene->active_camera, find_camera("default"));
  // Filled with 9, so the 0 below must have come from the answer.
  QdFloat offset[] = {9, 9};
  Qv_Inquire_Camera("c", qk_subpixeloffset, offset, CMDEND);
  EXPECT_EQ(offset[0], 0);
  // The jitter is optional in the settings, yet its defaults are in place once a part of it has
  // been asked for.
  EXPECT_EQ(settings("c").drt->fstop, 8);
  // Switching the mirror on without points gives it the default plane, whose y point is one unit
  // up.
  Qv_Camera("c", qk_invert, qk_enabled, qk_on, CMDEND);
  EXPECT_TRUE(settings("c").invert->enabled);
  EXPECT_EQ(settings("c").invert->y_point.y, 1);
  Qv_Inquire_Camera("none", qk_subpixeloffset, offset, CMDEND);
  EXPECT_EQ(reports(), "ERR_CAMERA_NOT_FOUND");
}

TEST_F(CameraTest, RefusedValues) {
  // Each value breaks one rule: near behind far, near too close to the eye, a width of 0. The
  // resolutions below fail at one pixel, at a height of 0 and at 65537.
  const QdFloat crossed[] = {5, 1}, near[] = {1e-6f, 1}, thin[] = {0, 10}, zero = 0,
                fine[] = {1, 2}, half_turn = 180;
  const QdVector tiny = {0, 1e-7f, 0}, origin = {0, 0, 0}, slanted = {1, 0.05f, 0};
  const QdInt single[] = {1, 1}, half[] = {640, 0}, huge[] = {640, 65537};
  const struct {
    QdToken keyword;
    const void *value;
    const char *label;
    // True if the refusal ends the whole command, so that the options after it are not carried
    // out. Otherwise only the refused option is skipped.
    bool ends;
  } cases[] = {
      {qk_clipping, crossed, "ERR_HITH_YON", false},
      {qk_clipping, near, "ERR_HITHER_TOOSMALL", false},
      {qk_lookup, &tiny, "ERR_BAD_LOOKUP_VEC", false},
      {qk_resolutionoverride, single, "ERR_SCR_REZ", false},
      {qk_resolutionoverride, half, "ERR_SCR_REZ", false},
      {qk_resolutionoverride, huge, "ERR_SCR_REZ", false},
      {qk_focallength, &zero, "ERR_BAD_DISTANCE", true},
      {qk_formaspectratio, &zero, "ERR_FORM_AR_NZ", true},
      {qk_window, thin, "ERR_WINDOW_WIDTH", true},
      {qk_radius, &zero, "ERR_BAD_TOKEN2", false},
  };
  Qv_Camera("c", CMDEND);
  // The state that each refused command must leave behind, taken as the bytes of a file.
  const auto before = write();
  QdFloat twist = 0;
  for (const auto &c : cases) {
    // A new number for each case, so a twist that is found afterwards can only come from this
    // command.
    ++twist;
    // The refused option stands between two sound ones. The twist after it shows whether the
    // command went on.
    Qv_Camera("c", qk_subpixeloffset, fine, CMDSEP, c.keyword, c.value, CMDSEP, qk_twist, &twist,
              CMDEND);
    EXPECT_EQ(reports(), c.label);
    EXPECT_EQ(settings("c").twist == twist, !c.ends) << c.label;
    // Takes back the two sound options. Any difference from the first file that is left must come
    // from the refused value.
    settings("c").twist = 0;
    settings("c").drt.reset();
    EXPECT_EQ(write(), before) << c.label;
  }

  // The x point is the same as the origin, which leaves the plane without an x axis. The twist
  // before it in the command is kept all the same, as the last check of this group shows.
  Qv_Camera("c", qk_twist, &twist, CMDSEP, qk_invert, qk_xpoint, &origin, CMDEND);
  EXPECT_EQ(reports(), "ERR_INVERT_CAM_ORIGIN");
  // Against the default x axis (1, 0, 0) the vector (1, 0.05, 0) is turned by less than 3 degrees,
  // too little to span a plane.
  Qv_Camera("c", qk_invert, qk_ypoint, &slanted, CMDEND);
  EXPECT_EQ(reports(), "ERR_INVERT_CAM_ANGLE");
  Qv_Camera("c", qk_invert, qk_attach, qk_object, "none", CMDEND);
  EXPECT_EQ(reports(), "ERR_FIND_OBJ");
  // Three refused commands have not left even a switched-off mirror behind.
  EXPECT_FALSE(settings("c").invert);
  EXPECT_EQ(settings("c").twist, twist);

  // What the camera has of jitter changes at once, the rest when the command is complete.
  const auto old_twist = settings("c").twist;
  // The jitter must exist before this command, so that the change of its offset can be seen.
  settings("c").drt.emplace();
  Qv_Camera("c", qk_subpixeloffset, fine, CMDSEP, qk_twist, &half_turn, CMDSEP, qk_window, thin,
            CMDEND);
  EXPECT_EQ(reports(), "ERR_WINDOW_WIDTH");
  // The offset has its new value although the command failed, while the twist of the same command
  // is lost.
  EXPECT_EQ(settings("c").drt->subpixel_x, fine[0]);
  EXPECT_EQ(settings("c").twist, old_twist);

  // A command that ends early makes no camera.
  Qv_Camera("new", qk_twist, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_PARAMS_FLOATPTR");
  EXPECT_FALSE(g_scene->cameras.find("new"));
}

TEST_F(CameraTest, ABadEyeFallsBack) {
  const QdVector from = {1, 2, 3}, at = {10, 10, 10};
  const QdFloat twist = 5;
  // The point is just where the eye of a new camera stands, (10, 10, 10). Without a direction
  // between them the point goes back to the origin, but the twist of the same command is kept.
  Qv_Camera("c", qk_lookat, &at, CMDSEP, qk_twist, &twist, CMDEND);
  EXPECT_EQ(settings("c").look_at.x, 0);
  // The eye moves first, so the next command puts the point on the new place of the eye.
  Qv_Camera("c", qk_lookfrom, &from, CMDEND);
  Qv_Camera("c", qk_lookat, &from, CMDEND);
  EXPECT_EQ(reports(), "ERR_EYE2CLOSE2COE_2 ERR_EYE2CLOSE2COE_2");
  EXPECT_EQ(settings("c").look_from.x, 1);
  EXPECT_EQ(settings("c").look_at.x, 0);
  EXPECT_EQ(settings("c").twist, 5);
}

// --- cameras of the scene -----------------------------------------------------------------------

TEST_F(CameraTest, CopiesAndDeletes) {
  Settings &original = settings("default");
  original.viewport = {.right = 0.5f};
  copy_camera("default", "copy");
  // Changes the copy alone. The original must keep its 0.5, so the optional viewport cannot be
  // shared.
  settings("copy").viewport->right = 0.25f;
  EXPECT_EQ(original.viewport->right, 0.5f);
  // Copying to a name that exists replaces that camera's settings.
  copy_camera("default", "copy");
  EXPECT_EQ(settings("copy").viewport->right, 0.5f);
  // A camera cannot be copied to itself, and the next line names a source that does not exist.
  // Each gives its own report.
  copy_camera("copy", "copy");
  copy_camera("none", "copy");
  EXPECT_EQ(reports(), "ERR_COPY_CAMERA ERR_FIND_CAMERA");

  Light &light = g_scene->lights.add("sun");
  // The shadow map only points to the camera. When the camera goes, the pointer must be cleared,
  // or it would lead to freed memory.
  light.shadow_maps.emplace_back().camera = find_camera("copy");
  settings("copy").resolution_override_x = settings("copy").resolution_override_y = 99;
  // Makes the camera active, so that its removal also has to find another active camera and give
  // up the resolution of 99.
  Qv_Camera("copy", qk_active, CMDEND);
  EXPECT_EQ(g_render_state.x_resolution, 99);
  remove_any(tok::CAMERA, "copy");
  EXPECT_NE(g_render_state.x_resolution, 99);
  EXPECT_EQ(g_scene->active_camera, find_camera("default"));
  EXPECT_EQ(light.shadow_maps.front().camera, nullptr);
  // The default camera cannot be deleted, so there is one to fall back on.
  delete_camera("default");
  EXPECT_EQ(reports(), "ERR_RM_DEF_CAMERA");
  EXPECT_EQ(g_scene->cameras.size(), 1u);
}

TEST_F(CameraTest, FitsTheWindowToTheImage) {
  Settings camera;
  // The height stays at its default of 10, so the window is twice as wide as it is high. For a
  // square image TYPE4 doubles y and TYPE5 halves x. For an image aspect of 4, which is twice that
  // of the window, TYPE4 doubles x and TYPE5 halves y. TYPE3 leaves both at 1.
  camera.window_width = 20;
  const auto scale = [&](Code type, float image_aspect) {
    camera.form_mapping_type = type;
    const FormScale s = compute_camera_form_scale(camera, image_aspect);
    return std::pair(s.x, s.y);
  };
  EXPECT_EQ(scale(tok::TYPE4, 1), std::pair(1.0f, 2.0f));
  EXPECT_EQ(scale(tok::TYPE5, 1), std::pair(0.5f, 1.0f));
  EXPECT_EQ(scale(tok::TYPE4, 4), std::pair(2.0f, 1.0f));
  EXPECT_EQ(scale(tok::TYPE5, 4), std::pair(1.0f, 0.5f));
  EXPECT_EQ(scale(tok::TYPE3, 4), std::pair(1.0f, 1.0f));
}

// --- what scripts set ---------------------------------------------------------------------------

TEST_F(CameraTest, WindowValues) {
  // WINDOW takes a width and perhaps a height. WINDOW2 takes an angle and perhaps an aspect: 90
  // degrees at the distance 10 give 2 * 10 * tan(45) = 20 for the width, and an aspect of 2 halves
  // that for the height. An angle of 180 is held at 179, which gives 2291.77. A third value makes
  // WINDOW change nothing, while WINDOW2 reports it and uses the first two.
  const struct {
    Code kind;
    std::vector<float> values;
    float width, height;  ///< from a window of 10 by 10 at the distance 10
    const char *label;
  } cases[] = {
      {tok::WINDOW, {4}, 4, 10, ""},
      {tok::WINDOW, {4, 3}, 4, 3, ""},
      {tok::WINDOW, {4, 3, 2}, 10, 10, "ERR_WIND_NUM_PARAMS"},
      {tok::WINDOW, {4, 0}, 10, 10, "ERR_WIND_WH_SMALL"},
      {tok::WINDOW, {4, -1}, 10, 10, "ERR_WIND_PARAM_POS"},
      {tok::WINDOW2, {90}, 20, 20, ""},
      {tok::WINDOW2, {90, 2}, 20, 10, ""},
      {tok::WINDOW2, {90, 2, 7}, 20, 10, "ERR_WIND2_NUM_ARGS"},
      {tok::WINDOW2, {180}, 2291.7726f, 2291.7726f, ""},
      {tok::WINDOW2, {0}, 10, 10, "ERR_WIND_TOO_SMALL"},
      {tok::WINDOW2, {90, 0}, 10, 10, "ERR_WIND_TOO_SMALL"},
  };
  for (const auto &c : cases) {
    // Fresh settings for each case, so no case builds on the window of another.
    Settings camera;
    change_window_values(camera, c.kind, c.values);
    // The tolerance grows with the expected value, since the results go from 3 to more than 2000.
    EXPECT_NEAR(camera.window_width, c.width, c.width * 1e-5f);
    EXPECT_NEAR(camera.window_height, c.height, c.height * 1e-5f);
    EXPECT_EQ(reports(), c.label);
  }
}

TEST_F(CameraTest, JitterAndViewportValues) {
  Settings camera;
  // The values are the pixel offset, the lens offset, the focal distance, the fstop and one too
  // many. The lens offset of 1.5 becomes 0 and the distance of -1 becomes 1, and neither is
  // reported. Only the seventh value is.
  change_jitter(camera, std::vector{1.0f, 2.0f, 1.5f, -0.5f, -1.0f, 4.0f, 7.0f});
  EXPECT_EQ(reports(), "ERR_EXTRA_DRTPARAMS");
  const CameraJitter &drt = *camera.drt;
  EXPECT_EQ(drt.subpixel_y, 2);
  EXPECT_EQ(drt.lens_x, 0);
  EXPECT_EQ(drt.lens_y, -0.5f);
  EXPECT_EQ(drt.focal_distance, 1);
  EXPECT_EQ(drt.fstop, 4);

  // The right edge is the same as the left one, and in the next line the upper edge is below the
  // lower one. Either way no viewport is set.
  EXPECT_FALSE(set_camera_viewport(camera, {0.5f, 0, 0.5f, 1}));
  EXPECT_FALSE(set_camera_viewport(camera, {0, 0.5f, 1, 0.2f}));
  EXPECT_EQ(reports(), "ERR_VIEWP_UPPER_X ERR_VIEWP_UPPER_Y");
  EXPECT_FALSE(camera.viewport);
}

// --- scene files --------------------------------------------------------------------------------

TEST_F(CameraTest, ReadingAndWritingAgainGivesTheSameBytes) {
  // The cameras below point to these, and a file keeps only their names.
  for (const char *name : {"cart", "pool"}) create_null_instance(name);
  create_null_object("floor");
  Qv_Camera("c", qk_active, CMDEND);
  Settings &c = settings("c");
  c.attached_instance = find_instance("cart");
  c.projection = tok::ORTHOGRAPHIC;
  c.form_mapping_type = tok::TYPE5;
  c.resolution_override_x = 300;
  c.resolution_override_y = 200;
  c.look_at = {0.1f, 0.2f, 0.3f};
  // Has to come through the file like the other settings.
  c.reserved_a = 3;
  c.viewport = {0.1f, 0.2f, 0.8f, 0.9f};
  c.drt = {1, 2, 3, 4, 0.5f, -0.5f, 7, 8};
  c.invert = {.enabled = true, .origin = {0, 0, 1}, .attached_to = find_instance("pool")};
  // The copy differs in what its mirror hangs on, an object here and an instance in "c", so both
  // kinds are written.
  copy_camera("c", "on an object");
  settings("on an object").invert->attached_to = find_object("floor");
  copy_camera("c", "not saved");
  // Keeps this camera out of the file. Of four cameras three are read back.
  settings("not saved").bdf_save = false;
  const auto first = write();

  // The new scene gets instances and an object of the same names before the file is read, so that
  // the attachments can be found.
  add_scene();
  for (const char *name : {"cart", "pool"}) create_null_instance(name);
  create_null_object("floor");
  EXPECT_EQ(read(), 0);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(g_scene->cameras.size(), 3u);
  // If a setting were lost or changed on the way, the second file would differ from the first.
  EXPECT_EQ(write(), first);

  // Names that are taken get a number, "default" is replaced.
  EXPECT_EQ(read(), 0);
  // The three cameras grow by two only, because "default" takes no second place.
  EXPECT_EQ(g_scene->cameras.size(), 5u);
  // The file marks its "c" as active, and that is now the camera with the new name.
  EXPECT_EQ(g_scene->active_camera->name, "c#2");
  EXPECT_EQ(settings("c#2").attached_instance, find_instance("cart"));
  EXPECT_EQ(reports(), "");
}

TEST_F(CameraTest, UnsoundFileValuesGiveWay) {
  // Each packet is well formed but holds a value that cannot be used, so the block is read to its
  // end and the defaults step in. The eye is put on the point it looks at, which is found only
  // after the packets are read. Its label is therefore the last one.
  EXPECT_TRUE(read_block([](BdfWriter &file) {
    file.string(16, "c");
    file.floats(2111, 0);
    file.floats(2113, NAN);
    file.shorts(2106, 7);
    file.vertex(2107, {0, 0, 0});
    file.floats(2114, 20);
    file.floats(2115, 10);
    file.floats(2118, 0, 1, 1, 0);
    file.floats(2119, 1, 2, 9, 0, -1, 4, 5, 6);
    const BdfWriter::Block mirror(file, 1028);
    // A mirror whose only packet makes its plane unusable, so the camera ends up without one.
    file.vertex(2121, {0, 0, 0});
  }));
  EXPECT_EQ(reports(),
            "ERR_BDF_VALUE ERR_BDF_VALUE ERR_BDF_VALUE ERR_VIEWP_UPPER_Y ERR_INVERT_CAM_ORIGIN "
            "ERR_BDF_VALUE ERR_EYE2CLOSE2COE_2");
  const Settings &c = settings("c");
  EXPECT_EQ(c.window_width, 10);
  EXPECT_EQ(c.window_distance, 10);
  EXPECT_EQ(c.form_mapping_type, tok::TYPE3);
  EXPECT_EQ(c.look_from.x, 10);
  EXPECT_LT(c.hither, c.yon);
  EXPECT_FALSE(c.viewport);
  EXPECT_FALSE(c.invert);
  // The 9 in the jitter packet gives way to 0 without a label, while the numbers after it keep
  // their places.
  EXPECT_EQ(c.drt->lens_x, 0);
  EXPECT_EQ(c.drt->window_y, 6);

  // A block without a name gives a report and no camera: the scene still has "default" and "c".
  EXPECT_TRUE(read_block([](BdfWriter &file) { file.floats(2110, 5); }));
  EXPECT_EQ(reports(), "ERR_BDF_VALUE");
  EXPECT_EQ(g_scene->cameras.size(), 2u);
}

TEST_F(CameraTest, OldFilesHaveNoWindowOffset) {
  // Six numbers of jitter, where newer files have eight. The last two would be the window offset.
  const auto block = [](BdfWriter &file) {
    file.shorts(2343, 1);
    file.string(16, "default");
    file.floats(2119, 1, 2, 0.5f, 0, 3, 4);
  };
  // At version 3 six numbers are the full packet and the window offset stays 0. At version 4 the
  // same bytes are too short, and the reading fails.
  EXPECT_TRUE(read_block(block, 3));
  EXPECT_EQ(settings("default").drt->focal_distance, 3);
  EXPECT_EQ(settings("default").drt->window_x, 0);
  EXPECT_FALSE(read_block(block, 4));
  EXPECT_EQ(reports(), "ERR_BDF_BADCNT");
}

// --- listings -----------------------------------------------------------------------------------

TEST_F(CameraTest, Lists) {
  testing::internal::CaptureStdout();
  list_cameras("default");
  // The listing goes through C's buffered output, so what is still in the buffer is pushed out
  // before the capture ends.
  std::fflush(stdout);
  const std::string text = testing::internal::GetCapturedStdout();
  // The complete listing of a camera with nothing but defaults. The angle comes from the window: 2
  // * atan(5 / 10) is 53.1301 degrees for a width of 10 at the distance 10.
  EXPECT_EQ(text,
            "camera \"default\":     --->>> Currently Active Camera <<<---\n"
            "\tCamera is not attached to any instance.\n"
            "\tBDF overwrite flag is off\n"
            "\tBDF save flag is on\n"
            "\tClipping planes: near (hither) = 0.1, far (yon) = 100000\n"
            "\tDistance to projection window = 10\n"
            "\tCurrent 'drtparams' values: None currently specified.\n"
            "\tEye look_from is: (10 10 10)\n"
            "\tEye look_at is: (0 0 0)\n"
            "\tEye look_up direction is: (0 1 0)\n"
            "\tForm aspect ratio is 1\n"
            "\tForm mapping type is Type3\n"
            "\t'Invert' option is not enabled.\n"
            "\tPixel aspect ratio is determined by the output driver\n"
            "\tProjection type is Perspective\n"
            "\tScreen resolution is determined by 'option resolution' command\n"
            "\tTwist angle is 0.00 degrees\n"
            "\tLower left viewport corner (ndc) is (0,0).\n"
            "\t\tUpper right viewport corner (ndc) is (1,1).\n"
            "\tWindow values: width = 10, height = 10\n"
            "\tWindow2 values: Fov (degrees) = 53.1301, frame aspect ratio = 1\n");
}

TEST_F(CameraTest, ListsWhatItHasBesides) {
  create_null_instance("cart");
  create_null_object("floor");
  Settings &c = settings("default");
  c.attached_instance = find_instance("cart");
  // The fstop of 4 makes the lens diameter in the listing 10 / 4 = 2.5, from the default window
  // distance.
  c.drt = {1, 2, 3, 4, 0.5f, -0.5f, 7, 4};
  c.invert = {.enabled = true, .origin = {0, 0, 1.5f}, .attached_to = find_object("floor")};
  c.pixel_aspect_override = 1.5f;
  c.resolution_override_x = 300;
  c.resolution_override_y = 200;
  c.viewport = {0.25f, 0, 0.5f, 1};
  testing::internal::CaptureStdout();
  list_cameras("default");
  std::fflush(stdout);
  const std::string text = testing::internal::GetCapturedStdout();
  // Each part is one piece of text, made of literals without commas between them, so the lines in
  // it must follow one another in the listing. The parts themselves are searched for separately.
  for (const char *part :
       {"\tCamera is attached to instance \"cart\".\n"
        "\t   (Note: eye vectors relative to instance's coordinate system!)\n",
        "\tCurrent 'drtparams' values:\n"
        "\t\tSub-pixel window offset # 1 (in pixels) = (1,2)\n"
        "\t\tSub-pixel window offset # 2 (in eye-space on projection plane) = (3,4)\n"
        "\t\tLens world-space offset = (0.5,-0.5)\n"
        "\t\tFocal distance = 7\n"
        "\t\tCamera fstop = 4\n"
        "\t\t(Current lens diameter (window distance / fstop) = 2.5)\n",
        "\t'Invert' option is on. Current parameters are:\n"
        "\t\tOrigin = (0.00 0.00 1.50).\n"
        "\t\tX axis = (1.00 0.00 0.00).\n"
        "\t\tY axis = (0.00 1.00 0.00).\n"
        "\t\tPlane is attached to Object \"floor\".\n"
        "\tPixel aspect ratio override value is 1.5\n",
        "\n\tScreen resolution override for window is 300 by 200\n",
        "\tLower left viewport corner (ndc) is (0.25, 0).\n"
        "\t\tUpper right viewport corner (ndc) is (0.5, 1).\n"}) {
    // Prints the missing part together with the whole listing when it fails.
    EXPECT_NE(text.find(part), std::string::npos) << part << text;
  }
}

}  // namespace
}  // namespace qv
