// Loading texture images and making their pyramids.
#pragma once

#include "scene/texture_image.h"

namespace qv {

/// A square picture of 2^level texels a side for the library to fill; null when there is no memory.
TextureImageRef make_texture_image(std::string name, int level, int channels);

/// Loads the picture unless it is there or has failed before. False when it can't be had. A pass
/// calls it beforehand for all that it may need.
bool load_texture_image(TextureImage &image);
/// Finds out the sizes only.
bool read_texture_header(TextureImage &image);
/// Frees the picture; the next use loads its file again.
void unload_texture_image(TextureImage &image);

/// Computes the levels from the lowest one there down to `level`. Without memory for them only the
/// top level stays.
void compute_mipmap(TextureImage &image, int level);
/// Makes room for all levels but the top one; false after a report.
bool allocate_lower_levels(TextureImage &image);
void free_mipmap_levels(TextureImage &image);

/// Makes the image's postage stamp anew from its file; false leaves an empty one marked as failed.
bool make_postage_stamp(TextureImage &image);

/// A channel of the top level as bytes, for hosts; valid until the image is unloaded. Null when it
/// isn't loaded, or has no such channel.
const uint8_t *texture_plane(TextureImage &image, int channel);

}  // namespace qv
