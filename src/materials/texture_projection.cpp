/*
 * Turns the points of a projection into axes and lengths, and with these gives the vertices of
 * polygons their texture coordinates. The axes have to be derived before a projector is made,
 * because its constructor copies them. For each polygon the vertices go into the projection's
 * space and through a plane, sphere or cylinder formula. A second pass then repairs what single
 * vertices can't show: u jumping at the seam of round shapes, and planes seen edge-on.
 */
#include "materials/texture_projection.h"

#include "core/memory.h"
#include "core/report.h"

namespace qv {
namespace {

constexpr float kShortest = 1e-6f;
constexpr float kPerHalfTurn = 0.3183098f, kPerTurn = 0.159154937f;

// The result refers to an argument or a constant, so it must be copied if it is to outlast them,
// as the projector does.
const QdMatrix &matrix_to_space(Code space, const Instance &instance, const QdMatrix &to_world) {
  switch (space) {
    case tok::OBJECT:
      return instance.master ? instance.master->matrix : kIdentity;
    case tok::INSTANCE:
      return instance.matrix;
    case tok::WORLD:
      return to_world;
    default:
      return kIdentity;
  }
}

/// A scene file may hold a length that can't be divided by.
float usable(float length) {
  // NaN fails the comparison too and becomes 1.
  return length > kShortest ? length : 1;
}

/// 0 to 1 around the v axis, from the u axis on.
float turn(const QdVector &place, const QdVector &u, const QdVector &w) {
  // The u axis itself gives 0, -w gives 0.25, -u gives 0.5. At +w the angle is a quarter turn
  // below zero, -0.25, which becomes 0.75.
  const float part = std::atan2(-dot(place, w), dot(place, u)) * kPerTurn;
  return part < 0 ? part + 1 : part;
}

QdVector direction_or(QdVector v, const QdVector &otherwise) {
  return vector_normalize_length(v) < 0 ? otherwise : v;
}

// --- polygons across the seam, where u goes from 1 to 0 ------------------------------------------

/// The vertex before a step from one half of the turn into the other; -1 when all are in one.
int find_seam(std::span<const QdVector> uv) {
  const int n = static_cast<int>(uv.size());
  const auto differ = [&](int a, int b) { return (uv[a].x < 0.5f) != (uv[b].x < 0.5f); };
  for (int i = 1; i < n; ++i) {
    // The edge that closes the polygon is tested before the last inner one. With u of 0.1, 0.2,
    // 0.9 the start is therefore vertex 2, just before the step from 0.9 to 0.1.
    if (i == n - 1 && differ(n - 1, 0)) return n - 1;
    if (differ(i - 1, i)) return i - 1;
  }
  return -1;
}

/// Lets u go on beyond 1 on the far side of the seam.
void unwrap_seam(std::span<QdVector> uv) {
  const int n = static_cast<int>(uv.size()), start = find_seam(uv);
  if (start < 0) return;
  // A step crosses the seam when the way through it is shorter than half a turn: 0.9 to 0.1 is 0.2
  // that way, but 0.6 to 0.4 would be 0.8 and is left alone.
  const auto is_near = [](float low, float high) { return 1 - std::min(high, 1.0f) + low < 0.5f; };
  float shift = 0;
  for (int j = start; j < start + n; ++j) {
    float &u = uv[j % n].x;
    const float next = uv[(j + 1) % n].x;
    if (u < 0.5f && next >= 0.5f) {
      if (!is_near(u, next)) continue;
      u += 1;
      shift = 0;
    } else if (u >= 0.5f && next < 0.5f) {
      // The vertices that follow on the low side get 1 added, until the step back resets the
      // shift. So 0.9, 0.1, 0.2 becomes 0.9, 1.1, 1.2.
      if (is_near(next, u)) shift = 1;
    } else {
      u += shift;
    }
  }
}

/// A vertex on the axis has no u, which is NaN then. It takes the mean of the others.
void complete_turns(std::span<QdVector> uv) {
  vec<QdVector> others;
  for (const QdVector &value : uv) {
    if (!std::isnan(value.x)) others.push_back(value);
  }
  // The mean is taken after unwrapping: 0.9 and 0.1 become 0.9 and 1.1 with mean 1, while the
  // plain mean of 0.5 would lie on the opposite side.
  unwrap_seam(others);
  float sum = 0;
  for (const QdVector &value : others) sum += value.x;
  const float mean = others.empty() ? 0 : sum / static_cast<float>(others.size());
  auto other = others.begin();
  // `others` has kept the order of the vertices, so one iterator hands the values back. If every
  // vertex is on the axis, all get 0.
  for (QdVector &value : uv) value.x = std::isnan(value.x) ? mean : (other++)->x;
}

// --- polygons that a plane sees edge-on ----------------------------------------------------------

constexpr float kFlat = 1e-5f;

bool is_flat(std::span<const QdVector> uv, float QdVector::*axis) {
  return std::ranges::none_of(
      uv, [&](const QdVector &value) { return std::abs(value.*axis - uv.back().*axis) > kFlat; });
}

/// The largest difference to the last value, 0 where all are flat.
float width_of(std::span<const QdVector> uv, float QdVector::*axis) {
  float width = 0;
  for (const QdVector &value : uv) {
    width = std::max(width, std::abs(value.*axis - uv.back().*axis));
  }
  return width > kFlat ? width : 0;
}

/// Lays a flat coordinate across the polygon, as wide as the other one.
void widen(std::span<QdVector> uv, float QdVector::*axis, float QdVector::*other, float width) {
  // Where the other coordinate runs 0, 0, 1, 1 and the width is 1, the flat one becomes 0, 1, 1,
  // 0, a full square.
  const bool beside = std::abs(uv[1].*other - uv[0].*other) < 0.0001f;
  uv[1].*axis = beside ? width : 0;
  for (size_t i = 2; i + 1 < uv.size(); ++i) uv[i].*axis = width;
  // This comes last because with two vertices `uv[1]` is also the back one and must end at 0.
  uv.front().*axis = uv.back().*axis = 0;
}

void widen_flat(std::span<QdVector> uv) {
  if (uv.size() < 2) return;
  const bool flat_u = is_flat(uv, &QdVector::x), flat_v = is_flat(uv, &QdVector::y);
  if (!flat_u && !flat_v) return;
  // Both sizes are measured before either coordinate is overwritten. When both are flat the sizes
  // are 0, and so are all coordinates.
  const float width = width_of(uv, &QdVector::x), height = width_of(uv, &QdVector::y);
  if (flat_u) widen(uv, &QdVector::x, &QdVector::y, height);
  if (flat_v) widen(uv, &QdVector::y, &QdVector::x, width);
}

}  // namespace

ProjectionAxes find_projection_axes(TextureProjection &p, const char *caller) {
  p.u_length = vector_direction_distance(p.upoint, p.origin, p.u_axis);
  p.v_length = vector_direction_distance(p.vpoint, p.origin, p.v_axis);
  bool has_lengths = p.u_length > kShortest && p.v_length > kShortest;
  if (p.model == tok::BOX) {
    p.w_length = vector_direction_distance(p.wpoint, p.origin, p.w_axis);
    has_lengths = has_lengths && p.w_length > kShortest;
  }
  // For a box this replaces the direction found from `wpoint`, which contributes just its length;
  // w stands at right angles to u and v.
  if (p.model != tok::ORTHOGRAPHIC) {
    p.w_axis = cross(p.u_axis, p.v_axis);
    const float length = vector_normalize_length(p.w_axis);
    if (length < 0) {
      report(Severity::error, "ERR_BAD_TXTRP_AXES2", caller);
      return ProjectionAxes::no_plane;
    }
    has_lengths = has_lengths && length > kShortest;
  }
  if (has_lengths) return ProjectionAxes::good;
  report(Severity::error, "ERR_BAD_TXTRPARAM_AXES", caller);
  return ProjectionAxes::no_length;
}

// A disabled projection on the instance doesn't hide an enabled one on its master.
const TextureProjection *active_projection(const Instance &instance) {
  for (const HierarchyNode *node : {static_cast<const HierarchyNode *>(&instance),
                                    static_cast<const HierarchyNode *>(instance.master)}) {
    if (node && node->projection && node->projection->enabled) return node->projection.get();
  }
  return nullptr;
}

TextureProjector::TextureProjector(const TextureProjection &p, const Instance &instance,
                                   const QdMatrix &primitive_to_world)
    : model_(p.model),
      axes_{p.origin,           p.u_axis,           p.v_axis,          p.w_axis,
            usable(p.u_length), usable(p.v_length), usable(p.w_length)},
      to_space_(matrix_to_space(p.coord_system, instance, primitive_to_world)) {
  // Only `box_face` reads the inverse, so it stays unset for the other models.
  if (model_ == tok::BOX) matrix_invert(to_space_, normal_to_space_);
}

/// The axes of the side of the box that the polygon looks to.
TextureProjector::Axes TextureProjector::box_face(const QvPipePoly &poly) const {
  QdVector normal;
  if (poly.plane_normal) {
    normal = *poly.plane_normal;
  } else {
    polygon_normal_newell({poly.vertices, static_cast<size_t>(poly.num_vertices)}, normal);
  }
  // Normals need the inverse matrix to stay perpendicular to the polygon when the scaling is
  // uneven.
  normal = transform_vector(normal, normal_to_space_);

  const auto &[origin, u, v, w, u_length, v_length, w_length] = axes_;
  const float along_u = dot(normal, u), along_v = dot(normal, v), along_w = dot(normal, w);
  const float most = std::max({std::abs(along_u), std::abs(along_v), std::abs(along_w)});
  const QdVector to_u = u * u_length, to_v = v * v_length, to_w = w * w_length;
  // The exact comparison holds because `most` is one of these three values. Ties go to u, then to
  // v.
  if (std::abs(along_u) == most) {
    // The origin moves to the corner where the side's coordinates start. For this side u runs
    // along -w: the corner at the full w length gives 0 and the one without w gives 1. `on_plane`
    // doesn't read the w members, so they are passed on unchanged.
    if (along_u > 0) return {origin + to_u + to_w, -w, v, w, w_length, v_length, w_length};
    return {origin, w, v, w, w_length, v_length, w_length};
  }
  if (std::abs(along_v) == most) {
    if (along_v > 0) return {origin + to_w + to_v, u, -w, w, u_length, w_length, w_length};
    return {origin + to_u + to_w, -u, -w, w, u_length, w_length, w_length};
  }
  if (along_w > 0) return axes_;
  return {origin + to_u, -u, v, w, u_length, v_length, w_length};
}

inline TextureProjector::Projected TextureProjector::on_plane(const Axes &axes,
                                                              const QdVector &place) {
  return {dot(place, axes.u) / axes.u_length, dot(place, axes.v) / axes.v_length, axes.u, axes.v};
}

TextureProjector::Projected TextureProjector::on_sphere(const Axes &axes, const QdVector &place) {
  QdVector direction = place;
  Projected result = {0, 0.5f, {}, {}};
  if (vector_normalize_length(direction) >= 0) {
    result.u = turn(direction, axes.u, axes.w);
    // Along the v axis this is 1, at the equator 0.5 and at the far pole 0. Rounding can push the
    // dot product just beyond 1, where acos would give NaN, hence the clamp.
    result.v = 1 - std::acos(std::clamp(dot(direction, axes.v), -1.0f, 1.0f)) * kPerHalfTurn;
  }
  // At the poles the cross product vanishes, and the u axis stands in.
  result.tangent_u = direction_or(cross(axes.v, direction), axes.u);
  result.tangent_v = cross(direction, result.tangent_u);
  return result;
}

TextureProjector::Projected TextureProjector::on_cylinder(const Axes &axes, const QdVector &place) {
  return {turn(place, axes.u, axes.w), dot(place, axes.v) / axes.v_length,
          direction_or(cross(axes.v, place), axes.u), axes.v};
}

void TextureProjector::project(QvPipePoly &poly, bool tangents) const {
  const std::span<QdVector> uv(poly.texcoords, poly.num_vertices);
  const Axes axes = model_ == tok::BOX ? box_face(poly) : axes_;
  const auto place_of = [&](size_t i) {
    return xyz(transform_point(poly.vertices[i], to_space_)) - axes.origin;
  };
  const auto place_all = [&](auto project) {
    for (size_t i = 0; i < uv.size(); ++i) {
      const QdVector place = place_of(i);
      const Projected projected = project(axes, place);
      uv[i].x = projected.u;
      uv[i].y = projected.v;
      if (!tangents) continue;
      // They are directions of growth, which go back to the vertices' space as normals do.
      poly.tangents_u[i] = vector_to_point(transform_vector(projected.tangent_u, to_space_));
      poly.tangents_v[i] = vector_to_point(transform_vector(projected.tangent_v, to_space_));
    }
  };
  const auto go_round = [&] {
    const auto squared_radius = [&](size_t i) {
      const QdVector place = place_of(i);
      const float x = dot(place, axes.u), z = dot(place, axes.w);
      return x * x + z * z;
    };
    float least = INFINITY, most = 0;
    for (size_t i = 0; i < uv.size(); ++i) {
      const float squared = squared_radius(i);
      least = std::min(least, squared);
      most = std::max(most, squared);
    }
    constexpr float kOnAxis = 1e-8f;  // in parts of the farthest vertex's
    // The limit applies to squares, so a vertex counts as on the axis within 1/10000 of the
    // largest radius. When all lie on it both values are 0, the test fails, and they are completed
    // below.
    if (least > kOnAxis * most) return unwrap_seam(uv);
    for (size_t i = 0; i < uv.size(); ++i) {
      // NaN is a mark for `complete_turns`, which replaces each one, so none is left in the
      // polygon.
      if (squared_radius(i) <= kOnAxis * most) uv[i].x = NAN;
    }
    complete_turns(uv);
  };
  // The functions are told apart by their types, so that each loop has its own inside.
  if (model_ == tok::SPHERICAL) {
    place_all([](auto &...p) { return on_sphere(p...); });
    go_round();
  } else if (model_ == tok::CYLINDRICAL) {
    place_all([](auto &...p) { return on_cylinder(p...); });
    go_round();
  } else {
    place_all([](auto &...p) { return on_plane(p...); });
    widen_flat(uv);
  }
  poly.has_uv = 1;
  if (tangents) poly.has_tangents = 1;
}

}  // namespace qv
