// The frame of all exporters. A format says what it takes and how it writes; options, the file, the
// walk of the scene, the capture of polygons, aborts and errors are dealt with here.
//
// To add a format:
//  1. Write src/export/NAME.cpp with a class derived from Exporter and a function that makes one.
//     The constructor names the format and its options; mesh() writes one instance. obj.cpp is an
//     example for text.
//  2. Add the function and the format's keyword to formats.cpp.
//
// A verb of a format answers false to end the export: the partial file goes then. Failed writes
// need no attention. Long loops call go_on(i, count).
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "export/export_file.h"
#include "geometry/capture.h"
#include "scene/walk.h"

namespace qv {

/// What the formats of one command have written.
struct ExportStats {
  int32_t objects = 0, polygons = 0, surfaces = 0, cameras = 0, lights = 0;
};

/// Options as a host passes them: names up to a null one, and for each a text's address, or a
/// number in its place.
struct ExportArguments {
  const char *const *names = nullptr;
  const void *const *values = nullptr;
};

class Exporter {
 public:
  virtual ~Exporter() = default;

  /// Exports the current scene. False after a failure or an abort: no file is left then.
  bool run(const ExportArguments &arguments, ExportStats &stats);

 protected:
  struct Format {
    const char *caller;              ///< in reports
    const char *label;               ///< of the format, in reports
    bool is_text = false;            ///< has the option `line_ending_type`
    bool skips_hidden = false;       ///< leaves hidden instances out
    bool in_object_space = false;    ///< meshes stay in the space of their object
    bool keeps_holes = false;        ///< takes polygons with holes as they are
    bool announces_capture = false;  ///< reports each instance
  };
  explicit Exporter(const Format &format);

  // --- options: the constructor names them, with the variables that hold their defaults ----------

  void option(const char *name, bool &flag) { options_.push_back({name, &flag}); }
  void option(const char *name, int16_t &number) { options_.push_back({name, &number}); }
  void option(const char *name, std::string &text) { options_.push_back({name, &text}); }
  /// The variable gets the place of the value among the words.
  void option(const char *name, int &choice, std::vector<std::string_view> words) {
    options_.push_back({name, Choice{&choice, std::move(words)}});
  }

  // --- what a format writes ----------------------------------------------------------------------

  virtual bool begin() { return true; }
  virtual bool end() { return true; }

  /// Called for every instance, parents first. Hands its polygons on to mesh(), if it has any.
  virtual bool instance(const WalkState &place);

  /// Writes the polygons of one instance. They are the caller's to change. Each has a surface.
  virtual bool mesh(Mesh & /*mesh*/, const WalkState & /*place*/) { return true; }
  virtual CaptureOptions capture_options() const { return {}; }

  /// Takes a primitive that the format has a form of its own for. `to_space` leads to the space
  /// that meshes are in. False: its polygons are wanted.
  virtual bool takes_primitive(const Primitive & /*primitive*/, const Surface & /*surface*/,
                               const QdMatrix & /*to_space*/, const WalkState & /*place*/) {
    return false;
  }

  // --- what it works with ------------------------------------------------------------------------

  const char *caller() const { return format_.caller; }
  ExportFile &file() { return file_; }
  ExportStats &stats() { return *stats_; }

  /// For loops over polygons, which take longer than those over coordinates.
  static constexpr size_t kPolygonsBetweenPolls = 250;

  /// Asks the host now and then whether to go on. False: end the export.
  static bool go_on(size_t done, size_t total, size_t interval = 1000) {
    return done % interval != 0 || is_wanted(done, total);
  }

  /// The instance's polygons; none after an interrupt.
  std::optional<Mesh> capture(const WalkState &place);

  /// The comment at the top of a text file. `prefix` begins its lines.
  static void write_banner(ExportFile &file, std::string_view prefix, std::string_view label);
  /// Four lines, each indented by that many tabs.
  static void write_matrix(ExportFile &file, const QdMatrix &matrix, int tabs);

 private:
  struct Choice {
    int *value;
    std::vector<std::string_view> words;
  };
  struct Option {
    const char *name;
    std::variant<bool *, int16_t *, std::string *, Choice> target;
  };

  static bool is_wanted(size_t done, size_t total);
  void read_options(const ExportArguments &arguments);
  void read_option(const Option &option, const void *value);
  bool walk();

  const Format format_;
  std::vector<Option> options_;
  std::string file_name_;
  int line_end_ = 2;
  ExportFile file_;
  ExportStats *stats_ = nullptr;
};

inline const Instance &instance_at(const WalkState &place) {
  return static_cast<const Instance &>(place.node());
}

/// Calls write(piece, surface) for the polygons of each surface, in the order in which the surfaces
/// come first. False as soon as a call answers that.
bool for_each_surface(Mesh &mesh, const std::function<bool(Mesh &, Surface &)> &write);

}  // namespace qv
