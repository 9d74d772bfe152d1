// The binary scene file: packets of a 16-bit opcode and a 32-bit length, and blocks of packets.
//
// A block is written as
//
//   BdfWriter::Block block(file, 0x420);
//   file.floats(0x8ad, width);
//   file.bounding_box(bounding_box);
//
// and read as
//
//   return file.read_block("read_rectangle()", 0x420, [&](uint16_t opcode) {
//     switch (opcode) {
//       case 0x8ad: width = file.read_float(); return true;
//     }
//     return false;  // not ours: skipped
//   });
//
// A packet can be read only as far as it reaches: what a damaged file lacks reads as zero, and the
// block fails.
#pragma once

#include <cstdio>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "core/maths.h"
#include "scene/bounding_box.h"

namespace qv {

class BdfWriter {
 public:
  explicit BdfWriter(FILE *file) : file_(file) {}

  /// Opens a block; its end follows when the object goes.
  class Block {
   public:
    Block(BdfWriter &file, uint16_t opcode) : file_(file), opcode_(opcode) {
      file.header(opcode, -1);
    }
    ~Block() { file_.header(opcode_ + 1, -1); }
    Block(const Block &) = delete;

   private:
    BdfWriter &file_;
    uint16_t opcode_;
  };

  // Data packets.
  template <class... T>
  void shorts(uint16_t opcode, T... values) {
    const int16_t list[] = {static_cast<int16_t>(values)...};
    short_array(opcode, list);
  }
  template <class... T>
  void longs(uint16_t opcode, T... values) {
    const int32_t list[] = {static_cast<int32_t>(values)...};
    long_array(opcode, list);
  }
  template <class... T>
  void floats(uint16_t opcode, T... values) {
    const float list[] = {static_cast<float>(values)...};
    float_array(opcode, list);
  }
  void short_array(uint16_t opcode, std::span<const int16_t> values);
  void long_array(uint16_t opcode, std::span<const int32_t> values);
  void float_array(uint16_t opcode, std::span<const float> values);
  void double_array(uint16_t opcode, std::span<const double> values);
  void vertices(uint16_t opcode, std::span<const QdVector> vertices);
  void vertex(uint16_t opcode, const QdVector &v) { vertices(opcode, {&v, 1}); }
  void vector4(uint16_t opcode, const QvRgba &c) { floats(opcode, c.r, c.g, c.b, c.a); }
  void string(uint16_t opcode, std::string_view text);
  void raw(uint16_t opcode, std::span<const std::byte> bytes);
  void matrix(uint16_t opcode, const QdMatrix &m);
  void bounding_box(const std::optional<BoundingBox> &box);  ///< nothing for an absent box

  // Bodies of packets whose header the caller writes.
  void header(uint16_t opcode, int64_t length);
  void put_short(int16_t value) { put(&value, sizeof value); }
  void put_long(int32_t value) { put(&value, sizeof value); }
  void put_bytes(std::span<const std::byte> bytes) { put(bytes.data(), bytes.size()); }

  // Run-length compressed arrays as complete packets.
  void compressed_shorts(uint16_t opcode, std::span<const uint16_t> values);
  /// With `rest` behind them in the packet.
  void compressed_vertices(uint16_t opcode, std::span<const QdVector> vertices,
                           std::span<const std::byte> rest = {});

  /// False once a write has failed.
  bool ok() const { return ok_; }
  /// For what can't be written: the file does not count as whole.
  void fail() { ok_ = false; }

 private:
  void put(const void *data, size_t size);
  template <class T>
  void array(uint16_t opcode, std::span<const T> values) {
    header(opcode, static_cast<int64_t>(values.size_bytes()));
    put(values.data(), values.size_bytes());
  }

  FILE *file_;
  bool ok_ = true;
};

class BdfReader {
 public:
  /// Reads from memory, which must outlive the reader. `path` goes into reports.
  BdfReader(std::span<const unsigned char> bytes, std::string path)
      : bytes_(bytes), path_(std::move(path)), limit_(bytes.size()) {}

