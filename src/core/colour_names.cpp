/*
 * Finds, adds, copies and lists named colours, kept separately for each scene. A lookup tries the
 * names already present and reads the database file only when that fails, while adding a name
 * reads the file first so that clashes with it are noticed. Until a read has brought at least one
 * colour, the file is tried again at each such need. Colours are stored as bytes and handed out as
 * fractions, so values that come in are converted to RGB and cut to bytes on the way.
 */
#include "core/colour_names.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "core/args.h"
#include "core/colour.h"
#include "core/environment.h"
#include "core/files.h"
#include "core/library.h"
#include "core/output.h"
#include "core/report.h"
#include "core/scene_state.h"
#include "core/text.h"
#include "quivex/scene.h"

namespace qv {
namespace {

// Names from the file are cut to this length, while longer names from a caller are refused with a
// report.
constexpr size_t kLongestName = 19;

// The list is made at its first use in a scene, so callers need no check for null. The reference
// belongs to the scene that is current now.
ColourNames &current_names() {
  std::unique_ptr<ColourNames> &names = current_scene_state()->colour_names;
  if (!names) names = std::make_unique<ColourNames>();
  return *names;
}

// --- the database file ---------------------------------------------------------------------------

struct ColourLine {
  float components[3];  ///< 0 to 255
  std::string_view name;
};

/// "255 127.5 0 Dark Orange"
std::optional<ColourLine> read_colour_line(std::string_view line) {
  ColourLine colour;
  for (float &component : colour.components) {
    // from_chars does not skip leading blanks, so they have to go before each number.
    line = string_trim_blanks(line);
    const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), component);
    if (error == std::errc::invalid_argument) return {};
    // from_chars leaves the component unwritten in this case. Infinity makes fits_byte refuse the
    // line later, so that it is reported as a bad value and not as a bad line.
    if (error == std::errc::result_out_of_range) component = std::numeric_limits<float>::infinity();
    line.remove_prefix(end - line.data());
  }
  colour.name = string_trim_blanks(line);
  if (colour.name.empty()) return {};
  return colour;
}

bool fits_byte(float component) {
  // These are the values that truncate to 0..255: -0.5 becomes 0 and 255.9 becomes 255. Beyond
  // them the cast to uint8_t would be undefined.
  return component > -1 && component < 256;
}

/// Adds the colours of a database file; true when there was one at least.
bool read_colours(std::string_view text, const std::string &file_name, ColourNames &names) {
  const char *caller = "load_lookup_colours()";
  bool added = false;
  int line_number = 0;
  for (std::string_view line : split(text, "\n")) {
    ++line_number;
    // Cuts the line at a carriage return or a zero byte. The explicit length 2 is needed, as the
    // zero would otherwise end the set of characters.
    line = line.substr(0, line.find_first_of(std::string_view("\r\0", 2)));
    if (line.starts_with('#') || string_trim_blanks(line).size() < 2) continue;

    const std::optional<ColourLine> colour = read_colour_line(line);
    // A bad line costs only itself: it is reported and reading goes on with the next one.
    if (!colour) {
      report(Severity::error, "ERR_COLOR_DB_ERR1", caller, file_name, line_number,
             line.substr(0, 60));
      continue;
    }
    if (!std::ranges::all_of(colour->components, fits_byte)) {
      report(Severity::error, "ERR_COLOR_DB_ERR2", caller, file_name, line_number);
      continue;
    }
    std::string name(colour->name);
    // "Dark Orange" is stored as "DarkOrange". Blanks go before the length is cut, so they do not
    // count towards it.
    std::erase_if(name, [](char c) { return c == ' ' || c == '\t'; });
    if (name.size() > kLongestName) name.resize(kLongestName);
    // Truncates, so 127.5 is stored as 127. The range check above must come first.
    const auto byte = [&](int i) { return static_cast<uint8_t>(colour->components[i]); };
    names.add(std::move(name), byte(0), byte(1), byte(2));
    added = true;
  }
  return added;
}

