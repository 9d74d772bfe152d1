/*
 * Writes what a 3DS file holds besides meshes and materials: the editor's views, ambient light,
 * background, fog, cameras and lights. The methods share the open file and the global scene, and
 * nest chunks by the lifetime of Chunk3ds objects, so a block often ends one chunk before a flag
 * that belongs beside it. Cameras and lights come with facts worked out elsewhere, which are
 * turned here into the angles, lenses and positions that are written.
 */
#include <numbers>

#include "core/colour.h"
#include "core/report.h"
#include "export/3ds.h"
#include "export/3ds_maps.h"
#include "materials/texture_image.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr char kCaller[] = "QV_3DS_Write_CameraAndLights()";

/// The lens in millimetres by the horizontal field of view in degrees.
constexpr struct {
  // The angles fall from entry to entry while the lenses grow. The binary search in
  // lens_from_fov() needs that order, and two equal angles in a row could make it divide by zero.
  float angle;
  int16_t lens;
} kLenses[] = {
    {115, 15},      {108.5f, 16},   {102, 17},      {99.42f, 18},    {96.857f, 19},  {94.286f, 20},
    {86.57f, 23},   {84, 24},       {82.09f, 25},   {76.36f, 28},    {72.546f, 30},  {66.81f, 33},
    {63, 35},       {57.32f, 40},   {51.6f, 45},    {46, 50},        {43.4f, 55},    {40.85f, 60},
    {38.28f, 65},   {35.71f, 70},   {33.142f, 75},  {30.57f, 80},    {28, 85},       {26.62f, 90},
    {25.3f, 95},    {24, 100},      {23.14f, 105},  {22.2f, 110},    {21.42f, 115},  {20.57f, 120},
    {19.7f, 125},   {18.85f, 130},  {18, 135},      {17.53f, 140},   {16.62f, 150},  {15.69f, 160},
    {14.31f, 175},  {13.84f, 180},  {12, 200},      {11.41f, 225},   {10.83f, 250},  {10.25f, 275},
    {9.67f, 300},   {9.08f, 325},   {8.5f, 350},    {7.91f, 375},    {7.33f, 400},   {6.75f, 425},
    {6.16f, 450},   {5.58f, 475},   {5, 500},       {4.76f, 525},    {4.54f, 550},   {4.34f, 575},
    {4.17f, 600},   {4, 625},       {3.846f, 650},  {3.7f, 675},     {3.448f, 725},  {3.33f, 750},
    {3.225f, 775},  {3.125f, 800},  {3.03f, 825},   {2.94f, 850},    {2.85f, 875},   {2.78f, 900},
    {2.7f, 925},    {2.63f, 950},   {2.56f, 975},   {2.5f, 1000},    {2.272f, 1100}, {2.08f, 1200},
    {1.92f, 1300},  {1.785f, 1400}, {1.667f, 1500}, {1.5625f, 1600}, {1.47f, 1700},  {1.38f, 1800},
    {1.315f, 1900}, {1.25f, 2000},
};

// Interpolates between the last entry that is at least as wide as the angle and the first that is
// narrower. For 48.8 degrees these are 51.6 (45 mm) and 46 (50 mm); the part is -2.8 / -5.6 = 0.5,
// so the lens is 47.5 mm. An angle from the table gives its own lens, as the part is 0.
float lens_from_fov(float angle) {
  const auto wider = [&](const auto &entry) { return entry.angle >= angle; };
  const auto next = std::ranges::partition_point(kLenses, wider);
  // Beyond the ends of the table the lens stays at 15 or 2000 mm. This test also has to come
  // before std::prev(), which needs an entry in front.
  if (next == std::begin(kLenses)) return kLenses[0].lens;
  const auto &before = *std::prev(next);
  if (next == std::end(kLenses)) return before.lens;
  const float part = (angle - before.angle) / (next->angle - before.angle);
  return before.lens + part * static_cast<float>(next->lens - before.lens);
}

float degrees(float radians) {
  return radians * (180 / std::numbers::pi_v<float>);
}

}  // namespace

