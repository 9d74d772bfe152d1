// A render pass: what its stages share, and the method that turns its polygons into a picture.
#pragma once

#include <memory>

#include "geometry/pipeline.h"
#include "quivex/render.h"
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

/// A polygon on its way to the back end: projected, shaded as far as vertices are, not culled.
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
  virtual void polygon(const ScreenPolygon &polygon) = 0;
  /// All polygons have come: hands the rows to the output device.
  virtual void finish() = 0;
  virtual void statistics(QvRenderStatistics &) const {}
};

std::unique_ptr<RenderMethod> make_zbuffer();

// attribute_flags of a polygon: what the back end has to carry per vertex
enum PipeAttribute : uint8_t {
  kHasColour = 0x01, kHasUv = 0x02, kHasNormal = 0x04, kHasPosition = 0x08, kHasTangentU = 0x10,
  kHasTangentV = 0x20, kTransparent = 0x40
};
// single_value_flags: one value for the whole polygon
enum PipeSingle : uint8_t { kOneColour = 0x02, kOneNormal = 0x04 };

struct RenderPass {
  bool open = false;
  bool textured = false;           ///< texturing is active in this pass
  bool clips = false;
  bool renderer_shades = false;    ///< the method takes shaded colours
  bool world_space_vertices = false;
  bool mirrored = false;           ///< an automatic reflection map is rendered
  bool selected_only = false, changed_only = false;
  int polygons = 0, lines = 0, max_vertices = 0;
  int64_t shaded_samples = 0;

  // Of the instance being rendered.
  QvInstance *instance = nullptr;
  Surface_Type *surface = nullptr;
  QdMatrix object_to_world = kIdentity, world_to_object = kIdentity;
  bool inside_view = false;       ///< nothing of it needs clipping
  bool surface_textured = false;

  std::unique_ptr<RenderMethod> method;
};
extern RenderPass g_pass;

enum class PassKind { show, display };
/// Opens the output device and the method. False when the device cannot be opened.
bool open_pipeline(PassKind kind = PassKind::show);

/// The surface that an instance supplies: its own, or its master object's; null for none.
Surface_Type *get_instance_surface(const QvInstance &instance);

/// Polls the host while pixels are filled; an answer to abort is a fatal report.
void poll_user_abort(const char *caller);

}  // namespace qv
