// Meshes from the polygons that primitives send:
//
//   PolygonCapture capture({.tessellate_concave = true});
//   for (...) {
//     capture.set_surface(...);
//     capture.add(primitive, to_world);
//   }
//   std::optional<Mesh> mesh = capture.capture_build_indexed_polygons();
//
// A polygon has the surface that is in force when it comes.
#pragma once

#include <functional>

#include "geometry/mesh.h"
#include "geometry/polygon_sink.h"
#include "geometry/tessellator.h"

namespace qv {

struct CaptureOptions {
  // Which values are wanted, besides the vertices.
  bool colours = true, textures = true, normals = true, tangents = true;
  bool own_colours_only = false;  ///< polygons without a colour do not take that of their surface

  // Which polygons become triangles. Those with holes always do.
  bool triangulate_all = false;
  bool tessellate_concave = false;
  bool triangulate_over_4 = false;

  bool to_world = false;
  bool keep_missing = true;  ///< corners may lack values that others have; else they get defaults

  /// Gives a polygon texture coordinates from a projection, if there is one.
  std::function<void(QvPipePoly &poly, const QdMatrix &to_world)> project_texture_coords = {};
};

class PolygonCapture : public PolygonSink {
 public:
  explicit PolygonCapture(CaptureOptions options);

  /// Adds a primitive's polygons. Those that inherit their surface get the one in force now.
  void add(Primitive &primitive, const QdMatrix &to_world = kIdentity);

  /// Takes a mesh over as it is, for an object that consists of nothing else. False when its
  /// polygons have to be added instead.
  bool take_over(IndexedPolygons &primitive, const QdMatrix &to_world = kIdentity,
                 bool keep_holes = false);

  /// The mesh, with its coordinates welded. Empty when there were no polygons, and nothing after an
  /// interrupt. The capture is empty then.
  std::optional<Mesh> capture_build_indexed_polygons();

  Surface &inherited_surface() const override;

 private:
  struct Corner {
    QdVector values[kMeshChannels];
    bool has[kMeshChannels];
  };
  /// Of a polygon with holes, while they come.
  struct Contours {
    Tessellator tessellator;
    vec<Corner> corners;
  };

  bool polygon(QvPipePoly &poly) override;
  void surface_changed() override;
  void capture_polygon(QvPipePoly &poly);
  void read_corners(const QvPipePoly &poly);
  void transform_corners();
  bool is_concave() const;
  bool is_cut(size_t size) const;
  void add_whole(std::span<const Corner> corners);
  void add_contour(const QvPipePoly &poly);
  static void feed(Contours &contours, const vec<Corner> &corners);
  void capture_tessellate_polygon(Contours &contours);
  void capture_add_vertex(const Corner &corner);
  void end_polygon(size_t size);

  void fill_missing(Mesh &mesh) const;
  /// False after an interrupt.
  bool weld();

  // Of a mesh that is taken over. False after an interrupt.
  bool check_copy(const Mesh &mesh, bool keep_holes, bool &possible) const;
  bool prepare_copy(const QdMatrix &to_world);
  bool name_surfaces();
  void project_textures(const QdMatrix &to_world);
  bool transform_copy(const QdMatrix &to_world);

  const CaptureOptions options_;
  Mesh mesh_;
  vec<Corner> corners_;  ///< of the polygon under way
  QdMatrix to_world_ = kIdentity;
  Surface *inherited_ = nullptr;
  std::optional<Contours> contours_;
  bool copied_ = false;
  bool interrupted_ = false;
};

/// A coordinate in world space: a position, normal or tangent. `inverse` is that of the matrix.
QdVector place_in_world(MeshChannelId id, const QdVector &value, const QdMatrix &to_world,
                        const QdMatrix &inverse);

/// True for matrices that turn left into right, and polygons inside out.
bool mirrors(const QdMatrix &matrix);

/// Cuts polygons into triangles around their first corner. None may have holes.
void triangulate_convex(Mesh &mesh);

}  // namespace qv
