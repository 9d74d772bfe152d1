// Qv_Texture.
#include "core/library.h"
#include "materials/texture_image.h"
#include "materials/texture_settings.h"
#include "materials/textures.h"
#include "quivex/materials.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// One call: it edits a copy of the settings, which takes their place at the end.
class TextureCommand {
 public:
  TextureCommand(Args &args, Texture *texture, bool procedural)
      : args_(args), texture_(texture), settings_(texture_settings_for_edit(texture, procedural)) {}

  void run(const char *name) {
    // A keyword's function gives true to go on, false to end the command, or nothing to skip the
    // rest of its group.
    const bool complete = for_each_group(args_, [&](Keyword keyword) {
      return settings_.procedural ? set_pattern(keyword) : set_image(keyword);
    });
    // Returning here throws the edited copy away, so a failed command leaves the stored settings
    // as they were. Stamps are an exception, as change_stamp() doesn't wait for the end.
    if (!complete) return;
    // Has to follow the groups, so that it works on the finished pattern.
    settings_.pattern.update_fractal_weight();
    update_texture(name, std::move(settings_), update_);
  }

 private:
  std::optional<bool> set_image(Keyword keyword) {
    ImageMapping &mapping = settings_.mapping;
    switch (keyword) {
      case kw_textureimage: {
        const char *file;
        if (!args_.parse_code(kImageFileTypes, update_.image_type) ||
            !args_.parse_filename(false, file)) {
          return false;
        }
        // Only a view of the name is kept, so the string must last until update_texture() runs.
        // Attaching waits until then because the image depends on the alpha source, which a later
        // group may still change.
        update_.image_file = file;
        return true;
      }
      case kw_alphachansrc:
        return set_alpha_source(mapping.alpha);
      case kw_filter:
        return set_filter(mapping);
      case kw_cropwindow: {
        const float *window;
        if (!args_.parse_float_array(4, false, true, window)) return false;
        mapping.window = {window[0], window[1], window[2], window[3]};
        return true;
      }
      case kw_postagestamp:
        return change_stamp();
      default:
        return visit_setting<SettingParser>(args_, keyword, [&](SettingParser &s) {
          common_texture_settings(s, settings_);
          image_settings(s, settings_);
        });
    }
  }

  /// Nothing when the rest of the group is to be skipped.
  std::optional<bool> set_alpha_source(AlphaSource &alpha) {
    // Tells two failures apart. For a valid token that isn't in the table, type is 0: alpha.type
    // keeps its value, is_known becomes false and stops the visit, and the result is nothing, so
    // only this group is lost. With a bad token is_known is still true and the result is false,
    // which ends the command.
    bool is_known = true;
    const bool complete = visit_settings<SettingParser>(args_, [&](SettingParser &s) {
      alpha_settings(s, alpha);
      s.at(kw_type, [&] {
        if (Args::is_marker(args_.peek())) return true;
        const QdToken token = check_token(args_.caller(), args_.next());
        if (!token) return false;
        args_.set_keyword(token);
        const Code type = code_of(kNumberedTypes, token);
        if (type) alpha.type = type;
        return is_known = type != 0;
      });
      s.at(kw_chromakeytolerance, [&] {
        const int32_t *tolerance;
        if (!args_.parse_long_array(3, true, tolerance)) return false;
        std::transform(tolerance, tolerance + 3, alpha.tolerance.begin(), key_tolerance);
        return true;
      });
    });
    if (!is_known) return std::nullopt;
    return complete;
  }

  bool set_filter(ImageMapping &mapping) {
    if (!args_.parse_code(kTextureFilters, mapping.sampling)) return false;
    if (mapping.sampling != tok::EWA) return true;
    mapping.ewa_pyramid = true;
    // A clamp below 1 gets a default, so 0 becomes 20 while 5 stays. A value given after
    // qk_ewaclamp then replaces it; without one the group may end here.
    if (mapping.ewa_clamp < 1) mapping.ewa_clamp = 20;
    if (Args::is_marker(args_.peek())) return true;
    return args_.expect_token(qk_ewaclamp) && args_.parse_posnz_short(mapping.ewa_clamp);
  }

  /// Acts at once, on the image that the texture has.
  bool change_stamp() {
    QdToken action;
    // The action is read first, so the arguments stay in step when there is no image to act on.
    // That is so for a new texture even if this call names its file, since the image is attached
    // only at the end.
    if (!args_.parse_token_list(action, {qk_create, qk_remove})) return false;
    if (!texture_ || !texture_->mapping.image) return true;
    TextureImage &image = *texture_->mapping.image;
    if (action == qk_create) {
      make_postage_stamp(image);
    } else {
      image.stamp.reset();
    }
    return true;
  }

  std::optional<bool> set_pattern(Keyword keyword) {
    PatternParams &pattern = settings_.pattern;
    switch (keyword) {
      case kw_name:
        return set_name(pattern);
      case kw_colormap: {
        const char *file;
        if (!args_.expect_token(qk_filename) || !args_.parse_filename(false, file)) return false;
        pattern.colour_map = find_or_load_colormap(file, pattern.colour_map);
        return true;
      }
      case kw_numoctaves: {
        int32_t octaves;
        if (!args_.parse_nonneg_long(octaves)) return false;
        set_octaves(pattern, octaves, args_.caller());
        return true;
      }
      case kw_resetmatrix:
        settings_.transform.reset();
        return true;
      default:
        return visit_setting<SettingParser>(args_, keyword, [&](SettingParser &s) {
          common_texture_settings(s, settings_);
          pattern_settings(s, settings_);
        });
    }
  }

  bool set_name(PatternParams &pattern) {
    const char *name;
    if (!args_.parse_handle_name(name)) return false;
    const Code code = proc_texture_code_from_name(name);
    // Code 0 means that the name is unknown. The false result ends the command and so drops its
    // other edits too.
    if (!code) {
      report(Severity::error, "ERR_BAD_PROC_TXTR", args_.caller(), name);
      return false;
    }
    pattern.code = code;
    // update_texture() requires this mark before it creates a procedural texture.
    update_.names_pattern = true;
    return true;
  }

  Args &args_;
  Texture *const texture_;  ///< null for a new one
  TextureSettings settings_;
  TextureUpdate update_;
};

}  // namespace
}  // namespace qv

using namespace qv;

// kind is the first token and also the last named parameter, after which the variable arguments
// begin, so no parameter can be put behind it without changing how they are found.
void Qv_Texture(const char *name, QdToken kind, ...) {
  COMMAND_ARGS(args, "Qv_Texture()", kind);
  api_entry_check(args.caller());
  if (!check_handle_name(args.caller(), name)) return;
  const QdToken token = check_token(args.caller(), kind);
  if (!token) return;
  if (token != qk_image && token != qk_procedural) {
    report(Severity::error, "ERR_BAD_TXTRTYPE", args.caller(), token);
    return;
  }
  Texture *texture = g_scene->textures.find(name);
  // Only an existing texture is refused during a render; a new name passes.
  if (texture && refused_during_render(args.caller())) return;
  // The kind comes from this call, not from the stored texture, so a call can turn an image
  // texture into a procedural one or back.
  TextureCommand(args, texture, token == qk_procedural).run(name);
}
