/*
 * Passes a primitive's polygons to a host callback one by one, by rendering into a sink that wraps
 * each in a record.
 */
#include "geometry/delivery.h"

#include "scene/primitive.h"

namespace qv {
namespace {

class HostSink : public PolygonSink {
 public:
  HostSink(QvPolygonCallback callback, const intptr_t (&user)[4], const PolygonWants &wants)
      : record_({callback, user[0], user[1], user[2], user[3], 0, nullptr}) {
    wants_ = wants;
  }

 private:
  bool polygon(QvPipePoly &poly) override {
    // One record serves all polygons. As the host may write to it, the polygon and the status are
    // set anew before each call.
    record_.polygon = &poly;
    record_.status = 0;
    if (record_.callback) record_.callback(&record_);
    return true;
  }

  QvSendPolyRecord record_;  ///< the host may write to it
};

}  // namespace

void send_polygons_to_host(Primitive &primitive, Surface &surface, QvPolygonCallback callback,
                           const intptr_t (&user)[4], bool texture_coordinates, bool tangents) {
  if (!callback) return;
  HostSink sink(callback, user, collecting_wants(texture_coordinates, tangents));
  sink.set_surface(surface);
  primitive.render(sink);
}

}  // namespace qv
