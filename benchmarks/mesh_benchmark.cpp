// Operations on a wavy sheet of quadrilaterals. Their time should grow with its size.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdio>

#include "geometry/delivery.h"
#include "geometry/mesh_operations.h"
#include "quivex/quivex.h"
#include "scene/scene.h"

using namespace qv;

namespace {

/// Each polygon has vertices of its own.
Mesh make_loose_sheet(int64_t polygons) {
  // Rounded to a square grid: 100,000 gives a side of 316 and so 99,856 polygons, a million
  // exactly 1000 by 1000.
  const int side = static_cast<int>(std::lround(std::sqrt(polygons)));
  // Neighbouring corners are 0.01 apart in x and y, the measure for the tolerances below. The same
  // i and j give exactly the same point, so corners that meet are equal to the last bit.
  const auto at = [&](int i, int j) {
    const float x = i / 100.0f, y = j / 100.0f;
    return QdVector{x, y, std::sin(x) * std::cos(y)};
  };
  Mesh mesh;
  MeshChannel &vertices = mesh[kVertices];
  for (int i = 0; i < side; ++i) {
    for (int j = 0; j < side; ++j) {
      for (const QdVector &v : {at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j + 1)}) {
        vertices.data.push_back(v);
        // Indices count from 1, so the size after the push is the index of the vertex just added.
        vertices.indices.push_back(static_cast<int32_t>(vertices.data.size()));
      }
      mesh.sizes.push_back(4);
    }
  }
  update_polygon_flags(mesh);
  return mesh;
}

/// With shared vertices and smooth normals.
Mesh make_sheet(int64_t polygons) {
  Mesh mesh = make_loose_sheet(polygons);
  // The tolerance is a hundredth of the grid's step, so only corners of the same grid point meet.
  combine_channels(mesh, 1e-4f);
  calc_normals_by_angle(mesh, 40);
  return mesh;
}

/// Measures work(mesh) on fresh copies.
template <class Work>
void run(benchmark::State &state, Mesh (*make)(int64_t), Work work) {
  Qv_Initialize(QUIVEX_HOME, nullptr);
  Qv_Set_Error_Handler(Qv_Ignore_Err_Handler);
  {
    // The block ends the life of the mesh before Qv_Reset is called.
    const Mesh original = make(state.range(0));
    for (auto _ : state) {
      // The copy is not timed, since work changes its mesh and each iteration needs a fresh one.
      // The mesh is destroyed with the clock running.
      state.PauseTiming();
      Mesh mesh = original;
      state.ResumeTiming();
      work(mesh);
      benchmark::DoNotOptimize(mesh);
    }
    // Counts the polygons really made, not those asked for. If the time grows with the size, the
    // items per second stay about the same.
    state.SetItemsProcessed(state.iterations() * original.num_polygons());
  }
  Qv_Reset();
}

void weld(benchmark::State &state) {
  run(state, make_loose_sheet, [](auto &mesh) { weld_coordinates(mesh, kVertices, 1e-4f); });
}
// With a tolerance of 0 the equal corners of neighbours are still there to be found.
void weld_equal(benchmark::State &state) {
  run(state, make_loose_sheet, [](auto &mesh) { weld_coordinates(mesh, kVertices, 0); });
}
// 0.2 spans 20 steps of the grid, so each vertex has hundreds of others within reach.
void weld_coarsely(benchmark::State &state) {
  run(state, make_loose_sheet, [](auto &mesh) { weld_coordinates(mesh, kVertices, 0.2f); });
}
void normals(benchmark::State &state) {
  run(state, make_sheet, [](auto &mesh) { calc_normals_by_angle(mesh, 40); });
}
void subset(benchmark::State &state) {
  run(state, make_sheet, [](auto &mesh) {
    vec<uint8_t> flags(mesh.sizes.size());
    // Marks polygons 0, 2, 4 and so on, half of the sheet. Filling the flags is part of the time.
    for (size_t i = 0; i < flags.size(); i += 2) flags[i] = 1;
    mesh = copy_marked_polygons(mesh, flags);
  });
}
void single_index(benchmark::State &state) {
  run(state, make_sheet, [](auto &mesh) { combine_indices(mesh); });
}
void unify(benchmark::State &state) {
  run(state, make_sheet, [](auto &mesh) {
    // Turns every third polygon round, so that unify_orientation has work to do. The turning is
    // timed with it.
    for (const MeshPolygon polygon : mesh.polygons()) {
      if (polygon.number % 3 == 0) reverse_polygon(mesh, polygon);
    }
    unify_orientation(mesh);
  });
}
// The sheet lays no polygon upon another, so this is the time of a search through polygons that
// lie side by side.
void double_sided(benchmark::State &state) {
  run(state, make_sheet, [](auto &mesh) { remove_double_sided_polygons(mesh, 1e-4f); });
}
// The mesh is moved into the primitive and back, so no copy enters the time, and the receiving
// function is empty, which leaves the cost of the delivery itself. It needs the scene that run has
// set up, with at least one surface.
void deliver(benchmark::State &state) {
  run(state, make_sheet, [](auto &mesh) {
    IndexedPolygons primitive(std::move(mesh));
    const intptr_t user[4] = {};
    send_polygons_to_host(
        primitive, g_scene->surfaces.front(), [](QvSendPolyRecord *) {}, user, true, true);
    mesh = std::move(primitive.mesh);
  });
}
void write_and_read(benchmark::State &state) {
  run(state, make_sheet, [](auto &mesh) {
    char *bytes;
    size_t size;
    FILE *const file = open_memstream(&bytes, &size);
    BdfWriter writer(file);
    // The moved mesh lives in a temporary that is gone after this line; the mesh gets its content
    // back from what is read.
    IndexedPolygons(std::move(mesh)).write(writer);
    // open_memstream sets bytes and size for good only when the stream is flushed or closed, so
    // this comes before the reader.
    std::fclose(file);
    BdfReader reader({reinterpret_cast<unsigned char *>(bytes), size}, "memory");
    BdfReader::Header header;
    reader.read_header(header);
    const auto copy = read_mesh(reader, "mesh_benchmark");
    // What was written is an IndexedPolygons, which is what makes this cast right.
    mesh = std::move(static_cast<IndexedPolygons &>(*copy).mesh);
    // The memory belongs to the caller and comes from malloc. It goes last, once the reader has
    // done its work.
    std::free(bytes);
  });
}

// Two sizes a factor of ten apart: work in proportion to the size takes about ten times as long on
// the second.
#define MESH_BENCHMARK(name) \
  BENCHMARK(name)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond)
MESH_BENCHMARK(weld);
MESH_BENCHMARK(weld_equal);
MESH_BENCHMARK(weld_coarsely);
MESH_BENCHMARK(normals);
MESH_BENCHMARK(subset);
MESH_BENCHMARK(single_index);
MESH_BENCHMARK(unify);
MESH_BENCHMARK(double_sided);
MESH_BENCHMARK(deliver);
MESH_BENCHMARK(write_and_read);

}  // namespace

BENCHMARK_MAIN();
