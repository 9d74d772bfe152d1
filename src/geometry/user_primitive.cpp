/*
 * Lets a host's callback supply the polygons of a primitive. A UdpCycle asks it for contours and
 * their corners, and the answers are sent to a sink, measured for a bounding box or searched for
 * the plane of a surface; for a file they are turned into a mesh first. A walk starts with begin()
 * and closes with end(), and a contour's corners are read to their end before the next contour is
 * asked for. While rendering, colour, surface and plane normal outlast the request that brought
 * them, so the order in which answers are taken matters.
 */
#include "geometry/user_primitive.h"

#include <cfloat>

#include "core/colour.h"
#include "core/output.h"
#include "core/report.h"
#include "geometry/capture.h"
#include "geometry/convert.h"
#include "geometry/polygon_sink.h"
#include "geometry/primitive_command.h"
#include "geometry/user_primitive_cycle.h"
#include "scene/scene.h"

namespace qv {

namespace {

/// Values that a host gives for some of a contour's corners. Each holds for the corners after it,
/// and the first one for those before it as well.
template <class T>
class CornerValues {
 public:
  void clear() { values_.clear(); }
  bool empty() const { return values_.empty(); }
  // Corners must come in rising order. The gap since the last value is filled with that value, or
  // with the new one if it is the first: A at corner 1 and B at corner 3 give A, A, A, B.
  void set(size_t corner, const T &value) {
    values_.resize(corner, values_.empty() ? value : values_.back());
    values_.push_back(value);
  }
  /// Fills the values of all corners in, if there are any.
  bool copy_to(vec<T> &out, size_t corners) const {
    if (values_.empty()) return false;
    // Corners behind the last value repeat it: with five corners, A, A, A, B becomes A, A, A, B,
    // B. The output must already have room for all corners.
    std::fill(std::copy(values_.begin(), values_.end(), out.begin()),
              out.begin() + static_cast<std::ptrdiff_t>(corners), values_.back());
    return true;
  }

 private:
  vec<T> values_;
};

/// Sends the polygons of one primitive.
class UserPrimitiveRenderer {
 public:
  UserPrimitiveRenderer(UdpCycle &cycle, PolygonSink &sink)
      : cycle_(cycle), sink_(sink), wants_(sink.wants()), colour_(wants_.colour) {}

  void run() {
    constexpr uint16_t kPolygonWants = QV_UDP_WANTS_COLOUR | QV_UDP_WANTS_OPACITY |
                                       QV_UDP_WANTS_PLANE_NORMAL | QV_UDP_WANTS_SURFACE;
    bool visible = true;
    while (cycle_.next_contour(kPolygonWants)) {
      if (!cycle_.is_hole()) read_polygon();
      // Holes are read even when they will not be sent, as a colour that comes with their corners
      // stays in force for what follows.
      read_contour();
      if (cycle_.failed()) return;
      // The holes of a polygon that is not seen are not seen either.
      if (!cycle_.is_hole()) {
        visible = send();
      } else if (visible) {
        send();
      }
    }
    if (cycle_.contours() == 0 && !cycle_.failed()) {
      report(Severity::error, "ERR_UDP_NO_POLYS", kCaller, sink_.instance_name());
    }
  }

  static constexpr char kCaller[] = "render_userdefined_prim()";

 private:
  // Runs for outlines only, so the holes that follow keep the plane normal and polygon colour of
  // their outline.
  void read_polygon() {
    const QvUdpRequest &answer = cycle_.request();
    plane_normal_ = cycle_.direction(QV_UDP_HAS_PLANE_NORMAL, QV_UDP_HAS_PLANE_NORMAL_TO_NORMALISE,
                                     answer.plane_normal);
    // The surface goes before the colour, because a change of surface resets the colour in force
    // and would wipe out the one given with this polygon.
    if (const char *name = cycle_.value(QV_UDP_HAS_SURFACE, answer.surface_name)) use_surface(name);
    polygon_colour_.reset();
    take_colour(answer.polygon_colour, answer.polygon_opacity);
    // Set only when the host gave this polygon a colour of its own. It then holds the opacity in
    // force, too.
    if (cycle_.value(QV_UDP_HAS_COLOUR, answer.polygon_colour)) polygon_colour_ = colour_;
  }

