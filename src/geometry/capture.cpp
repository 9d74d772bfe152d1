/*
 * Turns the polygons that a primitive renders into the channels, sizes and surfaces of one mesh.
 * Each polygon is first read into corners_, without repeated corners and in world space if that is
 * wanted, and then stored whole, cut into a fan, or given to a tessellator when it is concave or
 * has holes. A polygon with holes spans several calls, and its contours gather in contours_ until
 * the last has come. Values pile up unshared until the mesh is taken out, when welding merges them
 * and the capture starts anew.
 */
#include "geometry/capture.h"

#include "geometry/mesh_operations.h"
#include "geometry/mesh_search.h"

namespace qv {

namespace {

// Indexed by channel id, so the entries must keep the order of the ids. Normals are filled in by a
// function of their own and take nothing from here.
constexpr QdVector kDefaults[kMeshChannels] = {
    {}, {}, {1, 1, 1}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {},
};

/// Stands for the colour of polygons that have none of their own, where the surface's is not
/// wanted.
constexpr QvRgba kNoColour = {-1, -1, -1, 1};

// Red alone decides: a colour with red at -1 counts as none, whatever its green and blue.
bool has_colour(const QvRgba &colour) {
  return colour.r != kNoColour.r;
}

/// Small meshes would lose their shape to the tolerance that others are welded with. Below the
/// least one nothing is welded.
float weld_tolerance(const Mesh &mesh) {
  constexpr float kTolerance = 1e-4f, kLeastTolerance = 1e-6f;
  const auto box = vertex_bounds(mesh);
  if (!box) return kTolerance;
  const QdVector extent = box->maximum - box->minimum;
  const float size = std::max({extent.x, extent.y, extent.z});
  // A ten-thousandth of the longest side, within limits: a mesh 0.5 across gets 0.00005, one 20
  // across stays at 0.0001, and one 0.001 across would get 0.0000001 but is raised to 0.000001.
  return std::clamp(kTolerance * size, kLeastTolerance, kTolerance);
}

}  // namespace

QdVector place_in_world(MeshChannelId id, const QdVector &value, const QdMatrix &to_world,
                        const QdMatrix &inverse) {
  if (id == kVertices) return transform_position(value, to_world);
  // Normals need the inverse to stay perpendicular under uneven scales: with x doubled, the
  // tangent (1, 1, 0) becomes (2, 1, 0) and the normal (1, -1, 0) becomes (0.5, -1, 0). Tangents
  // go through the matrix itself, with a fourth component of 0 that keeps the translation out.
  QdVector direction = id == kNormals
                           ? transform_vector(value, inverse)
                           : xyz(transform_point({value.x, value.y, value.z, 0}, to_world));
  vector_normalize_length(direction);
  return direction;
}

bool mirrors(const QdMatrix &matrix) {
  QdMatrix adjoint;
  // A negative determinant means an odd number of mirrored axes; two of them cancel out.
  return matrix_adjoint_det(matrix, adjoint) < 0;
}

PolygonCapture::PolygonCapture(CaptureOptions options) : options_(std::move(options)) {
  wants_ = collecting_wants(options_.textures, options_.tangents);
}

void PolygonCapture::add(Primitive &primitive, const QdMatrix &to_world) {
  to_world_ = to_world;
  // An outline still waiting for its holes must not take in contours of the next primitive.
  contours_.reset();
  inherited_ = surface();
  primitive.render(*this);
  // The primitive may have set surfaces of its own while it rendered; the next one starts again
  // from the caller's.
  if (inherited_) set_surface(*inherited_);
}

Surface &PolygonCapture::inherited_surface() const {
  return inherited_ ? *inherited_ : PolygonSink::inherited_surface();
}

void PolygonCapture::surface_changed() {
  // Leaves the marker where the surface's colour would be, so that read_corners() can tell
  // polygons without a colour.
  if (options_.own_colours_only) wants_.colour = kNoColour;
}

bool PolygonCapture::polygon(QvPipePoly &poly) {
  capture_polygon(poly);
  return true;
}

void PolygonCapture::capture_polygon(QvPipePoly &poly) {
  // Has to come before the corners are read, since they copy the texture coordinates, and works on
  // positions that are not yet transformed.
  if (options_.project_texture_coords) options_.project_texture_coords(poly, to_world_);
  read_corners(poly);
  if (poly.is_hole || poly.hole_vertex_count > 0) {
    add_contour(poly);
    return;
  }
  const size_t size = corners_.size();
  if (size < 3) return;
  // The costly test for concavity comes last, and only where its answer matters: a fan around a
  // corner of a concave polygon would cover area outside it.
  if ((is_cut(size) || options_.tessellate_concave) && is_concave()) {
    Contours contours;
    feed(contours, corners_);
    capture_tessellate_polygon(contours);
  } else {
    add_whole(corners_);
  }
}

bool PolygonCapture::is_cut(size_t size) const {
  // The limit on corners holds whatever the options say, as sizes are stored in 16 bits.
  return options_.triangulate_all || (options_.triangulate_over_4 && size > 4) ||
         size > kMaxCorners;
}

/// As it is, or as a fan of triangles.
void PolygonCapture::add_whole(std::span<const Corner> corners) {
  if (!is_cut(corners.size())) {
    for (const Corner &corner : corners) capture_add_vertex(corner);
    end_polygon(corners.size());
    return;
  }
  // Five corners give the triangles 0 1 2, 0 2 3 and 0 3 4.
  for (size_t i = 2; i < corners.size(); ++i) {
    for (const size_t corner : {size_t{0}, i - 1, i}) capture_add_vertex(corners[corner]);
    end_polygon(3);
  }
}

// --- corners -------------------------------------------------------------------------------------

/// Takes the corners over but for those that repeat the one before.
void PolygonCapture::read_corners(const QvPipePoly &poly) {
  corners_.clear();
  bool coloured = false;
  for (int i = 0; i < poly.num_vertices; ++i) {
    const QdVector position = xyz(poly.vertices[i]);
    // Only positions that are equal bit for bit count as repeats; the normal, colour and texture
    // coordinates of the later corner are dropped with it.
    if (!corners_.empty() && same_bytes(position, corners_.back().values[kVertices])) continue;
    Corner &corner = corners_.emplace_back(Corner{});
    const auto set = [&](MeshChannelId id, const QdVector &value) {
      corner.values[id] = value;
      corner.has[id] = true;
    };
    set(kVertices, position);
    // A single normal serves all corners, and a list that is too short repeats its last entry.
    // Colours work the same way.
    if (options_.normals && poly.num_normals > 0) {
      set(kNormals, xyz(poly.normals[std::min(i, poly.num_normals - 1)]));
    }
    if (options_.colours && poly.num_colours > 0) {
      const QvRgba &colour = poly.colours[std::min(i, poly.num_colours - 1)];
      coloured |= has_colour(colour);
      set(kColours, {colour.r, colour.g, colour.b});
    }
    if (options_.textures && poly.has_uv) set(kTextures, poly.texcoords[i]);
    if (options_.tangents && poly.has_tangents) {
      set(kUTangents, xyz(poly.tangents_u[i]));
      set(kVTangents, xyz(poly.tangents_v[i]));
    }
  }
  // An outline may be closed by repeating its first corner. The size check keeps one corner of a
  // polygon that has shrunk to a point.
  while (corners_.size() > 1 &&
         same_bytes(corners_.front().values[kVertices], corners_.back().values[kVertices])) {
    corners_.pop_back();
  }
  // Either all corners of a polygon have a colour or none has.
  for (Corner &corner : corners_) {
    QdVector &colour = corner.values[kColours];
    if (!corner.has[kColours] || colour.x != kNoColour.r) continue;
    // If one corner of three has a colour, the other two count as coloured as well and take that
    // of the surface; if none has, all three go without.
    corner.has[kColours] = coloured;
    if (const Surface *own = surface()) colour = {own->colour.r, own->colour.g, own->colour.b};
  }
  if (options_.to_world) transform_corners();
}

void PolygonCapture::transform_corners() {
  QdMatrix inverse;
  matrix_invert(to_world_, inverse);
  for (Corner &corner : corners_) {
    for (const MeshChannelId id : {kVertices, kNormals, kUTangents, kVTangents}) {
      if (corner.has[id])
        corner.values[id] = place_in_world(id, corner.values[id], to_world_, inverse);
    }
  }
  // The front stays the front.
  if (mirrors(to_world_) && !corners_.empty()) {
    // Corners 0 1 2 3 become 0 3 2 1. Without the check for empty corners, begin() + 1 would be
    // out of range.
    std::reverse(corners_.begin() + 1, corners_.end());
  }
}

bool PolygonCapture::is_concave() const {
  vec<QvPoint> points;
  for (const Corner &corner : corners_) points.push_back(vector_to_point(corner.values[kVertices]));
  // A triangle cannot be concave, so the test is spared below four corners.
  return points.size() > 3 && polygon_convexity(points) == 0;
}

void PolygonCapture::capture_add_vertex(const Corner &corner) {
  for (int id = 0; id < kMeshChannels; ++id) {
    MeshChannel &channel = mesh_.channels[id];
    if (corner.has[id]) channel.data.push_back(corner.values[id]);
    // Each channel gets an index for each corner, even without a value, so that one position in
    // the lists means the same corner in all channels. Indices count from 1, as the size is taken
    // after the value is added.
    channel.indices.push_back(corner.has[id] ? static_cast<int32_t>(channel.data.size())
                                             : kNoValue);
  }
}

// Closes the polygon made of the last `size` corners added, so it must follow them directly. Sizes
// and surfaces grow together, one entry for each polygon.
void PolygonCapture::end_polygon(size_t size) {
  mesh_.sizes.push_back(static_cast<uint16_t>(size));
  mesh_.surfaces.push_back(surface());
}

// --- polygons that are cut -----------------------------------------------------------------------

void PolygonCapture::feed(Contours &contours, const vec<Corner> &corners) {
  // Corners are stored in the order in which the tessellator gets its vertices, because its
  // triangles name them by number.
  contours.tessellator.begin_contour();
  for (const Corner &corner : corners) {
    contours.tessellator.add_vertex(corner.values[kVertices]);
    contours.corners.push_back(corner);
  }
}

void PolygonCapture::add_contour(const QvPipePoly &poly) {
  const bool is_contour = corners_.size() >= 3;
  if (!poly.is_hole) {
    contours_.reset();
    if (is_contour) contours_.emplace();
  }
  // Without its outline a hole is nothing.
  if (!contours_) return;
  if (is_contour) feed(*contours_, corners_);
  // A count above 0 says that more holes follow. An outline with two holes takes three calls, and
  // the third, with a count of 0, cuts the polygon. A last hole with fewer than three corners is
  // left out but still ends it.
  if (poly.hole_vertex_count > 0) return;
  capture_tessellate_polygon(*contours_);
  contours_.reset();
}

void PolygonCapture::capture_tessellate_polygon(Contours &contours) {
  vec<Triangle> triangles;
  vec<Crossing> crossings;
  contours.tessellator.triangulate(triangles, crossings);
  vec<Corner> &corners = contours.corners;
  for (const auto &[from, to, part] : crossings) {
    // Where edges cross, a new corner is blended from two others and appended, so its number
    // follows those already there. It is built as a copy, since push_back may move the elements,
    // and has a value only if both ends have it.
    Corner corner = corners[from];
    for (int id = 0; id < kMeshChannels; ++id) {
      corner.has[id] &= corners[to].has[id];
      corner.values[id] =
          between(corner.values[id], corners[to].values[id], static_cast<float>(part));
    }
    corners.push_back(corner);
  }
  for (const Triangle &triangle : triangles) {
    for (const int32_t corner : triangle) capture_add_vertex(corners[corner]);
    end_polygon(3);
  }
}

// --- the mesh ------------------------------------------------------------------------------------

void PolygonCapture::fill_missing(Mesh &mesh) const {
  if (options_.keep_missing) return;
  for (const MeshChannelId id : {kColours, kTextures, kUTangents, kVTangents}) {
    // A channel without values stays empty rather than being filled with defaults.
    if (!mesh[id].empty()) fill_missing_values(mesh[id], kDefaults[id]);
  }
  fill_missing_normals(mesh);
}

bool PolygonCapture::weld() {
  // Above this size, coordinates besides the vertices are welded only where they are equal.
  constexpr int32_t kLargeMesh = 1500;
  for (MeshChannel &channel : mesh_.channels) {
    // Corners add an index to every channel, so one without values still has a full list, which is
    // dropped here before the channels are combined.
    if (channel.empty()) channel.indices = {};
  }
  fill_missing(mesh_);
  const float tolerance = weld_tolerance(mesh_);
  // A mesh of 1500 polygons still uses the tolerance in the first step, one of 1501 uses 0. The
  // vertices get the full tolerance in the second step either way.
  const float first_tolerance = mesh_.num_polygons() > kLargeMesh ? 0 : tolerance;
  return combine_channels(mesh_, first_tolerance) &&
         combine_coordinates(mesh_, kVertices, tolerance);
}

std::optional<Mesh> PolygonCapture::capture_build_indexed_polygons() {
  // Both flags are cleared for the next use. A mesh that was taken over is not welded, nor is an
  // empty one.
  const bool complete = !std::exchange(interrupted_, false) &&
                        (std::exchange(copied_, false) || mesh_.empty() || weld());
  std::optional<Mesh> mesh = std::exchange(mesh_, {});
  if (!complete) mesh.reset();
  return mesh;
}

}  // namespace qv
