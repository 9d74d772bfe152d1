#include "render/patches.h"

#include <algorithm>
#include <utility>

#include "render/pass.h"
#include "render/view.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr QvRgba kClear = {0, 0, 0, 0};

/// Appends to a list that is either short or very long: once it is not short, it moves to a place
/// where it can grow for long. The room that it does not use costs nothing there.
template <class T>
void append(vec<T> &list, const T &item) {
  constexpr size_t kShort = 4096, kLong = 4 * kLargeBlock / sizeof(T);
  if (list.size() == list.capacity() && list.size() >= kShort) {
    list.reserve(std::max(4 * list.size(), kLong));
  }
  list.push_back(item);
}

/// Where the values of a group of lanes are taken.
struct Place {
  Lanes x;
  float y;
};

template <class Patch>
QV_LANE_FUNCTION Lanes value_at(const Patch &patch, const Gradient &gradient, const Place &place) {
  return gradient.at(place.x - patch.x, lanes(place.y - patch.y));
}

QV_LANE_FUNCTION Lanes clamped(Lanes x) {
  return at_most(at_least(x, 0), 1);
}

/// The lines of sight through the samples of a row.
struct SightLines {
  float x_scale, x_offset, y;

  /// `row` in samples; the results belong to the eye depth 1, or to any without perspective.
  SightLines(const Patches::Grid &grid, float row) {
    const float distance = g_view.perspective ? g_view.window_distance : 1;
    x_scale = 1 / (static_cast<float>(std::max(grid.width - 1, 1)) * g_view.x_scale * distance);
    x_offset = -g_view.x_offset / (g_view.x_scale * distance);
    y = (row / static_cast<float>(std::max(grid.height - 1, 1)) - g_view.y_offset) /
        (g_view.y_scale * distance);
  }
};

}  // namespace

// --- adding
// ------------------------------------------------------------------------------------------

void Patches::clear() {
  unlit_.count = 0;
  unlit_.triangles.clear();
  plain_.assign(1, kClear);
  blends_.clear();
  lit_.clear();
  materials_.clear();
}

size_t Patches::bytes() const {
  return plain_.size() * sizeof(QvRgba) + blends_.size() * sizeof(Blend) +
         lit_.size() * sizeof(Lit) + materials_.size() * sizeof(Material);
}

Patches::Owner Patches::plain(const QvRgba &colour) {
  light_vertices();
  const QvRgba &last = plain_.back();
  const bool is_new = plain_.size() == 1 || colour.r != last.r || colour.g != last.g ||
                      colour.b != last.b || colour.a != last.a;
  if (is_new) append(plain_, colour);
  return static_cast<Owner>(plain_.size() - 1);
}

int Patches::await_light(const ScreenPolygon &polygon, int vertices, bool blended) {
  if (unlit_.count + vertices > kLanes || &polygon.surface != unlit_.surface ||
      polygon.instance != unlit_.instance || blended == unlit_.triangles.empty()) {
    light_vertices();
    unlit_.surface = &polygon.surface;
    unlit_.instance = polygon.instance;
  }
  return std::exchange(unlit_.count, unlit_.count + vertices);
}

void Patches::add_flat(const ScreenPolygon &polygon) {
  const QvPipePoly &poly = polygon.poly;
  const int place = await_light(polygon, 1, false);
  unlit_.vertices.set(place, poly.vertices[0], vector_to_point(polygon.plane.normal),
                      poly.colours[0]);
  append(plain_, kClear);
}

void Patches::add_gouraud(const ScreenPolygon &polygon,
                          std::span<const TriangleGradients> triangles) {
  const QvPipePoly &poly = polygon.poly;
  const int count = poly.num_vertices;
  if (count > kLanes) {
    light_vertices();
    shade_polygon_vertices({poly.vertices, static_cast<size_t>(count)}, poly.normals, count,
                           poly.colours, count, polygon.surface, polygon.plane.normal);
    for (const TriangleGradients &gradients : triangles) add_blend(gradients, poly.colours);
    return;
  }
  const int place = await_light(polygon, count, true);
  for (int i = 0; i < count; ++i) {
    unlit_.vertices.set(place + i, poly.vertices[i], poly.normals[i], poly.colours[i]);
  }
  for (const TriangleGradients &gradients : triangles) {
    unlit_.triangles.push_back({gradients, place});
    append(blends_, {});
  }
}

