// What a host can have computed before its polygons are drawn: welded vertices and smooth normals.
#include <utility>

#include "core/report.h"
#include "geometry/host_arrays.h"
#include "geometry/mesh_operations.h"
#include "geometry/polygon_sink.h"
#include "geometry/user_primitive_cycle.h"

namespace qv {

namespace {

/// False after a report.
bool check_processing(const QvUdpRequest &answer, const char *instance) {
  const auto refuse = [&](ReportLabel<const char *, int, const char *> label) {
    report(Severity::error, label, running_command(), 1, instance);
    return false;
  };
  const int mask = answer.processing;
  // Unknown bits are refused only when no known one accompanies them.
  if (!(mask & (QV_UDP_WELD_VERTICES | QV_UDP_SMOOTH_NORMALS | QV_UDP_WELD_NORMALS))) {
    report(Severity::error, "ERR_UDP_PROC_BADMSK", running_command(), instance);
    return false;
  }
  // Put as a negated range so that a NaN is refused too; the tolerances below are tested in the
  // same way.
  if (mask & QV_UDP_SMOOTH_NORMALS && !(answer.angle >= 0 && answer.angle <= 180)) {
    return refuse("ERR_UDP_VTXTHRS");
  }
  if (mask & QV_UDP_WELD_VERTICES && !(answer.vertex_tolerance > 0)) {
    return refuse("ERR_UDP_VTXTHRS");
  }
  if (mask & QV_UDP_WELD_NORMALS && !(answer.normal_tolerance > 0)) {
    return refuse("ERR_UDP_NRMTHRS");
  }
  return true;
}

/// Collects the host's polygons. Empty after a report.
Mesh collect_polygons(UdpCycle &cycle, const char *instance) {
  Mesh mesh;
  vec<QdVector> &vertices = mesh[kVertices].data;
  vec<int32_t> &indices = mesh[kVertices].indices;
  size_t first = 0;  // index of the polygon under way
  while (cycle.next_contour()) {
    if (cycle.is_hole()) {
      // `first` stays at the outer contour, so a polygon's size counts its holes and their
      // markers: 4 corners with a hole of 3 give 4 + 1 + 3 = 8.
      indices.push_back(kHoleMarker);
    } else {
      first = indices.size();
    }
    while (cycle.next_vertex()) {
      vertices.push_back(*cycle.request().vertex);
      // Indices count from 1, as the size is taken after the push. Every corner gets a vertex of
      // its own here, even where corners coincide.
      indices.push_back(static_cast<int32_t>(vertices.size()));
    }
    const size_t size = indices.size() - first;
    if (size > kMaxCorners || indices.size() > INT32_MAX) {
      report(Severity::error, "ERR_UDP_MEM", running_command(), instance);
      // Makes the next next_contour() return false, which ends the loop, and later end() as well.
      cycle.fail();
    } else if (!cycle.hole_follows()) {
      // Written only after the last hole, so that a polygon with holes has one entry. The test is
      // valid because the contour's vertices have been read by now.
      mesh.sizes.push_back(static_cast<uint16_t>(size));
    }
  }
  // Drops what was collected so far. The failure has been reported already, so the report for no
  // polygons must not follow it.
  if (cycle.failed()) return {};
  if (mesh.empty()) {
    report(Severity::error, "ERR_UDP_NO_POLYS", running_command(), instance);
  }
  return mesh;
}

// Which results the host gets. For those not set here, deliver() leaves the request's pointers
// null.
struct Processed {
  bool welded = false, has_normals = false;
};

/// Nothing after an interrupt.
std::optional<Processed> process(Mesh &mesh, const QvUdpRequest &wanted) {
  Processed done;
  // The host goes by his own polygons, so all of them stay, also those that lose their area.
  if (wanted.processing & QV_UDP_WELD_VERTICES) {
    const auto removed = weld_coordinates(mesh, kVertices, wanted.vertex_tolerance);
    if (!removed) return std::nullopt;
    // If no vertex was removed, the host is offered no vertices or indices, just as if it had not
    // asked for welding.
    done.welded = *removed > 0;
  }
  // Follows the welding, so that the normals are computed from the welded vertices.
  if (wanted.processing & QV_UDP_SMOOTH_NORMALS) {
    update_polygon_flags(mesh);
    if (!calc_normals_by_angle(mesh, wanted.angle)) return std::nullopt;
  }
  // The polygons are collected without normals, so there are some to weld only after smoothing.
  if (wanted.processing & QV_UDP_WELD_NORMALS &&
      !weld_coordinates(mesh, kNormals, wanted.normal_tolerance)) {
    return std::nullopt;
  }
  done.has_normals = !mesh[kNormals].empty();
  return done;
}

/// An array for the host, who keeps it when he clears the request's pointer to it.
template <class T>
class Offer {
 public:
  // A null array is a failure only if there were values to copy; an empty span gives a null
  // pointer and is complete.
  Offer(T *&pointer, std::span<const T> values)
      : pointer_(pointer), array_(copy_for_host(values)), complete_(array_ || values.empty()) {
    pointer_ = array_;
  }
  Offer(const Offer &) = delete;
  ~Offer() {
    // The array is freed only if the request still points to it; a host that cleared the pointer
    // owns it from then on. The exchange also leaves no pointer to freed memory in the record,
    // which the shutdown request will use again.
    if (std::exchange(pointer_, nullptr) == array_) Qv_Free_Memory(array_);
  }
  bool is_complete() const { return complete_; }

