/* The texture layers of surfaces. */
%nterm <word> layer_colour layer_number layer_scale texture_source blend_mask;

layer: handle { begin_layer(script, $1); } ;
layer_settings: layer_setting | layer_settings ',' layer_setting ;
layer_setting:
    %empty
  | TEXTURELINK '=' handle { script.draft<SurfaceDraft>().texture = $3; }
  | ENABLED '=' on_off { edited_layer(script).enabled = $3; }
  | UOFFSET '=' number { edited_layer(script).u_offset = $3; }
  | VOFFSET '=' number { edited_layer(script).v_offset = $3; }
  | USCALE '=' number { set_texture_scale(edited_layer(script).u_scale, $3); }
  | VSCALE '=' number { set_texture_scale(edited_layer(script).v_scale, $3); }
  | MATRIX matrix { transform_layer(script, {.kind = $1, .matrix = *$2}); }
  | TRANSLATE point { transform_layer(script, {.kind = $1, .third = $2}); }
  | SCALE point { transform_layer(script, {.kind = $1, .third = $2}); }
  | ROTATE '(' axis ',' number ')' {
      transform_layer(script, {.kind = $1, .angle = $5, .axis = $3});
    }
  | ROTATE3D '(' number ',' point ',' point ')' {
      transform_layer(script, {.kind = $1, .angle = $3, .first = $7, .second = $5});
    }
  | SHEAR '(' number ',' point ',' point ')' {
      transform_layer(script, {.kind = $1, .angle = $3, .first = $5, .second = $7});
    }
  | WORLDSPACE '=' on_off { edited_layer(script).in_world = $3; }
  | MODULATE '(' modulate_settings ')'
  | MODULATESRC '(' modulate_sources ')'
  | MULTIPLIER '(' multipliers ')'
  | BIAS '(' biases ')'
  | MIX '(' mixes ')'
  | COLOURBLEND '=' number { edited_layer(script).colour.blend = $3; }
  | COLOURBLENDMASK '=' blend_mask { edited_layer(script).colour.mask = $3; }
  | DIFFUSECOLOURBLENDMASK '=' blend_mask { edited_layer(script).colour.mask = $3; }
  | AMBIENTCOLOURBLENDMASK '=' blend_mask { edited_layer(script).ambient_colour.mask = $3; }
  | SPECULARCOLOURBLENDMASK '=' blend_mask { edited_layer(script).specular_colour.mask = $3; }
  | LUMINOUSCOLOURBLENDMASK '=' blend_mask { edited_layer(script).luminous_colour.mask = $3; }
  | MATTE '(' ENABLED '=' on_off ',' COLOUR '=' colour ')' {
      edited_layer(script).matting = $5;
      edited_layer(script).matte_colour = $9;
    }
  ;

layer_colour: COLOUR | AMBIENTCOLOUR | SPECULARCOLOUR | LUMINOUSCOLOUR ;
layer_number:
    DIFFUSE_COMP | AMBIENT_COMP | LUMINOUS_COMP | SPECULAR_COMP | REFLECT_COMP | FACEOPACITY
  | REFLECTOPACITY
  ;
layer_scale: layer_number | BUMPU | BUMPV ;
texture_source: RGB | ALPHACHAN ;
blend_mask: texture_source | OFF ;

modulate_settings: modulate_setting | modulate_settings ',' modulate_setting ;
modulate_setting:
    %empty
  | layer_colour '=' on_off { changed_colour(script, $1).enabled = $3; }
  | layer_number '=' on_off { changed_number(script, $1).enabled = $3; }
  | BUMP '=' on_off { edited_layer(script).bump = $3; }
  | FACEOPACITY INVERT '=' on_off { edited_layer(script).face_opacity.inverted = $4; }
  | REFLECTOPACITY INVERT '=' on_off { edited_layer(script).reflect_opacity.inverted = $4; }
  ;

modulate_sources: modulate_source | modulate_sources ',' modulate_source ;
modulate_source:
    %empty
  | layer_colour '=' texture_source { changed_colour(script, $1).source = $3; }
  | layer_scale '=' texture_source { changed_scale(script, $1).source = $3; }
  ;

multipliers: multiplier | multipliers ',' multiplier ;
multiplier:
    %empty
  | layer_colour '=' point { changed_colour(script, $1).multiplier = {$3.x, $3.y, $3.z}; }
  | layer_scale '=' number { changed_scale(script, $1).multiplier = $3; }
  ;

biases: bias | biases ',' bias ;
bias:
    %empty
  | layer_colour '=' point { changed_colour(script, $1).bias = {$3.x, $3.y, $3.z}; }
  | layer_scale '=' number { changed_scale(script, $1).bias = $3; }
  ;

mixes: mix | mixes ',' mix ;
mix: %empty | layer_number '=' number { changed_number(script, $1).mix = $3; } ;
