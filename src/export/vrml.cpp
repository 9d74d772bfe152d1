/*
 * Writes everything in a VRML world that surrounds the meshes, and computes the camera's turn.
 * begin() writes the header and opens an outer node, then adds the materials (VRML 1.0 only), the
 * camera and the lights; end() closes that node, so the two must stay in step. The 1.0 materials
 * have to come first, because face sets refer back to them with USE and the name that name_of()
 * keeps for each surface. Most writers ask is_vrml1() for the field names and the indent.
 */
#include "export/vrml.h"

#include <numbers>

#include "geometry/spline.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr float kRadians = static_cast<float>(std::numbers::pi / 180);

// A rotation when its length is 1: w is the cosine of half the angle and v the unit axis times its
// sine.
struct Quaternion {
  Vector3d v;
  double w;
};

// In a product used as a rotation, b turns first and a second.
Quaternion operator*(const Quaternion &a, const Quaternion &b) {
  return {b.v * a.w + a.v * b.w + cross(a.v, b.v), a.w * b.w - dot(a.v, b.v)};
}

// The axis must have length 1. A cosine gives angles from 0 to pi only, so the sense of the turn
// has to be in the axis. The clamp keeps a rounded 1.0000001 from making acos() return NaN.
Quaternion turn_around(const Vector3d &axis, double cosine) {
  const double half = std::acos(std::clamp(cosine, -1.0, 1.0)) / 2;
  return {axis * std::sin(half), std::cos(half)};
}

// Negating v gives the inverse only for a quaternion of length 1.
Vector3d rotate(const Quaternion &q, const Vector3d &v) {
  return (q * Quaternion{v, 0} * Quaternion{q.v * -1, q.w}).v;
}

/// Turns (0, 0, -1) into a direction.
Quaternion swing_to(const Vector3d &direction) {
  // Compared with a squared length, so the sideways part counts as zero below 1e-4.
  constexpr double kAlongAxis = 1e-8;
  const double s = direction.x * direction.x + direction.y * direction.y;
  if (s >= kAlongAxis) {
    // The axis is the cross product of (0, 0, -1) and the direction, divided by its length. For
    // (1, 0, 0) it is (0, -1, 0) with cosine 0, a quarter turn.
    return turn_around(Vector3d(direction.y, -direction.x, 0) * (1 / std::sqrt(s)), -direction.z);
  }
  // Along z the cross product vanishes and gives no axis. Looking to +z takes a half turn around
  // y, looking to -z none.
  return direction.z > 0 ? Quaternion{{0, 1, 0}, 0} : Quaternion{{0, 0, 0}, 1};
}

// Leaves v as it was when it returns false. The negated test refuses NaN as well as short vectors.
bool normalize(Vector3d &v) {
  const double length = std::sqrt(dot(v, v));
  if (!(length > 1e-12)) return false;
  v = v * (1 / length);
  return true;
}

QdVector vector_of(const QvRgba &colour) {
  return {colour.r, colour.g, colour.b};
}

}  // namespace

// Maps 64 to 0.5, and 128 or more to 1.
float vrml_shininess(const Surface &surface) {
  return std::clamp(static_cast<float>(surface.shininess) / 128, 0.0f, 1.0f);
}

