// The way of a polygon from a primitive to the render method: to eye space, through the clip planes
// and the light of its vertices to the screen.
#pragma once

#include <cstdio>
#include <deque>

#include "core/files.h"
#include "geometry/polygon_sink.h"
#include "materials/texture_projection.h"
#include "render/fake_shadow.h"
#include "render/method.h"
#include "render/polygon_cutter.h"
#include "render/view.h"

namespace qv {

class Pipeline final : public PolygonSink {
 public:
  explicit Pipeline(RenderPass &pass) : pass_(pass) {}

  /// To be called when the pass knows what it renders.
  void open(bool vertex_attributes);
  /// Gives back the memory of the polygons that were under way.
  void release();

  // --- where the next polygons stand -------------------------------------------------------------

  /// What is in force for a primitive besides its surface. A method that defers the primitive keeps
  /// it.
  struct Context {
    const PrimitivePlace *place = nullptr;
    Surface *inherited_surface = nullptr;  ///< what the instance supplies
    bool inside_view = false;              ///< nothing of it needs clipping
    bool in_selection = false;
    int culled_side = 0;  ///< 1 drops back faces, -1 front faces, 0 none
  };
  void begin_instance(Instance &instance, Surface *inherited_surface, bool in_selection);
  /// The next polygons are in a space that this matrix takes to the world.
  void stand_at(const QdMatrix &object_to_world);
  void set_inside_view(bool inside) { context_.inside_view = inside; }
  bool is_inside_view() const { return context_.inside_view; }
  bool is_in_selection() const { return context_.in_selection; }

  const Context &keep_context();
  void resume(const Context &context, Surface &surface);

  const PrimitivePlace &place() const { return *context_.place; }
  const PrimitiveView &primitive_view() const { return primitive_view_; }
  Instance *instance() const { return instance_; }

  // --- drawing -----------------------------------------------------------------------------------

  bool mesh(const Mesh &mesh) override;
  Surface &inherited_surface() const override;
  const char *instance_name() const override;

  /// Draws a polygon as it is: without what surfaces and diagnostic options make of it.
  bool draw(QvPipePoly &poly);
  void draw_line(const QdVector &from, const QdVector &to, const QvRgba *colour = nullptr);
  /// A box instead of what is in it.
  void draw_box(const BoundingBox &box);

  /// True for a projected polygon that shows the side to be dropped.
  bool is_culled(const QvPipePoly &poly, const QvPoint *ndc) const;

  /// The plane of a polygon in eye space.
  FacePlane plane_of(const QvPipePoly &poly) const;
  bool is_edge_on(const FacePlane &plane) const;
  /// Whether the eye sees the side from which the polygon's normals point away.
  bool shows_back(const QvPipePoly &poly, const FacePlane &plane) const;

 private:
  friend class FakeShadows;
  enum class VertexShading { none, flat, gouraud };

  /// What follows from the surface in force and the options, worked out once for all its polygons.
  struct SurfacePlan {
    VertexShading shading = VertexShading::none;
    bool needs_normals = false;
    bool dims_transparent = false;  ///< an unshaded polygon's colour is weighted by its alpha
    uint8_t attributes = 0;         ///< attribute_flags that all polygons share
    bool textured = false;
    bool maps_polygons = false;  ///< images lie on quadrilaterals as their corners say
    bool finished = false;       ///< the method shows textures and reflected maps
    const RenderModel::FakeShadow *fake_shadow = nullptr;
  };
  SurfacePlan make_plan(const Surface &surface) const;

  bool polygon(QvPipePoly &poly) override;
  void surface_changed() override;
  /// The stages behind fake shadows.
  bool show(QvPipePoly &poly);
  void show_tangents(const QvPipePoly &poly);
  void show_normals(const QvPipePoly &poly);
  void draw_stroke(const QvPoint &from, const QdVector &along, QvRgba colour);

  void follow_texture_projection();
  /// Leaves a polygon the textures that it can have and its surface has.
  void choose_textures(QvPipePoly &poly) const;
  void take_texture_places(const QvPipePoly &source, QvPipePoly &poly) const;
  bool deliver(const QvPipePoly &poly);
  bool take_polygon(const QvPipePoly &source, QvPipePoly &poly);
  bool draw_in_parts(const QvPipePoly &contour);
  bool project_and_draw(const QvPipePoly &source);
  bool take_to_world(const QvPipePoly &source, QvPipePoly &poly);
  bool give_to_host(const QvPipePoly &source);
  bool write_to_file(const QvPipePoly &source);

  bool project(const QvPipePoly &poly);
  void complete_vertices(QvPipePoly &poly, const FacePlane &plane);

  bool drop(bool uncount);
  void dump(const char *title, const QvPipePoly &poly) const;
  void dump_projection(int vertices) const;
  void open_dump();

  RenderPass &pass_;
  bool lines_ = false, projects_ = true, to_file_ = false;

  std::deque<PrimitivePlace> places_;
  bool place_is_used_ = false;  ///< the last one, by a polygon or a context that is kept
  Instance *instance_ = nullptr;
  Context context_;
  PrimitiveView primitive_view_;

  SurfacePlan plan_;
  std::optional<TextureProjector> projector_;  ///< makes the texture coordinates, if there is one
  PolygonArrays projected_;
  FakeShadows fake_shadows_;
  PolygonCutter cutter_;
  const PolygonPart *part_ = nullptr;  ///< of the polygon under way
  PolygonArrays work_;  ///< the polygon under way, in eye space or in world space
  vec<QvPoint> ndc_;

  /// The listing of every polygon, for the output type `debug`; null without one.
  FILE *dump_ = nullptr;
  File dump_file_;
};

}  // namespace qv
