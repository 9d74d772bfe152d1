// Entities of a scene file whose names are taken, and references to entities that come later.
#include <algorithm>
#include <array>
#include <unordered_map>
#include <utility>

#include "core/report.h"
#include "core/text.h"
#include "scene/bdf.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {

namespace {

/// A name together with the kind of its entity.
struct Key {
  Code kind;
  std::string name;
  bool operator==(const Key &) const = default;
};

struct KeyHash {
  size_t operator()(const Key &key) const {
    // Multiplying by an odd number gives different kinds different values, so an object and an
    // instance of the same name don't share a hash.
    return std::hash<std::string>()(key.name) ^ (key.kind * size_t{0x9e3779b97f4a7c15});
  }
};

template <class T>
using KeyMap = std::unordered_map<Key, T, KeyHash>;

/// Remembers the suffixes given to the names that clashed last, so that many copies of one name are
/// numbered in one go.
struct Suffixes {
  // One of the names that clashed most recently, as spelled in the file, with the suffix it was
  // given last.
  struct Slot {
    Key key;
    int stamp = 0;  ///< 0: free
    int last = 1;
  };
  std::array<Slot, 4> slots;
  int next_stamp = 1;
  KeyMap<int> first_free;  ///< by base name: the suffixes from 2 up to here are taken
};

struct Reference {
  Resolve kind;
  std::string referring, first, second;
};

// Two kinds can use the same name without disturbing each other, since the kind is part of the
// key.
KeyMap<std::string> g_unique_names;  // by the name in the file
Suffixes g_suffixes;
// Filled while blocks are read and worked off in the same order, on which the rebuilt lists of
// disabled instances depend.
std::vector<Reference> g_references;

bool is_taken(Code kind, const std::string &name) {
  const Scene &scene = *g_scene;
  switch (kind) {
    case tok::OBJECT:
      return scene.objects.find(name);
    case tok::INSTANCE:
      return scene.instances.find(name);
    case tok::LIGHT:
      return scene.lights.find(name);
    case tok::TEXTURE:
      return scene.textures.find(name);
    case tok::CAMERA:
      return scene.cameras.find(name);
    case tok::SURFACE:
      return scene.surfaces.find(name);
  }
  // After the report the name counts as free, which also ends the search loops in
  // make_name_unique().
  report_unknown_code("QV_BDF_MakeNameUnique()");
  return false;
}

/// Without the number that an earlier clash has appended.
std::string_view base_name(std::string_view name) {
  // "lamp#12" gives "lamp". "lamp12" stays whole, as no # stands before its digits, and so does
  // "123", where nothing but digits is found.
  const size_t end = name.find_last_not_of("0123456789");
  return end != std::string_view::npos && name[end] == '#' ? name.substr(0, end) : name;
}

// `referring` already is a final name, while `first` is still the one from the file and is
// translated here for parents and disabled instances. Cameras, lights and shadow maps get it as it
// stands.
void resolve(const Reference &reference) {
  const auto &[kind, referring, first, second] = reference;
  switch (kind) {
    case Resolve::instance_below_object:
      attach_child(tok::OBJECT, translate_name(tok::OBJECT, first), referring);
      return;
    case Resolve::instance_below_instance:
      attach_child(tok::INSTANCE, translate_name(tok::INSTANCE, first), referring);
      return;
    case Resolve::camera_on_instance:
    case Resolve::camera_mirror_on_instance:
    case Resolve::camera_mirror_on_object:
      resolve_camera_attachment(kind, referring, first);
      return;
    case Resolve::light_on_instance:
      resolve_light_attachment(referring, first);
      return;
    case Resolve::shadowmap_camera:
      resolve_shadow_map_camera(referring, first, second);
      return;
    case Resolve::reflectmap_disabled:
    case Resolve::cubemap_disabled:
      // The referring instance may no longer exist; its reference is then dropped without a
      // report.
      if (Instance *instance = find_instance(referring)) {
        change_disabled_instance(kind == Resolve::cubemap_disabled
                                     ? instance->auto_cube_map.disabled_instances
                                     : instance->auto_reflect_map.disabled_instances,
                                 translate_name(tok::INSTANCE, first), false);
      }
      return;
  }
  report_unknown_code("QV_BDF_ResolveData()");
}

}  // namespace

// Finds a free name and records the translation, but reserves nothing: the name is taken once the
// caller has added an entity under it.
std::string make_name_unique(Code kind, std::string_view name) {
  Key key{kind, std::string(name)};
  // Numbering goes by the base, so a clash of "lamp#2" leads to "lamp#3" and not to "lamp#2#2".
  const std::string base(base_name(name));
  const auto candidate = [&](int suffix) { return base + '#' + std::to_string(suffix); };

  auto &slots = g_suffixes.slots;
  auto slot = std::find_if(slots.begin(), slots.end(),
                           [&](const auto &s) { return s.stamp != 0 && s.key == key; });
  int suffix;
  if (slot != slots.end()) {
    suffix = slot->last + 2;
    while (is_taken(kind, candidate(suffix))) ++suffix;
  } else {
    // Free slots have stamp 0 and win; after that the slot unused for longest is replaced. Stamps
    // 5, 2, 0, 0 pick the third slot.
    slot = std::min_element(slots.begin(), slots.end(),
                            [](const auto &a, const auto &b) { return a.stamp < b.stamp; });
    // A reference into the map, so the search below also saves its progress. It starts at 2: if
    // "lamp#2" is taken, the result is 3, and the next search for this base begins there.
    int &first_free = g_suffixes.first_free.try_emplace({kind, base}, 2).first->second;
    while (is_taken(kind, candidate(first_free))) ++first_free;
    suffix = first_free;
  }
  std::string unique_name = candidate(suffix);
  add_translation(kind, name, unique_name);
  *slot = {std::move(key), g_suffixes.next_stamp++, suffix};
  return unique_name;
}

void add_translation(Code kind, std::string_view name, std::string_view unique_name) {
  // The first entity of a name is the one that references mean.
  g_unique_names.try_emplace({kind, std::string(name)}, unique_name);
}

// A name without an entry comes back unchanged, so callers can pass any name from the file.
std::string translate_name(Code kind, std::string_view name) {
  const auto found = g_unique_names.find({kind, std::string(name)});
  return found == g_unique_names.end() ? std::string(name) : found->second;
}

void forget_translations() {
  g_unique_names.clear();
  g_suffixes = {};
}

void queue_reference(Resolve kind, std::string_view referring, std::string_view first,
                     std::string_view second) {
  // Copies the names, as the reader that owns them is gone by the time they are resolved.
  g_references.push_back({kind, std::string(referring), std::string(first), std::string(second)});
}

// Must run before forget_translations(), because resolve() translates names. The queue stays
// filled until forget_references().
void resolve_references() {
  for (const Reference &reference : g_references) resolve(reference);
}

void forget_references() {
  g_references.clear();
}

bool BdfSelection::matches(const std::string &name) const {
  return pattern.empty() || pattern_match(pattern.c_str(), name.c_str(), false) == Match::yes;
}

}  // namespace qv