// Builds the turn from two parts: a swing that takes -z to the view direction, and a twist around
// z that brings y to the up vector.
std::optional<VrmlRotation> compute_vrml_orientation(const QdVector &look_from,
                                                     const QdVector &look_at,
                                                     const QdVector &look_up) {
  Vector3d direction = Vector3d(look_at) + Vector3d(look_from) * -1, up = look_up;
  if (!normalize(direction) || !normalize(up)) return std::nullopt;
  // Removes the part of up that lies along the view. If up is parallel to the view, nothing is
  // left and there is no orientation.
  up += direction * -dot(up, direction);
  if (!normalize(up)) return std::nullopt;

  const Quaternion swing = swing_to(direction);
  const Vector3d swung_up = rotate(swing, {0, 1, 0});
  // The cosine alone can't tell left from right, so this sine supplies the sign. It is negated
  // because the twist is around +z, which the swing takes to the opposite of the direction.
  const double side = -dot(cross(swung_up, up), direction);
  const Quaternion twist = turn_around({0, 0, side >= 0 ? 1.0 : -1.0}, dot(swung_up, up));
  // The twist must act first, while the view still lies along z.
  const Quaternion turn = swing * twist;

  constexpr double kNoTurn = 1e-8, kNoAxis = 1e-6;
  const double angle = 2 * std::acos(std::clamp(turn.w, -1.0, 1.0)), sine = std::sin(angle / 2);
  // With a sine near 0 the division below would give no usable axis, and the turn is none or a
  // full one.
  if (std::abs(sine) < kNoTurn) return std::nullopt;
  const auto axis_part = [&](double part) {
    const double value = part / sine;
    // Rounding leftovers such as -1e-17 become a plain 0.
    return std::abs(value) < kNoAxis ? 0 : value;
  };
  return VrmlRotation{axis_part(turn.v.x), axis_part(turn.v.y), axis_part(turn.v.z), angle};
}

VrmlExporter::VrmlExporter()
    : Exporter({.caller = "QV_Export_VRML_File()", .label = "VRML", .is_text = true}) {
  option("output_texture_data", writes_textures_);
  option("embed_texture_images", embeds_images_);
  option("file_version", version_);
  option("add_url_prefix", adds_prefix_);
  option("url_string", url_prefix_);
}

// The header must be the first line, as VRML readers recognise the format and version by it. False
// means that writing the materials was stopped.
bool VrmlExporter::begin() {
  file().print(is_vrml1() ? "#VRML V1.0 ascii\n\n" : "#VRML V2.0 utf8\n\n");
  write_banner(file(), "#", "VRML");
  if (is_vrml1()) {
    file().print(
        "Separator {\n\nShapeHints {\n#\tvertexOrdering COUNTERCLOCKWISE\n"
        "#\tshapeType SOLID\n\tfaceType CONVEX\n}\n# Surface definitions\n");
    if (!write_materials()) return false;
  } else {
    file().print(
        "WorldInfo {\n\tinfo \"Gravity: off\"\n}\nNavigationInfo {\n\theadlight FALSE\n}\n"
        "\nTransform {\n\tchildren [\n");
  }
  write_camera();
  if (version_ != 10 && version_ != 20) return true;
  for (const Light &light : g_scene->lights) write_light(light);
  return true;
}

bool VrmlExporter::end() {
  file().print(is_vrml1() ? "}    # Closing scene separator\n"
                          : "\t]    # End of children nodes\n}    # End of outer Transform node\n");
  return true;
}

// Cameras without perspective are left out. The angle is twice the arc tangent of half the window
// over its distance: a window of 2 at distance 1 gives 1.571 radians. Without an orientation line,
// the reader's default view along -z applies.
void VrmlExporter::write_camera() {
  const CameraFacts facts = active_camera_facts();
  const Camera::Settings &camera = facts.camera.settings;
  if (camera.projection != tok::PERSPECTIVE) return;
  ++stats().cameras;
  const std::string_view indent = is_vrml1() ? "" : "\t\t";
  // VRML 2.0 has the angle of the picture's smaller side.
  const float window =
      is_vrml1() ? facts.window_height : std::min(facts.window_width, facts.window_height);
  file().print(indent, is_vrml1() ? "PerspectiveCamera {\n" : "Viewpoint {\n", indent,
               is_vrml1() ? "\theightAngle " : "\tfieldOfView ",
               2 * std::atan2(0.5 * window, camera.window_distance), '\n', indent, "\tposition ",
               facts.look_from, '\n');
  if (const auto turn = compute_vrml_orientation(facts.look_from, facts.look_at, facts.look_up)) {
    file().print(indent, "\torientation ", turn->x, ' ', turn->y, ' ', turn->z, ' ', turn->angle,
                 '\n');
  }
  if (is_vrml1()) file().print("\tfocalDistance ", camera.window_distance, '\n');
  file().print(indent, "}\n");
}

