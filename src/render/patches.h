// The colours of covered samples, worked out when no other polygon can cover them any more.
//
// While polygons are filled, a sample only remembers its owner: the number of a patch, which knows
// the colours of a polygon or of one of its triangles. So nothing that is hidden is ever shaded.
#pragma once

#include "core/memory.h"
#include "render/fill.h"
#include "render/shading.h"

namespace qv {

class Patches {
 public:
  using Owner = uint32_t;
  static constexpr Owner kNobody = 0;
  /// Of samples whose colour has been worked out already.
  static constexpr Owner kFinished = 3u << 30;

  /// The size of the image in samples, and how many of them make a pixel. Samples may be counted
  /// from another one than the first.
  struct Grid {
    int width = 0, height = 0;
    int per_pixel_x = 1, per_pixel_y = 1;
    int left = 0, bottom = 0;
  };

  Patches(RenderPass &pass, const Grid &grid) : pass_(pass), grid_(grid) { clear(); }
  void clear();
  size_t bytes() const;

  // A patch is added once its polygon has turned out to cover something. This is the owner that the
  // next one will be.
  Owner next_plain() const { return static_cast<Owner>(plain_.size()); }
  Owner next_blend() const { return kBlend | static_cast<Owner>(blends_.size()); }
  Owner next_lit() const { return kLit | static_cast<Owner>(lit_.size()); }

  /// The owner that stands for a colour: the latest patch of one colour, or a new one.
  Owner plain(const QvRgba &colour);
  /// The light of flat and of Gouraud shading is worked out for several polygons at once, so these
  /// patches have their colours only after light_vertices().
  void add_flat(const ScreenPolygon &polygon);
  void add_gouraud(const ScreenPolygon &polygon, std::span<const TriangleGradients> triangles);
  void light_vertices();

  /// Blends the colours of the polygon's vertices.
  void add_blend(const TriangleGradients &gradients, const QvRgba *colours);

  /// What decides how light falls on a patch.
  struct Material {
    const Surface *surface;
    const PrimitivePlace *place;
    const Finish *finish;  ///< null for none
    bool has_sides;        ///< textures end at the sides of its triangles

    bool operator==(const Material &) const = default;
  };
  void set_material(const Material &material);
  /// Each sample is lit on its own. Its own colour is the one that the patch `colour` has there.
  void add_lit(const TriangleGradients &gradients, const ScreenPolygon &polygon, Owner colour);

  /// Works out the colours of some groups of a row. Those of finished samples are left alone.
  void shade_row(const SampleGroup *groups, int begin, int end, int row, QvRgba *colours) const;

 private:
  enum Kind : Owner { kBlend = 1u << 30, kLit = 2u << 30, kKindBits = 3u << 30 };

  using FourFloats = float __attribute__((vector_size(16)));
  /// A gradient for red, green, blue and alpha.
  struct Blend {
    float x, y;
    FourFloats value, dx, dy;
  };
  struct Lit {
    float x, y;
    Gradient normal_x, normal_y, normal_z;
    Gradient depth;  ///< in eye space; under a perspective camera its reciprocal
    uint32_t shows_back : 1;
    uint32_t material : 31;
    Owner colour;
  };
  /// How an image lies on a lit patch.
  struct Image {
    Gradient u, v, weight;  ///< under a perspective camera divided by the eye depth
  };
  struct Tangents {
    Gradient u[3], v[3];
  };
  /// How far inside a triangle a sample lies, from each side.
  struct Sides {
    Gradient distance[3];
  };
  /// A run of lit patches of one material. Each has an image if the material's finish reads one,
  /// and tangents if it has bumps.
  struct UsedMaterial : Material {
    uint32_t first_lit, first_sides, first_image, first_tangents;

    bool reads_images() const { return finish && finish->reads_texture_places(); }
    bool has_bumps() const { return reads_images() && finish->textures->has_bumps(); }
  };
  class RowShader;

  /// Makes room among the vertices that wait, all for blends or all for plain patches; answers the
  /// first place.
  int await_light(const ScreenPolygon &polygon, int vertices, bool blended);
  QvRgba own_colour(Owner owner, float x, float y) const;
  static Blend make_blend(const TriangleGradients &gradients, const QvRgba *colours);

  RenderPass &pass_;
  Grid grid_;
  /// Vertices that wait for their light, and the patches that wait for them.
  struct {
    const Surface *surface = nullptr;
    const Instance *instance = nullptr;
    int count = 0;
    VertexLanes vertices = {};
    struct Triangle {
      TriangleGradients gradients;
      int first_vertex;
    };
    std::vector<Triangle> triangles;  ///< of the latest blends; without any, the latest plain ones
  } unlit_;

  vec<QvRgba> plain_;
  vec<Blend> blends_;
  vec<Lit> lit_;
  vec<Sides> sides_;
  vec<Image> images_;
  vec<Tangents> tangents_;
  vec<UsedMaterial> materials_;
};

}  // namespace qv
