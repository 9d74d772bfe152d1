// Colour maps come from text files: a "cmaplength", then as many "entry" or "normentry" lines.
#include "scene/colour_map.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>
#include <optional>
#include <span>

#include "core/files.h"
#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr char kLoader[] = "QV_Load_Colormap()";

using Words = std::vector<std::string_view>;

// The words are views into `line` and hold no text themselves, so they are good only until read()
// fetches the next line into its buffer. A line of blanks gives an empty list; "entry 255 0 0"
// gives four words.
Words split_words(std::string_view line) {
  constexpr std::string_view kBlanks = " \t\r\n\v\f";
  Words words;
  for (;;) {
    const size_t start = line.find_first_not_of(kBlanks);
    if (start == line.npos) return words;
    line.remove_prefix(start);
    words.push_back(line.substr(0, line.find_first_of(kBlanks)));
    line.remove_prefix(words.back().size());
  }
}

// The whole word has to be a number: "12x" gives nothing rather than 12. The plus sign is taken
// off first because std::from_chars does not accept one.
template <class T>
std::optional<T> number(std::string_view word) {
  if (word.starts_with('+')) word.remove_prefix(1);
  T value = {};
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value);
  if (error != std::errc() || end != word.data() + word.size()) return {};
  return value;
}

// Fills a map that the caller owns and that must outlive this object. The map has to start empty,
// since read() compares its number of entries with the stated length.
class ColourMapFile {
 public:
  ColourMapFile(File file, std::string path, ColourMap &map)
      : file_(std::move(file)), path_(std::move(path)), map_(map) {}

  /// False after a report when the file makes no map.
  bool read() {
    char line[120];
    while (std::fgets(line, sizeof line, file_.get())) {
      ++line_number_;
      // Leaves out lines that are no more than a line end. A '#' marks a comment only in the first
      // column.
      if (line[0] != '#' && std::strlen(line) >= 2 && !read_line(line)) return false;
    }
    // Catches a file without a length as well as one with too few entries; too many already stop
    // read_entry.
    if (length_ == 0 || map_.entries.size() != static_cast<size_t>(length_)) {
      report(Severity::error, "ERR_CMAP_ERR6", kLoader, path_, length_, map_.entries.size());
      return false;
    }
    // colour_spline needs four neighbouring entries. The test waits until the end because the
    // interpolation line may stand before or after the length.
    if (map_.interpolation == tok::CARDINAL && length_ < 4) {
      report(Severity::error, "ERR_CMAP_ERR8", kLoader);
      return false;
    }
    report(Severity::info, "ERR_CMAP_ERR7", kLoader, path_);
    return true;
  }

 private:
  /// False when the whole file is of no use; a line that is not understood is only reported.
  bool read_line(std::string_view line) {
    const Words words = split_words(line);
    if (words.empty()) return true;
    // The scale brings 0 to 255 down to 0 to 1: "entry 255 0 51" gives 1, 0 and 0.2.
    if (words[0] == "entry") return read_entry(line, words, 1 / 255.0f);
    if (words[0] == "normentry") return read_entry(line, words, 1);
    if (words[0] == "cmaplength" && words.size() > 1) return read_length(line, words[1]);
    if (words[0] == "interpolation" && words.size() > 1 &&
        (words[1] == "linear" || words[1] == "cardinal")) {
      map_.interpolation = words[1] == "linear" ? tok::LINEAR : tok::CARDINAL;
      return true;
    }
    return skip(line);
  }

  // Returns true in all cases, so that a caller can return its result directly and reading goes
  // on.
  bool skip(std::string_view line) {
    while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);
    report(Severity::error, "ERR_CMAP_ERR1", kLoader, path_, line_number_, line);
    return true;
  }

  bool read_length(std::string_view line, std::string_view word) {
    const std::optional<int> length = number<int>(word);
    // A second length is reported like a line that isn't understood, and the first one stays. Zero
    // can stand for "not yet" because lengths below 2 are refused.
    if (!length || length_ != 0) return skip(line);
    if (*length < 2 || *length > UINT16_MAX) {
      report(Severity::error, "ERR_CMAP_ERR3", kLoader, path_);
      return false;
    }
    length_ = *length;
    return true;
  }

  bool read_entry(std::string_view line, const Words &words, float scale) {
    // Alpha stays 1 when the line gives three numbers or has a remark in fourth place, as in
    // "entry 255 0 0 red".
    std::array<float, 4> values = {0, 0, 0, 1};
    const size_t count = std::min<size_t>(words.size() - 1, 4);
    if (count < 3) return skip(line);
    for (size_t i = 0; i < count; ++i) {
      const std::optional<float> value = number<float>(words[i + 1]);
      if (!value && i == 3) break;  // a remark behind the colour
      if (!value) return skip(line);
      values[i] = *value * scale;
    }
    if (length_ == 0) {
      report(Severity::error, "ERR_CMAP_ERR4", kLoader, path_);
      return false;
    }
    // A NaN fails this test too. The entry is dropped and reading goes on, but the map then ends
    // up one short, and read() refuses it unless a further entry fills the gap.
    if (!std::ranges::all_of(values, [](float x) { return x >= 0 && x <= 1; })) {
      report(Severity::error, "ERR_CMAP_ERR2", kLoader, path_, line_number_);
      return true;
    }
    if (map_.entries.size() == static_cast<size_t>(length_)) {
      report(Severity::error, "ERR_CMAP_ERR5", kLoader, path_, length_);
      return false;
    }
    map_.entries.push_back({values[0], values[1], values[2], values[3]});
    return true;
  }

  File file_;
  std::string path_;
  ColourMap &map_;
  int length_ = 0;  ///< as the file states it; 0: not yet
  int line_number_ = 0;
};

