/*
 * Drives an export from the options to the closed file. run() reads the options first, because the
 * file name is one of them, then opens the file and calls begin(), walk() and end() until one
 * answers false. walk() visits the instances; each one with geometry is captured as a single mesh
 * and handed to the format's mesh(). Formats that write one material at a time can split that mesh
 * with for_each_surface(). Whatever stops the export, the file is discarded before run() returns
 * false.
 */
#include "export/exporter.h"

#include "core/library.h"
#include "core/report.h"
#include "geometry/convert.h"
#include "geometry/mesh_operations.h"
#include "materials/texture_projection.h"
#include "scene/scene.h"

namespace qv {

Exporter::Exporter(const Format &format) : format_(format) {
  option("filename", file_name_);
  if (format_.is_text) option("line_ending_type", line_end_, {"cr", "lf", "crlf"});
}

bool Exporter::run(const ExportArguments &arguments, ExportStats &stats) {
  const RunningRender running;  // the scene must stay as it is
  stats_ = &stats;
  read_options(arguments);
  if (file_name_.empty()) {
    report(Severity::error, "ERR_EXPORT_NO_FILE", caller());
    return false;
  }
  if (!file_.open(file_name_)) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", caller(), format_.label, file_name_);
    return false;
  }
  // In the order of the words that the constructor gives: "cr" is 0, "lf" 1 and "crlf" 2, which is
  // the default.
  constexpr std::string_view kLineEnds[] = {"\r", "\n", "\r\n"};
  file_.set_line_end(kLineEnds[line_end_]);

  const bool complete = begin() && walk() && end();
  if (complete && file_.finish()) return true;
  // An interrupt, or a format that answers false, ends the export without this report.
  if (file_.failed()) {
    report(Severity::error, "OUTERR_FILE_WRITE", caller(), format_.label, file_name_);
  }
  file_.discard();
  return false;
}

// --- options -------------------------------------------------------------------------------------

void Exporter::read_options(const ExportArguments &arguments) {
  // An unknown name is reported and passed over, and the export goes on. Without an array of
  // values each option reads null, which is 0, false or an empty text.
  for (size_t i = 0; arguments.names && arguments.names[i]; ++i) {
    const std::string_view name = arguments.names[i];
    const auto known = std::ranges::find(options_, name, &Option::name);
    if (known == options_.end()) {
      report(Severity::error, "ERR_GEOM_EXPORT_BAD_TOKEN", caller(), name);
    } else {
      read_option(*known, arguments.values ? arguments.values[i] : nullptr);
    }
  }
}

void Exporter::read_option(const Option &option, const void *value) {
  // The number sits in the pointer itself, and its low 16 bits count: 65537 arrives as 1, and
  // 65536 makes a flag false.
  const auto number = static_cast<int16_t>(reinterpret_cast<intptr_t>(value));
  if (const auto flag = std::get_if<bool *>(&option.target)) {
    **flag = number != 0;
    return;
  }
  if (const auto target = std::get_if<int16_t *>(&option.target)) {
    **target = number;
    return;
  }
  // A small value is a number and no address, so it must not be read as text.
  const char *const text = is_small_value(value) ? "" : static_cast<const char *>(value);
  if (const auto target = std::get_if<std::string *>(&option.target)) {
    **target = text;
    return;
  }
  const Choice &choice = std::get<Choice>(option.target);
  const auto word = std::ranges::find(choice.words, text);
  if (word != choice.words.end()) {
    *choice.value = static_cast<int>(word - choice.words.begin());
  } else if (choice.value != &line_end_) {
    // An unknown word leaves the variable as it was. For the line ending that happens without a
    // report.
    report(Severity::error, "ERR_GEOM_EXPORT_BAD_DATA", caller(), text, option.name);
  }
}

// --- the scene -----------------------------------------------------------------------------------

bool Exporter::is_wanted(size_t done, size_t total) {
  return !check_user_interrupt(static_cast<int32_t>(done), static_cast<int32_t>(total));
}

bool Exporter::walk() {
  bool complete = true;
  walk_tree([&](WalkState &place) {
    if (format_.skips_hidden && place.hidden) return Walk::go_on;
    // A failed write ends the walk too, so that no more instances are captured for a file that
    // will be removed.
    complete = instance(place) && !file_.failed();
    return complete ? Walk::go_on : Walk::stop;
  });
  return complete;
}

