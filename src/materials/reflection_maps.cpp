/*
 * Finds what a surface mirrors of a cube of six pictures, a sphere picture or a flat one, and adds
 * it to the highlights of a group of samples. The constructor of ReflectionMaps opens the maps
 * that are switched on. For cube and sphere, add() mirrors the eye's ray at the four corners of
 * each pixel, turns the directions into the map's space and passes them to sample(), where their
 * mean gives the place and their spread the size to filter. The flat picture needs no directions:
 * it is read at the sample's place in the rendered picture.
 */
#include "materials/reflection_maps.h"

#include <algorithm>
#include <cmath>

#include "core/report.h"

namespace qv {
namespace {

constexpr int kFaces = CubeMapSettings::kFaces;

// --- the cube ------------------------------------------------------------------------------------

/// In the order of a surface's faces.
enum Face { kFront, kBack, kLeft, kRight, kTop, kBottom };

/// Whole on either side, a cube of edge 1 around the origin.
constexpr float kHalf = 0.5f;

// Indexed by Face, like kFaceAxes, so the rows of both tables must keep the order of the enum.
constexpr QdVector kFaceNormals[kFaces] = {{0, 0, 1}, {0, 0, -1}, {-1, 0, 0},
                                           {1, 0, 0}, {0, 1, 0},  {0, -1, 0}};

/// How u and v of a face follow from a place on it.
struct FaceAxes {
  QdVector u, v;
};
// A place on a face has coordinates from -0.5 to 0.5 along these axes, and adding a half gives u
// and v. The direction (1, 0, 2) meets the front at (0.25, 0, 0.5), so u is -0.25 + 0.5 = 0.25 and
// v is 0.5.
constexpr FaceAxes kFaceAxes[kFaces] = {{{-1, 0, 0}, {0, 1, 0}}, {{1, 0, 0}, {0, 1, 0}},
                                        {{0, 0, -1}, {0, 1, 0}}, {{0, 0, 1}, {0, 1, 0}},
                                        {{1, 0, 0}, {0, 0, 1}},  {{1, 0, 0}, {0, 0, -1}}};

/// Sees to it that directions on an edge have one face, too.
LANE_FUNCTION Mask faces_of(const LaneVector &d) {
  const Lanes x = magnitude(d.x), y = magnitude(d.y), z = magnitude(d.z);
  const auto either =
      [](Lanes coordinate, int positive, int negative) __attribute__((always_inline)) {
    return coordinate > 0 ? Mask{} + positive : Mask{} + negative;
  };
  // Ties go from z to y and from y to x: (0, 1, 1) is on the top and (1, 1, 1) on the right. A
  // zero direction ends up on the left. face_of() must break ties in the same way, as
  // CubeMap::sample() picks the split lanes with this function and divides them with that one.
  const Mask on_z = (x < z) & (y < z), on_y = (x < y) & (z <= y);
  return on_z   ? either(d.z, kFront, kBack)
         : on_y ? either(d.y, kTop, kBottom)
                : either(d.x, kRight, kLeft);
}

int face_of(const QdVector &d) {
  const float x = std::abs(d.x), y = std::abs(d.y), z = std::abs(d.z);
  if (x < z && y < z) return d.z > 0 ? kFront : kBack;
  if (x < y && z <= y) return d.y > 0 ? kTop : kBottom;
  return d.x > 0 ? kRight : kLeft;
}

/// The last place that is still in a picture.
constexpr float kLast = 0.999999f;

// Places beyond an edge are pulled back onto it, and the upper limit stays just below 1.
float face_coordinate(const QdVector &place, const QdVector &axis) {
  return std::clamp(dot(place, axis) + kHalf, 0.0f, kLast);
}

/// A footprint as it lies on the faces of the cube.
class CubeFootprint {
 public:
  // Walks around the outline of the pixel, starting from the last corner so that the side from
  // corner 3 to corner 0 is looked at as well. The corners must therefore come in order around the
  // pixel.
  CubeFootprint(const PixelCorners &directions, int lane) {
    QdVector before = one_of(directions.back(), lane);
    add(before);
    for (const LaneVector &corner : directions) {
      const QdVector direction = one_of(corner, lane);
      const int from = face_of(before), to = face_of(direction);
      // Opposite faces, such as front and back, have no common edge. The way between them is then
      // split at the direction halfway, and each half is tried for a crossing of its own.
      if (from != to && !add_crossing(before, direction)) {
        QdVector middle = (before + direction) * kHalf;
        vector_normalize_length(middle);
        add_crossing(before, middle);
        add(middle);
        add_crossing(middle, direction);
      }
      add(direction);
      before = direction;
    }
  }

