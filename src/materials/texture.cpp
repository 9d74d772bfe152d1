// The textures of the current scene.
#include "materials/textures.h"

#include "core/report.h"
#include "materials/texture_image.h"
#include "scene/scene.h"

namespace qv {
namespace {

// An override of DISABLED leaves a mapping its own filter. Another value wins, so with POINTSAMPLE
// there a mapping that asks for EWA is point sampled.
Code effective_filter(const ImageMapping &mapping) {
  const Code override = g_scene->opt.filter_override;
  return override == tok::DISABLED ? mapping.sampling : override;
}

/// Gives the settings the image that an update names, or keeps theirs.
void update_image(TextureSettings &settings, const TextureUpdate &update) {
  ImageMapping &mapping = settings.mapping;
  if (update.image_file.empty()) {
    // The alpha source may have changed even though the file hasn't, and images are shared by file
    // and alpha together.
    relink_texture_image(mapping);
  } else {
    attach_texture_image(mapping, update.image_file, update.image_type);
    if (update.make_stamp && !mapping.image->stamp) make_postage_stamp(*mapping.image);
  }
  // The mapping must have an image by now; update_texture() refuses an image texture that has
  // neither a file nor an old image.
  if (g_scene->opt.preload_textures) load_texture_image(*mapping.image);
}

/// Leaves a texture only what its kind has.
void drop_other_kind(TextureSettings &settings, bool names_pattern) {
  if (settings.procedural) {
    settings.mapping = {};
    // When the update names a pattern but the settings hold OFF, the parameters and the transform
    // both start afresh.
    if (names_pattern && settings.pattern.code == tok::OFF) {
      settings.pattern = {};
      settings.transform.reset();
    }
  } else {
    settings.transform.reset();
  }
}

/// Calls a function for the image of the named texture, or for all, those of surfaces' maps too.
void for_images(const char *name, void (*act)(TextureImage &)) {
  if (name) {
    const Texture *texture = find_texture(name);
    if (texture && texture->mapping.image) act(*texture->mapping.image);
    return;
  }
  for (const std::weak_ptr<TextureImage> &shared : g_scene->texture_images) {
    // The list doesn't own the images: lock() lets those already gone be skipped and keeps the
    // others alive while act() runs.
    if (const TextureImageRef image = shared.lock()) act(*image);
  }
}

}  // namespace

Texture *update_texture(std::string_view name, TextureSettings settings,
                        const TextureUpdate &update) {
  constexpr char kCaller[] = "update_texture_node()";
  if (name.empty()) {
    report(Severity::error, "ERR_TXTR_0_NAME", kCaller);
    return nullptr;
  }
  auto &textures = g_scene->textures;
  Texture *texture = textures.find(name);
  const bool had_image = texture && !texture->procedural && texture->mapping.image;
  if (!settings.procedural && update.image_file.empty() && !had_image) {
    report(Severity::error, "ERR_UPDTXTR_FN", kCaller);
    return nullptr;
  }
  if (settings.procedural && !texture && !update.names_pattern) {
    report(Severity::error, "ERR_UPDTXTR_3DNAME", kCaller);
    return nullptr;
  }
  // The refusals all lie above this point, before anything is created or changed, which is what
  // lets null mean no change.
  if (texture && texture->procedural != settings.procedural) settings.stamp.reset();
  drop_other_kind(settings, update.names_pattern);
  if (!settings.procedural) {
    if (!settings.mapping.image && had_image) settings.mapping.image = texture->mapping.image;
    update_image(settings, update);
  }
  if (!texture) texture = &textures.add(std::string(name));
  // Assigns only the TextureSettings part, in place, so pointers to an existing texture stay
  // valid.
  static_cast<TextureSettings &>(*texture) = std::move(settings);
  // Point sampling uses no smaller levels, but they may go only if no other mapping shares the
  // image. The count is taken after the move, when settings no longer holds a reference; the
  // scene's weak list doesn't count.
  if (had_image && !texture->procedural && texture->mapping.image.use_count() == 1 &&
      effective_filter(texture->mapping) == tok::POINTSAMPLE) {
    free_mipmap_levels(*texture->mapping.image);
  }
  return texture;
}

void free_texture_mipmaps(const char *name) {
  for_images(name, free_mipmap_levels);
}

void unload_texture_images(const char *name) {
  for_images(name, unload_texture_image);
}

void free_postage_stamps() {
  for_images(nullptr, [](TextureImage &image) { image.stamp.reset(); });
}

void retry_failed_images() {
  // Only clears the mark; nothing is loaded here.
  for_images(nullptr, [](TextureImage &image) { image.load_failed = false; });
}

}  // namespace qv
