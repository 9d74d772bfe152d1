// The output-device layer: what reaches a driver, and in which order and size.
#include "image/device.h"

#include "core/files.h"
#include "core/library.h"
#include "core/tokens.h"
#include "image/driver_commands.h"
#include "render/pass.h"
#include "support.h"

namespace {

using qv::g_scene;
namespace tok = qv::tok;

// One scanline as the driver received it. The pixels are copied out of the line, and a constant
// row holds a single colour and alpha whatever its count says.
struct Row {
  int row, count, constant;
  std::vector<QdColor> colours;
  std::vector<float> alphas;
};

/// What the host's driver answers and what it has seen.
struct Host {
  // A resolution of -1 states no wish, so the size set in the scene stands. The last value is the
  // origin mode, which decides the direction in which rows are numbered.
  QvOdConfig config = {-1, -1, 1, 0, 0, 0};
  std::string calls;
  std::vector<Row> rows;
  bool refuses = false;
};
Host g_host;

QdShort initialize(QvRenderState *) {
  g_host.calls += "initialize ";
  // The call gets the address of a copy, so the configuration a test has set stays as it is
  // whatever happens to the struct.
  QvOdConfig config = g_host.config;
  Qv_Notify_Of_OD_Config_Change(&config);
  return 0;
}
QdShort close(QvRenderState *) {
  g_host.calls += "close ";
  return 0;
}
QdShort flush(QvRenderState *) {
  g_host.calls += "flush ";
  return 0;
}
QdShort refuse(QvRenderState *) {
  return 1;
}
QdShort take_row(QvRenderState *, const QvScanlineInfo *line) {
  // A constant row is read as one pixel, since its count tells how far the colour extends and not
  // how many entries to copy.
  const int stored = line->constant ? 1 : line->count;
  g_host.rows.push_back({line->row,
                         line->count,
                         line->constant,
                         {line->colour_line, line->colour_line + stored},
                         {line->alpha_line, line->alpha_line + stored}});
  // A nonzero result tells the library that the driver failed, as in refuse above.
  return g_host.refuses;
}
QdShort take_pixels(QvRenderState *, QdInt x, QdInt row, QdInt count, QdInt) {
  g_host.calls += std::to_string(x) + "," + std::to_string(row) + "x" + std::to_string(count) + " ";
  return 0;
}

class DeviceTest : public LibraryTest {
 protected:
  DeviceTest() {
    // The driver functions are plain functions that share g_host, so it has to be reset before
    // each test or rows and calls of the previous one would be counted again.
    g_host = {};
    Qv_Output_Driver("screen", qk_userdefined, "host", qk_od_fn_close, close, qk_od_fn_initialize,
                     initialize, qk_od_fn_flush, flush, qk_od_fn_outputscanline, take_row, CMDEND);
    set_size(4, 3);
  }
  // Closing here is harmless for tests that have closed the device themselves, because a second
  // close does not reach the driver.
  ~DeviceTest() override { qv::close_output_device(); }