  bool touches(int face) const { return touched_[face]; }

  struct Share {
    float u, v;
    float size;
  };
  /// All places as the face has them, also those beyond its edges.
  Share share_of(int face) const {
    // The limits start the wrong way round, so the first place replaces both. Since places on
    // other faces are clamped to this face's edge, the size measures just the part that lies here:
    // coordinates of 0.9 and 1.2 give about 0.1, not 0.3.
    float low_u = 1, high_u = 0, low_v = 1, high_v = 0, u = 0, v = 0;
    for (int i = 0; i < count_; ++i) {
      const float here_u = face_coordinate(places_[i], kFaceAxes[face].u);
      const float here_v = face_coordinate(places_[i], kFaceAxes[face].v);
      low_u = std::min(low_u, here_u);
      high_u = std::max(high_u, here_u);
      low_v = std::min(low_v, here_v);
      high_v = std::max(high_v, here_v);
      u += here_u;
      v += here_v;
    }
    const auto count = static_cast<float>(count_);
    return {u / count, v / count, std::max(high_u - low_u, high_v - low_v)};
  }

 private:
  void add(const QdVector &direction) {
    const int face = face_of(direction);
    touched_[face] = true;
    // Scales the direction until it meets the plane of its face: (1, 0, 2) has distance 2, so it
    // is multiplied by 0.25. A zero direction becomes the origin instead of a division by zero.
    const float distance = std::abs(dot(direction, kFaceNormals[face]));
    places_[count_++] = distance > 0 ? direction * (kHalf / distance) : QdVector{};
  }

  /// Adds the place where the way between two directions crosses the edge of their faces; false
  /// when these have none in common.
  bool add_crossing(const QdVector &a, const QdVector &b) {
    const QdVector &from = kFaceNormals[face_of(a)], &to = kFaceNormals[face_of(b)];
    const QdVector edge = cross(from, to);
    if (dot(edge, edge) == 0) return false;
    // The edge runs through the point halfway between the two normals, along their cross product,
    // and is cut by the plane through the origin, a and b. For a = (1, 1, 2) on the front and b =
    // (2, 1, 1) on the right, the edge is (0, 1, 0), the plane's normal (-1, 3, -1) and the slope
    // 3, so the crossing is (0.5, 1/3, 0.5).
    const QdVector place = (from + to) * kHalf, plane = cross(a, b);
    const float slope = dot(plane, edge);
    // With a slope of 0 the plane runs along the edge and there is no single crossing; nothing is
    // added, but the faces still count as neighbours.
    if (slope != 0) places_[count_++] = place - edge * (dot(plane, place) / slope);
    return true;
  }

  // The starting corner, then for each of the four sides at most two crossings, a middle and the
  // corner at its end.
  static constexpr int kMostPlaces = 1 + 4 * 4;
  std::array<QdVector, kMostPlaces> places_;
  int count_ = 0;
  // Set by add() for corners and middles. Crossings lie between two faces and mark neither.
  bool touched_[kFaces] = {};
};

/// The parts of a group of footprints that fall on a face.
struct FaceShares {
  Lanes u = {}, v = {}, size = {}, weight = {};

  void set(int lane, const CubeFootprint::Share &share) {
    constexpr float kNegligible = 1e-6f;
    u[lane] = share.u;
    v[lane] = share.v;
    size[lane] = share.size;
    // The square of the size stands for the area on the face. Sizes of 0.3 and 0.1 weigh 0.09 and
    // 0.01, so the first face gives nine tenths of the colour.
    weight[lane] = share.size < kNegligible ? 0 : share.size * share.size;
  }
};

LANE_FUNCTION Lanes along(const LaneVector &v, const QdVector &axis) {
  return v.x * axis.x + v.y * axis.y + v.z * axis.z;
}

LANE_FUNCTION Lanes lesser(Lanes a, Lanes b) {
  return a < b ? a : b;
}
LANE_FUNCTION Lanes greater(Lanes a, Lanes b) {
  return a > b ? a : b;
}

/// The mean of values at the corners, and how far they reach.
struct CornerRange {
  Lanes mean, size;

