/* Surfaces, their texture layers, and textures. */
%code {
#include "script/actions_materials.h"
};

command:
    SURFACE edited_surface '(' surface_settings ')' ';'
  ;

edited_surface: handle ;
surface_settings: surface_setting | surface_settings ',' surface_setting ;
surface_setting:
    %empty
  | COLOUR '=' colour
  | AMBIENTCOLOUR '(' switched_colour_settings ')'
  | LUMINOUSCOLOUR '(' switched_colour_settings ')'
  | SPECULARCOLOUR '(' switched_colour_settings ')'
  | OPACITY '(' opacity_settings ')'
  | SPECULARMODEL '(' TYPE '=' PHONG phong_settings ')'
  | SPECULARMODEL '(' TYPE '=' BLINN blinn_settings ')'
  | SHADINGCOEFFS '(' shading_coefficients ')'
  | PASSTOCHILDREN '=' on_off
  | SHADINGOVERRIDE '=' DISABLED
  | SHADINGOVERRIDE '=' shading
  | SHADOWCATCHER '=' on_off
  | SOLARIZEOVERRIDE '(' solarize_override_settings ')'
  | REFLECTMAP '(' reflectmap_settings ')'
  | CHROME '(' chrome_settings ')'
  | CUBICALENVMAP '(' cube_map_settings ')'
  | SPHENVMAP '(' sphere_map_settings ')'
  | RENDERMODEL '(' rendermodel_settings ')'
  | TEXTURELAYER edited_layer '(' layer_settings ')'
  | TEXTURELAYER edited_layer '(' REMOVE ')'
  | TEXTURELAYER edited_layer '(' RENAME handle ')'
  ;

switched_colour_settings:
    switched_colour_setting
  | switched_colour_settings ',' switched_colour_setting
  ;

switched_colour_setting: %empty | ENABLED '=' on_off | COLOUR '=' colour ;
opacity_settings: opacity_setting | opacity_settings ',' opacity_setting ;
opacity_setting:
    %empty
  | FACECOEFF '=' unit
  | REFLECTCOEFF '=' unit
  | EDGECOEFF '=' unit
  | EDGEEXP '=' nonnegative
  | EDGEENABLED '=' on_off
  ;

phong_settings: %empty | phong_settings ',' phong_setting ;
phong_setting: %empty | SHININESS '=' count | METAL '=' optional_unit ;
blinn_settings: %empty | blinn_settings ',' blinn_setting ;
blinn_setting: %empty | C3 '=' unit | INDEXREFRACT '=' nonnegative | METAL '=' optional_unit ;
shading_coefficients: shading_coefficient | shading_coefficients ',' shading_coefficient ;
shading_coefficient: %empty | shading_component '=' unit ;
shading_component:
    LUMINOUS_COMP | AMBIENT_COMP | DIFFUSE_COMP | SPECULAR_COMP | REFLECT_COMP | IOR_COMP
  ;

solarize_override_settings:
    solarize_override_setting
  | solarize_override_settings ',' solarize_override_setting
  ;

solarize_override_setting:
    %empty
  | ENABLED '=' DISABLED
  | ENABLED '=' on_off
  | FILENAME '=' file_name
  ;

reflectmap_settings: reflectmap_setting | reflectmap_settings ',' reflectmap_setting ;
reflectmap_setting:
    %empty
  | AUTOMATIC '=' on_off
  | ENABLED '=' on_off
  | REFLECTCOEFF '=' unit
  | FILTER '=' filter_method
  | TEXTUREIMAGE '=' '(' texture_format ',' file_name ')'
  ;

chrome_settings: chrome_setting | chrome_settings ',' chrome_setting ;
chrome_setting:
    %empty
  | numbered_colour '=' colour
  | ENABLED '=' on_off
  | REFLECTCOEFF '=' unit
  | RESETMATRIX
  | ROTATE '(' axis ',' number ')'
  ;

cube_map_settings: cube_map_setting | cube_map_settings ',' cube_map_setting ;
cube_map_setting:
    %empty
  | AUTOMATIC '=' on_off
  | ENABLED '=' on_off
  | LOADFROMCUBFILE '=' file_name
  | REFLECTCOEFF '=' unit
  | FILTER '=' filter_method
  | cube_face '=' '(' texture_format ',' file_name ')'
  ;

