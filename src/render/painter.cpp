// The painter's method: all polygons are kept until the last one has come, then drawn from the
// farthest to the nearest.
#include <algorithm>

#include "core/report.h"
#include "render/view.h"
#include "render/zbuffer.h"
#include "scene/scene.h"

namespace qv {
namespace {

class Painter : public RenderMethod {
 public:
  Painter() : buffer_(PolygonBuffer::Order::as_drawn) {
    if (!qv_current_scene->quiet) report(Severity::info, "INFO_PAINTERS_ACCUM", "open_zbuffer()");
  }

  void polygon(const ScreenPolygon &polygon) override;
  void finish() override {
    if (!contours_.empty()) draw_polygons();
    buffer_.send_rows();
  }

 private:
  /// Where the primitives of some polygons stand.
  struct Place {
    QvInstance *instance;
    QdMatrix object_to_world, world_to_object;
  };
  /// An outline, or a hole of the outline before it.
  struct Contour {
    QvPipePoly poly;  ///< its arrays lie in points_, colours_ and texcoords_
    size_t first_point, first_colour, first_texcoord;
    Surface_Type *surface;
    uint32_t place;
    TextureMapping mapping;
    QvPipeFacet plane;
  };
  struct SortKey {
    float depth;
    uint32_t outline;
  };

  void draw_polygons();
  std::vector<SortKey> sorted_outlines() const;
  void draw(const Contour &contour);

  PolygonBuffer buffer_;
  vec<Contour> contours_;
  vec<Place> places_;
  vec<QvPoint> points_;  ///< on the screen, in eye space, normals and tangents
  vec<QvRgba> colours_;
  vec<QdVector> texcoords_;
  PipeArrays work_;
};

/// Appends a polygon's values; answers the place of the first one.
template <class T>
size_t keep(vec<T> &all, const T *values, int count) {
  const size_t first = all.size();
  all.insert(all.end(), values, values + count);
  return first;
}

void Painter::polygon(const ScreenPolygon &polygon) {
  const QvPipePoly &poly = polygon.poly;
  const int n = poly.num_vertices;
  if (places_.empty() || places_.back().instance != polygon.instance ||
      !(places_.back().object_to_world == g_pass.object_to_world)) {
    places_.push_back({polygon.instance, g_pass.object_to_world, g_pass.world_to_object});
  }
  Contour contour = {.poly = poly,
                     .first_point = keep(points_, polygon.ndc, n),
                     .first_colour = 0,
                     .first_texcoord = 0,
                     .surface = &polygon.surface,
                     .place = static_cast<uint32_t>(places_.size() - 1),
                     .mapping = polygon.mapping,
                     .plane = polygon.plane};
  keep(points_, poly.vertices, n);
  keep(points_, poly.normals, poly.num_normals);
  if (poly.has_tangents) {
    keep(points_, poly.tangents_u, n);
    keep(points_, poly.tangents_v, n);
  }
  contour.first_colour =
      keep(colours_, poly.colours, poly.single_value_flags & kOneColour ? 1 : poly.num_colours);
  if (poly.has_uv) contour.first_texcoord = keep(texcoords_, poly.texcoords, n);
  contour.poly.texture_kinds = polygon.texture_kinds;
  contours_.push_back(contour);
}

/// From the farthest to the nearest by the mean depth of their vertices, those of their holes
/// included. Of two at the same depth the first comes last, as it wins in the z-buffer.
std::vector<Painter::SortKey> Painter::sorted_outlines() const {
  std::vector<SortKey> keys;
  for (size_t i = 0; i < contours_.size();) {
    const size_t outline = i;
    float depth = 0;
    int vertices = 0;
    do {
      const Contour &contour = contours_[i];
      for (int k = 0; k < contour.poly.num_vertices; ++k) {
        depth += points_[contour.first_point + k].z;
      }
      vertices += contour.poly.num_vertices;
    } while (++i < contours_.size() && contours_[i].poly.is_hole);
    keys.push_back({depth / static_cast<float>(vertices), static_cast<uint32_t>(outline)});
  }
  std::ranges::sort(keys, [](const SortKey &a, const SortKey &b) {
    return a.depth != b.depth ? a.depth > b.depth : a.outline > b.outline;
  });
  return keys;
}

void Painter::draw_polygons() {
  constexpr char kCaller[] = "PolyZBuffer()";
  constexpr int kPolygonsBetweenPolls = 500;
  const bool quiet = qv_current_scene->quiet;
  if (!quiet) report(Severity::info, "INFO_PAINTER_ZSORT", kCaller);
  const std::vector<SortKey> order = sorted_outlines();
  if (!quiet) report(Severity::info, "INFO_BEGIN_PAINTERS", kCaller, order.size());
  int drawn = 0;
  for (const SortKey &key : order) {
    if (++drawn % kPolygonsBetweenPolls == 0) poll_user_abort(kCaller);
    size_t i = key.outline;
    do {
      draw(contours_[i]);
    } while (++i < contours_.size() && contours_[i].poly.is_hole);
  }
}

void Painter::draw(const Contour &contour) {
  const Place &place = places_[contour.place];
  g_pass.instance = place.instance;
  g_pass.object_to_world = place.object_to_world;
  g_pass.world_to_object = place.world_to_object;
  set_instance_view_matrices(place.object_to_world, place.world_to_object);

  QvPipePoly poly = contour.poly;
  const int n = poly.num_vertices;
  QvPoint *points = &points_[contour.first_point];
  poly.vertices = points + n;
  poly.normals = poly.vertices + n;
  poly.tangents_u = poly.normals + poly.num_normals;
  poly.tangents_v = poly.tangents_u + n;
  poly.colours = &colours_[contour.first_colour];
  if (poly.single_value_flags & kOneColour) {
    work_.reserve(n);
    std::fill_n(work_.colours.begin(), n, *poly.colours);
    poly.colours = work_.colours.data();
  }
  poly.texcoords = poly.has_uv ? &texcoords_[contour.first_texcoord] : nullptr;
  buffer_.draw({poly, points, *contour.surface, place.instance, poly.texture_kinds, contour.mapping,
                contour.plane});
}

}  // namespace

std::unique_ptr<RenderMethod> make_painter() {
  return std::make_unique<Painter>();
}

}  // namespace qv
