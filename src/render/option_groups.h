// The options of a scene by their keywords. Qv_Option and Qv_Inquire_Option read the same groups,
// so each stands here once:
//
//   case kw_bumpmapping:
//     return io.enabled(o.bump_mapping);
//
// `io` is an OptionSetter or an OptionInquirer. Both have one function for each kind of value; the
// first reads it from the list into the scene, the second answers it.
#pragma once

#include <algorithm>

#include "core/args.h"
#include "core/choices.h"
#include "scene/auto_map_settings.h"
#include "scene/scene.h"

namespace qv {

/// Reads the words of a group and their values, up to its end.
template <class Handler>
bool for_each_word(Args &args, std::initializer_list<QdToken> allowed, Handler &&handle) {
  // Remembered because the keyword is replaced by each word while its value is read. It is put
  // back before the next word, so that each word is parsed under the name of its group.
  const QdToken group = args.keyword();
  // The marker is only looked at and stays for the caller. A group without words is therefore
  // complete and gives true.
  while (!Args::is_marker(args.peek())) {
    QdToken word;
    args.set_keyword(group);
    if (!args.parse_token_list(word, allowed)) return false;
    args.set_keyword(word);
    // A failure ends the group at once, but values handled before it are not taken back. Groups
    // that must change as a whole work on copies and store them after this function has returned
    // true.
    if (!handle(keyword_of(word))) return false;
  }
  return true;
}

/// Goes on with a group that has no separator of its own in front of it.
std::optional<bool> next_group(auto &io) {
  // The keyword is read here and the group behind it handled by `io.group`, so its result stands
  // for both groups. When no keyword is left, the list has to be at its end, which `ended`
  // answers.
  const QdToken keyword = io.args.next_group();
  return keyword ? io.group(keyword_of(keyword)) : io.args.ended();
}

/// The subdivision counts that each kind of primitive has.
struct SubdivisionCount {
  // A count is found by both keywords together, as kinds share the words and some kinds have two
  // counts.
  Keyword kind, word;
  // A pointer to the member, not a value, so one table serves any set of subdivisions, including
  // the copy that a command changes before it stores it.
  int16_t SceneOptions::Subdivisions::*count;
};
// A kind added here must also be put in the list of parse_subdivision_kind, or its keyword is
// refused before the table is searched.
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
  // The result points into the constant table. Sphere with `usubdiv` finds the row of `sphere_u`;
  // sphere with `path` matches no row and gives null.
  const auto found = std::ranges::find_if(kSubdivisionCounts, [&](const SubdivisionCount &row) {
    return row.kind == keyword_of(kind) && row.word == word;
  });
  return found == std::end(kSubdivisionCounts) ? nullptr : found;
}

// Also accepts `triangles`, for which find_subdivision_count has no row. A caller has to deal with
// that kind before it looks for a count.
inline bool parse_subdivision_kind(Args &args, QdToken &kind) {
  return args.parse_token_list(
      kind, {qk_cone, qk_cylinder, qk_disc, qk_sphere, qk_nurbpatch, qk_patch, qk_superquadric,
             qk_triangles, qk_sweptcyl, qk_revolve, qk_gencyl});
}

// --- groups with words of their own --------------------------------------------------------------

bool confirm_group(auto &io, auto &o) {
  // Takes exactly one word and its value, unlike the groups that loop to their end. A second word
  // in the same group is left unread.
  QdToken word;
  if (!io.args.parse_token_list(word, {qk_overwrites, qk_shadowmaps, qk_autoreflectmaps})) {
    return false;
  }
  if (word == qk_overwrites) return io.enabled(o.confirm_overwrites);
  if (word == qk_shadowmaps) return io.enabled(o.confirm_shadowmaps);
  return io.enabled(o.confirm_autoreflectmaps);
}

/// A separator ends the values of `antialias`, and the group goes on when it is followed by another
/// of the group's words.
std::optional<bool> auto_map_group(auto &io, auto &settings, std::initializer_list<QdToken> words) {
  // Not done with for_each_word, because a separator met inside the group does not settle whether
  // the group is over.
  Args &args = io.args;
  while (!Args::is_marker(args.peek())) {
    QdToken word;
    if (!args.parse_token_list(word, words)) return false;
    const AutoMapParse outcome = io.auto_map(word, settings);
    if (outcome == AutoMapParse::failed) return false;
    if (outcome != AutoMapParse::separator) continue;
    // The separator has to be taken before the word behind it can be seen. If that word is one of
    // the group's, such as `shadows`, the loop goes on; if it is another, such as `bumpmapping`, a
    // new group has begun whose separator is already used up, so next_group reads it.
    args.next();
    if (std::ranges::find(words, find_token(args.peek())) == words.end()) return next_group(io);
  }
  return true;
}

