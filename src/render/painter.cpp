// The painter's method: all polygons are kept until the last one has come, then drawn from the
// farthest to the nearest.
#include <algorithm>
#include <utility>

#include "core/library.h"
#include "core/report.h"
#include "render/methods.h"
#include "render/zbuffer.h"

namespace qv {
namespace {

class Painter : public RenderMethod {
 public:
  explicit Painter(RenderPass &pass)
      : RenderMethod(pass), buffer_(pass, PolygonBuffer::Order::as_drawn) {
    if (!g_scene->quiet) report(Severity::info, "INFO_PAINTERS_ACCUM", "open_zbuffer()");
  }

  void polygon(const ScreenPolygon &polygon) override;
  void finish() override {
    if (!contours_.empty()) draw_polygons();
    buffer_.send_rows();
  }

 private:
  /// An outline, or a hole of the outline before it.
  struct Contour {
    size_t first;  ///< of its values
    Surface *surface;
    const PrimitivePlace *place;
    FacePlane plane;
    int num_vertices, num_normals;
    const Finish *finish;
    uint8_t attribute_flags, single_value_flags;
    bool has_uv, has_tangents, is_hole;
  };
  struct Outline {
    float depth;  ///< mean of its vertices and those of its holes; their sum
                  ///< until all have come
    int num_vertices;
    uint32_t contour;
    uint32_t num_contours;
  };

  void draw_polygons();
  void draw(const Contour &contour);

  PolygonBuffer buffer_;
  vec<Contour> contours_;
  vec<Outline> outlines_;
  /// Each contour has its places on the screen and in eye space here, its normals and tangents, and
  /// behind them its colours and texture coordinates.
  vec<QvPoint> values_;
  PolygonArrays work_;
};

template <class T>
void append(vec<T> &list, const T *values, int count) {
  make_room(list, count);
  list.insert(list.end(), values, values + count);
}

void Painter::polygon(const ScreenPolygon &polygon) {
  const QvPipePoly &poly = polygon.poly;
  const int n = poly.num_vertices;
  const Contour contour = {.first = values_.size(),
                           .surface = &polygon.surface,
                           .place = &polygon.place,
                           .plane = polygon.plane,
                           .num_vertices = n,
                           .num_normals = poly.num_normals,
                           .finish = polygon.finish,
                           .attribute_flags = poly.attribute_flags,
                           .single_value_flags = poly.single_value_flags,
                           .has_uv = poly.has_uv != 0,
                           .has_tangents = poly.has_tangents != 0,
                           .is_hole = poly.is_hole != 0};
  append(contours_, &contour, 1);
  if (!contour.is_hole || outlines_.empty()) {
    const Outline outline = {0, 0, static_cast<uint32_t>(contours_.size() - 1), 0};
    append(outlines_, &outline, 1);
  }
  for (int i = 0; i < n; ++i) outlines_.back().depth += polygon.ndc[i].z;
  outlines_.back().num_vertices += n;
  ++outlines_.back().num_contours;

  append(values_, polygon.ndc, n);
  append(values_, poly.vertices, n);
  append(values_, poly.normals, poly.num_normals);
  if (contour.has_tangents) {
    append(values_, poly.tangents_u, n);
    append(values_, poly.tangents_v, n);
  }
  const int colours = poly.single_value_flags & kOneColour ? 1 : n;
  for (int i = 0; i < colours; ++i) {
    const QvRgba &c = poly.colours[i];
    values_.push_back({c.r, c.g, c.b, c.a});
  }
  if (contour.has_uv) {
    for (int i = 0; i < n; ++i) values_.push_back(vector_to_point(poly.texcoords[i]));
  }
}

void Painter::draw_polygons() {
  constexpr char kCaller[] = "PolyZBuffer()";
  constexpr int kPolygonsBetweenPolls = 500;
  const bool quiet = g_scene->quiet;
  if (!quiet) report(Severity::info, "INFO_PAINTER_ZSORT", kCaller);
  for (Outline &outline : outlines_) outline.depth /= static_cast<float>(outline.num_vertices);
  // Of two at the same depth the first is drawn last, as it wins in the z-buffer.
  std::ranges::sort(outlines_, [](const Outline &a, const Outline &b) {
    return a.depth != b.depth ? a.depth > b.depth : a.contour > b.contour;
  });
  if (!quiet) report(Severity::info, "INFO_BEGIN_PAINTERS", kCaller, outlines_.size());
  for (size_t k = 0; k < outlines_.size(); ++k) {
    if (k % kPolygonsBetweenPolls == kPolygonsBetweenPolls - 1) poll_user_abort(kCaller);
    const Contour *contour = &contours_[outlines_[k].contour];
    for (uint32_t i = 0; i < outlines_[k].num_contours; ++i) draw(contour[i]);
  }
}

void Painter::draw(const Contour &contour) {
  const int n = contour.num_vertices;
  work_.reserve(n);
  QvPipePoly poly = {};
  work_.attach(poly);
  poly.num_vertices = poly.num_colours = n;
  poly.num_normals = contour.num_normals;
  poly.closed = 1;
  poly.attribute_flags = contour.attribute_flags;
  poly.single_value_flags = contour.single_value_flags;
  poly.has_uv = contour.has_uv;
  poly.has_tangents = contour.has_tangents;
  poly.is_hole = contour.is_hole;

  QvPoint *values = &values_[contour.first];
  const auto take = [&](int count) { return std::exchange(values, values + count); };
  const QvPoint *ndc = take(n);
  poly.vertices = take(n);
  poly.normals = take(contour.num_normals);
  if (contour.has_tangents) {
    poly.tangents_u = take(n);
    poly.tangents_v = take(n);
  }
  const bool one_colour = contour.single_value_flags & kOneColour;
  const QvPoint *colours = take(one_colour ? 1 : n);
  for (int i = 0; i < n; ++i) {
    const QvPoint &c = colours[one_colour ? 0 : i];
    poly.colours[i] = {c.x, c.y, c.z, c.w};
  }
  if (contour.has_uv) std::transform(values, values + n, poly.texcoords, xyz);
  buffer_.draw({poly, ndc, *contour.surface, *contour.place, contour.finish, contour.plane});
}

}  // namespace

std::unique_ptr<RenderMethod> make_painter(RenderPass &pass) {
  return std::make_unique<Painter>(pass);
}

}  // namespace qv
