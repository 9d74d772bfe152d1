/*
 * Writes the images of a surface as map chunks, each with a strength, a file name, tiling and
 * placement, and its reflections as a chunk of their own. write_maps_3ds hands out the kinds of
 * map, each at most once, so earlier images win over later ones. write_reflection_3ds prefers maps
 * that are rendered automatically and falls back on a sphere map's image.
 */
#include "export/3ds_maps.h"

#include <algorithm>
#include <set>

#include "core/text.h"
#include "export/3ds.h"
#include "materials/texture_image.h"
#include "scene/scene.h"

namespace qv {
namespace {

enum MapChunk : uint32_t {
  kTexture = 0xA200,
  kSecondTexture = 0xA33A,
  kSpecular = 0xA204,
  kSelfIllumination = 0xA33D,
  kBump = 0xA230,
  kOpacity = 0xA210,
  kShininess = 0xA33C
};

void write_map(ExportFile &file, MapChunk id, const SurfaceImage &image, float strength) {
  const ImageMapping &mapping = image.texture.mapping;
  Chunk3ds map(file, id);
  write_percentage_3ds(file, strength);
  write_image_name_3ds(file, 0xA300, mapping.image->file_name);
  {
    constexpr uint32_t kDecal = 0x11;
    Chunk3ds tiling(file, 0xA351);
    // Wrapping in one direction is enough to have the image tiled in both.
    file.u16(mapping.wrap_u || mapping.wrap_v ? 0 : kDecal);
  }
  const std::pair<uint32_t, float> placement[] = {{0xA354, image.u_repeat},
                                                  {0xA358, image.u_offset},
                                                  {0xA356, image.v_repeat},
                                                  {0xA35A, image.v_offset}};
  for (const auto &[chunk_id, value] : placement) {
    Chunk3ds chunk(file, chunk_id);
    file.f32(value);
  }
}

}  // namespace

std::string image_name_3ds(std::string_view path) {
  constexpr std::string_view kExtensions[] = {"tga", "gif", "tif", "flc",
                                              "fli", "cel", "bmp", "jpg"};
  // Without a separator the search gives npos, and adding 1 wraps to 0: the whole path is the
  // name.
  const std::string_view name = path.substr(path.find_last_of("/\\:") + 1);
  // The first dot counts, not the last. "maps/Brickwork.png" becomes "BRICKWOR.TIF", and
  // "wall.jpeg" becomes "WALL.TIF", as "jpe" is not in the list. A name without a dot gets three
  // spaces as its extension.
  const size_t dot = name.find('.');
  std::string extension = "   ";
  if (dot != std::string_view::npos) {
    extension = string_to_lower(name.substr(dot + 1, 3));
    if (std::ranges::find(kExtensions, extension) == std::end(kExtensions)) extension = "tif";
  }
  return string_to_upper(std::string(name.substr(0, std::min<size_t>(dot, 8))) + "." + extension);
}

void write_image_name_3ds(ExportFile &file, uint32_t chunk_id, std::string_view path) {
  Chunk3ds chunk(file, chunk_id);
  file.bytes(image_name_3ds(path));
  file.u8(0);
}

void write_maps_3ds(ExportFile &file, std::span<const SurfaceImage> images) {
  std::set<MapChunk> written;
  for (const SurfaceImage &image : images) {
    const auto write = [&](MapChunk id, std::optional<float> strength, float scale = 1) {
      // The strength is tested first, so that an image without one does not use up the chunk.
      if (strength && written.insert(id).second) write_map(file, id, image, *strength * scale);
    };
    const ImageStrengths &strength = image.strength;
    const auto free_texture = [&] {
      // Once both are taken this still names the second, and write then drops the image.
      return written.contains(kTexture) ? kSecondTexture : kTexture;
    };
    write(free_texture(), strength.colour);
    // After a colour map, the diffuse one goes to the second texture at half strength; without one
    // it takes the first at full strength.
    write(free_texture(), strength.diffuse, free_texture() == kTexture ? 1 : 0.5f);
    write(kSpecular, strength.specular_colour);
    write(kSelfIllumination, strength.luminous);
    write(kBump, strength.bump, 0.25f);
    write(kOpacity, strength.face_opacity);
    write(kShininess, strength.reflect_opacity);
  }
}

// --- surroundings --------------------------------------------------------------------------------

namespace {

constexpr uint32_t kReflection = 0xA220;

/// The program's levels of antialiasing, none to high.
uint32_t antialiasing(const AutoMapSettings &settings) {
  // With x at 1, y of 2, 3 and 4 give the levels 0, 1 and 2; with x at 2 they give 1, 1 and 3.
  const int x = settings.oversample_x, y = settings.oversample_y;
  if (y < 3 && x == 1) return 0;
  if (y < 4) return 1;
  return x == 1 ? 2 : 3;
}

void write_automatic_map(ExportFile &file, const AutoMapSettings &settings, bool is_cube) {
  constexpr uint32_t kEnabled = 1, kFlatMirror = 0x10;
  Chunk3ds chunk(file, 0xA310);
  file.u8(3);
  file.u8(antialiasing(settings));
  file.u8(is_cube ? kEnabled : kEnabled | kFlatMirror);
  file.u8(0);
  file.u32(settings.image_resolution);
  file.u32(settings.frame_count);
}

}  // namespace

void write_reflection_3ds(ExportFile &file, const Surface &surface) {
  const auto is_rendered = [](const auto &map) {
    // The map is tested for being there before its settings are read.
    return map && map->enabled && map->automatic && map->reflection > 0;
  };
  const bool is_mirror = is_rendered(surface.reflect_map);
  const bool is_cube = is_rendered(surface.cubical_map);
  // When both are rendered, the strength comes from the mirror, but settings and flags from the
  // cube map.
  if (is_mirror || is_cube) {
    {
      // This scope ends the reflection chunk, so the automatic map's chunk follows it rather than
      // lying inside.
      Chunk3ds map(file, kReflection);
      write_percentage_3ds(
          file, is_mirror ? surface.reflect_map->reflection : surface.cubical_map->reflection);
      Chunk3ds no_image(file, 0xA300);
      // An empty name, just its closing zero: the image is yet to be rendered.
      file.u8(0);
    }
    const SceneOptions &options = g_scene->opt;
    write_automatic_map(file, is_cube ? options.auto_cube_map : options.auto_reflect_map, is_cube);
  } else if (const SphereMapSettings *sphere = surface_surroundings(surface)) {
    Chunk3ds map(file, kReflection);
    write_image_name_3ds(file, 0xA300, sphere->texture->mapping.image->file_name);
    write_percentage_3ds(file, sphere->reflection);
  }
}

}  // namespace qv
