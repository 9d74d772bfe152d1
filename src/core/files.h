// Finding and opening files along the search paths of the library environment.
#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/vocabulary.h"
#include "core/work.h"

namespace qv {

struct FileCloser {
  void operator()(FILE *file) const {
    release(file);
    std::fclose(file);
  }
};
using File = std::unique_ptr<FILE, FileCloser>;

/// Opens a file. Reading looks along the search path that the environment variable
/// `path_variable` holds (null: the name as it is), then along the default path, PATH and the
/// current directory, and repeats that for each trailing part of the name. Writing tries the name,
/// the variable's own directories and the current directory. `confirm` asks the host before an
/// existing file is overwritten. `found_path` receives the path opened, or the last one tried.
/// A file that is read and outlives the command has to be released (core/work.h).
File open_file(std::string_view name, const char *mode, bool confirm, const char *path_variable,
               std::string *found_path = nullptr);

/// Closes a file that was written: false when some of it did not reach the disk.
bool close_written_file(File file);

/// Deletes what a failed write left, but never a device that was written to.
void remove_partial_file(const std::string &path);

/// Reads a whole file into memory; false after a failed read.
bool read_whole_file(FILE *file, std::vector<unsigned char> &bytes);

bool file_exists(const std::string &name);
bool is_absolute_pathname(std::string_view path);
std::string join_path(std::string_view name, std::string_view directory);

/// Native separators, no doubled ones. Empty stays empty.
std::string native_path(std::string_view path);

/// The name with the extension of its last part replaced ("scene.mtl", ".bak" gives "scene.bak").
std::string replace_extension(std::string_view name, std::string_view extension);

/// The last part of the path up to its first dot.
std::string split_file_base_name(std::string_view path);

/// Moves a file that is found along the path out of the way: its new name, or empty.
std::string backup_file(std::string_view name, const char *path_variable);

/// The image file type by extension; false after a report when it is not known.
bool determine_file_type(std::string_view name, Code &type);

}  // namespace qv
