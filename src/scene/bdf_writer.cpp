/*
 * Writes scene file packets: an opcode, a length, then the contents copied straight from memory.
 * The length goes out before the contents, so each packet's size is computed first; compressed
 * packets are built in an Encoder to learn theirs. Output goes through put, which stops writing
 * after the first failure, so a caller can issue a series of packets and check the outcome once.
 */
#include <bit>
#include <limits>

#include "scene/bdf.h"

namespace qv {

// Values are written with the bytes they have in memory, so a big-endian build would produce files
// in the wrong order.
static_assert(std::endian::native == std::endian::little, "scene files are little-endian");

namespace {

constexpr int16_t kFloatPrecision = 4;
// A control byte holds the length less one and goes up to 127. Repeats could reach 129, but both
// kinds of run share this limit.
constexpr size_t kLongestRun = 128;

class Encoder {
 public:
  template <class T>
  void put(const T &value) {
    const auto *data = reinterpret_cast<const std::byte *>(&value);
    bytes_.insert(bytes_.end(), data, data + sizeof value);
  }

  /// Runs of equal values and of differing ones, behind a control byte each. `value` maps a
  /// position to its value.
  template <class Value>
  void put_runs(size_t count, Value value) {
    for (size_t start = 0; start < count;) {
      // Two equal neighbours already start a repeat, and a row of differing values stops just
      // before the next such pair. The values 5 5 5 7 8 become -2, 5 and 1, 7, 8.
      const bool repeat = start + 1 < count && value(start) == value(start + 1);
      size_t end = start + 1;
      if (repeat) {
        while (end < count && value(end) == value(start)) ++end;
      } else {
        while (end < count && !(end + 1 < count && value(end) == value(end + 1))) ++end;
      }
      while (start < end) {
        // Long runs are split: 300 equal values give lengths 128, 128 and 44. A leftover of one
        // gets control 0, which reads the same as a single separate value.
        const size_t length = std::min(end - start, kLongestRun);
        const int control = static_cast<int>(length) - 1;
        put(static_cast<int8_t>(repeat ? -control : control));
        for (size_t i = 0; i < (repeat ? 1 : length); ++i) put(value(start + i));
        start += length;
      }
    }
  }

  std::span<const std::byte> bytes() const { return bytes_; }

 private:
  std::vector<std::byte> bytes_;
};

}  // namespace

void BdfWriter::put(const void *data, size_t size) {
  // Once ok_ is false nothing more is written, so a failure cannot be followed by packets that
  // seem whole. A size of zero is passed over, as the pointer may then be null.
  if (ok_ && size > 0) ok_ = std::fwrite(data, 1, size, file_) == size;
}

void BdfWriter::header(uint16_t opcode, int64_t length) {
  // The length arrives in 64 bits so that one over 2147483647 is noticed here. With ok_ cleared
  // first, the narrowed number does not reach the file.
  if (length > std::numeric_limits<int32_t>::max()) ok_ = false;
  put(&opcode, sizeof opcode);
  put_long(static_cast<int32_t>(length));
}

void BdfWriter::short_array(uint16_t opcode, std::span<const int16_t> values) {
  array(opcode, values);
}

void BdfWriter::long_array(uint16_t opcode, std::span<const int32_t> values) {
  array(opcode, values);
}

void BdfWriter::float_array(uint16_t opcode, std::span<const float> values) {
  array(opcode, values);
}

void BdfWriter::double_array(uint16_t opcode, std::span<const double> values) {
  array(opcode, values);
}

void BdfWriter::vertices(uint16_t opcode, std::span<const QdVector> vertices) {
  header(opcode, static_cast<int64_t>(sizeof kFloatPrecision + vertices.size_bytes()));
  put_short(kFloatPrecision);
  put(vertices.data(), vertices.size_bytes());
}

void BdfWriter::string(uint16_t opcode, std::string_view text) {
  // The length is stored in 16 bits, so a text over 65535 bytes is refused before its header is
  // written.
  if (text.size() > std::numeric_limits<uint16_t>::max()) {
    ok_ = false;
    return;
  }
  header(opcode, static_cast<int64_t>(2 + text.size()));
  // The cast keeps the bits: 40000 is stored as -25536, and the reader takes it as unsigned and
  // gets 40000 again.
  put_short(static_cast<int16_t>(text.size()));
  put(text.data(), text.size());
}

void BdfWriter::raw(uint16_t opcode, std::span<const std::byte> bytes) {
  // The stated length includes the four bytes of the inner count, as the reader counts those too.
  header(opcode, static_cast<int64_t>(4 + bytes.size()));
  put_long(static_cast<int32_t>(bytes.size()));
  put_bytes(bytes);
}

void BdfWriter::matrix(uint16_t opcode, const QdMatrix &m) {
  header(opcode, sizeof kFloatPrecision + sizeof m.m);
  put_short(kFloatPrecision);
  put(m.m, sizeof m.m);
}

void BdfWriter::bounding_box(const std::optional<BoundingBox> &box) {
  if (!box) return;
  // Two corners, each a precision word and three floats: 2 * (2 + 12) = 28 bytes.
  // read_bounding_box expects the precision before both corners.
  header(2, 2 * (sizeof kFloatPrecision + sizeof(QdVector)));
  for (const QdVector &corner : {box->minimum, box->maximum}) {
    put_short(kFloatPrecision);
    put(&corner, sizeof corner);
  }
}

void BdfWriter::compressed_shorts(uint16_t opcode, std::span<const uint16_t> values) {
  Encoder body;
  body.put(static_cast<int32_t>(values.size()));
  body.put_runs(values.size(), [&](size_t i) { return values[i]; });
  array(opcode, body.bytes());
}

void BdfWriter::compressed_vertices(uint16_t opcode, std::span<const QdVector> vertices,
                                    std::span<const std::byte> rest) {
  Encoder body;
  body.put(static_cast<int32_t>(vertices.size()));
  body.put(kFloatPrecision);
  // Axis by axis, as read_compressed_vertices expects; neighbouring vertices often share a
  // coordinate, which gives longer runs than whole vertices would.
  for (float QdVector::*axis : {&QdVector::x, &QdVector::y, &QdVector::z}) {
    body.put_runs(vertices.size(), [&](size_t i) { return vertices[i].*axis; });
  }
  // The rest belongs to the same packet, right behind the compressed vertices, so the length has
  // to cover both.
  header(opcode, static_cast<int64_t>(body.bytes().size() + rest.size()));
  put_bytes(body.bytes());
  put_bytes(rest);
}

}  // namespace qv
