/*
 * Finds the visible polygon for each sample first and works out colours later. Drawing places a
 * polygon's vertices on the sample grid, fills its samples with a depth and the number of an
 * owner, and records in the patches how that owner is coloured. Rows of owners are turned into
 * colours after each polygon for a target that takes pixels, when the patches outgrow their limit,
 * or at the end of the pass. Vertices must be lit before rows are shaded, and patches may be
 * cleared only when no sample names them any more. A small render method at the end wraps all this
 * for ordinary depth-tested passes.
 */
#include "render/zbuffer.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "core/files.h"
#include "core/library.h"
#include "core/output.h"
#include "core/report.h"
#include "render/antialias.h"
#include "render/methods.h"

namespace qv {
namespace {

constexpr float kFarthest = 1e7f, kFarthestWhole = 65535;

/// The simplest shading that the scene or the surface asks for.
Code shading_in_force(const SceneOptions &opt, const Surface &surface) {
  // The order of the list decides: a flat surface in a Gouraud scene is flat, and so is a Gouraud
  // surface in a flat scene. An override can simplify the scene's shading but not refine it.
  for (const Code shading : {tok::OFF, tok::FLAT_SHADING, tok::GOURAUD_SHADING}) {
    if (opt.shading == shading || surface.shading_override == shading) {
      return shading;
    }
  }
  return tok::SMOOTH_SHADING;
}

}  // namespace

// The sizes here are in samples, and an area gets a margin of 2 pixels on each side. An area 100
// pixels wide with 3 samples per pixel thus has rows of 104 * 3 = 312 samples. Pixels go directly
// to the target only without antialiasing, which needs neighbouring samples.
PolygonBuffer::PolygonBuffer(RenderPass &pass, Order order, size_t most_patch_bytes)
    : pass_(pass),
      opt_(pass.options),
      order_(order),
      most_patch_bytes_(most_patch_bytes),
      antialias_(opt_.antialias && !opt_.preview_mode),
      direct_(!antialias_ && pass.target && pass.target->takes_pixels()),
      per_pixel_x_(antialias_ ? opt_.oversample_x : 1),
      per_pixel_y_(antialias_ ? opt_.oversample_y : 1),
      margin_(pass.size.is_area() ? 2 : 0),
      whole_({.width = pass_.size.whole_width() * per_pixel_x_,
              .height = pass_.size.whole_height() * per_pixel_y_,
              .per_pixel_x = per_pixel_x_,
              .per_pixel_y = per_pixel_y_,
              .left = (pass_.size.left - margin_) * per_pixel_x_,
              .bottom = (pass_.size.bottom - margin_) * per_pixel_y_}),
      rows_({.width = (pass_.size.width + 2 * margin_) * per_pixel_x_,
             .height = (pass_.size.height + 2 * margin_) * per_pixel_y_,
             .whole_depths = opt_.zbuffer_cheap}),
      far_(rows_.whole_depths ? kFarthestWhole : kFarthest),
      patches_(pass, whole_) {
  // An odd number, so that the samples above each other do not compete for the same cache lines.
  rows_.groups = (rows_.width + kLanes - 1) / kLanes | 1;
  // Samples start at the farthest depth and without an owner. The vector must not be resized after
  // this, because rows_.first points into it.
  samples_.resize(static_cast<size_t>(rows_.groups) * rows_.height, {lanes(far_), Mask{}});
  rows_.first = samples_.data();
  row_.resize(rows_.groups * kLanes);
  if (!direct_ && !g_scene->quiet) {
    report(Severity::info, "INFO_ZBUF_PATIENT", "open_zbuffer()");
  }
}

// --- drawing -------------------------------------------------------------------------------------

void PolygonBuffer::draw(const ScreenPolygon &polygon) {
  const Code shading = shading_in_force(opt_, polygon.surface);
  // Contour parts show only when shading is off.
  if (polygon.part && polygon.part->is_contour && shading != tok::OFF) return;
  // This overwrites the colours in the polygon's own array, so it has to happen before a fill
  // records them.
  if (!opt_.transparency) {
    for (int i = 0; i < polygon.poly.num_colours; ++i) polygon.poly.colours[i].a = 1;
  }
  place_vertices(polygon, shading == tok::OFF);
  switch (shading) {
    case tok::OFF:
      fill_unshaded(polygon);
      break;
    case tok::FLAT_SHADING:
      fill_flat(polygon);
      break;
    case tok::GOURAUD_SHADING:
      fill_gouraud(polygon);
      break;
    default:
      fill_smooth(polygon);
  }
  if (direct_) {
    // After this the patches are empty again, so the memory limit matters only for buffers that
    // keep their samples to the end.
    send_pixels();
  } else if (patches_.bytes() > most_patch_bytes_) {
    finish_samples();
  }
}

DepthTest PolygonBuffer::test(DepthTest by_depth) const {
  // In any other order each polygon covers what was drawn before it, whatever its depth.
  return order_ == Order::by_depth ? by_depth : DepthTest::always;
}

/// Vertices keep to a grid of 1/256 sample, or to the samples themselves. Polygons that share an
/// edge then share it exactly, and what ends at the image's border reaches it.
///
/// Whole depths count from the near plane. Others stay as they were projected, which is exact also
/// far away.
void PolygonBuffer::place_vertices(const ScreenPolygon &polygon, bool on_samples) {
  constexpr float kFarOutside = -1e6f;  // still a small number for an int
  const float steps = on_samples ? 1 : 256;
  const auto place = [&](float ndc, int size, int first) {
    // The image runs from sample 0 to size - 1. At 101 samples, 0.503 falls on 50.3, which becomes
    // 12877 / 256 = 50.3008 on the fine grid and 50 on whole samples. The lower bound keeps the
    // step within an int: -1e6 * 256 is -2.56e8.
    const float x = std::min(ndc, 1.0f) * static_cast<float>(size - 1);
    const int step = static_cast<int>(std::max(kFarOutside, x) * steps + 0.5f);
    return static_cast<float>(step) / steps - static_cast<float>(first);
  };
  // Without whole depths the offset is left out here, and write_depth_map() adds it instead.
  const float depth_offset = rows_.whole_depths ? pass_.view.depth_offset : 0;
  const int count = polygon.poly.num_vertices;
  vertices_.resize(count);
  for (int i = 0; i < count; ++i) {
    const QvPoint &ndc = polygon.ndc[i];
    vertices_[i] = {place(ndc.x, whole_.width, whole_.left),
                    place(ndc.y, whole_.height, whole_.bottom),
                    std::min(ndc.z + depth_offset, 1.0f) * far_, i};
  }
}

void PolygonBuffer::fill_flat(const ScreenPolygon &polygon) {
  // The number from next_plain() is written into the samples before its patch exists, so the patch
  // must be added straight afterwards, and only if the fill reports success. The other fills
  // follow the same rule.
  if (fill_polygon(rows_, vertices_, test(DepthTest::nearer), patches_.next_plain())) {
    patches_.add_flat(polygon);
  }
}

void PolygonBuffer::fill_gouraud(const ScreenPolygon &polygon) {
  if (fill_polygon(rows_, vertices_, test(DepthTest::nearer), patches_.next_blend(), &triangles_)) {
    patches_.add_gouraud(polygon, triangles_);
  }
}

void PolygonBuffer::fill_smooth(const ScreenPolygon &polygon) {
  // A polygon that wins no sample leaves before any material or patch is stored for it.
  if (!fill_polygon(rows_, vertices_, test(DepthTest::nearer), patches_.next_lit(), &triangles_)) {
    return;
  }
  const QvPipePoly &poly = polygon.poly;
  const bool one_colour = poly.single_value_flags & kOneColour;
  // A single colour is one patch shared by all triangles. Otherwise each triangle gets its own
  // blend in the loop, whose number is taken just before it is added.
  Owner colour = one_colour ? patches_.plain(poly.colours[0]) : Patches::kNobody;
  const Finish *finish = polygon.finish;
  const bool is_flat = poly.single_value_flags & kOneNormal;
  patches_.set_material(
      {&polygon.surface, &polygon.place, finish, is_flat && finish && finish->textures});
  for (const TriangleGradients &triangle : triangles_) {
    if (!one_colour) {
      colour = patches_.next_blend();
      patches_.add_blend(triangle, poly.colours);
    }
    patches_.add_lit(triangle, polygon, colour);
  }
}

// --- the way out ---------------------------------------------------------------------------------

const QvRgba *PolygonBuffer::shaded_row(int row) {
  const size_t begin = static_cast<size_t>(rows_.groups) * kLanes * row;
  // Until finish_samples() has run, all rows share row_, and the result holds only until the next
  // call. Afterwards each row has its own place in finished_, where earlier colours are kept.
  QvRgba *colours = finished_.empty() ? row_.data() : &finished_[begin];
  patches_.shade_row(rows_.row(row), 0, rows_.groups, row, colours);
  return colours;
}

void PolygonBuffer::send_pixels() {
  patches_.light_vertices();
  const auto [left, right] = std::ranges::minmax(vertices_, {}, &ScreenVertex::x);
  const auto [low, high] = std::ranges::minmax(vertices_, {}, &ScreenVertex::y);
  // Whole groups are shaded. With 8 lanes, a polygon from 13.2 to 30.7 takes the groups 1 to 3,
  // which are the samples 8 to 31.
  const int begin = std::max(static_cast<int>(left.x), 0) / kLanes;
  const int end = std::min(static_cast<int>(right.x) / kLanes + 1, rows_.groups);
  const int last_row = std::min(static_cast<int>(high.y) + 1, rows_.height - 1);
  for (int row = std::max(static_cast<int>(low.y), 0); row <= last_row; ++row) {
    SampleGroup *groups = rows_.row(row);
    patches_.shade_row(groups, begin, end, row, row_.data());
    for (int x = begin * kLanes; x < end * kLanes; ++x) {
      // The bounding box is larger than the polygon, so samples it did not win are passed over.
      if (groups[x / kLanes].owner[x % kLanes] == Patches::kNobody) continue;
      pass_.target->pixel(x - margin_, row - margin_, row_[x]);
    }
    // Only the owners are reset. The depths stay, so that later polygons are still tested against
    // this one, but its pixels are not sent again.
    for (int i = begin; i < end; ++i) groups[i].owner = Mask{};
  }
  patches_.clear();
}

void PolygonBuffer::finish_samples() {
  patches_.light_vertices();
  // The resizing must come before the loop, because shaded_row() writes into finished_ only once
  // that is not empty.
  finished_.resize(samples_.size() * kLanes);
  for (int row = 0; row < rows_.height; ++row) shaded_row(row);
  for (SampleGroup &group : samples_) {
    // Lane by lane, owned samples are marked as finished and empty ones stay empty. No sample then
    // refers to a patch, which allows the clearing below. The depths are kept for polygons still
    // to come.
    group.owner =
        group.owner != Mask{} ? Mask{} + static_cast<int32_t>(Patches::kFinished) : Mask{};
  }
  patches_.clear();
}

void PolygonBuffer::send_rows() {
  // This lights what was drawn since the patches were last cleared. A direct target already has
  // its pixels and gets nothing more here.
  patches_.light_vertices();
  if (antialias_) {
    report(Severity::info, "INFO_ZBUF_ANTIA", "close_zbuffer_pixel_buf()");
    send_filtered_rows();
  } else if (!direct_) {
    // Rows count from the bottom, so the picture goes out from the top down. Adding margin_ skips
    // the border samples, of which there is one per pixel here.
    for (int row = pass_.size.height - 1; row >= 0; --row) {
      poll_user_abort("Zbuf_Check_For_User_Abort()");
      pass_.put_out(row, row + pass_.size.bottom, shaded_row(row + margin_) + margin_);
    }
  }
}

void PolygonBuffer::send_filtered_rows() {
  const int width = pass_.size.width, height = pass_.size.height;
  const int left = pass_.size.left, bottom = pass_.size.bottom;
  const SampleFilter across(pass_.size.whole_width(), per_pixel_x_);
  const SampleFilter down(pass_.size.whole_height(), per_pixel_y_);

  // The rows of samples that one row of pixels is made of, filtered across.
  const int window = 3 * per_pixel_y_;
  vec<QvRgba> filtered(static_cast<size_t>(window) * width);
  vec<int> held(window, -1);
  const auto add = [](QvRgba &sum, const QvRgba &colour, float weight) {
    sum.r += weight * colour.r;
    sum.g += weight * colour.g;
    sum.b += weight * colour.b;
    sum.a += weight * colour.a;
  };
  const auto filtered_row = [&](int sample_row) {
    const int slot = sample_row % window;
    QvRgba *row = &filtered[static_cast<size_t>(slot) * width];
    if (held[slot] == sample_row) return row;
    held[slot] = sample_row;
    // Filter positions count across the whole picture, so an area gets the same weights as it
    // would there; subtracting bottom and left leads back into the buffer.
    const QvRgba *samples = shaded_row(sample_row - whole_.bottom);
    for (int x = 0; x < width; ++x) {
      row[x] = {};
      for (const auto &[sample, weight] : across.taps(left + x)) {
        add(row[x], samples[sample - whole_.left], weight);
      }
    }
    return row;
  };

  vec<QvRgba> pixels(width);
  for (int row = height - 1; row >= 0; --row) {
    poll_user_abort("Zbuf_Check_For_User_Abort()");
    std::ranges::fill(pixels, QvRgba{});
    for (const auto &[sample_row, weight] : down.taps(bottom + row)) {
      const QvRgba *samples = filtered_row(sample_row);
      for (int x = 0; x < width; ++x) add(pixels[x], samples[x], weight);
    }
    pass_.put_out(row, bottom + row, pixels.data());
  }
}

void PolygonBuffer::write_depth_map(const std::string &file_name) const {
  const char *caller = "close_zbuffer_pixel_buf()";
  print_text("\n\nWriting out depth map to file '%s'\n", file_name.c_str());
  File file = open_file(file_name, "wb", opt_.confirm_overwrites, nullptr);
  if (!file) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", caller, "depth map", file_name);
    return;
  }
  std::fprintf(file.get(),
               "Zbuffer depth map output from Quivex\nDepth map resolution = %d by %d.\n"
               "Infinity = %d\n\n",
               pass_.size.width * per_pixel_x_, pass_.size.height * per_pixel_y_,
               static_cast<int>(far_));
  // Whole depths already contain the offset. For the others it is added here, and the clamping
  // brings samples that were never covered back to exactly far_, the value the heading calls
  // infinity.
  const float depth_offset = rows_.whole_depths ? 0 : pass_.view.depth_offset * far_;
  const int margin_x = margin_ * per_pixel_x_, margin_y = margin_ * per_pixel_y_;
  for (int row = margin_y; row < rows_.height - margin_y; ++row) {
    for (int x = margin_x; x < rows_.width - margin_x; ++x) {
      const float sample = rows_.row(row)[x / kLanes].depth[x % kLanes];
      const float depth = std::clamp(sample + depth_offset, 0.0f, far_);
      char line[32];
      // Ten digits fit easily into 30 characters, and the rest of the array leaves room for the
      // newline. No terminating zero is written, so the length comes from end.
      char *end = std::to_chars(line, line + 30, depth, std::chars_format::general, 10).ptr;
      *end++ = '\n';
      std::fwrite(line, 1, end - line, file.get());
    }
  }
  if (!close_written_file(std::move(file))) {
    report(Severity::error, "OUTERR_FILE_WRITE", caller, "depth map", file_name);
  }
}

// --- the method ----------------------------------------------------------------------------------

namespace {

// Connects the buffer to the pass: polygons compete by depth as they come, and finish() sends the
// rows. The depth map can follow afterwards because sending rows leaves the depths alone.
class ZBuffer : public RenderMethod {
 public:
  explicit ZBuffer(RenderPass &pass)
      : RenderMethod(pass), buffer_(pass, PolygonBuffer::Order::by_depth) {
    report(Severity::info, "INFO_ZBUF_ALLOC", "open_zbuffer()");
  }

  void polygon(const ScreenPolygon &polygon) override { buffer_.draw(polygon); }

  void finish() override {
    buffer_.send_rows();
    const SceneOptions &opt = pass_.options;
    if (opt.depth_map_enabled) buffer_.write_depth_map(opt.depth_map_file);
    report(Severity::info, "INFO_ZBUF_CLOSED", "close_zbuffer()");
  }

 private:
  PolygonBuffer buffer_;
};

}  // namespace

std::unique_ptr<RenderMethod> make_zbuffer(RenderPass &pass) {
  return std::make_unique<ZBuffer>(pass);
}

}  // namespace qv