bool load_lookup_colours(ColourNames &names) {
  const char *caller = "load_lookup_colours()";
  const std::string file_name = environment_value("QX_COLOR_DATABASE_FILE").value_or("qvcolors.db");
  std::string path;
  const File file = open_file(file_name, "r", false, "QX_SEARCHPATH_COLOR_DATABASE", &path);
  std::vector<unsigned char> bytes;
  if (!file || !read_whole_file(file.get(), bytes)) {
    report(Severity::error, "ERR_NO_COLOR_DB", caller, file_name);
    return false;
  }
  const std::string_view text(reinterpret_cast<const char *>(bytes.data()), bytes.size());
  // Set only when a colour was added. A file without usable lines therefore counts as not loaded,
  // and a later attempt adds no duplicates from this one.
  names.loaded = read_colours(text, file_name, names);
  if (names.loaded) {
    report(Severity::info, "ERR_COLOR_DB_LD_OK", caller, path);
  } else {
    report(Severity::info, "ERR_COLOR_DB_LD_BAD", caller, file_name);
  }
  return names.loaded;
}

// --- finding and adding --------------------------------------------------------------------------

bool check_colour_name(const char *caller, std::string_view name) {
  if (name.empty()) {
    report(Severity::error, "ERR_COLOR_DB_ERR4", caller);
  } else if (name.size() > kLongestName) {
    report(Severity::error, "ERR_COLOR_DB_ERR9", caller, kLongestName);
  } else {
    return true;
  }
  return false;
}

const ColourName *lookup_colour_name(std::string_view name) {
  const char *caller = "lookup_colour_name()";
  if (!check_colour_name(caller, name)) return nullptr;
  // A host's own colours are found without a database as well.
  if (const ColourName *colour = current_names().find(name)) return colour;
  // With the database in, a miss is final; reading the file again would bring nothing new.
  if (current_names().loaded) return nullptr;
  const ColourNames *names = loaded_colour_names(caller);
  return names ? names->find(name) : nullptr;
}

void alloc_lookup_colour(std::string_view name, uint8_t red, uint8_t green, uint8_t blue) {
  const char *caller = "alloc_lookup_colour()";
  ColourNames &names = current_names();
  // A failed load is reported but does not stop the addition, so a host can work with its own
  // names alone.
  if (!names.loaded && !load_lookup_colours(names)) {
    report(Severity::error, "ERR_COLOR_DB_ERR10", caller);
  }
  if (!check_colour_name(caller, name)) return;
  if (names.find(name)) {
    report(Severity::error, "ERR_COLOR_DB_ERR5", caller, name);
    return;
  }
  names.add(std::string(name), red, green, blue);
}

// Truncates, so 0.5 becomes 127. The component must lie in 0..1, which convert_colour and stored
// colours ensure.
uint8_t to_byte(float component) {
  return static_cast<uint8_t>(component * 255.0f);
}

void print_colour_name(const ColourName &entry) {
  const QdColor c = entry.colour();
  print_text("\t%-26s  : %-4.2f %-4.2f %-4.2f  (%3d %3d %3d)\n", entry.name.c_str(), c.r, c.g, c.b,
             entry.red, entry.green, entry.blue);
}

}  // namespace

const ColourName *ColourNames::find(std::string_view name) const {
  const auto found = newest_.find(string_to_lower(name));
  // Points into the list, so it stays valid when more names are added, and a later recolour shows
  // through it.
  return found == newest_.end() ? nullptr : &*found->second;
}

void ColourNames::add(std::string name, uint8_t red, uint8_t green, uint8_t blue) {
  entries_.push_front({std::move(name), red, green, blue});
  // List iterators survive further insertions, which lets the map hold them. An older entry with
  // the same folded name stays in the list and is still printed, but find no longer reaches it.
  // The key is taken from the stored entry because name has been moved from.
  newest_[string_to_lower(entries_.front().name)] = entries_.begin();
}

