// Blocks whose packets hold one setting each. One list of the packets serves the writer and the
// reader:
//
//   void fog_fields(auto &f, auto &fog) {
//     f.flag(13, fog.enabled);
//     f.real(2178, fog.near_distance, 0);
//   }
//
//   BdfFieldWriter fields(file);              BdfFieldReader field(file, opcode);
//   fog_fields(fields, fog);                  fog_fields(field, fog);
//                                             return field.found();
//
// A value outside of a setting's limits is reported on reading and leaves the setting alone.
#pragma once

#include <algorithm>
#include <cfloat>

#include "core/colour.h"
#include "core/tokens.h"
#include "scene/bdf.h"

namespace qv {

/// One of several numbers that share a packet, with its limits.
template <class T>
struct BoundedReal {
  T &value;
  float low = 0, high = FLT_MAX;
};
template <class T>
BoundedReal(T &, float = 0, float = FLT_MAX) -> BoundedReal<T>;

class BdfFieldWriter {
 public:
  explicit BdfFieldWriter(BdfWriter &file) : file_(file) {}

  BdfWriter &file() { return file_; }

  void flag(uint16_t opcode, bool value) { file_.shorts(opcode, value); }
  void number(uint16_t opcode, int value, int = 0, int = 0) { file_.shorts(opcode, value); }
  void real(uint16_t opcode, float value, float = 0, float = 0) { file_.floats(opcode, value); }
  template <class... T>
  void reals(uint16_t opcode, const BoundedReal<T> &...reals) {
    file_.floats(opcode, reals.value...);
  }
  void wide_real(uint16_t opcode, double value, float = 0) {
    file_.double_array(opcode, {&value, 1});
  }
  void colour(uint16_t opcode, const QvRgba &value) { file_.vector4(opcode, value); }
  void colour(uint16_t opcode, const QdColor &value) { file_.vector4(opcode, opaque(value)); }
  void vertex(uint16_t opcode, const QdVector &value) { file_.vertex(opcode, value); }
  void matrix(uint16_t opcode, const std::optional<QdMatrix> &value) {
    if (value) file_.matrix(opcode, *value);
  }
  void culling(uint16_t opcode, Code value) { file_.shorts(opcode, culling_to_file_code(value)); }
  void sampling(uint16_t opcode, Code value) { file_.shorts(opcode, filter_to_file_code(value)); }
  void image_type(uint16_t opcode, Code value) {
    file_.shorts(opcode, image_type_to_file_code(value));
  }
  void alpha_source(uint16_t opcode, Code value) { file_.shorts(opcode, type_to_file_code(value)); }
  /// A choice that files have no code for is written as the `otherwise` one.
  void code(uint16_t opcode, Code value, Choices choices, Code otherwise) {
    const int16_t file_code = file_code_of(choices, value);
    file_.shorts(opcode, file_code < 0 ? file_code_of(choices, otherwise) : file_code);
  }
  void code_or(uint16_t opcode, Code value, Choices choices, Code otherwise) {
    code(opcode, value, choices, otherwise);
  }
  template <class List>
  void block(const char *, uint16_t opcode, List list) {
    const BdfWriter::Block block(file_, opcode);
    list(*this);
  }

 private:
  BdfWriter &file_;
};

/// Reads the packet `opcode` into the field that the list gives it.
class BdfFieldReader {
 public:
  BdfFieldReader(BdfReader &file, uint16_t opcode) : file_(file), opcode_(opcode) {}

  BdfReader &file() { return file_; }
  bool found() const { return found_; }

  /// True for the list's entry of the packet.
  bool at(uint16_t opcode) {
    if (found_ || opcode != opcode_) return false;
    return found_ = true;
  }