  const std::string &path() const { return path_; }
  int major_version = 1, minor_version = 9;
  void set_swapped(bool swapped) { swapped_ = swapped; }

  struct Header {
    uint16_t opcode = 0;
    int32_t length = 0;  ///< -1: a block
  };
  /// Reads the next header; false at the end of the file, or after a report when it is damaged.
  bool read_header(Header &out);

  /// Skips a packet, or a block with all that is nested in it.
  bool skip(const Header &header);
  /// The same, after a report that nothing here knows it.
  bool skip_unknown(const Header &header);

  /// Reads the packets of a block, whose start header has been read, up to its end. The handler
  /// reads a packet's values, or a nested block, and answers true; for false the packet is skipped.
  /// Fails after a report when a packet holds more or less than was read, or when the handler has
  /// called fail().
  template <class Handler>
  bool read_block(const char *caller, uint16_t start_opcode, Handler &&handler) {
    if (!enter_block(caller, start_opcode)) return false;
    Header header;
    while (!failed_ && read_header(header)) {
      if (header.opcode == start_opcode + 1 && header.length == -1) return true;
      const size_t start = begin_packet(caller, header);
      const bool known = handler(header.opcode);
      if (!end_packet(caller, header, start, known)) return false;
      if (abandoned_) {
        abandoned_ = false;
        return skip({start_opcode, -1});
      }
    }
    failed_ = true;
    return false;
  }
  /// For a handler: what follows in its block is skipped silently, and the block counts as read.
  void abandon_block() { abandoned_ = true; }
  /// Refuses the file: the reason has been reported.
  void fail() { failed_ = true; }
  bool failed() const { return failed_; }

  // Values of the current packet. A float that is no finite number is reported and reads as 0.
  int16_t read_short();
  int32_t read_long();
  float read_float();
  double read_double();
  bool read_flag() { return read_short() != 0; }

  /// Reads a value into a field. One outside of the limits is reported and leaves the field alone.
  template <class T>
  void read_short(T &field, int low, int high) {
    const int value = read_short();
    if (value >= low && value <= high) {
      field = static_cast<T>(value);
    } else {
      report_bad_value();
    }
  }
  template <class T>
  void read_long(T &field, int32_t low, int32_t high) {
    const int32_t value = read_long();
    if (value >= low && value <= high) {
      field = static_cast<T>(value);
    } else {
      report_bad_value();
    }
  }
  void read_float(float &field, float low, float high);
  /// Reports that a value of the current packet is of no use and has been ignored.
  void report_bad_value();

  /// `count` values, as many as the packet holds at the most. T: int16_t, uint16_t, int32_t, float.
  template <class T>
  std::vector<T> read_array(size_t count);
  QdVector read_vertex();  ///< with the precision word in front
  /// `count` vertices behind one precision word, as many as the packet holds at the most.
  std::vector<QdVector> read_vertices(size_t count);
  QvRgba read_vector4();
  std::string read_string();
  std::vector<std::byte> read_raw();
  QdMatrix read_matrix();
  BoundingBox read_bounding_box();
  /// Fail the read, after a report, unless the stored count is the one expected.
  std::vector<uint16_t> read_compressed_shorts(size_t expected);
  std::vector<QdVector> read_compressed_vertices(size_t expected);

  /// Passes over bytes outside of packets.
  void skip_bytes(size_t count);
  /// What the current packet still holds; before the first packet, what the file does.
  size_t remaining() const { return limit_ - position_; }
  /// True once a read has wanted more than there was. For files that are not made of packets.
  bool overrun() const { return overrun_; }

 private:
  bool enter_block(const char *caller, uint16_t start_opcode);
  size_t begin_packet(const char *caller, const Header &header);
  bool end_packet(const char *caller, const Header &header, size_t start, bool known);

