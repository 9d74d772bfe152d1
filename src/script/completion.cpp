// Completes words for hosts with a command line.
#include <algorithm>
#include <span>
#include <string_view>
#include <vector>

#include "core/output.h"
#include "core/vocabulary.h"
#include "quivex/script.h"
#include "script/maths.h"

namespace qv {
namespace {

// The vocabulary file is included once per table. Each time, the macro defined just before it
// picks which entries become strings, so the tables follow the vocabulary without being edited.
constexpr const char *kWords[] = {
#define VOCABULARY_WORD(text, symbol) text,
#include "core/vocabulary.def"
#undef VOCABULARY_WORD
};

constexpr const char *kPatterns[] = {
#define PATTERN_NAME(name, code) #name,
#include "core/vocabulary.def"
#undef PATTERN_NAME
};

// The result is 0 for no match, 1 for a single match and 2 for several that add nothing to the
// prefix. A negative result means several matches that share a longer beginning, whose length is
// the number without its sign.
struct Completion {
  const char *word = nullptr;
  QdShort result = 0;
};

void print_words(const std::vector<const char *> &words) {
  constexpr size_t kIndent = 8, kWidth = 80;
  size_t column = kIndent;
  print_text("\n\t");
  for (const std::string_view word : words) {
    // The 1 counts the space after the word. At column 70 a word of 8 letters ends at 79 and
    // stays, while one of 9 would reach 80 and starts a new line.
    if (column + word.size() + 1 >= kWidth) {
      print_text("\n\t");
      column = kIndent;
    }
    print_text("%s ", word.data());
    column += word.size() + 1;
  }
  print_text("\n");
}

Completion complete_in_table(std::span<const char *const> table, std::string_view prefix) {
  std::vector<const char *> words;
  std::ranges::copy_if(table, std::back_inserter(words),
                       [&](std::string_view word) { return word.starts_with(prefix); });
  if (words.empty()) return {};
  if (words.size() == 1) return {words[0], 1};
  print_words(words);

  std::string_view common = words[0];
  for (const std::string_view word : words) {
    // Shortens the common part to where it first differs from each word, so it can only shrink.
    common = {common.begin(), std::ranges::mismatch(common, word).in1};
  }
  const auto shared = static_cast<QdShort>(common.size());
  // If the prefix "re" matched just "reflect" and "refract", the shared part would be "ref", and 3
  // > 2 gives -3. For the prefix "ref" the result would be 2.
  return {words[0], common.size() > prefix.size() ? QdShort(-shared) : QdShort(2)};
}

Completion complete(std::string_view prefix) {
  if (prefix.empty()) return {};
  std::vector<const char *> functions;
  for (const MathFunction &function : math_functions()) functions.push_back(function.word);
  const Completion found[] = {complete_in_table(kWords, prefix),
                              complete_in_table(kPatterns, prefix),
                              complete_in_table(functions, prefix)};

  const auto is_match = [](const Completion &c) { return c.result != 0; };
  const auto first = std::ranges::find_if(found, is_match);
  if (first == std::end(found)) return {};
  // If one table alone matched, its result stands, including a negative one.
  if (std::ranges::count_if(found, is_match) == 1) return *first;

  for (const Completion &c : found) {
    // Tables with several matches have printed their lists already, so just the single ones are
    // still to be shown.
    if (c.result == 1) print_text("\n\t%s\n", c.word);
  }
  const auto has_several = [](const Completion &c) { return c.result != 0 && c.result != 1; };
  const bool in_words = has_several(found[0]), in_patterns = has_several(found[1]);
  return {found[in_words ? 0 : in_patterns ? 1 : 2].word, 2};
}

}  // namespace
}  // namespace qv

void keyword_search(const char *prefix, const char **word, QdShort *result) {
  const qv::Completion found = qv::complete(prefix ? prefix : "");
  *result = found.result;
  // Without a word to offer, the caller's pointer is left as it was.
  if (found.word) *word = found.word;
}
