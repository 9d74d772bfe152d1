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

// polygon() copies what it gets into flat lists, as drawing starts only in finish(). There the
// wholes are sorted while pieces and values stay where they were stored, which keeps the indices
// between the lists valid.
class Painter : public RenderMethod {
 public:
  explicit Painter(RenderPass &pass)
      : RenderMethod(pass), buffer_(pass, PolygonBuffer::Order::as_drawn) {
    if (!g_scene->quiet) report(Severity::info, "INFO_PAINTERS_ACCUM", "open_zbuffer()");
  }

  void polygon(const ScreenPolygon &polygon) override;
  // The rows are sent even if no polygon has come.
  void finish() override {
    if (!pieces_.empty()) draw_polygons();
    buffer_.send_rows();
  }

 private:
  /// A polygon, or a part of one that was cut.
  struct Piece {
    // An index and not a pointer, because values_ may move its contents whenever it grows.
    size_t first;  ///< of its values
    // Surface, place and finish are kept as pointers without a copy, so what they point to has to
    // last until finish() has drawn the piece.
    Surface *surface;
    const PrimitivePlace *place;
    FacePlane plane;
    int num_vertices, num_normals;
    const Finish *finish;
    uint8_t attribute_flags, single_value_flags;
    bool has_uv, has_tangents, shows_back, is_part, is_contour;
  };
  // The unit of sorting. The parts of a cut polygon share one depth, so no other polygon can be
  // drawn between them.
  struct Whole {
    float depth;  ///< the mean of its vertices; their sum until all have come
    int num_vertices;
    uint32_t first_piece;
    uint32_t num_pieces;
  };

  void draw_polygons();
  void draw(const Piece &piece);

  PolygonBuffer buffer_;
  vec<Piece> pieces_;
  vec<Whole> wholes_;
  /// Each piece has its places on the screen and in eye space here, its normals and tangents, and
  /// behind them its colours and texture coordinates. A part has the whole's first vertex before
  /// them.
  vec<QvPoint> values_;
  // Used again for each piece, so its arrays need not be made anew.
  PolygonArrays work_;
};

// `values` must not point into `list` itself, since growing may move the elements away.
template <class T>
void append(vec<T> &list, const T *values, int count) {
  make_room(list, count);
  list.insert(list.end(), values, values + count);
}

// The order in which values are appended here is the order in which draw() takes them out. A
// change to one needs the same change in the other.
void Painter::polygon(const ScreenPolygon &polygon) {
  const QvPipePoly &poly = polygon.poly;
  const int n = poly.num_vertices;
  const Piece piece = {.first = values_.size(),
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
                       .shows_back = polygon.shows_back,
                       .is_part = polygon.part != nullptr,
                       .is_contour = polygon.part && polygon.part->is_contour};
  append(pieces_, &piece, 1);
  // A continuing part is added to the latest whole, so the parts of a polygon must come one after
  // another, the first without `continues`.
  if (!polygon.part || !polygon.part->continues) {
    const Whole whole = {0, 0, static_cast<uint32_t>(pieces_.size() - 1), 0};
    append(wholes_, &whole, 1);
  }
  // Summed over all parts: parts of 3 and 4 vertices give a sum of 7 depths, which is later
  // divided by 7.
  for (int i = 0; i < n; ++i) wholes_.back().depth += polygon.ndc[i].z;
  wholes_.back().num_vertices += n;
  ++wholes_.back().num_pieces;

  if (polygon.part) append(values_, &polygon.part->first_vertex, 1);
  append(values_, polygon.ndc, n);
  append(values_, poly.vertices, n);
  append(values_, poly.normals, poly.num_normals);
  if (piece.has_tangents) {
    append(values_, poly.tangents_u, n);
    append(values_, poly.tangents_v, n);
  }
  // A single colour is stored once; draw() spreads it over the vertices again.
  const int colours = poly.single_value_flags & kOneColour ? 1 : n;
  for (int i = 0; i < colours; ++i) {
    const QvRgba &c = poly.colours[i];
    values_.push_back({c.r, c.g, c.b, c.a});
  }
  if (piece.has_uv) {
    for (int i = 0; i < n; ++i) values_.push_back(vector_to_point(poly.texcoords[i]));
  }
}