bool render_level_group(auto &io, auto &o) {
  // A copy of the current method, which is stored only when all words have been read. Until then
  // it also tells read_value which method the words belong to, since `o.render_level` still holds
  // the old one.
  Code method = o.render_level;
  if (!io.code(method, kRenderLevels)) return false;
  const auto read_value = [&](Keyword word) {
    switch (word) {
      case kw_customcbptr:
        return io.pointer(o.custom.callback);
      case kw_customparam1:
        return io.number(o.custom.param1);
      case kw_customparam2:
        return io.number(o.custom.param2);
      case kw_maxpolygons: {
        // Read into a local number first, because the value must be taken from the list for each
        // method but belongs to the scene only for IRISPIPE.
        int32_t limit = o.irispipe_max_polygons;
        if (!io.positive_number(limit)) return false;
        // Stored through `io` and not by assignment, as the same line runs for the inquiry, which
        // must not change the scene.
        if (method == tok::IRISPIPE) io.store(o.irispipe_max_polygons, limit);
        return true;
      }
      case kw_processingmode: {
        // The scene keeps a flag where the command has a word, so the flag is turned into a code
        // first and back afterwards. That way an inquiry can answer with the word.
        Code mode = o.deferred ? tok::DEFERRED : tok::PREPROCESS;
        if (!io.code(mode, kProcessingModes)) return false;
        io.store(o.deferred, mode == tok::DEFERRED);
        return true;
      }
      default:
        // Reached by `params` alone, the one word in the list below without a case. A word added
        // to the list needs a case, or its value is read as these numbers.
        return io.unused_numbers();
    }
  };
  const bool complete = for_each_word(io.args,
                                      {qk_customcbptr, qk_customparam1, qk_customparam2,
                                       qk_maxpolygons, qk_params, qk_processingmode},
                                      read_value);
  if (complete) io.store(o.render_level, method);
  return complete;
}

bool shadow_map_group(auto &io, auto &map) {
  const auto read_value = [&](Keyword word) {
    switch (word) {
      case kw_attenuation:
        return io.amount(map.ambient_attenuation);
      case kw_bias0:
        return io.amount(map.bias0);
      case kw_bias1:
        return io.amount(map.bias1);
      case kw_cullingoverride:
        // `disabled` is allowed here because an override can be absent; the culling option of the
        // scene itself does not offer it.
        return io.culling(map.culling_override, {qk_disabled, qk_back, qk_front, qk_off});
      case kw_fix1:
        // The three fixes share one field, each with a bit of its own: 1, 2 and 4. With fix1 and
        // fix3 on, the three bits together give 5.
        return io.enabled_bit(map.flags, 1);
      case kw_fix2:
        return io.enabled_bit(map.flags, 2);
      case kw_fix3:
        return io.enabled_bit(map.flags, 4);
      case kw_minsamples:
        return io.sample_count(map.min_samples);
      case kw_minsize:
        return io.amount(map.min_size);
      case kw_numsamples:
        return io.sample_count(map.samples);
      case kw_resfactor:
        return io.amount(map.res_factor);
      default:
        // Stands for `shadowmapsize`, the only listed word without a case. As in the render level
        // group, a new word in the list without a case would end up here.
        return io.count(map.resolution);
    }
  };
  return for_each_word(
      io.args,
      {qk_attenuation, qk_bias0, qk_bias1, qk_cullingoverride, qk_fix1, qk_fix2, qk_fix3,
       qk_minsamples, qk_minsize, qk_numsamples, qk_resfactor, qk_shadowmapsize},
      read_value);
}

/// Normals or tangents that are drawn. The settings change together, or not at all.
bool shown_vectors_group(auto &io, auto &enabled, auto &scale, auto &colour) {
  // Copies, so that a list that fails in the middle leaves switch, scale and colour as they were.
  // The three stores come only after for_each_word has succeeded.
  bool new_enabled = enabled;
  float new_scale = scale;
  QvRgba new_colour = colour;
  const auto read_value = [&](Keyword word) {
    if (word == kw_enabled) return io.on_off(new_enabled);
    // With `enabled` handled above, only `color` and `scale` remain.
    return word == kw_color ? io.colour(new_colour) : io.vector_scale(new_scale);
  };
  if (!for_each_word(io.args, {qk_enabled, qk_color, qk_scale}, read_value)) return false;
  io.store(enabled, new_enabled);
  io.store(scale, new_scale);
  io.store(colour, new_colour);
  return true;
}

