// Listings of texture layers.
#include "core/maths.h"
#include "core/output.h"
#include "scene/surface_listing.h"

namespace qv {
namespace {

// The word of a token ends without a line break, so the text after each print_named_word call has
// to begin with one. Mask and source are tokens, the rest are plain numbers.
void print_colour_change(const char *name, const LayerColour &colour) {
  // The names are bound by position, so both triples must keep the order red, green, blue.
  const auto &[red, green, blue] = colour.multiplier;
  const auto &[red_bias, green_bias, blue_bias] = colour.bias;
  print_text("\t\t\t\t\t%s surface colour\n", name);
  print_named_word("\t\t\t\t\t\tBlending mask = ", colour.mask);
  print_text("\n\t\t\t\t\t\tColor blend value is %g\n", colour.blend);
  print_named_word("\t\t\t\t\t\tModulation source = ", colour.source);
  print_text("\n\t\t\t\t\t\tMultiplier = (%g,%g,%g)\n", red, green, blue);
  print_text("\t\t\t\t\t\tBias = (%g,%g,%g)\n", red_bias, green_bias, blue_bias);
}

// Prints both directions whatever they hold, so the caller has to test layer.bump first.
void print_bump(const TextureLayer &layer) {
  print_text("\t\t\t\t\tBump mapping\n");
  print_text("\t\t\t\t\t\tU multiplier = %g\n", layer.bump_u.multiplier);
  print_text("\t\t\t\t\t\tV multiplier = %g\n", layer.bump_v.multiplier);
  print_text("\t\t\t\t\t\tU bias = %g\n", layer.bump_u.bias);
  print_text("\t\t\t\t\t\tV bias = %g\n", layer.bump_v.bias);
  print_named_word("\t\t\t\t\t\tBump U modulation source = ", layer.bump_u.source);
  print_named_word("\n\t\t\t\t\t\tBump V modulation source = ", layer.bump_v.source);
  print_text("\n");
}

// Tests its switch itself, unlike print_bump, so print_changes can call it for both opacities
// without a condition. Inversion changes only the word in the heading; multiplier and bias are
// printed as stored.
void print_opacity_change(const char *kind, const LayerOpacity &opacity) {
  if (!opacity.enabled) return;
  print_text("\t\t\t\t\tSurface %s %s\n", kind, opacity.inverted ? "transparency" : "opacity");
  print_text("\t\t\t\t\t\tMultiplier = %g\n", opacity.multiplier);
  print_text("\t\t\t\t\t\tBias = %g\n", opacity.bias);
  print_named_word("\t\t\t\t\t\tModulation source = ", opacity.source);
  print_text("\n");
}

void print_coefficient_change(const char *name, const LayerNumber &number) {
  print_text("\t\t\t\t\t%s shading coefficient mapping\n", name);
  print_text("\n\t\t\t\t\t\tMixing value is %g\n", number.mix);
  print_named_word("\t\t\t\t\t\tModulation source = ", number.source);
  print_text("\n\t\t\t\t\t\tMultiplier = %g\n", number.multiplier);
  print_text("\t\t\t\t\t\tBias = %g\n", number.bias);
}

// Needs a layer whose texture is set, since it is read at once. The kind of texture decides what
// follows: scaling and offset for an image, the world space option and a matrix for a pattern.
void print_texture(const TextureLayer &layer) {
  const bool is_pattern = layer.texture->procedural;
  print_text("\t\t\t\t%s:\n", is_pattern ? "3d procedural texture" : "2d texture");
  print_text("\t\t\t\t\tName = \"%s\"\n", layer.texture->name.c_str());
  if (!is_pattern) {
    // The listing shows the reciprocal of the stored scale: a u_scale of 0.25 is printed as 4. The
    // offsets are printed unchanged.
    print_text("\t\t\t\tU,V scaling = %g, %g\n", 1 / layer.u_scale, 1 / layer.v_scale);
    print_text("\t\t\t\tU,V offset = %g, %g\n\n", layer.u_offset, layer.v_offset);
    return;
  }
  print_text("\t\t\t\tWorldspace option is %s\n", on_off(layer.in_world));
  // Leaves before the heading, so that it never stands there without a matrix.
  if (!layer.transform) return;
  print_text("\t\t\t\tThe modified transformation matrix:\n");
  matrix_print(layer.transform->matrix);
}

// Names and values are matched by position alone: the first colour is called Diffuse, the second
// Ambient. The order of layer_colours and layer_coefficients must therefore agree with kNames, and
// neither may yield more than its five entries.
void print_changes(const TextureLayer &layer) {
  const auto switches = layer_switches(layer);
  print_text("\t\t\t\tModulated surface parameters:\n");
  if (std::ranges::none_of(switches, [](const bool *is_on) { return *is_on; })) {
    print_text("\t\t\t\t\tNone currently enabled\n");
  }
  constexpr const char *kNames[] = {"Diffuse", "Ambient", "Specular", "Luminous", "Reflected"};
  const char *const *name = kNames;
  for (const LayerColour *colour : layer_colours(layer)) print_colour_change(*name++, *colour);
  if (layer.bump) print_bump(layer);
  print_opacity_change("face", layer.face_opacity);
  print_opacity_change("reflect", layer.reflect_opacity);
  // Starts again at Diffuse, because the colour loop has moved the pointer on.
  name = kNames;
  for (const LayerNumber *number : layer_coefficients(layer)) {
    print_coefficient_change(*name++, *number);
  }
}

// Matched by position as well, but in another order than in print_changes: Specular is fifth here,
// not third, and two opacities follow. layer_mixes must keep to this order and yield at most seven
// values.
void print_mixes(const TextureLayer &layer) {
  constexpr const char *kNames[] = {"Diffuse coeff",    "Ambient coeff",  "Luminous coeff",
                                    "Reflected coeff",  "Specular coeff", "Face opacity",
                                    "Reflected opacity"};
  const char *const *name = kNames;
  for (const float *mix : layer_mixes(layer)) {
    print_text("\t\t\t\t%s mix from previous layer = %g\n", *name++, *mix);
  }
}

}  // namespace

// Lists the layers in their stored order, which gives the "mix from previous layer" values their
// meaning. A disabled layer is listed in full too.
void print_layers(const SurfaceLayers &layers) {
  if (layers.empty()) {
    print_text("\t\tNo textures associated with surface\n");
    return;
  }
  print_text("\t\tTextures associated with surface:\n");
  for (const TextureLayer &layer : layers) {
    print_text("\t\t\tTexture reference node name: \"%s\"\n", layer.name.c_str());
    print_text("\t\t\t\tEnabled = %s\n", on_off(layer.enabled));
    print_texture(layer);
    print_changes(layer);
    print_mixes(layer);
    const QvRgba &matte = layer.matte_colour;
    // Two significant digits are kept, so 0.3333 is listed as 0.33.
    print_text("\t\t\t\tMatting is %s. Matte colour = (%.2g %.2g %.2g)\n", on_off(layer.matting),
               matte.r, matte.g, matte.b);
  }
}

}  // namespace qv