/// Three views along the axes and one through the camera, each for two states of the editor.
void Exporter3ds::write_views(std::string_view camera_name) {
  // The last two views have the same place. Only the one of type 0xFFFF can carry the camera's
  // name; the others get a blank.
  constexpr struct {
    uint16_t x, y, type;
  } kViews[] = {{0, 14, 1}, {335, 14, 5}, {0, 292, 3}, {335, 292, 0xFFFF}, {335, 292, 0}};
  constexpr uint16_t kCamera = 0xFFFF;

  Chunk3ds layout(file(), 0x7001);
  for (const uint32_t value : {3, 3, 0, 0, 0, 3, 3}) file().u16(value);
  {
    Chunk3ds size(file(), 0x7020);
    for (const uint32_t value : {0, 0, 671, 557}) file().u16(value);
  }
  for (const uint32_t id : {0x7012, 0x7011}) {
    for (const auto &view : kViews) {
      Chunk3ds chunk(file(), id);
      // The plus signs turn the 16-bit members into int, since all elements of a braced list in a
      // loop must have one type.
      for (const uint32_t value : {1, 0, +view.x, +view.y, 336, 279, +view.type}) {
        file().u16(value);
      }
      for (const float value : {1, 0, 0, 0, 20, 30}) file().f32(value);  // zoom, centre, angles
      std::string name(view.type == kCamera && !camera_name.empty() ? camera_name : " ");
      // The name takes up a fixed number of bytes; a shorter one is filled up with zeros.
      name.resize(kNameLength + 1);
      file().bytes(name);
    }
  }
}

void Exporter3ds::write_ambient_light() {
  const Light *const ambient = g_scene->lights.find(kDefaultAmbient);
  if (!ambient) return;
  Chunk3ds chunk(file(), 0x2100);
  for (const uint32_t id : {0x0010, 0x0013}) {
    write_colour(id, ambient->settings.colour, ambient->settings.intensity);
  }
}

// Picks one of three forms: gradient, image or plain colour. Each is a chunk with the values,
// followed by a flag chunk with the next number, such as 0x1300 and 0x1301. A surface without an
// image ends up at the plain colour.
void Exporter3ds::write_background() {
  const auto &background = g_scene->opt.background;
  const auto write_twice = [&](const QvRgba &colour) {
    write_colour(0x0010, rgb(colour));
    write_colour(0x0013, rgb(colour));
  };
  if (background.colouring && background.scheme == tok::GRADIENT) {
    {
      Chunk3ds gradient(file(), 0x1300);
      file().f32(background.horizon);
      write_twice(background.top);
      // There is room for one colour at the horizon, while the scene can have one for each side of
      // it. The upper one is taken if it is enabled.
      write_twice(background.top_horizon_enabled ? background.top_horizon
                                                 : background.bottom_horizon);
      write_twice(background.bottom);
    }
    write_flag(0x1301);
    return;
  }
  if (background.colouring && background.scheme == tok::SURFACE && background.surface) {
    if (const auto image = surface_image(*background.surface)) {
      write_image_name_3ds(file(), 0x1100, image->texture.mapping.image->file_name);
      write_flag(0x1101);
      return;
    }
  }
  {
    Chunk3ds solid(file(), 0x1200);
    write_twice(background.colour);
  }
  write_flag(0x1201);
}

void Exporter3ds::write_fog() {
  const auto &fog = g_scene->opt.fog;
  if (!fog.enabled) return;
  {
    Chunk3ds chunk(file(), 0x2200);
    for (const float value : {fog.near_distance, fog.near_blend, fog.far_distance, fog.far_blend}) {
      file().f32(value);
    }
    write_colour(0x0010, rgb(fog.colour));
    // This flag lies within the fog chunk, whereas 0x2201 follows after it.
    if (fog.fog_background) write_flag(0x2210);
  }
  write_flag(0x2201);
}

