// The colour-name database: names from a text file, loaded when first needed, and the host's own.
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/vocabulary.h"
#include "quivex/core.h"

namespace qv {

struct ColourName {
  std::string name;
  uint8_t red, green, blue;

  QdColor colour() const { return {red / 255.0f, green / 255.0f, blue / 255.0f}; }
};

/// The names of one scene, newest first.
class ColourNames {
 public:
  const std::list<ColourName> &entries() const { return entries_; }
  const ColourName *find(std::string_view name) const;  ///< the newest, without regard to case
  void add(std::string name, uint8_t red, uint8_t green, uint8_t blue);
  void recolour(std::string_view name, uint8_t red, uint8_t green, uint8_t blue);
  bool loaded = false;  ///< the database file was read

 private:
  std::list<ColourName> entries_;
  std::unordered_map<std::string, std::list<ColourName>::iterator> newest_;  ///< by folded name
};

/// The colour of a name; white after a report when there is none.
QvRgba lookup_colour(std::string_view name);

/// Adds a name with a colour given in any model; reports and adds nothing when it is taken.
void add_lookup_colour(std::string_view name, Code model, const QdColor &components);
void copy_lookup_colour(std::string_view source, std::string_view destination);

/// The current scene's names, loaded if need be; null after a report when there are none.
const ColourNames *loaded_colour_names(const char *caller);

void show_colours();
/// Prints the colours whose names match a wildcard pattern.
void list_colour_names(const char *pattern);

}  // namespace qv
