/*
 * Replaces the primitives of an object with indexed polygons by capturing what each one renders.
 * Surfaces and primitives that are indexed polygons already are left alone.
 */
#include "geometry/convert.h"

#include "core/report.h"
#include "geometry/capture.h"
#include "geometry/mesh_operations.h"
#include "scene/hierarchy.h"

namespace qv {

std::optional<Mesh> convert_to_mesh(Primitive &primitive) {
  PolygonCapture capture({.own_colours_only = true});
  // Polygons without a surface of their own get the marker for inheritance, so they still inherit
  // after the conversion.
  capture.set_surface(*lookup_surface(kInheritedSurface));
  capture.add(primitive);
  auto mesh = capture.capture_build_indexed_polygons();
  if (mesh) compact_surface_list(*mesh);
  return mesh;
}

bool convert_object_to_indexed_polygons(Object &object, int which) {
  // 0 stands for all primitives and others count from 1, so the size itself is valid.
  if (which < 0 || static_cast<size_t>(which) > object.primitives.size()) {
    report(Severity::error, "ERR_CONVERT_NUM", running_command(), object.name, which);
    return false;
  }
  int number = 0;
  for (std::unique_ptr<Primitive> &primitive : object.primitives) {
    ++number;
    const bool chosen = which == 0 || which == number;
    if (!chosen || primitive->kind == tok::SURFACE || primitive->kind == tok::INDEXEDPOLYGONS) {
      continue;
    }
    std::optional<Mesh> mesh = convert_to_mesh(*primitive);
    // Primitives converted before an interrupt stay converted.
    if (!mesh) return false;
    if (mesh->empty()) continue;
    auto converted = std::make_unique<IndexedPolygons>(std::move(*mesh));
    // The capture left the polygons in the primitive's own space, so its matrix still applies.
    converted->matrix = primitive->matrix;
    converted->bounding_box = vertex_bounds(converted->mesh);
    primitive = std::move(converted);
  }
  return true;
}

}  // namespace qv
