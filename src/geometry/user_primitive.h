// Primitives that the host generates: the library keeps a callback and asks it for the polygons
// whenever it needs them.
#pragma once

#include "core/args.h"
#include "quivex/geometry.h"
#include "scene/primitive.h"

namespace qv {

struct UserPrimitiveData {
  QvUdpCallback callback = nullptr;
  intptr_t user1 = 0, user2 = 0;  ///< the host's; it may change them with every request
  bool initialised = false;       ///< it has started a cycle of requests at least once
  bool busy = false;              ///< and is in one now
};

struct UserPrimitive : Primitive {
  explicit UserPrimitive(const UserPrimitiveData &data) : Primitive(tok::USERDEFINED), data(data) {}
  ~UserPrimitive() override;

  void render(PolygonSink &sink) override;
  std::optional<BoundingBox> bounds(bool enumerate) override;
  void list() const override;
  /// Scene files keep it as a mesh.
  void write(BdfWriter &file) const override;

  UserPrimitiveData data;
};

struct SurfacePlane {
  QdVector point, normal;
};
/// The plane of the first polygon that names a surface and has a plane. `has_others` tells whether
/// polygons name other surfaces instead, before any inherits its own.
std::optional<SurfacePlane> userdefined_prim_query(UserPrimitive &primitive, const Surface &surface,
                                                   bool &has_others);

bool define_userdefined(Args &args);

}  // namespace qv
