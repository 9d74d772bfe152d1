// The codes that scene files keep for settings which other files and records share.
#include "core/choices.h"
#include "core/report.h"
#include "scene/bdf.h"

namespace qv {

namespace {

// Translates settings between the program's codes and the numbers that scene files keep for them.
// Culling, image type and numbered type are strict: writing reports a value without a number, and
// reading hands 0 back, which the caller must take as unknown. Filters are lenient: both
// directions fall back to DISABLED.
uint16_t file_code_or_fatal(Choices table, Code code) {
  const int16_t file_code = file_code_of(table, code);
  if (file_code < 0) report_unknown_code(running_command());
  return static_cast<uint16_t>(file_code);
}

}  // namespace

uint16_t filter_to_file_code(Code filter) {
  const int16_t file_code = file_code_of(kFilterOverrides, filter);
  return static_cast<uint16_t>(file_code < 0 ? file_code_of(kFilterOverrides, tok::DISABLED)
                                             : file_code);
}
// Since 0 means not found in the table, an unknown number turns into DISABLED here and never
// reaches the caller as 0.
Code filter_from_file_code(uint16_t code) {
  const Code filter = code_of_file(kFilterOverrides, code);
  return filter ? filter : Code(tok::DISABLED);
}

uint16_t image_type_to_file_code(Code type) {
  return file_code_or_fatal(kImageFileTypes, type);
}
Code image_type_from_file_code(uint16_t code) {
  return code_of_file(kImageFileTypes, code);
}

uint16_t culling_to_file_code(Code culling) {
  return file_code_or_fatal(kCullings, culling);
}
Code culling_from_file_code(uint16_t code) {
  return code_of_file(kCullings, code);
}

uint16_t type_to_file_code(Code type) {
  return file_code_or_fatal(kNumberedTypes, type);
}
Code type_from_file_code(uint16_t code) {
  return code_of_file(kNumberedTypes, code);
}

}  // namespace qv
