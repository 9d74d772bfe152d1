/* Surfaces. Their texture layers have a file of their own. */
%code {
#include "materials/textures.h"
#include "scene/scene.h"
#include "script/actions_surfaces.h"
};
%nterm <word> cube_face solarize_override;

command:
    SURFACE surface '(' surface_settings ')' ';' { end_surface(script); }
  ;

surface: handle { begin_surface(script, $1); } ;
surface_settings: surface_setting | surface_settings ',' surface_setting ;
surface_setting:
    %empty
  | COLOUR '=' colour { edited_surface(script).colour = $3; }
  | switched_colour '(' switched_colour_settings ')'
  | OPACITY '(' opacity_settings ')'
  | SPECULARMODEL '(' TYPE '=' phong phong_settings ')'
  | SPECULARMODEL '(' TYPE '=' blinn blinn_settings ')'
  | SHADINGCOEFFS '(' shading_coefficients ')'
  | PASSTOCHILDREN '=' on_off { edited_surface(script).pass_to_children = $3; }
  | SHADINGOVERRIDE '=' DISABLED { edited_surface(script).shading_override = $3; }
  | SHADINGOVERRIDE '=' shading { edited_surface(script).shading_override = $3; }
  | SHADOWCATCHER '=' on_off { edited_surface(script).shadow_catcher = $3; }
  | SOLARIZEOVERRIDE '(' solarize_override_settings ')'
  | reflect_map '(' reflect_map_settings ')' { end_reflect_map(script); }
  | chrome '(' chrome_settings ')'
  | cubical_map '(' cubical_map_settings ')' { end_cubical_map(script); }
  | spherical_map '(' spherical_map_settings ')' { end_spherical_map(script); }
  | render_model '(' render_model_settings ')'
  | TEXTURELAYER layer '(' layer_settings ')' { end_layer(script); }
  | TEXTURELAYER layer '(' REMOVE ')' { remove_layer(script); }
  | TEXTURELAYER layer '(' RENAME handle ')' { rename_layer(script, $5); }
  ;

/* --- colours and shading ------------------------------------------------------------------------ */

switched_colour:
    AMBIENTCOLOUR {
      SurfaceSettings &surface = edited_surface(script);
      edit_colour(script, surface.ambient_colour, surface.use_ambient_colour);
    }
  | LUMINOUSCOLOUR {
      SurfaceSettings &surface = edited_surface(script);
      edit_colour(script, surface.luminous_colour, surface.use_luminous_colour);
    }
  | SPECULARCOLOUR {
      SurfaceSettings &surface = edited_surface(script);
      edit_colour(script, surface.specular_colour, surface.use_specular_colour);
    }
  ;
switched_colour_settings:
    switched_colour_setting
  | switched_colour_settings ',' switched_colour_setting
  ;
switched_colour_setting:
    %empty
  | ENABLED '=' on_off { *script.draft<SurfaceDraft>().colour_enabled = $3; }
  | COLOUR '=' colour { *script.draft<SurfaceDraft>().colour = $3; }
  ;

opacity_settings: opacity_setting | opacity_settings ',' opacity_setting ;
opacity_setting:
    %empty
  | FACECOEFF '=' unit { edited_surface(script).face_opacity = $3; }
  | REFLECTCOEFF '=' unit { edited_surface(script).reflect_opacity = $3; }
  | EDGECOEFF '=' unit { edited_surface(script).edge_opacity = $3; }
  | EDGEEXP '=' nonnegative { edited_surface(script).edge_exponent = $3; }
  | EDGEENABLED '=' on_off { edited_surface(script).edge_enabled = $3; }
  ;

phong: PHONG { edited_surface(script).shading_model = $1; } ;
phong_settings: %empty | phong_settings ',' phong_setting ;
phong_setting:
    %empty
  | SHININESS '=' count { edited_surface(script).shininess = to_int<int16_t>($3); }
  | METAL '=' optional_unit { edited_surface(script).phong_metal = $3; }
  ;
