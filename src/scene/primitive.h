// One primitive of a master object. Each kind derives its record from QvPrimitiveEntry.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "scene/bounding_box.h"
#include "scene/surface.h"

namespace qv {

class BdfWriter;

struct QvPrimitiveEntry {
  explicit QvPrimitiveEntry(Code kind) : kind(kind) {}
  virtual ~QvPrimitiveEntry() = default;
  QvPrimitiveEntry(const QvPrimitiveEntry &) = delete;
  QvPrimitiveEntry &operator=(const QvPrimitiveEntry &) = delete;

  /// Hands the primitive's polygons to the display pipeline.
  virtual void render() {}
  /// The box in the primitive's own space. A primitive that the host generates asks for it, and
  /// with `enumerate` takes it from the polygons when the host has none.
  virtual std::optional<QvBoundingBox> bounds(bool /*enumerate*/) { return bounding_box; }
  /// Hands over the points that the primitive is made of; false when it is made of none.
  virtual bool visit_points(const std::function<void(const QdVector &)> &) const { return false; }
  /// Prints the primitive for the listing of its object.
  virtual void list() const {}
  /// Writes the primitive's block of the binary scene file.
  virtual void write(BdfWriter &) const {}

  const Code kind;                 ///< tok::SPHERE, BOX, INDEXEDPOLYGONS ...
  std::optional<QdMatrix> matrix;  ///< its own, from its space to the object's
  std::optional<QvBoundingBox> bounding_box;
};

/// A surface switch: the primitives after it use its surface.
struct SurfaceSwitch : QvPrimitiveEntry {
  explicit SurfaceSwitch(Surface_Type *surface)
      : QvPrimitiveEntry(tok::SURFACE), surface(surface) {}
  bool visit_points(const std::function<void(const QdVector &)> &) const override { return true; }
  void write(BdfWriter &) const override;
  void list() const override;

  SurfaceRef surface;
};

}  // namespace qv