// Ambient lights have no node in VRML 1.0, where write_material() works the default one into the
// materials instead. They return before the count, so the statistics hold written lights only.
void VrmlExporter::write_light(const Light &light) {
  const Light::Settings &settings = light.settings;
  const bool is_ambient = settings.model == tok::AMBIENT_COMP;
  if (is_ambient && is_vrml1()) return;
  ++stats().lights;
  const std::string_view indent = is_vrml1() ? "" : "\t\t";
  const auto line = [&](std::string_view field, const auto &...values) {
    file().print(indent, '\t', field, ' ', values..., '\n');
  };
  const std::string_view on = settings.enabled ? "TRUE" : "FALSE";
  const QdVector colour = {settings.colour.r, settings.colour.g, settings.colour.b};
  file().print('\n', indent, "# Current light source name = ", comment_text(light.name), '\n');
  if (is_ambient) {
    file().print(indent, "# Ambient light source\n", indent, "PointLight {\n");
    line("ambientIntensity", settings.intensity);
    line("on", on);
    line("color", ' ', colour);
    line("intensity", 0);  // or it would also shine from the origin
    file().print(indent, "}\n");
    return;
  }

  const LightFacts facts = light_facts(light);
  const bool is_spot = settings.model == tok::LIGHT_SPOT;
  const bool is_directional = settings.model == tok::LIGHT_DIRECTION;
  file().print(indent, is_spot          ? "SpotLight {\n"
                       : is_directional ? "DirectionalLight {\n"
                                        : "PointLight {\n");
  line("color", ' ', colour);
  line("intensity", settings.intensity);
  if (!is_vrml1()) line("ambientIntensity", 0);
  line("on", on);
  if (is_spot || is_directional) line("direction", tidy(facts.direction));
  if (!is_directional) line("location", ' ', tidy(facts.position));
  if (is_spot) {
    // With a cutoff of 30 and a delta of 10 degrees, the cone ends at 0.524 radians, and in VRML
    // 2.0 full light reaches to 0.349.
    line("cutOffAngle", settings.cutoff * kRadians);
    if (is_vrml1()) {
      line("dropOffRate", 0);
    } else {
      line("beamWidth", (settings.cutoff - settings.delta) * kRadians);
    }
  }
  file().print(indent, "}\n");
}

bool VrmlExporter::write_materials() {
  const auto &surfaces = g_scene->surfaces;
  size_t done = 0;
  for (const Surface &surface : surfaces) {
    // Asked before each surface, so that an export can stop here; begin() then fails too.
    if (!go_on(done++, surfaces.size(), 1)) return false;
    if (!is_reserved_name(surface.name)) write_material(surface);
  }
  return true;
}

void VrmlExporter::write_material(const Surface &surface) {
  ++stats().surfaces;
  // The ambient part is multiplied by the colour of the default ambient light, if there is one:
  // 0.8 at a strength of 0.5 under a light of 0.5 gives 0.2.
  QdVector ambient = vector_of(ambient_colour(surface)) * surface.ambient;
  if (const Light *light = g_scene->lights.find(kDefaultAmbient)) {
    const QdColor &colour = light->settings.colour;
    ambient = {ambient.x * colour.r, ambient.y * colour.g, ambient.z * colour.b};
  }
  file().print("DEF ", name_of(surface), " Material {\n\tdiffuseColor ",
               vector_of(surface.colour) * surface.diffuse, "\n\tambientColor ", ambient,
               "\n\tspecularColor ", vector_of(specular_colour(surface)) * surface.specular,
               "\n\tshininess ", vrml_shininess(surface), "\n\ttransparency ",
               1 - surface.face_opacity, "\n\temissiveColor 0 0 0\n}\n");
}

// The first call for a surface issues a unique name and later calls return the same one, which
// lets USE match DEF. The key is the address, so surfaces must not move during an export.
// References into the map stay valid while it grows.
const std::string &VrmlExporter::name_of(const Surface &surface) {
  const auto [place, is_new] = surface_names_.try_emplace(&surface);
  if (is_new) place->second = names_.issue(identifier(surface.name));
  return place->second;
}

std::unique_ptr<Exporter> make_vrml_exporter() {
  return std::make_unique<VrmlExporter>();
}

}  // namespace qv
