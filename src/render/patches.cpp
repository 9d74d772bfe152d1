/*
 * Keeps lists of patches while polygons are filled, and turns the owners of samples into colours
 * afterwards. An owner has the kind of its patch in the top two bits and an index into that kind's
 * list in the rest. Flat and Gouraud patches start as placeholders, which light_vertices() fills
 * in for up to kLanes vertices at once, so it has to run before shade_row() reads them. Lit
 * patches belong to the material that set_material() was given last. shade_row() passes groups
 * with lit or finished samples to a RowShader and evaluates the others sample by sample.
 */
#include "render/patches.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace qv {
namespace {

// Also the patch with the number kNobody, so samples that nothing covers come out as zeros.
constexpr QvRgba kClear = {0, 0, 0, 0};

template <class T>
void append(vec<T> &list, const T &item) {
  make_room(list, 1);
  list.push_back(item);
}

/// Where the values of a group of lanes are taken.
struct Place {
  Lanes x;
  float y;
};

template <class Patch>
LANE_FUNCTION Lanes value_at(const Patch &patch, const Gradient &gradient, const Place &place) {
  return gradient.at(place.x - patch.x, lanes(place.y - patch.y));
}

LANE_FUNCTION Lanes clamped(Lanes x) {
  return at_most(at_least(x, 0), 1);
}

/// The lines of sight through the samples of a row.
struct SightLines {
  float x_scale, x_offset;
  float y, y_scale;

  /// `row` in samples, counted as the grid says; the results belong to the eye depth 1, or to any
  /// without perspective.
  SightLines(const View &view, const Patches::Grid &grid, float row) {
    const float distance = view.perspective ? view.window_distance : 1;
    // The first sample lies on one border of the window and the last on the other, hence width -
    // 1; the maximum keeps a width of 1 from dividing by zero. With a width of 101, a scale and an
    // offset of 0.5 and the distance 1, sample 0 gets (0 - 0.5) / 0.5 = -1 and sample 100 gets 1.
    x_scale = 1 / (static_cast<float>(std::max(grid.width - 1, 1)) * view.x_scale * distance);
    x_offset = static_cast<float>(grid.left) * x_scale - view.x_offset / (view.x_scale * distance);
    const auto rows = static_cast<float>(std::max(grid.height - 1, 1));
    y = ((row + static_cast<float>(grid.bottom)) / rows - view.y_offset) /
        (view.y_scale * distance);
    // The step from one row to the next, for places that lie a little above or below this one.
    y_scale = 1 / (rows * view.y_scale * distance);
  }
};

}  // namespace

// --- adding --------------------------------------------------------------------------------------

void Patches::clear() {
  // Vertices that still wait are dropped unlit, since their patches go as well.
  unlit_.count = 0;
  unlit_.triangles.clear();
  // Patch 0 has to exist before any other, because its number means kNobody.
  plain_.assign(1, kClear);
  blends_.clear();
  lit_.clear();
  sides_.clear();
  images_.clear();
  tangents_.clear();
  materials_.clear();
}

// Counts the elements in use, not the room reserved for more, and leaves out the vertices that
// wait.
size_t Patches::bytes() const {
  return plain_.size() * sizeof(QvRgba) + blends_.size() * sizeof(Blend) +
         lit_.size() * sizeof(Lit) + sides_.size() * sizeof(Sides) +
         images_.size() * sizeof(Image) + tangents_.size() * sizeof(Tangents) +
         materials_.size() * sizeof(UsedMaterial);
}

Patches::Owner Patches::plain(const QvRgba &colour) {
  // Flat patches that wait are found by counting back from the end of plain_, so they need their
  // colours before anything is added behind them. The comparison below needs the last colour as
  // well.
  light_vertices();
  const QvRgba &last = plain_.back();
  // With only patch 0 in the list a new one is added even for a clear colour, as the answer 0
  // would mean that nobody owns the sample.
  const bool is_new = plain_.size() == 1 || colour.r != last.r || colour.g != last.g ||
                      colour.b != last.b || colour.a != last.a;
  if (is_new) append(plain_, colour);
  return static_cast<Owner>(plain_.size() - 1);
}

