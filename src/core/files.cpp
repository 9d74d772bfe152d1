/*
 * Opens, names, backs up and classifies files for the library and its hosts. A FileSearch tries a
 * name as given or along a list of directories; for reading it then tries shorter tails of the
 * name, and open_file repeats the whole search without regard to case. Files to be written are
 * looked for in far fewer places, and the host may be asked before one is overwritten. Paths are
 * brought to forward slashes before they reach the system.
 */
#include "core/files.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <filesystem>

#include "core/library.h"
#include "core/report.h"
#include "core/search_path.h"
#include "core/text.h"
#include "core/tokens.h"

namespace qv {
namespace {

namespace fs = std::filesystem;

constexpr size_t kMaxFileName = 299;  // what hosts provide for, with its terminating zero
constexpr std::string_view kSeparators = "/\\";

std::string_view text_of(const char *text) {
  return text ? text : "";
}

/// Copies a path to a host's buffer; empty when it does not fit.
void copy_path(const std::string &path, char *out) {
  if (path.size() > kMaxFileName) {
    *out = '\0';
  } else {
    std::strcpy(out, path.c_str());
  }
}

/// The file of that name in its directory when only the case differs; empty when there is none.
std::string find_ignoring_case(const std::string &path) {
  const fs::path wanted = path;
  // A bare name is looked for in ".", but the result is joined to the empty parent, so it stays a
  // bare name.
  const fs::path folder = wanted.has_parent_path() ? wanted.parent_path() : ".";
  const std::string name = wanted.filename();
  std::string found;
  std::error_code error;
  // A folder that cannot be read ends the loop through the error code and counts as having no
  // match.
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string candidate = entry->path().filename();
    // The first by name, as the order of a directory may change.
    if (string_compare_nocase(candidate, name) == 0 && (found.empty() || candidate < found)) {
      found = candidate;
    }
  }
  return found.empty() ? found : (wanted.parent_path() / found).string();
}

/// One search for a file, along the places where it may be read from or written to.
class FileSearch {
 public:
  enum class Places { for_reading, for_writing };

  FileSearch(Places places, const char *mode, bool confirm, const char *path_variable)
      : places_(places), mode_(mode), confirm_(confirm), path_variable_(path_variable) {}

  bool run(std::string_view name) {
    // Without a path variable the name is first tried just as it stands, and a bare name that
    // fails is then not looked for in other directories.
    const bool as_given = !path_variable_ || is_absolute_pathname(name);
    if (as_given ? open_file_in_directory(name, "") : open_relative_file(name)) {
      return true;
    }
    // A file is written where the host wants it, or not at all.
    if (places_ == Places::for_writing) return false;
    // Takes off leading folders, shortest tail first: a/b/c.tif is tried as c.tif and then as
    // b/c.tif. Absolute names from another machine can be found this way. A separator at the very
    // end gives no tail, as the name would be empty.
    for (size_t i = name.size(); i-- > 0;) {
      const bool part = i + 1 < name.size() && kSeparators.find(name[i]) != std::string_view::npos;
      if (part && open_relative_file(name.substr(i + 1))) return true;
    }
    return false;
  }

  /// Names that come from systems without cases in their file names.
  bool run_ignoring_case(std::string_view name) {
    ignore_case_ = true;
    return run(name);
  }

  // Leaves the search without a file, while path() still tells where it ended.
  File take_file() { return std::move(file_); }
  const std::string &path() const { return path_; }

 private:
  bool open_relative_file(std::string_view name) {
    // The list is built at the first need and then kept for the pass that ignores case. A name
    // that opens as given never causes a report about a missing search path.
    if (!has_directories_) collect_directories();
    for (size_t i = 0; const SearchPath::Directory *directory = directories_.at(i); ++i) {
      // Ignoring case means reading through a whole directory, so those of programs are left out
      // of that pass.
      if (ignore_case_ && directory->of_programs) continue;
      if (open_file_in_directory(name, directory->path)) return true;
    }
    return false;
  }

  void collect_directories() {
    has_directories_ = true;
    if (path_variable_ && !directories_.add_variable(path_variable_)) {
      report(Severity::error, "ERR_NO_SEARCHPATH", "QV_Search_Open_Relative_File()",
             path_variable_);
      directories_.add(".");
    }
    // Only reading goes on to the default and program paths. A new file can land in the host's own
    // directories or the current one, but not in these.
    if (places_ == Places::for_reading) {
      directories_.add_variable("QX_SEARCHPATH_DEFAULT");
      directories_.add_process_path("PATH");
      directories_.add_process_path("path");
    }
    directories_.add(".");
  }

