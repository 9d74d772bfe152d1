// Automatic maps as files: Qv_Make_CubicalEnvMap and Qv_Make_PlanarReflectMap.
#include "core/args.h"
#include "core/files.h"
#include "core/library.h"
#include "core/report.h"
#include "core/text.h"
#include "image/file_driver.h"
#include "materials/texture_image.h"
#include "materials/textures.h"
#include "quivex/materials.h"
#include "render/automatic_maps.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr char kFolderVariable[] = "QX_WORKING_DIR";

struct FaceFile {
  const char *label, *suffix;
};
// The order is that of the faces in the cube map, because write_cube_map_files pairs them by
// index: face 0 looks along +z, 1 along -z, then -x, +x, +y and -y.
constexpr FaceFile kFaceFiles[] = {{"front  = ", "fr.tif"}, {"back   = ", "bk.tif"},
                                   {"left   = ", "lt.tif"}, {"right  = ", "rt.tif"},
                                   {"top    = ", "tp.tif"}, {"bottom = ", "bt.tif"}};

/// Cut or filled up, so that the files of a map have short names of one length.
std::string padded(std::string name, size_t length) {
  // With a length of 6, "sky" becomes "sky___" and "ballroom" becomes "ballro".
  name.resize(length, '_');
  return name;
}

/// The path without the last part.
std::string_view folder_of(std::string_view path) {
  // The separator stays, so that a name can be appended directly: "maps/sky" gives "maps/".
  // Without a separator find_last_of answers npos, which wraps to 0 when 1 is added, and the
  // folder is empty.
  return path.substr(0, path.find_last_of("/\\:") + 1);
}

// One row of colours is kept for the whole picture. The callback fills it anew and hands out a
// pointer to it, so a row is good only until the next one is asked for.
bool save_picture(const TextureImage &image, const std::string &path) {
  std::vector<QdColor> colours(image.width);
  return write_tiff_picture(path, image.width, image.height, [&](int row) {
    constexpr float kUnit = 0.003921569f;  // 1 / 255, so rounded that all bytes come back
    // Rows lie edge() texels apart in memory, though just the first width texels of each are
    // written.
    const Texel *texels = image.top.get() + static_cast<size_t>(row) * image.edge();
    for (int x = 0; x < image.width; ++x) {
      const auto channel = [&](int c) {
        return static_cast<float>(texel_channel(texels[x], c)) * kUnit;
      };
      colours[x] = {channel(0), channel(1), channel(2)};
    }
    return colours.data();
  });
}

// An extension of three or four letters is replaced, and the name but not its folder is put in
// lower case: "Maps/Hall.JPEG" gives "Maps/hall.tif". A name no longer than the extension is kept
// whole.
std::string reflect_map_path(std::string_view name) {
  for (const size_t extension : {4, 5}) {
    if (name.size() > extension && name[name.size() - extension] == '.') {
      name.remove_suffix(extension);
      break;
    }
  }
  const std::string_view folder = folder_of(name);
  return std::string(folder) + string_to_lower(name.substr(folder.size())) + ".tif";
}

/// The instance, when it can have maps. They are pictures, so images get another chance.
Instance *find_map_wearer(std::string_view name) {
  retry_failed_images();
  Instance *instance = find_instance(name);
  return instance && instance->shows_geometry() ? instance : nullptr;
}

}  // namespace

bool write_cube_map_files(std::string_view instance_name, std::string_view file_base, bool anew) {
  Instance *instance = find_map_wearer(instance_name);
  if (!instance) return false;
  // A reference, so that it shows what the rendering below puts there. It can still be empty after
  // a success, when there was nothing to be seen.
  const auto &faces = instance->auto_cube_map.faces;
  if ((anew || !faces) && !render_auto_cube_map(*instance)) return false;

  const std::string folder(folder_of(file_base));
  const std::string base = string_to_lower(split_file_base_name(file_base));
  // Eight letters here, and six plus the two of the suffix for a picture: the base "sky" gives
  // "sky_____.CUB" and "sky___fr.tif".
  const std::string list = folder + padded(base, 8) + ".CUB";
  File file = open_file(list, "w", g_scene->opt.confirm_overwrites, kFolderVariable);
  if (!file) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", running_command(), "list of images", list);
    return false;
  }
  std::fprintf(file.get(),
               "#\n# 6-sided cubical environment map images in TIFF format\n"
               "# created from instance '%s'.\n#\n\n",
               instance->name.c_str());
  bool saved = true;
  for (size_t i = 0; i < std::size(kFaceFiles) && saved; ++i) {
    const auto &[label, suffix] = kFaceFiles[i];
    // A face without a picture still gets its line in the list, with nothing after the label.
    const TextureImage *image = faces ? (*faces)[i].image.get() : nullptr;
    const std::string name = image ? padded(base, 6) + suffix : "";
    std::fprintf(file.get(), "%s%s\n", label, name.c_str());
    if (image) saved = save_picture(*image, folder + name);
  }
  // Closed even after a picture failed. Buffered text may reach the disk only now, so an error in
  // writing the list can first show here.
  if (close_written_file(std::move(file))) return saved;
  report(Severity::error, "OUTERR_FILE_WRITE", running_command(), "list of images", list);
  return false;
}

bool write_reflect_map_file(std::string_view instance_name, std::string_view file_name, bool anew) {
  Instance *instance = find_map_wearer(instance_name);
  if (!instance) return false;
  const auto &picture = instance->auto_reflect_map.picture;
  // A success without a picture means that nothing was to be seen; then no file is written and the
  // answer is still true.
  if ((anew || !picture) && !render_auto_reflect_map(*instance)) return false;
  return !picture || save_picture(*picture->image, reflect_map_path(file_name));
}

namespace {

using WriteMap = bool (*)(std::string_view instance, std::string_view file, bool anew);

// The status is cleared before the checks, so that each early return leaves it at 0.
void make_map(Args &args, const char *instance, const char *file, bool anew, QdInt *status,
              WriteMap write) {
  api_entry_check(args.caller());
  *status = 0;
  if (refused_during_render(args.caller())) return;
  if (args.next() != CMDEND) {
    report(Severity::error, "ERR_CMDEND_EXPECTED2", args.caller());
    return;
  }
  if (check_handle_name(args.caller(), instance)) *status = write(instance, file, anew);
}

}  // namespace
}  // namespace qv

void Qv_Make_CubicalEnvMap(const char *instance, const char *file_base, QdInt force, QdInt *status,
                           ...) {
  COMMAND_ARGS(args, "Qv_Make_CubicalEnvMap()", status);
  // With force at 0 a map that exists is written as it is, and one is rendered only where there is
  // none.
  qv::make_map(args, instance, file_base, force != 0, status, qv::write_cube_map_files);
}

void Qv_Make_PlanarReflectMap(const char *instance, const char *file_name, QdInt force,
                              QdInt *status, ...) {
  COMMAND_ARGS(args, "Qv_Make_PlanarReflectMap()", status);
  qv::make_map(args, instance, file_name, force != 0, status, qv::write_reflect_map_file);
}
