// Keyword tokens: the addresses of the keyword texts in one block.
#pragma once

#include <cstdint>
#include <span>

#include "core/vocabulary.h"
#include "quivex/keywords.h"

namespace qv {

/// Keywords as numbers, for switches: kw_zbuffer, kw_3dstudio.
enum Keyword : uint16_t {
#define KEYWORD_NUMBER(word) kw_##word,
  QUIVEX_KEYWORDS(KEYWORD_NUMBER)
#undef KEYWORD_NUMBER
      kw_count
};

/// Registers all keywords: sets the qk_ variables.
void init_keywords();

/// The canonical token of a token or of a text that spells a keyword; null after a report.
QdToken check_token(const char *caller, const void *value);

/// The same without a report.
QdToken find_token(const void *value);

/// True for an address inside the keyword table.
bool is_token(const void *value);

/// True for a small number, which a host has passed by value where an address belongs. Nothing may
/// be read there.
inline bool is_small_value(const void *value) {
  return reinterpret_cast<uintptr_t>(value) < 0x10000;
}

/// True while the scene wants a report of every argument that is read.
bool verbose_parsing();

/// The number of a canonical token; kw_000_FIRST_KEYWORD for anything else.
Keyword keyword_of(QdToken token);
QdToken token_of(Keyword keyword);

/// A pair of a keyword and the code that records and files keep for it.
struct TokenCode {
  Keyword keyword;
  Code code;
};

inline constexpr TokenCode kFilterTokens[] = {
    {kw_pointsample, tok::POINTSAMPLE},
    {kw_bilinear, tok::BILINEAR},
    {kw_mipmap, tok::MIPMAP},
    {kw_ewa, tok::EWA},
};
inline constexpr TokenCode kImageFileTokens[] = {
    {kw_tiff, tok::TIFFIMG}, {kw_dgprle, tok::DGPRLE}, {kw_raster, tok::RASTER},
    {kw_targa, tok::TARGA},  {kw_jpeg, tok::JPEG},     {kw_bmp, tok::BMP},
    {kw_gif, tok::GIF},      {kw_flic, tok::FLIC},     {kw_iff, tok::IFFIMG},
};
inline constexpr TokenCode kNumberedTypeTokens[] = {
    {kw_off, tok::OFF},     {kw_type1, tok::TYPE1},   {kw_type2, tok::TYPE2},
    {kw_type3, tok::TYPE3}, {kw_type4, tok::TYPE4},   {kw_type5, tok::TYPE5},
    {kw_type6, tok::TYPE6}, {kw_type7, tok::TYPE7},   {kw_type8, tok::TYPE8},
    {kw_type9, tok::TYPE9}, {kw_type10, tok::TYPE10},
};

/// The code of a token, 0 when the table lacks it.
Code code_of(std::span<const TokenCode> table, QdToken token);
/// The token of a code, null when the table lacks it.
QdToken token_of(std::span<const TokenCode> table, Code code);

Code entity_token_to_code(QdToken kind);
QdToken entity_code_to_token(Code kind);

Code convert_filter_to_short(QdToken filter);
QdToken convert_filter_to_token(Code filter);
Code image_type_code(QdToken type);
QdToken image_type_token(Code type);
Code culling_code(QdToken culling);
QdToken culling_token(Code culling);
Code type_code(QdToken type);
QdToken type_token(Code type);

}  // namespace qv
