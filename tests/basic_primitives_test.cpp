/*
 * Builds spheres, cones, cylinders, boxes, prisms, discs, rectangles, lines and polygons and
 * checks what they render, store and list. The add_ helpers fill in a shape and hand it to the
 * library, which appends it to the fixture's object or refuses it with a report. Tests then
 * capture the polygons of the newest primitive and compare volume, area, direction or count with
 * values worked out by hand. Others send primitives through blocks of scene files, whole or
 * damaged. Reports pile up until they are read, so tests that provoke them must read them before
 * the next case.
 */
#include <cmath>
#include <functional>
#include <numbers>

#include "geometry/box.h"
#include "geometry/cone.h"
#include "geometry/disc.h"
#include "geometry/grid.h"
#include "geometry/line.h"
#include "geometry/polygon.h"
#include "geometry/rectangle.h"
#include "geometry/sphere.h"
#include "primitive_checks.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;
using std::numbers::pi;

namespace {

class BasicPrimitives : public LibraryTest {
 protected:
  BasicPrimitives() { object_ = add_object("shapes"); }

  // Runs define and answers the primitive it appended. The definition must succeed: after a
  // refused one this would answer an older primitive, or call back() on an empty list.
  template <class T>
  Primitive &last(T &&define) {
    define();
    return *object_->primitives.back();
  }

