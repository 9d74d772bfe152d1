// Writes the message files that an installed library reads.
#include <cstdio>
#include <span>

struct Message {
  const char *label;
  const char *text;
};

#define MESSAGE_TEXT(label, text) {label, text},
static constexpr Message kFirst[] = {
#include "core/messages1.def"
};
static constexpr Message kSecond[] = {
#include "core/messages2.def"
};

static bool write(const char *path, std::span<const Message> messages) {
  FILE *file = std::fopen(path, "w");
  if (!file) return false;
  // fputs takes no format, so the percent signs reach the file as they stand.
  std::fputs("# A label, blanks, and its text. %s, %d and %g take the arguments of the report.\n",
             file);
  for (const Message &message : messages) {
    std::fprintf(file, "%s %s\n", message.label, message.text);
  }
  // The error flag is read before fclose, after which the stream is gone. Closing flushes the rest
  // and can fail too.
  const bool written = !std::ferror(file);
  return std::fclose(file) == 0 && written;
}

int main(int argc, char **argv) {
  // When the first file fails, the second is not attempted.
  if (argc != 3 || !write(argv[1], kFirst) || !write(argv[2], kSecond)) {
    std::fputs("write_messages: cannot write the message files\n", stderr);
    return 1;
  }
}
