// Primitives that the host generates: the library keeps a callback and asks it for the polygons
// whenever it needs them.
#pragma once

#include <memory>

#include "core/abortable.h"
#include "core/args.h"
#include "quivex/geometry.h"
#include "scene/primitive.h"

namespace qv {

/// Set while a host's callback is in a cycle of requests. An abort ends the cycle, since the host
/// may leave it by a jump.
class BusyMark : public Abortable {
 public:
  bool is_set() const { return is_set_; }
  void set() {
    is_set_ = true;
    begin();
  }
  void clear() {
    is_set_ = false;
    end();
  }
  void abort() override { is_set_ = false; }

 private:
  bool is_set_ = false;
};

struct UserPrimitiveData {
  QvUdpCallback callback = nullptr;
  intptr_t user1 = 0, user2 = 0;  ///< the host's; it may change them with every request
  bool initialised = false;       ///< it has started a cycle of requests at least once
  /// Shared with the cycle: a host that leaves it may have removed the primitive before.
  std::shared_ptr<BusyMark> busy = std::make_shared<BusyMark>();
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
std::optional<SurfacePlane> query_user_primitive(UserPrimitive &primitive, const Surface &surface,
                                                 bool &has_others);

bool define_userdefined(Args &args);

}  // namespace qv
