// Argument lists of the keyword commands.
//
// A command reads its list through Args, which knows the command's name and the keyword being read,
// so that every value is checked and reported alike:
//
//   void Qv_Thing(const char *name, ...) {
//     COMMAND_ARGS(args, "Qv_Thing()", name);
//     api_entry_check(args.caller());
//     set_thing(name, args);
//   }
//
//   for_each_group(args, [&](Keyword keyword) -> std::optional<bool> {
//     switch (keyword) {
//       case kw_radius:
//         return args.parse_positive_float(radius);
//       default:
//         return std::nullopt;
//     }
//   });
//
// Every parser answers false after it has reported what is wrong, and then leaves its output alone.
#pragma once

#include <cstdarg>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <type_traits>

#include "core/report.h"
#include "core/tokens.h"
#include "quivex/types.h"

namespace qv {

using Slot = const void *;

/// One transformation of an argument list or of a stored operation.
struct Transformation {
  Code kind = 0;  ///< tok::MATRIX, ROTATE, ROTATE3D, SHEAR, TRANSLATE or SCALE
  QdMatrix matrix = {};
  float angle = 0;  ///< degrees
  Code axis = 0;    ///< tok::X_AXIS, Y_AXIS or Z_AXIS
  QdVector first = {}, second = {}, third = {};
};

class Args {
 public:
  /// Reads a variadic list in place. The list must outlive the object.
  Args(const char *caller, va_list list) : caller_(caller), list_(list), variadic_(true) {}
  /// Reads a list that the library has built. What lies behind its end is CMDEND.
  Args(const char *caller, std::span<const Slot> slots) : caller_(caller), slots_(slots) {}

  Args(const Args &) = delete;
  Args &operator=(const Args &) = delete;

  const char *caller() const { return caller_; }
  QdToken keyword() const { return keyword_; }
  /// Names the keyword that the reports of the next values mention.
  void set_keyword(QdToken keyword) { keyword_ = keyword; }
  /// Names another function in the reports that follow.
  void set_caller(const char *caller) { caller_ = caller; }

  // --- slots -------------------------------------------------------------------------------------

  /// The next slot. At the end of the list it stays on CMDEND.
  Slot next();
  Slot peek();
  /// Puts a slot in front of the rest: the keyword that a command takes as its first argument.
  void prepend(Slot slot) {
    ahead_ = slot;
    has_ahead_ = true;
  }
  /// Ends the group here though no separator follows: the next word begins another one.
  void imply_separator() { separator_ahead_ = true; }
  /// The next slot as a plain number or an address that may be null: 0 and 1 mark nothing here.
  intptr_t next_word();

  static bool is_marker(Slot slot) { return slot == CMDEND || slot == CMDSEP; }
  /// A marker or a keyword where a pointer is expected.
  static bool is_bad_value(Slot slot) { return is_marker(slot) || is_token(slot); }

  // --- groups ------------------------------------------------------------------------------------

  /// The keyword of the next group; null when the list has ended or holds no keyword there.
  QdToken next_group();

  /// True once CMDEND has been read: next_group has not stopped at a word that is no keyword.
  bool ended() const { return ended_; }

  /// Reports a keyword that the command does not take and skips its group. False: the list ended.
  bool skip_bad_token();

  /// Reads the separator or the end after a group's values. False after a report: end the command.
  bool end_group();

  /// Reads the CMDEND that closes a list of fixed arguments (label ERR_CMDEND_EXPECTED2).
  bool expect_end();
  /// Reads the CMDEND after the values of a list's only keyword (label ERR_CMDEND_EXPECTED).
  bool end_list();

  // --- values ------------------------------------------------------------------------------------

  template <class T>
  bool parse_pointer(T *&out) {
    Slot slot;
    if (!parse_raw_pointer(slot)) return false;
    out = static_cast<T *>(const_cast<void *>(slot));
    return true;
  }
  bool parse_filename(bool allow_empty, const char *&out);
  /// A handle name as a value inside the list: a pointer that passes check_handle_name.
  bool parse_handle_name(const char *&out);

