// The checks of the values that all commands share. A number out of range is replaced, with a
// warning; a bad name ends the run.
#pragma once

#include "script/interpreter.h"
#include "script/value.h"

namespace qv {

/// The first argument of the reports that a command's own rules make.
constexpr char kScriptParser[] = "Script File Parser";

int32_t check_count(float number);
float check_nonnegative(float number);
float check_unit(float number);
float check_colour_term(float number);
float power(float base, float exponent);
float call_function(Code function, float argument);

Name check_handle(Interpreter &script, Name name);
Name check_file_name(Interpreter &script, Name name);
Name cut(Interpreter &script, Name text, size_t length);

const NumberList *start_numbers(Interpreter &script, float number);
const NumberList *clear_numbers(Interpreter &script);
/// Null after a report when the list is full.
const NumberList *add_number(Interpreter &script, float number);
const QdMatrix *make_matrix(Interpreter &script, const QdVector &x, const QdVector &y,
                            const QdVector &z, const QdVector &origin);

QvRgba named_colour(Name name);
QvRgba model_colour(Code model, const QvRgba &terms);

/// Settings of the automatic maps that script.automap points at.
void set_automap(Interpreter &script, Code setting, int32_t value);
void set_automap_oversample(Interpreter &script, int32_t x, int32_t y);

}  // namespace qv
