// Joins the grammar of the command language: the tokens, which the vocabulary numbers, the frame
// and the families of commands.
#include <cstdio>
#include <string_view>

struct Token {
  std::string_view name;
  int number;
};

#define VOCABULARY_SYMBOL(name, number) {#name, number},
static constexpr Token kTokens[] = {
#include "core/vocabulary.def"
};

/// The member of the parser's value that the scanner fills.
static const char *value_of(std::string_view token) {
  if (token == "FLOAT_ARG") return "number";
  return token == "STRING" || token == "VARIABLE" ? "text" : "word";
}

static bool append(FILE *out, const char *path) {
  FILE *file = std::fopen(path, "r");
  if (!file) return false;
  std::fprintf(out, "#line 1 \"%s\"\n", path);
  for (int c = std::getc(file); c != EOF; c = std::getc(file)) std::putc(c, out);
  return std::fclose(file) == 0;
}

int main(int argc, char **argv) {
  FILE *out = argc > 2 ? std::fopen(argv[1], "w") : nullptr;
  bool written = out != nullptr;
  for (const Token &token : kTokens) {
    if (!written) break;
    std::fprintf(out, "%%token <%s> %s %d\n", value_of(token.name), token.name.data(),
                 token.number);
  }
  for (int i = 2; written && i < argc; ++i) written = append(out, argv[i]);
  if (out && (std::ferror(out) | std::fclose(out))) written = false;
  if (!written) std::fputs("write_grammar: cannot write the grammar\n", stderr);
  return written ? 0 : 1;
}
