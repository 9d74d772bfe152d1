// ".cub" files: lists of the six pictures of a cubical environment map, one "face = file" a line.
#include <algorithm>

#include "core/files.h"
#include "core/report.h"
#include "core/text.h"
#include "scene/colour_map.h"
#include "scene/surface.h"

namespace qv {
namespace {

constexpr std::string_view kFaces[] = {"front", "back", "left", "right", "top", "bottom"};

/// The files are named on systems without cases in file names; the search knows to find them. Of
/// folders it needs the case.
std::string lower_file_name(std::string_view path) {
  const size_t base = path.find_last_of("/\\") + 1;
  return std::string(path.substr(0, base)) + string_to_lower(path.substr(base));
}

/// An image that the search for textures doesn't find is taken from the folder of its list.
std::string image_path(const std::string &name, const std::string &list) {
  if (name.empty() || open_file(name, "rb", false, "QX_SEARCHPATH_TEXTURES")) return name;
  std::string path;
  const std::string beside = list.substr(0, list.find_last_of('/') + 1) + name;
  return open_file(beside, "rb", false, nullptr, &path) ? path : name;
}

struct FaceLine {
  int face;
  std::string image;  ///< may be empty
};

std::optional<FaceLine> parse_line(std::string_view line) {
  const size_t equals = line.find('=');
  if (equals == std::string_view::npos) return std::nullopt;
  const std::string key = string_to_lower(string_trim_blanks(line.substr(0, equals)));
  const auto face = std::ranges::find(kFaces, key);
  if (face == std::end(kFaces)) return std::nullopt;
  return FaceLine{static_cast<int>(face - kFaces),
                  lower_file_name(string_trim_blanks(line.substr(equals + 1)))};
}

}  // namespace

void load_cube_list(CubeMapSettings &map, std::string_view file_name) {
  const char *const caller = running_command();
  std::string name = lower_file_name(file_name);
  if (!name.ends_with(".cub")) name += ".cub";
  std::string path;
  const File file = open_file(name, "rb", false, "QX_SEARCHPATH_MAPS", &path);
  std::vector<unsigned char> bytes;
  if (!file || !read_whole_file(file.get(), bytes)) {
    report(Severity::error, "ERR_ENVMAP_NOCUB", caller, name);
    return;
  }

  bool has_image = false;
  int number = 0;
  const std::string_view text(reinterpret_cast<const char *>(bytes.data()), bytes.size());
  for (std::string_view line : split(text, "\n")) {
    ++number;
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.empty() || line.starts_with('#')) continue;
    const std::optional<FaceLine> parsed = parse_line(line);
    if (!parsed) {
      report(Severity::error, "ERR_ENVMAP_CUBERR1", caller, path, number, line);
      continue;
    }
    Code type = 0;
    if (!parsed->image.empty()) {
      if (!determine_file_type(parsed->image, type)) continue;
      if (!has_image) {
        // The list stands for the whole cube.
        for (ImageMapping &face : map.faces) face.image.reset();
      }
      has_image = true;
    }
    attach_texture_image(map.faces[parsed->face], image_path(parsed->image, path), type);
  }
}

}  // namespace qv
