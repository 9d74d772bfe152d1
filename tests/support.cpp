/*
 * Gives each test a running library and a folder of its own, and keeps what the library reports.
 * The constructor starts the library and then installs collect(), which appends to g_reports;
 * tests empty that list through take_reports() or reports(). The destructor compares the user
 * counts of the scene with a fresh count before it resets the library and deletes the folder.
 */
#include "support.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>

#include "scene/scene.h"

namespace {

// Global because the handler is a plain function that gets nothing but the report.
std::vector<Reported> g_reports;

void collect(const QvErrorReport *report) {
  g_reports.push_back({report->severity, report->label ? report->label : "", report->message});
  // The report is stored before the throw, so a test that catches the exception still finds it in
  // the list.
  if (report->severity == 5) throw FatalReport{g_reports.back().label};
}

/// Who uses the surfaces, textures and colour maps of the scene.
std::vector<std::string> counts() {
  std::vector<std::string> counts;
  const auto add = [&](const auto &entities) {
    for (const auto &entity : entities) {
      counts.push_back(entity.name + ' ' + std::to_string(entity.users));
    }
  };
  add(qv::g_scene->surfaces);
  add(qv::g_scene->textures);
  add(qv::g_scene->colour_maps);
  return counts;
}

}  // namespace

void install_test_handler() {
  Qv_Set_Error_Handler(collect);
}

LibraryTest::LibraryTest() {
  // mkdtemp() overwrites the six X in place, so it needs a string that can be changed.
  std::string pattern = testing::TempDir() + "quivexXXXXXX";
  folder_ = mkdtemp(pattern.data());
  Qv_Initialize(QUIVEX_TEST_HOME, folder_.c_str());
  install_test_handler();
  // Drops what an earlier test has left in the list.
  g_reports.clear();
}

LibraryTest::~LibraryTest() {
  // Has to be taken first, since count_users() sets the same counters anew.
  const std::vector<std::string> counted = counts();
  qv::count_users(*qv::g_scene);
  EXPECT_EQ(counted, counts()) << "some references are not known to count_users()";
  Qv_Reset();
  std::filesystem::remove_all(folder_);
}

std::vector<Reported> LibraryTest::take_reports() {
  return std::exchange(g_reports, {});
}

std::string LibraryTest::reports() {
  std::string labels;
  for (const Reported &report : take_reports()) {
    // Milder reports are left out here, yet they are gone from the list as well.
    if (report.severity < 3) continue;
    if (!labels.empty()) labels += ' ';
    labels += report.label;
  }
  return labels;
}

std::string LibraryTest::saved_scene() const {
  QdInt status;
  // Without this a second save in one test would meet the file of the first.
  Qv_BDF_Write(path("saved.bdf").c_str(), &status, qk_confirm, qk_overwrites, qk_enabled, qk_off,
               CMDEND);
  EXPECT_EQ(status, 0);
  std::ifstream file(path("saved.bdf"), std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

testing::AssertionResult has_program(const std::string &command) {
  static const std::map<std::string, const char *> kPackages = {
      {"3dsdump", "lib3ds-dev"},
      {"assimp", "assimp-utils"},
      {"cc", "build-essential"},
      {"cjpeg", "libjpeg-turbo-progs"},
      {"djpeg", "libjpeg-turbo-progs"},
      {"ffmpeg", "ffmpeg"},
      {"gm", "graphicsmagick"},
      {"gs", "ghostscript"},
      {"povray", "povray"},
      {"python3", "python3"},
      {"tiffcp", "libtiff-tools"},
      {"tovrmlx3d", "view3dscene"},
  };
  const std::string program = command.substr(0, command.find(' '));
  if (std::system(("command -v " + program + " > /dev/null").c_str()) == 0) {
    return testing::AssertionSuccess();
  }
  const auto package = kPackages.find(program);
  // A program that is not in the table is taken to be one of netpbm.
  return testing::AssertionFailure() << program << " is missing: it comes with the package "
                                     << (package == kPackages.end() ? "netpbm" : package->second);
}

/// Under the address sanitizer, too, memory that cannot be had is an answer and not the end.
extern "C" QUIVEX_API const char *__asan_default_options() {
  return "allocator_may_return_null=1";
}
