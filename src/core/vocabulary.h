// Symbol numbers of the command language. Records keep them as the codes of enumerated settings
// and kinds: a render method, a shading mode, a primitive kind.
#pragma once

#include <cstdint>
#include <string_view>

namespace qv {

using Code = uint16_t;

namespace tok {
enum : Code {
#define VOCABULARY_SYMBOL(name, number) name = number,
#include "core/vocabulary.def"
#undef VOCABULARY_SYMBOL
};
}  // namespace tok

/// The word of a code, or the name of a procedural texture's. A code without one is an internal
/// error: after the fatal report the answer is empty.
std::string_view token_to_word(Code code);

/// The code of a word of the command language, 0 when it has none.
Code word_to_token(std::string_view word);

/// Prints the word of a code with its first letter in upper case.
void print_token_word(Code code);

/// Procedural patterns and the colour models that may stand in their place; 0 and null when
/// unknown.
Code proc_texture_code_from_name(std::string_view name);
const char *proc_texture_name_from_code(Code code);

}  // namespace qv
