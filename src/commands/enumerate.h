// Enumerations: what matches a pattern is counted first, then handed to a callback one by one.
//
// The callback may remove or rename entities. So the matches are noted by name, and looked up again
// when their turn comes: what does not go by its name any more is left out.
#pragma once

#include <algorithm>
#include <functional>
#include <iterator>
#include <string>
#include <type_traits>
#include <vector>

#include "core/text.h"
#include "quivex/scene.h"
#include "scene/node.h"

namespace qv {

struct EnumerateRequest {
  const char *pattern;
  bool ignore_case = false;
  intptr_t user1 = 0, user2 = 0;
  QvEnumerateCallback callback = nullptr;  ///< null: only count
  QdToken kind = nullptr, sub_kind = nullptr;
};

/// Enumerates entities of the current scene, or entries of lists that they hold. Answers the number
/// of matches, also when the callback ends the enumeration early; -1 after a report for a bad
/// pattern, or for kinds that cannot be enumerated.
int enumerate(const EnumerateRequest &request);

struct EnumerateMatch {
  std::string name;
  std::string second_name = {};  ///< of the entry in the entity's list
  size_t position = 0;           ///< of the entry when the enumeration began
};

/// Hands the matches to the callback. `locate` puts a match's entity and names into the record, or
/// answers false when it is gone. `first` stands for the entity when nothing matches.
int call_back(const EnumerateRequest &request, const std::vector<EnumerateMatch> &matches,
              const void *first,
              const std::function<bool(const EnumerateMatch &, QvEnumerateInfo &)> &locate);

/// Calls `add` for every entity whose name matches. False for a bad pattern.
template <class Range, class Add>
bool for_each_match(const EnumerateRequest &request, Range &&range, Add &&add) {
  for (auto &entity : range) {
    switch (pattern_match(request.pattern, entity.name.c_str(), request.ignore_case)) {
      case Match::yes:
        add(entity);
        break;
      case Match::no:
        break;
      case Match::bad_pattern:
        return false;
    }
  }
  return true;
}

/// The frame for entities by name. `find` takes a name, and the record for what else it may fill
/// in.
template <class Range, class Find>
int enumerate_names(const EnumerateRequest &request, Range &&range, Find &&find) {
  std::vector<EnumerateMatch> matches;
  if (!for_each_match(request, range, [&](auto &entity) { matches.push_back({entity.name}); })) {
    return 0;
  }
  const auto locate = [&](const EnumerateMatch &match, QvEnumerateInfo &info) {
    auto *entity = find(match.name, info);
    if (!entity) return false;
    info.name = entity->name.c_str();
    info.entity = const_cast<std::remove_cvref_t<decltype(*entity)> *>(entity);
    return true;
  };
  const void *first = range.begin() == range.end() ? nullptr : &*range.begin();
  return call_back(request, matches, first, locate);
}

template <class T>
int enumerate_names(const EnumerateRequest &request, const NamedList<T> &list) {
  return enumerate_names(
      request, list, [&](const std::string &name, QvEnumerateInfo &) { return list.find(name); });
}

/// What a match of a list's entry stands for now. Several entries can have one name, so the place
/// counts as long as nothing has moved.
template <class Entries, class NameOf>
auto find_entry(Entries &entries, const EnumerateMatch &match, NameOf &name_of) {
  const auto has_name = [&](const auto &entry) {
    return std::invoke(name_of, entry) == match.second_name;
  };
  if (match.position < entries.size()) {
    const auto entry = std::next(entries.begin(), match.position);
    if (has_name(*entry)) return entry;
  }
  return std::find_if(entries.begin(), entries.end(), has_name);
}

/// The frame for the entries of lists that the matching entities hold: `entries_of` takes an
/// entity, `name_of` an entry.
template <class T, class EntriesOf, class NameOf>
int enumerate_entries(const EnumerateRequest &request, NamedList<T> &list, EntriesOf &&entries_of,
                      NameOf &&name_of) {
  std::vector<EnumerateMatch> matches;
  const auto add = [&](T &entity) {
    size_t position = 0;
    for (const auto &entry : std::invoke(entries_of, entity)) {
      matches.push_back({entity.name, std::invoke(name_of, entry), position++});
    }
  };
  if (!for_each_match(request, list, add)) return 0;

  const auto locate = [&](const EnumerateMatch &match, QvEnumerateInfo &info) {
    T *entity = list.find(match.name);
    if (!entity) return false;
    auto &entries = std::invoke(entries_of, *entity);
    const auto entry = find_entry(entries, match, name_of);
    if (entry == entries.end()) return false;
    info.name = entity->name.c_str();
    info.second_name = std::invoke(name_of, *entry).c_str();
    info.entity = entity;
    if constexpr (std::is_pointer_v<std::remove_cvref_t<decltype(*entry)>>) {
      info.entry = *entry;
    } else {
      info.entry = &*entry;
    }
    return true;
  };
  return call_back(request, matches, list.empty() ? nullptr : &list.front(), locate);
}

}  // namespace qv
