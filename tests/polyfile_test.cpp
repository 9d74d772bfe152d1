// Polygons as text.
#include "image/polyfile.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

namespace {

// The stream sets the text and its size for good only when it is closed, so both are read after
// fclose. The buffer then belongs to the caller and is freed once copied.
std::string text_of(const QvPipePoly &polygon) {
  char *text;
  size_t size;
  FILE *const file = open_memstream(&text, &size);
  qv::write_polygon_file_record(file, polygon);
  std::fclose(file);
  const std::string copy(text, size);
  std::free(text);
  return copy;
}

TEST(PolygonFileTest, RecordsHoldWhatThePolygonHas) {
  QvPoint vertices[] = {{0, 0, 0.5f, 1}, {1, 0, 0, 1}, {0, 1e-7f, 0, 1}};
  QvRgba colours[] = {{1, 0.25f, 0, 1}};
  QvPoint normal = {0, 0, 1, 0};
  QdVector places[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  QvPoint tangents[3] = {{1, 0, 0, 0}, {1, 0, 0, 0}, {1, 0, 0, 0}};

  QvPipePoly polygon = {};
  polygon.num_vertices = 3;
  polygon.num_colours = 1;
  polygon.vertices = vertices;
  polygon.colours = colours;
  EXPECT_EQ(text_of(polygon),
            "\tpolygon\n\t\tcolour 1 0.25 0 1\n\t\tvertex (0, 0, 0.5)\n\t\tvertex (1, 0, 0)\n"
            "\t\tvertex (0, 1e-07, 0)\n\tend\n");

  // The counts and flags decide what is written, not the pointers: colours stays set but no longer
  // appears.
  polygon.num_colours = 0;
  polygon.num_normals = 1;
  polygon.normals = &normal;
  polygon.has_uv = polygon.has_tangents = 1;
  polygon.texcoords = places;
  polygon.tangents_u = polygon.tangents_v = tangents;
  // The first 98 characters end inside the second corner's texture line, enough to show the order
  // within a corner.
  EXPECT_EQ(text_of(polygon).substr(0, 98),
            "\tpolygon\n\t\tnormal (0, 0, 1)\n\t\ttexture 0 0\n\t\ttangents 1 0 0  1 0 0\n"
            "\t\tvertex (0, 0, 0.5)\n\t\ttexture 1");

  // Two corners make a line, written with its colour and end points only, though normal, texture
  // and tangents are still set.
  polygon.num_vertices = 2;
  polygon.num_colours = 1;
  EXPECT_EQ(text_of(polygon), "\tcolour 1 0.25 0 1\n\tline (0, 0, 0.5) (1, 0, 0)\n");
}

}  // namespace
