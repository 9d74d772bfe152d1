#include "scene/surface_layer.h"

#include <algorithm>

#include "core/report.h"
#include "scene/hierarchy.h"

namespace qv {
namespace {

TextureLayer *require_layer(const char *caller, SurfaceLayers &layers, std::string_view name) {
  TextureLayer *layer = find_surftxtr(layers, name);
  if (!layer) report(Severity::error, "ERR_FIND_SURF_TXTR", caller, name);
  return layer;
}

}  // namespace

TextureLayer *find_surftxtr(SurfaceLayers &layers, std::string_view name) {
  const auto found = std::ranges::find(layers, name, &TextureLayer::name);
  return found == layers.end() ? nullptr : &*found;
}

bool alloc_surftxtr(SurfaceLayers &layers, TextureLayer layer, std::string_view texture) {
  if (!update_surftxtr_texturelink(layer, texture)) return false;
  layers.push_back(std::move(layer));
  return true;
}

bool update_surftxtr_texturelink(TextureLayer &layer, std::string_view name) {
  Texture *texture = find_texture(name);
  if (texture) layer.texture = texture;
  return texture;
}

bool remove_surftxtr_node(SurfaceLayers &layers, std::string_view name) {
  TextureLayer *layer = require_layer(running_command(), layers, name);
  if (layer) layers.erase(layers.begin() + (layer - layers.data()));
  return layer;
}

bool rename_surftxtr_node(SurfaceLayers &layers, std::string_view old_name,
                          std::string_view new_name) {
  const char *const caller = running_command();
  TextureLayer *layer = require_layer(caller, layers, old_name);
  if (!layer) return false;
  if (find_surftxtr(layers, new_name)) {
    report(Severity::error, "ERR_RENAME_TXTR_REF", caller, new_name);
    return false;
  }
  layer->name = new_name;
  return true;
}

TextureLayer &move_surftxtr_node(SurfaceLayers &layers, TextureLayer &layer, int step) {
  const auto place = &layer - layers.data() + step;
  if (place < 0 || place >= std::ssize(layers)) return layer;
  std::swap(layer, layers[place]);
  return layers[place];
}

}  // namespace qv