int Patches::await_light(const ScreenPolygon &polygon, int vertices, bool blended) {
  // A group has one surface, one instance and one kind of patch, and is lit early when the next
  // polygon doesn't fit. With kLanes at 8 and 6 vertices waiting, a triangle would make 9: the 6
  // are lit first and the triangle starts at place 0.
  if (unlit_.count + vertices > kLanes || &polygon.surface != unlit_.surface ||
      polygon.place.instance != unlit_.instance || blended == unlit_.triangles.empty()) {
    light_vertices();
    unlit_.surface = &polygon.surface;
    unlit_.instance = polygon.place.instance;
  }
  return std::exchange(unlit_.count, unlit_.count + vertices);
}

void Patches::add_flat(const ScreenPolygon &polygon) {
  const QvPipePoly &poly = polygon.poly;
  const int place = await_light(polygon, 1, false);
  unlit_.vertices.set(place, polygon.first_vertex(), vector_to_point(polygon.plane.normal),
                      poly.colours[0]);
  // Added only after await_light(), which may still fill in the waiting patches at the end of the
  // list. One vertex with the normal of the plane stands for the whole polygon.
  append(plain_, kClear);
}

void Patches::add_gouraud(const ScreenPolygon &polygon,
                          std::span<const TriangleGradients> triangles) {
  const QvPipePoly &poly = polygon.poly;
  const int count = poly.num_vertices;
  if (count > kLanes) {
    // A polygon too large for a group is lit on its own. What waits is lit first, so that the
    // blends added here can't come between the waiting ones and the end of the list.
    light_vertices();
    shade_polygon_vertices(pass_, {poly.vertices, static_cast<size_t>(count)}, poly.normals, count,
                           poly.colours, count, polygon.surface, polygon.place.instance,
                           polygon.plane.normal);
    for (const TriangleGradients &gradients : triangles) add_blend(gradients, poly.colours);
    return;
  }
  const int place = await_light(polygon, count, true);
  for (int i = 0; i < count; ++i) {
    unlit_.vertices.set(place + i, poly.vertices[i], poly.normals[i], poly.colours[i]);
  }
  for (const TriangleGradients &gradients : triangles) {
    // Corners are numbered within the polygon, so the place of its first vertex is kept to find
    // their colours in the group.
    unlit_.triangles.push_back({gradients, place});
    append(blends_, Blend());
  }
}

void Patches::light_vertices() {
  // Setting the count to 0 makes a second call do nothing.
  const int count = std::exchange(unlit_.count, 0);
  if (count == 0) return;
  shade_vertices(pass_, *unlit_.surface, unlit_.instance, count, unlit_.vertices);
  QvRgba colours[kLanes];
  for (int i = 0; i < count; ++i) colours[i] = one_of(unlit_.vertices.colour, i);
  if (unlit_.triangles.empty()) {
    // Each waiting vertex belongs to one plain patch, in the same order: with 3 waiting, the last
    // 3 patches get their colours.
    std::copy_n(colours, count, plain_.end() - count);
    return;
  }
  // The waiting triangles and the last blends correspond one to one, which is why nothing else may
  // be added to blends_ in between.
  Blend *blend = &*(blends_.end() - unlit_.triangles.size());
  for (const auto &[gradients, first] : unlit_.triangles) {
    *blend++ = make_blend(gradients, colours + first);
  }
  // An empty list is also the sign that flat patches wait, so it must not keep triangles that are
  // done.
  unlit_.triangles.clear();
}

