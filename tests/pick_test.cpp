/*
 * Drives picking through the public calls and compares the pick list, the selection flags of
 * meshes and the reports with independent answers. Random views of a crowd of cubes are checked
 * against a plain ray caster and a polygon clipper in double precision, and combinations of
 * method, mode and type against a small model of the rules. The other tests follow the list
 * through renames, deletions, renders, refused calls and callbacks made during a pick. Instance
 * picks live in the list, while polygon picks also set flags in the object's mesh, which its
 * instances share.
 */
#include <cmath>
#include <random>

#include "geometry/user_primitive.h"
#include "meshes.h"
#include "quivex/quivex.h"
#include "scene/scene.h"
#include "screen.h"

using namespace qv;

namespace {

using Names = std::vector<std::string>;

const QvPickInfo &info() {
  const QvPickInfo *info = nullptr;
  Qv_Inquire_Pick(qk_pickinfo, &info, CMDEND);
  return *info;
}

/// The elements as "name", or as "name-state" when they are unselected.
Names elements() {
  Names names;
  // The order of the list is kept, since tests compare it. Helpers below take a hyphen to mean
  // unselected, so no instance here may have one in its name.
  for (const QvPickElement *e = info().elements; e; e = e->next) {
    names.push_back(e->selected ? e->instance_name
                                : std::string(e->instance_name) + "-" + std::to_string(e->state));
  }
  return names;
}

class PickTest : public LibraryTest {
 protected:
  static Object &add_mesh(const std::string &name, Mesh mesh) {
    Object &object = *add_object(name);
    auto primitive = std::make_unique<IndexedPolygons>(std::move(mesh));
    // The box starts at the first vertex and grows from there, so the mesh must have at least one.
    BoundingBox box = {primitive->mesh[kVertices].data[0], primitive->mesh[kVertices].data[0]};
    for (const QdVector &vertex : primitive->mesh[kVertices].data) box.include(vertex);
    primitive->bounding_box = box;
    object.primitives.push_back(std::move(primitive));
    // No command closes the definition that add_object began, so the flag is cleared by hand.
    g_scene->defining_object = false;
    return object;
  }
  // An empty object name makes an instance without an object, which serves as a group. The parent
  // must exist already, so groups are placed before their members.
  static Instance &place(const std::string &object, const std::string &name,
                         const QdVector &offset = {}, const std::string &parent = "world") {
    Instance &instance = object.empty() ? *create_null_instance(name) : *add_instance(object, name);
    make_translate_matrix(instance.matrix, offset, false);
    attach_child(tok::INSTANCE, parent, name);
    return instance;
  }
  // Needs an object whose first primitive is an IndexedPolygons, as add_mesh makes it; the cast is
  // unchecked. Flags read here hold for every instance of the object.
  static Mesh &mesh_of(const std::string &object) {
    return static_cast<IndexedPolygons &>(*find_object(object)->primitives[0]).mesh;
  }
};

// --- against brute force ------------------------------------------------------------------------

struct Point {
  double x, y, z;
  // The product of two points is the dot product; with a number it scales.
  double operator*(const Point &o) const { return x * o.x + y * o.y + z * o.z; }
  Point operator-(const Point &o) const { return {x - o.x, y - o.y, z - o.z}; }
  Point operator+(const Point &o) const { return {x + o.x, y + o.y, z + o.z}; }
  Point operator*(double s) const { return {x * s, y * s, z * s}; }
};
Point cross(const Point &a, const Point &b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
// The length must not be zero, or the result is not finite.
Point unit(const Point &p) {
  return p * (1 / std::sqrt(p * p));
}
// Rounds to the single precision that the library takes.
QdVector single(const Point &p) {
  return {float(p.x), float(p.y), float(p.z)};
}

// A face already moved to world space, so the ray caster needs no matrices. The number is the
// face's index in its mesh.
struct WorldPolygon {
  std::string instance;
  int number;
  std::vector<Point> corners;  ///< convex
};

struct Hit {
  const WorldPolygon *polygon = nullptr;
  // Stands for no hit yet: it exceeds the distances met in these scenes.
  double distance = 1e9;
  bool certain = true;  ///< no edge is so near that rounding decides
};

// Meets the plane of each polygon, then tests whether the point lies inside all edges, and keeps
// the nearest. With a plane at z = 1, a start at z = 9 and the direction (0, 0, -1), the distance
// is (1 - 9) / -1 = 8. The direction must have unit length for this to be a true distance.
Hit cast(const std::vector<WorldPolygon> &polygons, const Point &from, const Point &along) {
  Hit hit;
  for (const WorldPolygon &polygon : polygons) {
    const std::vector<Point> &p = polygon.corners;
    const Point normal = unit(cross(p[1] - p[0], p[2] - p[0]));
    const double distance = normal * (p[0] - from) / (normal * along);
    // Written as a negation so that NaN, from a ray lying within the plane, is dropped along with
    // planes behind the start.
    if (!(distance > 0)) continue;
    const Point place = from + along * distance;
    double least = 1e9;
    for (size_t i = 0; i < p.size(); ++i) {
      const Point edge = unit(p[(i + 1) % p.size()] - p[i]);
      // The normal follows the winding of the corners, so inside is positive for either winding.
      // For an inner point, the least value is the distance to the nearest edge.
      least = std::min(least, cross(edge, place - p[i]) * normal);
    }
    // One doubtful polygon spoils the whole ray, even if another is nearer, because the library
    // might round the other way. Grazing rays count as doubtful too.
    if (std::abs(least) < 1e-3 || std::abs(normal * along) < 1e-3) hit.certain = false;
    // The flag is carried over, so a nearer hit does not erase an earlier doubt.
    if (least > 0 && distance < hit.distance) hit = {&polygon, distance, hit.certain};
  }
  return hit;
}

/// A crowd of cubes, turned and stretched, and cameras at random places among and around them.
class PickViewsTest : public PickTest {
 protected:
  static constexpr int kCubes = 60;

  // Places all cubes from one shared mesh and stores their 360 world faces. The matrices must stay
  // as they are afterwards, or the stored faces no longer agree with the scene.
  PickViewsTest() {
    add_mesh("cube", make_cube());
    for (int i = 0; i < kCubes; ++i) {
      const std::string name = "c" + std::to_string(i);
      Instance &cube = place("cube", name);
      // Values inside braces are evaluated from left to right, so the fixed seed gives the same
      // crowd with any compiler that draws the same numbers.
      make_scale_matrix(cube.matrix, {number(0.3, 3), number(0.3, 3), number(0.3, 3)}, false);
      make_rotate_matrix(cube.matrix, tok::X_AXIS, number(0, 360), false);
      make_rotate_matrix(cube.matrix, tok::Y_AXIS, number(0, 360), false);
      make_translate_matrix(cube.matrix, {number(-9, 9), number(-9, 9), number(-9, 9)}, false);
      const Mesh &mesh = mesh_of("cube");
      for (const MeshPolygon face : mesh.polygons()) {
        WorldPolygon &polygon = polygons_.emplace_back(WorldPolygon{name, face.number, {}});
        for (const int32_t corner : mesh.corners(kVertices, face)) {
          const QdVector p = transform_position(mesh[kVertices].at(corner), cube.matrix);
          polygon.corners.push_back({p.x, p.y, p.z});
        }
      }
    }
    // Leaf mode reports the cube itself, not a parent, and select mode keeps a repeated pick from
    // toggling it off.
    Qv_Pick(qk_selectmode, qk_select, CMDSEP, qk_hierarchymode, qk_leaf, CMDEND);
  }

  /// Objects are tested by a box of their own, or else by those of their primitives.
  static void give_box(bool own) {
    Object &cube = *find_object("cube");
    // The box equals that of the only primitive, so both ways must give the same picks.
    cube.bounding_box = own ? cube.primitives[0]->bounding_box : std::nullopt;
  }

  // Narrowing to float happens here, so the library and the reference calculation start from the
  // same value.
  float number(double low, double high) {
    return static_cast<float>(std::uniform_real_distribution<double>(low, high)(random_));
  }
  Point somewhere(double reach) {
    return {number(-reach, reach), number(-reach, reach), number(-reach, reach)};
  }

  /// The polygon that is selected, as "instance number".
  static std::string picked(bool polygon) {
    std::string text;
    for (const std::string &name : elements()) {
      if (name.find('-') == std::string::npos) text += name;
    }
    // A face is only added to a named instance. Should several instances or faces be selected by
    // mistake, the text grows longer and the comparison fails.
    if (text.empty() || !polygon) return text;
    const vec<uint8_t> &flags = mesh_of("cube").selected;
    for (size_t i = 0; i < flags.size(); ++i) {
      if (flags[i]) text += " " + std::to_string(i);
    }
    return text;
  }
  // Uses the same form as picked(), such as "c12 3" for face 3 of c12, and is empty for a miss.
  static std::string expected(const Hit &hit, bool polygon) {
    if (!hit.polygon) return "";
    const std::string &name = hit.polygon->instance;
    return polygon ? name + " " + std::to_string(hit.polygon->number) : name;
  }
  // Entries may stay in the list as unselected after this, which is why readers of the list filter
  // them out.
  static void unselect_all() { Qv_Pick(qk_method, qk_none, CMDEND); }

  struct Eye {
    Point from, right, up, ahead;
  };
  /// Turns the active camera to a random view.
  Eye look_around(bool perspective) {
    Camera::Settings &camera = g_scene->active_camera->settings;
    const Point from = somewhere(25), at = somewhere(4), up = {0, 1, 0};
    camera.look_from = single(from);
    camera.look_at = single(at);
    camera.projection = perspective ? tok::PERSPECTIVE : tok::ORTHOGRAPHIC;
    camera.window_width = 12;
    camera.window_height = 8;
    camera.window_distance = 10;
    Eye eye;
    eye.from = from;
    eye.ahead = unit(at - from);
    eye.right = unit(cross(eye.ahead, up));
    // Needs no scaling, as both factors are unit vectors at right angles.
    eye.up = cross(eye.right, eye.ahead);
    return eye;
  }
  // Near the vertical, within about 14 degrees, the cross product with the y axis shrinks and the
  // frame built from it becomes unreliable. Such views are skipped.
  bool is_steep(const Eye &eye) const { return std::abs(eye.ahead.y) > 0.97; }

  // Filled by the constructor and only read by the tests.
  std::vector<WorldPolygon> polygons_;
  // The fixed seed makes a failing step number repeatable.
  std::mt19937 random_{7};
};

TEST_F(PickViewsTest, RaysMeetWhatIsNearest) {
  int hits = 0;
  for (const bool polygon : {false, true}) {
    Qv_Pick(qk_type, polygon ? qk_polygon : qk_instance, CMDEND);
    for (int i = 0; i < 2000; ++i) {
      const Point from = somewhere(15), along = unit(somewhere(5) - from);
      const Hit hit = cast(polygons_, from, along);
      if (!hit.certain) continue;
      const QdVector origin = single(from), direction = single(along);
      // Alternates between the object's own box and that of its primitive.
      give_box(i % 2);
      // Without this, a ray that misses would still show the cube from the step before.
      unselect_all();
      Qv_Pick(qk_method, qk_byrayintersect, &origin, &direction, CMDEND);
      ASSERT_EQ(picked(polygon), expected(hit, polygon)) << i;
      if (!hit.polygon) continue;
      ++hits;
      ASSERT_NEAR(info().closest_distance, hit.distance, 1e-3);
    }
  }
  // Guards against a test that passes because nearly all rays miss or are skipped as doubtful.
  EXPECT_GT(hits, 1000);
}

TEST_F(PickViewsTest, PointsOfAViewMeetWhatTheyShow) {
  int hits = 0;
  const float aspect = 1.5f;
  for (int i = 0; i < 3000; ++i) {
    // The two low bits of i run through all four combinations of type and projection.
    const bool polygon = i & 1, perspective = i & 2;
    const Eye eye = look_around(perspective);
    const float x = number(0.1, 0.9), y = number(0.1, 0.9);
    // Multiselect is off, so the window acts as a ray through its middle, at (x, y), and its size
    // should not matter.
    const float corners[] = {x - 0.1f, y - 0.1f, x + 0.1f, y + 0.1f};
    // Turns image fractions into an offset on the window: x = 0.75 and y = 0.25 give 3 to the
    // right and 2 down.
    const Point aside = eye.right * ((x - 0.5) * 12) + eye.up * ((y - 0.5) * 8);
    // In perspective the rays leave the eye through a window point 10 ahead. In an orthographic
    // view they run parallel, and the start is shifted instead.
    const Hit hit = perspective ? cast(polygons_, eye.from, unit(aside + eye.ahead * 10))
                                : cast(polygons_, eye.from + aside, eye.ahead);
    if (!hit.certain || is_steep(eye)) continue;
    Qv_Pick(qk_type, polygon ? qk_polygon : qk_instance, CMDEND);
    unselect_all();
    Qv_Pick(qk_method, qk_bywindow, qk_camera, "default", qk_imageaspectratio, &aspect,
            qk_cropwindow, corners, CMDEND);
    ASSERT_EQ(picked(polygon), expected(hit, polygon)) << i;
    hits += hit.polygon != nullptr;
  }
  EXPECT_GT(hits, 700);
}

/// How far a polygon reaches into a window: its part that is left, cut plane by plane.
std::vector<Point> cut(std::vector<Point> polygon,
                       const std::vector<std::array<double, 4>> &planes) {
  // A plane keeps points where ax + by + cz + d is not negative. The result of each cut feeds the
  // next, and an empty polygon stays empty.
  for (const auto &[a, b, c, d] : planes) {
    std::vector<Point> left;
    for (size_t i = 0; i < polygon.size(); ++i) {
      const Point &p = polygon[i], &q = polygon[(i + 1) % polygon.size()];
      const double at_p = a * p.x + b * p.y + c * p.z + d, at_q = a * q.x + b * q.y + c * q.z + d;
      if (at_p >= 0) left.push_back(p);
      // The signs differ, so the divisor cannot be zero. With 3 at p and -1 at q, the crossing
      // lies 3/4 of the way. Adding it right after p keeps the corners in order around the
      // polygon.
      if ((at_p >= 0) != (at_q >= 0)) left.push_back(p + (q - p) * (at_p / (at_p - at_q)));
    }
    polygon = std::move(left);
  }
  return polygon;
}

TEST_F(PickViewsTest, WindowsHoldWhatLiesInThem) {
  // With multiselect on, a window takes all it holds and not just what its middle meets.
  Qv_Pick(qk_multiselect, qk_enabled, qk_on, CMDEND);
  const float aspect = 1.5f;
  int found = 0;
  for (int i = 0; i < 1000; ++i) {
    // Bits 0 to 2 of i choose type, projection and containment, and bit 3 below chooses the box,
    // so 16 steps cover every combination.
    const bool polygon = i & 1, perspective = i & 2, wholly = i & 4;
    const Eye eye = look_around(perspective);
    if (is_steep(eye)) continue;
    give_box(i & 8);
    const float x = number(0, 0.6), y = number(0, 0.6);
    // The start is at most 0.6 and the size at most 0.4, which keeps the corners within the range
    // from 0 to 1 that a crop window accepts.
    const float corners[] = {x, y, x + number(0.1, 0.4), y + number(0.1, 0.4)};
    const double x0 = (corners[0] - 0.5) * 12, x1 = (corners[2] - 0.5) * 12;
    const double y0 = (corners[1] - 0.5) * 8, y1 = (corners[3] - 0.5) * 8;
    // Cuts off what is less than 0.1 ahead of the eye, so that nothing behind it is projected into
    // the window.
    std::vector<std::array<double, 4>> planes = {{0, 0, 1, -0.1}};
    if (perspective) {
      // These planes pass through the eye: 10x - x0 z >= 0 says that 10x / z, the place on the
      // window, is at least x0. With x0 = -3, the point x = -2, z = 10 gives 10 and is kept.
      planes.insert(planes.end(),
                    {{10, 0, -x0, 0}, {-10, 0, x1, 0}, {0, 10, -y0, 0}, {0, -10, y1, 0}});
    } else {
      planes.insert(planes.end(), {{1, 0, 0, -x0}, {-1, 0, 0, x1}, {0, 1, 0, -y0}, {0, -1, 0, y1}});
    }

    std::map<std::string, int> faces;
    // One set of flags serves all cubes, because they share a mesh: a face is marked if it is
    // picked on any of them.
    std::vector<uint8_t> flags(6);
    for (const WorldPolygon &face : polygons_) {
      std::vector<Point> seen;
      for (const Point &corner : face.corners) {
        // Moves the corner into the frame of the eye, where x is right, y is up and z is ahead, as
        // the planes expect.
        const Point p = corner - eye.from;
        seen.push_back({p * eye.right, p * eye.up, p * eye.ahead});
      }
      const std::vector<Point> left = cut(seen, planes);
      // Equal counts are not enough, since cutting two corners off a square leaves four again.
      // Exact comparison works because kept corners are copied unchanged.
      const bool whole = left.size() == seen.size() &&
                         std::ranges::equal(left, seen, [](const Point &a, const Point &b) {
                           return a.x == b.x && a.y == b.y && a.z == b.z;
                         });
      if (wholly ? !whole : left.empty()) continue;
      ++faces[face.instance];
      flags[face.number] = 1;
    }
    Names expected;
    for (const auto &[name, count] : faces) {
      // An instance lies wholly inside only if all six faces do. A polygon pick, or one that needs
      // just a touch, lists it for a single face.
      if (polygon || !wholly || count == 6) expected.push_back(name);
    }

    Qv_Pick(qk_type, polygon ? qk_polygon : qk_instance, CMDEND);
    unselect_all();
    Qv_Pick(qk_method, qk_bywindow, qk_camera, "default", qk_imageaspectratio, &aspect,
            qk_cropwindow, corners, qk_allinside, qk_enabled, wholly ? qk_on : qk_off, CMDEND);
    Names got;
    for (const std::string &name : elements()) {
      if (name.find('-') == std::string::npos) got.push_back(name);
    }
    // The expected names come from a map and are sorted, while the list has an order of its own.
    std::ranges::sort(got);
    ASSERT_EQ(got, expected) << i;
    // With nothing picked, the mesh may have no flags at all, so there is nothing to compare by
    // size.
    if (polygon && !expected.empty()) {
      const vec<uint8_t> &selected = mesh_of("cube").selected;
      ASSERT_TRUE(std::ranges::equal(selected, flags)) << i;
    }
    found += static_cast<int>(expected.size());
  }
  EXPECT_GT(found, 1000);
}

// --- the pick list ------------------------------------------------------------------------------

/// world: a, b and the group g, which holds c and the group h with d.
class PickListTest : public PickTest {
 protected:
  // The cubes stand 5 apart along x, so a ray down z meets at most one of them.
  PickListTest() {
    add_mesh("cube", make_cube());
    place("cube", "a");
    place("cube", "b", {5, 0, 0});
    place("", "g");
    place("cube", "c", {10, 0, 0}, "g");
    place("", "h", {}, "g");
    place("cube", "d", {15, 0, 0}, "h");
  }
  // Returns the list as it stands after the pick, including what the pick unselected.
  static Names pick(const char *name) {
    Qv_Pick(qk_method, qk_byinstancename, name, CMDEND);
    return elements();
  }
  static void set(QdToken keyword, QdToken value) { Qv_Pick(keyword, value, CMDEND); }
  static void set_multiselect(QdToken on) { Qv_Pick(qk_multiselect, qk_enabled, on, CMDEND); }
};

TEST_F(PickListTest, ModesDecideWhatAPickDoes) {
  EXPECT_EQ(pick("a"), Names{"a"});
  EXPECT_TRUE(info().selection_changed);
  // Without multiselect, b displaces a, which stays in the list as unselected until the next pick.
  EXPECT_EQ(pick("b"), (Names{"a-6", "b"}));
  EXPECT_EQ(info().num_unselected, 1);
  // The default mode toggles, so a second pick of b turns it off. The entry for a is gone by now.
  EXPECT_EQ(pick("b"), Names{"b-2"});
  EXPECT_FALSE(find_instance("b")->selected);

  set_multiselect(qk_on);
  set(qk_selectmode, qk_select);
  pick("a");
  EXPECT_EQ(pick("b"), (Names{"a", "b"}));
  EXPECT_EQ(pick("b"), (Names{"a", "b"}));
  // Selecting what is selected already leaves the list alone and must not count as a change.
  EXPECT_FALSE(info().selection_changed);
  set(qk_selectmode, qk_unselect);
  EXPECT_EQ(pick("a"), (Names{"a-2", "b"}));
  EXPECT_EQ(pick("a"), Names{"b"});

  set(qk_selectmode, qk_select);
  Qv_Pick(qk_method, qk_all, CMDEND);
  // The world encloses everything, so selecting it replaces the single entry for b.
  EXPECT_EQ(elements(), (Names{"b-2", "world"}));
  Qv_Pick(qk_method, qk_none, CMDEND);
  EXPECT_EQ(elements(), Names{"world-4"});
  Qv_Pick(qk_method, qk_invert, CMDEND);
  // For instances, inverting an empty selection does not select everything.
  EXPECT_EQ(elements(), Names{});
  EXPECT_EQ(reports(), "");
}

// The instance d hangs in h, which hangs in g: tree mode climbs to the top group, branch mode to
// the direct parent, and leaf mode stays at d.
TEST_F(PickListTest, TheHierarchyModePicksGroups) {
  struct {
    QdToken mode;
    Names expected;
  } const cases[] = {{qk_tree, {"g"}}, {qk_branch, {"h"}}, {qk_leaf, {"d"}}};
  for (const auto &[mode, expected] : cases) {
    Qv_Pick(qk_method, qk_none, CMDEND);
    // Cleanup removes entries that the last case left unselected, so each case starts with an
    // empty list.
    Qv_Pick(qk_hierarchymode, mode, CMDSEP, qk_cleanup, CMDEND);
    EXPECT_EQ(pick("d"), expected) << mode;
  }
}

// A group and an instance inside it are never both left selected. Selecting d under a selected g
// changes nothing, while selecting g after d removes d. Unselecting either one also ends the
// selection of the other.
TEST_F(PickListTest, EnclosingAndInnerPicksExcludeEachOther) {
  struct {
    QdToken mode;
    const char *first, *then;
    Names expected;
  } const cases[] = {
      {qk_toggle, "g", "d", {"g-1", "d"}}, {qk_toggle, "d", "g", {"d-2", "g"}},
      {qk_select, "g", "d", {"g"}},        {qk_select, "d", "g", {"d-2", "g"}},
      {qk_unselect, "g", "d", {"g-0"}},    {qk_unselect, "d", "g", {"d-3"}},
  };
  Qv_Pick(qk_hierarchymode, qk_leaf, CMDSEP, qk_multiselect, qk_enabled, qk_on, CMDEND);
  for (const auto &[mode, first, then, expected] : cases) {
    Qv_Pick(qk_method, qk_none, CMDEND);
    // The first pick is made in select mode in every case; the mode under test applies to the
    // second alone.
    Qv_Pick(qk_cleanup, CMDSEP, qk_selectmode, qk_select, CMDEND);
    pick(first);
    set(qk_selectmode, mode);
    EXPECT_EQ(pick(then), expected) << mode << " " << first;
  }
}

// Entries must follow their instances through renames, deletion and a move to another parent,
// without keeping stale names or paths.
TEST_F(PickListTest, FollowsItsInstances) {
  Qv_Pick(qk_multiselect, qk_enabled, qk_on, CMDSEP, qk_hierarchymode, qk_leaf, CMDEND);
  pick("a");
  pick("b");
  pick("d");
  Qv_Rename(qk_instance, "h", "i", CMDEND);
  Qv_Rename(qk_instance, "b", "e", CMDEND);
  EXPECT_EQ(elements(), (Names{"a", "e", "d"}));
  // The third entry is d, whose path runs through the renamed group.
  EXPECT_STREQ(info().elements->next->next->path_names[3], "i");
  Qv_Copy(qk_instance, "a", "copy", CMDEND);
  // A copy of a selected instance starts unselected, as it has no entry in the list.
  EXPECT_FALSE(find_instance("copy")->selected);
  delete_instance(*find_instance("a"));
  EXPECT_EQ(elements(), (Names{"e", "d"}));
  Qv_Reattach(qk_instance, "e", qk_instance, "g", CMDEND);
  EXPECT_EQ(pick("e"), (Names{"e-2", "d"}));
  // The unselected entry is dropped before the new one is appended, so e moves behind d.
  EXPECT_EQ(pick("e"), (Names{"d", "e"}));
  Qv_Reattach(qk_instance, "e", qk_instance, "world", CMDEND);
  // Once e is hidden, the next pick drops it from the list, and naming it selects nothing.
  find_instance("e")->hidden = true;
  EXPECT_EQ(pick("d"), Names{"d-2"});
  EXPECT_EQ(pick("e"), Names{});
  // Selects d again, so that the flush has a list entry to remove.
  pick("d");
  Qv_Flush(qk_structures, CMDEND);
  EXPECT_EQ(elements(), Names{});
}

TEST_F(PickListTest, OtherPrimitivesAreMetAtTheirBoxes) {
  auto ball = std::make_unique<Primitive>(tok::SPHERE);
  ball->bounding_box = BoundingBox{{-1, -1, -1}, {1, 1, 1}};
  add_object("ball")->primitives.push_back(std::move(ball));
  g_scene->defining_object = false;
  place("ball", "s", {0, 0, 4});
  set(qk_selectmode, qk_select);
  // The first ray passes 0.9 from the axis in both x and y, outside a unit sphere since 0.81 +
  // 0.81 exceeds 1, but inside its box. It would also meet cube a behind it.
  const QdVector at_both = {0.9f, 0.9f, 9}, beside = {1.1f, 0.5f, 9}, along = {0, 0, -1};
  Qv_Pick(qk_method, qk_byrayintersect, &at_both, &along, CMDEND);
  EXPECT_EQ(elements(), Names{"s"});
  // The box is centred at z = 4 and reaches up to 5, so a ray from 9 meets it after 4.
  EXPECT_EQ(info().closest_distance, 4);
  Qv_Pick(qk_method, qk_byrayintersect, &beside, &along, CMDEND);
  EXPECT_EQ(elements(), Names{"s"});  // nothing is there
  // A miss resets the distance to this large value but keeps the selection.
  EXPECT_EQ(info().closest_distance, 1e7f);
}

TEST_F(PickListTest, ClicksMeetWhatIsSeen) {
  run_script(
      "define object ring { disc (outerradius = 3, innerradius = 2, upaxis = zaxis); }"
      "add instance (r, ring); translate (instance = r, (0, 0, 20));"
      "attach (childinstance = r);");
  set(qk_selectmode, qk_select);
  // All four corners are the same point, so the window has no area and stands for a click in the
  // middle of the image, looking down z at (0.5, 0.5).
  const auto click = [](float scale) {
    const float aspect = 1, corners[] = {0.5f, 0.5f, 0.5f, 0.5f};
    const float clipping[] = {0.1f * scale, 1000 * scale};
    for (Instance &instance : g_scene->instances) instance.hidden = false;
    Qv_Camera("default", qk_lookfrom, by(QdVector{0.5f, 0.5f, 30}), CMDSEP, qk_lookat,
              by(QdVector{0.5f, 0.5f, 0}), CMDSEP, qk_clipping, clipping, CMDEND);
    Qv_Pick(qk_method, qk_none, CMDEND);
    Qv_Pick(qk_method, qk_bywindow, qk_camera, "default", qk_imageaspectratio, &aspect,
            qk_cropwindow, corners, CMDEND);
    return elements();
  };
  EXPECT_EQ(click(1), Names{"a"});  // through the ring's hole
  // With the ring's centre at x = 2.5, the click falls 2 to the side and 0.5 up, about 2.06 from
  // the centre. That lies between the radii 2 and 3, whereas before it was 0.71 and in the hole.
  find_instance("r")->matrix.m[3][0] = 2.5f;
  EXPECT_EQ(click(1), Names{"r"});
}

// The same picture is built at three scales, so a fixed tolerance that is too coarse for the small
// one or too fine for the large one would show.
TEST_F(PickListTest, WindowsOfAnySizeHoldWhatTheyShow) {
  Qv_Pick(qk_multiselect, qk_enabled, qk_on, CMDSEP, qk_selectmode, qk_select, CMDEND);
  for (const float size : {0.001f, 1.0f, 1000.0f}) {
    Camera::Settings &camera = g_scene->active_camera->settings;
    camera = {};
    camera.look_from = {0.5f * size, 0.5f * size, 20 * size};
    camera.look_at = {0.5f * size, 0.5f * size, 0};
    camera.window_width = camera.window_height = camera.window_distance = 10 * size;
    camera.hither = 0.01f * size;
    // Starts from the identity each time, so that one size does not build on the last.
    make_scale_matrix(find_instance("a")->matrix = kIdentity, {size, size, size}, false);
    // The other cubes are not scaled along with the scene and could fall into the windows.
    for (const char *other : {"b", "c", "d"}) find_instance(other)->hidden = true;
    const auto pick_window = [](float x0, float x1) {
      const float aspect = 1, corners[] = {x0, x0, x1, x1};
      Qv_Pick(qk_method, qk_none, CMDEND);
      Qv_Pick(qk_method, qk_bywindow, qk_camera, "default", qk_imageaspectratio, &aspect,
              qk_cropwindow, corners, CMDEND);
      return elements();
    };
    EXPECT_EQ(pick_window(0.4f, 0.6f), Names{"a"}) << size;
    EXPECT_EQ(pick_window(0.7f, 0.9f), Names{}) << size;
    // The picture now fills the upper right part, from 0.6 to 1, so its middle and the cube move
    // from 0.5 to 0.8. The window that missed before holds the cube, and one that ends at 0.59
    // stays clear of the viewport.
    camera.viewport = {0.6f, 0.6f, 1, 1};
    EXPECT_EQ(pick_window(0.7f, 0.9f), Names{"a"}) << size;
    EXPECT_EQ(pick_window(0.4f, 0.59f), Names{}) << size;
  }
}

TEST_F(PickListTest, PolygonsAreInvertedOnceForAllInstances) {
  set(qk_type, qk_polygon);
  // The direction has length 2 on purpose: a ray need not be given as a unit vector.
  const QdVector from = {0.5f, 0.5f, 9}, along = {0, 0, -2};
  Qv_Pick(qk_method, qk_byrayintersect, &from, &along, CMDEND);
  Mesh &cube = mesh_of("cube");
  EXPECT_EQ(cube.selected, (vec<uint8_t>{0, 1, 0, 0, 0, 0}));
  // The four instances share these flags. Flipping once for each instance would flip four times
  // and change nothing.
  Qv_Pick(qk_method, qk_invert, CMDEND);
  EXPECT_EQ(cube.selected, (vec<uint8_t>{1, 0, 1, 1, 1, 1}));
  // Every instance of the object is listed, though the ray met only one of them.
  EXPECT_EQ(info().num_selected, 4);
  Qv_Pick(qk_method, qk_all, CMDEND);
  Qv_Pick(qk_method, qk_invert, CMDEND);
  // When no face is left selected, the flags are emptied and not kept as six zeros.
  EXPECT_TRUE(cube.selected.empty());
  EXPECT_EQ(elements(), (Names{"a-5", "b-5", "c-5", "d-5"}));
  Qv_Pick(qk_method, qk_all, CMDEND);
  set(qk_type, qk_instance);
  // Changing the type to instances drops the selected polygons.
  EXPECT_TRUE(cube.selected.empty());
}

TEST_F(PickListTest, SurfacesPickAndAreAnswered) {
  for (const char *name : {"red", "blue"}) Qv_Surface(name, CMDEND);
  // Clears the reports collected so far, so that they do not mix with later ones.
  reports();
  find_instance("a")->surface = find_surface_or_report("red");
  Mesh &cube = mesh_of("cube");
  cube.surfaces.resize(6);
  // Only this slot is filled; the others stay null.
  cube.surfaces[4] = find_surface_or_report("blue");
  Qv_Pick(qk_method, qk_bysurfacename, "red", CMDEND);
  EXPECT_EQ(elements(), Names{"a"});

  char **of_instances, **of_objects;
  // Asks for two lists of surface names, one for the selected instances and one for the faces of
  // their objects. Each list ends with a null pointer.
  const auto inquire = [&] {
    Qv_Inquire_Pick(qk_surfacesofselected, &of_instances, &of_objects, CMDEND);
  };
  inquire();
  ASSERT_TRUE(of_instances && of_objects);
  EXPECT_STREQ(of_instances[0], "red");
  EXPECT_EQ(of_instances[1], nullptr);
  EXPECT_STREQ(of_objects[0], "blue");
  EXPECT_EQ(of_objects[1], nullptr);
  for (char **names : {of_instances, of_objects}) {
    // The caller owns both the names and the array. The name goes first, because it is reached
    // through the array.
    Qv_Free_Memory(names[0]);
    Qv_Free_Memory(names);
  }

  set(qk_type, qk_polygon);
  inquire();
  // After the change of type nothing is selected, and both lists come back null instead of empty.
  EXPECT_TRUE(!of_instances && !of_objects);
  Qv_Pick(qk_method, qk_bysurfacename, "blue", CMDEND);
  // Face 5 has no surface of its own and takes that of face 4 before it; faces 0 to 3 have none to
  // take.
  EXPECT_EQ(cube.selected, (vec<uint8_t>{0, 0, 0, 0, 1, 1}));
}

TEST_F(PickListTest, RefusedPicksPickNothing) {
  pick("a");
  const float aspect = 1, zero = 0, window[] = {0, 0, 1, 1}, outside[] = {0, 0, 1, 2};
  // Runs a window pick with just the given arguments and returns what was reported. Its parameter
  // hides the array of the same name, which the calls below still use.
  const auto refusal = [&](auto... window) {
    Qv_Pick(qk_method, qk_bywindow, window..., CMDEND);
    return reports();
  };
  EXPECT_EQ(refusal(qk_cropwindow, window), "ERR_PICK_NO_CAM");
  EXPECT_EQ(refusal(qk_camera, "default", qk_cropwindow, window), "ERR_PICK_NO_AR");
  EXPECT_EQ(refusal(qk_camera, "default", qk_imageaspectratio, &aspect), "ERR_PICK_NO_CROP");
  // A bad value is refused by itself; the camera and crop window that are also absent add no
  // reports.
  EXPECT_EQ(refusal(qk_imageaspectratio, &zero), "ERR_PICK_AR_NZ");
  EXPECT_EQ(refusal(qk_cropwindow, outside), "ERR_BAD_NORM_FLOAT2");
  EXPECT_EQ(refusal(qk_camera, "none"), "ERR_FIND_CAMERA");
  pick("none");
  EXPECT_EQ(reports(), "ERR_FIND_INST");
  // None of the refusals touched the selection made at the start.
  EXPECT_EQ(elements(), Names{"a"});
}

TEST_F(PickListTest, RendersShowPicksOnly) {
  g_scene->active_camera->settings.look_from = {8, 3, 60};
  g_scene->opt.render_level = tok::ZBUFFER;
  // With culling off, faces turned away are counted too, so each cube adds six polygons.
  g_scene->opt.culling = tok::OFF;
  QvRenderStatistics statistics;
  const auto rendered = [&](auto... what) {
    Qv_Render(qk_statistics, &statistics, CMDSEP, qk_selected, what..., CMDEND);
    return statistics.polygons;
  };
  EXPECT_EQ(rendered(), 0);
  pick("g");
  // The group g holds the cubes c and d, hence 2 times 6.
  EXPECT_EQ(rendered(), 12);
  EXPECT_EQ(rendered(qk_changed), 12);
  pick("a");
  // Picking a displaces g, leaving the six faces of one cube. The changed render adds the 12 of g,
  // which makes 18.
  EXPECT_EQ(rendered(), 6);
  EXPECT_EQ(rendered(qk_changed), 18);  // also what was unselected

  set(qk_type, qk_polygon);
  const QdVector from = {0.5f, 0.5f, 9}, along = {0, 0, -1};
  Qv_Pick(qk_method, qk_byrayintersect, &from, &along, CMDEND);
  EXPECT_EQ(rendered(), 4);  // that face of all four cubes
  EXPECT_EQ(reports(), "");
}

// --- every method with every mode ---------------------------------------------------------------

/// Four cubes in a row, each with a mesh and a surface of its own. A selection is told as letters
/// for cubes, or as letters and numbers for faces.
class PickModesTest : public PickTest {
 protected:
  using Set = std::set<std::string>;

  // Each cube gets an object of its own, so face flags are not shared between them. The surface
  // goes on the instance and on the first face, whose successors take it over, so a pick by
  // surface meets the same cube for either type.
  PickModesTest() {
    for (int i = 0; i < 4; ++i) {
      const std::string name(1, "abcd"[i]), surface = "s" + name;
      Qv_Surface(surface.c_str(), CMDEND);
      Mesh mesh = make_cube();
      mesh.surfaces.resize(6);
      mesh.surfaces[0] = find_surface_or_report(surface);
      add_mesh(name, std::move(mesh));
      place(name, name, {5.0f * i, 0, 0}).surface = find_surface_or_report(surface);
    }
    reports();
    Camera::Settings &camera = g_scene->active_camera->settings;
    camera.projection = tok::ORTHOGRAPHIC;
    camera.window_width = camera.window_height = 10;
  }

  // Builds the starting selection. It leaves select mode and multiselect on, so a caller sets the
  // modes under test afterwards.
  void select(const Set &items) {
    Qv_Pick(qk_method, qk_none, CMDSEP, qk_selectmode, qk_select, CMDSEP, qk_multiselect,
            qk_enabled, qk_on, CMDEND);
    for (const std::string &item : items) {
      Qv_Pick(qk_method, qk_byinstancename, item.substr(0, 1).c_str(), CMDEND);
      // Naming a cube selects all its faces in polygon mode, so they are cleared before single
      // ones are set.
      if (item.size() > 1) mesh_of(item.substr(0, 1)).selected.assign(6, 0);
    }
    // A second pass is needed because b1 and b4 lie on the same cube: clearing b for the second
    // would erase the first.
    for (const std::string &item : items) {
      if (item.size() > 1) mesh_of(item.substr(0, 1)).selected[item[1] - '0'] = 1;
    }
  }
  // Reads the list for instances and the mesh flags for faces, and yields items in the form that
  // select() takes.
  static Set selection(bool polygons) {
    Set items;
    if (!polygons) {
      for (const std::string &name : elements()) {
        if (name.find('-') == std::string::npos) items.insert(name);
      }
      return items;
    }
    for (const char *name : {"a", "b", "c", "d"}) {
      const vec<uint8_t> &flags = mesh_of(name).selected;
      for (size_t i = 0; i < flags.size(); ++i) {
        if (flags[i]) items.insert(name + std::to_string(i));
      }
    }
    return items;
  }

  /// Aims at one cube.
  void pick(QdToken method, const std::string &cube) {
    // Cubes stand 5 apart and are 1 wide, so c is aimed at with x = 10.5.
    const float x = 5.0f * (cube[0] - 'a') + 0.5f;
    const QdVector from = {x, 0.5f, 9}, along = {0, 0, -1};
    // On a window of 10 units these corners reach 2 to each side of the aim. The next cube begins
    // 4.5 away and stays outside.
    const float aspect = 1, corners[] = {0.3f, 0.3f, 0.7f, 0.7f};
    Camera::Settings &camera = g_scene->active_camera->settings;
    camera.look_from = from;
    camera.look_at = {x, 0.5f, 0};
    if (method == qk_byinstancename) {
      Qv_Pick(qk_method, method, cube.c_str(), CMDEND);
    } else if (method == qk_bysurfacename) {
      Qv_Pick(qk_method, method, ("s" + cube).c_str(), CMDEND);
    } else if (method == qk_byrayintersect) {
      Qv_Pick(qk_method, method, &from, &along, CMDEND);
    } else if (method == qk_bywindow) {
      Qv_Pick(qk_method, method, qk_camera, "default", qk_imageaspectratio, &aspect, qk_cropwindow,
              corners, CMDEND);
    } else {
      Qv_Pick(qk_method, method, CMDEND);
    }
  }

  /// What a pick leaves selected, told from what it meets and from what was selected.
  static Set expected(bool polygons, QdToken method, QdToken mode, bool multiselect,
                      const std::string &cube, const Set &before) {
    // Face 1 looks towards positive z, where the ray comes from.
    const std::string front = cube + "1";
    if (method == qk_none) return {};
    Set met = {cube};
    if (polygons) {
      // Without multiselect a window acts as a ray and meets one face. Other aimed picks meet all
      // six faces of the cube.
      const bool by_ray = method == qk_byrayintersect || (method == qk_bywindow && !multiselect);
      const bool everywhere = method == qk_all || method == qk_invert;
      met.clear();
      for (const char c : everywhere ? std::string("abcd") : cube) {
        for (int i = 0; i < 6; ++i) met.insert(c + std::to_string(i));
      }
      if (by_ray) met = {front};
      // For faces these two methods have a fixed effect and ignore the mode.
      if (everywhere) mode = method == qk_all ? qk_select : qk_toggle;
    } else if (method == qk_invert) {
      return before;
    } else if (method == qk_all) {
      // Picking all takes the world as one instance, which replaces a and b inside it. In unselect
      // mode that leaves nothing.
      return mode == qk_unselect ? Set{} : Set{"world"};
    }

    Set after = before;
    bool any_new = false;
    for (const std::string &item : met) {
      const bool was_selected = before.contains(item);
      any_new |= !was_selected;
      if (mode == qk_select || (mode == qk_toggle && !was_selected)) {
        after.insert(item);
      } else {
        after.erase(item);
      }
    }
    // Without multiselect, what is new takes the place of the rest.
    const bool aims =
        method == qk_byinstancename || method == qk_byrayintersect || method == qk_bywindow;
    // Toggling the faces of a named cube keeps what is selected elsewhere, even without
    // multiselect.
    const bool toggles_faces = polygons && method == qk_byinstancename && mode == qk_toggle;
    // Selecting the faces of a named cube replaces the rest even if none of them is new.
    const bool selects_faces = polygons && method == qk_byinstancename && mode == qk_select;
    // From a and b, toggling c without multiselect leaves only c, because it is new. Toggling b
    // leaves a, because nothing new was met. A pick by surface is not among the aiming methods and
    // adds to the rest.
    if (!multiselect && aims && mode != qk_unselect && !toggles_faces &&
        (any_new || selects_faces)) {
      return met;
    }
    return after;
  }
};

// Runs through 168 cases: 2 types, 7 methods, 3 modes, multiselect on or off, and 2 cubes.
TEST_F(PickModesTest, AllMethodsFollowTypeModeAndMultiselect) {
  int changes = 0;
  for (const bool polygons : {false, true}) {
    Qv_Pick(qk_hierarchymode, qk_leaf, CMDSEP, qk_type, polygons ? qk_polygon : qk_instance,
            CMDEND);
    for (const QdToken method : {qk_all, qk_none, qk_invert, qk_byinstancename, qk_byrayintersect,
                                 qk_bysurfacename, qk_bywindow}) {
      for (const QdToken mode : {qk_select, qk_unselect, qk_toggle}) {
        for (const bool multiselect : {false, true}) {
          for (const char *cube : {"b", "c"}) {
            // Aiming at b meets something selected, with only some of its faces in polygon mode,
            // while c is new in both.
            const Set before = polygons ? Set{"a2", "b1", "b4"} : Set{"a", "b"};
            select(before);
            // Confirms the starting point, so that a failure below is due to the pick itself.
            ASSERT_EQ(selection(polygons), before);
            Qv_Pick(qk_selectmode, mode, CMDSEP, qk_multiselect, qk_enabled,
                    multiselect ? qk_on : qk_off, CMDEND);
            pick(method, cube);
            const Set after = selection(polygons);
            EXPECT_EQ(after, expected(polygons, method, mode, multiselect, cube, before))
                << (polygons ? "polygons " : "instances ") << method << ' ' << mode << ' '
                << multiselect << ' ' << cube;
            changes += after != before;
            EXPECT_EQ(info().selection_changed != 0, after != before) << method << mode << cube;
          }
        }
      }
    }
  }
  // Keeps the comparison from passing on cases where the selection mostly stays as it was.
  EXPECT_GT(changes, 80);
  EXPECT_EQ(reports(), "");
}

TEST_F(PickTest, ReachesAsFarAsAnyCamera) {
  add_mesh("cube", make_cube());
  make_scale_matrix(place("cube", "near").matrix, {1e6f, 1e6f, 1e6f}, false);
  make_scale_matrix(place("cube", "far").matrix, {2e6f, 2e6f, -1e6f}, false);
  // The ray starts at z = 5e7 and meets the top of near, at 1e6, after 4.9e7. That is beyond the
  // 1e7 reported for a miss, so that value must not act as a limit. The face of far lies behind at
  // z = 0.
  const QdVector from = {5e5f, 5e5f, 5e7f}, along = {0, 0, -1};
  Qv_Pick(qk_method, qk_byrayintersect, &from, &along, CMDEND);
  EXPECT_EQ(elements(), Names{"near"});
}

// --- hosts that are asked for a box -------------------------------------------------------------

TEST_F(PickTest, AHostMayLeaveAPickButNotChangeItsScene) {
  // Static, because the callback below must convert to a plain function pointer and so cannot
  // capture a local.
  static std::function<void()> act;
  add_mesh("cube", make_cube());
  place("cube", "a");
  add_object("generated");
  // A primitive made by the host. It yields no polygons, and runs the current action when the pick
  // asks for its box, which puts that action in the middle of the pick.
  add_primitive<UserPrimitive>(UserPrimitiveData{+[](QvUdpRequest *request) {
                                                   request->status = request->code == QV_UDP_POLYGON
                                                                         ? QV_UDP_NO_MORE
                                                                         : QV_UDP_OK;
                                                   if (request->code == QV_UDP_BOX) act();
                                                 },
                                                 0, 0});
  g_scene->defining_object = false;
  place("generated", "b");
  const QdVector from = {0.5f, 0.5f, 9}, along = {0, 0, -1};
  const auto pick = [&] {
    Qv_Pick(qk_selectmode, qk_select, CMDSEP, qk_method, qk_byrayintersect, &from, &along, CMDEND);
  };

  // Tries to change the scene and the selection from inside the pick. Both calls must be refused,
  // and the cube already met must still be readable as the closest so far.
  act = [] {
    Qv_Remove(qk_instance, "a", CMDEND);
    Qv_Pick(qk_method, qk_none, CMDEND);
    EXPECT_EQ(info().closest_depth, 2);
    EXPECT_EQ(info().closest_path[2], static_cast<Entity *>(find_instance("a")));
  };
  pick();
  // One report for the removal and one for the nested pick.
  EXPECT_EQ(reports(), "ERR_DURING_RENDER ERR_DURING_RENDER");
  EXPECT_EQ(elements(), Names{"a"});
  // The path is valid only while the pick runs.
  EXPECT_EQ(info().closest_path, nullptr);

  // Aborting leaves the pick by an exception. The path must be cleared on this way out too, and
  // the selection stays as it was.
  act = [] { Qv_Abort_Renderer(); };
  EXPECT_THROW(pick(), FatalReport);
  EXPECT_EQ(info().closest_path, nullptr);
  EXPECT_EQ(elements(), Names{"a"});
  act = [] {};
  // Removal works again, which shows that the aborted pick no longer blocks changes.
  Qv_Remove(qk_instance, "a", CMDEND);
  EXPECT_EQ(elements(), Names{});

  act = [] { Qv_Abort_Renderer(); };
  // This handler shuts the library down while a pick is still running. Reports below severity 5
  // pass without effect.
  Qv_Set_Error_Handler(+[](const QvErrorReport *report) {
    if (report->severity != 5) return;
    Qv_Reset();
    // Throwing keeps control from returning into the pick after the reset.
    throw FatalReport{report->label};
  });
  EXPECT_THROW(pick(), FatalReport);
  // Starts the library again and restores the usual handler, so that the end of the test finds it
  // running.
  Qv_Initialize(QUIVEX_TEST_HOME, folder().c_str());
  install_test_handler();
}

}  // namespace
