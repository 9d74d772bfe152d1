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

/// The name of an entity that may exist. A new one's is never cut.
Name check_handle(Interpreter &script, Name name);
Name check_new_handle(Name name);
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

/// A setting of the automatic maps that script.automap points at.
void set_automap(Interpreter &script, Code setting, int32_t value);
/// Stores the samples in a pixel, across and down, unless one is below 1.
void set_oversample(int16_t &x, int16_t &y, int32_t new_x, int32_t new_y);
/// Stores how a texture is sampled; numbers that are not given stay.
void set_filter(const FilterMethod &filter, Code &method, bool &pyramid, int16_t &clamp);

}  // namespace qv
