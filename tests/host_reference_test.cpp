// The reference pages for hosts name every keyword that their commands take. That their examples
// compile and run is a matter of install_test.sh.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <set>
#include <sstream>

namespace {

namespace fs = std::filesystem;

// Two steps up from the test data lies the directory that holds src and docs. A trailing slash in
// QUIVEX_TEST_DATA would use up one of the steps.
const fs::path kProject = fs::path(QUIVEX_TEST_DATA).parent_path().parent_path();

// A file that cannot be opened gives an empty string and no error here. keywords_of() fails the
// test for an empty source, and an empty page fails at its first keyword.
std::string read(const fs::path &path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

/// Keywords of the library in the source files: kw_radius, qk_radius.
std::set<std::string> keywords_of(const fs::path &source) {
  // The group leaves out the prefix, so kw_radius and qk_radius both give radius and count once in
  // the set.
  static const std::regex kKeyword("\\b[kq][wk]_([A-Za-z_0-9]+)");
  const std::string text = read(kProject / "src" / source);
  EXPECT_NE(text, "") << source;
  std::set<std::string> keywords;
  // The matches point into text, so it has to be a named string that outlives the loop.
  for (std::sregex_iterator i(text.begin(), text.end(), kKeyword), end; i != end; ++i) {
    // This name fits the pattern too; skipping it spares the pages from naming it.
    if ((*i)[1] != "000_FIRST_KEYWORD") keywords.insert((*i)[1]);
  }
  return keywords;
}

TEST(HostReferenceTest, PagesNameEveryKeywordOfTheirCommands) {
  const struct {
    const char *page;
    std::vector<const char *> sources;
  } kPages[] = {
      {"host-commands.md",
       {"commands/attach_commands.cpp", "commands/bdf_file.cpp", "commands/entity_commands.cpp",
        "commands/enumerate.cpp", "commands/flush_command.cpp", "commands/instance_command.cpp",
        "commands/object_command.cpp", "commands/scene_command.cpp",
        "commands/transform_commands.cpp"}},
      {"host-shapes.md",
       {"geometry/box.cpp", "geometry/cone.cpp", "geometry/define_polygon.cpp", "geometry/disc.cpp",
        "geometry/mesh_define.cpp", "geometry/nurb.cpp", "geometry/patch.cpp",
        "geometry/primitive_command.cpp", "geometry/primitive_inquiry.cpp",
        "geometry/rectangle.cpp", "geometry/sphere.cpp", "geometry/superquadric.cpp"}},
      {"host-materials.md",
       {"materials/projection_command.cpp", "materials/surface_command.cpp",
        "materials/surface_inquiry.cpp", "materials/surface_layer_groups.cpp",
        "materials/surface_map_groups.cpp", "materials/surface_settings.h",
        "materials/texture_command.cpp", "materials/texture_inquiry.cpp",
        "materials/texture_settings.h"}},
      {"host-pictures.md",
       {"commands/render_command.cpp", "image/driver_commands.cpp", "image/image_commands.cpp",
        "render/atmosphere_command.cpp", "render/background_command.cpp",
        "render/camera_command.cpp", "render/camera_inquiry.cpp", "render/camera_manipulation.cpp",
        "render/camera_settings.h", "render/light_command.cpp", "render/light_inquiry.cpp",
        "render/light_settings.h", "render/mapping_command.cpp", "render/option_command.cpp",
        "render/option_inquiry.cpp", "render/option_settings.h", "render/pick_command.cpp",
        "scene/auto_map_settings.h"}},
  };
  for (const auto &[page, sources] : kPages) {
    const std::string text = read(kProject / "docs" / page);
    for (const char *source : sources) {
      for (const std::string &keyword : keywords_of(source)) {
        // The keyword must be a whole word between backticks on one line: radius and qk_radius
        // count, radius2 does not. The prefix is part of the pattern because an underscore is a
        // word character, so there is no word boundary between qk_ and radius. Keywords hold only
        // letters, digits and underscores and need no escaping.
        const std::regex documented("`[^`\n]*\\b(qk_)?" + keyword + "\\b[^`\n]*`");
        EXPECT_TRUE(std::regex_search(text, documented))
            << page << " lacks `" << keyword << "` of " << source;
      }
    }
  }
}

}  // namespace
