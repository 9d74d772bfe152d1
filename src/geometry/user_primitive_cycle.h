// The requests to the host of a user-defined primitive, in their order:
//
//   UdpCycle cycle(data, "caller()");
//   if (!cycle.begin()) return;
//   while (cycle.next_contour()) {
//     while (cycle.next_vertex()) use(*cycle.request().vertex);
//   }
//   if (cycle.end()) ...
#pragma once

#include "geometry/user_primitive.h"

namespace qv {

class UdpCycle {
 public:
  /// `caller` and `instance` are for reports.
  UdpCycle(UserPrimitiveData &data, const char *caller, const char *instance = "none");
  ~UdpCycle();
  UdpCycle(const UdpCycle &) = delete;

  /// False after a report. Then there is nothing to shut down.
  bool begin();
  /// False after a report, now or in the cycle.
  bool end();

  /// False unless the host answers with status 0.
  bool send(uint16_t code, uint16_t wanted = 0);

  /// Asks for the next polygon, or goes on to a hole of the one before. False when there is none,
  /// or after a report. All vertices of the contour before must have been read.
  bool next_contour(uint16_t wanted = 0);
  /// The same for the vertices of a contour.
  bool next_vertex(uint16_t wanted = 0);

  /// With the host's last answer.
  QvUdpRequest &request() { return request_; }
  /// The value that an answer's flag announces, null for none.
  template <class T>
  const T *value(uint16_t flag, const T *pointer) const {
    return request_.present & flag ? pointer : nullptr;
  }
  /// The same for a direction, which has a second flag if it must be normalised.
  std::optional<QdVector> direction(uint16_t flag, uint16_t flag_to_normalise,
                                    const QdVector *pointer) const;

  bool is_hole() const { return is_hole_; }
  bool hole_follows() const { return hole_follows_; }  ///< once a contour has been read
  int32_t contours() const { return contours_; }       ///< the number of the current one, from 1
  bool failed() const { return failed_; }
  void fail() { failed_ = true; }

 private:
  void check_interrupt();

  UserPrimitiveData &data_;
  const char *const caller_, *const instance_;
  QvUdpRequest request_ = {};
  int32_t contours_ = 0;
  int32_t vertices_ = 0;            ///< of the current contour
  std::shared_ptr<BusyMark> busy_;  ///< once the callback is busy with this cycle
  bool is_last_polygon_ = false;
  bool is_hole_ = false, hole_follows_ = false, contour_ended_ = false;
  bool failed_ = false;
};

/// Lets the host have the vertices welded and the normals smoothed before it delivers the polygons.
/// False after a report.
bool smooth_user_primitive(UserPrimitiveData &data, const PolygonSink &sink);

}  // namespace qv
