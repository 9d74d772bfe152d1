// A method of rendering: what turns the polygons of a pass into a picture.
#pragma once

#include <memory>

#include "quivex/render.h"
#include "scene/hierarchy.h"

namespace qv {

class RenderPass;
struct Finish;
struct Mesh;

/// Where a primitive stands. It lasts as long as the pass.
struct PrimitivePlace {
  Instance *instance = nullptr;
  QdMatrix object_to_world = kIdentity, world_to_object = kIdentity;
};

/// The eye-space plane of a polygon: normal . p + d = 0.
struct FacePlane {
  QdVector normal = {0, 0, 1};
  float d = 0;
  bool valid = false;
};

/// What polygons can have on them: texture_kinds of a QvPipePoly.
enum TextureKind : uint16_t { kImageTextures = 0x40, kPatternTextures = 0x80 };

/// What a triangle knows of a polygon with dents or holes that was cut for a method.
struct PolygonPart {
  QvPoint first_vertex = {};  ///< of the whole, in eye space: where flat shading lights it
  bool continues = false;     ///< the polygon that the part before belongs to
  bool is_contour = false;    ///< no triangle, but what an outline follows
};

/// A polygon on its way to the method: projected, not culled, and its vertices lit for flat and
/// Gouraud shading, unless the method does that.
struct ScreenPolygon {
  QvPipePoly &poly;    ///< eye-space positions, normals and tangents
  const QvPoint *ndc;  ///< one per vertex
  Surface &surface;
  const PrimitivePlace &place;
  const Finish *finish;  ///< null for none
  const FacePlane &plane;
  bool shows_back = false;            ///< the vertex normals point away from the side that is seen
  const PolygonPart *part = nullptr;  ///< null for a whole polygon

  const QvPoint &first_vertex() const { return part ? part->first_vertex : poly.vertices[0]; }
};

// attribute_flags of a polygon: what the method has to carry per vertex
enum PipeAttribute : uint8_t {
  kHasColour = 0x01,
  kHasUv = 0x02,
  kHasNormal = 0x04,
  kHasPosition = 0x08,
  kHasTangentU = 0x10,
  kHasTangentV = 0x20,
  kTransparent = 0x40
};
// single_value_flags: one value for the whole polygon
enum PipeSingle : uint8_t { kOneColour = 0x02, kOneNormal = 0x04 };

/// An aborted pass just destroys its method, so it owns all that it holds.
class RenderMethod {
 public:
  explicit RenderMethod(RenderPass &pass) : pass_(pass) {}
  virtual ~RenderMethod() = default;
  RenderMethod(const RenderMethod &) = delete;
  RenderMethod &operator=(const RenderMethod &) = delete;

  /// `polygon` and what it points at may be changed; they last until the return.
  virtual void polygon(const ScreenPolygon &polygon) = 0;
  /// Takes a primitive whose box is known, to render it when the image has come to it. False: it is
  /// to be rendered now. What is in force for it is in the pass's pipeline.
  virtual bool defer(Primitive &, const BoundingBox &) { return false; }
  /// Draws a whole mesh at once. False: its polygons are to be handed over one by one.
  virtual bool mesh(const Mesh &) { return false; }
  /// All polygons have come: hands the rows to the pass.
  virtual void finish() = 0;
  virtual void statistics(QvRenderStatistics &) const {}

 protected:
  RenderPass &pass_;
};

}  // namespace qv