  void flag(uint16_t opcode, bool &field) {
    if (at(opcode)) field = file_.read_flag();
  }
  void number(uint16_t opcode, int16_t &field, int low = INT16_MIN, int high = INT16_MAX) {
    if (at(opcode)) file_.read_short(field, low, high);
  }
  void real(uint16_t opcode, float &field, float low = -FLT_MAX, float high = FLT_MAX) {
    if (at(opcode)) file_.read_float(field, low, high);
  }
  template <class... T>
  void reals(uint16_t opcode, const BoundedReal<T> &...reals) {
    if (at(opcode)) (read_real(reals), ...);
  }
  /// A field that the file keeps as a double.
  void wide_real(uint16_t opcode, float &field, float low = -FLT_MAX) {
    if (!at(opcode)) return;
    const double value = file_.read_double();
    if (value >= low && value <= FLT_MAX) {
      field = static_cast<float>(value);
    } else {
      file_.report_bad_value();
    }
  }
  void colour(uint16_t opcode, QvRgba &field) {
    if (at(opcode)) field = file_.read_vector4();
  }
  void colour(uint16_t opcode, QdColor &field) {
    if (at(opcode)) field = rgb(file_.read_vector4());
  }
  void vertex(uint16_t opcode, QdVector &field) {
    if (at(opcode)) field = file_.read_vertex();
  }
  void matrix(uint16_t opcode, std::optional<QdMatrix> &field) {
    if (at(opcode)) field = file_.read_matrix();
  }
  void culling(uint16_t opcode, Code &field) {
    if (at(opcode)) set_code(field, culling_from_file_code(file_.read_short()));
  }
  void sampling(uint16_t opcode, Code &field) {
    if (at(opcode)) field = filter_from_file_code(file_.read_short());
  }
  void image_type(uint16_t opcode, Code &field) {
    if (at(opcode)) set_code(field, image_type_from_file_code(file_.read_short()));
  }
  void alpha_source(uint16_t opcode, Code &field) {
    if (at(opcode)) set_code(field, type_from_file_code(file_.read_short()));
  }
  void code(uint16_t opcode, Code &field, Choices choices, Code) {
    if (at(opcode)) set_code(field, code_of_file(choices, file_.read_short()));
  }
  /// Packets that a function of its own reads: it answers false for those that it does not know.
  template <class Read>
  void other(Read read) {
    if (!found_) found_ = read(file_, opcode_);
  }

  /// Here an unknown code stands for the `otherwise` choice.
  void code_or(uint16_t opcode, Code &field, Choices choices, Code otherwise) {
    if (!at(opcode)) return;
    const Code code = code_of_file(choices, file_.read_short());
    field = code ? code : otherwise;
  }
  template <class List>
  void block(const char *caller, uint16_t opcode, List list) {
    if (!at(opcode)) return;
    file_.read_block(caller, opcode, [&](uint16_t packet) {
      BdfFieldReader field(file_, packet);
      list(field);
      return field.found();
    });
  }

 private:
  template <class T>
  void read_real(const BoundedReal<T> &real) {
    float value = real.value;
    file_.read_float(value, real.low, real.high);
    real.value = static_cast<T>(value);
  }
  void set_code(Code &field, Code value) {
    if (value) {
      field = value;
    } else {
      file_.report_bad_value();
    }
  }

  BdfReader &file_;
  uint16_t opcode_;
  bool found_ = false;
};

// --- settings that several blocks hold -----------------------------------------------------------

void antialias_fields(auto &f, auto &enabled, auto &oversample_x, auto &oversample_y) {
  f.flag(13, enabled);
  f.number(2161, oversample_x, 1);
  f.number(2162, oversample_y, 1);
}

void automap_fields(auto &f, auto &settings) {
  antialias_fields(f, settings.antialias, settings.oversample_x, settings.oversample_y);
  f.number(2399, settings.frame_count, 1);
  f.number(2400, settings.image_resolution, 2);
  f.flag(2401, settings.antialias_override);
  f.culling(2402, settings.culling_override);
  f.flag(2403, settings.shadows);
  f.flag(2404, settings.shadows_override);
  f.flag(2405, settings.texture_override);
  f.flag(2406, settings.texture);
}

}  // namespace qv