  bool parse_float(float &out);
  bool parse_nonneg_float(float &out);
  bool parse_positive_float(float &out);
  bool parse_norm_float(float &out);
  bool parse_float_array(int n, bool nonneg, bool norm, const float *&out);

  bool parse_long(int32_t &out);
  bool parse_nonneg_long(int32_t &out);
  bool parse_posnz_long(int32_t &out);
  /// For settings of 16 bits: a value beyond them is refused like one that is too small.
  bool parse_nonneg_short(int16_t &out);
  bool parse_posnz_short(int16_t &out);
  bool parse_long_array(int n, bool nonneg, const int32_t *&out);

  /// Two oversampling factors. One below 1 is reported, and both stay as they were.
  bool parse_oversample(int16_t &x, int16_t &y);

  bool parse_vector(QdVector &out);
  bool parse_onoff(bool &out);
  /// The word `enabled` and an on/off value.
  bool parse_enabled(bool &out);
  bool parse_axis(Code &out);
  /// A keyword among those allowed.
  bool parse_token_list(QdToken &out, std::initializer_list<QdToken> allowed);
  /// A keyword of the table, as its code.
  bool parse_code(Choices table, Code &out);
  /// Reads a keyword and reports when it is another than the expected one.
  bool expect_token(QdToken expected);

  bool parse_colour_model(Code &model);
  bool parse_color(Code model, QvRgba &out);
  /// The values of the transformation that the keyword names.
  bool parse_transformations(QdToken kind, Transformation &out);

  // --- answers -----------------------------------------------------------------------------------

  /// The host's output pointer; null after a report when the list holds a marker there.
  template <class T>
  T *next_output_pointer() {
    return static_cast<T *>(const_cast<void *>(next_output_slot()));
  }
  template <class T>
  bool answer(const T &value) {
    T *out = next_output_pointer<T>();
    if (!out) return false;
    *out = value;
    return true;
  }
  /// Reads `enabled` and an output pointer, and answers qk_on or qk_off.
  bool inquire_enabled(bool flag);

 private:
  Slot fetch();
  template <class T>
  const T *next_value();
  bool parse_raw_pointer(Slot &out);
  bool parse_allowed(QdToken &out, std::span<const QdToken> allowed);
  Slot next_output_slot();

  const char *caller_;
  QdToken keyword_ = nullptr;
  std::decay_t<std::va_list> list_{};
  bool variadic_ = false;
  std::span<const Slot> slots_;
  size_t position_ = 0;
  Slot ahead_ = nullptr;
  bool has_ahead_ = false;
  bool separator_ahead_ = false;
  bool ended_ = false;
};

/// Reads the groups of a command. The handler takes a keyword and answers whether its values were
/// good, or nothing when it does not know the keyword. False when the list was left before its end.
template <class Handler>
bool for_each_group(Args &args, Handler &&handler) {
  while (const QdToken keyword = args.next_group()) {
    const std::optional<bool> done = handler(keyword_of(keyword));
    const bool go_on = done ? *done && args.end_group() : args.skip_bad_token();
    if (!go_on) return false;
  }
  return args.ended();
}

/// Opens the variadic list of an exported command for reading, and names the command to reports.
#define COMMAND_ARGS(args, caller, last)           \
  const qv::RunningCommand args##_command(caller); \
  va_list args##_list;                             \
  va_start(args##_list, last);                     \
  qv::Args args(caller, args##_list)

/// True when the name may be a handle name, or with `is_file_name` a file name; reports otherwise.
bool check_handle_name(const char *caller, const char *name, bool is_file_name = false);

/// A slot as text that is safe to print: its keyword, CMDEND, CMDSEP or the start of a plain text.
std::string slot_text(Slot slot);

}  // namespace qv
