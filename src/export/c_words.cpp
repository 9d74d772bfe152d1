// The words that C keeps for itself, and names of its library that objects may have, too. A
// function called "index" or "time" would take the place of the library's own.
#include <algorithm>
#include <string_view>

namespace qv {
namespace {

// clang-format off
constexpr std::string_view kWords[] = {
    "abort", "abs", "accept", "access", "acos", "acosh", "alarm", "asctime", "asin", "asinh",
    "atan", "atan2", "atanh", "atexit", "atof", "atoi", "atol", "atoll", "auto", "bind",
    "break", "brk", "bsearch", "calloc", "case", "cbrt", "ceil", "char", "clock", "close",
    "connect", "const", "continue", "copysign", "cos", "cosh", "ctime", "default", "difftime",
    "div", "do", "double", "drem", "dup", "else", "enum", "environ", "erf", "erfc", "exit",
    "exp", "exp10", "exp2", "expm1", "extern", "fabs", "fclose", "fdim", "feof", "ferror",
    "fflush", "fgetc", "fgets", "finite", "float", "floor", "fma", "fmax", "fmin", "fmod",
    "fopen", "for", "fork", "fprintf", "fputc", "fputs", "fread", "free", "freopen", "frexp",
    "fscanf", "fseek", "ftell", "fwrite", "gamma", "getc", "getchar", "getenv", "gets",
    "gmtime", "goto", "hypot", "if", "ilogb", "index", "inline", "int", "isalnum", "isalpha",
    "iscntrl", "isdigit", "isgraph", "isinf", "islower", "isnan", "isprint", "ispunct",
    "isspace", "isupper", "isxdigit", "j0", "j1", "jn", "kill", "labs", "ldexp", "ldiv",
    "lgamma", "link", "listen", "llabs", "lldiv", "llrint", "llround", "localtime", "log",
    "log10", "log1p", "log2", "logb", "long", "longjmp", "lrint", "lround", "main", "malloc",
    "memchr", "memcmp", "memcpy", "memmove", "memset", "mktime", "modf", "mount", "nan",
    "nearbyint", "nextafter", "nexttoward", "nice", "open", "pause", "perror", "pipe", "poll",
    "pow", "printf", "putc", "putchar", "puts", "qsort", "raise", "rand", "random", "read",
    "realloc", "recv", "register", "remainder", "remove", "remquo", "rename", "restrict",
    "return", "rewind", "rint", "round", "scalb", "scalbln", "scalbn", "scanf", "select",
    "send", "setbuf", "setvbuf", "short", "signal", "signed", "signgam", "significand", "sin",
    "sincos", "sinh", "sizeof", "sleep", "snprintf", "socket", "sprintf", "sqrt", "srand",
    "sscanf", "stat", "static", "stderr", "stdin", "stdout", "strcat", "strchr", "strcmp",
    "strcpy", "strcspn", "strdup", "strerror", "strftime", "strlen", "strncat", "strncmp",
    "strncpy", "strpbrk", "strrchr", "strspn", "strstr", "strtod", "strtok", "strtol",
    "strtoul", "struct", "swab", "switch", "sync", "system", "tan", "tanh", "tgamma", "time",
    "tmpfile", "tmpnam", "tolower", "toupper", "trunc", "truncate", "typedef", "ungetc",
    "union", "unsigned", "vfprintf", "void", "volatile", "vprintf", "vsnprintf", "vsprintf",
    "wait", "while", "write", "y0", "y1", "yn"
};
// clang-format on
static_assert(std::ranges::is_sorted(kWords));

}  // namespace

// Looks the name up as it is, and again without a final "f" or "l". So "sqrtf" is found by way of
// "sqrt", while "erf" is in the list itself. Only one letter is dropped: "floorff" leaves
// "floorf", which is not listed. The rule goes for the whole list, not just for mathematics, so
// "intl" counts as well. Capitals matter: "Int" is not a C word. An empty name gives false before
// its size is reduced by one, and "f" alone leaves an empty word, which is not found either.
bool is_c_word(std::string_view name) {
  // Takes a view, so the shortened name is looked up in the caller's own characters without a
  // copy.
  const auto is_listed = [](std::string_view word) {
    // A binary search finds words reliably only in a sorted list. The order is that of the
    // characters' codes, with digits before letters: "atan2" comes before "atanh", and "log10"
    // before "log1p". A new word in the wrong place stops the build at the static_assert.
    return std::ranges::binary_search(kWords, word);
  };
  // Functions of <math.h> exist for three types: floor, floorf and floorl.
  return is_listed(name) || ((name.ends_with('f') || name.ends_with('l')) &&
                             is_listed(name.substr(0, name.size() - 1)));
}

}  // namespace qv
