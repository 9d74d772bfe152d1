// Output drivers as hosts define, change and inquire them.
#include "scene/output_driver.h"

#include "core/output.h"
#include "core/tokens.h"
#include "image/driver_commands.h"
#include "scene/scene.h"
#include "support.h"

namespace {

using qv::g_scene;
using qv::OutputDriver;

// Serves as both the close and the initialize callback in the definitions below, so those two
// pointers never tell two definitions apart. The scanline callback take_row is the one to compare.
QdShort succeed(QvRenderState *) {
  return 0;
}
QdShort take_row(QvRenderState *, const QvScanlineInfo *) {
  return 0;
}

// Gives a null pointer for a name the scene doesn't hold, which the tests below use as proof that
// a driver is gone.
OutputDriver *find(const char *name) {
  return g_scene->output_drivers.find(name);
}

// Defines a driver with a full set of callbacks. The default description matters: a later command
// that repeats "host" is taken to mean the same device.
void define_host_driver(const char *name, const char *description = "host") {
  Qv_Output_Driver(name, qk_userdefined, description, qk_od_fn_close, succeed, qk_od_fn_initialize,
                   succeed, qk_od_fn_outputscanline, take_row, CMDEND);
}

// Flattens the options in stored order, each pair closed by a semicolon. An empty list gives an
// empty string, so "nothing stored" and "one empty value" look different.
std::string options_of(const OutputDriver &driver) {
  std::string text;
  const QvOdOptionList &options = driver.record.options;
  for (int i = 0; i < options.count; ++i) {
    text += std::string(options.names[i]) + "=" + options.values[i] + ";";
  }
  return text;
}

class OutputDriverTest : public LibraryTest {};

TEST_F(OutputDriverTest, OptionStringsAreMerged) {
  // A bare name removes an option set before: quality=80 is stored, then dropped by the last word.
  // Blanks around names and values go, blanks inside a value stay. A bare name that matches
  // nothing is an error, and in "a=1,b=" the pair before the fault is kept.
  const struct {
    const char *text, *options, *reports;
  } kCases[] = {
      {"quality=80, comment = a b ,quality", "comment=a b;", ""},
      {"a=1,b=2", "a=1;b=2;", ""},
      {"a=,b=2", "a=b=2;", ""},
      {"novalue", "", "ERR_OD_NOEQ"},
      {" =5", "", "ERR_OD_NOTOKEN"},
      {"a=1,b=", "a=1;", "ERR_OD_NOEQ2"},
      {"", "", ""},
  };
  for (const auto &test : kCases) {
    SCOPED_TRACE(test.text);
    // A fresh driver for each case, since update_options merges into what is already stored.
    OutputDriver driver("driver");
    driver.update_options(test.text);
    EXPECT_EQ(options_of(driver), test.options);
    EXPECT_EQ(reports(), test.reports);
  }
}

TEST_F(OutputDriverTest, FileDriverTakesTheHostsSettings) {
  const float gamma = 2.2f;
  const QdInt shades[] = {4, 5, 4}, colours = 16;
  // Numbers and arrays go in by address, while tokens and strings are passed directly. CMDSEP
  // parts the options and CMDEND has to close the list.
  Qv_Output_Driver("picture", qk_file, qk_targa, CMDSEP, qk_filename, "mine.tga", CMDSEP,
                   qk_displaygamma, &gamma, CMDSEP, qk_rgbshades, shades, CMDSEP, qk_imagequantize,
                   qk_enabled, qk_on, qk_numcolors, &colours, CMDSEP, qk_optionstring,
                   "compression=off", CMDSEP, qk_dither, qk_enabled, qk_on, CMDEND);
  EXPECT_EQ(reports(), "");

  QdToken type, quantize, dither, mode;
  const char *description, *file_name;
  float answered_gamma;
  QdInt answered_shades[3], answered_colours;
  const QvOdOptionList *options;
  // Type and description are answered by position, ahead of the options; the rest need a token and
  // an address each.
  Qv_Inquire_Output_Driver("picture", &type, &description, qk_filename, &file_name, CMDSEP,
                           qk_displaygamma, &answered_gamma, CMDSEP, qk_rgbshades, answered_shades,
                           CMDSEP, qk_imagequantize, qk_enabled, &quantize, qk_numcolors,
                           &answered_colours, CMDSEP, qk_optionstring, &options, CMDSEP, qk_dither,
                           qk_enabled, &dither, CMDSEP, qk_mode, &mode, CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(type, qk_file);
  // The host gave no description; this one comes with qk_targa.
  EXPECT_STREQ(description, "TARGA File Output Driver");
  EXPECT_STREQ(file_name, "mine.tga");
  EXPECT_EQ(answered_gamma, gamma);
  EXPECT_EQ(answered_shades[1], 5);
  EXPECT_EQ(quantize, qk_on);
  EXPECT_EQ(answered_colours, 16);
  EXPECT_EQ(dither, qk_on);
  // The command did not set a mode, so this is the default.
  EXPECT_EQ(mode, qk_rgb);
  ASSERT_EQ(options->count, 1);
  EXPECT_STREQ(options->values[0], "off");
  EXPECT_EQ(g_scene->opt.display_mode, qv::tok::USERDEFINED);
}

TEST_F(OutputDriverTest, DescriptionIdentifiesTheCallbacks) {
  define_host_driver("screen");
  Qv_Output_Driver("screen", qk_filename, "kept", CMDEND);
  // Type and description are the same as before, so the driver is kept: the callback and file name
  // that this command leaves out survive.
  Qv_Output_Driver("screen", qk_userdefined, "host", qk_od_fn_close, succeed, qk_od_fn_initialize,
                   succeed, CMDEND);
  EXPECT_EQ(find("screen")->record.outputscanline, take_row);
  EXPECT_STREQ(find("screen")->record.filename, "kept");

  // A new description means another device. The record starts afresh, and what the command doesn't
  // give is null.
  Qv_Output_Driver("screen", qk_userdefined, "other", qk_od_fn_close, succeed, qk_od_fn_initialize,
                   succeed, CMDEND);
  EXPECT_EQ(find("screen")->record.outputscanline, nullptr);
  EXPECT_EQ(find("screen")->record.filename, nullptr);
  EXPECT_EQ(reports(), "");
}

// A failing command removes a driver that it would have created, but an existing one stays. The
// report that follows the cause tells which: OUTERR_OD_DEL or OUTERR_OD_STATE.
TEST_F(OutputDriverTest, FailedCommandLeavesNothingHalfMade) {
  Qv_Output_Driver("new", qk_enabled, qk_on, CMDEND);
  EXPECT_EQ(reports(), "ERR_OD_NODRVINF OUTERR_OD_DEL");
  Qv_Output_Driver("new", qk_framebuffer, "cga", CMDEND);
  EXPECT_EQ(reports(), "ERR_OD_BAD_FB OUTERR_OD_DEL");
  Qv_Output_Driver("new", qk_userdefined, "no initialize", qk_od_fn_close, succeed, CMDEND);
  EXPECT_EQ(reports(), "ERR_OD_BAD_FN_PTRS OUTERR_OD_DEL");
  EXPECT_EQ(find("new"), nullptr);

  define_host_driver("old");
  Qv_Output_Driver("old", qk_mode, qk_rgba, CMDSEP, qk_optionstring, "a=1", CMDSEP, qk_file,
                   qk_targa, CMDEND);
  EXPECT_EQ(reports(), "ERR_NFU_FIRST OUTERR_OD_STATE");
  // The mode given before the failing part doesn't show in the record, while the option string
  // from the same command does.
  EXPECT_EQ(find("old")->record.mode, qk_rgb);
  EXPECT_EQ(options_of(*find("old")), "a=1;");
}

TEST_F(OutputDriverTest, ValuesOutOfRangeAreIgnored) {
  define_host_driver("screen");
  const float gamma = 0.5f;
  const QdInt shades[] = {4, 1, 4};
  // Both refused values stand before the mode, which shows that the command carries on after them.
  // One bad shade, here the 1, refuses all three.
  Qv_Output_Driver("screen", qk_displaygamma, &gamma, CMDSEP, qk_rgbshades, shades, CMDSEP, qk_mode,
                   qk_rgba, CMDEND);
  EXPECT_EQ(reports(), "ERR_OD_BADGAMMA ERR_OD_BADSHADES");
  const QvOutputDriver &record = find("screen")->record;
  EXPECT_EQ(record.display_gamma, 1);
  EXPECT_EQ(record.colormap.wanted_shades[0], -1);
  EXPECT_EQ(record.mode, qk_rgba);
}

TEST_F(OutputDriverTest, ListingNamesWhatIsSet) {
  define_host_driver("screen");
  Qv_Output_Driver("screen", qk_optionstring, "a=1", CMDEND);
  testing::internal::CaptureStdout();
  qv::list_output_drivers("screen");
  std::fflush(stdout);
  const std::string text = testing::internal::GetCapturedStdout();
  // Looks for fragments, so further lines in the listing don't break the test.
  EXPECT_NE(text.find("\tHandle name \"screen\", device description \"host\":\n"
                      "\t\tEnable flag is on.\n"
                      "\t\tThis is a 'userdefined' type output driver.\n"),
            std::string::npos)
      << text;
  EXPECT_NE(text.find("\t\t\t\"a\" = \"1\"\n"), std::string::npos) << text;
}

TEST_F(OutputDriverTest, RemovedDriverIsGone) {
  define_host_driver("screen");
  qv::delete_output_driver("screen");
  EXPECT_EQ(find("screen"), nullptr);
  // A second removal is reported and does no harm. The single report also shows that the first
  // removal was silent.
  qv::delete_output_driver("screen");
  EXPECT_EQ(reports(), "ERR_FIND_OUTPUT_DRIVER");
}

}  // namespace
