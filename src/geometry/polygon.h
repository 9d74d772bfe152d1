// A single polygon, as the stream of data that it was given in.
#pragma once

#include <memory>

#include "core/memory.h"
#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

struct PolygonDatum {
  Code kind;  ///< tok::VERTEX, NORMAL, COLOUR or TEXTURE, or TANGENTS for a pair of them: u, then v
  QvPoint value;
};

struct Polygon : Primitive {
  Polygon() : Primitive(tok::POLYGON) {}

  // Normals and colours apply to the vertices after them.
  void add_vertex(const QdVector &position) { add(tok::VERTEX, position); }
  void add_normal(const QdVector &normal) { add_unit(tok::NORMAL, normal); }
  void add_colour(const QvRgba &c) { data.push_back({tok::COLOUR, {c.r, c.g, c.b, c.a}}); }
  void add_texture(const QdVector &uv) { add(tok::TEXTURE, uv); }
  void add_tangents(const QdVector &u, const QdVector &v) {
    add_unit(tok::TANGENTS, u);
    add_unit(tok::TANGENTS, v);
  }

  int count(Code kind) const;  ///< of the data; a pair of tangents counts as two
  /// Around the vertices. Polygons seldom have a stored box: their object has one for all of them.
  std::optional<BoundingBox> bounds(bool enumerate) override;
  bool visit_points(const std::function<void(const QdVector &)> &visit) const override;
  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;

  vec<PolygonDatum> data;

 private:
  void add(Code kind, const QdVector &v) { data.push_back({kind, vector_to_point(v)}); }
  void add_unit(Code kind, QdVector v) {
    vector_normalize_length(v);
    add(kind, v);
  }
};

inline constexpr uint16_t kPolygonBlock = 0x426;
std::unique_ptr<Primitive> read_polygon(BdfReader &file, const char *caller);

}  // namespace qv
