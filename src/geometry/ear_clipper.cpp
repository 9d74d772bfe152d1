/*
 * Cuts one ring into triangles by taking off corners until three are left. Places of the ring form
 * a doubly linked list; each is examined for whether its triangle is free, and free ones wait in a
 * queue that gives the lowest place first. After a cut, only the places it affects are examined
 * again.
 */
#include "geometry/ear_clipper.h"

namespace qv {

// The points and the ring are held by reference and must outlive the clipper. The sign turns
// clockwise rings round, so that a convex corner gives a positive turn either way.
EarClipper::EarClipper(const vec<FlatPoint> &points, const vec<int32_t> &ring, bool clockwise)
    : points_(points),
      ring_(ring),
      sign_(clockwise ? -1 : 1),
      next_(ring.size()),
      previous_(ring.size()),
      tree_(ring.size(),
            [&](size_t place) {
              const FlatPoint &p = points[ring[place]];
              return FlatBox{p.u, p.v, p.u, p.v};
            }),
      is_ear_(ring.size()),
      waiting_for_(ring.size(), -1) {
  const auto size = static_cast<int32_t>(ring.size());
  for (int32_t i = 0; i < size; ++i) {
    next_[i] = (i + 1) % size;
    previous_[next_[i]] = i;
  }
}

/// On the edge counts as inside.
bool EarClipper::is_inside(const Ear &ear, int32_t place) const {
  const FlatPoint &a = point(ear.a), &b = point(ear.b), &c = point(ear.c), &p = point(place);
  return sign_ * turn(a, b, p) >= -tolerance_ && sign_ * turn(b, c, p) >= -tolerance_ &&
         sign_ * turn(c, a, p) >= -tolerance_;
}

void EarClipper::examine(int32_t place) {
  is_ear_[place] = false;
  const Ear ear = ear_at(place);
  const FlatPoint &a = point(ear.a), &b = point(ear.b), &c = point(ear.c);
  if (!(sign_ * turn(a, b, c) > tolerance_)) return;

  const FlatRegion region =
      sign_ > 0 ? FlatRegion(a, b, c, tolerance_) : FlatRegion(c, b, a, tolerance_);
  const bool blocked = tree_.any(region, [&](size_t item) {
    const int32_t other = ring_[item];
    // Points are compared, not places, so the second appearance of a corner's own point does not
    // block the triangle.
    if (other == ring_[ear.a] || other == ring_[ear.b] || other == ring_[ear.c]) return false;
    if (!is_inside(ear, static_cast<int32_t>(item))) return false;
    // The first point found inside is enough. The place goes to the head of that point's list,
    // which cut() walks when the point goes.
    waiting_.push_back({place, waiting_for_[item]});
    waiting_for_[item] = static_cast<int32_t>(waiting_.size() - 1);
    return true;
  });
  if (blocked) return;
  is_ear_[place] = true;
  ears_.push(place);
}

void EarClipper::examine_all() {
  for (size_t place = 0; place < ring_.size(); ++place) {
    if (next_[place] >= 0) examine(static_cast<int32_t>(place));
  }
}

int32_t EarClipper::find_ear() {
  for (;;) {
    while (!ears_.empty()) {
      const int32_t place = ears_.top();
      ears_.pop();
      // Places stay in the queue when they stop being ears, so the flag decides.
      if (is_ear_[place]) return place;
    }
    // Fine or small outlines have corners that only exact arithmetic tells from straight ones.
    if (tolerance_ == 0) return -1;
    tolerance_ = 0;
    examine_all();
  }
}

void EarClipper::cut(const Ear &ear) {
  next_[ear.a] = ear.c;
  previous_[ear.c] = ear.a;
  next_[ear.b] = -1;
  is_ear_[ear.b] = false;
  tree_.remove(ear.b);
  // The two places whose triangles used the lost corner: in a ring 0 to 4 without 1, place 4 now
  // has (4, 0, 2) and place 0 has (0, 2, 3).
  examine(previous_[ear.a]);
  examine(ear.a);
  // Goes by index because examine() may add to the vector and move it.
  for (int32_t i = waiting_for_[ear.b]; i >= 0; i = waiting_[i].next) {
    const int32_t place = waiting_[i].place;
    if (next_[place] >= 0 && !is_ear_[place]) examine(place);
  }
}

bool EarClipper::clip(vec<Triangle> &triangles) {
  examine_all();
  int32_t first = 0;
  for (size_t left = ring_.size(); left > 3; --left) {
    const int32_t place = find_ear();
    if (place < 0) return false;
    const Ear ear = ear_at(place);
    emit(ear, triangles);
    cut(ear);
    // Keeps `first` on a place that is still in the ring, for the last triangle.
    if (ear.b == first) first = ear.c;
  }
  emit(ear_at(first), triangles);
  return true;
}

}  // namespace qv
