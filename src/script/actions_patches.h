// Actions that define curved surfaces: patches, and bodies that a contour makes.
#pragma once

#include "geometry/gencyl.h"
#include "geometry/nurb.h"
#include "geometry/patch.h"
#include "geometry/revolve.h"
#include "script/actions_objects.h"

namespace qv {

// --- patches -------------------------------------------------------------------------------------

struct PatchBasis : Draft {
  Code type = tok::BEZIER;
  std::optional<float> bias, tension;
};

void set_points(PatchDirection &direction, int32_t points);
/// The basis that has just been read. What its type does not take is reported.
SplineBasis complete_basis(Interpreter &script);
void check_patch(Interpreter &script, int32_t u_subdivisions, int32_t v_subdivisions);
void end_patch(Interpreter &script);

// --- NURB patches --------------------------------------------------------------------------------

struct KnotList : Draft {
  Code direction;
};

void set_size(NurbDirection &direction, int32_t points, int32_t order);
void set_range(NurbDirection &direction, float minimum, float maximum);
void begin_knots(Interpreter &script, Code direction);
void add_knot(Interpreter &script, float knot);
void set_nurb_texture(Interpreter &script, const NumberList &corners);
void add_control_point(Interpreter &script, const QdVector &point);
/// The fourth number is the point's weight.
void add_control_point(Interpreter &script, const QvRgba &point);

// --- bodies of a contour -------------------------------------------------------------------------

struct CurveSettings : Draft {
  SplineBasis basis;  ///< of the list being read
  Code list = 0;      ///< of a generalized cylinder
  int rotations = 0;  ///< those given by one number; only they must match the path
};

template <class T>
void begin_curve(Interpreter &script) {
  begin_primitive<T>(script);
  begin_settings<CurveSettings>(script);
}
void end_revolve(Interpreter &script, int32_t path_subdivisions, int32_t contour_subdivisions);

void set_offset(Gencyl &gencyl, NumberPair offset);
void begin_gencyl_list(Interpreter &script, Code kind);
void end_gencyl_list(Interpreter &script);
void add_gencyl_point(Interpreter &script, const QdVector &point);
void add_gencyl_pair(Interpreter &script, NumberPair pair);
void add_gencyl_angle(Interpreter &script, float angle);
void add_gencyl_colour(Interpreter &script, const QvRgba &colour);
void end_gencyl(Interpreter &script, int32_t path_subdivisions, int32_t contour_subdivisions);

// --- forms that make nothing ---------------------------------------------------------------------

struct SweptPath : Draft {
  bool begun = false;  ///< it has a first knot
};

void check_bezier_surface(Name name);
void check_up_vector(const QdVector &up);
void check_path_transform(Interpreter &script);

}  // namespace qv
