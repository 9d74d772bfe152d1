// The texture layers of Qv_Surface and Qv_Inquire_Surface.
#include "materials/surface_groups.h"
#include "materials/surface_settings.h"
#include "scene/transform.h"

namespace qv {
namespace {

// --- settings that command and inquiry share -----------------------------------------------------

void for_each_colour(auto &layer, auto visit) {
  // Unlike the channels of for_each_scale(), these take triples for multiplier and bias, so
  // visitors must be generic or used with one of the two lists only.
  visit(kw_color, layer.colour);
  visit(kw_ambientcolor, layer.ambient_colour);
  visit(kw_specularcolor, layer.specular_colour);
  visit(kw_luminouscolor, layer.luminous_colour);
}

void for_each_scale(auto &layer, auto visit) {
  visit(kw_diffuse, layer.diffuse);
  visit(kw_ambient, layer.ambient);
  visit(kw_specular, layer.specular);
  visit(kw_luminous, layer.luminous);
  visit(kw_reflect, layer.reflect);
  visit(kw_bumpu, layer.bump_u);
  visit(kw_bumpv, layer.bump_v);
  visit(kw_faceopacity, layer.face_opacity);
  visit(kw_reflectopacity, layer.reflect_opacity);
}

// Does without for_each_scale(), since its channels differ here: bump_u and bump_v share the one
// switch layer.bump, and the two opacities take a further choice for inversion.
void modulation_switches(auto &s, auto &layer) {
  const auto enabled = [&](Keyword target, auto &change) { s.enabled(target, change.enabled); };
  for_each_colour(layer, enabled);
  s.enabled(kw_bump, layer.bump);
  enabled(kw_diffuse, layer.diffuse);
  enabled(kw_ambient, layer.ambient);
  enabled(kw_luminous, layer.luminous);
  enabled(kw_specular, layer.specular);
  enabled(kw_reflect, layer.reflect);
  const auto opacity = [&](Keyword target, auto &change) {
    s.choice(target, [&](auto &o) {
      o.flag(kw_enabled, change.enabled);
      o.enabled(kw_invert, change.inverted);
    });
  };
  opacity(kw_faceopacity, layer.face_opacity);
  opacity(kw_reflectopacity, layer.reflect_opacity);
}

// Serves both directions: with a SettingParser it writes into the layer being edited, with a
// SettingInquiry it reads a const one. A keyword added here thus appears in both commands at once.
void modulation_settings(auto &s, auto &layer) {
  s.choice(kw_modulate, [&](auto &c) { modulation_switches(c, layer); });
  s.choice(kw_modulatesrc, [&](auto &c) {
    const auto source = [&](Keyword target, auto &change) {
      c.code(target, kLayerSources, change.source);
    };
    for_each_colour(layer, source);
    for_each_scale(layer, source);
  });
  s.choice(kw_multiplier, [&](auto &c) {
    for_each_colour(layer, [&](Keyword target, auto &l) { c.triple(target, l.multiplier); });
    for_each_scale(layer, [&](Keyword target, auto &l) { c.real(target, l.multiplier); });
  });
  s.choice(kw_bias, [&](auto &c) {
    for_each_colour(layer, [&](Keyword target, auto &l) { c.triple(target, l.bias); });
    for_each_scale(layer, [&](Keyword target, auto &l) { c.real(target, l.bias); });
  });
  // In this choice and the next, the keywords name colours: kw_diffuse stands for layer.colour,
  // while under kw_modulate or kw_multiplier it stands for the number layer.diffuse and the colour
  // is kw_color.
  s.choice(kw_colorblend, [&](auto &c) {
    c.unit(kw_diffuse, layer.colour.blend);
    c.unit(kw_ambient, layer.ambient_colour.blend);
    c.unit(kw_specular, layer.specular_colour.blend);
    c.unit(kw_luminous, layer.luminous_colour.blend);
  });
  s.choice(kw_colorblendmask, [&](auto &c) {
    c.code(kw_diffuse, kLayerMasks, layer.colour.mask);
    c.code(kw_ambient, kLayerMasks, layer.ambient_colour.mask);
    c.code(kw_specular, kLayerMasks, layer.specular_colour.mask);
    c.code(kw_luminous, kLayerMasks, layer.luminous_colour.mask);
  });
  s.choice(kw_mix, [&](auto &c) {
    c.unit(kw_diffuse, layer.diffuse.mix);
    c.unit(kw_ambient, layer.ambient.mix);
    c.unit(kw_luminous, layer.luminous.mix);
    c.unit(kw_specular, layer.specular.mix);
    c.unit(kw_reflect, layer.reflect.mix);
    c.unit(kw_faceopacity, layer.face_opacity.mix);
    c.unit(kw_reflectopacity, layer.reflect_opacity.mix);
  });
}

void layer_settings(auto &s, auto &layer) {
  s.flag(kw_enabled, layer.enabled);
  s.scale(kw_uscale, layer.u_scale);
  s.scale(kw_vscale, layer.v_scale);
  s.real(kw_uoffset, layer.u_offset);
  s.real(kw_voffset, layer.v_offset);
  s.enabled(kw_worldspace, layer.in_world);
  modulation_settings(s, layer);
}

// --- Qv_Surface ----------------------------------------------------------------------------------

/// One texture group: it edits a layer in place, or builds a new one that joins the others in the
/// end.
class LayerGroup {
 public:
  // layer_ points either at the surface's own layer or at new_layer_, so later code edits both
  // alike. As it may point into this object, a copied group would still refer to the old one.
  LayerGroup(Args &args, SurfaceLayers &layers, const char *name)
      : args_(args), layers_(layers), layer_(find_layer(layers, name)) {
    if (layer_) return;
    new_layer_.name = name;
    layer_ = &new_layer_;
  }