  LANE_FUNCTION explicit CornerRange(const std::array<Lanes, 4> &x)
      : mean((x[0] + x[1] + x[2] + x[3]) * 0.25f),
        size(greater(greater(x[0], x[1]), greater(x[2], x[3])) -
             lesser(lesser(x[0], x[1]), lesser(x[2], x[3]))) {}
};

/// Footprints that lie on one face.
LANE_FUNCTION FaceShares shares_on(int face, const PixelCorners &directions) {
  std::array<Lanes, 4> u, v;
  for (int i = 0; i < 4; ++i) {
    // The same projection as in CubeFootprint::add(), but for all lanes at once. Lanes whose
    // directions belong to another face get meaningless values here, and the caller has to mask
    // them out.
    const Lanes scale = kHalf / magnitude(along(directions[i], kFaceNormals[face]));
    u[i] = along(directions[i], kFaceAxes[face].u) * scale + kHalf;
    v[i] = along(directions[i], kFaceAxes[face].v) * scale + kHalf;
  }
  const CornerRange across(u), up(v);
  return {at_most(across.mean, kLast), at_most(up.mean, kLast), greater(across.size, up.size),
          lanes(1)};
}

// --- the sphere ----------------------------------------------------------------------------------

/// Lets a footprint that crosses the seam of the longitudes go on past 1.
LANE_FUNCTION void close_seam(std::array<Lanes, 4> &u) {
  // Corners at 0.95, 0.95, 0.05 and 0.05 become 0.95, 0.95, 1.05 and 1.05: mean 1 and size 0.1.
  // Left alone they would give 0.5 and 0.9, a blur from the far side of the picture.
  const Lanes high = greater(greater(u[0], u[1]), greater(u[2], u[3]));
  for (Lanes &x : u) x = high - x > 0.5f ? x + 1 : x;
}

LANE_FUNCTION Lanes longitude(const LaneVector &d) {
  // One divided by two pi. The arc tangent then gives -0.5 to 0.5 turns, and the negative half is
  // moved up by one: z = -1 with x = 0 gives -0.25, hence 0.75.
  constexpr float kPerTurn = 0.159154943f;
  Lanes turns;
  for (int i = 0; i < kLanes; ++i) turns[i] = std::atan2(d.z[i], d.x[i]) * kPerTurn;
  return turns < 0 ? turns + 1 : turns;
}

// --- mirrors -------------------------------------------------------------------------------------

LANE_FUNCTION LaneVector normalised(const LaneVector &v) {
  // Keeps a zero vector at zero instead of dividing by nothing.
  constexpr float kShortest = 1e-20f;
  return v * (1 / at_least(square_root(dot(v, v)), kShortest));
}

/// Where the eye's ray leaves a mirror that shows the same side as one with the normal `middle`.
/// One that turns away lets it pass.
LANE_FUNCTION LaneVector mirrored(const LaneVector &ray, const LaneVector &normal,
                                  const LaneVector &middle) {
  const LaneVector i = normalised(ray), n = normalised(normal);
  const Lanes cosine = dot(n, i);
  // Signs alone are compared, so `middle` needs no unit length. Where a corner's normal faces the
  // other way than the middle one, the factor is 0 and the ray goes on unbent. Otherwise a ray (0,
  // 0, 1) on a normal (0, 0, -1) comes back as (0, 0, -1).
  const Mask turned_away = (cosine < 0) != (dot(middle, i) < 0);
  return i - n * (turned_away ? Lanes{} : 2 * cosine);
}

/// As row vectors, without the matrix's shift.
LANE_FUNCTION LaneVector turned(const LaneVector &v, const QdMatrix &matrix) {
  const auto &m = matrix.m;
  return {v.x * m[0][0] + v.y * m[1][0] + v.z * m[2][0],
          v.x * m[0][1] + v.y * m[1][1] + v.z * m[2][1],
          v.x * m[0][2] + v.y * m[1][2] + v.z * m[2][2]};
}

/// A colour map's share of a highlight, tinted as metals do.
LANE_FUNCTION void add_reflection(const LaneColour &colour, float strength, const LaneColour &tint,
                                  float metal, Mask active, LaneColour &highlight) {
  // Lanes outside the mask add nothing, and alpha gathers the strength. Metal goes from the plain
  // colour at 0 to the fully tinted one at 1: with metal 0.5 a tint of 0.4 multiplies by 0.7.
  const Lanes k = active ? lanes(strength) : Lanes{};
  highlight.r += k * colour.r * (tint.r * metal + (1 - metal));
  highlight.g += k * colour.g * (tint.g * metal + (1 - metal));
  highlight.b += k * colour.b * (tint.b * metal + (1 - metal));
  highlight.a += k;
}

std::optional<TextureSampler> make_mirror(const Surface &surface, const ImageMapping &mapping) {
  constexpr char kCaller[] = "Sample_Reflection_Map()";
  auto image = TextureSampler::make(mapping, kCaller);
  // An image that could not be had is passed on empty as well; a grey one is refused with a
  // warning.
  if (!image || !image->is_grey) return image;
  report(Severity::warning, "ERR_REFLECT_3CHAN", kCaller, surface.name);
  return {};
}

}  // namespace

std::optional<CubeMap> CubeMap::make(const Faces &faces) {
  CubeMap map;
  bool has_image = false;
  for (int i = 0; i < kFaces; ++i) {
    // A face without a picture stays empty and is skipped in sample(), but a picture that can't be
    // had gives up the whole cube.
    if (!faces[i].image) continue;
    map.faces_[i] = TextureSampler::make(faces[i], "Sample_Cubical_Environment_Map()");
    if (!map.faces_[i]) return {};
    has_image = true;
  }
  if (!has_image) return {};
  return map;
}

VECTORISED void CubeMap::sample(const PixelCorners &directions, const Mask &active,
                                LaneColour &out) const {
  // Most footprints lie on one face.
  const Mask face = faces_of(directions[0]);
  // Lanes whose four corners share a face are done together below; the others go through
  // CubeFootprint one by one.
  Mask whole = active;
  for (int i = 1; i < 4; ++i) whole &= faces_of(directions[i]) == face;
  const Mask split = active & ~whole;

  std::array<FaceShares, kFaces> shares = {};
  std::array<Mask, kFaces> touched = {};
  for (int i = 0; i < kLanes; ++i) {
    if (!split[i]) continue;
    const CubeFootprint footprint(directions, i);
    for (int k = 0; k < kFaces; ++k) {
      if (!footprint.touches(k)) continue;
      // All bits set, which is what a true lane looks like in a mask.
      touched[k][i] = -1;
      shares[k].set(i, footprint.share_of(k));
    }
  }

  LaneColour sum = {};
  Lanes weight = {};
  for (int k = 0; k < kFaces; ++k) {
    const Mask here = whole & (face == k);
    const Mask wanted = here | touched[k];
    // A face without a picture adds no weight either, so the remaining faces make up the full
    // colour rather than a darkened one.
    if (!faces_[k] || !any(wanted)) continue;
    FaceShares share = shares[k];
    if (any(here)) {
      const FaceShares alone = shares_on(k, directions);
      // A lane is either whole or split, never both, so this keeps the shares that split lanes got
      // above.
      share = {here ? alone.u : share.u, here ? alone.v : share.v, here ? alone.size : share.size,
               here ? alone.weight : share.weight};
    }
    LaneColour colour;
    sample_texture_image(*faces_[k], share.u, share.v, share.size, wanted, colour);
    const Lanes part = wanted ? share.weight : Lanes{};
    sum.r += part * colour.r;
    sum.g += part * colour.g;
    sum.b += part * colour.b;
    weight += part;
  }
  // Lanes that found no picture, or too little area, come out black.
  const Lanes scale = weight > 1e-10f ? 1 / weight : Lanes{};
  out = {sum.r * scale, sum.g * scale, sum.b * scale, lanes(1)};
}

std::optional<SphereMap> SphereMap::make(const SphereMapSettings &map) {
  // The texture is read without a check, so the map must have one. The result also keeps a pointer
  // to `map`, which has to outlive it.
  auto image = TextureSampler::make(map.texture->mapping, "Sample_Environment_Map()");
  if (!image) return {};
  SphereMap result;
  result.map_ = &map;
  result.image_ = *image;
  // Next to a pole there is nothing of the other one.
  if (map.v_offset == 0 && map.v_scale == 1) result.image_.wrap_v = false;
  return result;
}

VECTORISED void SphereMap::sample(const PixelCorners &directions, const Mask &active,
                                  LaneColour &out, Mask &covered) const {
  std::array<Lanes, 4> u, v;
  for (int i = 0; i < 4; ++i) {
    u[i] = longitude(directions[i]);
    // Goes by height, not by angle: for unit directions y from -1 to 1 becomes 0 to 1. Staying
    // below 1 keeps the upper pole inside the test for `covered`.
    v[i] = at_most(at_least((directions[i].y + 1) * 0.5f, 0), kLast);
  }
  close_seam(u);
  const CornerRange across(u), up(v);
  // Takes back what close_seam() added; the mean stays below 2, so one step is enough.
  const Lanes longitude = across.mean >= 1 ? across.mean - 1 : across.mean;
  const Lanes place_u = (longitude - map_->u_offset) * map_->u_scale;
  const Lanes place_v = (up.mean - map_->v_offset) * map_->v_scale;
  covered = active;
  // With an offset of 0.25 and a scale of 2, longitude 0.8 lands at 1.1, outside a picture that
  // doesn't repeat.
  if (!image_.wrap_u) covered &= (place_u >= 0) & (place_u < 1);
  if (!image_.wrap_v) covered &= (place_v >= 0) & (place_v < 1);
  // Leaves `out` as it came, so the caller has to give it a value first.
  if (!any(covered)) return;
  const Lanes size =
      greater(across.size * std::abs(map_->u_scale), up.size * std::abs(map_->v_scale));
  sample_texture_image(image_, place_u, place_v, size, covered, out);
}

ReflectionMaps::ReflectionMaps(const Surface &surface, const QdMatrix &eye_to_world,
                               bool perspective, const Automatic &automatic)
    : surface_(surface),
      perspective_(perspective),
      eye_to_world_(eye_to_world),
      eye_to_sphere_(eye_to_world) {
  constexpr float kLeast = 1e-6f;
  if (const auto &map = surface.cubical_map; map && map->enabled && map->reflection > kLeast) {
    // An automatic map uses what was rendered for the instance; while that is null, the map stays
    // off.
    const CubeMap::Faces *faces = map->automatic ? automatic.cube : &map->faces;
    if (faces) cube_ = CubeMap::make(*faces);
  }
  if (const auto &map = surface.spherical_map; map && map->is_active()) {
    sphere_ = SphereMap::make(*map);
    if (map->rotation) matrix_postmultiply(eye_to_sphere_, *map->rotation);
  }
  if (const auto &map = surface.reflect_map; map && map->enabled && map->reflection > 0) {
    const ImageMapping *mapping = map->automatic ? automatic.mirror : &map->mapping;
    if (mapping) mirror_ = make_mirror(surface, *mapping);
  }
}

VECTORISED void ReflectionMaps::add(const SampleLanes &samples, const SurfaceSpread &spread,
                                    const PicturePlace &place, const Mask &active,
                                    LaneColour &highlight) const {
  const float metal = surface_.phong_metal;
  const auto &values = samples.values;
  if (cube_ || sphere_) {
    // In order around the pixel, as CubeFootprint needs them.
    constexpr float kCorners[4][2] = {{-0.5f, -0.5f}, {0.5f, -0.5f}, {0.5f, 0.5f}, {-0.5f, 0.5f}};
    PixelCorners directions;
    for (int i = 0; i < 4; ++i) {
      const Lanes x = lanes(kCorners[i][0]), y = lanes(kCorners[i][1]);
      // In eye space the eye is the origin, so a point is its own ray; without perspective all
      // rays run along z.
      const LaneVector ray = perspective_
                                 ? samples.point + spread.point_dx * x + spread.point_dy * y
                                 : lanes(QdVector{0, 0, 1});
      directions[i] = mirrored(ray, samples.normal + spread.normal_dx * x + spread.normal_dy * y,
                               samples.normal);
    }
    const auto turn_all = [&](const QdMatrix &matrix) __attribute__((always_inline)) {
      PixelCorners result;
      for (int i = 0; i < 4; ++i) result[i] = turned(directions[i], matrix);
      return result;
    };
    if (cube_) {
      LaneColour colour;
      cube_->sample(turn_all(eye_to_world_), active, colour);
      add_reflection(colour, surface_.cubical_map->reflection, values.specular_colour, metal,
                     active, highlight);
    }
    if (sphere_) {
      LaneColour colour = {};
      Mask covered;
      // Uses `covered` instead of `active` afterwards, so places beside the picture add neither
      // colour nor alpha.
      sphere_->sample(turn_all(eye_to_sphere_), active, colour, covered);
      add_reflection(colour, surface_.spherical_map->reflection, values.specular_colour, metal,
                     covered, highlight);
    }
  }
  if (mirror_) {
    LaneColour colour;
    sample_texture_image(*mirror_, place.u, place.v, lanes(place.pixel_size), active, colour);
    add_reflection(colour, surface_.reflect_map->reflection, values.diffuse_colour, metal, active,
                   highlight);
  }
}

}  // namespace qv
