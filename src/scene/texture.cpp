// The textures of the current scene.
#include "scene/texture.h"

#include "core/report.h"
#include "scene/scene.h"
#include "scene/texture_image.h"

namespace qv {

// The procedural flag has to be set, since new settings describe an image texture. The reference
// is to the stored texture, so the changes take effect at once.
void init_default_texture() {
  TextureSettings &settings = g_scene->textures.add("default");
  settings.procedural = true;
  settings.pattern.code = pattern::hlssweep;
}

// Works on a copy without name and user count, so the scene's texture stays as it is until the
// caller writes the result back. No texture with procedural true also passes through the change of
// kind, as defaults are those of an image texture.
TextureSettings texture_settings_for_edit(const Texture *texture, bool procedural) {
  TextureSettings settings;
  if (texture) settings = *texture;
  if (settings.procedural == procedural) return settings;
  settings.procedural = procedural;
  settings.bdf_save = true;
  settings.stamp.reset();
  // Only the settings of the new kind are reset. A mapping survives the change to a pattern, but
  // is cleared on the way back.
  if (procedural) {
    settings.pattern = {};
    settings.transform.reset();
  } else {
    settings.mapping = {};
    settings.map_matrix_computed = false;
  }
  return settings;
}

void set_octaves(PatternParams &pattern, int octaves, const char *caller) {
  if (octaves > kMaxOctaves) {
    report(Severity::error, "ERR_NUM_OCT", caller);
  } else {
    pattern.octaves = octaves;
  }
}

// A texture still in use is refused, because the layers and maps that count as users refer to it.
// After a removal the caller's reference is no longer valid.
void delete_texture(Texture &texture) {
  if (texture.users != 0) {
    report(Severity::error, "ERR_TXTR_SURFPNT", running_command(), texture.name);
  } else {
    g_scene->textures.remove(texture);
  }
}

void copy_texture(std::string_view source_name, std::string_view copy_name) {
  if (source_name == copy_name) {
    report(Severity::error, "ERR_COPY_TEXTURE", running_command(), source_name);
    return;
  }
  const Texture *source = find_texture(source_name);
  if (!source) return;
  NamedList<Texture> &textures = g_scene->textures;
  Texture *copy = textures.find(copy_name);
  if (!copy) copy = &textures.add(std::string(copy_name));
  // Assigns the settings part only, so an existing destination keeps its name and user count, and
  // its users show the new settings. The image itself is shared, not duplicated.
  static_cast<TextureSettings &>(*copy) = *source;
}

// An empty file name detaches the image; share_texture_image would report it as fatal. The
// mapping's alpha must be set beforehand, as it helps to choose the image.
void attach_texture_image(ImageMapping &mapping, std::string_view file, Code type) {
  mapping.image = file.empty() ? nullptr : share_texture_image(file, type, mapping.alpha);
}

void relink_texture_image(ImageMapping &mapping) {
  if (!mapping.image || mapping.image->in_memory) return;
  // Keeps the old image alive while its name is being looked up and until its stamp has been
  // passed on.
  const TextureImageRef old = mapping.image;
  mapping.image = share_texture_image(old->file_name, old->type, mapping.alpha);
  if (!mapping.image->stamp) mapping.image->stamp = old->stamp;
}

// An override decides alone, whatever the textures ask for. Otherwise one image texture with EWA
// is enough, even a disabled one.
bool is_ewa_used() {
  const SceneOptions &options = g_scene->opt;
  if (options.filter_override != tok::DISABLED) return options.filter_override == tok::EWA;
  for (const Texture &texture : g_scene->textures) {
    if (!texture.procedural && texture.mapping.sampling == tok::EWA) return true;
  }
  return false;
}

bool compare_mappings(const ImageMapping &a, const ImageMapping &b) {
  // Two mappings without an image count as equal here, one with and one without do not.
  const bool same_image = a.image && b.image ? a.image->file_name == b.image->file_name &&
                                                   a.image->type == b.image->type
                                             : !a.image == !b.image;
  return same_image && a.window == b.window && a.wrap_u == b.wrap_u && a.wrap_v == b.wrap_v &&
         a.mipmap_blur == b.mipmap_blur && a.alpha == b.alpha && a.sampling == b.sampling &&
         a.ewa_pyramid == b.ewa_pyramid && a.ewa_clamp == b.ewa_clamp;
}

}  // namespace qv
