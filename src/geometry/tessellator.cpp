#include "geometry/tessellator.h"

#include <algorithm>
#include <deque>

#include "core/report.h"
#include "geometry/ear_clipper.h"

namespace qv {

namespace {

/// Joins an outline and its holes to one ring, by bridges that run there and back.
class RingMerger {
 public:
  explicit RingMerger(const FlatContours &contours)
      : contours_(contours), bridged_(contours.points().size()) {}

  /// Numbers of points; those at the ends of bridges come twice. Empty when a hole can't be
  /// reached.
  vec<int32_t> tess_merge_holes(const FlatContours::Contour &outline);

 private:
  struct Corner {
    int32_t point, previous, next;
  };

  int32_t add_contour(const FlatContours::Contour &contour);
  bool tess_find_bridge(int32_t ring, int32_t hole, bool reuse, int32_t &a, int32_t &b);
  bool is_free(int32_t a, int32_t b);
  bool leads_inside(const Corner &corner, int32_t to) const;
  void tess_bridge_hole(int32_t a, int32_t b);
  void link(int32_t from, int32_t to) {
    corners_[from].next = to;
    corners_[to].previous = from;
  }

  const FlatContours &contours_;
  bool clockwise_ = false;
  vec<Corner> corners_;
  vec<std::pair<int32_t, int32_t>> bridges_;
  vec<uint8_t> bridged_;   ///< points at the ends of bridges
  int32_t obstacle_ = -1;  ///< the edge that the last line met
};

int32_t RingMerger::add_contour(const FlatContours::Contour &contour) {
  const auto first = static_cast<int32_t>(corners_.size());
  for (int32_t point = contour.first; point < contour.end; ++point) {
    const auto corner = static_cast<int32_t>(corners_.size());
    corners_.push_back({point, corner - 1, corner + 1});
  }
  link(static_cast<int32_t>(corners_.size()) - 1, first);
  return first;
}

bool RingMerger::is_free(int32_t a, int32_t b) {
  // What hid the last pair of points often hides the next one, too.
  if (obstacle_ >= 0 && contours_.line_meets(a, b, obstacle_, contours_.next_point(obstacle_))) {
    return false;
  }
  obstacle_ = contours_.edge_between(a, b);
  return obstacle_ < 0 && std::ranges::none_of(bridges_, [&](const auto &bridge) {
           return contours_.line_meets(a, b, bridge.first, bridge.second);
         });
}

/// True when a line from a corner starts into the polygon. Where several corners share a point,
/// each has its own part of the surroundings.
bool RingMerger::leads_inside(const Corner &corner, int32_t to) const {
  const vec<FlatPoint> &points = contours_.points();
  const FlatPoint &at = points[corner.point], &target = points[to];
  const FlatPoint *before = &points[corners_[corner.previous].point];
  const FlatPoint *after = &points[corners_[corner.next].point];
  if (clockwise_) std::swap(before, after);
  const bool left_of_after = turn(at, *after, target) > 0;
  const bool right_of_before = turn(at, *before, target) < 0;
  return turn(*before, at, *after) > 0 ? left_of_after && right_of_before
                                       : left_of_after || right_of_before;
}

/// Takes the first corner of the ring that sees one of the hole. Points that have a bridge already
/// are left out unless there is no other way.
bool RingMerger::tess_find_bridge(int32_t ring, int32_t hole, bool reuse, int32_t &a, int32_t &b) {
  a = ring;
  do {
    const Corner &corner = corners_[a];
    const bool bridged = bridged_[corner.point];
    if (!bridged || reuse) {
      b = hole;
      do {
        const int32_t point = corners_[b].point;
        if ((!bridged || leads_inside(corner, point)) && is_free(corner.point, point)) return true;
        b = corners_[b].next;
      } while (b != hole);
    }
    a = corner.next;
  } while (a != ring);
  return false;
}

void RingMerger::tess_bridge_hole(int32_t a, int32_t b) {
  const auto copy = [&](int32_t corner) {
    corners_.push_back(Corner(corners_[corner]));
    bridged_[corners_[corner].point] = true;
    return static_cast<int32_t>(corners_.size()) - 1;
  };
  const int32_t a_copy = copy(a), b_copy = copy(b);
  link(a_copy, corners_[a].next);
  link(b_copy, corners_[b].next);
  link(a, b_copy);
  link(b, a_copy);
  bridges_.emplace_back(corners_[a].point, corners_[b].point);
}

vec<int32_t> RingMerger::tess_merge_holes(const FlatContours::Contour &outline) {
  corners_.clear();
  bridges_.clear();
  clockwise_ = outline.clockwise;
  const int32_t ring = add_contour(outline);
  std::deque<int32_t> holes;
  for (const int32_t hole : outline.holes) holes.push_back(add_contour(contours_.contour(hole)));

  // A hole behind others waits until they belong to the ring.
  bool reuse = false;
  for (size_t failures = 0; !holes.empty();) {
    int32_t a, b;
    const int32_t hole = holes.front();
    holes.pop_front();
    if (tess_find_bridge(ring, hole, reuse, a, b)) {
      tess_bridge_hole(a, b);
      failures = 0;
      reuse = false;
      continue;
    }
    holes.push_back(hole);
    if (++failures < holes.size()) continue;
    if (reuse) return {};
    reuse = true;
    failures = 0;
  }

  vec<int32_t> points;
  int32_t corner = ring;
  do {
    points.push_back(corners_[corner].point);
    corner = corners_[corner].next;
  } while (corner != ring);
  return points;
}

}  // namespace

TessError Tessellator::triangulate(vec<Triangle> &triangles) const {
  FlatContours contours(points_, starts_);
  const TessError error = contours.check();
  if (error != TessError::none) return error;

  RingMerger merger(contours);
  for (const int32_t number : contours.outlines()) {
    const FlatContours::Contour &outline = contours.contour(number);
    const vec<int32_t> ring = merger.tess_merge_holes(outline);
    if (ring.empty() || !EarClipper(contours.points(), ring, outline.clockwise).clip(triangles)) {
      return TessError::no_ear;
    }
  }
  return TessError::none;
}

void report_tessellator_error(TessError error) {
  constexpr const char *kCaller = "TesselatorError()";
  constexpr ReportLabel<const char *> kLabels[] = {
      "ERR_TESS1", "ERR_TESS2", "ERR_TESS3", "ERR_TESS4", "ERR_TESS5", "ERR_TESS6", "ERR_TESS7",
  };
  report(Severity::error, kLabels[static_cast<int>(error)], kCaller);
}

}  // namespace qv
