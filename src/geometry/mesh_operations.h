// Changes to whole meshes. Long ones report their progress and ask the host whether to go on: after
// an interrupt the mesh is as it was, and the answer is nothing.
#pragma once

#include "geometry/mesh.h"

namespace qv {

// --- welding -------------------------------------------------------------------------------------

/// Merges coordinates of a channel that are equal, or as near as the tolerance along each axis.
/// Answers how many went. A tolerance below 1e-6 merges equal ones, and those only in channels of
/// more than 1500.
std::optional<int32_t> weld_coordinates(Mesh &mesh, MeshChannelId id, float tolerance);
/// The same; polygons that lose their area with their vertices go too. The mesh may end up empty.
std::optional<int32_t> combine_coordinates(Mesh &mesh, MeshChannelId id, float tolerance);
/// The same for all channels, until nothing is left.
std::optional<int32_t> combine_channels(Mesh &mesh, float tolerance);
void remove_degenerate_polygons(Mesh &mesh);

// --- subsets -------------------------------------------------------------------------------------

/// One byte per polygon, non-zero for those that are meant.
using PolygonFlags = std::span<const uint8_t>;

/// Appends the flagged polygons, with those coordinates that they use.
void append_polygons(Mesh &target, const Mesh &source, PolygonFlags flags);
Mesh copy_marked_polygons(const Mesh &source, PolygonFlags flags);
/// Removes the flagged polygons and answers their number.
int32_t replace_with_unflagged_polygons(Mesh &mesh, PolygonFlags flags);

/// Names the surface of every polygon; the one that it inherits is a surface of its own.
void expand_surface_list(Mesh &mesh);
/// Drops the surfaces that a polygon has from the one before it; the list goes when none is left.
void compact_surface_list(Mesh &mesh);

// --- normals and indices -------------------------------------------------------------------------

/// Computes normals that are smooth between neighbours up to an angle in degrees. Answers how many
/// there are.
std::optional<int32_t> calc_normals_by_angle(Mesh &mesh, float crease_angle);
/// The same between neighbours whose masks, one per polygon, have a bit in common.
std::optional<int32_t> calc_normals_by_masks(Mesh &mesh, std::span<const uint32_t> masks);

/// Lets all channels share the vertices' indices; vertices double where their corners differ.
/// False after an interrupt.
bool combine_indices(Mesh &mesh);

// --- orientation ---------------------------------------------------------------------------------

void flip_all_normals(Mesh &mesh);
/// Turns a mesh round that faces the other way. False when it did not, or faces neither way.
bool flip_normals_inout(Mesh &mesh, bool outward);
/// Turns polygons round until neighbours agree, and answers how many.
int32_t unify_orientation(Mesh &mesh);
/// Removes polygons with the same corners as one before them, whichever way they face.
std::optional<int32_t> remove_double_sided_polygons(Mesh &mesh, float tolerance);

}  // namespace qv
