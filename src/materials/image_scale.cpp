// Qv_Image_Scale: area averaging in whole numbers.
#include <algorithm>
#include <cstdint>
#include <vector>

#include "core/library.h"
#include "quivex/materials.h"

namespace {

struct Picture {
  uint8_t *bytes;
  size_t width, height, channels;

  size_t row_size() const { return width * channels; }
  uint8_t *row(size_t y) const { return bytes + y * row_size(); }
};

/// The means of 2 x 2 pixels, rounded down.
void halve(const Picture &from, const Picture &to) {
  for (size_t y = 0; y < to.height; ++y) {
    // The source must be exactly twice as wide and high, which the caller has checked; otherwise
    // row 2 * y + 1 could lie outside it.
    const uint8_t *a = from.row(2 * y), *b = from.row(2 * y + 1);
    uint8_t *out = to.row(y);
    for (size_t x = 0; x < to.width; ++x) {
      for (size_t c = 0; c < to.channels; ++c) {
        const size_t i = 2 * x * to.channels + c, j = i + to.channels;
        *out++ = static_cast<uint8_t>((a[i] + a[j] + b[i] + b[j]) / 4);
      }
    }
  }
}

/// Calls visit(source, destination, share) for all that overlap when `from` and `to` pieces cover
/// the same length. The shares of a destination add up to `from`.
template <class Visit>
void overlap(size_t from, size_t to, Visit visit) {
  // In common units a source piece has the length to, a destination piece the length from. From 3
  // to 2 the visits are (0, 0, 2), (1, 0, 1), (1, 1, 1), (2, 1, 2).
  size_t source = 0, left = to;
  for (size_t destination = 0; destination < to; ++destination) {
    for (size_t need = from; need > 0;) {
      // Moves on only when more is needed, so source never reaches from, not even after the last
      // visit.
      if (left == 0) {
        ++source;
        left = to;
      }
      const size_t share = std::min(need, left);
      visit(source, destination, share);
      need -= share;
      left -= share;
    }
  }
}

void average(const Picture &from, const Picture &to) {
  std::vector<uint64_t> row(to.row_size()), sums(to.row_size());
  const auto squeeze_row = [&](size_t y) {
    std::ranges::fill(row, 0);
    const uint8_t *in = from.row(y);
    overlap(from.width, to.width, [&](size_t source, size_t destination, size_t share) {
      for (size_t c = 0; c < to.channels; ++c) {
        row[destination * to.channels + c] += in[source * to.channels + c] * share;
      }
    });
  };
  const uint64_t area = uint64_t{from.width} * from.height;
  // Stands for no row yet. A source row that reaches into several destination rows is squeezed
  // once and used again.
  size_t row_in_hand = SIZE_MAX;
  uint64_t gathered = 0;
  overlap(from.height, to.height, [&](size_t source, size_t destination, size_t share) {
    if (source != row_in_hand) squeeze_row(row_in_hand = source);
    for (size_t i = 0; i < sums.size(); ++i) sums[i] += row[i] * share;
    gathered += share;
    // The shares of a destination row add up to from.height; until then it is incomplete. All
    // weights together then make area, so the quotient is a mean and fits a byte.
    if (gathered < from.height) return;
    std::ranges::transform(sums, to.row(destination),
                           [area](uint64_t sum) { return static_cast<uint8_t>(sum / area); });
    std::ranges::fill(sums, 0);
    gathered = 0;
  });
}

}  // namespace

// Returns null for sizes below 1, for channels outside 1 to 4 and when the allocation fails. A
// null destination gets new memory, which the returned pointer hands to the caller.
void *Qv_Image_Scale(const void *source, QdShort source_width, QdShort source_height,
                     QdShort channels, void *destination, QdShort width, QdShort height) {
  qv::api_entry_check("Qv_Image_Scale()");
  if (!source || source_width < 1 || source_height < 1 || width < 1 || height < 1 || channels < 1 ||
      channels > 4) {
    return nullptr;
  }
  const auto side = [](QdShort size) { return static_cast<size_t>(size); };
  const Picture from = {static_cast<uint8_t *>(const_cast<void *>(source)), side(source_width),
                        side(source_height), side(channels)};
  Picture to = {static_cast<uint8_t *>(destination), side(width), side(height), side(channels)};
  if (!to.bytes) {
    to.bytes = static_cast<uint8_t *>(Qv_Alloc_Memory(false, false, to.row_size() * to.height));
  }
  if (!to.bytes) return nullptr;
  // Halving gives the same result as average() would, four equal shares rounded down, without the
  // 64-bit sums.
  if (2 * to.width == from.width && 2 * to.height == from.height) {
    halve(from, to);
  } else {
    average(from, to);
  }
  return to.bytes;
}
