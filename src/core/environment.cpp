/*
 * Keeps a table of named settings that stands in front of the process environment. Defaults are
 * entered with the process's own value where there is one, and explicit settings replace whatever
 * is in the table. Reading falls back to the process for names the table lacks. A counter moves
 * with each change, so that results derived from the settings can be dropped when they are out of
 * date.
 */
#include "core/environment.h"

#include <dlfcn.h>

#include <cstdlib>
#include <filesystem>
#include <map>

#include "core/library.h"
#include "core/output.h"
#include "core/report.h"

namespace qv {
namespace {

namespace fs = std::filesystem;

// A map, as hosts hold pointers to the values until they are set again.
std::map<std::string, std::string, std::less<>> g_environment;
// Its address also serves data_directory, which uses it to find the library that this code was
// loaded from.
unsigned g_generation = 0;

// A pair of texts with two uses: the second is a default value in kDefaults and a printed title in
// kListing.
struct Variable {
  const char *name;
  const char *value;
};

// References such as $(QX_HOME) are stored as plain text and not resolved here, so the home and
// working directories may be set later.
constexpr Variable kDefaults[] = {
    {"QX_COLOR_DATABASE_FILE", "qvcolors.db"},
    {"QX_ERRMSG_FILENAMES", "quivex1.msg,quivex2.msg"},
    {"QX_PS_PROLOGUE_FILE", "qzps.pro"},
    {"QX_PS_TRAILER_FILE", "qzps.tra"},
    {"QX_SEARCHPATH_DEFAULT",
     "$(QX_WORKING_DIR);$(QX_WORKING_DIR)/runtime;$(QX_WORKING_DIR)/material;"
     "$(QX_WORKING_DIR)/scripts;$(QX_WORKING_DIR)/masters;$(QX_WORKING_DIR)/textures;"
     "$(QX_WORKING_DIR)/maps;;$(QX_HOME);$(QX_HOME)/runtime;$(QX_HOME)/material;"
     "$(QX_HOME)/textures;$(QX_HOME)/masters;$(QX_HOME)/scripts;$(QX_HOME)/maps;$(QX_LIB_HOME);"
     "/usr/local/quivex"},
    {"QX_SEARCHPATH_COLOR_DATABASE", "$(QX_WORKING_DIR)/runtime/;$(QX_HOME)/runtime"},
    {"QX_SEARCHPATH_COLORMAPS", "$(QX_WORKING_DIR)/colormap/;$(QX_HOME)/colormap/"},
    {"QX_SEARCHPATH_ERRMSGS",
     "$(QX_WORKING_DIR)/runtime/;$(QX_HOME)/runtime;$(QX_LIB_HOME)/c;$(QX_HOME)/c"},
    {"QX_SEARCHPATH_RUNTIME", "$(QX_WORKING_DIR)/runtime/;$(QX_HOME)/runtime"},
    {"QX_SEARCHPATH_MATERIALS", "$(QX_WORKING_DIR)/material/;$(QX_HOME)/material"},
    {"QX_SEARCHPATH_TEXTURES", "$(QX_WORKING_DIR)/textures/;$(QX_HOME)/textures"},
    {"QX_SEARCHPATH_MASTERS", "$(QX_WORKING_DIR)/masters/;$(QX_HOME)/masters"},
    {"QX_SEARCHPATH_SCRIPTS", "$(QX_WORKING_DIR)/scripts/;$(QX_HOME)/scripts"},
    {"QX_SEARCHPATH_SCENES", "$(QX_WORKING_DIR)/scenes/;$(QX_HOME)/scenes"},
    {"QX_SEARCHPATH_MAPS", "$(QX_WORKING_DIR)/maps/;$(QX_HOME)/maps"},
};

constexpr Variable kListing[] = {
    {"QX_HOME", "QX_HOME"},
    {"QX_LIB_HOME", "QX_LIB_HOME"},
    {"QX_WORKING_DIR", "QX_WORKING_DIR"},
    {"QX_COLOR_DATABASE_FILE", "Color database filename"},
    {"QX_ERRMSG_FILENAMES", "Error message filenames"},
    {"QX_PS_PROLOGUE_FILE", "Postscript output driver prologue filename"},
    {"QX_PS_TRAILER_FILE", "Postscript output driver trailer filename"},
    {"QX_SEARCHPATH_DEFAULT", "Default search path"},
    {"QX_SEARCHPATH_SCENES", "Scenes search path"},
    {"QX_SEARCHPATH_SCRIPTS", "Scripts search path"},
    {"QX_SEARCHPATH_MASTERS", "Masters search path"},
    {"QX_SEARCHPATH_TEXTURES", "Textures search path"},
    {"QX_SEARCHPATH_MAPS", "Maps search path"},
    {"QX_SEARCHPATH_COLORMAPS", "Color maps search path"},
    {"QX_SEARCHPATH_COLOR_DATABASE", "Color database search path"},
    {"QX_SEARCHPATH_ERRMSGS", "Error message file search path"},
};

/// The installed data. An installation that was moved as a whole has it beside the library.
std::string data_directory() {
  Dl_info library;
  if (dladdr(&g_generation, &library) != 0 && library.dli_fname) {
    std::error_code error;
    // Links are followed first, so the search starts from the real place of the library. The error
    // code keeps a failure from throwing.
    fs::path folder = fs::weakly_canonical(library.dli_fname, error).parent_path();
    for (int levels = 0; levels < 2; ++levels) {  // lib, or lib/x86_64-linux-gnu
      // For /opt/q/lib/libq.so the first round looks in /opt/q and finds share/quivex there. With
      // one more folder below lib, the first round looks in /opt/q/lib and the second in /opt/q.
      folder = folder.parent_path();
      if (fs::is_directory(folder / "share/quivex/runtime", error)) return folder / "share/quivex";
    }
  }
  return QUIVEX_DATA_DIR;
}

void set_from_process(const char *name, const std::string &otherwise) {
  const char *value = std::getenv(name);
  // A variable that the process has set to an empty text still counts as set and suppresses the
  // default.
  set_environment(name, value ? value : otherwise);
}

}  // namespace

std::optional<std::string> environment_value(std::string_view name) {
  const auto found = g_environment.find(name);
  if (found != g_environment.end()) return found->second;
  // getenv needs a terminating zero, which a string_view does not promise, hence the copy.
  const char *value = std::getenv(std::string(name).c_str());
  return value ? std::optional<std::string>(value) : std::nullopt;
}

void set_environment(std::string_view name, std::string_view value) {
  if (name.empty()) {
    report(Severity::error, "ERR_ENV_0_LEN", "Qv_Set_Environment()");
    return;
  }
  // Copied first: the value may be the very text that it replaces.
  std::string copy(value);
  g_environment[std::string(name)] = std::move(copy);
  // Counts even when the new value equals the old one.
  ++g_generation;
}

// Writes each of these names anew, so a value that was set earlier is lost. Host settings have to
// come afterwards.
void set_default_environment() {
  set_from_process("QX_LIB_HOME", data_directory() + "/lib");
  for (const Variable &variable : kDefaults) set_from_process(variable.name, variable.value);
}

// An argument wins over the process environment, which in turn wins over the located data
// directory or the current directory.
void set_home_and_working_dir(const char *home, const char *working_dir) {
  if (home) {
    set_environment("QX_HOME", home);
  } else {
    set_from_process("QX_HOME", data_directory());
  }
  if (working_dir) {
    set_environment("QX_WORKING_DIR", working_dir);
  } else {
    std::error_code error;
    const std::string current = fs::current_path(error);
    // The current directory may be unreadable or gone; "." still names it then.
    set_from_process("QX_WORKING_DIR", error ? "." : current);
  }
}

void free_environment_list() {
  // Pointers that Qv_Inquire_Environment gave out from the table end here. Later reads see the
  // process environment alone.
  g_environment.clear();
  ++g_generation;
}

void print_environment() {
  print_text("Current Environment strings:\n");
  for (const auto &[name, title] : kListing) {
    // Shows the value in effect, so one that only the process has appears too, and an unset one is
    // blank.
    print_text("\t%s: %s\n", title, environment_value(name).value_or("").c_str());
  }
}

unsigned environment_generation() {
  return g_generation;
}

}  // namespace qv

using namespace qv;

void Qv_Set_Environment(const char *name, const char *value) {
  constexpr char kCaller[] = "Qv_Set_Environment()";
  api_entry_check(kCaller);
  // Null has to be caught here, as a string_view cannot be made from it. An empty value is
  // accepted, while an empty name is reported by set_environment.
  if (!name || !value) {
    report(Severity::error, "ERR_ENV_NULL_PTR", kCaller);
  } else {
    set_environment(name, value);
  }
}

void Qv_Inquire_Environment(const char *name, const char **value) {
  api_definition_entry_check("Qv_Inquire_Environment()");
  // Looks in the table directly instead of through environment_value, whose copy would be gone
  // before the host could use the pointer. The result is null when neither the table nor the
  // process has the name.
  const auto found = g_environment.find(std::string_view(name));
  *value = found != g_environment.end() ? found->second.c_str() : std::getenv(name);
}
