/*
 * Checks the library's environment strings: where their values come from, how they are replaced,
 * which arguments are refused and how they are listed. Settings made through the library are lost
 * on a reset, while those of the process are taken up again.
 */
#include "core/environment.h"

#include <cstdlib>
#include <filesystem>

#include "support.h"

namespace {

std::string inquire(const char *name) {
  const char *value;
  Qv_Inquire_Environment(name, &value);
  return value ? value : "(null)";
}

TEST_F(LibraryTest, EnvironmentTakesItsValuesFromTheProcess) {
  setenv("QX_SEARCHPATH_SCENES", "/scenes", 1);
  setenv("QUIVEX_TEST_VARIABLE", "plain", 1);
  Qv_Set_Environment("QX_SEARCHPATH_MAPS", "/mine");
  // The reset drops /mine, so the maps path is back at its default. The test handler has to be
  // installed again after the new start.
  Qv_Reset();
  Qv_Initialize(nullptr, nullptr);
  install_test_handler();
  EXPECT_EQ(inquire("QX_SEARCHPATH_SCENES"), "/scenes");
  EXPECT_EQ(inquire("QX_SEARCHPATH_MAPS"), "$(QX_WORKING_DIR)/maps/;$(QX_HOME)/maps");
  EXPECT_EQ(inquire("QX_WORKING_DIR"), std::filesystem::current_path());
  EXPECT_EQ(inquire("QUIVEX_TEST_VARIABLE"), "plain");
  // The process outlives this test, so its variables must be removed for later ones.
  unsetenv("QX_SEARCHPATH_SCENES");
  unsetenv("QUIVEX_TEST_VARIABLE");
  EXPECT_EQ(inquire("QUIVEX_TEST_VARIABLE"), "(null)");
}

TEST_F(LibraryTest, EnvironmentValueMayBeSetFromItself) {
  const std::string path = "/a/directory/whose/name/is/not/short";
  Qv_Set_Environment("QX_HOME", path.c_str());
  const char *value;
  Qv_Inquire_Environment("QX_HOME", &value);
  // The new value points into the text that the library handed out for the same variable, so it
  // must not be lost before it is copied.
  Qv_Set_Environment("QX_HOME", value + 2);
  EXPECT_EQ(inquire("QX_HOME"), path.substr(2));
}

TEST_F(LibraryTest, EnvironmentRefusesMissingTexts) {
  Qv_Set_Environment(nullptr, "x");
  Qv_Set_Environment("QX_HOME", nullptr);
  Qv_Set_Environment("", "x");
  EXPECT_EQ(reports(), "ERR_ENV_NULL_PTR ERR_ENV_NULL_PTR ERR_ENV_0_LEN");
}

TEST_F(LibraryTest, EnvironmentListing) {
  // The %s must come out unchanged, which shows that values are not used as a format.
  Qv_Set_Environment("QX_HOME", "/home%s");
  testing::internal::CaptureStdout();
  qv::print_environment();
  const std::string listing = testing::internal::GetCapturedStdout();
  EXPECT_TRUE(listing.starts_with("Current Environment strings:\n\tQX_HOME: /home%s\n"));
  EXPECT_TRUE(listing.ends_with(
      "\tError message file search path: $(QX_WORKING_DIR)/runtime/;$(QX_HOME)/runtime;"
      "$(QX_LIB_HOME)/c;$(QX_HOME)/c\n"));
}

}  // namespace
