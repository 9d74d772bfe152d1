// The mathematical functions of script expressions.
#pragma once

#include <span>
#include <string_view>

#include "core/vocabulary.h"

namespace qv {

struct MathFunction {
  const char *word;  ///< with its opening parenthesis
  Code code;
  double (*function)(double);  ///< null for the power, which has two arguments
};

std::span<const MathFunction> math_functions();

/// The code of a word such as "sin(", 0 when there is no such function.
Code math_function_code(std::string_view word);

double evaluate_function(Code code, double x);

}  // namespace qv
