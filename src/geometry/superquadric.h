// The superquadric: an ellipsoid or a torus between round, square and star-shaped, about the y axis
// and the origin.
#pragma once

#include "core/args.h"
#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

struct Superquadric : Primitive {
  Superquadric() : Primitive(tok::SUPERQUADRIC) {}

  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;

  /// Part of the way around the axis, or up the surface, from 0 to 1.
  struct Range {
    float minimum = 0, maximum = 1;

    bool starts_full() const { return minimum <= 1e-6f; }
    bool ends_full() const { return maximum >= 0.999999f; }
    bool is_full() const { return starts_full() && ends_full(); }
  };

  Code model = tok::ELLIPSOID;  ///< or TOROID
  // 1 is round, smaller is more square, 2 has straight edges, more is pinched.
  float e1 = 1;  ///< from pole to pole, or around the tube
  float e2 = 1;  ///< around the axis
  QdVector scale = {1, 1, 1};
  float radius = 1;  ///< of a torus, from the axis to the middle of the tube
  float twist = 0;   ///< about the axis, from bottom to top, in degrees
  float taper = 0;  ///< the width at the top, when it grows from nothing at the bottom; 0: no taper
  Range u, v;       ///< around the axis; from bottom to top, or around the tube
  bool closed = false;          ///< cuts of partial ranges have faces
  int16_t u_subdivisions = -1;  ///< below 1: those of the scene
  int16_t v_subdivisions = -1;
};

/// x to the power e with the sign of x. It tells neither x from 0 nor e from 0 below 1e-6: 0 has
/// the power 0 then, and the power 0 is 1.
double sq_signed_power(double x, double e);

/// Adds a superquadric to the object being defined. What is out of range is reported and takes its
/// default.
void alloc_superquadric(std::unique_ptr<Superquadric> superquadric);

bool define_superquadric(Args &args);

inline constexpr uint16_t kSuperquadricBlock = 0x42a;
std::unique_ptr<Primitive> read_superquadric(BdfReader &file, const char *caller);

}  // namespace qv