  // An unknown name is reported and leaves the surface as it was. Naming the current surface again
  // changes nothing, so a colour in force survives it.
  void use_surface(const char *name) {
    if (!wants_.surfaces) return;
    Surface *const surface = lookup_surface(name);
    if (!surface) {
      report(Severity::error, "ERR_UDP_NO_SURF", kCaller, name, cycle_.contours(),
             sink_.instance_name());
    } else if (surface != surface_) {
      surface_ = surface;
      sink_.set_surface(surface->name == kInheritedSurface ? sink_.inherited_surface() : *surface);
      colour_ = wants_.colour;
    }
  }

  /// They stay in force until the host or a surface brings others.
  void take_colour(const QdColor *colour, const float *opacity) {
    if (cycle_.value(QV_UDP_HAS_COLOUR, colour)) {
      // The host's colour has no opacity, so the one in force is kept. An opacity may also come
      // alone and then leaves the colour as it is.
      colour_ = {colour->r, colour->g, colour->b, colour_.a};
    }
    if (cycle_.value(QV_UDP_HAS_OPACITY, opacity)) colour_.a = std::clamp(*opacity, 0.0f, 1.0f);
  }

  uint16_t wanted() const {
    int wanted = 0;
    if (wants_.vertex_attributes) {
      wanted |= QV_UDP_WANTS_NORMAL | QV_UDP_WANTS_COLOUR | QV_UDP_WANTS_OPACITY;
    }
    if (wants_.uv) wanted |= QV_UDP_WANTS_TEXTURE;
    if (wants_.tangents) wanted |= QV_UDP_WANTS_TANGENT_U | QV_UDP_WANTS_TANGENT_V;
    return static_cast<uint16_t>(wanted);
  }

  void read_contour() {
    vertices_.clear();
    colours_.clear();
    normals_.clear();
    texcoords_.clear();
    tangents_u_.clear();
    tangents_v_.clear();
    while (cycle_.next_vertex(wanted())) {
      const QvUdpRequest &answer = cycle_.request();
      // Taken before the corner is added, so it is the number of this corner, from 0.
      const size_t corner = vertices_.size();
      vertices_.push_back(vector_to_point(*answer.vertex));
      take_colour(answer.colour, answer.opacity);
      // Every corner gets a colour, given or carried over, so this list is always as long as the
      // vertices. The other attributes may have gaps, which CornerValues fills.
      colours_.push_back(colour_);
      const auto take = [&](CornerValues<QvPoint> &values, uint16_t flag, uint16_t to_normalise,
                            const QdVector *pointer) {
        if (const auto v = cycle_.direction(flag, to_normalise, pointer)) {
          values.set(corner, vector_to_point(*v));
        }
      };
      take(normals_, QV_UDP_HAS_NORMAL, QV_UDP_HAS_NORMAL_TO_NORMALISE, answer.normal);
      take(tangents_u_, QV_UDP_HAS_TANGENT_U, QV_UDP_HAS_TANGENT_U_TO_NORMALISE, answer.tangent_u);
      take(tangents_v_, QV_UDP_HAS_TANGENT_V, QV_UDP_HAS_TANGENT_V_TO_NORMALISE, answer.tangent_v);
      if (const float *uv = cycle_.value(QV_UDP_HAS_TEXTURE, answer.texture)) {
        texcoords_.set(corner, {uv[0], uv[1], 1});
      }
    }
  }

