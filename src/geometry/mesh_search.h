// Finding equal things in large meshes in constant time each.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

#include "core/maths.h"
#include "core/memory.h"

namespace qv {

inline uint64_t mix_hash(uint64_t hash, uint64_t value) {
  hash = (hash ^ value) * 0x9e3779b97f4a7c15u;
  return hash ^ hash >> 32;
}

/// Numbered items by a hash of what they are. Those of other hashes may turn up as well.
///
///   for (int32_t i = items.newest(hash); i >= 0; i = items.next(i)) ...
class HashChains {
 public:
  explicit HashChains(size_t expected) : newest_(std::bit_ceil(expected + 16), -1) {}

  /// Each number can be added once.
  void add(uint64_t hash, int32_t item) {
    if (static_cast<size_t>(item) >= next_.size()) next_.resize(item + 1);
    int32_t &newest = newest_[hash & (newest_.size() - 1)];
    next_[item] = newest;
    newest = item;
  }
  int32_t newest(uint64_t hash) const { return newest_[hash & (newest_.size() - 1)]; }
  int32_t next(int32_t item) const { return next_[item]; }

 private:
  vec<int32_t> newest_, next_;
};

inline bool same_bytes(const QdVector &a, const QdVector &b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}

inline uint64_t hash_bytes(const QdVector &v) {
  uint32_t words[3];
  std::memcpy(words, &v, sizeof words);
  return mix_hash(mix_hash(words[0], words[1]), words[2]);
}

/// True when no component differs by more than the tolerance.
inline bool is_near(const QdVector &a, const QdVector &b, float tolerance) {
  return std::abs(a.x - b.x) <= tolerance && std::abs(a.y - b.y) <= tolerance &&
         std::abs(a.z - b.z) <= tolerance;
}

/// Numbered points by the cell of space that they lie in.
class PointGrid {
 public:
  /// Finds points within `reach` of each other along each axis.
  PointGrid(float reach, size_t expected)
      : reach_(reach * 1.0001), scale_(1 / (kCell * reach_)), points_(expected) {}

  void add(const QdVector &p, int32_t item) {
    points_.add(hash(cell(p.x), cell(p.y), cell(p.z)), item);
  }

  /// Calls visit(item) for all items within reach, for others too and for some twice: newest first
  /// in each cell, until it answers false.
  template <class Visit>
  void visit_near(const QdVector &p, Visit visit) const {
    const int64_t x0 = cell(p.x - reach_), x1 = cell(p.x + reach_);
    const int64_t y0 = cell(p.y - reach_), y1 = cell(p.y + reach_);
    const int64_t z0 = cell(p.z - reach_), z1 = cell(p.z + reach_);
    for (int64_t x = x0; x <= x1; ++x) {
      for (int64_t y = y0; y <= y1; ++y) {
        for (int64_t z = z0; z <= z1; ++z) {
          int32_t item = points_.newest(hash(x, y, z));
          while (item >= 0 && visit(item)) item = points_.next(item);
        }
      }
    }
  }

 private:
  /// Wide cells rarely make a search look into more than one; narrow ones hold fewer points.
  static constexpr double kCell = 4;

  /// Far from the origin floats lie farther apart than the reach: only equal ones have to meet.
  int64_t cell(double x) const {
    constexpr double kLast = 4e18;
    const double place = std::floor(x * scale_);
    return static_cast<int64_t>(place > -kLast ? std::min(place, kLast) : -kLast);
  }
  static uint64_t hash(int64_t x, int64_t y, int64_t z) {
    return mix_hash(
        mix_hash(static_cast<uint64_t>(x) * 0x9e3779b97f4a7c15u, static_cast<uint64_t>(y)),
        static_cast<uint64_t>(z));
  }

  double reach_, scale_;
  HashChains points_;
};

}  // namespace qv