/// Behind the filter `ewa`, a word other than `ewaclamp` begins the next group.
std::optional<bool> texture_group(auto &io, auto &o) {
  // Has a loop of its own because for_each_word cannot hand over to the next group from the middle
  // of its list. Values are set as they are read, with no return to the old ones on failure.
  Args &args = io.args;
  while (!Args::is_marker(args.peek())) {
    QdToken word;
    if (!args.parse_token_list(
            word, {qk_enabled, qk_compressmipmap, qk_preload, qk_savemipmap, qk_filteroverride})) {
      return false;
    }
    bool ok;
    switch (keyword_of(word)) {
      case kw_enabled:
        ok = io.on_off(o.texturing);
        break;
      case kw_compressmipmap:
        ok = io.enabled(o.compress_mipmaps);
        break;
      case kw_preload:
        ok = io.enabled(o.preload_textures);
        break;
      case kw_savemipmap:
        ok = io.enabled(o.save_mipmaps);
        break;
      default:
        ok = io.filter_override(o);
        // Leaves the switch in three cases: the filter could not be read, it is not `ewa`, or the
        // group ends here. Only the first fails; otherwise the loop looks for further words.
        if (!ok || o.filter_override != tok::EWA || Args::is_marker(args.peek())) break;
        // `filteroverride ewa ewaclamp 16` goes on to the clamp below, while `filteroverride ewa
        // bumpmapping` hands over to the next group. Even another word of the texture group, such
        // as `preload`, counts as a new group at this place.
        if (find_token(args.peek()) != qk_ewaclamp) return next_group(io);
        args.next();
        ok = io.count(o.ewa_clamp);
    }
    if (!ok) return false;
  }
  return true;
}

// --- all that both commands know -----------------------------------------------------------------

/// Reads one group; nothing when the keyword is no option.
std::optional<bool> option_group(Keyword keyword, auto &io, auto &scene) {
  // Most options live in `opt`, but `quiet` and `verbose_parsing` belong to the scene itself,
  // which is why the whole scene is passed in.
  auto &o = scene.opt;
  switch (keyword) {
    case kw_antialias:
      return for_each_word(io.args, {qk_enabled, qk_oversample}, [&](Keyword word) {
        // `oversample` is one word with two values, one for each direction.
        return word == kw_enabled ? io.on_off(o.antialias)
                                  : io.oversample(o.oversample_x, o.oversample_y);
      });
    case kw_autocubenvmap:
      // The same words as for reflection maps below, with `originoffset` in addition.
      // auto_map_group uses its list both to parse and to decide whether the group goes on after a
      // separator.
      return auto_map_group(io, o.auto_cube_map,
                            {qk_antialiasoverride, qk_antialias, qk_cullingoverride, qk_framecount,
                             qk_imageresolution, qk_originoffset, qk_shadows, qk_shadowsoverride,
                             qk_texture, qk_textureoverride});
    case kw_autoreflectmap:
      return auto_map_group(
          io, o.auto_reflect_map,
          {qk_antialiasoverride, qk_antialias, qk_cullingoverride, qk_framecount,
           qk_imageresolution, qk_shadows, qk_shadowsoverride, qk_texture, qk_textureoverride});
    case kw_autoreflectmaprendercount:
      return io.count(o.autoreflectmap_render_count);
    case kw_bumpmapping:
      return io.enabled(o.bump_mapping);
    case kw_clipping:
      return io.enabled(o.clipping);
    case kw_computeautoreflectmaps:
      return io.enabled(o.compute_autoreflectmaps);
    case kw_confirm:
      return confirm_group(io, o);
    case kw_culling:
      return io.culling(o.culling, {qk_back, qk_front, qk_off});
    case kw_fastwireframe:
      return io.enabled(o.fast_wireframe);
    case kw_field:
      return io.code(o.field, kFields);
    case kw_lineclipping:
      return io.enabled(o.line_clipping);
    case kw_previewmode:
      return io.enabled(o.preview_mode);
    case kw_quiet:
      return io.enabled(scene.quiet);
    case kw_renderlevel:
      return render_level_group(io, o);
    case kw_shading:
      return io.code(o.shading, kShadings);
    case kw_shadowmap:
      return shadow_map_group(io, o.shadowmap);
    case kw_shadows:
      return io.enabled(o.shadows);
    case kw_showboundingboxes:
      return io.enabled(o.show_bounding_boxes);
    case kw_shownormals:
      return shown_vectors_group(io, o.show_normals, o.normal_scale, o.normal_colour);
    case kw_showtangents:
      return shown_vectors_group(io, o.show_tangents, o.tangent_scale, o.tangent_colour);
    case kw_texture:
      return texture_group(io, o);
    case kw_transparency:
      return io.enabled(o.transparency);
    case kw_usepostagestamp:
      return io.enabled(o.use_postage_stamps);
    case kw_verboseparsing:
      return io.enabled(scene.verbose_parsing);
    default:
      // Different from false: no value means that the keyword is not known here and nothing was
      // read for it, while false means that a known group could not be read.
      return std::nullopt;
  }
}

}  // namespace qv
