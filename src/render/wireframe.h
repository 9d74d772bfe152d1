// The wireframe method: the outlines of polygons, drawn as they come.
#pragma once

#include "quivex/image.h"
#include "render/pass.h"

namespace qv {

class Wireframe : public RenderMethod {
 public:
  explicit Wireframe(RenderPass &pass);
  void polygon(const ScreenPolygon &polygon) override;
  bool mesh(const Mesh &mesh) override;
  void finish() override {}

 private:
  void draw_wireframe_polygon(std::span<const QvPoint> corners, const QvPipePoly &poly);
  std::vector<QvPoint> places_in_area(std::span<const QvPoint> points) const;
  void draw_path(std::span<const QvPoint> points, bool closed, const QvPipePoly &poly);

  // A mesh in the fast wireframe.
  void project_vertices(const Mesh &mesh);
  void draw_polygons(const Mesh &mesh, bool selected);
  bool draw_contour(const Mesh &mesh, std::span<const int32_t> corners, QvPipePoly &poly);

  const bool fast_;  ///< every line is white
  const Code display_mode_;
  QvRgba colour_ = {-1, -1, -1, -1};  ///< that the drivers have
  std::vector<QvPoint> visible_;
  std::vector<QvDevicePoint> pixels_;

  struct ProjectedVertex {
    QvPoint ndc;
    unsigned beyond;  ///< the planes of the view volume that it lies beyond
  };
  vec<ProjectedVertex> vertices_;
  std::vector<QvPoint> corners_;
};

}  // namespace qv