void Exporter3ds::write_camera(const CameraFacts &facts, const std::string &name) {
  const Camera::Settings &camera = facts.camera.settings;
  report(Severity::info, "INFO_EXPORT_3DS_CAMEXP", kCaller, facts.camera.name, name);
  ++stats().cameras;
  // An orthographic camera becomes a user view instead of a camera object, so its issued name
  // shows up in the report but not in the chunk.
  if (camera.projection == tok::ORTHOGRAPHIC) {
    QdVector back;
    vector_direction_distance(facts.look_from, facts.look_at, back);
    Chunk3ds view(file(), 0x3000);
    Chunk3ds user(file(), 0x3070);
    write_point(facts.look_at);
    file().f32(camera.window_width);
    // Both angles come from the unit vector "back". With 0, 0, 1 they are 0; with 1, 0, 0 the
    // first is -90, and with 0, 1, 0 the second is 90.
    file().f32(-(degrees(std::atan2(-back.z, back.x)) + 90));
    // Rounding can leave a component slightly above 1, for which acos would give NaN.
    file().f32(90 - degrees(std::acos(std::clamp(back.y, -1.0f, 1.0f))));
    file().f32(-camera.twist);
    return;
  }
  Chunk3ds object(file(), 0x4000);
  write_text(name);
  Chunk3ds chunk(file(), 0x4700);
  write_point(facts.look_from);
  write_point(facts.look_at);
  file().f32(-camera.twist);
  // Half the window's width and its distance make a right triangle with half the angle. A width of
  // 2 at distance 1 gives 90 degrees, and thus a lens of about 21.7 mm.
  file().f32(
      lens_from_fov(2 * degrees(std::atan2(facts.window_width / 2, camera.window_distance))));
  write_flag(0x4710);
}

void Exporter3ds::write_lights() {
  const auto box = worldspace_extents();
  for (const Light &light : g_scene->lights) {
    const Code model = light.settings.model;
    // Ambient light has no position and is left to write_ambient_light().
    if (is_reserved_name(light.name) || model == tok::AMBIENT_COMP) continue;
    const LightFacts facts = light_facts(light);
    QdVector position = facts.position;
    if (model == tok::LIGHT_DIRECTION) {
      report(Severity::warning, "INFO_EXPORT_3DS_DIR_LITE", kCaller, light.name);
      // Without extents there is nothing to measure the distance by, and the light is left out
      // after the warning.
      if (!box) continue;
      // A point light, far enough for rays that are nearly parallel.
      const QdVector size = box->maximum - box->minimum;
      // Measured from the centre of the scene, against the direction of the light. A box of 10 by
      // 4 by 4 puts it 2.5 * 10 / 2 = 12.5 away, well outside the box.
      const float distance = 2.5f * std::max({size.x, size.y, size.z}) / 2;
      position = (box->minimum + box->maximum) * 0.5f - facts.direction * distance;
    }
    write_light(light, facts, position);
  }
}

void Exporter3ds::write_light(const Light &light, const LightFacts &facts,
                              const QdVector &position) {
  constexpr float kWidestCone = 160;
  const Light::Settings &settings = light.settings;
  const std::string name = object_names_.issue(light.name);
  report(Severity::info, "INFO_EXPORT_3DS_LITEEXP", kCaller, light.name, name);
  ++stats().lights;

  Chunk3ds object(file(), 0x4000);
  write_text(name);
  Chunk3ds chunk(file(), 0x4600);
  write_point(position);
  write_colour(0x0010, settings.colour);
  if (!settings.enabled) write_flag(0x4620);
  {
    Chunk3ds intensity(file(), 0x465B);
    file().f32(settings.intensity);
  }
  // All other models are complete as point lights; what follows belongs to the cone.
  if (settings.model != tok::LIGHT_SPOT) return;
  Chunk3ds spot(file(), 0x4610);
  write_point(facts.target);
  // The settings hold half angles, the file whole ones: a cutoff of 30 with a delta of 5 gives
  // cones of 50 and 60 degrees. A cutoff of 90 would give 180 and is held at 160.
  file().f32(std::min(2 * (settings.cutoff - settings.delta), kWidestCone));
  file().f32(std::min(2 * settings.cutoff, kWidestCone));
  const bool has_shadows = std::ranges::any_of(
      light.shadow_maps, [](const ShadowMap &map) { return map.name == "default" && map.enabled; });
  if (has_shadows) write_flag(0x4630);
  write_flag(0x4650);
}

}  // namespace qv
