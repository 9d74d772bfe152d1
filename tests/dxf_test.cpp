// DXF files, as another program reads them.
#include "export_scene.h"

namespace {

// Distributions install their modules for their own interpreter.
testing::AssertionResult has_reader() {
  if (std::system("/usr/bin/python3 -c 'import ezdxf' 2> /dev/null") == 0) {
    return testing::AssertionSuccess();
  }
  return testing::AssertionFailure() << "needs the package python3-ezdxf";
}

/// Prints the errors and the layers of a drawing, and each entity with its layer and its box.
constexpr char kReader[] = R"PY(/usr/bin/python3 - {}/s.dxf <<'END'
import sys, ezdxf
drawing = ezdxf.readfile(sys.argv[1])
audit = drawing.audit()
print('errors', len(audit.errors) + len(audit.fixes))
print('layers', *[layer.dxf.name for layer in drawing.layers if layer.dxf.name not in ('0', 'Defpoints')])
for entity in drawing.modelspace():
    if entity.dxftype() == 'POLYLINE':
        vertices, faces = entity.indexed_faces()
        points = [v.dxf.location for v in vertices]
        faces = list(faces)
        size = (len(points), len(faces), sum(len(f) for f in faces))
    else:
        points, size = list(entity.wcs_vertices()), ()
    low = [min(p[i] for p in points) for i in range(3)]
    high = [max(p[i] for p in points) for i in range(3)]
    print(entity.dxftype(), entity.dxf.layer, *size, *('%g' % x for x in low + high))
END)PY";

}  // namespace

TEST_F(ExportTest, DxfIsReadByAnotherProgram) {
  ASSERT_TRUE(has_reader());
  // A hidden third crate; it must appear in none of the expected drawings below.
  place("crate", "hidden", "world", {0, 0, 0});
  qv::find_instance("hidden")->hidden = true;

  // After the layer name, a polyface line gives points, faces and face corners, then the low and
  // high corners of its box. The 12 crate faces with 48 corners are quads; split by surface and
  // triangulated, each crate has 12 triangles with 36 corners. The frame has 24 corners on 8
  // faces, triangles already, so it stays the same. Characters that do not suit a layer name
  // become underscores, and a second surface that ends up with the same name gets "_2".
  const struct {
    std::vector<std::pair<const char *, const void *>> options;
    const char *expected;
  } cases[] = {
      {{},
       "errors 0\nlayers frame 3_crates__left\n"
       "POLYLINE frame 8 8 24 -4 -5 -4 4 -5 4\n"
       "POLYLINE 3_crates__left 16 12 48 9 -1 -1 17 1 1\n"},
      {{{"layer_separation_mode", "by_surface_name"}, {"force_triangulation", number(1)}},
       "errors 0\nlayers default a_b a_b_2\n"
       "POLYLINE default 8 8 24 -4 -5 -4 4 -5 4\n"
       "POLYLINE a_b 8 12 36 9 -1 -1 11 1 1\n"
       "POLYLINE a_b_2 8 12 36 15 -1 -1 17 1 1\n"},
      {{{"layer_separation_mode", "one_layer"}, {"reverse_poly_orientation", number(1)}},
       "errors 0\nlayers LAYER1\n"
       "POLYLINE LAYER1 8 8 24 -4 -5 -4 4 -5 4\n"
       "POLYLINE LAYER1 16 12 48 9 -1 -1 17 1 1\n"},
  };
  for (const auto &test : cases) {
    ASSERT_EQ(run(qk_dxf, "s.dxf", test.options), 0);
    EXPECT_EQ(output_of(kReader), test.expected);
  }

  ASSERT_EQ(run(qk_dxf, "s.dxf", {{"output_entity_type", "3dface"}}), 0);
  const std::string faces = output_of(kReader);
  EXPECT_EQ(faces.substr(0, 9), "errors 0\n");
  // Two header lines, then one line for each of the 8 triangles of the frame and the 12 quads of
  // the crates.
  EXPECT_EQ(std::ranges::count(faces, '\n'), 2 + 8 + 12) << faces;
  // Low and high x are both 9, so this is one flat side of a crate and not a whole box.
  EXPECT_NE(faces.find("3DFACE 3_crates__left 9 -1 -1 9 1 1\n"), std::string::npos) << faces;
}

TEST_F(ExportTest, DxfWritesDirectionsAndExtents) {
  // Plain line feeds are asked for because the strings searched for below contain them.
  ASSERT_EQ(run(qk_dxf, "s.dxf", {{"line_ending_type", "lf"}}), 0);
  const std::string text = text_of("s.dxf");
  // The extents join the boxes of the frame and the crates: x runs from the frame's -4 to the
  // crates' 17, y from -5 to 1 and z from -4 to 4.
  for (const char *expected :
       {"$UCSYDIR\n10\n0.0\n20\n0.0\n30\n1\n",
        "$EXTMIN\n10\n-4\n20\n-5\n30\n-4\n9\n$EXTMAX\n10\n17\n20\n1\n30\n4\n"}) {
    EXPECT_NE(text.find(expected), std::string::npos) << expected;
  }
}

// A polyface counts in 16 bits.
TEST_F(ExportTest, DxfSplitsLargeMeshes) {
  using namespace qv;
  ASSERT_TRUE(has_reader());
  // Hiding what the fixture placed leaves the grid alone in the drawing.
  for (const char *name : {"3 crates, left", "frame"}) find_instance(name)->hidden = true;
  // 200 by 200 quads need 201 * 201 = 40401 points, more than the 32767 of one signed 16-bit
  // count. The two pieces hold 32403 + 7597 = 40000 faces, so no quad is lost. Their points add up
  // to 40603, which is 202 more than the grid has, because points along the seam are written in
  // both.
  constexpr int kSide = 200;
  std::vector<QdVector> vertices;
  std::vector<std::vector<int32_t>> polygons;
  for (int y = 0; y <= kSide; ++y) {
    for (int x = 0; x <= kSide; ++x) {
      vertices.push_back({float(x), float(y), 0});
      // Corners count from 1. The first quad has the corners 1, 2, 203 and 202, going round its
      // edge; points in the last row and column start no quad.
      const int32_t corner = y * (kSide + 1) + x + 1;
      if (x < kSide && y < kSide) {
        polygons.push_back({corner, corner + 1, corner + kSide + 2, corner + kSide + 1});
      }
    }
  }
  add_object("grid");
  add_primitive<IndexedPolygons>(make_mesh(vertices, polygons));
  // Ends the definition of the grid before it is placed; until then add_primitive has been adding
  // to it.
  g_scene->object_being_defined = nullptr;
  place("grid", "grid", "world", {0, 0, 0});
  ASSERT_EQ(run(qk_dxf, "s.dxf"), 0);
  EXPECT_EQ(output_of(kReader),
            "errors 0\nlayers grid\n"
            "POLYLINE grid 32767 32403 129612 0 0 0 200 0 163\n"
            "POLYLINE grid 7836 7597 30388 0 0 162 200 0 200\n");
}