  template <class T>
  void take(std::span<T> out);
  template <class T>
  void read_values(std::span<T> out);
  template <class T>
  T read_value();
  void read_reals(std::span<float> out, int precision);
  template <class T, class Emit>
  size_t read_runs(size_t count, Emit emit);
  /// As many of `count` values as the packet still holds.
  size_t available(size_t count, size_t size);
  bool can_unpack(size_t count, size_t streams, size_t size);
  float finite(float value);

  std::span<const unsigned char> bytes_;
  std::string path_;
  size_t position_ = 0;
  size_t limit_;       ///< end of the current packet, or of the file inside a block
  size_t wanted_ = 0;  ///< bytes that were asked of the current packet, also beyond its end
  const char *caller_ = "QV_BDF_Read()";
  Header current_;
  int last_block_ = 0;
  bool overrun_ = false;
  bool value_reported_ = false;
  bool abandoned_ = false;
  bool swapped_ = false;
  bool failed_ = false;
};

// --- codes that files keep for tokens ------------------------------------------------------------

// A writer that hands in another token than those of the format is an internal error. For a code
// that the format does not know the answer is 0, which no token is; an unknown filter is DISABLED.

uint16_t filter_to_file_code(Code filter);
Code filter_from_file_code(uint16_t code);
uint16_t image_type_to_file_code(Code type);
Code image_type_from_file_code(uint16_t code);
uint16_t culling_to_file_code(Code culling);
Code culling_from_file_code(uint16_t code);
/// TYPE1 to TYPE10, or OFF.
uint16_t type_to_file_code(Code type);
Code type_from_file_code(uint16_t code);

// --- names that clash and references that wait ---------------------------------------------------

/// A free name made from one that is taken ("box#2"); later references to it are translated.
std::string make_name_unique(Code kind, std::string_view name);
void add_translation(Code kind, std::string_view name, std::string_view unique_name);
std::string translate_name(Code kind, std::string_view name);
/// Forgets the translations and the numbering of names.
void forget_translations();

enum class Resolve : uint16_t {
  instance_below_object = 0,
  instance_below_instance = 1,
  camera_on_instance = 2,
  camera_mirror_on_instance = 3,
  camera_mirror_on_object = 4,
  light_on_instance = 5,
  shadowmap_camera = 6,
  reflectmap_disabled = 7,
  cubemap_disabled = 8
};
/// Queues a reference to an entity that may come later in the file.
void queue_reference(Resolve kind, std::string_view referring, std::string_view first,
                     std::string_view second = {});
/// Resolves the queued references in their order.
void resolve_references();
void forget_references();

// --- files ---------------------------------------------------------------------------------------

struct BdfSelection {
  std::string pattern;  ///< of names; empty: all
  bool ignore_save_flags = false;

  bool matches(const std::string &name) const;
};

/// The bits of a select mask.
enum : uint32_t {
  kBdfAll = 0x001,
  kBdfObjects = 0x002,
  kBdfInstances = 0x004,
  kBdfTextures = 0x008,
  kBdfLights = 0x010,
  kBdfSurfaces = 0x040,
  kBdfCameras = 0x080,
  kBdfOptions = 0x100,
  kBdfUserData = 0x200
};

// --- the blocks of a file: the others are declared with their entities ---------------------------

void write_bdf_objects(BdfWriter &file, const BdfSelection &selection);
/// Reads one primitive's block into the object being defined. `opcode` opened it; false with
/// `known` false when no primitive has that opcode.
using ReadPrimitive = bool (*)(BdfReader &file, uint16_t opcode, bool &known);
bool read_bdf_object(BdfReader &file, ReadPrimitive read_primitive);
void write_bdf_instances(BdfWriter &file, const BdfSelection &selection);
bool read_bdf_instance(BdfReader &file);
void write_bdf_user_data(BdfWriter &file);
bool read_bdf_user_data(BdfReader &file);

}  // namespace qv