blinn: BLINN { edited_surface(script).shading_model = $1; } ;
blinn_settings: %empty | blinn_settings ',' blinn_setting ;
blinn_setting:
    %empty
  | C3 '=' unit { edited_surface(script).blinn_c3 = $3; }
  | INDEXREFRACT '=' nonnegative { edited_surface(script).blinn_refraction = $3; }
  | METAL '=' optional_unit { edited_surface(script).blinn_metal = $3; }
  ;

shading_coefficients: shading_coefficient | shading_coefficients ',' shading_coefficient ;
shading_coefficient:
    %empty
  | LUMINOUS_COMP '=' unit { edited_surface(script).luminous = $3; }
  | AMBIENT_COMP '=' unit { edited_surface(script).ambient = $3; }
  | DIFFUSE_COMP '=' unit { edited_surface(script).diffuse = $3; }
  | SPECULAR_COMP '=' unit { edited_surface(script).specular = $3; }
  | REFLECT_COMP '=' unit { edited_surface(script).reflect = $3; }
  | IOR_COMP '=' number { set_refraction(script, $3); }
  ;

solarize_override_settings:
    solarize_override_setting
  | solarize_override_settings ',' solarize_override_setting
  ;
solarize_override_setting:
    %empty
  | ENABLED '=' solarize_override { edited_surface(script).solarize_override = $3; }
  | FILENAME '=' text { set_solarize_map(script, edited_surface(script).colour_map, $3); }
  ;
solarize_override: DISABLED | ON | OFF ;

/* --- surroundings ------------------------------------------------------------------------------- */

reflect_map: REFLECTMAP { begin_group(edited_surface(script).reflect_map); } ;
reflect_map_settings: reflect_map_setting | reflect_map_settings ',' reflect_map_setting ;
reflect_map_setting:
    %empty
  | AUTOMATIC '=' on_off { edited_surface(script).reflect_map->automatic = $3; }
  | ENABLED '=' on_off { edited_surface(script).reflect_map->enabled = $3; }
  | REFLECTCOEFF '=' unit { edited_surface(script).reflect_map->reflection = $3; }
  | FILTER '=' filter_method { edited_surface(script).reflect_map->mapping.sampling = $3.method; }
  | TEXTUREIMAGE '=' '(' texture_format ',' file_name ')' {
      attach_texture_image(edited_surface(script).reflect_map->mapping, $6, $4);
    }
  ;

chrome: CHROME { begin_group(edited_surface(script).chrome); } ;
chrome_settings: chrome_setting | chrome_settings ',' chrome_setting ;
chrome_setting:
    %empty
  | numbered_colour '=' colour { chrome_colour(script, $1) = $3; }
  | ENABLED '=' on_off { edited_surface(script).chrome->enabled = $3; }
  | REFLECTCOEFF '=' unit { edited_surface(script).chrome->reflection = $3; }
  | RESETMATRIX { reset_rotation(edited_surface(script).chrome->rotation); }
  | ROTATE '(' axis ',' number ')' {
      turn_surroundings(edited_surface(script).chrome->rotation, $3, $5);
    }
  ;

cubical_map: CUBICALENVMAP { begin_group(edited_surface(script).cubical_map); } ;
cubical_map_settings: cubical_map_setting | cubical_map_settings ',' cubical_map_setting ;
cubical_map_setting:
    %empty
  | AUTOMATIC '=' on_off { edited_surface(script).cubical_map->automatic = $3; }
  | ENABLED '=' on_off { edited_surface(script).cubical_map->enabled = $3; }
  | LOADFROMCUBFILE '=' file_name {
      load_cube_list(*edited_surface(script).cubical_map, $3);
    }
  | REFLECTCOEFF '=' unit { edited_surface(script).cubical_map->reflection = $3; }
  | FILTER '=' filter_method { edited_surface(script).cubical_map->set_sampling($3.method); }
  | cube_face '=' '(' texture_format ',' file_name ')' {
      attach_texture_image(cube_image(script, $1), $6, $4);
    }
  ;
cube_face: FRONT | BACK | LEFT | RIGHT | TOP | BOTTOM ;