 private:
  T *&pointer_;
  // Must be declared before complete_, whose initialiser reads it.
  T *const array_;
  const bool complete_;
};

/// Hands the results over; false after a report.
bool deliver(UdpCycle &cycle, const Mesh &mesh, const Processed &done, const char *instance) {
  const auto data_if = [&](bool wanted, MeshChannelId id) {
    return wanted ? std::span<const QdVector>(mesh[id].data) : std::span<const QdVector>();
  };
  const auto indices_if = [&](bool wanted, MeshChannelId id) {
    return wanted ? std::span<const int32_t>(mesh.indices(id)) : std::span<const int32_t>();
  };
  // The cycle's own record, which send() passes to the callback. The offers write their pointers
  // straight into it, and send() leaves them alone.
  QvUdpRequest &request = cycle.request();
  const Offer<uint16_t> sizes(request.polygon_sizes, mesh.sizes);
  const Offer vertices(request.vertices, data_if(done.welded, kVertices));
  const Offer vertex_indices(request.vertex_indices, indices_if(done.welded, kVertices));
  const Offer normals(request.normals, data_if(done.has_normals, kNormals));
  const Offer normal_indices(request.normal_indices, indices_if(done.has_normals, kNormals));
  // Returning here destroys the offers, which frees the copies that did succeed.
  if (!sizes.is_complete() || !vertices.is_complete() || !vertex_indices.is_complete() ||
      !normals.is_complete() || !normal_indices.is_complete()) {
    report(Severity::error, "ERR_UDP_MEM", running_command(), instance);
    return false;
  }
  // The offers must live until the callback returns, since only then is it known which arrays the
  // host has kept.
  if (cycle.send(QV_UDP_PROCESSED)) return true;
  report(Severity::error, "ERR_UDP_PROC_RESULT", running_command(), instance);
  return false;
}

// An interrupt is kept apart from a failure because its report is still to come, while failures
// have been reported where they arose.
enum class Outcome { done, failed, interrupted };

Outcome smooth(UdpCycle &cycle, const PolygonSink &sink) {
  const char *const instance = sink.instance_name();
  if (!cycle.send(QV_UDP_PROCESSING)) {
    report(Severity::error, "ERR_UDP_PROC_REQ", running_command(), instance);
    return Outcome::failed;
  }
  // A copy, because the requests for polygons overwrite the cycle's record.
  const QvUdpRequest wanted = cycle.request();
  // The host wants nothing computed. This is a success, and no polygons are asked for.
  if (wanted.processing == 0) return Outcome::done;
  if (!check_processing(wanted, instance)) return Outcome::failed;
  Mesh mesh = collect_polygons(cycle, instance);
  if (mesh.empty()) return Outcome::failed;
  Processed done;
  // Otherwise `done` stays all false, and the host still gets its answer, but with the polygon
  // sizes alone.
  if (!sink.wants().as_defined) {
    const auto result = process(mesh, wanted);
    if (!result) return Outcome::interrupted;
    done = *result;
  }
  return deliver(cycle, mesh, done, instance) ? Outcome::done : Outcome::failed;
}

}  // namespace

// Runs a complete cycle of its own. The collected mesh is dropped at its end, and only arrays that
// the host has kept outlive it.
bool smooth_user_primitive(UserPrimitiveData &data, const PolygonSink &sink) {
  if (!sink.wants().smoothing) return true;
  UdpCycle cycle(data, running_command(), sink.instance_name());
  if (!cycle.begin()) return false;
  const Outcome outcome = smooth(cycle, sink);
  // Needed after every outcome, since begin() succeeded. The fatal report for an interrupt waits
  // until the host has had its shutdown request.
  const bool shut_down = cycle.end();
  if (outcome == Outcome::interrupted)
    report(Severity::fatal, "FATAL_USER_ABORT", running_command());
  return shut_down && outcome == Outcome::done;
}

}  // namespace qv
