// What every kind of primitive is checked for.
#pragma once

#include <cmath>
#include <functional>
#include <map>
#include <set>

#include "core/files.h"
#include "geometry/primitive_blocks.h"
#include "primitive_capture.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

using Polygons = std::vector<CapturedPolygon>;

inline QdVector unit(const QdVector &v) {
  return v * (1 / std::sqrt(dot(v, v)));
}

/// The volume inside a closed mesh. Fails for open edges, and is negative for one turned inside
/// out.
inline double closed_volume(const Polygons &polygons) {
  std::map<std::array<long, 3>, int> corners;
  std::multiset<std::pair<int, int>> edges;
  double volume = 0;
  for (const CapturedPolygon &polygon : polygons) {
    std::vector<int> welded;
    for (const QvPoint &p : polygon.vertices) {
      const std::array<long, 3> cell = {std::lround(p.x * 1e4), std::lround(p.y * 1e4),
                                        std::lround(p.z * 1e4)};
      welded.push_back(corners.try_emplace(cell, static_cast<int>(corners.size())).first->second);
    }
    for (size_t i = 0; i < welded.size(); ++i) {
      const int from = welded[i], to = welded[(i + 1) % welded.size()];
      if (from != to) edges.emplace(from, to);
    }
    const QdVector origin = xyz(polygon.vertices[0]);
    for (size_t i = 2; i < polygon.vertices.size(); ++i) {
      volume += dot(origin, cross(xyz(polygon.vertices[i - 1]), xyz(polygon.vertices[i]))) / 6.0;
    }
  }
  int open = 0;
  for (const auto &[from, to] : edges) open += edges.count({to, from}) != edges.count({from, to});
  EXPECT_EQ(open, 0);
  return volume;
}

/// Checks normals and tangents against the edges between neighbouring samples.
inline void check_directions(const Polygons &polygons) {
  constexpr double kTolerance = 0.03;  // of a cosine, at the subdivisions used here
  double worst_normal = 0, worst_tangent = 0;
  int checked = 0;
  for (const CapturedPolygon &p : polygons) {
    if (p.texcoords.empty()) continue;
    ASSERT_EQ(p.tangents_u.size(), p.vertices.size());
    for (size_t i = 0; i < p.vertices.size(); ++i) {
      const size_t next = (i + 1) % p.vertices.size();
      const QdVector edge = xyz(p.vertices[next]) - xyz(p.vertices[i]);
      const QdVector uv = p.texcoords[next] - p.texcoords[i];
      if (dot(edge, edge) < 1e-10f) continue;
      const QdVector normal = p.normals.empty() ? p.plane_normal : xyz(p.normals[i]);
      if (dot(normal, normal) > 0) {
        worst_normal = std::max<double>(worst_normal, std::abs(dot(unit(edge), normal)));
      }
      // An edge along u or v runs along that tangent.
      if (uv.x != 0 && uv.y != 0) continue;
      const QdVector along = uv.x != 0 ? xyz(p.tangents_u[i]) * std::copysign(1.0f, uv.x)
                                       : xyz(p.tangents_v[i]) * std::copysign(1.0f, uv.y);
      worst_tangent = std::max<double>(worst_tangent, 1 - dot(unit(edge), along));
      ++checked;
    }
  }
  EXPECT_GT(checked, 0);
  EXPECT_LT(worst_normal, kTolerance);
  EXPECT_LT(worst_tangent, kTolerance);
}

/// Runs a piece of code that writes to a scene file, and reads what it wrote.
inline std::vector<unsigned char> written(const std::string &path,
                                          const std::function<void(BdfWriter &)> &write) {
  File file(std::fopen(path.c_str(), "w+b"));
  BdfWriter writer(file.get());
  write(writer);
  std::rewind(file.get());
  std::vector<unsigned char> bytes;
  EXPECT_TRUE(writer.ok() && read_whole_file(file.get(), bytes));
  return bytes;
}

inline bool read_primitive(std::span<const unsigned char> bytes) {
  BdfReader reader(bytes, "test.bdf");
  BdfReader::Header header;
  bool known;
  return reader.read_header(header) && read_primitive_block(reader, header.opcode, known);
}

/// Writes a primitive's block, reads it back as the same, and feeds damaged copies to the reader.
/// Answers the size of the block.
inline size_t check_block(const std::string &path, Object &object, size_t index) {
  Primitive &original = *object.primitives[index];
  const auto bytes = written(path, [&](BdfWriter &file) { original.write(file); });
  if (!read_primitive(bytes)) {
    ADD_FAILURE();
    return 0;
  }
  Primitive &copy = *object.primitives.back();
  EXPECT_EQ(copy.kind, original.kind);
  EXPECT_EQ(written(path, [&](BdfWriter &file) { copy.write(file); }), bytes);
  EXPECT_EQ(capture(copy).size(), capture(original).size());

  // A cut or altered file costs the primitive at the most.
  const size_t before = object.primitives.size();
  for (size_t end = 0; end < bytes.size(); ++end) {
    EXPECT_FALSE(read_primitive(std::span(bytes).first(end)));
  }
  EXPECT_EQ(object.primitives.size(), before);
  for (size_t bit = 6 * 8; bit < bytes.size() * 8; ++bit) {
    auto damaged = bytes;
    damaged[bit / 8] ^= 1 << bit % 8;
    read_primitive(damaged);
  }
  object.primitives.resize(before - 1);
  return bytes.size();
}
