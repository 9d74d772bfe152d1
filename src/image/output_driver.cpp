/*
 * Keeps the state of an output driver: a record of plain pointers, next to the strings and vectors
 * that own what these point to. The setters fill the owner first and then point the record at it,
 * so a pointer in the record holds until the next change of its owner. Options arrive as a list of
 * names and values, live in two parallel vectors, and reach the record through pointer arrays that
 * are rebuilt after an update.
 */
#include "scene/output_driver.h"

#include <algorithm>

#include "core/library.h"
#include "core/report.h"
#include "core/text.h"
#include "image/device.h"
#include "image/file_driver.h"

namespace qv {
namespace {

/// The next part of a text up to a delimiter; delimiters in front of it are skipped.
std::string_view next_part(std::string_view &rest, char delimiter) {
  // With only delimiters left the search gives npos, and the minimum turns that into the whole
  // length; remove_prefix() must not go past the end.
  rest.remove_prefix(std::min(rest.find_first_not_of(delimiter), rest.size()));
  const std::string_view part = rest.substr(0, rest.find(delimiter));
  // Drops the delimiter too, if there is one. From "a=1,b=2" a call with '=' returns "a" and
  // leaves "1,b=2"; the next, with ',', returns "1" and leaves "b=2".
  rest.remove_prefix(std::min(part.size() + 1, rest.size()));
  return part;
}

// The pointers borrow from the strings, so they go stale when the vector or one of its strings
// changes.
std::vector<const char *> pointers_to(const std::vector<std::string> &texts) {
  std::vector<const char *> pointers;
  for (const std::string &text : texts) pointers.push_back(text.c_str());
  return pointers;
}

}  // namespace

OutputDriver::OutputDriver(std::string name) : Entity(tok::OUTPUTDRIVER, std::move(name)) {
  reset();
}

OutputDriver::~OutputDriver() {
  forget_output_driver(*this);
}

QvOutputDriver OutputDriver::init_output_driver_defaults() {
  QvOutputDriver record = {};
  record.mode = qk_rgb;
  // Sizes below 1 count as no wish in SizeRules::choose_resolution(), so the scene's options or
  // the default decide.
  record.x_resolution = record.y_resolution = -1;
  record.pixel_aspect = 1;
  record.display_gamma = 1;
  std::ranges::fill(record.colormap.wanted_shades, -1);
  std::ranges::fill(record.colormap.used_shades, -1);
  record.numcolors = -1;
  return record;
}

void OutputDriver::reset() {
  forget_output_driver(*this);
  file_format = nullptr;
  file_driver.reset();
  quantised = false;
  dither_tables.clear();
  palette_.clear();
  option_names_.clear();
  option_values_.clear();
  // Replaces the whole record, and with it the pointers into the vectors cleared above. The node
  // has to be set afterwards, or this would wipe it.
  record = init_output_driver_defaults();
  record.node = this;
}

void OutputDriver::set_description(std::string_view text) {
  description_ = text;
  record.description = description_.c_str();
}

void OutputDriver::set_filename(std::string_view text) {
  filename_ = text;
  record.filename = filename_.c_str();
}

void OutputDriver::set_palette(std::span<const QdColor> colours) {
  palette_.assign(colours.begin(), colours.end());
  // Taken after the copy, which may have moved the vector's storage.
  record.colormap.palette = palette_.data();
  record.colormap.palette_count = static_cast<QdInt>(palette_.size());
  record.colormap.palette_first = 0;
}

void OutputDriver::update_options(std::string_view text) {
  const char *caller = "QV_Update_OD_Option_List()";
  if (!text.empty() && text.find('=') == std::string_view::npos) {
    report(Severity::error, "ERR_OD_NOEQ", caller);
    return;
  }
  while (!text.empty()) {
    const std::string_view key = next_part(text, '=');
    if (key.empty()) break;
    const std::string name(string_trim_blanks(key));
    if (name.empty()) {
      report(Severity::error, "ERR_OD_NOTOKEN", caller);
      break;
    }
    const std::string_view value = string_trim_blanks(next_part(text, ','));

    const auto found = std::ranges::find(option_names_, name);
    // The place is worked out before any erase, which makes `found` invalid. Name and value share
    // one index, so both vectors must gain and lose entries together.
    const auto place = found - option_names_.begin();
    if (found == option_names_.end()) {
      if (value.empty()) {
        report(Severity::warning, "ERR_OD_NOEQ2", caller, name);
      } else {
        option_names_.push_back(name);
        option_values_.emplace_back(value);
      }
    } else if (value.empty()) {
      option_names_.erase(found);
      option_values_.erase(option_values_.begin() + place);
    } else {
      option_values_[place] = value;
    }
  }
  // Also reached when the loop breaks off: entries handled before the faulty one stay in force.
  update_option_record();
}

void OutputDriver::update_option_record() {
  // All pointers are taken anew, because growing or erasing moves the strings, and short texts can
  // lie inside the string objects themselves.
  option_name_pointers_ = pointers_to(option_names_);
  option_value_pointers_ = pointers_to(option_values_);
  record.options = {option_name_pointers_.data(), option_value_pointers_.data(),
                    static_cast<uint16_t>(option_names_.size())};
}

}  // namespace qv
