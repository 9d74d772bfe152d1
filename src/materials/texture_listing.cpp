// Listing and comparing textures.
#include <algorithm>

#include "core/output.h"
#include "core/report.h"
#include "materials/texture_image.h"
#include "materials/textures.h"
#include "scene/scene.h"

namespace qv {
namespace {

// Null stands for a texture without its own transform, so callers must test it before use.
// Otherwise the pointer leads into the texture's transform and lives no longer than that.
const QdMatrix *matrix_of(const Texture &texture) {
  return texture.transform ? &texture.transform->matrix : nullptr;
}

// The word goes out through its own call, so the text is printed in three pieces and `end` has to
// bring any line break.
void print_word(const char *label, Code code, const char *end) {
  print_text("%s", label);
  print_token_word(code);
  print_text("%s", end);
}

void print_alpha(const AlphaSource &alpha) {
  print_text("\t\t\tAlpha Channel Source = %s\n", std::string(token_to_word(alpha.type)).c_str());
  print_text("\t\t\t\tInvert alpha channel output = %s", on_off(alpha.invert));
  print_text("\n\t\t\t\tChroma key color = (%g, %g, %g)\n", alpha.key_colour.r, alpha.key_colour.g,
             alpha.key_colour.b);
  print_text("\t\t\t\tChrome key tolerance = (%d, %d, %d)\n", alpha.tolerance[0],
             alpha.tolerance[1], alpha.tolerance[2]);
}

void print_image_state(const TextureImage &image) {
  print_text(image.loaded ? "\t\t\tThe texture image has been loaded into memory\n"
                          : "\t\t\tThe texture image has not been loaded into memory yet\n");
  if (image.load_failed) {
    print_text("\t\t\tAn error was encountered while loading in the texture image\n");
  }
  if (image.mip_failed) {
    print_text(
        "\t\t\tAn error was encountered while making one or more levels of the MIPmap"
        " pyramid.\n");
  }
  // Levels count down from `top_level`, the full image, to `lowest_level`, the smallest one made.
  // With 8 and 5 this prints "3 of 8", as the full image isn't counted; when both are equal there
  // are no sub-levels.
  if (image.lowest_level < image.top_level) {
    print_text("\t\t\t%d of %d MIPmap levels have been computed.\n",
               image.top_level - image.lowest_level, image.top_level);
  } else {
    print_text("\t\t\tNo MIPmap sub-levels have been computed yet.\n");
  }
}

void print_pattern(const PatternParams &pattern) {
  print_word("\t\tProcedural texture: ", pattern.code, ".\n");
  int number = 0;
  for (const QvRgba &c : {pattern.colour1, pattern.colour2, pattern.colour3}) {
    print_text("\t\t\tColor # %d = (%g %g %g).\n", ++number, c.r, c.g, c.b);
  }
  if (pattern.colour_map) {
    print_text("\t\t\tColourmap '%s' is selected.\n", pattern.colour_map->name.c_str());
    print_word("\t\t\t\tInterpolation type is ", pattern.colour_map->interpolation, "\n");
  }
  print_text("\t\t\tNumber of octaves of noise = ");
  if (pattern.octaves < 1) {
    print_text("defaulted to 6.\n");
  } else {
    print_text("%d.\n", pattern.octaves);
  }
  print_text("\t\t\tTurbulence scaling factor = %g\n", pattern.turbulence);
  print_text("\t\t\tStarting frequency for Perlin Turbulence generator = %g\n", pattern.frequency);
  for (int i = 0; i < 6; ++i) {
    print_text("\t\t\tParameter value # %d = %g.\n", i + 1, pattern.param[i]);
  }
}

void print_texture(const Texture &texture) {
  print_text("\n\tTexture name: \"%s\"\n", texture.name.c_str());
  print_text("\t\tEnable state = %s\n", on_off(texture.enabled));
  print_text("\t\tBDF save flag is %s\n", on_off(texture.bdf_save));
  print_text("\t\tNumber of surfaces pointing at texture = %d\n", texture.users);
  // The two kinds use different members: an image texture ends here, after its mapping, and only a
  // procedural one goes on to its pattern and matrix.
  if (!texture.procedural) {
    print_mapping(texture.mapping);
    print_text("\t\t\tTexture map matrix is %scomputed.\n",
               texture.map_matrix_computed ? "" : "not ");
    return;
  }
  print_pattern(texture.pattern);
  if (const QdMatrix *matrix = matrix_of(texture)) {
    print_text("\t\tThe modified global 3D texture transformation matrix:\n");
    matrix_print(*matrix);
  }
}

// Values must match exactly, without a tolerance, so parameters that differ by rounding alone make
// the patterns different.
bool same_pattern(const PatternParams &a, const PatternParams &b) {
  return a.code == b.code && a.colour1 == b.colour1 && a.colour2 == b.colour2 &&
         a.colour3 == b.colour3 && a.colour_map == b.colour_map &&
         std::ranges::equal(a.param, b.param) && a.fractal_weight == b.fractal_weight &&
         a.frequency == b.frequency && a.turbulence == b.turbulence && a.octaves == b.octaves;
}

}  // namespace

// Prints as far as the data allows: without an image nothing but the fatal report, without a
// readable header just the name and type.
void print_mapping(const ImageMapping &mapping) {
  if (!mapping.image) {
    report(Severity::fatal, "FATAL_NO_VALID2DIMG", running_command());
    return;
  }
  TextureImage &image = *mapping.image;
  print_text("\t\t2D texture mapping:\n\t\t\tImage name: %s.\n", image.file_name.c_str());
  print_word("\t\t\tType = ", image.type, "");
  // The size printed below comes from the header, so this has to run first. It takes a non-const
  // image though the mapping is const, so listing may change the image's state.
  if (!read_texture_header(image)) {
    print_text("\n\t\t\tThe texture image header could not be read.\n");
    return;
  }
  print_text("\n\t\t\tResolution: x = %d, y = %d, z = %d\n", image.width, image.height,
             image.channels);
  print_word("\t\t\tSampling method = ", mapping.sampling, "");
  if (mapping.sampling == tok::EWA) {
    if (mapping.ewa_pyramid) print_text("\n\t\t\tOn a texture pyramid.");
    if (mapping.ewa_clamp) print_text("\n\t\t\tWith clamping set to %d.", mapping.ewa_clamp);
  }
  print_text("\n");
  print_alpha(mapping.alpha);
  print_image_state(image);
  const TextureWindow &window = mapping.window;
  print_text("\t\t\tWindow = (%g, %g) to (%g, %g).\n", window.u_min, window.v_min, window.u_max,
             window.v_max);
  print_text("\t\t\tMIPmap blurring amount is %g.\n", mapping.mipmap_blur);
  print_text("\t\t\tU wrap-around is %s.\n", mapping.wrap_u ? "on" : "off");
  print_text("\t\t\tV wrap-around is %s.\n", mapping.wrap_v ? "on" : "off");
}

// A name that isn't found makes the result false, even when both names are the same unknown one.
// Names, save flags and user counts play no part, so two textures of different names can be equal.
bool compare_textures(std::string_view first_name, std::string_view second_name) {
  const Texture *first = find_texture(first_name), *second = find_texture(second_name);
  if (!first || !second) return false;
  // The kinds must agree before the contents are compared, as only the part for the first
  // texture's kind is looked at afterwards.
  if (first->procedural != second->procedural || first->enabled != second->enabled ||
      first->map_matrix_computed != second->map_matrix_computed) {
    return false;
  }
  if (!first->procedural) return compare_mappings(first->mapping, second->mapping);
  const QdMatrix *a = matrix_of(*first), *b = matrix_of(*second);
  // Two matrices are compared by value. If one or both are missing, the pointers are compared
  // instead, which is true only when both are null.
  return same_pattern(first->pattern, second->pattern) && (a && b ? *a == *b : a == b);
}

// A null `name` lists all textures. An empty list is reported before the name is looked at, and a
// name that isn't found prints no texture.
void list_textures(const char *name) {
  const NamedList<Texture> &textures = g_scene->textures;
  if (textures.empty()) {
    print_text("\nNo textures defined\n");
  } else if (name) {
    if (const Texture *texture = find_texture(name)) print_texture(*texture);
  } else {
    print_text("\nCurrently defined textures:\n");
    for (const Texture &texture : textures) print_texture(texture);
  }
}

}  // namespace qv
