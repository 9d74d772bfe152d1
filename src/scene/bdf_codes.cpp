// The codes that scene files keep for enumerated settings.
#include <algorithm>

#include "core/report.h"
#include "scene/bdf.h"

namespace qv {

namespace {

// The place in the table is the code.
constexpr Code kFilters[] = {tok::POINTSAMPLE, tok::BILINEAR, tok::MIPMAP, tok::EWA};
constexpr Code kImageFileTypes[] = {tok::DGPRLE, tok::RASTER, tok::TIFFIMG, tok::TARGA, tok::GIF,
                                    tok::FLIC,   tok::JPEG,   tok::BMP,     tok::IFFIMG};
constexpr Code kCullings[] = {tok::DISABLED, tok::BACK, tok::FRONT, tok::OFF};
constexpr Code kTypes[] = {tok::TYPE1, tok::TYPE2, tok::TYPE3, tok::TYPE4,  tok::TYPE5, tok::TYPE6,
                           tok::TYPE7, tok::TYPE8, tok::TYPE9, tok::TYPE10, tok::OFF};

/// The size of the table for a token that is not in it.
template <size_t N>
uint16_t code_of(const Code (&table)[N], Code token) {
  return static_cast<uint16_t>(std::find(table, table + N, token) - table);
}

template <size_t N>
uint16_t code_of(const Code (&table)[N], Code token, const char *caller) {
  const uint16_t code = code_of(table, token);
  if (code == N) report_unknown_code(caller);
  return code;
}

template <size_t N>
Code token_of(const Code (&table)[N], uint16_t code, Code otherwise = 0) {
  return code < N ? table[code] : otherwise;
}

}  // namespace

uint16_t filter_to_file_code(Code filter) {
  return code_of(kFilters, filter);
}
Code filter_from_file_code(uint16_t code) {
  return token_of(kFilters, code, tok::DISABLED);
}

uint16_t image_type_to_file_code(Code type) {
  return code_of(kImageFileTypes, type, "Convert_ImageFileType_To_BDF_Token()");
}
Code image_type_from_file_code(uint16_t code) {
  return token_of(kImageFileTypes, code);
}

uint16_t culling_to_file_code(Code culling) {
  return code_of(kCullings, culling, "Convert_CullingType_To_BDF_Token()");
}
Code culling_from_file_code(uint16_t code) {
  return token_of(kCullings, code);
}

uint16_t type_to_file_code(Code type) {
  return code_of(kTypes, type, "Convert_TYPEx_To_BDF_Token()");
}
Code type_from_file_code(uint16_t code) {
  return token_of(kTypes, code);
}

}  // namespace qv
