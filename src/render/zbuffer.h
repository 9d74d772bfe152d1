// The samples that the z-buffer and the painter's method draw polygons into, and their way out
// of there.
#pragma once

#include <string>

#include "render/fill.h"
#include "render/patches.h"

namespace qv {

class PolygonBuffer {
 public:
  /// Which polygon wins a sample: the nearest, or the last.
  enum class Order { by_depth, as_drawn };

  /// When the patches take more memory than this, colours are worked out early and kept instead.
  static constexpr size_t kMostPatchBytes = size_t{256} << 20;

  /// For an image of the pass's size.
  PolygonBuffer(RenderPass &pass, Order order, size_t most_patch_bytes = kMostPatchBytes);

  /// Draws a polygon as its shading asks for. It is cut into a fan around its last vertex.
  void draw(const ScreenPolygon &polygon);
  /// Hands the image to the pass.
  void send_rows();
  void write_depth_map(const std::string &file_name) const;

 private:
  using Owner = Patches::Owner;

  DepthTest test(DepthTest by_depth) const;
  void place_vertices(const ScreenPolygon &polygon, bool on_samples);
  void fill_flat(const ScreenPolygon &polygon);
  void fill_gouraud(const ScreenPolygon &polygon);
  void fill_smooth(const ScreenPolygon &polygon);
  void fill_unshaded(const ScreenPolygon &polygon);
  float follow_plane(const ScreenPolygon &polygon);
  /// `lift` is by how much it is nearer than the polygon itself.
  void draw_outline(const QvRgba &colour, float lift);

  /// Sends the polygon's visible samples at once.
  void send_pixels();
  /// Works out the colours of all samples, so that their patches can go.
  void finish_samples();
  /// Valid until the next call.
  const QvRgba *shaded_row(int row);
  void send_filtered_rows();

  RenderPass &pass_;
  const SceneOptions &opt_;
  const Order order_;
  const size_t most_patch_bytes_;
  const bool antialias_;
  const bool direct_;  ///< the target takes single pixels, and they need no filter
  const int per_pixel_x_, per_pixel_y_;
  const int margin_;  ///< pixels on each side that are not put out; filters reach there
  const Patches::Grid whole_;
  SampleRows rows_;
  float far_;  ///< the depth of what is farthest away
  vec<SampleGroup> samples_;
  Patches patches_;
  vec<QvRgba> finished_;  ///< the samples' colours, once patches had to go
  vec<QvRgba> row_;

  // Of the polygon being drawn.
  std::vector<ScreenVertex> vertices_;
  std::vector<TriangleGradients> triangles_;  ///< that cover something
};

}  // namespace qv
