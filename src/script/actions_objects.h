// Actions that define master objects and their simple primitives:
//
//   DISC { begin_primitive<Disc>(script); } '(' disc_settings ')' ';' {
//       alloc_disc(take_primitive<Disc>(script));
//     }
//   disc_setting: ... | TWIST '=' on_off { primitive<Disc>(script).twist = $3; }
#pragma once

#include "geometry/box.h"
#include "geometry/cone.h"
#include "geometry/disc.h"
#include "geometry/line.h"
#include "geometry/polygon.h"
#include "geometry/rectangle.h"
#include "geometry/sphere.h"
#include "geometry/superquadric.h"
#include "script/interpreter.h"

namespace qv {

struct ObjectDraft : Draft {
  std::optional<QdMatrix> transform;     ///< of the next primitive
  size_t placed = 0;                     ///< primitives that have got theirs
  std::unique_ptr<Primitive> primitive;  ///< in the making
  std::unique_ptr<Draft> settings;       ///< what it needs besides its record
};

void begin_object(Interpreter &script, Name name);
void end_object(Interpreter &script);

/// The transform that waits for the next primitive.
QdMatrix &next_transform(Interpreter &script);
void switch_surface(Interpreter &script, Name name);
/// Gives the waiting transform to the primitive that has just been read. When it was refused, the
/// transform goes with it.
void place_primitive(Interpreter &script);

template <class T, class... Args>
T &begin_primitive(Interpreter &script, Args &&...args) {
  auto primitive = std::make_unique<T>(std::forward<Args>(args)...);
  T &begun = *primitive;
  script.draft<ObjectDraft>().primitive = std::move(primitive);
  return begun;
}
template <class T>
T &primitive(Interpreter &script) {
  return static_cast<T &>(*script.draft<ObjectDraft>().primitive);
}
template <class T>
std::unique_ptr<T> take_primitive(Interpreter &script) {
  return std::unique_ptr<T>(static_cast<T *>(script.draft<ObjectDraft>().primitive.release()));
}

template <class T>
T &begin_settings(Interpreter &script) {
  auto settings = std::make_unique<T>();
  T &begun = *settings;
  script.draft<ObjectDraft>().settings = std::move(settings);
  return begun;
}
template <class T>
T &settings(Interpreter &script) {
  return static_cast<T &>(*script.draft<ObjectDraft>().settings);
}

/// Degrees; more than a full turn is reported and becomes 0.
float check_spin(float angle);

struct ConeSettings : Draft {
  float length = 1;
};
void begin_cone(Interpreter &script, Code kind);
void end_cone(Interpreter &script);
void end_superquadric(Interpreter &script);
void end_polygon(Interpreter &script);

}  // namespace qv
