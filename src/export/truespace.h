// trueSpace object files: a tree of groups and meshes, each a chunk with a number and its parent's.
//
//  truespace.cpp            the file, groups and meshes
//  truespace_materials.cpp  surfaces
#pragma once

#include <span>

#include "export/exporter.h"
#include "export/names.h"
#include "export/surface_image.h"

namespace qv {

struct TrueSpaceChunkType {
  std::string_view name;  ///< four letters
  uint16_t major, minor;
};

/// Opens a chunk, whose size is filled in at the end of the scope.
class TrueSpaceChunk {
 public:
  TrueSpaceChunk(ExportFile &file, const TrueSpaceChunkType &type, uint32_t id, uint32_t parent);
  TrueSpaceChunk(const TrueSpaceChunk &) = delete;
  ~TrueSpaceChunk();

 private:
  ExportFile &file_;
  uint64_t data_;  ///< where it begins
};

/// What all files of the family begin with.
void write_truespace_header(ExportFile &file);
/// A length and the characters.
void write_truespace_text(ExportFile &file, std::string_view text);
/// The name of an image as the format has it: in lower case, with an extension that it knows, and
/// without the folder unless the path is a full one.
std::string truespace_image_name(std::string_view path);
/// Three floats, none above 1.
void write_truespace_colour(ExportFile &file, const QvRgba &colour);

/// A surface as the material with that number of its mesh.
void write_truespace_material(ExportFile &file, const Surface &surface, uint16_t number,
                              int autofacet_angle);
/// The first image that colours the surface and the first that raises it, for the end of that.
void write_truespace_maps(ExportFile &file, std::span<const SurfaceImage> images);

}  // namespace qv
