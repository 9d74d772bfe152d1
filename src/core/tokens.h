// Keyword tokens: the addresses of the keyword texts in one block.
#pragma once

#include <cstdint>

#include "core/vocabulary.h"
#include "quivex/keywords.h"

namespace qv {

/// Keywords as numbers, for switches: kw_zbuffer, kw_3dstudio.
enum Keyword : uint16_t {
#define QV_KEYWORD_NUMBER(word) kw_##word,
  QUIVEX_KEYWORDS(QV_KEYWORD_NUMBER)
#undef QV_KEYWORD_NUMBER
      kw_count
};

/// Registers all keywords: sets the qk_ variables.
void QV_Init_Keywords();

/// The canonical token of a token or of a text that spells a keyword; null after a report.
QdToken QV_Check_Token(const char *caller, const void *value);

/// True for an address inside the keyword table.
bool is_token(const void *value);

/// The number of a canonical token.
Keyword keyword_of(QdToken token);
QdToken token_of(Keyword keyword);

/// A pair of a keyword and the code that records and files keep for it.
struct TokenCode {
  Keyword keyword;
  Code code;
};

Code entity_token_to_code(QdToken kind);
QdToken entity_code_to_token(Code kind);

Code convert_filter_to_short(QdToken filter);
QdToken convert_filter_to_token(Code filter);
Code Convert_ImageFileType_To_Short(QdToken type);
QdToken Convert_ImageFileType_To_QdToken(Code type);
Code Convert_CullingType_To_Short(QdToken culling);
QdToken Convert_CullingType_To_QdToken(Code culling);
Code Convert_TYPEx_To_Short(QdToken type);
QdToken Convert_TYPEx_To_QdToken(Code type);

Code proc_texture_code_from_name(std::string_view name);
const char *proc_texture_name_from_code(Code code);

}  // namespace qv
