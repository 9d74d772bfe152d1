// Listings of lights and of their shadow maps.
#include <algorithm>

#include "core/colour.h"
#include "core/output.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {
namespace {

void print_position(const QvLight::Settings &light) {
  const bool is_spot = light.model == tok::LIGHT_SPOT;
  const QdVector &from = light.shine_from;
  QV_Printf("\t\t%s light at (%.4f %.4f %.4f),\n", is_spot ? "Spot" : "Point", from.x, from.y,
            from.z);
  QV_Printf("\t\ta unity intensity distance of %.4f,\n", light.distance);
  QV_Printf("\t\tand a light decay factor of %d,\n", light.decay);
  if (!is_spot || light.dropoff <= 0) return;
  QV_Printf("\t\tshines at ");
  print_vector(light.shine_at, true);
  QV_Printf("\t\twith a dropoff factor of %d,\n", light.dropoff);
  QV_Printf("\t\ta cutoff angle of %.4f.\n", light.cutoff);
  QV_Printf("\t\tand a delta angle of %.4f.\n", light.delta);
}

void print_model(const QvLight::Settings &light) {
  if (light.model == tok::AMBIENT_COMP) {
    QV_Printf("\t\tAmbient light\n");
  } else if (light.model == tok::LIGHT_DIRECTION) {
    QV_Printf("\t\tDirectional light, vector = ");
    print_vector(light.shine_from, true);
  } else {
    print_position(light);
  }
}

void print_light(const QvLight &light) {
  const QvLight::Settings &settings = light.settings;
  QV_Printf("\t\"%s\" :\n", light.name.c_str());
  print_model(settings);
  QV_Printf("\t\ta colour of ");
  print_colour(settings.colour, true);
  QV_Printf("\t\tand an intensity of %.2f\n", settings.intensity);
  QV_Printf("\t\tLight enabled state is %s\n", on_off(settings.enabled));
  QV_Printf("\t\tBDF save flag is %s\n", on_off(settings.bdf_save));
  if (const QvInstance *carrier = light.attached_instance) {
    QV_Printf("\t\tand is attached to instance \"%s\".\n", carrier->name.c_str());
  }
  if (settings.model == tok::AMBIENT_COMP) return;
  QV_Printf("\t\tDiffuse colour computation is %s\n", on_off(settings.diffuse));
  QV_Printf("\t\tSpecular colour computation is %s\n", on_off(settings.specular));
  QV_Printf("\t\tCurrent transformation matrix:\n");
  matrix_print(light.matrix);
  list_shadowmaps(light);
}

void print_shadowmap(const QvShadowMap &map) {
  const char *file_name = map.file_name.empty() ? "none specified" : map.file_name.c_str();
  const auto images = std::ranges::count_if(map.faces, [](const auto &face) { return !!face; });
  const QvShadowMapParams &params = map.params;
  QV_Printf("\t\t\tIdentification name = \"%s\"\n", map.name.c_str());
  QV_Printf("\t\t\t\tShadow map filename = %s\n", file_name);
  QV_Printf("\t\t\t\tEnabled state = %s\n", on_off(map.enabled));
  QV_Printf("\t\t\t\tThe shadowmap %s generated/loaded\n", map.generated ? "is" : "has not been");
  QV_Printf("\t\t\t\tThe shadowmap has %d shadowmap images\n", static_cast<int>(images));
  QV_Printf("\t\t\t\tXY Resolution = %d\n", params.resolution);
  QV_Printf("\t\t\t\t'Use global values' flag = %s\n", on_off(map.use_global_values));
  if (map.camera) {
    QV_Printf("\t\t\t\tCamera '%s' is used for the shadowmap's creation\n",
              map.camera->name.c_str());
  }
  QV_Printf("\t\t\t\tCulling override: ");
  print_token_word(params.culling_override);
  QV_Printf("\n\t\t\t\tAmbient Attenuation = %g\n", params.ambient_attenuation);
  QV_Printf("\t\t\t\tNumber of Samples = %d\n", params.samples);
  QV_Printf("\t\t\t\tRes Factor = %g\n", params.res_factor);
  QV_Printf("\t\t\t\tBias0 = %g, Bias1 = %g\n", params.bias0, params.bias1);
  QV_Printf("\t\t\t\tMinimum Samples = %d\n", params.min_samples);
  QV_Printf("\t\t\t\tMinimum Size = %g\n", params.min_size);
}

}  // namespace

void list_shadowmaps(const QvLight &light) {
  const char *before = "\t\tShadow maps:\n";
  for (const QvShadowMap &map : light.shadow_maps) {
    QV_Printf("%s", before);
    print_shadowmap(map);
    before = "\n";
  }
}

void list_lights(const char *name) {
  if (name) {
    if (const QvLight *light = find_light(name)) print_light(*light);
    return;
  }
  const NamedList<QvLight> &lights = qv_current_scene->lights;
  QV_Printf(lights.empty() ? "\nNo lights defined.\n" : "\nLights and their parameters:\n");
  for (const QvLight &light : lights) print_light(light);
}

}  // namespace qv