void ColourNames::recolour(std::string_view name, uint8_t red, uint8_t green, uint8_t blue) {
  // at() throws for an unknown name, so the caller has to make sure with find that it exists.
  ColourName &entry = *newest_.at(string_to_lower(name));
  entry.red = red;
  entry.green = green;
  entry.blue = blue;
}

const ColourNames *loaded_colour_names(const char *caller) {
  ColourNames &names = current_names();
  // The order matters: loading is tried before the host's own names are accepted as enough.
  if (names.loaded || load_lookup_colours(names) || !names.entries().empty()) return &names;
  report(Severity::error, "ERR_COLOR_DB_ERR11", caller);
  return nullptr;
}

QvRgba lookup_colour(std::string_view name) {
  if (const ColourName *entry = lookup_colour_name(name)) return opaque(entry->colour());
  report(Severity::error, "ERR_COLOR_DB_ERR6", "lookup_colour()", name);
  return {1, 1, 1, 1};
}

void add_lookup_colour(std::string_view name, Code model, const QdColor &components) {
  const QdColor c = convert_colour(model, components);
  // The colour is already RGB in 0..1 here, whatever its model was, as to_byte needs.
  alloc_lookup_colour(name, to_byte(c.r), to_byte(c.g), to_byte(c.b));
}

void copy_lookup_colour(std::string_view source, std::string_view destination) {
  // An exact comparison: names that differ only in case pass and lead to the same entry, which is
  // then given its own colour.
  if (source == destination) {
    report(Severity::error, "ERR_COLOR_DB_ERR7", "copy_lookup_colour()");
    return;
  }
  // An unknown source gives white after the reports, and the destination then takes that white.
  const QvRgba c = lookup_colour(source);
  ColourNames &names = current_names();
  if (names.find(destination)) {
    // An existing destination is changed in place, as alloc_lookup_colour would refuse the taken
    // name.
    names.recolour(destination, to_byte(c.r), to_byte(c.g), to_byte(c.b));
  } else {
    alloc_lookup_colour(destination, to_byte(c.r), to_byte(c.g), to_byte(c.b));
  }
}

void show_colours() {
  const ColourNames *names = loaded_colour_names(running_command());
  if (!names) {
    print_text("\n%s\n", "There are no colours presently defined.");
    return;
  }
  print_text("Colour lookup list names:\n\n");
  for (const ColourName &entry : names->entries()) print_colour_name(entry);
}

void list_colour_names(const char *pattern) {
  const ColourNames *names = loaded_colour_names(running_command());
  if (!names) return;
  bool found = false;
  for (const ColourName &entry : names->entries()) {
    const Match match = pattern_match(pattern, entry.name.c_str(), true);
    // A bad pattern ends the command at once, without the line that says nothing matched.
    if (match == Match::bad_pattern) return;
    if (match == Match::no) continue;
    print_colour_name(entry);
    found = true;
  }
  if (!found) print_text("No matches found\n");
}

}  // namespace qv

using namespace qv;

void Qv_Colorname_Add(const char *name, QdToken model, const void *colour, ...) {
  const char *caller = "Qv_Colorname_Add()";
  COMMAND_ARGS(end, caller, colour);
  api_entry_check(caller);

  const Slot values[] = {model, colour};
  Args args(caller, values);
  args.set_keyword(qk_colorname);
  Code model_code;
  QvRgba value;
  // The checks run from left to right and stop at the first that fails, so nothing is added unless
  // all of them pass.
  if (check_handle_name(caller, name) && args.parse_colour_model(model_code) &&
      args.parse_color(model_code, value) && end.expect_end()) {
    // The parsed value is passed on as RGB, so the host's model is not applied again.
    add_lookup_colour(name, tok::RGB, rgb(value));
  }
}

void Qv_Inquire_Colorname(const char *name, QdColor *colour, ...) {
  const char *caller = "Qv_Inquire_Colorname()";
  COMMAND_ARGS(end, caller, colour);
  api_entry_check(caller);
  // A null name is looked up as an empty one, which is reported and gives white. When the argument
  // check fails, *colour is left untouched.
  if (end.expect_end()) *colour = rgb(lookup_colour(name ? name : ""));
}