void Patches::light_vertices() {
  const int count = std::exchange(unlit_.count, 0);
  if (count == 0) return;
  shade_vertices(*unlit_.surface, unlit_.instance, count, unlit_.vertices);
  QvRgba colours[kLanes];
  for (int i = 0; i < count; ++i) colours[i] = one_of(unlit_.vertices.colour, i);
  if (unlit_.triangles.empty()) {
    std::copy_n(colours, count, plain_.end() - count);
    return;
  }
  Blend *blend = &*(blends_.end() - unlit_.triangles.size());
  for (const auto &[gradients, first] : unlit_.triangles) {
    *blend++ = make_blend(gradients, colours + first);
  }
  unlit_.triangles.clear();
}

Patches::Blend Patches::make_blend(const TriangleGradients &gradients, const QvRgba *colours) {
  const auto [a, b, c] = gradients.corners;
  return {gradients.x,
          gradients.y,
          gradients(colours[a].r, colours[b].r, colours[c].r),
          gradients(colours[a].g, colours[b].g, colours[c].g),
          gradients(colours[a].b, colours[b].b, colours[c].b),
          gradients(colours[a].a, colours[b].a, colours[c].a)};
}

void Patches::add_blend(const TriangleGradients &gradients, const QvRgba *colours) {
  append(blends_, make_blend(gradients, colours));
}

void Patches::set_material(const Material &material) {
  if (materials_.empty() || materials_.back() != material) materials_.push_back(material);
}

void Patches::add_lit(const TriangleGradients &gradients, const QvPoint *vertices,
                      const QvPoint *normals, Owner colour) {
  const auto [a, b, c] = gradients.corners;
  const auto depth = [&](int i) { return g_view.perspective ? 1 / vertices[i].z : vertices[i].z; };
  append(lit_, {gradients.x, gradients.y, gradients(normals[a].x, normals[b].x, normals[c].x),
                gradients(normals[a].y, normals[b].y, normals[c].y),
                gradients(normals[a].z, normals[b].z, normals[c].z),
                gradients(depth(a), depth(b), depth(c)),
                static_cast<uint32_t>(materials_.size() - 1), colour});
}

// --- shading
// -----------------------------------------------------------------------------------------

/// Shades groups of eight samples of a row.
class Patches::RowShader {
 public:
  RowShader(const Patches &patches, int row)
      : patches_(patches),
        row_(static_cast<float>(row)),
        pixel_row_(row / patches.grid_.per_pixel_y),
        sight_(patches.grid_, row_ + 0.5f) {}

  QV_LANE_FUNCTION void shade(const Mask &owners, int x, QvRgba *colours) {
    const Mask kinds = owners & static_cast<int32_t>(kKindBits);
    const Mask lit = kinds == static_cast<int32_t>(kLit);
    const Lanes column = to_float(kLaneNumbers + x);
    LaneColour result = own_colours(owners, {column, row_});
    for (Mask left = lit; any(left);) result = add_lit_samples(owners, x, left, result);
    for (int i = 0; i < kLanes; ++i) {
      if (static_cast<Owner>(kinds[i]) == kFinished) continue;
      colours[i] = {result.r[i], result.g[i], result.b[i], result.a[i]};
    }
  }

 private:
  /// The colours of plain and of blended patches.
  QV_LANE_FUNCTION LaneColour own_colours(const Mask &owners, const Place &place) const {
    LaneColour result = {};
    for (int i = 0; i < kLanes; ++i) {
      const auto owner = static_cast<Owner>(owners[i]);
      if (owner == kNobody || (i > 0 && owners[i] == owners[i - 1])) continue;
      const Mask same = owners == owners[i];
      const Owner kind = owner & kKindBits;
      if (kind == 0) {
        result = select(same, lanes(patches_.plain_[owner]), result);
      } else if (kind == kBlend) {
        const Blend &patch = patches_.blends_[owner & ~kKindBits];
        result = select(same,
                        {clamped(value_at(patch, patch.red, place)),
                         clamped(value_at(patch, patch.green, place)),
                         clamped(value_at(patch, patch.blue, place)),
                         clamped(value_at(patch, patch.alpha, place))},
                        result);
      }
    }
    return result;
  }

