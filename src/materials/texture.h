// The textures of the current scene.
#pragma once

#include <string_view>

#include "scene/texture.h"

namespace qv {

/// What a command or a file says about a texture beside its settings.
struct TextureUpdate {
  std::string_view image_file;  ///< empty: none is named
  Code image_type = 0;          ///< TIFFIMG, TARGA ...
  bool names_pattern = false;   ///< a new procedural texture must
  bool make_stamp = true;       ///< of a new image
};

/// Stores settings into a texture, or creates it. Null after a report: nothing has changed then.
QvTextureParams *update_texture(std::string_view name, TextureSettings settings,
                                const TextureUpdate &update);

/// Points a mapping at an image, which mappings of the same file with the same alpha share.
void attach_texture_image(ImageMapping &mapping, std::string_view file, Code type);
/// To be called when the mapping's alpha source has changed: gives it the image that fits.
void relink_texture_image(ImageMapping &mapping);

/// Whether two mappings show the same image in the same way.
bool compare_mappings(const ImageMapping &a, const ImageMapping &b);
/// Prints what a mapping shows, for the listings.
void print_mapping(const ImageMapping &mapping);

/// True when some texture asks for the elliptical filter, which needs derivatives.
bool is_ewa_used();

}  // namespace qv
