/*
 * Hands out texture images so that mappings with the same file, type and effective alpha share
 * one. The scene's list holds weak references, so it keeps no image alive. A new image gets only
 * these three values; no file is read here.
 */
#include "scene/texture_image.h"

#include <algorithm>

#include "core/memory.h"
#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// Without the settings that make no difference, so that images can be shared more often.
AlphaSource normalised(const AlphaSource &alpha) {
  // TYPE1 with and without invert gives equal results, so both find the same image.
  AlphaSource result;
  result.type = alpha.type;
  if (is_made_from_colours(alpha)) result.invert = alpha.invert;
  if (is_chroma_key(alpha)) result.tolerance = alpha.tolerance;
  if (alpha.type == tok::TYPE2) result.key_colour = alpha.key_colour;
  return result;
}

}  // namespace

void FreeTexels::operator()(Texel *texels) const {
  const size_t bytes = count * sizeof(Texel);
  count_memory(-static_cast<int64_t>(bytes));
  // The count must be that of the allocation, as it also picks the way to free.
  if (bytes >= kLargeBlock) {
    free_large(texels);
  } else {
    ::operator delete(texels);
  }
}

TextureImageRef share_texture_image(std::string_view file, Code type, const AlphaSource &alpha) {
  if (file.empty()) report(Severity::fatal, "FATAL_IMG_0_LEN", running_command());
  auto &images = g_scene->texture_images;
  const AlphaSource wanted = normalised(alpha);
  // Must come first: the loop uses what lock() returns without a test.
  std::erase_if(images, [](const auto &image) { return image.expired(); });
  for (const std::weak_ptr<TextureImage> &shared : images) {
    TextureImageRef image = shared.lock();
    if (image->file_name == file && image->type == type && image->alpha == wanted) return image;
  }
  auto image = std::make_shared<TextureImage>();
  image->file_name = file;
  image->type = type;
  image->alpha = wanted;
  images.push_back(image);
  return image;
}

}  // namespace qv
