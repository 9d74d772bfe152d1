// What the symbols of the command language carry through the parser.
#pragma once

#include <array>
#include <cmath>
#include <concepts>
#include <limits>
#include <string>

#include "core/vocabulary.h"
#include "quivex/types.h"

namespace qv {

/// A name or a text of the command being parsed. It lives as long as the command.
struct Name {
  const std::string *text;

  operator const std::string &() const { return *text; }
  operator std::string_view() const { return *text; }
  const char *c_str() const { return text->c_str(); }
};

/// `5` or `(1, 2, 3)`; the entries beyond the count are 0.
struct NumberList {
  int count = 0;
  std::array<float, 10> values = {};

  float operator[](size_t i) const { return values[i]; }
};

struct NumberPair {
  float first, second;
};

constexpr int32_t kNotGiven = -1;

/// How a texture is sampled. Only `ewa` takes the two numbers.
struct FilterMethod {
  Code method;
  int32_t pyramid, clamp;  ///< or kNotGiven
};

/// The parser copies these without a thought and drops them at an error, so all members are plain.
/// A rule's type names the member: `%nterm <point> corner;`.
union Value {
  float number;
  int32_t integer;
  bool on;
  Code word;  ///< a word of the language, a procedural texture or a function
  Name text;
  NumberPair pair;
  QdVector point;
  FilterMethod filter;
  QvRgba colour;              ///< also four plain numbers
  const NumberList *numbers;  ///< valid until the next list
  const QdMatrix *matrix;     ///< valid until the next matrix
};

/// A number as an integer: without its fraction, and at the nearest end when it does not fit.
template <std::integral T>
T to_int(float number) {
  using Limits = std::numeric_limits<T>;
  if (std::isnan(number)) return 0;
  if (number >= static_cast<float>(Limits::max())) return Limits::max();
  if (number <= static_cast<float>(Limits::min())) return Limits::min();
  return static_cast<T>(number);
}

}  // namespace qv
