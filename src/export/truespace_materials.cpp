/*
 * Writes the data of a material chunk: fixed shading values first, then whichever maps the surface
 * has. Each map is a two-letter kind, a byte and an image name that has been brought into the form
 * the format knows. The caller opens the chunk around this and supplies the material's number.
 */
#include <algorithm>

#include "core/text.h"
#include "export/scene_facts.h"
#include "export/truespace.h"
#include "materials/texture_image.h"

namespace qv {

static void write_map_name(ExportFile &file, std::string_view kind, std::string_view path) {
  file.bytes(kind);
  file.u8(2);
  write_truespace_text(file, truespace_image_name(path));
}

void write_truespace_material(ExportFile &file, const Surface &surface, uint16_t number,
                              int autofacet_angle) {
  const bool is_flat = surface.shading_override == tok::FLAT_SHADING;
  // Highlights get only what diffuse light leaves over: diffuse 0.7 and specular 0.5 give 0.15. A
  // diffuse above 1 gives 0, not a negative value.
  const float specular = std::max(1 - surface.diffuse, 0.0f) * std::min(surface.specular, 1.0f);
  file.u16(number);
  file.bytes(is_flat ? "fa" : "pa");
  file.u8(autofacet_angle);
  write_truespace_colour(file, surface.colour);
  file.f32(surface.face_opacity);
  file.f32(std::min(surface.ambient, 1.0f));
  file.f32(std::min(specular, 1.0f));
  // Shininess up to 4 gives 0, and each step above adds 0.005, so 104 gives 0.5.
  file.f32(surface.shininess >= 4 ? static_cast<float>(surface.shininess - 4) * 0.005f : 0);
  file.f32(surface.index_of_refraction);
  if (const SphereMapSettings *sphere = surface_surroundings(surface)) {
    write_map_name(file, "e:", sphere->texture->mapping.image->file_name);
  }
  write_truespace_maps(file, surface_images(surface));
}

std::string truespace_image_name(std::string_view path) {
  const bool is_full =
      path.starts_with('/') || path.starts_with('\\') || (path.size() > 1 && path[1] == ':');
  // Without a separator, find_last_of() gives npos, and adding 1 wraps to 0, which keeps the whole
  // name.
  if (!is_full) path = path.substr(path.find_last_of("/\\:") + 1);
  std::string name = string_to_lower(path);
  if (name.size() < 4) return name;
  const std::string_view extension = std::string_view(name).substr(name.size() - 4);
  // Only a dot and three letters count as an extension. "maps/Wood.TIF" becomes "wood.tga", while
  // "photo.jpeg" stays.
  if (extension[0] == '.' && extension != ".tga" && extension != ".jpg" && extension != ".bmp") {
    name.replace(name.size() - 4, 4, ".tga");
  }
  return name;
}

void write_truespace_maps(ExportFile &file, std::span<const SurfaceImage> images) {
  const auto write = [&](std::string_view kind, const SurfaceImage &image) {
    write_map_name(file, kind, image.texture.mapping.image->file_name);
    // Both offsets come before both repeats.
    for (const float value : {image.u_offset, image.v_offset, image.u_repeat, image.v_repeat}) {
      file.f32(value);
    }
  };
  const auto colours = [](const SurfaceImage &image) { return image.strength.colour.has_value(); };
  const auto raises = [](const SurfaceImage &image) { return image.strength.bump.has_value(); };
  const auto texture = std::ranges::find_if(images, colours);
  if (texture != images.end()) write("t:", *texture);
  // The search starts anew, so one image that both colours and raises is written twice, once as
  // each kind.
  const auto bump = std::ranges::find_if(images, raises);
  if (bump == images.end()) return;
  write("b:", *bump);
  // The bump's strength follows its map; raises() has made sure that there is one.
  file.f32(*bump->strength.bump);
}

}  // namespace qv