bool Exporter::instance(const WalkState &place) {
  if (!instance_at(place).shows_geometry()) return true;
  std::optional<Mesh> captured = capture(place);
  // No mesh means an interrupt and ends the export; an empty mesh, below, just leads on to the
  // next instance.
  if (!captured) return false;
  const Kept polygons(std::make_unique<Mesh>(std::move(*captured)));
  if (polygons->empty()) return true;
  // Has to come before mesh(): formats and for_each_surface() look surfaces up by the number of
  // the polygon.
  expand_surface_list(*polygons);
  return mesh(*polygons, place);
}

std::optional<Mesh> Exporter::capture(const WalkState &place) {
  const auto &primitives = instance_at(place).master->primitives;
  const QdMatrix &base = format_.in_object_space ? kIdentity : place.world_matrix();
  if (format_.announces_capture) {
    report(Severity::info, "INFO_EXPORT_ACCUM", caller(), place.node().name);
  }

  CaptureOptions options = capture_options();
  options.to_world = true;
  const Instance &instance = instance_at(place);
  if (const TextureProjection *projection = active_projection(instance)) {
    // The projection works from world space. Meshes in object space still need the world matrix
    // for that; the others get there through `to_space` alone, so the identity is enough.
    const QdMatrix &to_world = format_.in_object_space ? place.world_matrix() : kIdentity;
    options.project_texture_coords = [&instance, projection, to_world, tangents = options.tangents](
                                         QvPipePoly &poly, const QdMatrix &to_space) {
      TextureProjector(*projection, instance, matrix_multiply(to_space, to_world))
          .project(poly, tangents);
    };
  }
  const Kept capture(std::make_unique<PolygonCapture>(options));
  Surface *surface = place.surface;
  bool is_first = true;
  for (const auto &primitive : primitives) {
    if (primitive->kind == tok::SURFACE) {
      const SurfaceRef &next = static_cast<const SurfaceSwitch &>(*primitive).surface;
      // Holds for the primitives that follow; an empty switch keeps the surface in force. is_first
      // stays set, so a lone mesh behind a switch can still be taken over.
      if (next) surface = next.get();
      continue;
    }
    const QdMatrix to_space = primitive->matrix ? matrix_multiply(*primitive->matrix, base) : base;
    if (takes_primitive(*primitive, *surface, to_space, place)) continue;
    capture->set_surface(*surface);
    // An instance whose polygons all come from one mesh can hand it over whole. That needs nothing
    // captured before it and nothing after it, as a second primitive would have to be merged in.
    // If take_over() declines, the mesh is added like any other primitive.
    if (is_first && primitive == primitives.back() && primitive->kind == tok::INDEXEDPOLYGONS) {
      if (capture->take_over(static_cast<IndexedPolygons &>(*primitive), to_space,
                             format_.keeps_holes)) {
        break;
      }
    }
    is_first = false;
    capture->add(*primitive, to_space);
  }
  return capture->capture_build_indexed_polygons();
}

namespace {

/// Copies polygons of a mesh, with those coordinates that they use.
class PieceCutter {
 public:
  // The tables span the whole mesh but are made once for all pieces. They must be all 0 whenever
  // copy() begins.
  explicit PieceCutter(const Mesh &mesh) : mesh_(mesh) {
    for (int id = 0; id < kMeshChannels; ++id) place_[id].resize(mesh.channels[id].data.size());
  }

  Mesh copy(std::span<const MeshPolygon> polygons) {
    Mesh piece;
    for (const MeshPolygon &polygon : polygons) {
      piece.sizes.push_back(static_cast<uint16_t>(polygon.size));
    }
    for (int id = 0; id < kMeshChannels; ++id) {
      copy_channel(piece, static_cast<MeshChannelId>(id), polygons);
    }
    share_equal_indices(piece);
    return piece;
  }