  /// False when the contour was dropped.
  bool send() {
    const size_t size = vertices_.size();
    PolygonArrays &arrays = sink_.reserve(static_cast<int>(size));
    QvPipePoly poly = sink_.new_polygon(static_cast<int>(size));
    std::ranges::copy(vertices_, arrays.vertices.begin());
    if (wants_.vertex_attributes) {
      std::ranges::copy(colours_, arrays.colours.begin());
      poly.num_colours = poly.num_vertices;
      if (normals_.copy_to(arrays.normals, size)) poly.num_normals = poly.num_vertices;
    } else {
      // With one colour for the whole polygon, its own goes first. Otherwise it is the colour in
      // force after the last corner was read.
      arrays.colours[0] = polygon_colour_.value_or(colour_);
      poly.num_colours = 1;
    }
    poly.texture_kinds = 0xc0;
    poly.has_uv = wants_.uv && texcoords_.copy_to(arrays.texcoords, size);
    // Tangents count only when the host gave both directions for this contour, at one corner at
    // least.
    poly.has_tangents = wants_.tangents && tangents_u_.copy_to(arrays.tangents_u, size) &&
                        tangents_v_.copy_to(arrays.tangents_v, size);
    // Where lines are wanted, two corners make an open line instead of a polygon that runs there
    // and back.
    poly.closed = !(wants_.lines && size == 2);
    poly.is_hole = cycle_.is_hole();
    poly.hole_vertex_count = cycle_.hole_follows();
    // A polygon with holes needs a plane normal. If the host gave none, it is computed from the
    // outline and stays stored, so that the holes get the same one.
    if (cycle_.hole_follows() && !cycle_.is_hole() && !plane_normal_) {
      polygon_normal_newell(vertices_, plane_normal_.emplace());
    }
    // Points into this renderer, and holds until the next outline is read.
    if (cycle_.is_hole() || cycle_.hole_follows()) poly.plane_normal = &*plane_normal_;
    return sink_.send(poly);
  }

  UdpCycle &cycle_;
  PolygonSink &sink_;
  const PolygonWants &wants_;
  Surface *surface_ = nullptr;  ///< last named
  QvRgba colour_;               ///< in force
  std::optional<QvRgba> polygon_colour_;
  std::optional<QdVector> plane_normal_;

