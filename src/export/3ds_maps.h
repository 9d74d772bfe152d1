// The images of 3D Studio materials.
#pragma once

#include <span>

#include "export/export_file.h"
#include "export/surface_image.h"

namespace qv {

/// The name of an image as the format has it: eight capitals and an extension that it knows.
std::string image_name_3ds(std::string_view path);
void write_image_name_3ds(ExportFile &file, uint32_t chunk, std::string_view path);

/// A material knows one image for each purpose; the first layer that asks for it gets it.
void write_maps_3ds(ExportFile &file, std::span<const SurfaceImage> images);

/// The surroundings that a surface mirrors: those that the program renders itself, or an image.
void write_reflection_3ds(ExportFile &file, const Surface &surface);

}  // namespace qv
