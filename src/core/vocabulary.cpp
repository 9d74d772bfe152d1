/*
 * Translates between words and their codes with tables that the compiler builds from
 * core/vocabulary.def. Words are found by binary search in a sorted copy, codes by a linear search
 * in the order of the definitions. The names of patterns and colour models have a table of their
 * own, which token_to_word asks before the general one.
 */
#include "core/vocabulary.h"

#include <algorithm>
#include <array>

#include "core/output.h"
#include "core/report.h"

namespace qv {
namespace {

struct Word {
  std::string_view text;
  Code code;
};

constexpr auto kWords = std::to_array<Word>({
#define VOCABULARY_WORD(text, symbol) {text, tok::symbol},
#include "core/vocabulary.def"
#undef VOCABULARY_WORD
});

// word_to_token needs this order for its search. kWords keeps the order of the definitions, in
// which token_to_word takes the first word when several share a code.
constexpr auto kSortedWords = [] {
  auto words = kWords;
  std::ranges::sort(words, {}, &Word::text);
  return words;
}();

constexpr Word kProcTextures[] = {
#define PATTERN_NAME(name, code) {#name, code},
#include "core/vocabulary.def"
#undef PATTERN_NAME
    {"XYZ1", tok::XYZ1}, {"YIQ", tok::YIQ}, {"bump", tok::BUMP}, {"cmy", tok::CMY},
    {"hls", tok::HLS},   {"hsv", tok::HSV}, {"off", tok::OFF},   {"rgb", tok::RGB},
};

}  // namespace

Code word_to_token(std::string_view word) {
  const auto found = std::ranges::lower_bound(kSortedWords, word, {}, &Word::text);
  return found != kSortedWords.end() && found->text == word ? found->code : Code(0);
}

std::string_view token_to_word(Code code) {
  if (const char *name = proc_texture_name_from_code(code)) return name;
  const auto word = std::ranges::find(kWords, code, &Word::code);
  if (word != kWords.end()) return word->text;
  report(Severity::fatal, "LEX_TOKEN_MATCH", running_command(), code);
  return {};
}

void print_token_word(Code code) {
  std::string word(token_to_word(code));
  // Changes ASCII letters only, whatever the locale. The word is empty after the fatal report of
  // token_to_word.
  if (!word.empty() && word[0] >= 'a' && word[0] <= 'z') word[0] -= 'a' - 'A';
  print_text("%s", word.c_str());
}

Code proc_texture_code_from_name(std::string_view name) {
  const auto found = std::ranges::find(kProcTextures, name, &Word::text);
  return found != std::end(kProcTextures) ? found->code : Code(0);
}

const char *proc_texture_name_from_code(Code code) {
  const auto found = std::ranges::find(kProcTextures, code, &Word::code);
  return found != std::end(kProcTextures) ? found->text.data() : nullptr;
}

}  // namespace qv
