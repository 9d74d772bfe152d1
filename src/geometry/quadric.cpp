/*
 * Saves and loads the one block that four kinds of primitive share. A single field list,
 * quadric_fields(), serves both directions, so the number of a field and its member are paired in
 * one place. Reading fills a neutral QuadricData first, then lets its kind pick the class to
 * build; cones and cylinders both become a Cone.
 */
#include "geometry/quadric.h"
#include "core/choices.h"

#include "geometry/cone.h"
#include "geometry/disc.h"
#include "geometry/primitive_fields.h"
#include "geometry/sphere.h"

namespace qv {

namespace {

constexpr TokenCode kKinds[] = {{kw_cone, tok::CONE, 0},
                                {kw_cylinder, tok::CYLINDER, 1},
                                {kw_disc, tok::DISC, 2},
                                {kw_sphere, tok::SPHERE, 3}};

/// The axis along which two points are farthest apart; z where x and y tie.
Code dominant_axis(const QdVector &a, const QdVector &b) {
  // The comparisons are strict, so a tie for the greatest extent falls to z, as do coincident
  // points: extents of 3, 1 and 2 give x, but 2, 2 and 0 give z.
  const float x = std::abs(b.x - a.x), y = std::abs(b.y - a.y), z = std::abs(b.z - a.z);
  if (x > y && x > z) return tok::X_AXIS;
  return y > x && y > z ? tok::Y_AXIS : tok::Z_AXIS;
}

void quadric_fields(auto &f, auto &data) {
  f.code(0x8bd, data.kind, kKinds, tok::SPHERE);
  f.code(0x928, data.axis, kAxes, tok::X_AXIS);
  f.vertex(0x8b4, data.first_point);
  f.vertex(0x8b5, data.second_point);
  f.real(0x8b7, data.radius);
  f.real(0x8b8, data.second_radius);
  f.real(0x8b9, data.angle, 0, 360);
  f.flag(0x8ba, data.closed);
  f.flag(0x8bb, data.capped);
  f.flag(0x8bc, data.twist);
  f.number(0x867, data.u_subdivisions);
  f.number(0x868, data.v_subdivisions);
}

}  // namespace

void write_quadric(BdfWriter &file, const QuadricData &data,
                   const std::optional<BoundingBox> &box) {
  write_primitive_fields(file, kQuadricBlock, box, [&](auto &f) { quadric_fields(f, data); });
}

std::unique_ptr<Primitive> read_quadric(BdfReader &file, const char *caller) {
  QuadricData data;
  std::optional<BoundingBox> box;
  if (!read_primitive_fields(file, caller, kQuadricBlock, box,
                             [&](auto &f) { quadric_fields(f, data); })) {
    return nullptr;
  }
  std::unique_ptr<Primitive> primitive;
  switch (data.kind) {
    case tok::CONE:
    case tok::CYLINDER:
      // Zero marks an unknown axis. It has to be settled before the Cone is constructed from data.
      if (!data.axis) data.axis = dominant_axis(data.first_point, data.second_point);
      primitive = std::make_unique<Cone>(data);
      break;
    case tok::DISC:
      primitive = std::make_unique<Disc>(data);
      break;
    case tok::SPHERE:
      primitive = std::make_unique<Sphere>(data);
      break;
    default:
      return nullptr;
  }
  // QuadricData has no box, so the one read from the block is attached afterwards.
  primitive->bounding_box = box;
  return primitive;
}

}  // namespace qv
