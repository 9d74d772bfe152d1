// Surfaces: named materials.
#pragma once

#include <optional>

#include "scene/texture.h"

namespace qv {

/// Surroundings painted on the surface: four colours from the ground to the zenith.
struct QvChromeParams {
  bool enabled = false;
  float reflection = 1.0f;
  std::optional<QdMatrix> rotation;
  QvRgba ground = {0.39f, 0.39f, 0.98f, 1};
  QvRgba horizon = {0, 0, 0, 1};
  QvRgba sky = {0.78f, 0.78f, 0.78f, 1};
  QvRgba zenith = {0.59f, 0.59f, 0.78f, 1};

  bool operator==(const QvChromeParams &) const = default;
};

/// Special ways of drawing a polygon of the surface.
struct QvRenderModelParams {
  struct ZbufferOutline {
    bool enabled = false;
    QvRgba colour = {};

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
    QvRgba side_colour = {}, back_colour = {};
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
    QvRgba plane_colour[3] = {};

    bool operator==(const FakeShadow &) const = default;
  } fake_shadow;

  bool operator==(const QvRenderModelParams &) const = default;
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

  std::optional<QvChromeParams> chrome;
  std::optional<QvRenderModelParams> render_model;

  bool operator==(const SurfaceSettings &) const = default;
};

struct Surface_Type : Comm_Type, SurfaceSettings {
  explicit Surface_Type(std::string name) : Comm_Type(tok::SURFACE, std::move(name)) {}

  int32_t users = 0;  ///< objects, instances, surface switches and mesh polygons that link it
};
using SurfaceRef = CountedRef<Surface_Type>;

inline constexpr char kDefaultSurface[] = "default";
/// Stands for the surface that a polygon inherits from its instance.
inline constexpr char kInheritedSurface[] = "QUIVEX___SPECIAL_INHERITED_SURFACE_MARKER";

}  // namespace qv
