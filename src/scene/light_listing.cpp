// Listings of lights and of their shadow maps.
#include <algorithm>

#include "core/colour.h"
#include "core/output.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {
namespace {

// Prints lights and their shadow maps as indented text, reading the scene without changing it.
// list_lights takes one light by name or walks the scene's list, and hands each to print_light.
// That prints what depends on the light's model, then the common settings, and ends with
// list_shadow_maps, which can also be called by itself. Many sentences are pieced together from
// several print calls, so their order matters.
void print_position(const Light::Settings &light) {
  const bool is_spot = light.model == tok::LIGHT_SPOT;
  const QdVector &from = light.shine_from;
  print_text("\t\t%s light at (%.4f %.4f %.4f),\n", is_spot ? "Spot" : "Point", from.x, from.y,
             from.z);
  print_text("\t\ta unity intensity distance of %.4f,\n", light.distance);
  print_text("\t\tand a light decay factor of %d,\n", light.decay);
  // A point light stops after its decay line. So does a spot light with a dropoff of 0 or less,
  // whose target, cutoff and delta then stay out of the listing.
  if (!is_spot || light.dropoff <= 0) return;
  print_text("\t\tshines at ");
  print_vector(light.shine_at, true);
  print_text("\t\twith a dropoff factor of %d,\n", light.dropoff);
  print_text("\t\ta cutoff angle of %.4f.\n", light.cutoff);
  print_text("\t\tand a delta angle of %.4f.\n", light.delta);
}

void print_model(const Light::Settings &light) {
  if (light.model == tok::AMBIENT_COMP) {
    print_text("\t\tAmbient light\n");
  } else if (light.model == tok::LIGHT_DIRECTION) {
    print_text("\t\tDirectional light, vector = ");
    print_vector(light.shine_from, true);
  } else {
    // Whatever is neither ambient nor directional lands here, and is called a point light unless
    // its model is LIGHT_SPOT.
    print_position(light);
  }
}

void print_light(const Light &light) {
  const Light::Settings &settings = light.settings;
  print_text("\t\"%s\" :\n", light.name.c_str());
  print_model(settings);
  print_text("\t\ta colour of ");
  print_colour(settings.colour, true);
  print_text("\t\tand an intensity of %.2f\n", settings.intensity);
  print_text("\t\tLight enabled state is %s\n", on_off(settings.enabled));
  print_text("\t\tBDF save flag is %s\n", on_off(settings.bdf_save));
  if (const Instance *carrier = light.attached_instance) {
    print_text("\t\tand is attached to instance \"%s\".\n", carrier->name.c_str());
  }
  // An ambient light ends here, so shadow maps that it holds are not listed.
  if (settings.model == tok::AMBIENT_COMP) return;
  print_text("\t\tDiffuse colour computation is %s\n", on_off(settings.diffuse));
  print_text("\t\tSpecular colour computation is %s\n", on_off(settings.specular));
  print_text("\t\tCurrent transformation matrix:\n");
  matrix_print(light.matrix);
  list_shadow_maps(light);
}

void print_shadowmap(const ShadowMap &map) {
  const char *file_name = map.file_name.empty() ? "none specified" : map.file_name.c_str();
  // Counts the faces that are set: a map with two of them filled gives 2. The count may be wider
  // than the int that %d takes, hence the cast below.
  const auto images = std::ranges::count_if(map.faces, [](const auto &face) { return !!face; });
  const ShadowMapSettings &params = map.params;
  print_text("\t\t\tIdentification name = \"%s\"\n", map.name.c_str());
  print_text("\t\t\t\tShadow map filename = %s\n", file_name);
  print_text("\t\t\t\tEnabled state = %s\n", on_off(map.enabled));
  print_text("\t\t\t\tThe shadowmap %s generated/loaded\n", map.generated ? "is" : "has not been");
  print_text("\t\t\t\tThe shadowmap has %d shadowmap images\n", static_cast<int>(images));
  print_text("\t\t\t\tXY Resolution = %d\n", params.resolution);
  print_text("\t\t\t\t'Use global values' flag = %s\n", on_off(map.use_global_values));
  if (map.camera) {
    print_text("\t\t\t\tCamera '%s' is used for the shadowmap's creation\n",
               map.camera->name.c_str());
  }
  // This line is ended by the newline that starts the text after the token.
  print_text("\t\t\t\tCulling override: ");
  print_token_word(params.culling_override);
  print_text("\n\t\t\t\tAmbient Attenuation = %g\n", params.ambient_attenuation);
  print_text("\t\t\t\tNumber of Samples = %d\n", params.samples);
  print_text("\t\t\t\tRes Factor = %g\n", params.res_factor);
  print_text("\t\t\t\tBias0 = %g, Bias1 = %g\n", params.bias0, params.bias1);
  print_text("\t\t\t\tMinimum Samples = %d\n", params.min_samples);
  print_text("\t\t\t\tMinimum Size = %g\n", params.min_size);
}

}  // namespace

// The heading waits in `before` until there is a map to print, so a light without maps prints
// nothing. Afterwards `before` is a lone newline: two maps give heading, map, empty line, map.
void list_shadow_maps(const Light &light) {
  const char *before = "\t\tShadow maps:\n";
  for (const ShadowMap &map : light.shadow_maps) {
    print_text("%s", before);
    print_shadowmap(map);
    before = "\n";
  }
}

void list_lights(const char *name) {
  if (name) {
    // A name that finds no light prints no heading or other text here.
    if (const Light *light = find_light(name)) print_light(*light);
    return;
  }
  const NamedList<Light> &lights = g_scene->lights;
  print_text(lights.empty() ? "\nNo lights defined.\n" : "\nLights and their parameters:\n");
  for (const Light &light : lights) print_light(light);
}

}  // namespace qv
