/*
 * Maps the function words of expressions to codes and evaluates them. The scanner turns a word
 * into its code, and evaluate_function() later finds the same table row by that code.
 */
#include "script/maths.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "core/report.h"

namespace qv {
namespace {

constexpr double kPi = std::numbers::pi;

// Codes must differ from each other and from 0, which means "no such function". Halves round away
// from zero: 2.5 gives 3 and -2.5 gives -3. The random function ignores its argument and gives
// multiples of 1/32768, from 0 to below 1.
constexpr MathFunction kFunctions[] = {
    {"pow(", tok::POWER, nullptr},
    {"sin(", 9999, std::sin},
    {"cos(", 9998, std::cos},
    {"tan(", 9997, std::tan},
    {"asin(", 9996, std::asin},
    {"acos(", 9995, std::acos},
    {"atan(", 9994, std::atan},
    {"exp(", 9993, std::exp},
    {"sqrt(", 9992, std::sqrt},
    {"sinh(", 9991, std::sinh},
    {"cosh(", 9990, std::cosh},
    {"tanh(", 9989, std::tanh},
    {"ln(", 9988, std::log},
    {"log(", 9987, std::log10},
    {"ceil(", 9986, std::ceil},
    {"floor(", 9985, std::floor},
    {"abs(", 9984, std::fabs},
    {"radians(", 9983, [](double x) { return x * kPi * (1.0 / 180.0); }},
    {"degrees(", 9982, [](double x) { return x * 180.0 * (1.0 / kPi); }},
    {"round(", 9981, [](double x) { return x >= 0 ? std::floor(x + 0.5) : std::ceil(x - 0.5); }},
    {"sign(", 9980, [](double x) { return x < 0   ? -1.0
                                          : x > 0 ? 1.0
                                                  : 0.0; }},
    {"random(", 9979, [](double) { return std::rand() % 32768 / 32768.0; }},
};

}  // namespace

std::span<const MathFunction> math_functions() {
  return kFunctions;
}

Code math_function_code(std::string_view word) {
  const auto found = std::ranges::find(kFunctions, word, &MathFunction::word);
  return found != std::end(kFunctions) ? found->code : Code(0);
}

double evaluate_function(Code code, double x) {
  const auto found = std::ranges::find(kFunctions, code, &MathFunction::code);
  // The power is in the table without a function, so its code ends in the fatal report like an
  // unknown one.
  if (found != std::end(kFunctions) && found->function) return found->function(x);
  report(Severity::fatal, "LEX_MATH_TOKEN", "eval_mathops()", code);
  return 0;
}

}  // namespace qv
