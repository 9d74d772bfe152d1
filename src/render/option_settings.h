// The options of a scene by their keywords. Qv_Option and Qv_Inquire_Option read the same list.
#pragma once

#include <algorithm>

#include "core/settings.h"
#include "render/light_settings.h"
#include "scene/auto_map_settings.h"
#include "scene/scene.h"

namespace qv {

/// The subdivision counts that each kind of primitive has.
struct SubdivisionCount {
  // The pair is the key of a row; `count` says which member of the subdivisions holds the value,
  // so one lookup serves reading and writing.
  Keyword kind, word;
  int16_t SceneOptions::Subdivisions::*count;
};
// A pair may stand here once only, since the search stops at the first match. Triangles have no
// row, as they are switched on or off and not counted.
inline constexpr SubdivisionCount kSubdivisionCounts[] = {
    {kw_cone, kw_usubdiv, &SceneOptions::Subdivisions::cone},
    {kw_cylinder, kw_usubdiv, &SceneOptions::Subdivisions::cylinder},
    {kw_disc, kw_usubdiv, &SceneOptions::Subdivisions::disc},
    {kw_nurbpatch, kw_usubdiv, &SceneOptions::Subdivisions::nurb_u},
    {kw_nurbpatch, kw_vsubdiv, &SceneOptions::Subdivisions::nurb_v},
    {kw_patch, kw_usubdiv, &SceneOptions::Subdivisions::patch_u},
    {kw_patch, kw_vsubdiv, &SceneOptions::Subdivisions::patch_v},
    {kw_sphere, kw_usubdiv, &SceneOptions::Subdivisions::sphere_u},
    {kw_sphere, kw_vsubdiv, &SceneOptions::Subdivisions::sphere_v},
    {kw_superquadric, kw_usubdiv, &SceneOptions::Subdivisions::superquadric_u},
    {kw_superquadric, kw_vsubdiv, &SceneOptions::Subdivisions::superquadric_v},
    {kw_sweptcyl, kw_path, &SceneOptions::Subdivisions::swept_cylinder},
    {kw_revolve, kw_path, &SceneOptions::Subdivisions::revolve_rotation},
    {kw_revolve, kw_contour, &SceneOptions::Subdivisions::revolve_spline},
    {kw_gencyl, kw_path, &SceneOptions::Subdivisions::gencyl_path},
    {kw_gencyl, kw_contour, &SceneOptions::Subdivisions::gencyl_contour},
};

/// Null for a count that the kind does not have.
inline const SubdivisionCount *find_subdivision_count(QdToken kind, Keyword word) {
  // Both columns must match: patch with `vsubdiv` gives patch_v, while sphere with `contour`
  // matches no row. The kind comes as a token and is turned into a keyword to be compared.
  const auto found = std::ranges::find_if(kSubdivisionCounts, [&](const SubdivisionCount &row) {
    return row.kind == keyword_of(kind) && row.word == word;
  });
  // The address of a row in the constant table, so it stays valid and nobody has to free it.
  return found == std::end(kSubdivisionCounts) ? nullptr : found;
}

// Accepts triangles too, though the table has no row for them. A caller therefore has to treat
// that kind itself when find_subdivision_count() gives null. A new kind needs its token here as
// well as its rows in the table.
inline bool parse_subdivision_kind(Args &args, QdToken &kind) {
  return args.parse_token_list(
      kind, {qk_cone, qk_cylinder, qk_disc, qk_sphere, qk_nurbpatch, qk_patch, qk_superquadric,
             qk_triangles, qk_sweptcyl, qk_revolve, qk_gencyl});
}

// Leaves out the filter override, which takes a varying number of arguments; the visitor's own
// texture() adds it.
void texture_settings(auto &s, auto &o) {
  s.flag(kw_enabled, o.texturing);
  s.enabled(kw_compressmipmap, o.compress_mipmaps);
  s.enabled(kw_preload, o.preload_textures);
  s.enabled(kw_savemipmap, o.save_mipmaps);
}

// `custom` is deduced as const when the scene is const, so the same three lines serve a visitor
// that reads and one that writes.
void custom_renderer_settings(auto &s, auto &custom) {
  s.pointer(kw_customcbptr, custom.callback);
  s.number(kw_customparam1, custom.param1);
  s.number(kw_customparam2, custom.param2);
}

/// Normals or tangents that are drawn.
void shown_vectors_settings(auto &s, auto &enabled, auto &colour) {
  s.flag(kw_enabled, enabled);
  s.tint(kw_color, colour);
}

// Each line ties a keyword to the member that holds its value, and the visitor decides what is
// done with the two. The whole scene is passed because `quiet` and `verboseparsing` are kept
// outside its options. A new option with a plain value needs one line here; one with a form of its
// own also needs a method in every visitor.
void option_settings(auto &s, auto &scene) {
  auto &o = scene.opt;
  s.group(kw_antialias, [&](auto &g) {
    g.flag(kw_enabled, o.antialias);
    g.oversample(kw_oversample, o.oversample_x, o.oversample_y);
  });
  s.auto_map(kw_autocubenvmap, o.auto_cube_map);
  s.auto_map(kw_autoreflectmap, o.auto_reflect_map);
  s.count(kw_autoreflectmaprendercount, o.autoreflectmap_render_count, 1);
  s.enabled(kw_bumpmapping, o.bump_mapping);
  s.enabled(kw_clipping, o.clipping);
  s.enabled(kw_computeautoreflectmaps, o.compute_autoreflectmaps);
  s.choice(kw_confirm, [&](auto &c) {
    c.enabled(kw_overwrites, o.confirm_overwrites);
    c.enabled(kw_shadowmaps, o.confirm_shadowmaps);
    c.enabled(kw_autoreflectmaps, o.confirm_autoreflectmaps);
  });
  s.culling(kw_culling, o.culling);
  s.enabled(kw_fastwireframe, o.fast_wireframe);
  s.code(kw_field, kFields, o.field);
  s.enabled(kw_lineclipping, o.line_clipping);
  s.enabled(kw_previewmode, o.preview_mode);
  s.enabled(kw_quiet, scene.quiet);
  // Gets all the options, as this entry covers the method, the custom renderer, the polygon limit
  // and the processing mode, which are separate members.
  s.render_level(kw_renderlevel, o);
  s.code(kw_shading, kShadings, o.shading);
  s.group(kw_shadowmap, [&](auto &g) {
    shadow_map_settings(g, o.shadowmap);
    // The three switches share one `flags` member and are told apart by 1, 2 and 4, which are
    // separate bits. Another switch in this member needs a bit that is not yet in use.
    g.bit(kw_fix1, o.shadowmap.flags, 1);
    g.bit(kw_fix2, o.shadowmap.flags, 2);
    g.bit(kw_fix3, o.shadowmap.flags, 4);
  });
  s.enabled(kw_shadows, o.shadows);
  s.enabled(kw_showboundingboxes, o.show_bounding_boxes);
  // Normals and tangents go through the same visitor method with a scale and a colour of their
  // own, so a change to that method affects both.
  s.shown_vectors(kw_shownormals, o.show_normals, o.normal_scale, o.normal_colour);
  s.shown_vectors(kw_showtangents, o.show_tangents, o.tangent_scale, o.tangent_colour);
  s.texture(kw_texture, o);
  s.enabled(kw_transparency, o.transparency);
  s.enabled(kw_usepostagestamp, o.use_postage_stamps);
  s.enabled(kw_verboseparsing, scene.verbose_parsing);
}

}  // namespace qv
