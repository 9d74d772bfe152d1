// MIP-map files: the finished pyramid of an image, kept beside the other maps for the next run.
#pragma once

#include <string>

#include "materials/texture_image.h"

namespace qv {

/// Tells apart the image files that a MIP-map file's name could stand for: by path, size and date.
uint16_t source_mark(const std::string &path);

/// The path of the file that belongs to an image; empty when there is none.
std::string find_mip_file(const TextureImage &image);

/// Takes over the sizes of an image whose own file is missing; false when that can't be done.
bool adopt_mip_header(TextureImage &image);

/// Reads all levels into an image whose top level is allocated. False when the file is not newer
/// than the image file (empty path: there is none), does not belong to it, or is damaged.
bool read_mip_file(TextureImage &image, const std::string &image_path);

/// Writes a complete pyramid. A failure is reported, and leaves no file.
void write_mip_file(const TextureImage &image);

}  // namespace qv
