// Surfaces: named materials.
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "scene/surface_layer.h"

namespace qv {

class BdfReader;
class BdfWriter;
struct BdfSelection;

/// Surroundings painted on the surface: four colours from the ground to the zenith.
struct Chrome {
  bool enabled = false;
  float reflection = 1.0f;
  std::optional<QdMatrix> rotation = {};
  QvRgba ground = {0.39f, 0.39f, 0.98f, 1};
  QvRgba horizon = {0, 0, 0, 1};
  QvRgba sky = {0.78f, 0.78f, 0.78f, 1};
  QvRgba zenith = {0.59f, 0.59f, 0.78f, 1};

  bool operator==(const Chrome &) const = default;
};

/// Turns the surroundings that a surface shows about an axis, by degrees.
void turn_surroundings(std::optional<QdMatrix> &rotation, Code axis, float angle);

/// A picture that a map shows once, without repetitions.
inline ImageMapping make_map_image() {
  ImageMapping mapping;
  mapping.wrap_u = mapping.wrap_v = false;
  return mapping;
}

/// Surroundings on the six sides of a cube.
struct CubeMapSettings {
  static constexpr int kFaces = 6;  ///< front, back, left, right, top, bottom

  bool enabled = false;
  bool automatic = false;  ///< rendered beforehand for each instance; else the faces are used
  float reflection = 1.0f;
  std::array<ImageMapping, kFaces> faces = {make_map_image(), make_map_image(), make_map_image(),
                                            make_map_image(), make_map_image(), make_map_image()};

  bool has_image() const;
  /// All faces are sampled in the same way.
  void set_sampling(Code sampling);
  bool operator==(const CubeMapSettings &other) const;
};

/// Surroundings on a sphere.
struct SphereMapSettings {
  bool enabled = false;
  float reflection = 1.0f;
  std::optional<QdMatrix> rotation = {};
  TextureRef texture;
  float u_scale = 1, v_scale = 1;
  float u_offset = 0, v_offset = 0;

  /// Something can be seen in it: its texture may have changed since it was linked.
  bool is_active() const {
    return enabled && reflection > 0 && texture && texture->enabled && !texture->procedural;
  }
  bool operator==(const SphereMapSettings &) const = default;
};

/// A flat mirror's view.
struct ReflectMapSettings {
  bool enabled = false;
  bool automatic = false;  ///< rendered beforehand for each instance; else the image is used
  float reflection = 1.0f;
  ImageMapping mapping = make_map_image();

  bool operator==(const ReflectMapSettings &other) const;
};

/// Special ways of drawing a polygon of the surface.
struct RenderModel {
  static constexpr QvRgba kBlack = {0, 0, 0, 1};

  struct ZbufferOutline {
    bool enabled = false;
    QvRgba colour = kBlack;

    bool operator==(const ZbufferOutline &) const = default;
  } zbuffer_outline;

  struct Outline {
    bool enabled = false;
    float width = 0.01f;
    Code mode = tok::OUTLINE;  ///< OUTLINE, INTERIOR or BOTH
    QvRgba colour = {};
    float min_interior_area = 1e-5f;

    bool operator==(const Outline &) const = default;
  } outline;

  struct Extrude {
    bool enabled = false;
    QvRgba side_colour = kBlack, back_colour = kBlack;
    float depth = 0;
    bool front_face = false, side_faces = false, back_face = false;
    bool use_vanishing_point = false;
    QvPoint vanishing_point = {};

    bool operator==(const Extrude &) const = default;
  } extrude;

  /// The polygon's image on planes across the x, y and z axis.
  struct FakeShadow {
    bool enabled = false;
    bool plane_enabled[3] = {};
    float plane_position[3] = {};
    float colour_scale = 0;
    QvRgba plane_colour[3] = {kBlack, kBlack, kBlack};

    bool operator==(const FakeShadow &) const = default;
  } fake_shadow;

  bool operator==(const RenderModel &) const = default;
};

/// What a surface looks like: all that a copy takes over.
struct SurfaceSettings {
  bool pass_to_children = true;
  bool bdf_save = true;

  Code shading_override = tok::DISABLED;  ///< DISABLED, FLAT_SHADING, GOURAUD_, SMOOTH_ or OFF
  Code shading_model = tok::PHONG;        ///< PHONG or BLINN
  Code solarize_override = tok::DISABLED;
  ColourMapRef colour_map;

  QvRgba colour = {1, 1, 1, 1};
  QvRgba luminous_colour = {1, 1, 1, 1};
  QvRgba ambient_colour = {1, 1, 1, 1};
  QvRgba specular_colour = {1, 1, 1, 1};
  bool use_luminous_colour = false;  ///< else the diffuse colour takes its place
  bool use_ambient_colour = false;
  bool use_specular_colour = false;
  bool shadow_catcher = false;

  float face_opacity = 1, reflect_opacity = 1, edge_opacity = 1, edge_exponent = 1;
  bool edge_enabled = false;

  float luminous = 0, ambient = 0.3f, diffuse = 0.4f, specular = 0.7f, reflect = 0;
  float index_of_refraction = 1;

  int16_t shininess = 32;
  float phong_metal = 0;
  float blinn_c3 = 0.2f, blinn_refraction = 8, blinn_metal = 0;

  std::optional<Chrome> chrome;
  std::optional<CubeMapSettings> cubical_map;
  std::optional<SphereMapSettings> spherical_map;
  std::optional<ReflectMapSettings> reflect_map;
  std::optional<RenderModel> render_model;
  std::optional<PostageStamp> stamp;
  SurfaceLayers layers;

  bool has_image_layer() const;
  bool has_pattern_layer() const;

  bool operator==(const SurfaceSettings &) const = default;
};

struct Surface : Entity, SurfaceSettings {
  explicit Surface(std::string name) : Entity(tok::SURFACE, std::move(name)) {}

  int32_t users = 0;  ///< objects, instances, surface switches and mesh polygons that link it
};
using SurfaceRef = CountedRef<Surface>;

inline constexpr char kDefaultSurface[] = "default";
/// Stands for the surface that a polygon inherits from its instance.
inline constexpr char kInheritedSurface[] = "QUIVEX___SPECIAL_INHERITED_SURFACE_MARKER";

/// Appends a surface to the scene; null after a report when there is one of that name.
Surface *alloc_surface(std::string_view name, const SurfaceSettings &settings = {});

Surface *lookup_surface(std::string_view name);          ///< reports nothing
Surface *find_surface_or_report(std::string_view name);  ///< null after a report
/// Gives the faces the images that a ".cub" file lists. It may lack the extension.
void load_cube_list(CubeMapSettings &map, std::string_view file_name);
void create_default_surfaces();
void delete_surface(Surface &surface);
void copy_surface(std::string_view source, std::string_view destination);
bool compare_surfaces(std::string_view first, std::string_view second);
void list_surfaces(const char *name);

void write_bdf_surfaces(BdfWriter &file, const BdfSelection &selection);
bool read_bdf_surface(BdfReader &file, const BdfSelection &selection);

}  // namespace qv
