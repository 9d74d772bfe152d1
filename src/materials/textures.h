// Commands, files and images of textures.
#pragma once

#include <span>
#include <string_view>

#include "scene/bdf.h"
#include "scene/colour_map.h"
#include "scene/texture.h"

namespace qv {

/// What a command or a file says about a texture beside its settings.
struct TextureUpdate {
  std::string_view image_file = {};  ///< empty: none is named
  Code image_type = 0;               ///< TIFFIMG, TARGA ...
  bool names_pattern = false;        ///< a new procedural texture must
  bool make_stamp = true;            ///< of a new image
};

/// Stores settings into a texture, or creates it. Null after a report: nothing has changed then.
Texture *update_texture(std::string_view name, TextureSettings settings,
                        const TextureUpdate &update);
bool compare_textures(std::string_view first, std::string_view second);
void list_textures(const char *name);
void write_bdf_textures(BdfWriter &file, const BdfSelection &selection);
bool read_bdf_texture(BdfReader &file, const BdfSelection &selection);

/// Prints what a mapping shows, for the listings.
void print_mapping(const ImageMapping &mapping);

// With a name the images of one texture, with null those of all.
void free_texture_mipmaps(const char *name);
void unload_texture_images(const char *name);
void free_postage_stamps();

/// Lets the next use of an image that could not be loaded try again. Each picture begins with it.
void retry_failed_images();

/// Chooses the kernel of the elliptical filter, BOX to MITCHELL. Up to four values: its support in
/// pixels, and its parameters.
void change_ewa_filter(Code kernel, std::span<const float> values);
/// Prints the options of the texture filters.
void print_filter_options();

}  // namespace qv
