// Named entities and the lists that hold them.
#pragma once

#include <list>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "core/vocabulary.h"

namespace qv {

struct Group;

/// What every named entity of a scene has. Hosts see it only as an opaque pointer.
struct Entity {
  Entity(Code kind, std::string name) : kind(kind), name(std::move(name)) {}
  Entity(const Entity &) = delete;
  Entity &operator=(const Entity &) = delete;

  const Code kind;         ///< tok::OBJECT, INSTANCE, GROUP, LIGHT, CAMERA, TEXTURE, SURFACE ...
  std::string name;        ///< change it through rename_any or NamedList::rename only
  Group *group = nullptr;  ///< the one that an object, an instance or a light is in
};

/// The entities of one kind in the order of their creation. Addresses are stable, names are unique,
/// and finding, adding and removing take constant time.
template <class T>
class NamedList {
 public:
  using List = std::list<T>;
  using iterator = typename List::iterator;
  using const_iterator = typename List::const_iterator;

  iterator begin() { return items_.begin(); }
  iterator end() { return items_.end(); }
  const_iterator begin() const { return items_.begin(); }
  const_iterator end() const { return items_.end(); }
  bool empty() const { return items_.empty(); }
  size_t size() const { return items_.size(); }
  T &front() { return items_.front(); }
  T &back() { return items_.back(); }

  /// The entity of exactly that name, or null. Reports nothing.
  T *find(std::string_view name) const {
    const auto found = by_name_.find(name);
    return found == by_name_.end() ? nullptr : &*found->second;
  }

  /// Appends an entity built from the arguments; its name must be free.
  template <class... Args>
  T &add(Args &&...args) {
    const iterator item = items_.emplace(items_.end(), std::forward<Args>(args)...);
    by_name_.emplace(item->name, item);
    return *item;
  }

  void remove(T &entity) {
    const auto found = by_name_.find(entity.name);
    const iterator item = found->second;
    by_name_.erase(found);
    items_.erase(item);
  }

  /// Removes all entities. Those that still go find the list empty.
  void clear() {
    by_name_.clear();
    List going;
    going.swap(items_);
  }

  /// The new name must be free.
  void rename(T &entity, std::string name) {
    const auto found = by_name_.find(entity.name);
    const iterator item = found->second;
    by_name_.erase(found);
    entity.name = std::move(name);
    by_name_.emplace(entity.name, item);
  }

 private:
  List items_;
  std::unordered_map<std::string_view, iterator> by_name_;  // keys lie in the entities
};

/// References to entities of a NamedList in an order of their own. Finding and removing one takes
/// constant time.
template <class T>
class RefList {
 public:
  using iterator = typename std::list<T *>::const_iterator;

  iterator begin() const { return items_.begin(); }
  iterator end() const { return items_.end(); }
  bool empty() const { return items_.empty(); }
  size_t size() const { return items_.size(); }

  /// The place of an entity that is in the list.
  iterator place_of(const T &entity) const { return places_.find(&entity)->second; }

  void append(T &entity) { insert(end(), entity); }
  void insert(iterator before, T &entity) {
    places_.emplace(&entity, items_.insert(before, &entity));
  }
  void remove(const T &entity) {
    const auto found = places_.find(&entity);
    items_.erase(found->second);
    places_.erase(found);
  }
  void clear() {
    items_.clear();
    places_.clear();
  }

 private:
  std::list<T *> items_;
  std::unordered_map<const T *, iterator> places_;
};

/// Holds one count in an entity's `users` while it points at it. The entity does not go away with
/// its last user: a list owns it.
template <class T>
class CountedRef {
 public:
  CountedRef() = default;
  CountedRef(T *target) : target_(target) { count(1); }
  CountedRef(const CountedRef &other) : CountedRef(other.target_) {}
  CountedRef(CountedRef &&other) noexcept : target_(std::exchange(other.target_, nullptr)) {}
  CountedRef &operator=(CountedRef other) noexcept {
    std::swap(target_, other.target_);
    return *this;
  }
  ~CountedRef() { count(-1); }

  T *get() const { return target_; }
  T *operator->() const { return target_; }
  T &operator*() const { return *target_; }
  explicit operator bool() const { return target_ != nullptr; }
  bool operator==(const T *other) const { return target_ == other; }
  bool operator==(const CountedRef &) const = default;

  /// For those who have set all counts to 0.
  void count_again() const { count(1); }

 private:
  void count(int change) const {
    if (target_) target_->users += change;
  }
  T *target_ = nullptr;
};

}  // namespace qv
