// Meshes in the fast wireframe: each vertex is projected once, for all polygons that share it.
#include "core/library.h"
#include "geometry/mesh.h"
#include "render/wireframe.h"

namespace qv {
namespace {

/// Beside the clip planes: a vertex that has no place on the screen.
constexpr unsigned kNotProjected = 1u << 31;

}  // namespace

// True means that the mesh is dealt with, even when nothing was drawn, as with picked_only and no
// selection. False, before anything is drawn, leaves it to the caller.
bool Wireframe::mesh(const Mesh &mesh) {
  if (!fast_ || pass_.pipeline.wants().vertex_attributes) return false;
  const bool has_selected = !mesh.selected.empty(),
             picked_only = pass_.pipeline.wants().picked_only;
  if (picked_only && !has_selected) return true;
  project_vertices(mesh);
  // Selected polygons come last, so that no other line lies over theirs.
  if (!picked_only) draw_polygons(mesh, false);
  if (has_selected) draw_polygons(mesh, true);
  return true;
}

// Fills vertices_ in the order of the mesh's own vertices, so it has to run before draw_polygons,
// which looks them up by index.
void Wireframe::project_vertices(const Mesh &mesh) {
  const bool clips = pass_.clips && !pass_.pipeline.is_inside_view();
  const vec<QdVector> &points = mesh[kVertices].data;
  vertices_.resize(points.size());
  for (size_t i = 0; i < points.size(); ++i) {
    const QvPoint eye =
        transform_point(vector_to_point(points[i]), pass_.pipeline.primitive_view().to_eye);
    unsigned beyond = clips ? pass_.volume.crossed_planes({&eye, 1}).planes : 0;
    if (pass_.view.is_too_close(eye.z) || !is_finite(xyz(eye))) beyond |= kNotProjected;
    // The zero point only fills the slot: a contour with any bit set in beyond never gets as far
    // as drawing from these coordinates.
    vertices_[i] = {beyond & kNotProjected ? QvPoint{} : pass_.view.to_ndc(eye), beyond};
  }
}

void Wireframe::draw_polygons(const Mesh &mesh, bool selected) {
  constexpr int kPolygonsBetweenPolls = 1000;
  int polygons = 0;
  for (const MeshPolygon polygon : mesh.polygons()) {
    // Counted before the test for skipped polygons, so that a long run of those can be interrupted
    // too.
    if (++polygons > kPolygonsBetweenPolls) {
      polygons = 0;
      poll_user_abort("IndexedPoly_Fast_Wireframe_Display()");
    }
    const bool is_selected = !mesh.selected.empty() && mesh.selected[polygon.number];
    if (polygon.size < 3 || is_selected != selected) continue;
    const std::span<const int32_t> vertex_list = mesh.corners(kVertices, polygon);
    QvPipePoly poly = {};
    poly.polygon_selected = selected;
    poly.instance_selected = pass_.pipeline.is_in_selection();
    bool visible = true;
    for_each_contour(vertex_list, [&](const Contour &contour) {
      poly.is_hole = contour.first > 0;
      if (!visible || contour.size < 2) return;
      const bool drawn = draw_contour(mesh, vertex_list.subspan(contour.first, contour.size), poly);
      // When the outer contour is not drawn, its holes are dropped with it. What a hole returns
      // changes nothing for the next one.
      if (!poly.is_hole) visible = drawn;
    });
  }
}

bool Wireframe::draw_contour(const Mesh &mesh, std::span<const int32_t> corners, QvPipePoly &poly) {
  const int count = static_cast<int>(corners.size());
  poly.num_vertices = count;
  poly.closed = count > 2;
  // A contour is dropped only if all its vertices are beyond one and the same plane: bits 1 and 3
  // leave all = 1, but 1 and 2 leave 0 and go on to the pipeline. kNotProjected is left out of
  // all, since vertices without a place on the screen do not prove that the contour is out of
  // sight.
  unsigned any = 0, all = ~kNotProjected;
  corners_.clear();
  for (const int32_t index : corners) {
    // Corner indices count from 1.
    const ProjectedVertex &vertex = vertices_[index - 1];
    corners_.push_back(vertex.ndc);
    any |= vertex.beyond;
    all &= vertex.beyond;
  }
  if (all) return false;
  if (any) {
    // The pipeline gets the mesh's own points instead of the projected ones, because some of those
    // are beyond a plane or were never projected.
    PolygonArrays &arrays = pass_.pipeline.reserve(count);
    for (int i = 0; i < count; ++i) {
      arrays.vertices[i] = vector_to_point(mesh[kVertices].at(corners[i]));
    }
    arrays.attach(poly);
    return pass_.pipeline.draw(poly);
  }
  if (pass_.pipeline.is_culled(poly, corners_.data())) return false;
  PassStatistics &statistics = pass_.statistics;
  // Each contour drawn here counts as a polygon, holes included.
  ++statistics.polygons;
  statistics.max_vertices = std::max(statistics.max_vertices, count);
  draw_wireframe_polygon(corners_, poly);
  return true;
}

}  // namespace qv
