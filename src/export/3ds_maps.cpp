#include "export/3ds_maps.h"

#include <algorithm>
#include <set>

#include "core/text.h"
#include "export/3ds.h"
#include "materials/texture_image.h"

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
  const std::string_view name = path.substr(path.find_last_of("/\\:") + 1);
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
      if (strength && written.insert(id).second) write_map(file, id, image, *strength * scale);
    };
    const ImageStrengths &strength = image.strength;
    const auto free_texture = [&] {
      return written.contains(kTexture) ? kSecondTexture : kTexture;
    };
    write(free_texture(), strength.colour);
    write(free_texture(), strength.diffuse, free_texture() == kTexture ? 1 : 0.5f);
    write(kSpecular, strength.specular_colour);
    write(kSelfIllumination, strength.luminous);
    write(kBump, strength.bump, 0.25f);
    write(kOpacity, strength.face_opacity);
    write(kShininess, strength.reflect_opacity);
  }
}

}  // namespace qv
