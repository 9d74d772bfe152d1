// Arrays that a host receives and frees with Qv_Free_Memory.
#pragma once

#include <algorithm>
#include <span>
#include <type_traits>

#include "quivex/core.h"

namespace qv {

/// Null for no values, or without a report when there is no memory.
template <class T>
T *copy_for_host(std::span<const T> values) {
  static_assert(std::is_trivially_copyable_v<T>);
  if (values.empty()) return nullptr;
  auto *const copy = static_cast<T *>(Qv_Alloc_Memory(false, false, values.size_bytes()));
  if (copy) std::ranges::copy(values, copy);
  return copy;
}

}  // namespace qv
