/*
 * Drives a host's callback through one cycle: init, polygons with their vertices, shutdown. Each
 * send reuses the same request record, so an answer holds only until the next request. What it
 * tells about the end of a contour, a following hole or the last polygon is kept in flags that
 * decide what is asked next. After a failure, next_contour and next_vertex ask nothing more, and
 * end returns false even if the shutdown succeeds.
 */
#include "geometry/user_primitive_cycle.h"

#include "core/library.h"
#include "core/report.h"
#include "geometry/mesh.h"

namespace qv {

UdpCycle::UdpCycle(UserPrimitiveData &data, const char *caller, const char *instance)
    : data_(data), caller_(caller), instance_(instance) {}

UdpCycle::~UdpCycle() {
  // busy_ is null in a cycle that begin() refused, so the mark of the cycle that holds the
  // callback stays set.
  if (busy_) busy_->clear();
}

bool UdpCycle::send(uint16_t code, uint16_t wanted) {
  request_.code = code;
  request_.wanted = wanted;
  request_.user1 = data_.user1;
  request_.user2 = data_.user2;
  // Cleared so that flags of the answer before don't count for this one. A callback that leaves
  // the status alone has thereby answered 0, which is success.
  request_.status = request_.present = 0;
  data_.callback(&request_);
  data_.user1 = request_.user1;
  data_.user2 = request_.user2;
  return request_.status == QV_UDP_OK;
}

bool UdpCycle::begin() {
  // A callback may ask for its own primitive's box, which would ask the callback.
  if (data_.busy->is_set()) end_abandoned_work();
  // A mark that is still set belongs to a cycle under way, and this one is refused.
  if (!data_.busy->is_set()) {
    busy_ = data_.busy;
    busy_->set();
    if (send(QV_UDP_INIT)) {
      data_.initialised = true;
      return true;
    }
  }
  report(Severity::error, "ERR_UDP_INIT", "Init_UserDefined_Callback()", instance_);
  return false;
}

bool UdpCycle::end() {
  if (!send(QV_UDP_SHUTDOWN)) {
    report(Severity::error, "ERR_UDP_SHUTDOWN", "Shutdown_UserDefined_Callback()", instance_);
    failed_ = true;
  }
  return !failed_;
}

/// A host may have no end of polygons.
void UdpCycle::check_interrupt() {
  constexpr int kContoursBetweenPolls = 500;
  // Polls at contours 500, 1000 and so on, as the count has already been raised for the current
  // one.
  if (contours_ % kContoursBetweenPolls != 0 || !check_user_interrupt(-1, -1)) return;
  failed_ = true;
  report(is_rendering() ? Severity::fatal : Severity::error, "FATAL_USER_ABORT", caller_);
}

bool UdpCycle::next_contour(uint16_t wanted) {
  if (failed_) return false;
  is_hole_ = std::exchange(hole_follows_, false);
  if (is_hole_) {
    // A hole needs no request of its own. The record still holds the status of the last vertex,
    // which the switch below would take for an unknown one.
    request_.status = QV_UDP_OK;
  } else {
    // Tested only after the holes, so that those of the last polygon are still read.
    if (is_last_polygon_) return false;
    send(QV_UDP_POLYGON, wanted);
  }
  switch (request_.status) {
    case QV_UDP_NO_MORE:
      return false;
    case QV_UDP_LAST_POLYGON:
      is_last_polygon_ = true;
      [[fallthrough]];
    case QV_UDP_OK:
      ++contours_;
      vertices_ = 0;
      contour_ended_ = false;
      check_interrupt();
      return !failed_;
    case QV_UDP_FAILED:
      report(Severity::error, "ERR_UDP_BAD_POLY", caller_, contours_ + 1, instance_);
      break;
    default:
      report(Severity::error, "ERR_UDP_BAD_STATUS", caller_, request_.status, contours_ + 1,
             instance_);
  }
  failed_ = true;
  return false;
}

bool UdpCycle::next_vertex(uint16_t wanted) {
  if (failed_) return false;
  if (!contour_ended_) {
    send(QV_UDP_VERTEX, wanted);
    switch (request_.status) {
      case QV_UDP_LAST_OF_CONTOUR:
        hole_follows_ = true;
        [[fallthrough]];
      case QV_UDP_LAST_VERTEX:
        contour_ended_ = true;
        [[fallthrough]];
      case QV_UDP_OK:
        // All answers that carry a vertex end up here. One without a pointer, with a coordinate
        // that is not finite or beyond kMaxCorners falls through to the failure.
        if (request_.vertex && is_finite(*request_.vertex) && vertices_ < kMaxCorners) {
          ++vertices_;
          return true;
        }
        [[fallthrough]];
      case QV_UDP_FAILED:
        report(Severity::error, "ERR_UDP_BAD_VTX", caller_, vertices_ + 1, contours_, instance_);
        failed_ = true;
        return false;
      case QV_UDP_NO_MORE:
        // Unlike QV_UDP_LAST_VERTEX, this answer ends the contour without delivering a vertex.
        contour_ended_ = true;
        break;
      default:
        report(Severity::error, "ERR_UDP_BAD_STATUS_VTX", caller_, request_.status, vertices_ + 1,
               contours_, instance_);
        failed_ = true;
        return false;
    }
  }
  if (vertices_ < 2) {
    report(Severity::error, "ERR_UDP_2FEW_VERT", caller_, contours_, instance_);
    failed_ = true;
  }
  return false;
}

std::optional<QdVector> UdpCycle::direction(uint16_t flag, uint16_t flag_to_normalise,
                                            const QdVector *pointer) const {
  if (!pointer || !(request_.present & (flag | flag_to_normalise))) return std::nullopt;
  QdVector v = *pointer;
  // If both flags are set, the vector is normalised. This changes the copy, not the host's vector.
  if (request_.present & flag_to_normalise) vector_normalize_length(v);
  return v;
}

}  // namespace qv
