// A render pass: what its stages share, and the method that turns its polygons into a picture.
#pragma once

#include <memory>

#include "geometry/pipeline.h"
#include "quivex/render.h"
#include "render/pass_lights.h"
#include "scene/walk.h"

namespace qv {

/// The eye-space plane of a polygon: normal . p + d = 0.
struct QvPipeFacet {
  QdVector normal = {0, 0, 1};
  float d = 0;
  bool valid = false;
};

/// How texture coordinates follow from a pixel's place.
enum class TextureMapping { plain, perspective, projective };

/// A polygon on its way to the back end: projected, not culled, and its vertices lit for flat and
/// Gouraud shading, unless the method does that.
struct ScreenPolygon {
  QvPipePoly &poly;    ///< eye-space positions, normals and tangents
  const QvPoint *ndc;  ///< one per vertex
  Surface_Type &surface;
  QvInstance *instance;
  uint16_t texture_kinds;
  TextureMapping mapping;
  const QvPipeFacet &plane;
};

/// A method of rendering. An aborted pass just destroys it, so it owns all that it holds.
class RenderMethod {
 public:
  virtual ~RenderMethod() = default;
  /// `polygon` and what it points at may be changed; they last until the return.
  virtual void polygon(const ScreenPolygon &polygon) = 0;
  /// Takes a primitive whose box is known, to render it when the image has come to it. False: it is
  /// to be rendered now. The matrices, the surface and the instance are in g_pass.
  virtual bool defer(QvPrimitiveEntry &, const QvBoundingBox &) { return false; }
  /// Draws a whole mesh at once. False: its polygons are to be handed over one by one.
  virtual bool mesh(const QvIndexedPolygonsData &) { return false; }
  /// All polygons have come: hands the rows to the output device.
  virtual void finish() = 0;
  virtual void statistics(QvRenderStatistics &) const {}
};

std::unique_ptr<RenderMethod> make_zbuffer();
std::unique_ptr<RenderMethod> make_painter();
std::unique_ptr<RenderMethod> make_zscanline();
std::unique_ptr<RenderMethod> make_hidden_lines();
std::unique_ptr<RenderMethod> make_wireframe();

// attribute_flags of a polygon: what the back end has to carry per vertex
enum PipeAttribute : uint8_t {
  kHasColour = 0x01,
  kHasUv = 0x02,
  kHasNormal = 0x04,
  kHasPosition = 0x08,
  kHasTangentU = 0x10,
  kHasTangentV = 0x20,
  kTransparent = 0x40
};
// single_value_flags: one value for the whole polygon
enum PipeSingle : uint8_t { kOneColour = 0x02, kOneNormal = 0x04 };

struct MethodTraits;

struct RenderPass {
  bool open = false;
  const MethodTraits *traits = nullptr;  ///< of the method; never null while the pass is open
  bool textured = false;                 ///< texturing is active in this pass
  bool clips = false;
  bool renderer_shades = false;  ///< the method takes shaded colours
  bool mirrored = false;  ///< an automatic reflection map is rendered
  bool selected_only = false, changed_only = false;
  int polygons = 0, lines = 0, max_vertices = 0;
  int64_t shaded_samples = 0;
  PassLights lights;

  // Of the instance being rendered.
  QvInstance *instance = nullptr;
  Surface_Type *surface = nullptr;
  Surface_Type *inherited_surface = nullptr;  ///< what the instance supplies
  QdMatrix object_to_world = kIdentity, world_to_object = kIdentity;
  bool inside_view = false;  ///< nothing of it needs clipping
  bool in_selection = false;
  int culled_side = 0;       ///< 1 drops back faces, -1 front faces, 0 none
  bool axes_wanted = false;  ///< an output driver has asked for the instance's axes

  // Of the surface in force.
  bool surface_textured = false;

  std::unique_ptr<RenderMethod> method;
};
extern RenderPass g_pass;

/// A pass of Qv_Render, or of the command language's `display`, which takes each instance alone.
enum class PassKind { show, display };
/// Opens the output device and the method. False after a report when there is none, or the device
/// cannot be opened. close_pipeline (core/services.h) ends the pass.
bool open_pipeline(PassKind kind = PassKind::show);

/// The surface that an instance supplies: its own, or its master object's; null for none.
Surface_Type *get_instance_surface(const QvInstance &instance);

/// Gives back the memory of the polygons that were under way.
void free_pipeline_arrays();

/// Ends a pass that its host has left by an exception or a jump. Does nothing when there is none.
void abandon_pass();

/// What the walk calls for each instance: draws it when it belongs to the pass and is in view.
Walk render_instance_callback(QvWalkState &state);

// The script's `display`: instances with their own matrices only, without their children.
void display_all_with_show_check();
void display_instance(QvInstance &instance);
void display_group(const QvGroup &group);

// --- what a pass asks of others ------------------------------------------------------------------

/// True while single polygons are picked rather than instances.
bool picks_polygons();
/// True when the pick list holds a changed entry for the instance or for one above it.
bool is_changed_selection(const QvWalkState &state);
/// True when the pick list holds a selected entry for the instance.
bool is_in_pick_list(const HierarchyNode &node);
/// True when the surface has a texture layer that can be used.
bool surface_has_active_texture(const Surface_Type &surface);

// For wireframes.
void render_bbox_only(const QvBoundingBox &box);
/// Draws the axes of the instance, or of its parent, if they are selected.
void draw_selected_axes(const QvWalkState &state);

/// The side of an instance's polygons that is dropped, as culled_side says it.
int culled_side_of(const QvInstance &instance);
/// The side that faces away from the eye.
int back_side();
/// True for a projected polygon that shows the side to be dropped.
bool is_culled(const QvPipePoly &poly, const QvPoint *ndc);

/// Polls the host while pixels are filled; an answer to abort is a fatal report.
void poll_user_abort(const char *caller);

}  // namespace qv