spherical_map: SPHENVMAP { begin_group(edited_surface(script).spherical_map); } ;
spherical_map_settings: spherical_map_setting | spherical_map_settings ',' spherical_map_setting ;
spherical_map_setting:
    %empty
  | ENABLED '=' on_off { edited_surface(script).spherical_map->enabled = $3; }
  | REFLECTCOEFF '=' unit { edited_surface(script).spherical_map->reflection = $3; }
  | UOFFSET '=' number { edited_surface(script).spherical_map->u_offset = $3; }
  | VOFFSET '=' number { edited_surface(script).spherical_map->v_offset = $3; }
  | USCALE '=' number { set_texture_scale(edited_surface(script).spherical_map->u_scale, $3); }
  | VSCALE '=' number { set_texture_scale(edited_surface(script).spherical_map->v_scale, $3); }
  | RESETMATRIX { reset_rotation(edited_surface(script).spherical_map->rotation); }
  | ROTATE '(' axis ',' number ')' {
      turn_surroundings(edited_surface(script).spherical_map->rotation, $3, $5);
    }
  | TEXTURELINK '=' handle {
      edited_surface(script).spherical_map->texture = g_scene->textures.find($3);
    }
  ;

/* --- special ways of drawing -------------------------------------------------------------------- */

render_model: RENDERMODEL { begin_group(edited_surface(script).render_model); } ;
render_model_settings: render_model_setting | render_model_settings ',' render_model_setting ;
render_model_setting:
    %empty
  | ENABLED '=' on_off { enable_render_models(script, $3); }
  | outline '(' switched_colour_settings ')'
  | POLYWIRE '(' polywire_settings ')'
  | EXTRUDE '(' extrude_settings ')' { end_extrusion(script); }
  | FAKESHADOW '(' fake_shadow_settings ')'
  ;

outline:
    OUTLINE {
      auto &outline = edited_surface(script).render_model->zbuffer_outline;
      edit_colour(script, outline.colour, outline.enabled);
    }
  ;

polywire_settings: polywire_setting | polywire_settings ',' polywire_setting ;
polywire_setting:
    %empty
  | ENABLED '=' on_off { edited_surface(script).render_model->outline.enabled = $3; }
  | LINEWIDTH '=' nonnegative { edited_surface(script).render_model->outline.width = $3; }
  | MODE '=' OUTLINE { edited_surface(script).render_model->outline.mode = $3; }
  | MODE '=' INTERIOR { edited_surface(script).render_model->outline.mode = $3; }
  | MININTERIORAREA '=' nonnegative {
      edited_surface(script).render_model->outline.min_interior_area = $3;
    }
  ;

extrude_settings: extrude_setting | extrude_settings ',' extrude_setting ;
extrude_setting:
    %empty
  | ENABLED '=' on_off { edited_surface(script).render_model->extrude.enabled = $3; }
  | DEPTH '=' nonnegative { edited_surface(script).render_model->extrude.depth = $3; }
  | SIDECOLOUR '=' colour { edited_surface(script).render_model->extrude.side_colour = $3; }
  | BACKCOLOUR '=' colour { edited_surface(script).render_model->extrude.back_colour = $3; }
  | FACEENABLES '=' point { set_extruded_faces(script, $3); }
  | VANISHINGPOINT '=' point {
      auto &extrude = edited_surface(script).render_model->extrude;
      extrude.vanishing_point = vector_to_point($3);
      extrude.use_vanishing_point = true;
    }
  ;

fake_shadow_settings: fake_shadow_setting | fake_shadow_settings ',' fake_shadow_setting ;
fake_shadow_setting:
    %empty
  | ENABLED '=' on_off { edited_surface(script).render_model->fake_shadow.enabled = $3; }
  | PLANEENABLES '=' point { set_shadow_planes(script, $3); }
  | PLANEOFFSETS '=' point { place_shadow_planes(script, $3); }
  | SCALE '=' unit { edited_surface(script).render_model->fake_shadow.colour_scale = $3; }
  | COLOUR1 '=' colour { edited_surface(script).render_model->fake_shadow.plane_colour[0] = $3; }
  | COLOUR2 '=' colour { edited_surface(script).render_model->fake_shadow.plane_colour[1] = $3; }
  | COLOUR3 '=' colour { edited_surface(script).render_model->fake_shadow.plane_colour[2] = $3; }
  ;