  /// True when the search is over: the file is open, or the host wants to keep it.
  bool open_file_in_directory(std::string_view name, std::string_view directory) {
    // Set for each try, so after a failed search path() is the last place that was tried.
    path_ = join_path(name, directory);
    if (ignore_case_) {
      const std::string found = find_ignoring_case(path_);
      if (found.empty()) return false;
      path_ = found;
    }
    // Must come before fopen, as a mode with w empties an existing file at once. A refusal ends
    // the search with no file open, so that no other directory is tried.
    if (confirm_ && confirm_file_overwrite(name, directory)) return true;
    file_.reset(std::fopen(path_.c_str(), mode_));
    struct stat status;
    // Opening a directory for reading can succeed, though nothing can be read from it. It is
    // dropped so that the search goes on.
    if (file_ && fstat(fileno(file_.get()), &status) == 0 && S_ISDIR(status.st_mode)) file_.reset();
    return file_ != nullptr;
  }

  /// True when the host refuses to have an existing file overwritten.
  bool confirm_file_overwrite(std::string_view name, std::string_view directory) const {
    const QvUserConfirmHandler ask = user_confirmation_handler();
    // There is nothing to ask unless the mode would replace the file, a handler is set and the
    // file exists.
    if (!std::strchr(mode_, 'w') || !ask || !file_exists(path_)) return false;
    if (is_absolute_pathname(name)) {
      // The handler gets folder and name apart: /tmp/a.ps becomes /tmp/ and a.ps. The folder has
      // to be cut off first, while name is still whole.
      const size_t base = name.find_last_of("/\\:") + 1;
      directory = name.substr(0, base);
      name = name.substr(base);
    }
    const std::string file_name(name), folder(directory);
    const QvUserConfirmRequest request = {1, file_name.c_str(), folder.c_str()};
    // Zero means keep the file, so a handler that writes no answer protects it.
    QdInt answer = 0;
    ask(&request, &answer);
    return answer == 0;
  }

  const Places places_;
  const char *const mode_;
  const bool confirm_;
  const char *const path_variable_;
  bool ignore_case_ = false;
  bool has_directories_ = false;
  SearchPath directories_;
  File file_;
  std::string path_;
};

struct FileType {
  std::string_view extension;
  Code type;
};

// The dot belongs to each extension, so "mytif" does not match and no row can hide another; their
// order is free. Qv_Determine_Image_File_Type relies on the length with the dot to tell three
// letters from more.
constexpr FileType kFileTypes[] = {
    {".tif", tok::TIFFIMG}, {".tga", tok::TARGA}, {".jpg", tok::JPEG},    {".bmp", tok::BMP},
    {".gif", tok::GIF},     {".fli", tok::FLIC},  {".iff", tok::IFFIMG},  {".ham", tok::IFFIMG},
    {".lbm", tok::IFFIMG},  {".flc", tok::FLIC},  {".cel", tok::FLIC},    {".tiff", tok::TIFFIMG},
    {".flic", tok::FLIC},   {".jpeg", tok::JPEG}, {".targa", tok::TARGA},
};

/// The row whose extension the name has, whatever its case.
const FileType *find_file_type(std::string_view name) {
  const std::string lower = string_to_lower(name);
  const auto *type = std::find_if(std::begin(kFileTypes), std::end(kFileTypes),
                                  [&](auto &row) { return lower.ends_with(row.extension); });
  return type == std::end(kFileTypes) ? nullptr : type;
}

}  // namespace

File open_file(std::string_view name, const char *mode, bool confirm, const char *path_variable,
               std::string *found_path) {
  if (found_path) found_path->clear();
  if (name.size() >= kMaxFileName) {
    report(Severity::error, "ERR_FN_TOO_LONG", "QV_Search_Open_File()", kMaxFileName);
    return nullptr;
  }
  if (name.empty()) return nullptr;
  // A mode such as r+ counts as reading and is searched for in all places.
  const bool reads = !std::strpbrk(mode, "wa");
  FileSearch search(reads ? FileSearch::Places::for_reading : FileSearch::Places::for_writing, mode,
                    confirm, path_variable);
  // The second pass starts only after all places have failed with the exact name, so an exact
  // match in a late directory wins over a near one in an early directory.
  if (!search.run(name) && reads) search.run_ignoring_case(name);
  if (found_path) *found_path = search.path();
  File file = search.take_file();
  // Files opened for writing are not registered here; they are finished through close_written_file
  // or by the host.
  if (file && reads) keep(file.get(), [](void *left) { std::fclose(static_cast<FILE *>(left)); });
  return file;
}