Patches::Blend Patches::make_blend(const TriangleGradients &gradients, const QvRgba *colours) {
  const auto [a, b, c] = gradients.corners;
  Blend blend = {.x = gradients.x, .y = gradients.y, .value = {}, .dx = {}, .dy = {}};
  constexpr float QvRgba::*kChannels[] = {&QvRgba::r, &QvRgba::g, &QvRgba::b, &QvRgba::a};
  for (int i = 0; i < 4; ++i) {
    const auto channel = kChannels[i];
    // Fits a plane through the values at the three corners: the value at the patch's x and y, and
    // its change per sample in each direction.
    const auto [value, dx, dy] =
        gradients(colours[a].*channel, colours[b].*channel, colours[c].*channel);
    blend.value[i] = value;
    blend.dx[i] = dx;
    blend.dy[i] = dy;
  }
  return blend;
}

// No Gouraud triangles may be waiting here, as light_vertices() would take this blend for one of
// theirs.
void Patches::add_blend(const TriangleGradients &gradients, const QvRgba *colours) {
  append(blends_, make_blend(gradients, colours));
}

void Patches::set_material(const Material &material) {
  if (!materials_.empty() && materials_.back() == material) return;
  // Only some materials add sides, images or tangents, so the lists grow at different rates and a
  // run notes where it starts in each. If it starts at lit patch 10 and image 4, then lit patch 12
  // is number 2 of the run and has image 6.
  materials_.push_back({material, static_cast<uint32_t>(lit_.size()),
                        static_cast<uint32_t>(sides_.size()), static_cast<uint32_t>(images_.size()),
                        static_cast<uint32_t>(tangents_.size())});
}

void Patches::add_lit(const TriangleGradients &gradients, const ScreenPolygon &polygon,
                      Owner colour) {
  const QvPipePoly &poly = polygon.poly;
  const auto [a, b, c] = gradients.corners;
  const auto over = [&](const auto *values, auto axis) {
    return gradients(values[a].*axis, values[b].*axis, values[c].*axis);
  };
  const bool perspective = pass_.view.perspective;
  const QvPoint *vertices = poly.vertices, *normals = poly.normals;
  float nearness[3] = {1, 1, 1};
  // On the screen the reciprocal of the depth changes evenly, but the depth itself doesn't.
  // Halfway between depths of 2 and 4 it is (0.5 + 0.25) / 2 = 0.375, a depth of about 2.67 and
  // not 3.
  for (int i = 0; perspective && i < 3; ++i) nearness[i] = 1 / vertices[gradients.corners[i]].z;
  const Gradient depth =
      perspective ? gradients(nearness[0], nearness[1], nearness[2]) : over(vertices, &QvPoint::z);
  // The patch takes the latest material, so set_material() must have been called since clear().
  append(lit_, {gradients.x, gradients.y, over(normals, &QvPoint::x), over(normals, &QvPoint::y),
                over(normals, &QvPoint::z), depth, polygon.shows_back,
                static_cast<uint32_t>(materials_.size() - 1), colour});

  const UsedMaterial &material = materials_.back();
  if (material.has_sides) {
    Sides sides = {};
    for (int i = 0; i < 3; ++i) {
      // This weight is 1 at corner i and 0 along the opposite side. Divided by its slope it
      // becomes a distance in samples: a weight of 0.5 that changes by 0.125 per sample is 4
      // samples from the side. Without a slope the gradients stay zero, and move_inside() then
      // moves nothing for that side.
      const auto [value, dx, dy] = gradients(i == 0, i == 1, i == 2);
      const float length = std::hypot(dx, dy);
      if (length > 0) sides.distance[i] = {value / length, dx / length, dy / length};
    }
    append(sides_, sides);
  }
  if (material.reads_images()) {
    QdVector places[3];
    // Divided by the depth, texture places change evenly on the screen too; add_footprint()
    // divides by the weight to get them back.
    for (int i = 0; i < 3; ++i) places[i] = poly.texcoords[gradients.corners[i]] * nearness[i];
    const auto along = [&](float QdVector::*axis) {
      return gradients(places[0].*axis, places[1].*axis, places[2].*axis);
    };
    append(images_, {along(&QdVector::x), along(&QdVector::y), along(&QdVector::z)});
  }
  if (material.has_bumps()) {
    // A polygon without tangents still adds an entry of zeros, so that the numbers within the run
    // stay in step.
    Tangents tangents = {};
    constexpr float QvPoint::*kAxes[] = {&QvPoint::x, &QvPoint::y, &QvPoint::z};
    for (int i = 0; poly.has_tangents && i < 3; ++i) {
      tangents.u[i] = over(poly.tangents_u, kAxes[i]);
      tangents.v[i] = over(poly.tangents_v, kAxes[i]);
    }
    append(tangents_, tangents);
  }
}

