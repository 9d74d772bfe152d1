/*
 * Draws a picture from the top row down after gathering its polygons. polygon() hands them to
 * spans_ under the current order_, while defer() only stores a primitive with its render state and
 * the highest row its box can reach. finish() sorts what was deferred by that row and calls
 * draw_image(), where ZScanline adds up the samples of each pixel row. Before a row of samples is
 * swept, render_deferred() renders the primitives that may reach it, so rows have to be asked for
 * in descending order.
 */
#include "render/scanline.h"

#include "core/library.h"
#include "core/report.h"
#include "image/device.h"
#include "render/render.h"
#include "render/scanline_host.h"
#include "render/scanline_sweep.h"
#include "render/view.h"
#include "scene/scene.h"

namespace qv {

ScanlineMethod::ScanlineMethod(int columns, int rows) : spans_(columns, rows) {
  if (!qv_current_scene->quiet) report(Severity::info, "INFO_ZSCAN_ACCUM", "StartZScanline()");
}

void ScanlineMethod::polygon(const ScreenPolygon &polygon) {
  spans_.add(polygon, order_);
}

void ScanlineMethod::finish() {
  if (!qv_current_scene->quiet) report(Severity::info, "INFO_ZSCAN_SORT", "Hidden()");
  // Highest row first, so that render_deferred() can stop at the first entry below its row; equal
  // rows keep the order in which they were deferred.
  std::ranges::stable_sort(deferred_, std::greater{}, &Deferred::row);
  if (!qv_current_scene->quiet) {
    report(Severity::info, "INFO_BEGIN_ZSCAN", "Hidden()", spans_.polygon_count, spans_.edge_count,
           spans_.vertex_count);
  }
  draw_image();
}

void ScanlineMethod::statistics(QvRenderStatistics &out) const {
  out.scanline_polygons = static_cast<float>(spans_.polygon_count);
  out.max_segments = static_cast<float>(spans_.most_spans);
  out.edges = static_cast<float>(spans_.edge_count);
  out.vertices = static_cast<float>(spans_.vertex_count);
}

size_t segment_size() {
  return sizeof(ScanSpan);
}

// --- deferred primitives -------------------------------------------------------------------------

/// The highest row that a box of the instance being rendered can reach.
static int highest_row(const QvBoundingBox &box, int rows) {
  float top = 0;
  for (int corner = 0; corner < 8; ++corner) {
    const QvPoint point = {corner & 1 ? box.maximum.x : box.minimum.x,
                           corner & 2 ? box.maximum.y : box.minimum.y,
                           corner & 4 ? box.maximum.z : box.minimum.z, 1};
    const QvPoint eye = transform_point(point, g_view.primitive_to_eye);
    // What reaches past the eye may show anywhere.
    if (g_view.perspective && !(eye.z > g_view.hither)) return rows;
    top = std::max(top, ToNdcSpace(eye).y);
  }
  // With 200 rows, a top of 0.5 gives 101 and one at or above the upper border gives 201. The
  // added row makes up for rounding down, and a box wholly below the image still gets row 1.
  return static_cast<int>(std::min(top, 1.0f) * static_cast<float>(rows)) + 1;
}

bool ScanlineMethod::defer(QvPrimitiveEntry &primitive, const QvBoundingBox &box) {
  // The primitive takes the number between its neighbours: with order_ at 4 it gets 5 and what
  // follows gets 6, so it keeps its place though it is rendered later. Instance, surface and
  // primitive are kept as pointers and have to outlive the drawing.
  deferred_.push_back({.row = highest_row(box, spans_.rows()),
                       .order = order_ + 1,
                       .primitive = &primitive,
                       .instance = g_pass.instance,
                       .surface = g_pass.surface,
                       .inherited_surface = g_pass.inherited_surface,
                       .object_to_world = g_pass.object_to_world,
                       .world_to_object = g_pass.world_to_object,
                       .inside_view = g_pass.inside_view,
                       .in_selection = g_pass.in_selection,
                       .culled_side = g_pass.culled_side});
  order_ += 2;
  return true;
}

void ScanlineMethod::Deferred::render() const {
  // Other instances may have been rendered since defer(), so g_pass has to be what it was then
  // before the primitive is rendered.
  g_pass.instance = instance;
  g_pass.inherited_surface = inherited_surface;
  g_pass.object_to_world = object_to_world;
  g_pass.world_to_object = world_to_object;
  g_pass.inside_view = inside_view;
  g_pass.in_selection = in_selection;
  g_pass.culled_side = culled_side;
  set_instance_view_matrices(object_to_world, world_to_object);
  setup_surface_for_render(*surface);
  primitive->render();
}

void ScanlineMethod::render_deferred(int row) {
  while (next_deferred_ < deferred_.size() && deferred_[next_deferred_].row >= row) {
    const Deferred &next = deferred_[next_deferred_++];
    if (!qv_current_scene->quiet) {
      report(Severity::info, "INFO_PREPROCESS_INST", "Render_Primitive()", next.instance->name,
             spans_.polygon_count);
    }
    order_ = next.order;
    next.render();
  }
}

// --- rows of the output device -------------------------------------------------------------------

OutputRows::OutputRows()
    : count(qv_render_state.y_resolution), frame_height(qv_render_state.corrected_y_resolution) {
  const Code field = qv_current_scene->opt.field;
  if (field != tok::OFF) step = 2;
  if (field == tok::UPPER) first = 1;
}

// --- the shaded method ---------------------------------------------------------------------------

namespace {

class ZScanline : public ScanlineMethod {
 public:
  /// How many samples make a pixel, or in a preview how many pixels show a sample.
  struct Scale {
    int per_pixel_x = 1, per_pixel_y = 1;
    int zoom = 1;

