/*
 * Looks up, creates, copies, compares and removes the scene's named surfaces, and answers small
 * questions about their settings. Names end up in lookup_surface, which is silent;
 * find_surface_or_report adds the report of a miss. Names stay unique because alloc_surface turns
 * down a taken one. The table lives in g_scene, so the scene has to exist before a surface is
 * looked up or added.
 */
#include "scene/surface.h"

#include <algorithm>

#include "core/report.h"
#include "scene/colour_map.h"
#include "scene/scene.h"

namespace qv {

// An empty rotation starts as the identity. The angle is negated, so a turn by 30 reaches
// make_rotate_matrix as -30.
void turn_surroundings(std::optional<QdMatrix> &rotation, Code axis, float angle) {
  if (!rotation) rotation = kIdentity;
  make_rotate_matrix(*rotation, axis, -angle, false);
}

bool CubeMapSettings::has_image() const {
  return std::ranges::any_of(faces, [](const ImageMapping &face) { return face.image != nullptr; });
}

void CubeMapSettings::set_sampling(Code sampling) {
  for (ImageMapping &face : faces) face.sampling = sampling;
}

// The faces go pairwise through compare_mappings, so this cannot be defaulted as in Chrome.
bool CubeMapSettings::operator==(const CubeMapSettings &other) const {
  return enabled == other.enabled && automatic == other.automatic &&
         reflection == other.reflection && std::ranges::equal(faces, other.faces, compare_mappings);
}

bool ReflectMapSettings::operator==(const ReflectMapSettings &other) const {
  return enabled == other.enabled && automatic == other.automatic &&
         reflection == other.reflection && compare_mappings(mapping, other.mapping);
}

// Each layer must have its texture linked, for the pointer is followed without a test.
bool SurfaceSettings::has_image_layer() const {
  return std::ranges::any_of(layers, [](const auto &l) { return !l.texture->procedural; });
}

bool SurfaceSettings::has_pattern_layer() const {
  return std::ranges::any_of(layers, [](const auto &l) { return l.texture->procedural; });
}

Surface *lookup_surface(std::string_view name) {
  return g_scene->surfaces.find(name);
}

Surface *find_surface_or_report(std::string_view name) {
  Surface *surface = lookup_surface(name);
  if (!surface) report(Severity::error, "ERR_FIND_SURFACE", "find_surface_ptr()", name);
  return surface;
}

Surface *alloc_surface(std::string_view name, const SurfaceSettings &settings) {
  const char *const caller = running_command();
  if (name.empty()) {
    report(Severity::fatal, "FATAL_SURF_0_LEN", caller);
    return nullptr;
  }
  if (lookup_surface(name)) {
    report(Severity::error, "ERR_SURF_ALLOCD", caller, name);
    return nullptr;
  }
  Surface &surface = g_scene->surfaces.add(std::string(name));
  // Assigning through the base replaces the look alone: the name and the count of users stay the
  // surface's own.
  static_cast<SurfaceSettings &>(surface) = settings;
  return &surface;
}

void create_default_surfaces() {
  alloc_surface(kDefaultSurface);
  alloc_surface(kInheritedSurface);
}

void delete_surface(Surface &surface) {
  const char *const caller = running_command();
  if (surface.name == kDefaultSurface || surface.name == kInheritedSurface) {
    report(Severity::error, "ERR_SURF_RM_DEF", caller, surface.name);
  } else if (surface.users != 0) {
    report(Severity::error, "ERR_SURF_RM_PTRS", caller, surface.name);
  } else {
    g_scene->surfaces.remove(surface);
  }
}

void copy_surface(std::string_view source_name, std::string_view copy_name) {
  if (source_name == copy_name) {
    report(Severity::error, "ERR_COPY_SURFACE", running_command(), source_name);
    return;
  }
  const Surface *source = find_surface_or_report(source_name);
  if (!source) return;
  // An existing copy is changed in place, so whatever links it shows the new look without being
  // linked anew.
  if (Surface *copy = lookup_surface(copy_name)) {
    static_cast<SurfaceSettings &>(*copy) = *source;
  } else {
    alloc_surface(copy_name, *source);
  }
}

bool compare_surfaces(std::string_view first_name, std::string_view second_name) {
  // Both names are looked up before the test, so two unknown names give two reports.
  const SurfaceSettings *first = find_surface_or_report(first_name);
  const SurfaceSettings *second = find_surface_or_report(second_name);
  return first && second && *first == *second;
}

}  // namespace qv