// --- shading -------------------------------------------------------------------------------------

/// Shades groups of eight samples of a row.
class Patches::RowShader {
 public:
  RowShader(const Patches &patches, int row)
      : patches_(patches),
        row_(static_cast<float>(row)),
        pixel_row_((row + patches.grid_.bottom) / patches.grid_.per_pixel_y),
        view_(patches.pass_.view),
        sight_(view_, patches.grid_, row_ + 0.5f) {}

  LANE_FUNCTION void shade(const Mask &owners, int x, QvRgba *colours) {
    const Mask kinds = owners & static_cast<int32_t>(kKindBits);
    const Mask lit = kinds == static_cast<int32_t>(kLit);
    const Lanes column = to_float(kLaneNumbers + x);
    // Taken at whole sample numbers, as own_colour() does, so a blend doesn't depend on whether
    // its group has lit samples too.
    LaneColour result = own_colours(owners, {column, row_});
    // Each round lights one material and takes at least the first remaining sample out of `left`,
    // so the loop ends.
    for (Mask left = lit; any(left);) result = add_lit_samples(owners, x, left, result);
    for (int i = 0; i < kLanes; ++i) {
      if (static_cast<Owner>(kinds[i]) == kFinished) continue;
      colours[i] = {result.r[i], result.g[i], result.b[i], result.a[i]};
    }
  }

 private:
  /// The colours of plain and of blended patches.
  LANE_FUNCTION LaneColour own_colours(const Mask &owners, const Place &place) const {
    LaneColour result = {};
    for (int i = 0; i < kLanes; ++i) {
      const auto owner = static_cast<Owner>(owners[i]);
      // Neighbours mostly share an owner, and `same` already covers every lane of it, so a repeat
      // is skipped. Lanes of lit and finished samples keep zeros.
      if (owner == kNobody || (i > 0 && owners[i] == owners[i - 1])) continue;
      const Mask same = owners == owners[i];
      const Owner kind = owner & kKindBits;
      if (kind == 0) {
        result = select(same, lanes(patches_.plain_[owner]), result);
      } else if (kind == kBlend) {
        const Blend &patch = patches_.blends_[owner & ~kKindBits];
        const auto channel = [&](int i) __attribute__((always_inline)) {
          return clamped(value_at(patch, {patch.value[i], patch.dx[i], patch.dy[i]}, place));
        };
        result = select(same, {channel(0), channel(1), channel(2), channel(3)}, result);
      }
    }
    return result;
  }