 private:
  void copy_channel(Mesh &piece, MeshChannelId id, std::span<const MeshPolygon> polygons) {
    vec<int32_t> &place = place_[id];
    MeshChannel &to = piece[id];
    if (place.empty()) return;
    used_.clear();
    for (const MeshPolygon &polygon : polygons) {
      for (const int32_t index : mesh_.corners(id, polygon)) {
        // The 1 only marks a coordinate as seen, so that it enters used_ once however many corners
        // share it. Indices below 1 stand for no coordinate.
        if (index >= 1 && std::exchange(place[index - 1], 1) == 0) used_.push_back(index);
      }
    }
    if (used_.empty()) return;
    // Keeps the coordinates in the order of the mesh. If corners use 7, 3, 7, then 3 becomes 1 and
    // 7 becomes 2, and the piece gets 2, 1, 2.
    std::ranges::sort(used_);
    for (const int32_t index : used_) {
      to.data.push_back(mesh_[id].at(index));
      place[index - 1] = static_cast<int32_t>(to.data.size());
    }
    for (const MeshPolygon &polygon : polygons) {
      for (const int32_t index : mesh_.corners(id, polygon)) {
        to.indices.push_back(index >= 1 ? place[index - 1] : index);
      }
    }
    // Clears just the entries that were set, so a small piece of a large mesh stays cheap.
    for (const int32_t index : used_) place[index - 1] = 0;
  }

  const Mesh &mesh_;
  vec<int32_t> place_[kMeshChannels];  ///< in the piece, from 1, of the coordinates under way
  vec<int32_t> used_;
};

}  // namespace

bool for_each_surface(Mesh &mesh, const std::function<bool(Mesh &, Surface &)> &write) {
  struct Group {
    Surface *surface;
    vec<MeshPolygon> polygons = {};
  };
  std::vector<Group> groups;  // in the order in which the surfaces come
  std::unordered_map<const Surface *, size_t> group_of;
  for (const MeshPolygon polygon : mesh.polygons()) {
    Surface *const surface = mesh.surfaces[polygon.number].get();
    // A new surface gets the next free place in groups. Polygons with surfaces A, B, A give A the
    // polygons 0 and 2, and B the polygon 1.
    const auto [place, is_new] = group_of.try_emplace(surface, groups.size());
    if (is_new) groups.push_back({surface});
    groups[place->second].polygons.push_back(polygon);
  }
  // With a single surface the mesh itself goes to the callback, which saves the copy. An empty
  // mesh has no groups and falls through to true.
  if (groups.size() == 1) return write(mesh, *groups[0].surface);

  PieceCutter cutter(mesh);
  for (const auto &[surface, polygons] : groups) {
    Mesh piece = cutter.copy(polygons);
    piece.surfaces.assign(piece.sizes.size(), surface);
    if (!write(piece, *surface)) return false;
  }
  return true;
}

// --- parts of text files -------------------------------------------------------------------------

void Exporter::write_banner(ExportFile &file, std::string_view prefix, std::string_view label) {
  QvLocalDateTime now;
  Qv_Get_Local_DateTime(&now);
  char time[48];
  // Months count from 0 and years from 1900: month 11 of year 100 is printed as 12 and 2000.
  std::snprintf(time, sizeof time, "%02d/%02d/%04d %02d:%02d:%02d", now.month + 1, now.day,
                now.year + 1900, now.hour, now.minute, now.second);
  file.print(prefix, '\n', prefix, ' ', label, " file: ", comment_text(file.path()), '\n');
  file.print(prefix, '\n', prefix, " Converted by the Corvatrix geometry converter of Ravelt\n");
  file.print(prefix, " Date/time of export: ", time, '\n', prefix, '\n');
  if (const auto box = worldspace_extents()) {
    const auto &[low, high] = *box;
    file.print(prefix, " Bounding box of geometry = (", low.x, ',', low.y, ',', low.z, ") to (",
               high.x, ',', high.y, ',', high.z, ").\n");
  }
  file.print('\n');
}

void Exporter::write_matrix(ExportFile &file, const QdMatrix &matrix, int tabs) {
  const std::string indent(tabs, '\t');
  for (const auto &row : matrix.m) {
    file.print(indent);
    // The blank behind the padding keeps numbers of eight or more characters apart.
    for (const float value : row) file.print(Padded{value, 8}, ' ');
    file.print('\n');
  }
}

}  // namespace qv