  /// Reads the group's settings. False after a report that ends the command.
  bool parse() {
    // Each pass handles one setting. When one fails, link() isn't reached: a new layer is dropped
    // with the group, but an existing one keeps the edits made so far, since they went straight
    // into it.
    while (!ended_ && !Args::is_marker(args_.peek())) {
      args_.set_keyword(qk_texture);
      if (!visit_next_setting<SettingParser>(args_, [&](SettingParser &s) { settings(s); })) {
        return false;
      }
    }
    args_.set_keyword(qk_texture);
    return link();
  }

 private:
  // False too after remove(), when layer_ is null, so a false result alone doesn't permit use of
  // layer_.
  bool is_new() const { return layer_ == &new_layer_; }

  void settings(SettingParser &s) {
    layer_settings(s, *layer_);
    // Only the name is noted here; link() uses it once the group has ended, so the last name
    // counts.
    s.at(kw_texturelink, [&] { return args_.parse_handle_name(texture_); });
    for (const Keyword keyword :
         {kw_matrix, kw_translate, kw_scale, kw_rotate, kw_rotate3d, kw_shear}) {
      // The lambda holds the loop variable by reference, so at() has to run it before returning,
      // not keep it.
      s.at(keyword, [&] { return transform(token_of(keyword)); });
    }
    s.at(kw_matte, [] { return true; });
    s.at(kw_rename, [&] { return rename(); });
    s.at(kw_remove, [&] { return remove(); });
    s.at(kw_move, [&] { return move(); });
  }

  bool transform(QdToken kind) {
    Transformation operation;
    if (!args_.parse_transformations(kind, operation)) return false;
    transform_texture("do_texture_matrix_op()", operation, layer_->transform);
    return true;  // a refused operation doesn't end the command
  }

  bool rename() {
    const char *name;
    // The name is read before the test for a new layer, so that the next setting starts at the
    // right argument even when the rename is refused.
    if (!args_.parse_handle_name(name)) return false;
    if (is_new()) {
      report(Severity::error, "ERR_RENAME_TXTR_NODE", args_.caller(), layer_->name);
    } else {
      rename_surface_layer(layers_, layer_->name, name);
    }
    return true;
  }

  bool remove() {
    if (is_new()) {
      report(Severity::warning, "ERR_RMV_TXTR_NODE", args_.caller(), layer_->name);
      return true;
    }
    remove_surface_layer(layers_, layer_->name);
    // Null makes link() return at once, and ended_ stops parse() before another setting could
    // reach through the null pointer. Both are needed.
    layer_ = nullptr;
    ended_ = true;
    return true;
  }

  bool move() {
    static constexpr TokenCode kSteps[] = {{kw_up, 0}, {kw_down, 1}};
    Code down;
    if (!args_.parse_code(kSteps, down)) return false;
    // link() needs the layer's new place for a texture named earlier in the group. Down has code 1
    // and steps by 1, up has code 0 and steps by -1. A new layer isn't moved, yet the group ends
    // and link() still adds it.
    if (!is_new()) layer_ = &move_surface_layer(layers_, *layer_, down ? 1 : -1);
    ended_ = true;
    return true;
  }

  /// Gives the layer the texture that the group has named.
  bool link() {
    if (!layer_) return true;
    if (!is_new()) {
      if (texture_) link_layer_texture(*layer_, texture_);
      return true;
    }
    if (!texture_) {
      report(Severity::error, "ERR_NO_TXTRLINK", args_.caller());
      return false;
    }
    // The move may empty new_layer_, so this has to be the group's last act.
    add_texture_layer(layers_, std::move(new_layer_), texture_);
    return true;  // an unknown texture only costs the layer
  }

  Args &args_;
  SurfaceLayers &layers_;
  TextureLayer new_layer_;
  TextureLayer *layer_;  ///< null once it is removed
  const char *texture_ = nullptr;
  bool ended_ = false;  ///< nothing more may follow in the group
};

}  // namespace

bool set_layer(Args &args, SurfaceLayers &layers) {
  const char *name;
  return args.parse_handle_name(name) && LayerGroup(args, layers, name).parse();
}

// --- Qv_Inquire_Surface --------------------------------------------------------------------------

bool inquire_layer(Args &args, SurfaceLayers &layers) {
  const char *name;
  if (!args.parse_handle_name(name)) return false;
  const TextureLayer *layer = find_layer(layers, name);
  if (!layer) {
    report(Severity::error, "ERR_FIND_SURF_TXTR", args.caller(), name);
    return false;
  }
  return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
    layer_settings(s, *layer);
    // Follows layer->texture without a test, so a listed layer must have one; link() refuses a new
    // layer for which none is named.
    s.at(kw_texturelink, [&] { return args.answer<const char *>(layer->texture->name.c_str()); });
    // A layer without a transform answers with the matrix of a default TextureTransform.
    s.at(kw_matrix,
         [&] { return args.answer(layer->transform.value_or(TextureTransform{}).matrix); });
    // Takes the caller's output pointer so that the following arguments stay in step, but writes
    // nothing to it.
    s.at(kw_matte, [&] { return args.next_output_pointer<void>() != nullptr; });
  });
}

}  // namespace qv