  // Of the contour under way.
  vec<QvPoint> vertices_;
  vec<QvRgba> colours_;
  CornerValues<QvPoint> normals_, tangents_u_, tangents_v_;
  CornerValues<QdVector> texcoords_;
};

}  // namespace

UserPrimitive::~UserPrimitive() {
  if (!data.callback || !data.initialised) return;
  // The request works on a copy of the data, so it does not depend on the primitive that is being
  // destroyed.
  call_afterwards([data = data]() mutable { UdpCycle(data, "").send(QV_UDP_DELETE); });
}

void UserPrimitive::render(PolygonSink &sink) {
  if (!data.callback || !smooth_user_primitive(data, sink)) return;
  UdpCycle cycle(data, UserPrimitiveRenderer::kCaller, sink.instance_name());
  if (!cycle.begin()) return;
  // The run may stop early when a request fails; the cycle is ended all the same.
  UserPrimitiveRenderer(cycle, sink).run();
  cycle.end();
}

// Asks the host for its box first and walks through all corners only when it gives none and
// `enumerate` is set. Without a callback, or when the cycle fails to begin or end, there is no
// box.
std::optional<BoundingBox> UserPrimitive::bounds(bool enumerate) {
  if (!data.callback) return std::nullopt;
  UdpCycle cycle(data, running_command());
  if (!cycle.begin()) return std::nullopt;

  std::optional<BoundingBox> box;
  const bool answered = cycle.send(QV_UDP_BOX);
  const QdVector *const minimum = cycle.value(QV_UDP_HAS_BOX, cycle.request().box_minimum);
  const QdVector *const maximum = cycle.value(QV_UDP_HAS_BOX, cycle.request().box_maximum);
  if (answered && minimum && maximum) {
    const auto is_limited = [](const QdVector &v) {
      // A coordinate of FLT_MAX or beyond, of either sign, stands for an unlimited primitive. That
      // counts as an answer, so the corners are not tried then.
      return std::max({std::abs(v.x), std::abs(v.y), std::abs(v.z)}) < FLT_MAX;
    };
    if (is_limited(*minimum) && is_limited(*maximum)) box = box_between(*minimum, *maximum);
  } else if (enumerate) {
    while (cycle.next_contour()) {
      while (cycle.next_vertex()) extend_box(box, *cycle.request().vertex);
    }
  }
  return cycle.end() ? box : std::nullopt;
}

// Finds the plane of the first polygon with the given surface that has a usable normal: a point on
// it and the host's normal, or one computed from its corners. The walk ends there.
std::optional<SurfacePlane> query_user_primitive(UserPrimitive &primitive, const Surface &surface,
                                                 bool &has_others) {
  constexpr uint16_t kWants = QV_UDP_WANTS_SURFACE | QV_UDP_WANTS_PLANE_NORMAL;
  constexpr size_t kEnoughPoints = 25;
  has_others = false;
  if (!primitive.data.callback) return std::nullopt;
  UdpCycle cycle(primitive.data, running_command());
  if (!cycle.begin()) return std::nullopt;

  std::optional<SurfacePlane> found;
  bool matches = false, some_inherit = false;
  std::optional<QdVector> normal;
  vec<QvPoint> points;
  while (!found && cycle.next_contour(kWants)) {
    if (!cycle.is_hole()) {
      const QvUdpRequest &answer = cycle.request();
      const char *const name = cycle.value(QV_UDP_HAS_SURFACE, answer.surface_name);
      // A polygon without a name goes with the last one named before it. Until a name comes,
      // nothing matches.
      if (name) matches = surface.name == name;
      some_inherit |= !name || std::string_view(name) == kInheritedSurface;
      has_others |= !matches && !some_inherit;
      normal = cycle.direction(QV_UDP_HAS_PLANE_NORMAL, QV_UDP_HAS_PLANE_NORMAL_TO_NORMALISE,
                               answer.plane_normal);
    }
    points.clear();
    while (cycle.next_vertex()) {
      // The first 25 corners are enough for the normal. The rest are still requested, so that the
      // walk reaches the next contour.
      if (points.size() < kEnoughPoints) {
        points.push_back(vector_to_point(*cycle.request().vertex));
      }
    }
    if (cycle.failed() || !matches || cycle.is_hole()) continue;
    QdVector own;
    // The host's normal has precedence. Without it, fewer than three corners or a failed
    // computation leave the search to go on with the next polygon.
    if (normal || (points.size() >= 3 && polygon_normal_newell(points, own))) {
      found = {xyz(points[0]), normal.value_or(own)};
    }
  }
  // A plane is only found while the surface matches, so finding one clears what earlier polygons
  // had set.
  if (matches) has_others = false;
  return cycle.end() ? found : std::nullopt;
}

void UserPrimitive::list() const {
  print_text("\t\tUser defined primitive,\n");
  print_text("\t\t\tFunction callback address = %p\n", reinterpret_cast<void *>(data.callback));
  print_text("\t\t\tUser-defined pointer # 1 = %ld\n", static_cast<long>(data.user1));
  print_text("\t\t\tUser-defined pointer # 2 = %ld\n", static_cast<long>(data.user2));
}

// Writes the polygons as an indexed mesh instead of the callback, which means nothing outside the
// running program. A failed conversion marks the file as failed, while an empty mesh writes
// nothing.
void UserPrimitive::write(BdfWriter &file) const {
  // Its polygons come from the host, who may change his two words with every request.
  auto &self = const_cast<UserPrimitive &>(*this);
  const std::optional<Mesh> mesh = convert_to_mesh(self);
  if (!mesh) {
    file.fail();
  } else if (!mesh->empty()) {
    IndexedPolygons primitive(*mesh);
    primitive.bounding_box = vertex_bounds(primitive.mesh);
    primitive.write(file);
  }
}

bool define_userdefined(Args &args) {
  void *callback;
  int32_t user1, user2;
  // All arguments are read before anything is added, so a bad or surplus one leaves no primitive
  // behind.
  if (!args.parse_pointer(callback) || !args.parse_long(user1) || !args.parse_long(user2) ||
      !args.end_list()) {
    return false;
  }
  add_primitive<UserPrimitive>(
      UserPrimitiveData{reinterpret_cast<QvUdpCallback>(callback), user1, user2});
  return true;
}

}  // namespace qv