bool close_written_file(File file) {
  // Asked before closing, as the stream is gone afterwards. fclose writes out what is still
  // buffered, so a full disk may show only in its result. The file must not be null.
  const bool written = !std::ferror(file.get());
  return std::fclose(file.release()) == 0 && written;
}

void remove_partial_file(const std::string &path) {
  std::error_code error;
  // Devices and pipes that were written to are left alone, and a failure to remove is ignored.
  if (fs::is_regular_file(path, error)) fs::remove(path, error);
}

bool read_whole_file(FILE *file, std::vector<unsigned char> &bytes) {
  bytes.clear();
  struct stat status;
  // The size only saves reallocations. The loop reads to the end whatever it says, so pipes work
  // too.
  if (fstat(fileno(file), &status) == 0 && S_ISREG(status.st_mode)) bytes.reserve(status.st_size);
  unsigned char block[16384];
  while (const size_t count = std::fread(block, 1, sizeof block, file)) {
    bytes.insert(bytes.end(), block, block + count);
  }
  // After a read error the bytes read so far are still in the vector. An empty file is a success
  // without bytes.
  return !std::ferror(file);
}

bool file_exists(const std::string &name) {
  struct stat status;
  // Whatever stat reaches counts, a directory as well.
  return stat(native_path(name).c_str(), &status) == 0;
}

bool is_absolute_pathname(std::string_view path) {
  // Leading blanks are skipped. min covers a path of blanks alone, for which the search gives
  // npos.
  path.remove_prefix(std::min(path.find_first_not_of(' '), path.size()));
  if (path.empty()) return false;
  // Drive letters count on each platform, so C:\maps is absolute here too, and so is C:maps.
  return path[0] == '/' || path[0] == '\\' || (path.size() > 1 && path[1] == ':');
}

std::string join_path(std::string_view name, std::string_view directory) {
  // An absolute name ignores the directory. Leaving here for an empty directory also makes back()
  // valid below.
  if (directory.empty() || is_absolute_pathname(name)) return native_path(name);
  std::string path(directory);
  if (kSeparators.find(path.back()) == std::string_view::npos) path += '/';
  return native_path(path.append(name));
}

// Turns a\b//c into a/b/c, but keeps the two slashes that start //host/a. The result is never
// longer than the input, on which Qv_Convert_Pathname depends.
std::string native_path(std::string_view path) {
  std::string native;
  for (char c : path) {
    if (c == '\\') c = '/';
    // Two separators at the very start name a place in the network.
    if (c == '/' && native.ends_with('/') && native.size() > 1) continue;
    native += c;
  }
  return native;
}

std::string replace_extension(std::string_view name, std::string_view extension) {
  // Without a separator, npos plus 1 wraps to 0 and the whole name is taken. The dot is sought
  // only behind the last separator, so a.d/file with .bak gives a.d/file.bak.
  const size_t base = name.find_last_of(kSeparators) + 1;
  const size_t dot = name.substr(base).rfind('.');
  if (dot != std::string_view::npos) name = name.substr(0, base + dot);
  return std::string(name) + std::string(extension);
}

std::string split_file_base_name(std::string_view path) {
  path.remove_prefix(path.find_last_of("/\\:") + 1);
  // Cuts at the first dot, where replace_extension goes by the last: maps/a.b.tif gives a.
  return std::string(path.substr(0, path.find('.')));
}

