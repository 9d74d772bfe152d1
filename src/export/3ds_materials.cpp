/*
 * Writes a material chunk for each surface in use. write_materials() issues the names and keeps
 * them in materials_ by the surface's address, then write_material() fills in the chunk. A chunk
 * lasts as long as its Chunk3ds object, so the scopes decide what lies within the material.
 */
#include "core/colour.h"
#include "core/report.h"
#include "export/3ds.h"
#include "export/3ds_maps.h"

namespace qv {

bool Exporter3ds::write_materials() {
  constexpr char kCaller[] = "QV_3DS_Write_Surfaces()";
  report(Severity::info, "INFO_EXPORT_3DS_SURFCNT", kCaller);
  const std::vector<const Surface *> surfaces = surfaces_in_use();
  for (size_t i = 0; i < surfaces.size(); ++i) {
    if (!go_on(i, surfaces.size(), 1)) return false;
    std::string &name = materials_[surfaces[i]];
    name = material_names_.issue(surfaces[i]->name);
    report(Severity::info, "INFO_EXPORT_3DS_SURFEXP", kCaller, surfaces[i]->name, name);
    write_material(*surfaces[i], name);
    ++stats().surfaces;
  }
  return true;
}

void Exporter3ds::write_material(const Surface &surface, const std::string &name) {
  const bool is_phong = surface.shading_model == tok::PHONG;
  const bool is_metal = is_phong && surface.phong_metal > 0.8f;
  // A metal gets twice the diffuse share and shininess but half the highlight: a specular value of
  // 0.6 is written as 0.3.
  const double metal_scale = is_metal ? 2 : 1;
  const auto write_colour = [&](uint32_t id, const QdColor &colour, double scale) {
    Chunk3ds chunk(file(), id);
    write_byte_colour(0x0011, colour, scale);
    write_byte_colour(0x0012, colour, scale);
  };
  const auto write_value = [&](uint32_t id, double value) {
    Chunk3ds chunk(file(), id);
    write_percentage_3ds(file(), value);
  };

  Chunk3ds material(file(), 0xAFFF);
  {
    Chunk3ds chunk(file(), 0xA000);
    write_text(name);
  }
  const QdColor diffuse = rgb(surface.colour);
  write_colour(0xA010, rgb(ambient_colour(surface)), surface.ambient);

  // A colour that would be too bright keeps its hue.
  const double brightest = std::max({diffuse.r, diffuse.g, diffuse.b});
  const double scale = surface.diffuse * metal_scale;
  // A metal of colour 0.8, 0.4, 0.2 with diffuse 0.7 has the scale 1.4, and 0.8 * 1.4 is over 1.
  // It is scaled by 1 / 0.8 instead, which gives 1, 0.5, 0.25. Black never gets to the division.
  write_colour(0xA020, diffuse, brightest * scale > 1 ? 1 / brightest : scale);

  const bool shines_white = !surface.use_specular_colour && is_phong && surface.phong_metal < 0.2f;
  write_colour(0xA030, shines_white ? QdColor{1, 1, 1} : rgb(specular_colour(surface)), 1);

  const double shininess = surface.shininess * metal_scale;
  // The logarithm has no value at 0, hence the test. A shininess of 2.22 becomes 0, and one of 200
  // about 1.
  write_value(0xA040, shininess > 0 ? std::log(shininess / 2.22) / 4.5 : 0);
  write_value(0xA041, surface.specular / metal_scale);
  write_value(0xA050, 1.0 - surface.face_opacity);

  const auto write_shading = [&](uint32_t mode) {
    Chunk3ds chunk(file(), 0xA100);
    file().u16(mode);
  };
  constexpr uint32_t kFlat = 1, kGouraud = 2, kMetal = 4;
  // An override of the surface goes before the metal mode; with none of the three, the chunk is
  // left out.
  if (surface.shading_override == tok::FLAT_SHADING) {
    write_shading(kFlat);
  } else if (surface.shading_override == tok::GOURAUD_SHADING) {
    write_shading(kGouraud);
  } else if (is_metal) {
    write_shading(kMetal);
  }
  write_maps_3ds(file(), surface_images(surface));
  write_reflection_3ds(file(), surface);
}

}  // namespace qv