cube_face: FRONT | BACK | LEFT | RIGHT | TOP | BOTTOM ;
sphere_map_settings: sphere_map_setting | sphere_map_settings ',' sphere_map_setting ;
sphere_map_setting:
    %empty
  | ENABLED '=' on_off
  | REFLECTCOEFF '=' unit
  | UOFFSET '=' number
  | VOFFSET '=' number
  | RESETMATRIX
  | ROTATE '(' axis ',' number ')'
  | TEXTURELINK '=' handle
  | USCALE '=' number
  | VSCALE '=' number
  ;

rendermodel_settings: rendermodel_setting | rendermodel_settings ',' rendermodel_setting ;
rendermodel_setting:
    %empty
  | ENABLED '=' on_off
  | OUTLINE '(' switched_colour_settings ')'
  | POLYWIRE '(' polywire_settings ')'
  | EXTRUDE '(' extrude_settings ')'
  | FAKESHADOW '(' fakeshadow_settings ')'
  ;

polywire_settings: polywire_setting | polywire_settings ',' polywire_setting ;
polywire_setting:
    %empty
  | ENABLED '=' on_off
  | LINEWIDTH '=' nonnegative
  | MODE '=' OUTLINE
  | MODE '=' INTERIOR
  | MININTERIORAREA '=' nonnegative
  ;

extrude_settings: extrude_setting | extrude_settings ',' extrude_setting ;
extrude_setting:
    %empty
  | ENABLED '=' on_off
  | DEPTH '=' nonnegative
  | SIDECOLOUR '=' colour
  | BACKCOLOUR '=' colour
  | FACEENABLES '=' point
  | VANISHINGPOINT '=' point
  ;

fakeshadow_settings: fakeshadow_setting | fakeshadow_settings ',' fakeshadow_setting ;
fakeshadow_setting:
    %empty
  | ENABLED '=' on_off
  | PLANEENABLES '=' point
  | PLANEOFFSETS '=' point
  | SCALE '=' unit
  | numbered_colour '=' colour
  ;

edited_layer: handle ;
layer_settings: layer_setting | layer_settings ',' layer_setting ;
layer_setting:
    %empty
  | TEXTURELINK '=' handle
  | ENABLED '=' on_off
  | UOFFSET '=' number
  | VOFFSET '=' number
  | USCALE '=' number
  | VSCALE '=' number
  | MATRIX matrix
  | TRANSLATE point
  | SCALE point
  | ROTATE '(' axis ',' number ')'
  | ROTATE3D '(' number ',' point ',' point ')'
  | SHEAR '(' number ',' point ',' point ')'
  | WORLDSPACE '=' on_off
  | MODULATE '(' modulate_settings ')'
  | MODULATESRC '(' modulate_sources ')'
  | MULTIPLIER '(' layer_factors ')'
  | BIAS '(' layer_factors ')'
  | MIX '(' mix_settings ')'
  | blend_mask '=' blend_mask_source
  | COLOURBLEND '=' number
  | MATTE '(' ENABLED '=' on_off ',' COLOUR '=' colour ')'
  ;

layer_scalar:
    DIFFUSE_COMP | AMBIENT_COMP | LUMINOUS_COMP | SPECULAR_COMP | REFLECT_COMP | FACEOPACITY
  | REFLECTOPACITY
  ;

layer_colour: COLOUR | AMBIENTCOLOUR | SPECULARCOLOUR | LUMINOUSCOLOUR ;
modulate_settings: modulate_setting | modulate_settings ',' modulate_setting ;
modulate_setting:
    %empty
  | layer_scalar '=' on_off
  | layer_colour '=' on_off
  | BUMP '=' on_off
  | FACEOPACITY INVERT '=' on_off
  | REFLECTOPACITY INVERT '=' on_off
  ;

