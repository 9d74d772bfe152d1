// Texture definitions, colour maps and texture projections.
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "core/maths.h"
#include "scene/node.h"
#include "scene/pattern_params.h"
#include "scene/postage_stamp.h"

namespace qv {

/// A texture's own transformation and its inverse, kept for the lookups.
struct TextureTransform {
  QdMatrix matrix = kIdentity;
  QdMatrix inverse = kIdentity;
  MatrixClass matrix_class = MatrixClass::identity;

  bool operator==(const TextureTransform &) const = default;
};

/// What the alpha of an image is made of.
struct AlphaSource {
  Code type = tok::TYPE1;  ///< TYPE1: the file's own; OFF: none; TYPE2 to TYPE10: from its colours
  QvRgba key_colour = {0, 0, 0, 1};        ///< TYPE2 makes it transparent
  std::array<uint16_t, 3> tolerance = {};  ///< of the key in red, green and blue, 0 to 255
  bool invert = false;

  bool operator==(const AlphaSource &) const = default;
};

/// The part of an image that a texture shows.
struct TextureWindow {
  float u_min = 0, v_min = 0, u_max = 1, v_max = 1;

  float width() const { return u_max - u_min; }
  float height() const { return v_max - v_min; }

  bool operator==(const TextureWindow &) const = default;
};

struct TextureImage;  // scene/texture_image.h
/// Mappings of the same file with the same alpha share an image. The last of them frees it.
using TextureImageRef = std::shared_ptr<TextureImage>;

/// How an image lies on a surface, or on a face of its surroundings.
struct ImageMapping {
  TextureImageRef image = {};
  TextureWindow window = {};
  bool wrap_u = true, wrap_v = true;
  float mipmap_blur = 0.5f;
  AlphaSource alpha = {};
  Code sampling = tok::MIPMAP;  ///< POINTSAMPLE, BILINEAR, MIPMAP, EWA, or DISABLED for none known
  bool ewa_pyramid = false;
  int16_t ewa_clamp = 0;
};

/// What a texture is: all that a copy takes over.
struct TextureSettings {
  bool procedural = false;  ///< else it shows an image
  bool enabled = true;
  bool bdf_save = true;
  ImageMapping mapping = {};                       ///< of an image texture
  bool map_matrix_computed = false;                ///< of an image texture
  PatternParams pattern = {};                      ///< of a procedural texture
  std::optional<TextureTransform> transform = {};  ///< of a procedural texture
  std::optional<PostageStamp> stamp = {};          ///< that of an image texture is its image's
};

struct Texture : Entity, TextureSettings {
  explicit Texture(std::string name) : Entity(tok::TEXTURE, std::move(name)) {}

  int32_t users = 0;  ///< surface layers and environment maps that show it
};
using TextureRef = CountedRef<Texture>;

/// A colour map: a table of colours that patterns, backgrounds and solarizing look up.
struct ColourMap : Entity {
  explicit ColourMap(std::string name) : Entity(tok::COLOURMAP, std::move(name)) {}

  Code interpolation = tok::LINEAR;  ///< LINEAR, or CARDINAL with at least 4 entries
  std::vector<QvRgba> entries;       ///< at least 2
  int32_t users = 0;
};
using ColourMapRef = CountedRef<ColourMap>;

/// An explicit texture projection of an object or an instance.
struct TextureProjection {
  bool enabled = false;
  Code model = tok::SPHERICAL;      ///< ORTHOGRAPHIC, SPHERICAL, CYLINDRICAL or BOX
  Code coord_system = tok::OBJECT;  ///< PRIMITIVE, OBJECT, INSTANCE or WORLD
  QdVector origin = {0, 0, 0};
  QdVector upoint = {1, 0, 0}, vpoint = {0, 1, 0}, wpoint = {0, 0, 1};
  QdVector u_axis = {1, 0, 0}, v_axis = {0, 1, 0}, w_axis = {0, 0, 1};
  float u_length = 1, v_length = 1, w_length = 1;
};

// --- the textures of the current scene -----------------------------------------------------------

void init_default_texture();

/// The settings of a texture, or those of a new one, for a command to change. When the texture is
/// of the other kind, the settings of the wanted one start with their defaults.
TextureSettings texture_settings_for_edit(const Texture *texture, bool procedural);

/// Sets the number of octaves; one above 10 is reported and changes nothing.
void set_octaves(PatternParams &pattern, int octaves, const char *caller);
constexpr uint16_t key_tolerance(int32_t value) {
  return static_cast<uint16_t>(std::clamp(value, 0, INT16_MAX));
}

void delete_texture(Texture &texture);
void copy_texture(std::string_view source, std::string_view destination);

/// Points a mapping at an image, which mappings of the same file with the same alpha share.
void attach_texture_image(ImageMapping &mapping, std::string_view file, Code type);
/// To be called when the mapping's alpha source has changed: gives it the image that fits.
void relink_texture_image(ImageMapping &mapping);

/// Whether two mappings show the same image in the same way.
bool compare_mappings(const ImageMapping &a, const ImageMapping &b);

/// True when some texture asks for the elliptical filter, which needs derivatives.
bool is_ewa_used();

}  // namespace qv