std::string backup_file(std::string_view name, const char *path_variable) {
  // Looked for where the new file is going to be written, so that no other one is moved.
  FileSearch search(FileSearch::Places::for_writing, "r", false, path_variable);
  if (name.empty() || !search.run(name)) return {};
  // Only the path is wanted. The stream is given up here, before the file is renamed.
  search.take_file();
  std::error_code error;
  if (!fs::is_regular_file(search.path(), error)) return {};  // a device must stay where it is
  std::string backup = replace_extension(search.path(), ".bak");
  for (int n = 1; file_exists(backup) && n <= 999; ++n) {
    const std::string digits = std::to_string(n);
    // Keeps the extension at three characters: .bk1 to .bk9, then .b10 to .b99, then .100 to .999.
    backup = replace_extension(backup, std::string(".bk").substr(0, 4 - digits.size()) + digits);
  }
  // When all these names are taken, the loop ends on one that exists. rename would replace that
  // file, so it is checked once more.
  if (file_exists(backup) || std::rename(search.path().c_str(), backup.c_str()) != 0) {
    report(Severity::error, "ERR_BACKUP", "Qv_Handle_File_Backup()", search.path(), backup);
    return {};
  }
  return backup;
}

bool determine_file_type(std::string_view name, Code &type) {
  const FileType *found = find_file_type(name);
  if (found) {
    type = found->type;
  } else {
    // The caller's type keeps its old value in this case.
    report(Severity::error, "ERR_BAD_FILETYPE", "QV_Determine_File_Type()", name);
  }
  return found;
}

}  // namespace qv

using namespace qv;

void *Qv_Search_And_Open_File(const char *name, const char *mode, QdShort confirm,
                              const char *path_variable, char *found_path) {
  api_definition_entry_check("Qv_Search_And_Open_File()");
  std::string path;
  File file = open_file(text_of(name), mode, confirm, path_variable, &path);
  // Filled in even when nothing was opened, with the last place tried.
  if (found_path) copy_path(path, found_path);
  // Has to come before the host gets the stream, which from then on closes it with Qv_Fclose_File.
  // Otherwise the closer registered in open_file would still hold it.
  release(file.get());
  return file.release();
}

void Qv_Fclose_File(void *stream) {
  if (stream) std::fclose(static_cast<FILE *>(stream));
}

void Qv_File_Exists(const char *name, QdInt *exists) {
  constexpr char kCaller[] = "Qv_File_Exists()";
  api_entry_check(kCaller);
  // The name is taken as it stands, without a search along directories. A null or empty one gives
  // 0.
  const std::string file(text_of(name));
  *exists = 0;
  if (file.size() >= kMaxFileName) {
    report(Severity::error, "ERR_FN_TOO_LONG", kCaller, kMaxFileName);
  } else {
    *exists = file_exists(file);
  }
}

void Qv_Filesize(const char *name, const char *directory, QdInt *size) {
  api_entry_check("Qv_Filesize()");
  struct stat status;
  // A missing file gives -1, and a size beyond 2147483647 is reported as that number.
  const std::string path = join_path(text_of(name), text_of(directory));
  *size = stat(path.c_str(), &status) != 0
              ? -1
              : static_cast<QdInt>(std::min<off_t>(status.st_size, INT32_MAX));
}

void Qv_Convert_Pathname(char *path) {
  constexpr char kCaller[] = "Qv_Convert_Pathname()";
  if (!path) {
    report(Severity::fatal, "FATAL_FN_PTR_NULL", kCaller);
  } else if (!*path) {
    report(Severity::fatal, "FATAL_FN_LEN0", kCaller);
  } else {
    std::strcpy(path, native_path(path).c_str());  // never longer
  }
}

void Qv_Check_File_Extension(const char *name, char *out, const char *extension) {
  // An extension the name already has is replaced: plot.ps with .tif gives plot.tif.
  copy_path(replace_extension(name, extension), out);
}

QdInt Qv_Handle_File_Backup(const char *name, const char *path_variable, char *backup_name) {
  api_entry_check("Qv_Handle_File_Backup()");
  const std::string backup = backup_file(text_of(name), path_variable);
  // Zero covers both a file that was not there and a backup that failed; only the failure is
  // reported. backup_name is then left as it was.
  if (backup.empty()) return 0;
  if (backup_name) copy_path(backup, backup_name);
  return 1;
}

QdInt Qv_Determine_Image_File_Type(const char *name, QdToken *type) {
  // Extensions of three letters only, and one more than the library writes itself.
  const FileType *found = find_file_type(name);
  // photo.jpg is known and returns 0. photo.jpeg has a row, but its extension counts five
  // characters, so it gets the fallback qk_tiff and returns 1.
  const bool known = found && found->extension.size() == 4;
  const bool is_dib = string_to_lower(name).ends_with(".dib");
  *type = known ? image_type_token(found->type) : is_dib ? qk_bmp : qk_tiff;
  return known || is_dib ? 0 : 1;
}