  /// Lights the samples of one material among those that are left.
  LANE_FUNCTION LaneColour add_lit_samples(const Mask &owners, int x, Mask &left,
                                           const LaneColour &result) {
    const Place centre = {to_float(kLaneNumbers + x) + 0.5f, row_ + 0.5f};
    Mask active = {}, colours = {};
    shows_back_ = Mask{};
    Lanes depth = lanes(1), right = {}, up = {};
    // Lanes that aren't lit in this round get harmless values; their results are thrown away at
    // the end.
    LaneVector normal = lanes(QdVector{0, 0, -1});
    const Finish *finish = nullptr;
    for (int i = 0; i < kLanes; ++i) {
      if (!left[i] || active[i]) continue;
      const Lit &patch = patches_.lit_[static_cast<Owner>(owners[i]) & ~kKindBits];
      // The first sample left decides the material, and samples of others wait for a later round.
      // With patches A, B and C, of which A and C share a material, the first round lights A and C
      // and the second lights B.
      if (!any(active)) {
        set_material(patch.material);
        finish = patches_.materials_[material_].finish;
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
      // Lanes of other patches keep 0, which own_colours() skips as kNobody.
      colours = same ? Mask{} + static_cast<int32_t>(patch.colour) : colours;
      if (patch.shows_back) shows_back_ |= same;
      if (finish) add_finish(patch, x, same, centre);
      if (patches_.materials_[material_].has_sides) {
        move_inside(patch, same, centre, right, up, depth);
      }
      active |= same;
    }
    left &= ~active;

    const Surface &surface = *patches_.materials_[material_].surface;
    samples_.point = point_at(centre.x + right, depth, up);
    const Lanes length = square_root(dot(normal, normal));
    // Blended normals are shorter than 1 and may even cancel out, so the length is kept from being
    // zero.
    samples_.normal = samples_.face_normal = normal * (1 / at_least(length, 1e-20f));
    samples_.values.set_colour(surface, own_colours(colours, centre));
    const LaneColour lit = light(active, x);
    return select(active, lit, result);
  }

  /// Works out what the finish of a patch needs to know of its samples.
  LANE_FUNCTION void add_finish(const Lit &patch, int x, const Mask &same, const Place &centre) {
    const UsedMaterial &material = patches_.materials_[patch.material];
    if (material.reads_images()) add_footprint(patch, material, x, same);
    if (material.finish->reflections) add_spread(patch, same, centre);
  }

  /// Next to an edge a pattern would show what it has outside of the triangle: such samples are
  /// taken from a little inside.
  LANE_FUNCTION void move_inside(const Lit &patch, const Mask &same, const Place &centre,
                                 Lanes &right, Lanes &up, Lanes &depth) const {
    constexpr float kInside = 0.125f;
    const UsedMaterial &material = patches_.materials_[patch.material];
    // The position within the run, which also finds the patch's sides.
    const auto number = static_cast<uint32_t>(&patch - patches_.lit_.data()) - material.first_lit;
    Lanes x = {}, y = {};
    for (const Gradient &side : patches_.sides_[material.first_sides + number].distance) {
      // The sides are taken in turn, each with the movement so far counted in. Their gradients
      // have the length 1, so a step changes the distance by just as much: a sample 0.3 outside
      // has the distance -0.3, moves by 0.425 and ends up 0.125 inside.
      const Lanes distance = value_at(patch, side, centre) + x * side.dx + y * side.dy;
      const Lanes step = at_least(kInside - distance, 0);
      x += step * side.dx;
      y += step * side.dy;
    }
    right = same ? x : right;
    up = same ? y : up;
    // The depth follows the movement, so that the point stays on the plane of the triangle.
    depth = same ? depth + x * patch.depth.dx + y * patch.depth.dy : depth;
  }

  LANE_FUNCTION void add_footprint(const Lit &patch, const UsedMaterial &material, int x,
                                   const Mask &same) {
    const auto number = static_cast<uint32_t>(&patch - patches_.lit_.data()) - material.first_lit;
    const Image &image = patches_.images_[material.first_image + number];
    // Samples reach from border to border, but the image shows the middles of pixels.
    const Patches::Grid &grid = patches_.grid_;
    const auto width = static_cast<float>(grid.width), height = static_cast<float>(grid.height);
    const auto left = static_cast<float>(grid.left), bottom = static_cast<float>(grid.bottom);
    // With a width of 100 and no offset, sample 0 is taken at 0.5 * 0.99 = 0.495 and sample 99 at
    // 99.5 * 0.99 = 98.505.
    const Place place = {
        (to_float(kLaneNumbers + x) + (left + 0.5f)) * ((width - 1) / width) - left,
        (row_ + bottom + 0.5f) * (height - 1) / height - bottom};
    // Next to an edge the gradient may lead past what can be seen.
    const float least = view_.perspective ? 1 / view_.yon : 1;
    const Gradient &weight = image.weight;
    const Lanes scale = 1 / at_least(value_at(patch, weight, place), least);
    const Lanes u = value_at(patch, image.u, place) * scale;
    const Lanes v = value_at(patch, image.v, place) * scale;
    TextureFootprint &out = footprint_;
    out.u = same ? u : out.u;
    out.v = same ? v : out.v;
    // The quotient rule for u = U / W, which gives (U' - u * W') / W. With U' = 0.2, u = 0.5, W' =
    // 0.1 and W = 0.5 the change per sample is (0.2 - 0.05) / 0.5 = 0.3.
    out.u_dx = same ? (image.u.dx - u * weight.dx) * scale : out.u_dx;
    out.v_dx = same ? (image.v.dx - v * weight.dx) * scale : out.v_dx;
    out.u_dy = same ? (image.u.dy - u * weight.dy) * scale : out.u_dy;
    out.v_dy = same ? (image.v.dy - v * weight.dy) * scale : out.v_dy;
    if (!material.has_bumps()) return;
    const auto &[along_u, along_v] = patches_.tangents_[material.first_tangents + number];
    out.tangent_u = select(same, vector_at(patch, along_u, place), out.tangent_u);
    out.tangent_v = select(same, vector_at(patch, along_v, place), out.tangent_v);
  }

  LANE_FUNCTION static LaneVector vector_at(const Lit &patch, const Gradient (&axes)[3],
                                            const Place &place) {
    return {value_at(patch, axes[0], place), value_at(patch, axes[1], place),
            value_at(patch, axes[2], place)};
  }

  LANE_FUNCTION void add_spread(const Lit &patch, const Mask &same, const Place &centre) {
    const Lanes depth = value_at(patch, patch.depth, centre);
    const LaneVector here = point_at(centre.x, depth);
    // The differences to the places one sample to the right and one row up tell how much of the
    // surface a sample spans. The depth has to move along, or slanted surfaces would seem to face
    // the eye.
    const LaneVector right = point_at(centre.x + 1, depth + patch.depth.dx);
    const LaneVector above = point_at(centre.x, depth + patch.depth.dy, lanes(1));
    spread_.point_dx = select(same, right - here, spread_.point_dx);
    spread_.point_dy = select(same, above - here, spread_.point_dy);
    const auto &[nx, ny, nz] = std::tie(patch.normal_x, patch.normal_y, patch.normal_z);
    // Normals are gradients, so their change per sample is the same all over the patch and needs
    // no second evaluation.
    spread_.normal_dx = select(same, lanes(QdVector{nx.dx, ny.dx, nz.dx}), spread_.normal_dx);
    spread_.normal_dy = select(same, lanes(QdVector{nx.dy, ny.dy, nz.dy}), spread_.normal_dy);
  }

  /// A place in eye space by what a patch has as its depth there.
  LANE_FUNCTION LaneVector point_at(Lanes x, Lanes depth, Lanes rows_up = lanes(0)) const {
    // Next to an edge the gradient may lead past what can be seen.
    if (view_.perspective) depth = 1 / at_least(depth, 1 / view_.yon);
    // The line of sight at depth 1. Under perspective it is stretched by the depth, so an x of 0.5
    // becomes 2 at a depth of 4; otherwise x and y don't depend on the depth.
    const LaneVector point = {x * sight_.x_scale + sight_.x_offset,
                              sight_.y + rows_up * sight_.y_scale, depth};
    return view_.perspective ? LaneVector{point.x * depth, point.y * depth, depth} : point;
  }

  LANE_FUNCTION void set_material(uint32_t material) {
    // Neighbouring groups often share a material, so the surface's values are loaded only when it
    // changes.
    if (material == material_) return;
    material_ = material;
    const Surface &surface = *patches_.materials_[material].surface;
    samples_.values = {surface, lanes(surface.colour)};
  }

  LANE_FUNCTION LaneColour light(const Mask &active, int x) {
    const Material &material = patches_.materials_[material_];
    const Surface &surface = *material.surface;
    const Instance *instance = material.place->instance;
    RenderPass &pass = patches_.pass_;
    // Without an instance nothing can refuse shadows, so they are received.
    const bool shadowed = !instance || instance->shadowed;
    ShadeGroup group = {.pass = pass,
                        .shaded_samples = pass.statistics.shaded_samples,
                        .surface = surface,
                        .lights = pass.lights.reaching(instance),
                        .active = active,
                        .x = kLaneNumbers + (x + patches_.grid_.left),
                        .y = pixel_row_,
                        .use_shadows = pass.options.shadows && shadowed,
                        .use_maps = surface.chrome && surface.chrome->enabled,
                        .shows_back = &shows_back_};
    // Turns samples into pixels of the whole image: at 2 samples per pixel, samples 8 to 15 belong
    // to pixels 4 to 7, two each.
    if (patches_.grid_.per_pixel_x > 1) group.x /= patches_.grid_.per_pixel_x;
    if (const Finish *finish = material.finish) {
      group.reflections = finish->reflections ? &*finish->reflections : nullptr;
      group.spread = &spread_;
      if (finish->textures) {
        finish->textures->apply(footprint_, active, samples_);
        material_ = kNone;  // the next group needs the surface's own values
      }
    }
    ShadedLanes shaded;
    shade_samples(group, samples_, true, shaded);
    // Lit samples come out opaque, whatever alpha their colour patch has.
    shaded.base.a = lanes(1);
    return shaded.base;
  }

  static constexpr uint32_t kNone = UINT32_MAX;

  const Patches &patches_;
  const float row_;
  const int pixel_row_;
  const View &view_;
  const SightLines sight_;
  uint32_t material_ = kNone;
  SampleLanes samples_ = {};
  TextureFootprint footprint_ = {};
  SurfaceSpread spread_;
  Mask shows_back_ = {};
};

/// The colour of a plain or a blended patch at one sample.
QvRgba Patches::own_colour(Owner owner, float x, float y) const {
  // Testing one bit is enough, since shade_row() calls this only for groups without lit or
  // finished samples.
  if (!(owner & kBlend)) return plain_[owner];
  const Blend &patch = blends_[owner & ~kKindBits];
  FourFloats colour = patch.value + (y - patch.y) * patch.dy + (x - patch.x) * patch.dx;
  // Gradients may overshoot at the edges of a triangle, so the colour is kept between 0 and 1. A
  // NaN fails the comparison and becomes 0.
  colour = colour > 0 ? colour : FourFloats{};
  return std::bit_cast<QvRgba>(colour < 1 ? colour : FourFloats{} + 1);
}

VECTORISED void Patches::shade_row(const SampleGroup *groups, int begin, int end, int row,
                                   QvRgba *colours) const {
  // One shader serves the whole range, so the material it has loaded carries over from group to
  // group.
  RowShader shader(*this, row);
  for (int i = begin; i < end; ++i) {
    const Mask &owner = groups[i].owner;
    // `begin` and `end` count groups, while `colours` starts at the first sample of the row, even
    // if `begin` isn't 0.
    const int x = i * kLanes;
    // kFinished has the bit of kLit as well, so a group with finished samples goes to the shader,
    // which leaves their colours alone; the loop below would overwrite them.
    if (any(owner & static_cast<int32_t>(kLit))) {  // or finished
      shader.shade(owner, x, colours + x);
    } else {
      for (int lane = 0; lane < kLanes; ++lane) {
        colours[x + lane] = own_colour(static_cast<Owner>(owner[lane]),
                                       static_cast<float>(x + lane), static_cast<float>(row));
      }
    }
  }
}

}  // namespace qv