  static void set_size(int width, int height) {
    g_scene->opt.resolution_x = static_cast<int16_t>(width);
    g_scene->opt.resolution_y = static_cast<int16_t>(height);
  }
  static bool open() {
    // The output size is settled before the device opens; put_out later reads the same size to
    // make its row.
    qv::init_output_resolution();
    return qv::open_output_device(g_scene->opt, qv::SizeRules::of_scene());
  }
  /// A row of one colour.
  static void put_out(int row) {
    qv::ImageRow pixels(qv::output_size().width);
    pixels.constant = true;
    qv::output_row(row, pixels);
  }
};

// Colours are already multiplied by their alpha, so the background is added with weight 1 - alpha:
// red 0.2 at alpha 0.25 stays 0.2 and gains 0.75 of the blue. The empty pixel becomes full blue
// but keeps alpha 0. A null line stands for background only and arrives as one constant row of 4
// pixels.
TEST_F(DeviceTest, RowsLieOverTheBackground) {
  g_scene->opt.background.colour = {0, 0, 1, 1};
  qv::RenderPass pass{qv::PassRequest()};
  ASSERT_TRUE(pass.open());
  const QvRgba line[] = {{0.2f, 0, 0, 0.25f}, {1, 0, 0, 1}, {0, 0, 0, 0}, {0, 1, 0, 1}};
  pass.put_out(0, 0, line);
  pass.put_out(2, 2, nullptr);
  ASSERT_EQ(g_host.rows.size(), 2u);

  const Row &row = g_host.rows[0];
  // With origin 0 the numbering is turned round: in an image 3 rows high, output row 0 is row 2 of
  // the device and output row 2 is row 0.
  EXPECT_EQ(row.row, 2);
  EXPECT_FLOAT_EQ(row.colours[0].r, 0.2f);
  EXPECT_FLOAT_EQ(row.colours[0].b, 0.75f);
  EXPECT_FLOAT_EQ(row.alphas[0], 0.25f);
  EXPECT_EQ(row.colours[1].b, 0);
  EXPECT_EQ(row.colours[2].b, 1);
  EXPECT_EQ(row.alphas[2], 0);

  EXPECT_EQ(g_host.rows[1].row, 0);
  EXPECT_EQ(g_host.rows[1].constant, 1);
  EXPECT_EQ(g_host.rows[1].count, 4);
  pass.abort();
}

TEST_F(DeviceTest, RowsAreCountedAndClippedAsTheDeviceSays) {
  // The image is 4 by 3. A device of -1 by -1 takes that size, so origin 0 gives rows 2, 1, 0 and
  // origin 1 gives 0, 1, 2. On 9 rows with origin 1 the image lies at the far end, from 9 - 3 = 6
  // to 8. A 2 by 2 device gets 2 pixels of each row, and one of the three rows is dropped.
  const struct {
    int width, height, origin;
    std::vector<int> rows;  // of the output rows 0, 1 and 2
    int count;
  } kCases[] = {
      {-1, -1, 0, {2, 1, 0}, 4}, {-1, -1, 1, {0, 1, 2}, 4}, {9, 9, 1, {6, 7, 8}, 4},
      {2, 2, 0, {1, 0}, 2},      {2, 2, 1, {0, 1}, 2},
  };
  for (const auto &test : kCases) {
    SCOPED_TRACE(testing::Message() << test.width << " origin " << test.origin);
    g_host = {};
    g_host.config = {test.width, test.height, 1, 0, 0, test.origin};
    ASSERT_TRUE(open());
    for (int row = 0; row < 3; ++row) put_out(row);
    std::vector<int> rows;
    for (const Row &row : g_host.rows) rows.push_back(row.row);
    EXPECT_EQ(rows, test.rows);
    EXPECT_EQ(g_host.rows[0].count, test.count);
  }
}

// Without a scanline function the setpixel function gets the pixels, each call giving column, row
// and count. The constant row needs one call, cut from 4 to the 3 columns of the device; the other
// row needs one call per pixel and lands on device row 3 - 1 - 2 = 0. Three pixels from column -1
// are cut to the two from column 0, and output row 3 lies outside and gives no call.
TEST_F(DeviceTest, DriversWithoutRowsGetPixels) {
  Qv_Output_Driver("screen", qk_userdefined, "pixels", qk_od_fn_close, close, qk_od_fn_initialize,
                   initialize, qk_od_fn_setpixel, take_pixels, CMDEND);
  g_host.config.x_resolution = g_host.config.y_resolution = 3;
  ASSERT_TRUE(open());
  g_host.calls.clear();
  EXPECT_TRUE(qv::all_drivers_set_pixels());
  put_out(1);
  qv::output_row(2, qv::ImageRow(4));
  qv::set_pixel(-1, 2, 3, {}, false);
  qv::set_pixel(0, 3, 1, {}, false);
  EXPECT_EQ(g_host.calls, "0,1x3 0,0x1 1,0x1 2,0x1 0,0x2 ");
}

// The first driver opens and the second refuses, so the first has to be closed again. Both share
// the same close function, and the single "close" in the calls shows that the driver that refused
// is not closed.
TEST_F(DeviceTest, FailedOpeningClosesWhatIsOpen) {
  Qv_Output_Driver("broken", qk_userdefined, "broken", qk_od_fn_close, close, qk_od_fn_initialize,
                   refuse, CMDEND);
  EXPECT_FALSE(open());
  EXPECT_EQ(reports(), "OUTERR_OD_INIT");
  EXPECT_EQ(g_host.calls, "initialize close ");
  EXPECT_FALSE(g_scene->devices_open);
}

// The second opening closes the first device without a flush, so whoever needs the rows flushed
// must ask for it. The second close in a row does nothing.
TEST_F(DeviceTest, AnotherImageClosesTheOneBefore) {
  ASSERT_TRUE(open());
  qv::flush_output_device();
  ASSERT_TRUE(open());
  qv::close_output_device();
  qv::close_output_device();
  EXPECT_EQ(g_host.calls, "initialize flush close initialize close ");
}

// Two different faults: a driver that exists but is switched off leaves nothing to open, while
// after its deletion there is no driver selected at all.
TEST_F(DeviceTest, NothingToOpenIsReported) {
  Qv_Output_Driver("screen", qk_enabled, qk_off, CMDEND);
  EXPECT_FALSE(open());
  EXPECT_EQ(reports(), "OUTERR_NO_OPENDEV");
  qv::delete_output_driver("screen");
  EXPECT_FALSE(open());
  EXPECT_EQ(reports(), "OUTERR_NO_ODSEL");
}

TEST_F(DeviceTest, RefusedRowIsFatal) {
  ASSERT_TRUE(open());
  g_host.refuses = true;
  EXPECT_THROW(put_out(0), FatalReport);
  EXPECT_EQ(reports(), "OUTERR_OD_SL");
}

TEST_F(DeviceTest, RemovingAnOpenDriverIsSafe) {
  ASSERT_TRUE(open());
  qv::delete_output_driver("screen");
  // The driver is gone although the device was opened with it, so this row must reach nobody.
  put_out(0);
  EXPECT_TRUE(g_host.rows.empty());
}

// Opening succeeds in spite of four bad values, each with its own report. A resolution with only
// one half set is dropped as a whole, which turns the 640 into -1, and a pixel aspect of 0 becomes
// 1.
TEST_F(DeviceTest, BadValuesOfADeviceAreRepaired) {
  g_host.config = {640, -1, 0, -5, 0, 2};
  ASSERT_TRUE(open());
  EXPECT_EQ(reports(),
            "ERR_OD_BAD_REZ ERR_OD_BAD_PIX_ASPECT ERR_OD_BAD_NUM_COLORS ERR_OD_BAD_ORIGIN_MODE");
  const QvOutputDriver &record = g_scene->output_drivers.find("screen")->record;
  EXPECT_EQ(record.x_resolution, -1);
  EXPECT_EQ(record.pixel_aspect, 1);
}

TEST_F(DeviceTest, RasterFileHoldsPlainBytes) {
  g_scene->opt.display_mode = tok::RASTER;
  g_scene->opt.device_file_name = path("picture.raw");
  g_scene->quiet = true;
  set_size(2, 1);
  ASSERT_TRUE(open());
  // Channels are clamped to 0 to 1 and then cut, not rounded: 0.5 * 255 = 127.5 gives 127, 2 gives
  // 255 and -1 gives 0. The file has no header and no alpha, just three bytes a pixel.
  const QvRgba line[] = {{0.5f, 2, -1, 1}, {1, 0, 0, 1}};
  qv::ImageRow row(2);
  for (int x = 0; x < 2; ++x) row.set(x, line[x]);
  qv::output_row(0, row);
  // The file is read while the device is still open, so the row has to be flushed out first.
  qv::flush_output_device();
  std::vector<unsigned char> bytes;
  const qv::File file(std::fopen(path("picture.raw").c_str(), "rb"));
  ASSERT_TRUE(file && qv::read_whole_file(file.get(), bytes));
  EXPECT_EQ(bytes, (std::vector<unsigned char>{127, 255, 0, 255, 0, 0}));
}

TEST_F(DeviceTest, BackgroundSchemes) {
  qv::SceneOptions::Background &background = g_scene->opt.background;
  // With 101 rows, row 50 lies exactly halfway between row 0 and row 100, which lets the test meet
  // the horizon colour itself. Row 0 is the bottom of the gradient.
  set_size(7, 101);
  const auto colours_of = [](std::initializer_list<int> rows) {
    qv::RenderPass pass{qv::PassRequest()};
    EXPECT_TRUE(pass.open());
    // Rows that opening may have put out are dropped, so the results match the rows asked for one
    // to one.
    g_host.rows.clear();
    for (const int row : rows) pass.put_out(row, row, nullptr);
    pass.abort();
    std::vector<std::vector<QdColor>> colours;
    for (const Row &row : g_host.rows) colours.push_back(row.colours);
    return colours;
  };
  background.scheme = tok::GRADIENT;
  const auto gradient = colours_of({0, 50, 100});
  EXPECT_FLOAT_EQ(gradient[0][3].r, background.bottom.r);
  EXPECT_FLOAT_EQ(gradient[1][3].r, background.top_horizon.r);
  EXPECT_NEAR(gradient[2][3].r, background.top.r, 1e-3);

  background.scheme = tok::PATTERN;
  const auto pattern = colours_of({0});
  EXPECT_EQ(pattern[0][0].r, 0);  // the last colour bar
  EXPECT_EQ(pattern[0][2].r, 1);  // red
  EXPECT_EQ(pattern[0][2].g, 0);
}

TEST_F(DeviceTest, Resolution) {
  struct Case {
    const char *name;
    void (*set)(qv::SceneOptions &, qv::Camera::Settings &);
    int x, y;  // what the device wants
    int width, height;
  };
  // The order of precedence is camera override, then scene option, then device, then 640 by 480;
  // an override counts only when both halves are set. Form mapping changes one side to suit: a 2
  // to 1 window keeps 640 and makes the height 320. With 481 lines the lower field takes the extra
  // one, 241 against 240 for the upper.
  const Case kCases[] = {
      {"fallback", [](auto &, auto &) {}, -1, -1, 640, 480},
      {"option over device",
       [](auto &opt, auto &) { opt.resolution_x = 320, opt.resolution_y = 200; }, 800, 600, 320,
       200},
      {"device", [](auto &, auto &) {}, 800, 600, 800, 600},
      {"camera over all",
       [](auto &opt, auto &camera) {
         opt.resolution_x = opt.resolution_y = 100;
         camera.resolution_override_x = 1024, camera.resolution_override_y = 768;
       },
       800, 600, 1024, 768},
      {"half an override is none",
       [](auto &, auto &camera) { camera.resolution_override_x = 1024; }, -1, -1, 640, 480},
      {"window form",
       [](auto &, auto &camera) {
         camera.form_mapping_type = tok::TYPE1;
         camera.window_width = 2, camera.window_height = 1;
       },
       -1, -1, 640, 320},
      {"form aspect", [](auto &, auto &camera) { camera.form_mapping_type = tok::TYPE2; }, -1, -1,
       480, 480},
      {"thin form",
       [](auto &, auto &camera) {
         camera.form_mapping_type = tok::TYPE2;
         // The height of 480 times this ratio is far below one pixel, and the width is held at 1
         // so the image does not vanish.
         camera.form_aspect_ratio = 1e-6f;
       },
       -1, -1, 1, 480},
      {"lower field",
       [](auto &opt, auto &) { opt.render_level = tok::HIDDENRAS, opt.field = tok::LOWER; }, 64,
       481, 64, 241},
      {"upper field",
       [](auto &opt, auto &) { opt.render_level = tok::HIDDENRAS, opt.field = tok::UPPER; }, 64,
       481, 64, 240},
  };
  qv::SceneOptions &opt = g_scene->opt;
  qv::Camera::Settings &camera = g_scene->active_camera->settings;
  const auto usual_camera = camera;
  for (const Case &test : kCases) {
    SCOPED_TRACE(test.name);
    // Options and camera belong to the shared scene, so each case starts from the same values or
    // it would inherit those of the case before.
    opt.resolution_x = opt.resolution_y = -1;
    opt.render_level = tok::ZSCANLINE, opt.field = tok::OFF;
    camera = usual_camera;
    test.set(opt, camera);
    // The wishes of the device go straight into the rules, so no driver has to be opened for these
    // cases.
    const qv::ImageSize size = qv::SizeRules::of_scene().decide({test.x, test.y, 1});
    EXPECT_EQ(size.width, test.width);
    EXPECT_EQ(size.height, test.height);
  }
}

}  // namespace
