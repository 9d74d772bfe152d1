// One primitive of a master object. Each kind derives its record from Primitive.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "scene/bounding_box.h"
#include "scene/surface.h"

namespace qv {

class BdfWriter;
class PolygonSink;  // geometry/polygon_sink.h

struct Primitive {
  explicit Primitive(Code kind) : kind(kind) {}
  virtual ~Primitive() = default;
  Primitive(const Primitive &) = delete;
  Primitive &operator=(const Primitive &) = delete;

  /// Sends the primitive's polygons into a picture, to the host or wherever else they are wanted.
  virtual void render(PolygonSink &) {}
  /// The box in the primitive's own space. A primitive that the host generates asks for it, and
  /// with `enumerate` takes it from the polygons when the host has none.
  virtual std::optional<BoundingBox> bounds(bool /*enumerate*/) { return bounding_box; }
  /// Hands over the points that the primitive is made of; false when it is made of none.
  virtual bool visit_points(const std::function<void(const QdVector &)> &) const { return false; }
  /// Counts the surfaces that it refers to once more.
  virtual void count_surfaces() const {}
  /// Prints the primitive for the listing of its object.
  virtual void list() const {}
  /// Writes the primitive's block of the binary scene file.
  virtual void write(BdfWriter &) const {}

  const Code kind;                 ///< tok::SPHERE, BOX, INDEXEDPOLYGONS ...
  std::optional<QdMatrix> matrix;  ///< its own, from its space to the object's
  std::optional<BoundingBox> bounding_box;
};

/// A surface switch: the primitives after it use its surface.
struct SurfaceSwitch : Primitive {
  explicit SurfaceSwitch(Surface *surface) : Primitive(tok::SURFACE), surface(surface) {}
  bool visit_points(const std::function<void(const QdVector &)> &) const override { return true; }
  void count_surfaces() const override { surface.count_again(); }
  void write(BdfWriter &) const override;
  void list() const override;

  SurfaceRef surface;
};

}  // namespace qv
