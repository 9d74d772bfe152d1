// Surfaces in scene files.
#include "core/choices.h"
#include "core/report.h"
#include "scene/bdf_fields.h"
#include "scene/bdf_node.h"
#include "scene/colour_map.h"
#include "scene/scene.h"
#include "scene/surface.h"
#include "scene/surface_layer_file.h"
#include "scene/texture_image.h"

namespace qv {
namespace {

// kCoefficients is shared by surface_fields and read_old_packet, which expect a different number
// of values under it.
enum : uint16_t { kName = 7, kSurfaceBlock = 1004, kCoefficients = 2025 };

// --- packets that are kept in another form than the settings ------------------------------------

void flag_word(BdfFieldWriter &f, const SurfaceSettings &s) {
  f.file().shorts(2021, s.use_ambient_colour ? 0x40 : 0, s.use_specular_colour ? 0x80 : 0,
                  s.shadow_catcher ? 0x100 : 0, s.use_luminous_colour ? 0x200 : 0, 0);
}

void flag_word(BdfFieldReader &f, SurfaceSettings &s) {
  if (!f.at(2021)) return;
  s.use_ambient_colour = f.file().read_flag();
  s.use_specular_colour = f.file().read_flag();
  s.shadow_catcher = f.file().read_flag();
  s.use_luminous_colour = f.file().read_flag();
  // The fifth short carries nothing, but it is taken so that all five that the writer puts out are
  // consumed.
  f.file().read_short();
}

/// Values for the x, y and z axis.
template <class T>
void axis_values(BdfFieldWriter &f, uint16_t opcode, const T (&values)[3]) {
  f.vertex(opcode, {static_cast<float>(values[0]), static_cast<float>(values[1]),
                    static_cast<float>(values[2])});
}

// T is bool for the planes' switches and float for their positions. Switches on for x and z are
// written as the vertex (1, 0, 1), and a component other than zero reads back as true.
template <class T>
void axis_values(BdfFieldReader &f, uint16_t opcode, T (&values)[3]) {
  if (!f.at(opcode)) return;
  const QdVector read = f.file().read_vertex();
  for (int axis = 0; axis < 3; ++axis) values[axis] = static_cast<T>(component(read, axis));
}

void point(BdfFieldWriter &f, uint16_t opcode, const QvPoint &value) {
  f.vertex(opcode, xyz(value));
}

void point(BdfFieldReader &f, uint16_t opcode, QvPoint &value) {
  if (f.at(opcode)) value = vector_to_point(f.file().read_vertex());
}

/// A picture's type and file name. `type` is what the packets before have told.
void image_file(BdfFieldWriter &f, uint16_t type_opcode, uint16_t name_opcode,
                const ImageMapping &mapping, Code &) {
  // Without an image neither packet is written, so reading leaves the mapping without one too.
  if (!mapping.image) return;
  f.file().shorts(type_opcode, image_type_to_file_code(mapping.image->type));
  f.file().string(name_opcode, mapping.image->file_name);
}

// The type and the name come in separate packets, so `type` has to outlive the call: the type
// packet stores it and a later name packet uses it. A bad type code is reported and leaves the
// earlier type in force.
void image_file(BdfFieldReader &f, uint16_t type_opcode, uint16_t name_opcode,
                ImageMapping &mapping, Code &type) {
  if (f.at(type_opcode)) {
    const Code read = image_type_from_file_code(f.file().read_short());
    if (read) {
      type = read;
    } else {
      f.file().report_bad_value();
    }
  }
  if (f.at(name_opcode)) attach_texture_image(mapping, f.file().read_string(), type);
}

void sampling(BdfFieldWriter &f, uint16_t opcode, Code value) {
  f.file().shorts(opcode, filter_to_file_code(value));
}

void sampling(BdfFieldReader &f, uint16_t opcode, Code &value) {
  if (f.at(opcode)) value = filter_from_file_code(f.file().read_short());
}

// One value stands for the whole cube. The first face's sampling is written, and reading hands it
// to the six faces through set_sampling.
void cube_sampling(BdfFieldWriter &f, const CubeMapSettings &map) {
  sampling(f, 2346, map.faces[0].sampling);
}

void cube_sampling(BdfFieldReader &f, CubeMapSettings &map) {
  if (!f.at(2346)) return;
  map.set_sampling(filter_from_file_code(f.file().read_short()));
}

void sphere_texture(BdfFieldWriter &f, const SphereMapSettings &map, const std::string &) {
  if (map.texture) f.file().string(8, map.texture->name);
}

// The texture must already be in the scene and be an image. Otherwise the map is switched off and
// the report names the surface and the texture. In the written order the map's own switch comes
// before this packet, so it does not turn the map on again.
void sphere_texture(BdfFieldReader &f, SphereMapSettings &map, const std::string &surface) {
  if (!f.at(8)) return;
  const std::string name = translate_name(tok::TEXTURE, f.file().read_string());
  Texture *texture = g_scene->textures.find(name);
  if (texture && !texture->procedural) {
    map.texture = texture;
    return;
  }
  map.enabled = false;
  if (texture) {
    report(Severity::error, "ERR_BDF_SPHENVMAP_3D", running_command(), surface, name);
  } else {
    report(Severity::error, "ERR_BDF_SPHENVMAP_2D", running_command(), surface, name);
  }
}

// A stamp that is there but not marked present is left out of the file.
void stamp_block(BdfFieldWriter &f, const std::optional<PostageStamp> &stamp) {
  if (stamp && stamp->present) write_bdf_snapshot_image(f.file(), *stamp, StampBlock::entity);
}

void stamp_block(BdfFieldReader &f, std::optional<PostageStamp> &stamp) {
  if (!f.at(static_cast<uint16_t>(StampBlock::entity))) return;
  if (!stamp) stamp.emplace();
  read_bdf_snapshot_image(f.file(), StampBlock::entity, *stamp);
}

void solarize_fields(BdfFieldWriter &f, const SurfaceSettings &s) {
  f.number(13, s.solarize_override);
  // Without a colour map the override is written alone, and its name and interpolation packets are
  // left out.
  if (!s.colour_map) return;
  f.file().string(10, s.colour_map->name);
  f.flag(14, s.colour_map->interpolation != tok::LINEAR);
}

void solarize_fields(BdfFieldReader &f, SurfaceSettings &s) {
  BdfReader &file = f.file();
  if (f.at(13)) {
    const Code code = file.read_short();
    // Any other code is reported, and the override keeps the value it had.
    if (code == tok::DISABLED || code == tok::ON || code == tok::OFF) {
      s.solarize_override = code;
    } else {
      file.report_bad_value();
    }
  }
  if (f.at(10)) {
    const std::string name = file.read_string();
    // An empty name takes the colour map away; any other is looked up or loaded.
    s.colour_map = name.empty() ? nullptr : find_or_load_colormap(name);
  }
  if (f.at(14)) file.read_flag();  // the colour map's own file says it
}

/// The block of settings that a surface may lack.
template <class T, class List>
void optional_block(BdfFieldWriter &f, uint16_t opcode, const std::optional<T> &settings,
                    List list) {
  // Absent settings write no block at all, and so stay absent when the file is read back.
  if (settings) f.block(running_command(), opcode, [&](auto &b) { list(b, *settings); });
}

template <class T, class List>
void optional_block(BdfFieldReader &f, uint16_t opcode, std::optional<T> &settings, List list) {
  f.block(running_command(), opcode, [&](auto &b) {
    // The list runs again for later packets of the block, so the settings are created just once.
    // Creating them each time would reset what the earlier packets had filled in.
    if (!settings) settings.emplace();
    list(b, *settings);
  });
}

// --- the lists of packets -----------------------------------------------------------------------

void chrome_fields(auto &f, auto &chrome) {
  f.flag(13, chrome.enabled);
  f.real(2028, chrome.reflection, 0, 1);
  f.colour(2031, chrome.ground);
  f.colour(2032, chrome.horizon);
  f.colour(2033, chrome.sky);
  f.colour(2034, chrome.zenith);
  f.matrix(3, chrome.rotation);
}

void cube_fields(auto &f, auto &map, Code &image_type) {
  f.flag(13, map.enabled);
  f.flag(2369, map.automatic);
  f.real(2028, map.reflection, 0, 1);
  cube_sampling(f, map);
  // The faces take consecutive opcodes in the order of the array: front has 2332, back 2333, and
  // so on to bottom with 2337. Reordering the faces would therefore change the meaning of files.
  uint16_t name_opcode = 2332;
  for (auto &face : map.faces) image_file(f, 2347, name_opcode++, face, image_type);
}

void sphere_fields(auto &f, auto &map, const std::string &surface) {
  f.flag(13, map.enabled);
  f.real(2028, map.reflection, 0, 1);
  sphere_texture(f, map, surface);
  // Scales and offsets may be negative, hence the explicit lowest bounds.
  f.reals(12, BoundedReal{map.u_scale, -FLT_MAX}, BoundedReal{map.v_scale, -FLT_MAX},
          BoundedReal{map.u_offset, -FLT_MAX}, BoundedReal{map.v_offset, -FLT_MAX});
  f.matrix(3, map.rotation);
}

void reflect_map_fields(auto &f, auto &map, Code &image_type) {
  f.flag(13, map.enabled);
  f.flag(2372, map.automatic);
  f.real(2028, map.reflection, 0, 1);
  sampling(f, 2348, map.mapping.sampling);
  // Opcode 8 is the image's file name here, while in the sphere's block it is the name of a
  // texture in the scene.
  image_file(f, 2349, 8, map.mapping, image_type);
}

void render_model_fields(auto &f, auto &models) {
  f.flag(2046, models.zbuffer_outline.enabled);
  f.colour(2047, models.zbuffer_outline.colour);

  auto &outline = models.outline;
  f.flag(2048, outline.enabled);
  f.real(2049, outline.width, 0);
  f.colour(2050, outline.colour);
  f.code(2051, outline.mode, kOutlineModes, tok::BOTH);
  f.real(2052, outline.min_interior_area, 0);

  auto &extrude = models.extrude;
  f.flag(2053, extrude.enabled);
  f.real(2054, extrude.depth);
  f.colour(2055, extrude.side_colour);
  f.colour(2056, extrude.back_colour);
  f.flag(2057, extrude.front_face);
  f.flag(2058, extrude.side_faces);
  f.flag(2059, extrude.back_face);
  f.flag(2060, extrude.use_vanishing_point);
  point(f, 2061, extrude.vanishing_point);

  auto &shadow = models.fake_shadow;
  f.flag(2062, shadow.enabled);
  // The three switches share one packet, as do the three positions, whereas each plane's colour
  // has a packet of its own.
  axis_values(f, 2063, shadow.plane_enabled);
  axis_values(f, 2064, shadow.plane_position);
  f.real(2065, shadow.colour_scale);
  f.colour(2066, shadow.plane_colour[0]);
  f.colour(2067, shadow.plane_colour[1]);
  f.colour(2068, shadow.plane_colour[2]);
}

// The one list of a surface's packets. When writing, its order is the order in the file; when
// reading, it runs once per packet. A new setting needs an entry here with an opcode that is free
// among the surface's packets, including those that read_old_packet takes.
void surface_fields(auto &f, auto &s, const std::string &name) {
  flag_word(f, s);
  f.flag(2373, s.pass_to_children);
  f.colour(2022, s.colour);
  f.colour(2023, s.ambient_colour);
  f.colour(2397, s.luminous_colour);
  f.colour(2024, s.specular_colour);
  // Six values in this order. Files up to version 1.5 hold the first three, which read_old_packet
  // takes before this list is tried.
  f.reals(kCoefficients, BoundedReal{s.ambient}, BoundedReal{s.diffuse}, BoundedReal{s.specular},
          BoundedReal{s.reflect}, BoundedReal{s.index_of_refraction, 1}, BoundedReal{s.luminous});
  f.reals(2317, BoundedReal{s.face_opacity, 0, 1}, BoundedReal{s.reflect_opacity, 0, 1},
          BoundedReal{s.edge_opacity, 0, 1}, BoundedReal{s.edge_exponent});
  f.flag(2318, s.edge_enabled);
  f.code(2326, s.shading_model, kShadingModels, tok::PHONG);
  f.reals(2327, BoundedReal{s.shininess, INT16_MIN, INT16_MAX}, BoundedReal{s.phong_metal, 0, 1},
          BoundedReal{s.blinn_c3, 0, 1}, BoundedReal{s.blinn_refraction},
          BoundedReal{s.blinn_metal, 0, 1});
  optional_block(f, 1006, s.chrome, [](auto &b, auto &chrome) { chrome_fields(b, chrome); });
  // Lives outside the blocks so that a type read in one packet is still known at the next one
  // inside the same map. Reading starts again from TIFFIMG for each map block, as each is a packet
  // of its own to this list. The writer ignores it.
  Code image_type = tok::TIFFIMG;
  optional_block(f, 1082, s.cubical_map,
                 [&](auto &b, auto &map) { cube_fields(b, map, image_type); });
  optional_block(f, 1008, s.spherical_map,
                 [&](auto &b, auto &map) { sphere_fields(b, map, name); });
  optional_block(f, 1010, s.reflect_map,
                 [&](auto &b, auto &map) { reflect_map_fields(b, map, image_type); });
  optional_block(f, 1020, s.render_model,
                 [](auto &b, auto &models) { render_model_fields(b, models); });
  f.code(2030, s.shading_override, kShadingOverrides, tok::OFF);
  stamp_block(f, s.stamp);
  // Written even without a colour map, because the override is in this block too.
  f.block(running_command(), 1012, [&](auto &b) { solarize_fields(b, s); });
  // Writing puts out one block per layer in the order of application; reading appends one layer
  // per block, which restores that order.
  layer_blocks(f, s.layers);
}

/// Packets of older versions. False for any other.
bool read_old_packet(BdfReader &file, uint16_t opcode, SurfaceSettings &s) {
  // Later major versions have none of these forms, so their packets go straight on to
  // surface_fields.
  if (file.major_version != 1) return false;
  BdfFieldReader f(file, opcode);
  if (file.minor_version <= 5) {
    f.reals(kCoefficients, BoundedReal{s.ambient}, BoundedReal{s.diffuse}, BoundedReal{s.specular});
  }
  // From version 1.2 on, the values of packets 2026 and 2027 are read but end in `unused`; before
  // that they reach the surface. A file of version 1.1 thus sets the shininess here, and one of
  // version 1.4 does not.
  SurfaceSettings unused;
  SurfaceSettings &specular = file.minor_version < 2 ? s : unused;
  f.reals(2026, BoundedReal{specular.shininess, INT16_MIN, INT16_MAX},
          BoundedReal{specular.phong_metal, 0, 1});
  f.reals(2027, BoundedReal{specular.blinn_c3, 0, 1}, BoundedReal{specular.blinn_refraction},
          BoundedReal{specular.blinn_metal, 0, 1});
  return f.found();
}

void write_surface(BdfWriter &file, const Surface &surface) {
  const BdfWriter::Block block(file, kSurfaceBlock);
  // The name goes first: the reader uses it to skip an unselected surface early and to name the
  // surface in reports about its sphere map.
  file.string(kName, surface.name);
  BdfFieldWriter fields(file);
  surface_fields(fields, static_cast<const SurfaceSettings &>(surface), surface.name);
}

/// Gives the scene a surface that has been read.
void add_surface(std::string name, const SurfaceSettings &settings) {
  // create_default_surfaces has its own marker surface, so the one in a file is dropped.
  if (name == kInheritedSurface) return;
  Surface *existing = lookup_surface(name);
  // The default surface is overwritten in place, which keeps its links. Another surface whose name
  // is taken is added under a new, unique name, and the one in the scene stays as it is.
  if (name == kDefaultSurface && existing) {
    static_cast<SurfaceSettings &>(*existing) = settings;
    return;
  }
  if (existing) name = make_name_unique(tok::SURFACE, name);
  alloc_surface(name, settings);
}

}  // namespace

void write_bdf_surfaces(BdfWriter &file, const BdfSelection &selection) {
  write_selected(file, selection, g_scene->surfaces, find_surface_or_report,
                 [&](BdfWriter &, const Surface &surface) {
                   // A surface marked as not to be saved is left out, unless the selection
                   // overrides such marks.
                   if (surface.bdf_save || selection.ignore_save_flags)
                     write_surface(file, surface);
                 });
}

// The settings gather in a local and enter the scene after the block has been read. False means
// that no surface block was read; an unselected or nameless one still answers true, since its
// packet has been dealt with.
bool read_bdf_surface(BdfReader &file, const BdfSelection &selection) {
  std::string name;
  SurfaceSettings settings;
  bool selected = true;
  const bool read = file.read_block(running_command(), kSurfaceBlock, [&](uint16_t opcode) {
    if (opcode == kName) {
      name = file.read_string();
      selected = selection.matches(name);
      // The rest of an unselected surface is given up, and `selected` keeps what was read out of
      // the scene.
      if (!selected) file.abandon_block();
      return true;
    }
    // Old forms come first, because some share an opcode with the present list: kCoefficients in a
    // file of version 1.5 has three values, not six.
    if (read_old_packet(file, opcode, settings)) return true;
    BdfFieldReader field(file, opcode);
    surface_fields(field, settings, name);
    return field.found();
  });
  if (!read) return false;
  // Caught here, as alloc_surface would report an empty name as fatal.
  if (name.empty()) {
    file.report_bad_value();
  } else if (selected) {
    add_surface(std::move(name), settings);
  }
  return true;
}

}  // namespace qv