  /// Lights the samples of one material among those that are left.
  QV_LANE_FUNCTION LaneColour add_lit_samples(const Mask &owners, int x, Mask &left,
                                              const LaneColour &result) {
    const Place centre = {to_float(kLaneNumbers + x) + 0.5f, row_ + 0.5f};
    Mask active = {}, colours = {};
    Lanes depth = lanes(1);
    LaneVector normal = lanes(QdVector{0, 0, -1});
    for (int i = 0; i < kLanes; ++i) {
      if (!left[i] || active[i]) continue;
      const Lit &patch = patches_.lit_[static_cast<Owner>(owners[i]) & ~kKindBits];
      if (!any(active)) {
        set_material(patch.material);
      } else if (patch.material != material_) {
        continue;
      }
      const Mask same = owners == owners[i];
      normal =
          select(same,
                 {value_at(patch, patch.normal_x, centre), value_at(patch, patch.normal_y, centre),
                  value_at(patch, patch.normal_z, centre)},
                 normal);
      depth = same ? value_at(patch, patch.depth, centre) : depth;
      colours = same ? Mask{} + static_cast<int32_t>(patch.colour) : colours;
      active |= same;
    }
    left &= ~active;

    const Surface_Type &surface = *patches_.materials_[material_].surface;
    // Next to an edge the gradient may lead past what can be seen.
    if (g_view.perspective) depth = 1 / at_least(depth, 1 / g_view.yon);
    samples_.point = {centre.x * sight_.x_scale + sight_.x_offset, lanes(sight_.y), depth};
    if (g_view.perspective) {
      samples_.point.x *= depth;
      samples_.point.y *= depth;
    }
    const Lanes length = square_root(dot(normal, normal));
    samples_.normal = samples_.face_normal = normal * (1 / at_least(length, 1e-20f));
    samples_.values.set_colour(surface, own_colours(colours, centre));
    const LaneColour lit = light(active, x);
    return select(active, lit, result);
  }

  QV_LANE_FUNCTION void set_material(uint32_t material) {
    if (material == material_) return;
    material_ = material;
    const Surface_Type &surface = *patches_.materials_[material].surface;
    samples_.values = {surface, lanes(surface.colour)};
  }

  QV_LANE_FUNCTION LaneColour light(const Mask &active, int x) {
    const Material &material = patches_.materials_[material_];
    const Surface_Type &surface = *material.surface;
    const bool shadowed = !material.instance || material.instance->shadowed;
    ShadeGroup group = {.surface = surface,
                        .lights = g_pass.lights.reaching(material.instance),
                        .active = active,
                        .x = kLaneNumbers + x,
                        .y = pixel_row_,
                        .use_shadows = qv_current_scene->opt.shadows && shadowed,
                        .use_maps = surface.chrome && surface.chrome->enabled};
    if (patches_.grid_.per_pixel_x > 1) group.x /= patches_.grid_.per_pixel_x;
    if (material.texture_kinds) texture(group, material);
    ShadedLanes shaded;
    shade_samples(group, samples_, true, shaded);
    shaded.base.a = lanes(1);
    return shaded.base;
  }

  /// Texture layers work on one sample at a time. They change values that the next group needs
  /// anew.
  void texture(const ShadeGroup &group, const Material &material) {
    for (int i = 0; i < kLanes; ++i) {
      if (!group.active[i]) continue;
      QvShadeRequest request = {samples_.get(i), material.surface,  material.instance, group.x[i],
                                group.y,         group.use_shadows, group.use_maps};
      ProcessTexture(request, material.texture_kinds);
      samples_.set(i, request);
    }
    material_ = kNone;
  }

  static constexpr uint32_t kNone = UINT32_MAX;

  const Patches &patches_;
  const float row_;
  const int pixel_row_;
  const SightLines sight_;
  uint32_t material_ = kNone;
  SampleLanes samples_ = {};
};

QV_VECTORISED void Patches::shade_row(const SampleGroup *groups, int begin, int end, int row,
                                      QvRgba *colours) const {
  RowShader shader(*this, row);
  for (int i = begin; i < end; ++i) {
    const Mask &owner = groups[i].owner;
    const int x = i * kLanes;
    if (any(owner & static_cast<int32_t>(kKindBits))) {
      shader.shade(owner, x, colours + x);
    } else {
      for (int lane = 0; lane < kLanes; ++lane) colours[x + lane] = plain_[owner[lane]];
    }
  }
}

}  // namespace qv
