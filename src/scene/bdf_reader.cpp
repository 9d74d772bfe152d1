/*
 * Walks the packets of a binary scene file held in memory and turns their contents into numbers,
 * strings, vertices and matrices. read_header steps over a packet's six leading bytes and checks
 * its length. Value reads are then bracketed by begin_packet, which confines them to that packet,
 * and end_packet, which compares the bytes asked for with the stated length. A value that reaches
 * past the packet's end comes out as zero and sets overrun_, so a record can be read in one go and
 * judged at the end. Structural errors set failed_, after which end_packet refuses the packet.
 */
#include <algorithm>
#include <cstring>

#include "core/output.h"
#include "core/report.h"
#include "scene/bdf.h"
#include "scene/scene.h"

namespace qv {

namespace {

constexpr int kFloatPrecision = 4;
// Two bytes of opcode followed by four bytes of signed length.
constexpr size_t kHeaderSize = 6;
// The lowest control byte, -128, stands for 1 + 128 = 129 copies; a run of differing values ends
// at 1 + 127 = 128.
constexpr size_t kLongestRun = 129;

/// The developers' switch for a dump of all that is read.
bool dumping() {
  return g_scene && g_scene->opt.debug_selector == -777.0f &&
         g_scene->opt.display_mode == tok::DEBUG;
}

// Shows the bits as unsigned, so -1 prints as 65535. The offset is the position reached after the
// read, not where the value began.
void dump(size_t offset, int16_t value) {
  print_text("\tOffset %zx, Short: %u\n", offset, static_cast<uint16_t>(value));
}
void dump(size_t offset, uint16_t value) {
  dump(offset, static_cast<int16_t>(value));
}
void dump(size_t offset, int32_t value) {
  print_text("\tOffset %zx, Long: %d\n", offset, value);
}
void dump(size_t offset, float value) {
  print_text("\tOffset %zx, Float: %g\n", offset, value);
}
void dump(size_t offset, double value) {
  print_text("\tOffset %zx, Double: %g\n", offset, value);
}
// Keeps the control bytes of compressed runs out of the dump. Without this overload they would be
// promoted to int and print as Long.
void dump(size_t, int8_t) {}

template <class T>
void reverse_bytes(T &value) {
  auto *bytes = reinterpret_cast<unsigned char *>(&value);
  std::reverse(bytes, bytes + sizeof value);
}

}  // namespace

// --- packets -------------------------------------------------------------------------------------

bool BdfReader::read_header(Header &out) {
  constexpr char kCaller[] = "QV_Read_BDF_PacketHeader()";
  // The previous packet may have narrowed the limit to its own end, so it is widened to the whole
  // file before looking for the next header.
  limit_ = bytes_.size();
  if (remaining() < kHeaderSize) {
    report(Severity::error, "ERR_BDF_PREEOF", kCaller, path_);
    position_ = limit_;
    failed_ = true;
    return false;
  }
  // Copied rather than cast, because a packet can start at any offset and the fields need not be
  // aligned.
  std::memcpy(&out.opcode, &bytes_[position_], sizeof out.opcode);
  std::memcpy(&out.length, &bytes_[position_ + 2], sizeof out.length);
  position_ += kHeaderSize;
  if (swapped_) {
    reverse_bytes(out.opcode);
    reverse_bytes(out.length);
  }
  if (dumping()) {
    print_text("\t=============================================================\n");
    if (out.length == -1) {
      print_text("Offset %zx: Packet BLOCK header : opcode = %d\n", position_, out.opcode);
    } else {
      print_text("\tOffset %zx: Packet DATA header : opcode = %d, length = %d\n", position_,
                 out.opcode, out.length);
    }
  }
  // Kept even when the length turns out bad; enter_block and report_bad_value look at it later.
  current_ = out;
  // A length of -1 marks a block, whose extent is given by its closing header, so there is nothing
  // to compare with the file size. The opcode is remembered for the report in skip_unknown.
  if (out.length == -1) {
    last_block_ = out.opcode;
    return true;
  }
  // Only -1 is a legal negative length. A data packet must fit in the rest of the file, which lets
  // skip and begin_packet add the length to the position unchecked.
  if (out.length < 0) {
    report(Severity::error, "ERR_BDF_BADCNT", kCaller, 0, out.opcode, out.length);
  } else if (static_cast<size_t>(out.length) > remaining()) {
    report(Severity::error, "ERR_BDF_PREEOF", kCaller, path_);
  } else {
    return true;
  }
  failed_ = true;
  return false;
}

// Expects the position just behind the given header. A data packet is stepped over by its length;
// a block is followed header by header until its end.
bool BdfReader::skip(const Header &header) {
  if (header.length != -1) {
    position_ += static_cast<size_t>(header.length);
    return true;
  }
  // Opcodes of the blocks still open, innermost last. A block header one above the innermost
  // opcode closes it, any other opens a nested block: within 100, the headers 200, 201, 101 push
  // 200, pop it and then pop 100.
  std::vector<uint16_t> open_blocks = {header.opcode};
  while (!open_blocks.empty()) {
    Header next;
    if (!read_header(next)) return false;
    if (next.length != -1) {
      position_ += static_cast<size_t>(next.length);
    } else if (next.opcode == open_blocks.back() + 1) {
      open_blocks.pop_back();
    } else {
      open_blocks.push_back(next.opcode);
    }
  }
  return true;
}

// Reports the packet and still steps over it, so an unfamiliar opcode does not end the reading by
// itself. Padding is passed over without a report.
bool BdfReader::skip_unknown(const Header &header) {
  constexpr char kCaller[] = "QV_Read_BDF_SkipPacket()";
  constexpr uint16_t kPadding = 1;
  if (header.opcode == kPadding) return skip(header);
  if (header.length == -1) {
    report(Severity::error, "ERR_BDF_BADBLKOPCODE", kCaller, header.opcode, path_);
  } else {
    report(Severity::error, "ERR_BDF_BADOPCODE", kCaller, header.opcode, header.length, path_,
           last_block_);
  }
  return skip(header);
}

// Call this after begin_packet, before reading the packets inside a block. begin_packet leaves a
// block no bytes to read, so the limit has to be widened again; a data packet in place of the
// block is a failure.
bool BdfReader::enter_block(const char *caller, uint16_t start_opcode) {
  if (current_.length == -1) {
    limit_ = bytes_.size();
    return true;
  }
  report(Severity::error, "ERR_BDF_BADCNT", caller, 0, start_opcode, current_.length);
  failed_ = true;
  return false;
}

// Resets the per-packet bookkeeping. The returned position must be handed to end_packet, which
// uses it to rewind and to see whether a block was read at all.
size_t BdfReader::begin_packet(const char *caller, const Header &header) {
  caller_ = caller;
  wanted_ = 0;
  overrun_ = value_reported_ = false;
  // A block has no values of its own.
  limit_ = position_ + (header.length == -1 ? 0 : static_cast<size_t>(header.length));
  return position_;
}

bool BdfReader::end_packet(const char *caller, const Header &header, size_t start, bool known) {
  // After a structural error the position means nothing, so neither skipping nor counting is
  // tried.
  if (failed_) return false;
  limit_ = bytes_.size();
  if (!known) {
    // The caller may have moved on before finding the opcode unknown; skipping has to start right
    // behind the header.
    position_ = start;
    return skip_unknown(header);
  }
  // A block passes if its contents moved the position. A data packet must be used up exactly: a
  // short and three floats ask for 2 + 12 = 14 bytes, so a length of 16 is refused as well as one
  // of 12.
  const bool whole = header.length == -1
                         ? position_ != start
                         : !overrun_ && wanted_ == static_cast<size_t>(header.length);
  if (whole) return true;
  report(Severity::error, "ERR_BDF_BADCNT", caller, wanted_, header.opcode, header.length);
  failed_ = true;
  return false;
}

// --- values --------------------------------------------------------------------------------------

template <class T>
void BdfReader::take(std::span<T> out) {
  // Counted before the check, so the report in end_packet shows what the reader asked for even if
  // the packet held less.
  wanted_ += out.size_bytes();
  if (out.size_bytes() > remaining()) {
    overrun_ = true;
    // Using up the packet makes later reads of values overrun too, instead of picking up leftover
    // bytes as if they were the next field.
    position_ = limit_;
    std::fill(out.begin(), out.end(), T());
    return;
  }
  std::memcpy(out.data(), &bytes_[position_], out.size_bytes());
  position_ += out.size_bytes();
  // Each element is reversed on its own; the order of the elements stays.
  if (swapped_ && sizeof(T) > 1) {
    for (T &value : out) reverse_bytes(value);
  }
}

template <class T>
void BdfReader::read_values(std::span<T> out) {
  // With nothing to read the position may be the end of the file, where there is no byte to point
  // at, and dump would lack a first element.
  if (out.empty()) return;
  take(out);
  if (dumping()) dump(position_, out[0]);
}

template <class T>
T BdfReader::read_value() {
  T value;
  read_values(std::span(&value, 1));
  return value;
}

int16_t BdfReader::read_short() {
  return read_value<int16_t>();
}
int32_t BdfReader::read_long() {
  return read_value<int32_t>();
}
float BdfReader::read_float() {
  return finite(read_value<float>());
}

double BdfReader::read_double() {
  // NaN and infinity are replaced by 0 after a report, and reading goes on; the packet is not
  // failed for them.
  const double value = read_value<double>();
  if (std::isfinite(value)) return value;
  report_bad_value();
  return 0;
}

float BdfReader::finite(float value) {
  if (std::isfinite(value)) return value;
  report_bad_value();
  return 0;
}

// The field keeps its earlier value when the one read is out of range. NaN fails both comparisons
// and so is refused too.
void BdfReader::read_float(float &field, float low, float high) {
  const float value = read_value<float>();
  if (value >= low && value <= high) {
    field = value;
  } else {
    report_bad_value();
  }
}

void BdfReader::report_bad_value() {
  // One report per packet is enough, or a damaged array would give one for each element;
  // begin_packet clears the flag.
  if (!value_reported_) {
    report(Severity::error, "ERR_BDF_VALUE", caller_, current_.opcode, path_);
  }
  value_reported_ = true;
}

// Cuts a count down to what the packet can still hold: of 10 floats with 20 bytes left, 5 remain.
// overrun_ records the cut, so end_packet rejects the packet although the shorter read succeeds.
size_t BdfReader::available(size_t count, size_t size) {
  const size_t held = remaining() / size;
  if (count <= held) return count;
  overrun_ = true;
  return held;
}

void BdfReader::skip_bytes(size_t count) {
  position_ += available(count, 1);
}

template <class T>
std::vector<T> BdfReader::read_array(size_t count) {
  // The count comes from the file and is cut before allocating, so a damaged one cannot ask for
  // more memory than the packet has bytes.
  std::vector<T> values(available(count, sizeof(T)));
  read_values(std::span(values));
  if constexpr (std::is_same_v<T, float>) {
    for (float &value : values) value = finite(value);
  }
  return values;
}
// The template is defined in this source file, so the element types used elsewhere have to be
// instantiated here.
template std::vector<int16_t> BdfReader::read_array(size_t);
template std::vector<uint16_t> BdfReader::read_array(size_t);
template std::vector<int32_t> BdfReader::read_array(size_t);
template std::vector<float> BdfReader::read_array(size_t);

/// Floats, or doubles for any precision but 4.
void BdfReader::read_reals(std::span<float> out, int precision) {
  if (precision == kFloatPrecision) {
    read_values(out);
    for (float &value : out) value = finite(value);
  } else {
    // Doubles are narrowed one by one. One too large for a float, such as 1e300, becomes infinite
    // and is then reported and set to 0.
    for (float &value : out) value = finite(static_cast<float>(read_value<double>()));
  }
}

QdVector BdfReader::read_vertex() {
  float v[3];
  const int precision = read_short();
  read_reals(v, precision);
  return {v[0], v[1], v[2]};
}

std::vector<QdVector> BdfReader::read_vertices(size_t count) {
  const int precision = read_short();
  const size_t size = precision == kFloatPrecision ? sizeof(float) : sizeof(double);
  // A vertex takes 12 bytes as floats and 24 as doubles, so the precision must be known before the
  // count can be bounded.
  std::vector<QdVector> vertices(available(count, 3 * size));
  static_assert(sizeof(QdVector) == 3 * sizeof(float));
  // The vertices are filled as one flat row of floats, which is valid only while QdVector is three
  // floats without padding, as asserted above.
  read_reals({reinterpret_cast<float *>(vertices.data()), 3 * vertices.size()}, precision);
  return vertices;
}

QvRgba BdfReader::read_vector4() {
  float c[4];
  read_reals(c, kFloatPrecision);
  return {c[0], c[1], c[2], c[3]};
}

std::string BdfReader::read_string() {
  uint16_t length;
  take(std::span(&length, 1));
  std::string text(available(length, 1), '\0');
  // The text is copied without take, so its bytes are added to wanted_ by hand; otherwise
  // end_packet would find the packet not used up.
  wanted_ += text.size();
  std::memcpy(text.data(), bytes_.data() + position_, text.size());
  position_ += text.size();
  // The position has already passed the full stored length, so cutting the text here does not
  // disturb the next field.
  text.resize(std::strlen(text.c_str()));  // a name ends at a zero byte
  if (dumping()) print_text("\tOffset %zx, String: '%s'\n", position_, text.c_str());
  return text;
}

std::vector<std::byte> BdfReader::read_raw() {
  uint32_t length;
  take(std::span(&length, 1));
  // Has a 32-bit length where strings have 16 bits, and keeps zero bytes. A length beyond the
  // packet is cut, with overrun_ set.
  std::vector<std::byte> bytes(available(length, 1));
  wanted_ += bytes.size();
  if (!bytes.empty()) std::memcpy(bytes.data(), &bytes_[position_], bytes.size());
  position_ += bytes.size();
  if (dumping()) print_text("\tOffset %zx, Raw data packet\n", position_);
  return bytes;
}

QdMatrix BdfReader::read_matrix() {
  QdMatrix m;
  const int precision = read_short();
  // All sixteen elements follow a single precision word, in the order they have in memory.
  read_reals({&m.m[0][0], 16}, precision);
  return m;
}

BoundingBox BdfReader::read_bounding_box() {
  // Each corner has its own precision word, and the minimum comes first.
  const QdVector minimum = read_vertex();
  return {minimum, read_vertex()};
}

// --- run-length compressed arrays ----------------------------------------------------------------

/// Hands `count` values to `emit` and answers how many the runs held: the last may reach too far.
template <class T, class Emit>
size_t BdfReader::read_runs(size_t count, Emit emit) {
  size_t total = 0;
  while (total < count && !overrun_) {
    // A negative control byte means one value repeated, any other a row of separate values: -3
    // gives 4 copies of the next value, 2 gives the next 3 values.
    const int control = read_value<int8_t>();
    const bool repeat = control < 0;
    const size_t length = repeat ? 1 - control : 1 + control;
    T value = {};
    for (size_t i = 0; i < length; ++i) {
      if (i == 0 || !repeat) value = read_value<T>();
      // A run that goes beyond count is still read to its end, but the surplus is not handed out,
      // so emit can index an array of count elements. The surplus shows in the returned total.
      if (total + i < count) emit(total + i, value);
    }
    total += length;
  }
  return total;
}

/// False when the packet is too short for that many values, however well they are compressed.
/// This bounds what a damaged count can make us allocate.
bool BdfReader::can_unpack(size_t count, size_t streams, size_t size) {
  // Rounds up to the fewest runs possible. For 1000 float vertices that is 8 runs for each of 3
  // axes, each at least 1 + 4 bytes, so less than 120 bytes cannot be enough.
  const size_t runs = count / kLongestRun + (count % kLongestRun != 0);
  return available(runs, streams * (1 + size)) == runs;
}

std::vector<uint16_t> BdfReader::read_compressed_shorts(size_t expected) {
  constexpr char kCaller[] = "QV_Fileread_CompressedShortArray()";
  const auto count = static_cast<uint32_t>(read_long());
  // The count must match what the caller already knows. A negative one turns into a huge unsigned
  // number and is refused here, before anything is allocated.
  if (count != expected) {
    report(Severity::error, "ERR_BDF_IDXVTX", kCaller, count, expected);
    failed_ = true;
    return {};
  }
  // The empty result needs no report here: can_unpack has set overrun_, which end_packet turns
  // into an error.
  if (!can_unpack(count, 1, sizeof(uint16_t))) return {};
  std::vector<uint16_t> values(count);
  const size_t total = read_runs<uint16_t>(count, [&](size_t i, uint16_t v) { values[i] = v; });
  // Positions up to count are filled even if the last run was too long, so the values are kept
  // after the report.
  if (total != count && !overrun_) {
    report(Severity::error, "ERR_BDF_UNCSHORT", kCaller, total, count);
  }
  return values;
}

std::vector<QdVector> BdfReader::read_compressed_vertices(size_t expected) {
  constexpr char kCaller[] = "QV_FileRead_CompressedVertexArray()";
  const auto count = static_cast<uint32_t>(read_long());
  if (count != expected) {
    report(Severity::error, "ERR_BDF_IDXVTX", kCaller, count, expected);
    failed_ = true;
    return {};
  }
  const bool floats = read_short() == kFloatPrecision;
  if (!can_unpack(count, 3, floats ? sizeof(float) : sizeof(double))) return {};
  std::vector<QdVector> vertices(count);
  // All x values come first, then all y, then all z. Runs start afresh with each axis, so a run
  // reaching past count would put the following axis out of step, and the read fails.
  for (int axis = 0; axis < 3; ++axis) {
    const auto store = [&](size_t i, auto value) {
      component(vertices[i], axis) = finite(static_cast<float>(value));
    };
    const size_t total = floats ? read_runs<float>(count, store) : read_runs<double>(count, store);
    if (total != count && !overrun_) {
      report(Severity::error, "ERR_BDF_UNCVERTEX2", kCaller, count, axis);
      failed_ = true;
      return {};
    }
  }
  return vertices;
}

}  // namespace qv
