/*
 * Edits a surface's ordered list of texture layers. Removing and renaming find their layer through
 * require_layer, which reports a miss for the running command. Adding links the texture before it
 * appends, so a failed link leaves the list alone. Pointers to layers hold only until the vector
 * grows or shrinks.
 */
#include "scene/surface_layer.h"

#include <algorithm>

#include "core/report.h"
#include "scene/hierarchy.h"

namespace qv {
namespace {

TextureLayer *require_layer(const char *caller, SurfaceLayers &layers, std::string_view name) {
  TextureLayer *layer = find_layer(layers, name);
  if (!layer) report(Severity::error, "ERR_FIND_SURF_TXTR", caller, name);
  return layer;
}

}  // namespace

TextureLayer *find_layer(SurfaceLayers &layers, std::string_view name) {
  const auto found = std::ranges::find(layers, name, &TextureLayer::name);
  return found == layers.end() ? nullptr : &*found;
}

bool add_texture_layer(SurfaceLayers &layers, TextureLayer layer, std::string_view texture) {
  if (!link_layer_texture(layer, texture)) return false;
  layers.push_back(std::move(layer));
  return true;
}

bool link_layer_texture(TextureLayer &layer, std::string_view name) {
  Texture *texture = find_texture(name);
  if (texture) layer.texture = texture;
  return texture;
}

bool remove_surface_layer(SurfaceLayers &layers, std::string_view name) {
  TextureLayer *layer = require_layer(running_command(), layers, name);
  if (layer) layers.erase(layers.begin() + (layer - layers.data()));
  // After the erasure the pointer merely tells whether a layer was found; it must not be followed.
  return layer;
}

bool rename_surface_layer(SurfaceLayers &layers, std::string_view old_name,
                          std::string_view new_name) {
  const char *const caller = running_command();
  TextureLayer *layer = require_layer(caller, layers, old_name);
  if (!layer) return false;
  if (find_layer(layers, new_name)) {
    report(Severity::error, "ERR_RENAME_TXTR_REF", caller, new_name);
    return false;
  }
  layer->name = new_name;
  return true;
}

TextureLayer &move_surface_layer(SurfaceLayers &layers, TextureLayer &layer, int step) {
  // Of three layers, the last one moved by 1 would get place 2 + 1 = 3, past the end, and stays.
  // Otherwise the contents are swapped, so the caller's old reference now shows the neighbour.
  const auto place = &layer - layers.data() + step;
  if (place < 0 || place >= std::ssize(layers)) return layer;
  std::swap(layer, layers[place]);
  return layers[place];
}

}  // namespace qv