modulate_sources: modulate_source | modulate_sources ',' modulate_source ;
modulate_source: %empty | modulated_channel '=' channel_source ;
modulated_channel: layer_scalar | layer_colour | BUMPU | BUMPV ;
channel_source: RGB | ALPHACHAN ;
layer_factors: layer_factor | layer_factors ',' layer_factor ;
layer_factor:
    %empty
  | layer_colour '=' point
  | layer_scalar '=' number
  | BUMPU '=' number
  | BUMPV '=' number
  ;

mix_settings: mix_setting | mix_settings ',' mix_setting ;
mix_setting: %empty | layer_scalar '=' number ;
blend_mask:
    COLOURBLENDMASK | DIFFUSECOLOURBLENDMASK | AMBIENTCOLOURBLENDMASK | SPECULARCOLOURBLENDMASK
  | LUMINOUSCOLOURBLENDMASK
  ;

blend_mask_source: channel_source | OFF ;
command:
    TEXTURE edited_texture '(' PROCEDURAL ',' procedural_settings ')' ';'
  | TEXTURE edited_texture '(' IMAGE_TOKEN ',' image_settings ')' ';'
  | TXTRPARAM '(' node_kind '=' edited_projection projection_settings ')' ';'
  | made_map '(' INSTANCE '=' handle ',' FILENAME '=' file_name recompute_setting ')' ';'
  ;

edited_texture: handle ;
edited_projection: handle ;
made_map: MAKECUBICALENVMAP | MAKEPLANARREFLECTMAP ;
recompute_setting: %empty | ',' RECOMPUTEIMAGES '=' on_off | ',' RECOMPUTEIMAGE '=' on_off ;
procedural_settings: procedural_setting | procedural_settings ',' procedural_setting ;
procedural_setting:
    %empty
  | COLOUR1 '=' colour
  | COLOUR2 '=' colour
  | COLOUR3 '=' colour
  | NAME '=' procedural_pattern
  | ENABLED '=' on_off
  | FREQUENCY '=' nonnegative
  | procedural_parameter '=' number
  | NUMOCTAVES '=' count
  | TURBSCALE '=' nonnegative
  | COLOURMAP '(' FILENAME '=' file_name ')'
  ;

procedural_pattern: OFF | RGB | HSV | HLS | CMY | XYZ1 | YIQ | BUMP | PROC_TEXTURE ;
procedural_parameter: PARAM1 | PARAM2 | PARAM3 | PARAM4 | PARAM5 | PARAM6 ;
image_settings: image_setting | image_settings ',' image_setting ;
image_setting:
    %empty
  | TEXTUREIMAGE '=' '(' texture_format ',' file_name ')'
  | ALPHACHANSRC '=' '(' alpha_source_settings ')'
  | FILTER '=' filter_method
  | ENABLED '=' on_off
  | MIPMAP_BLUR '=' unit
  | WRAPU '=' on_off
  | WRAPV '=' on_off
  | COMPUTEMAP '=' on_off
  | CROPWINDOW '=' '(' unit ',' unit ',' unit ',' unit ')'
  ;

alpha_source_settings: alpha_source_setting | alpha_source_settings ',' alpha_source_setting ;
alpha_source_setting:
    %empty
  | TYPE '=' OFF
  | TYPE '=' type_1_to_10
  | INVERT '=' on_off
  | CHROMAKEYCOLOR '=' colour
  | CHROMAKEYTOLERANCE '=' point
  ;

type_1_to_10: type_1_to_5 | TYPE6 | TYPE7 | TYPE8 | TYPE9 | TYPE10 ;
projection_settings: %empty | projection_settings ',' projection_setting ;
projection_setting:
    %empty
  | ENABLED '=' on_off
  | MODEL '=' ORTHOGRAPHIC
  | MODEL '=' SPHERICAL
  | MODEL '=' CYLINDRICAL
  | MODEL '=' BOX
  | COORDSYSTEM '=' PRIMITIVE
  | COORDSYSTEM '=' INSTANCE
  | COORDSYSTEM '=' OBJECT
  | COORDSYSTEM '=' WORLD
  | ORIGIN '=' point
  | UPOINT '=' point
  | VPOINT '=' point
  | WPOINT '=' point
  ;
