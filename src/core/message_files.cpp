/*
 * Finds report texts by label in message files that are kept in memory between calls.
 * look_up_message first lets its one MessageFiles object refresh itself, then searches it, and
 * copies the text so that a later refresh cannot invalidate the result. Trouble with the files is
 * returned as problems beside the text, not reported from here.
 */
#include "core/message_files.h"

#include <sys/stat.h>

#include <unordered_map>

#include "core/environment.h"
#include "core/files.h"
#include "core/message_format.h"
#include "core/text.h"

namespace qv {
namespace {

constexpr char kCaller[] = "QV_Retrieve_Err_Msg()";
constexpr std::string_view kBlanks = " \t\v\f\r";

/// Tells whether a file is still the one that was read.
struct FileVersion {
  // The inode shows a file replaced by another of the same name, and the nanoseconds show a second
  // write within one second.
  ino_t inode;
  off_t size;
  time_t seconds;
  long nanoseconds;

  explicit FileVersion(const struct stat &status)
      : inode(status.st_ino),
        size(status.st_size),
        seconds(status.st_mtim.tv_sec),
        nanoseconds(status.st_mtim.tv_nsec) {}
  bool operator==(const FileVersion &) const = default;
};

struct MessageFile {
  std::string path;
  FileVersion version;

  bool changed() const {
    struct stat status;
    // A file that can no longer be found counts as changed.
    return stat(path.c_str(), &status) != 0 || FileVersion(status) != version;
  }
};

// Holds the labels of all files in one map. Only files that were really read are watched for
// changes.
class MessageFiles {
 public:
  const std::string &names() const { return names_; }
  bool empty() const { return files_.empty(); }

  void refresh(std::vector<std::string> &problems) {
    // While nothing has changed, no problems are added, so a syntax error is mentioned once for
    // each reading and not at each lookup.
    if (is_current()) return;
    files_.clear();
    texts_.clear();
    names_ = environment_value("QX_ERRMSG_FILENAMES").value_or("quivex1.msg,quivex2.msg");
    // Set only when all is read: a fatal report may leave the search by an exception.
    std::vector<MessageFile> files;
    for (std::string_view name : split(names_, ",;")) {
      if (!name.empty()) read(name, files, problems);
    }
    // An empty files_ marks the contents as not current, so a reading that was cut short starts
    // again at the next lookup.
    files_ = std::move(files);
    generation_ = environment_generation();
  }

  const std::string *find(std::string_view label) const {
    const auto found = texts_.find(std::string(label));
    return found == texts_.end() ? nullptr : &found->second;
  }

 private:
  bool is_current() const {
    // As long as no file was read, each lookup tries again and thus finds files that appear later.
    if (files_.empty() || generation_ != environment_generation()) return false;
    for (const MessageFile &file : files_) {
      if (file.changed()) return false;
    }
    return true;
  }

  void read(std::string_view name, std::vector<MessageFile> &files,
            std::vector<std::string> &problems) {
    std::string path;
    const File file = open_file(name, "r", false, "QX_SEARCHPATH_ERRMSGS", &path);
    struct stat status;
    // The open file is examined, not its path, so the version belongs to the very bytes that
    // follow. It is taken before reading: a write in between then shows up as a change.
    if (!file || fstat(fileno(file.get()), &status) != 0 || !S_ISREG(status.st_mode)) return;
    std::vector<unsigned char> bytes;
    if (!read_whole_file(file.get(), bytes)) return;
    files.push_back({path, FileVersion(status)});

    std::string_view rest(reinterpret_cast<const char *>(bytes.data()), bytes.size());
    for (int number = 1; !rest.empty(); ++number) {
      std::string_view line = rest.substr(0, rest.find('\n'));
      // The last line may lack a newline. For "A b", 3 bytes long, the minimum of 4 and 3 keeps
      // the prefix within the text.
      rest.remove_prefix(std::min(line.size() + 1, rest.size()));
      // Without this, files with CRLF line ends would carry the '\r' into their texts.
      if (line.ends_with('\r')) line.remove_suffix(1);
      // The call of add stands last, so blank lines and comments never reach it. They still count
      // in the line number.
      if (line.empty() || line.front() == '#' || add(line)) continue;
      problems.push_back(format_text("%s: Syntax error in error message file '%s' at line %d: %s\n",
                                     kCaller, name, number, line));
    }
  }

  /// False when the line does not hold a label and a text.
  bool add(std::string_view line) {
    // In "ERR_X  some text" the three positions are 0, 5 and 7. If a part is missing, npos passes
    // through the later searches and ends in text.
    const size_t label = line.find_first_not_of(kBlanks);
    const size_t blank = line.find_first_of(kBlanks, label);
    const size_t text = line.find_first_not_of(kBlanks, blank);
    if (text == std::string_view::npos) return false;
    // The first line with a label holds.
    texts_.emplace(line.substr(label, blank - label), line.substr(text));
    return true;
  }

  std::string names_;
  unsigned generation_ = 0;
  std::vector<MessageFile> files_;
  std::unordered_map<std::string, std::string> texts_;
};

}  // namespace

MessageText look_up_message(std::string_view label) {
  static MessageFiles files;
  MessageText result;
  files.refresh(result.problems);
  if (const std::string *text = files.find(label)) {
    result.text = *text;
    return result;
  }
  result.text = "No error message found.";
  // Both formats take the same three arguments in the same order.
  result.problems.push_back(format_text(
      files.empty()
          ? "%s: While trying to report error label '%s',\n"
            "could not locate any of the following error message files '%s'\n"
            "in any of the error message search path directories.\n"
          : "%s: Could not find error label '%s'\nin any of the following error message files: "
            "'%s'.\n",
      kCaller, label, files.names()));
  return result;
}

}  // namespace qv