  Object *object_;
};

void add_sphere(float radius, float angle, bool closed) {
  auto sphere = std::make_unique<Sphere>();
  sphere->centre = {1, -2, 3};
  sphere->radius = radius;
  sphere->angle = angle;
  sphere->closed = closed;
  sphere->u_subdivisions = sphere->v_subdivisions = 60;
  alloc_sphere(std::move(sphere));
}

// The apex isn't set here, as alloc_cone works it out from base, axis and length: a base at z = 3
// with length 3 along Z puts it at z = 6. A negative length points the other way.
void add_cone(Code kind, Code axis, float base_radius, float apex_radius, float length,
              float angle) {
  auto cone = std::make_unique<Cone>(kind);
  cone->axis = axis;
  cone->base = {1, -2, 3};
  cone->base_radius = base_radius;
  cone->apex_radius = apex_radius;
  cone->angle = angle;
  cone->capped = cone->closed = true;
  cone->subdivisions = 60;
  alloc_cone(std::move(cone), length);
}

// The position is the middle of the shape in all three directions. Sizes 2, 3, 4 around (1, -2, 3)
// reach from (0, -3.5, 1) to (2, -0.5, 5).
void add_box(Code kind, float width, float height, float length) {
  alloc_box(std::make_unique<Box>(kind, BoxShape{{1, -2, 3}, width, height, length}));
}

void add_disc(Code axis, float inner, float outer, bool twist) {
  auto disc = std::make_unique<Disc>();
  disc->axis = axis;
  disc->centre = {1, -2, 3};
  disc->inner_radius = inner;
  disc->outer_radius = outer;
  disc->twist = twist;
  disc->subdivisions = 60;
  alloc_disc(std::move(disc));
}

void add_rectangle(Code axis, bool reverse) {
  auto rectangle = std::make_unique<Rectangle>();
  rectangle->centre = {1, 1, 1};
  rectangle->width = 2;
  rectangle->length = 4;
  rectangle->offset = 1;
  rectangle->axis = axis;
  rectangle->reverse = reverse;
  alloc_rectangle(std::move(rectangle));
}

// Makes a triangle with one normal, tangent pair, colour and texture position, set ahead of the
// vertices. The normal of length 2 and the second tangent of length 3 are scaled to length 1, as
// the listing test shows.
void add_quad() {
  auto polygon = std::make_unique<Polygon>();
  polygon->add_normal({0, 0, 2});
  polygon->add_tangents({1, 0, 0}, {0, 3, 0});
  polygon->add_colour({1, 0.5f, 0, 1});
  polygon->add_texture({0.25f, 0.5f, 1});
  for (const QdVector &v : {QdVector{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}) polygon->add_vertex(v);
  add_primitive_entry(std::move(polygon));
}

}  // namespace

TEST_F(BasicPrimitives, SolidsAreClosedAndHaveTheirVolume) {
  const struct {
    const char *name;
    std::function<void()> define;
    // Worked out from the usual formulas, times angle/360 for sectors. The full frustum has pi * 3
    // / 3 * (2*2 + 2*1 + 1*1) = 7 pi, so 180 degrees leave 7 pi / 2. A prism fills half its box.
    // Negative lengths and heights must still give a positive volume.
    double volume;
  } cases[] = {
      {"sphere", [] { add_sphere(2, 360, true); }, 4 * pi / 3 * 8},
      {"wedge", [] { add_sphere(2, 90, true); }, pi / 3 * 8},
      {"cone", [] { add_cone(tok::CONE, tok::Y_AXIS, 2, 0, 3, 360); }, pi * 4},
      {"cone sector", [] { add_cone(tok::CONE, tok::Z_AXIS, 2, 0, 3, 120); }, pi * 4 / 3},
      {"downward cylinder", [] { add_cone(tok::CYLINDER, tok::Y_AXIS, 2, 2, -3, 360); }, pi * 12},
      {"frustum sector", [] { add_cone(tok::CYLINDER, tok::X_AXIS, 2, 1, 3, 180); }, pi * 7 / 2},
      {"box", [] { add_box(tok::BOX, 2, 3, 4); }, 24},
      {"prism", [] { add_box(tok::PRISM, 2, 3, 4); }, 12},
      {"upside-down prism", [] { add_box(tok::PRISM, 2, -3, 4); }, 12},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(c.name);
    const Polygons polygons = capture(last(c.define));
    // Flat facets cut a little off round shapes, so the volume may differ by 0.2 percent. Fewer
    // subdivisions in the helpers could break this bound.
    EXPECT_NEAR(closed_volume(polygons), c.volume, c.volume * 0.002);
    check_directions(polygons);

    // Nothing reaches out of the stored box.
    const BoundingBox &box = *object_->primitives.back()->bounding_box;
    // Starts from the stored box and not from an empty one, so it changes only if a vertex lies
    // outside. A box larger than needed passes.
    BoundingBox grown = box;
    for (const CapturedPolygon &polygon : polygons) {
      for (const QvPoint &p : polygon.vertices) grown.include(xyz(p));
    }
    for (int axis = 0; axis < 3; ++axis) {
      EXPECT_NEAR(component(grown.minimum, axis), component(box.minimum, axis), 1e-5);
      EXPECT_NEAR(component(grown.maximum, axis), component(box.maximum, axis), 1e-5);
    }
  }
}

TEST_F(BasicPrimitives, FlatShapesFaceAlongTheirAxis) {
  for (int axis = 0; axis < 3; ++axis) {
    // Relies on the codes of the X, Y and Z axes following one another.
    const Code code = static_cast<Code>(tok::X_AXIS + axis);
    const struct {
      std::function<void()> define;
      // The area is that of the flat shape, for the ring pi * (2*2 - 1*1) = 3 pi, and the sign
      // tells whether it faces up or down the axis.
      double area, sign;
    } cases[] = {
        {[&] { add_disc(code, 0, 2, false); }, 4 * pi, 1},
        {[&] { add_disc(code, 1, 2, true); }, 3 * pi, 1},
        {[&] { add_rectangle(code, false); }, 8, 1},
        {[&] { add_rectangle(code, true); }, 8, -1},
    };
    for (const auto &c : cases) {
      SCOPED_TRACE(&c - cases);
      const Polygons polygons = capture(last(c.define));
      check_directions(polygons);
      QdVector area = {};
      for (const CapturedPolygon &polygon : polygons) {
        for (size_t i = 2; i < polygon.vertices.size(); ++i) {
          const QdVector a = xyz(polygon.vertices[0]);
          // Splits the polygon into a fan of triangles around its first vertex and adds half of
          // each cross product. The sum points along the normal given by the vertex order, so a
          // polygon wound the wrong way lowers the total instead of raising it.
          area =
              area + cross(xyz(polygon.vertices[i - 1]) - a, xyz(polygon.vertices[i]) - a) * 0.5f;
        }
      }
      EXPECT_NEAR(component(area, axis), c.area * c.sign, 0.01);
    }
  }
}

TEST_F(BasicPrimitives, SubdivisionsAndFaceMasksChooseThePolygons) {
  // Renders a primitive that was never added to an object, and destroys it on return.
  const auto count = [&](std::unique_ptr<Primitive> primitive) {
    return capture(*primitive).size();
  };
  const auto sphere = [](float angle, bool closed) {
    auto s = std::make_unique<Sphere>();
    s->angle = angle;
    s->closed = closed;
    return s;
  };
  // The counts fit 12 slices of 30 degrees with 6 polygons each: 12 * 6 = 72. An angle of 100
  // degrees holds 3 whole slices, 18 polygons, and closing the gap adds 6 on either cut, which
  // makes 30.
  EXPECT_EQ(count(sphere(360, true)), 72u);
  EXPECT_EQ(count(sphere(100, false)), 18u);  // only whole slices
  EXPECT_EQ(count(sphere(100, true)), 30u);
  EXPECT_EQ(count(sphere(0, true)), 0u);
  // Each bit of the mask picks a face, so 5 = binary 101 gives two. A mask of 0 stands for all six
  // faces, not for none.
  EXPECT_EQ(count(std::make_unique<Box>(tok::BOX, BoxShape{.faces = 5})), 2u);
  EXPECT_EQ(count(std::make_unique<Box>(tok::BOX, BoxShape{.faces = 0})), 6u);
  EXPECT_EQ(count(std::make_unique<Box>(tok::PRISM, BoxShape{.faces = 0x10})), 0u);

  // The cylinder sets no subdivision itself and so takes the scene's. The count fits 8 slices,
  // each with one side and a piece of both caps: 8 * 3 = 24.
  g_scene->opt.subdivisions.cylinder = 2;
  auto cylinder = std::make_unique<Cone>(tok::CYLINDER);
  cylinder->apex = {0, 1, 0};
  cylinder->capped = true;
  EXPECT_EQ(count(std::move(cylinder)), 24u);
}

TEST_F(BasicPrimitives, CellsSplitIntoTrianglesOnRequest) {
  struct Patch : Primitive {
    Patch() : Primitive(tok::PATCH) {}
    void render(PolygonSink &sink) override {
      GridSample q[4];
      // Each corner's x is its index, so the vertices checked below tell which corners the second
      // triangle uses.
      for (int i = 0; i < 4; ++i) q[i].position.x = static_cast<float>(i);
      emit_cell(sink, q[0], q[1], q[2], q[3], true);
    }
  } patch;
  const Polygons polygons = capture(patch);
  ASSERT_EQ(polygons.size(), 2u);
  EXPECT_EQ(polygons[1].vertices[1].x, 2);
  EXPECT_EQ(polygons[1].vertices[2].x, 3);
}

TEST_F(BasicPrimitives, BlocksOfSceneFilesComeBackTheSame) {
  add_sphere(2, 90, true);
  add_cone(tok::CONE, tok::Z_AXIS, 2, 0, -3, 120);
  add_cone(tok::CYLINDER, tok::X_AXIS, 2, 1, 3, 360);
  add_disc(tok::X_AXIS, 1, 2, true);
  add_box(tok::BOX, 1, 2, 3);
  add_box(tok::PRISM, 1, 2, 3);
  add_rectangle(tok::Z_AXIS, true);
  alloc_line({1, 2, 3}, {4, 5, 6});
  add_quad();
  // One size per primitive, in the order they were added above. 0 means that the size isn't
  // checked.
  const std::vector<size_t> sizes = {172, 172, 172, 172, 112, 112, 112, 52, 0};
  for (size_t i = 0; i < sizes.size(); ++i) {
    SCOPED_TRACE(i);
    const size_t size = check_block(path("block"), *object_, i);
    if (sizes[i]) {
      EXPECT_EQ(size, sizes[i]);
    }
    // Clears the reports, so that they don't pile up from one block to the next.
    take_reports();
  }
}

TEST_F(BasicPrimitives, DamagedBlocksAreReported) {
  const struct {
    const char *name;
    std::function<void(BdfWriter &)> write;
    const char *reports;
    // What read_primitive answers. A packet of the wrong length stops the reading, while a block
    // that merely makes no primitive is dropped and the reading can go on.
    bool goes_on;
  } cases[] = {
      {"a packet too long",
       [](BdfWriter &file) {
         BdfWriter::Block block(file, kPolygonBlock);
         file.floats(0x8bf, 0, 0, 0, 0);
       },
       "ERR_BDF_BADCNT ERR_REMOVE_PRIM", false},
      {"an unknown kind",
       [](BdfWriter &file) {
         BdfWriter::Block block(file, kQuadricBlock);
         file.shorts(0x8bd, 7);
       },
       "ERR_BDF_VALUE ERR_REMOVE_PRIM", true},
      {"no kind",
       [](BdfWriter &file) {
         BdfWriter::Block block(file, kBoxBlock);
         file.floats(0x8c6, 1);
       },
       "ERR_REMOVE_PRIM", true},
      {"too few vertices",
       [](BdfWriter &file) {
         BdfWriter::Block block(file, kPolygonBlock);
         file.vertex(0x8bf, {});
       },
       "ERR_REMOVE_PRIM", true},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(read_primitive(written(path("damaged"), c.write)), c.goes_on);
    EXPECT_EQ(reports(), c.reports);
    EXPECT_TRUE(object_->primitives.empty());
  }

  // An old cone has no axis; a packet of another time is skipped.
  EXPECT_TRUE(read_primitive(written(path("old"), [](BdfWriter &file) {
    BdfWriter::Block block(file, kQuadricBlock);
    // The radius comes before the packet that says which kind of shape this is, so the reader has
    // to cope with values whose shape it doesn't know yet.
    file.floats(0x8b7, 1);
    file.shorts(0x8bd, 0);
    file.vertex(0x8b5, {0, -3, 2});
    file.shorts(0x999, 1);
  })));
  EXPECT_EQ(reports(), "ERR_BDF_BADOPCODE");
  // The cast is unchecked and relies on the kind 0 above having made a cone. The axis is Y
  // although the apex at (0, -3, 2) doesn't lie on it.
  EXPECT_EQ(static_cast<Cone &>(*object_->primitives.back()).axis, tok::Y_AXIS);
}

TEST_F(BasicPrimitives, MeasuresThatMakeNoShapeAreRefused) {
  // An apex radius of 0 is fine for a cone but not for a cylinder, whose apex must also be no
  // wider than its base. A disc needs an outer radius larger than the inner one, so 2 and 2 fail.
  const struct {
    std::function<void()> define;
    const char *label;
  } cases[] = {
      {[] { add_cone(tok::CONE, tok::Y_AXIS, 1, 0, 1e-6f, 360); }, "ERR_CAL_2SMALL"},
      {[] { add_cone(tok::CONE, tok::Y_AXIS, 0, 0, 1, 360); }, "ERR_CBR_2SMALL"},
      {[] { add_cone(tok::CYLINDER, tok::Y_AXIS, 1, 0, 1, 360); }, "ERR_CAR_2SMALL"},
      {[] { add_cone(tok::CYLINDER, tok::Y_AXIS, 1, 2, 1, 360); }, "ERR_CONE_RADIUS"},
      {[] { add_disc(tok::Y_AXIS, 2, 2, false); }, "ERR_DISC_RADIUS"},
  };
  for (const auto &c : cases) {
    c.define();
    EXPECT_EQ(reports(), c.label);
  }
  EXPECT_TRUE(object_->primitives.empty());
}

TEST_F(BasicPrimitives, ListingsShowTheSettings) {
  // The quarter sphere's box is cut at the centre in z, 1 to 3, but keeps its full width in x, -1
  // to 3.
  const struct {
    std::function<void()> define;
    const char *text;
  } cases[] = {
      {[] { add_sphere(2, 90, true); },
       "\t\tSphere, spin angle = 90 degrees,\n\t\t\tof radius 2.00 at (1.00 -2.00 3.00).\n"
       "\t\t\twith a u subdivision override of 60\n\t\t\twith a v subdivision override of 60\n"
       "\t\t\tand the surface is closed\n"
       "\t\t\tBounding box:\n\t\t\t\t(-1.00 -4.00 1.00) to (3.00 0.00 3.00).\n"},
      {[] { add_cone(tok::CYLINDER, tok::Z_AXIS, 2, 1, 3, 360); },
       "\t\tCylinder, spin angle = 360 degrees\n\t\t\tAxis = Zaxis\n"
       "\t\t\tBounding box:\n\t\t\t\t(-1.00 -4.00 3.00) to (3.00 0.00 6.00).\n"
       "\t\t\tSurface is closed\n\t\t\tBase at (1 -2 3 1) of radius 2.00\n"
       "\t\t\tApex at (1 -2 6 1) of radius 1.00\n\t\t\twith capped ends,\n"
       "\t\t\twith a subdivision of 60\n"},
      {[] { add_disc(tok::X_AXIS, 0, 2, false); },
       "\t\tDisc centered at (1 -2 3 1).\n"
       "\t\t\twith the surface normal parallel to the Xaxis axis,\n"
       "\t\t\ta spin angle of 360 degrees,\n"
       "\t\t\tand inner radius 0.00 and outer radius 2.00,\n"
       "\t\t\tthe 2D texture lies flat across the disc,\n\t\t\twith a subdivision of 60\n"},
      {[] { add_box(tok::PRISM, 2, 3, 4); },
       "\t\tPrism: Width = 2.00, height = 3.00, depth = 4.00\n"
       "\t\t\tLocated at: (1.00 -2.00 3.00).\n\t\t\tFace select mask (in hex) = 3f\n"
       "\t\t\tBounding box:\n\t\t\t\t(0.00 -3.50 1.00) to (2.00 -0.50 5.00).\n"},
      {[] { add_rectangle(tok::X_AXIS, true); },
       "\t\tRectangle:\n\t\t\tWidth = 2\n\t\t\tLength (height) = 4\n\t\t\tOffset = 1\n"
       "\t\t\tCentered at: (1.00 1.00 1.00).\n\t\t\tAxis = Xaxis\n\t\t\tReverse = on\n"},
      {[] {
         alloc_line({1, 2, 3}, {4, 5, 6});
       },
       "\t\tLine:\n\t\t\tfrom (1 2 3 1) to (4 5 6 1).\n"},
      {[] { add_quad(); },
       "\t\tPolygon.\n\t\t\tNormal (0 0 1 1).\n\t\t\tTangents, U: (1 0 0 1), V: (0 1 0 1).\n"
       "\t\t\tColour (1 0.5 0 1).\n\t\t\tTexture (0.25 0.5 1 1).\n\t\t\tVertex (0 0 0 1).\n"
       "\t\t\tVertex (1 0 0 1).\n\t\t\tVertex (1 1 0 1).\n"},
  };
  for (const auto &c : cases) {
    const Primitive &primitive = last(c.define);
    // Capturing starts after the definition, so the text holds nothing but the listing.
    testing::internal::CaptureStdout();
    primitive.list();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), c.text);
  }
}