/// Maps that nobody holds any more are read anew when they are asked for again.
void remove_unused_maps() {
  auto &maps = g_scene->colour_maps;
  for (auto map = maps.begin(); map != maps.end();) {
    // The iterator moves on before the entry is removed, as it must not be left pointing at a
    // removed one.
    ColourMap &candidate = *map++;
    if (candidate.users == 0) maps.remove(candidate);
  }
}

// The ending is added before the search, so "heat" and "heat.cmp" share one map. The map returned
// may have no user yet; the caller must take a ColourMapRef to it before remove_unused_maps runs
// again.
ColourMap *load_colormap(std::string name) {
  if (!name.ends_with(".cmp")) name += ".cmp";
  remove_unused_maps();
  auto &maps = g_scene->colour_maps;
  if (ColourMap *map = maps.find(name)) return map;

  std::string path;
  File file = open_file(name, "r", false, "QX_SEARCHPATH_COLORMAPS", &path);
  if (!file) {
    report(Severity::error, "ERR_CMAP_NOFILE", kLoader, name);
    return nullptr;
  }
  // The map joins the scene's list before it is read and is filled in place, so a failed read has
  // to take it out again.
  ColourMap &map = maps.add(name);
  if (ColourMapFile(std::move(file), path, map).read()) return &map;
  maps.remove(map);
  return nullptr;
}

// Runs from p1 at u = 0 to p2 at u = 1; p0 and p3 shape the slopes, which at p1 is s * (p2 - p0).
float cardinal_spline_value(float p0, float p1, float p2, float p3, float u, float s) {
  return p1 + u * s * (p2 - p0) + u * u * (2 * s * p0 + (s - 3) * p1 + (3 - 2 * s) * p2 - s * p3) +
         u * u * u * (-s * p0 + (2 - s) * p1 + (s - 2) * p2 + s * p3);
}

/// The first and the last entry only bend the curve, which does not reach them.
QvRgba colour_spline(std::span<const QvRgba> entries, float t) {
  constexpr float kTension = 0.5f;
  if (t <= 0) return entries[1];
  if (t >= 1) return entries[entries.size() - 2];
  // Of n entries n - 3 segments are drawn. With six entries and t = 0.5, x is 1.5, so k is 1 and u
  // is 0.5: halfway between entries 2 and 3. The limit on k keeps k + 3 inside if x is rounded up,
  // and it needs at least four entries.
  const float x = static_cast<float>(entries.size() - 3) * t;
  const size_t k = std::min(static_cast<size_t>(x), entries.size() - 4);
  const float u = x - static_cast<float>(k);
  const QvRgba &a = entries[k], &b = entries[k + 1], &c = entries[k + 2], &d = entries[k + 3];
  const auto value = [&](float QvRgba::*channel) {
    return cardinal_spline_value(a.*channel, b.*channel, c.*channel, d.*channel, u, kTension);
  };
  return {value(&QvRgba::r), value(&QvRgba::g), value(&QvRgba::b), value(&QvRgba::a)};
}

}  // namespace

ColourMapRef find_or_load_colormap(std::string_view name, ColourMapRef current) {
  // A shortcut for the full name. "heat" does not equal the stored "heat.cmp" and goes on to
  // load_colormap, which finds the map in the list because `current` still holds it.
  if (current && current->name == name) return current;
  ColourMapRef found = name == "none" ? nullptr : load_colormap(std::string(name));
  if (!found && name != "none") return current;
  // The old map is let go only once the new one is held in `found`, so the clean-up can remove the
  // former, if nobody else uses it, but not the latter.
  current = {};
  remove_unused_maps();
  return found;
}

QvRgba lookup_colormap(const ColourMap &map, float t) {
  constexpr float kBias = 0.00001f;  // so that rounding does not miss an entry
  const std::vector<QvRgba> &entries = map.entries;
  if (entries.empty()) return {0, 0, 0, 1};
  // A NaN is not above 0 and so becomes 0.
  t = t > 0 ? std::min(t, 1.0f) : 0;
  if (map.interpolation == tok::CARDINAL && entries.size() >= 4) return colour_spline(entries, t);
  if (t == 0) return entries.front();
  if (t == 1) return entries.back();
  // With four entries and t = 1/3, x is about 1.00001, so i is 1 even if the product came out just
  // below 1. Close to t = 1 the limits below make both neighbours the last entry.
  const float x = static_cast<float>(entries.size() - 1) * t + kBias;
  const size_t i = std::min(static_cast<size_t>(x), entries.size() - 1);
  const QvRgba &a = entries[i], &b = entries[std::min(i + 1, entries.size() - 1)];
  const float f = x - static_cast<float>(i);
  const auto mix = [f](float from, float to) { return from * (1 - f) + to * f; };
  return {mix(a.r, b.r), mix(a.g, b.g), mix(a.b, b.b), mix(a.a, b.a)};
}

}  // namespace qv