    // A preview wins over antialiasing and takes one sample for a square of 3 by 3 pixels.
    explicit Scale(const SceneOptions &opt) {
      if (opt.preview_mode) {
        zoom = 3;
      } else if (opt.antialias) {
        per_pixel_x = opt.oversample_x;
        per_pixel_y = opt.oversample_y;
      }
    }
  };

  // For 640 pixels a preview has 640 / 3 = 213 columns, and antialiasing with 4 samples across has
  // 2560. The maximum keeps one column for an image narrower than the zoom. The base gets its size
  // from the parameter because scale_ is not set until spans_ exists.
  explicit ZScanline(const Scale &scale)
      : ScanlineMethod(
            std::max(qv_render_state.x_resolution / scale.zoom, 1) * scale.per_pixel_x,
            std::max(qv_render_state.corrected_y_resolution / scale.zoom, 1) * scale.per_pixel_y),
        scale_(scale),
        sweep_(spans_, scale.per_pixel_x, scale.per_pixel_y),
        pixels_(spans_.columns() / scale.per_pixel_x) {}
  ~ZScanline() override { release_host_threads(); }

 private:
  void draw_image() override {
    if (scale_.zoom > 1) {
      draw_preview();
      return;
    }
    const OutputRows rows;
    for (int row = rows.count - 1; row >= 0; --row) {
      const int frame_row = rows.frame_row(row);
      DrawScanLine(row, frame_row, draw_row(frame_row));
    }
  }

  /// Every pixel becomes a square. The last ones fill what is left of the image.
  void draw_preview() {
    const int width = qv_render_state.x_resolution;
    const int last = static_cast<int>(pixels_.size()) - 1;
    vec<QvRgba> line(width);
    // This runs on across the loop: with 481 rows and 160 drawn ones, drawn 159 puts out rows 480
    // to 477 and drawn 158 rows 476 to 474, so no row is put out twice.
    int row = qv_render_state.y_resolution - 1;
    for (int drawn = spans_.rows() - 1; drawn >= 0; --drawn) {
      const QvRgba *pixels = draw_row(drawn);
      for (int x = 0; pixels && x < width; ++x) line[x] = pixels[std::min(x / scale_.zoom, last)];
      for (; row >= drawn * scale_.zoom; --row)
        DrawScanLine(row, row, pixels ? line.data() : nullptr);
    }
  }

  /// Null for a row of background.
  const QvRgba *draw_row(int row) {
    constexpr float kOpaque = 0.9999f;
    std::ranges::fill(pixels_, QvRgba{});
    bool empty = true;
    // From the top sample row down, as render_deferred() needs it: with 4 samples, pixel row 10
    // takes rows 43 to 40. The operator &= does not stop early, so each of them adds its part.
    for (int i = scale_.per_pixel_y - 1; i >= 0; --i) {
      empty &= !draw_samples(row * scale_.per_pixel_y + i);
    }
    if (empty) return nullptr;
    for (QvRgba &pixel : pixels_) {  // sums of many parts
      pixel.r = std::min(pixel.r, 1.0f);
      pixel.g = std::min(pixel.g, 1.0f);
      pixel.b = std::min(pixel.b, 1.0f);
      // A sum that rounding leaves just short of 1 is to count as opaque.
      if (pixel.a > kOpaque) pixel.a = 1;
    }
    return pixels_.data();
  }

  /// False when nothing shows on the row.
  bool draw_samples(int row) {
    render_deferred(row);
    const std::span<const ScanSpan> spans = spans_.at(row);
    if (spans.empty()) return false;
    if (host_lends_threads()) {
      run_on_host_thread([&] { sweep_.draw(row, spans, pixels_.data()); });
    } else {
      sweep_.draw(row, spans, pixels_.data());
    }
    return true;
  }

  const Scale scale_;
  RowSweep sweep_;
  vec<QvRgba> pixels_;
};

}  // namespace

std::unique_ptr<RenderMethod> make_zscanline() {
  return std::make_unique<ZScanline>(ZScanline::Scale(qv_current_scene->opt));
}

}  // namespace qv