void Painter::draw_polygons() {
  constexpr char kCaller[] = "PolyZBuffer()";
  constexpr int kPolygonsBetweenPolls = 500;
  const bool quiet = g_scene->quiet;
  if (!quiet) report(Severity::info, "INFO_PAINTER_ZSORT", kCaller);
  // Turns the sums into means, so it may run only once: depths of 0.2, 0.4 and 0.6 are held as 1.2
  // and become 0.4.
  for (Whole &whole : wholes_) whole.depth /= static_cast<float>(whole.num_vertices);
  // Of two at the same depth the first is drawn last, as it wins in the z-buffer.
  std::ranges::sort(wholes_, [](const Whole &a, const Whole &b) {
    // No two wholes have the same first piece, so the order is fixed even though this sort is not
    // a stable one.
    return a.depth != b.depth ? a.depth > b.depth : a.first_piece > b.first_piece;
  });
  if (!quiet) report(Severity::info, "INFO_BEGIN_PAINTERS", kCaller, wholes_.size());
  for (size_t k = 0; k < wholes_.size(); ++k) {
    // Polls first at k = 499, then at 999, so a short list is drawn without a poll.
    if (k % kPolygonsBetweenPolls == kPolygonsBetweenPolls - 1) poll_user_abort(kCaller);
    const Piece *piece = &pieces_[wholes_[k].first_piece];
    for (uint32_t i = 0; i < wholes_[k].num_pieces; ++i) draw(piece[i]);
  }
}

// Builds the polygon again from the flat list. A whole triangle with one normal, one colour and
// texture coordinates has 11 values: places on the screen at 0, in eye space at 3, the normal at
// 6, the colour at 7 and the coordinates at 8.
void Painter::draw(const Piece &piece) {
  const int n = piece.num_vertices;
  work_.reserve(n);
  QvPipePoly poly = {};
  work_.attach(poly);
  poly.num_vertices = poly.num_colours = n;
  poly.num_normals = piece.num_normals;
  poly.closed = 1;
  poly.attribute_flags = piece.attribute_flags;
  poly.single_value_flags = piece.single_value_flags;
  poly.has_uv = piece.has_uv;
  poly.has_tangents = piece.has_tangents;

  QvPoint *values = &values_[piece.first];
  // Gives the present position and moves on by `count`, so the order of the calls below matters.
  const auto take = [&](int count) { return std::exchange(values, values + count); };
  const PolygonPart part = {.first_vertex = piece.is_part ? *take(1) : QvPoint{},
                            .is_contour = piece.is_contour};
  const QvPoint *ndc = take(n);
  poly.vertices = take(n);
  poly.normals = take(piece.num_normals);
  if (piece.has_tangents) {
    poly.tangents_u = take(n);
    poly.tangents_v = take(n);
  }
  const bool one_colour = piece.single_value_flags & kOneColour;
  const QvPoint *colours = take(one_colour ? 1 : n);
  // Colours are copied, as they were stored as points; places, normals and tangents are used where
  // they lie in values_.
  for (int i = 0; i < n; ++i) {
    const QvPoint &c = colours[one_colour ? 0 : i];
    poly.colours[i] = {c.x, c.y, c.z, c.w};
  }
  // After the last take() `values` stands at the texture coordinates.
  if (piece.has_uv) std::transform(values, values + n, poly.texcoords, xyz);
  buffer_.draw({poly, ndc, *piece.surface, *piece.place, piece.finish, piece.plane,
                piece.shows_back, piece.is_part ? &part : nullptr});
}

}  // namespace

std::unique_ptr<RenderMethod> make_painter(RenderPass &pass) {
  return std::make_unique<Painter>(pass);
}

}  // namespace qv
