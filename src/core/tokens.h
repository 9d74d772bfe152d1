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

/// A keyword and the codes that records and scene files keep for it.
struct TokenCode {
  Keyword keyword;
  Code code;
  int16_t file_code = -1;  ///< negative: not in files
};
/// All that a setting can be.
using Choices = std::span<const TokenCode>;

/// In place of the keyword where no command takes the choice.
inline constexpr Keyword kFilesOnly = kw_000_FIRST_KEYWORD;

/// The code of a token, 0 when the table lacks it.
Code code_of(Choices table, QdToken token);
/// The token of a code, null when the table lacks it.
QdToken token_of(Choices table, Code code);

/// What scene files keep for a code; negative when they have nothing for it.
int16_t file_code_of(Choices table, Code code);
/// The code that a scene file means, 0 when the table lacks it.
Code code_of_file(Choices table, int file_code);

Code entity_token_to_code(QdToken kind);

QdToken convert_filter_to_token(Code filter);
Code image_type_code(QdToken type);
QdToken image_type_token(Code type);
Code culling_code(QdToken culling);
QdToken culling_token(Code culling);

}  // namespace qv
