/* Output drivers, and files of other formats. */
%code {
#include "script/actions_output.h"
};
%nterm <word> window_format export_format image_format device_format driver_mode;

command:
    OUTPUTDRIVER driver '(' driver_settings ')' ';'
  | SAVEWINDOW '(' window_format ',' FILENAME '=' file_name ')' ';' {
      save_window($7.c_str(), $3);
    }
  | EXPORT '(' scene_file ')' ';' { write_selected(script); }
  | IMPORT '(' scene_file ')' ';' { read_selected(script); }
  | EXPORT '(' export_format ',' FILENAME '=' file_name ')' ';' { export_scene($3, $7); }
  | IMPORT '(' CAD3D ',' cad3d_settings ')' ';'  /* nothing is in this format any more */
  ;

window_format: IRISIMG | RASTER ;
export_format: DXF | RIB | TDS | VRML | WAVEFRONT ;

scene_file:
    BDF ',' FILENAME '=' file_name { begin_scene_file(script, $5); }
  | scene_file ',' selection
  ;
selection:
    %empty
  | PATTERN '=' short_text { scene_file(script).pattern = $3; }
  | ALL { scene_file(script).selection |= kBdfAll; }
  | OBJECT { scene_file(script).selection |= kBdfObjects; }
  | INSTANCE { scene_file(script).selection |= kBdfInstances; }
  | TEXTURE { scene_file(script).selection |= kBdfTextures; }
  | LIGHT { scene_file(script).selection |= kBdfLights; }
  | GROUP { scene_file(script).selection |= 0x20; }  /* in no file, but not everything either */
  | SURFACE { scene_file(script).selection |= kBdfSurfaces; }
  | CAMERA { scene_file(script).selection |= kBdfCameras; }
  | OPTION { scene_file(script).selection |= kBdfOptions; }
  | USERDATA { scene_file(script).selection |= kBdfUserData; }
  ;

cad3d_settings: cad3d_setting | cad3d_settings ',' cad3d_setting ;
cad3d_setting:
    %empty
  | FILENAME '=' file_name
  | AUTOINSTANCE '=' on_off
  | VERBOSE '=' on_off
  | CALCNORMALS '=' on_off
  ;

/* --- drivers: each setting is a list of keywords, as a host gives it ------------------------- */

driver: handle { begin_driver(script, $1); } ;
driver_settings: driver_setting | driver_settings ',' driver_setting ;
driver_setting:
    %empty
  | FILE_TOKEN '=' '(' image_format ',' file_name ')' {
      set_driver(script, {qk_file, image_type_token($4), CMDSEP,
                          qk_filename, $6.c_str()});
    }
  | FILE_TOKEN '=' '(' device_format ',' file_name ')' { set_device($4, $6); }
  | POLYFILE '=' '(' QUIVEX ',' file_name ')' { set_device(tok::POLYFILE, $6); }
  | FRAMEBUFFER '=' IBM { set_vga_device(script); }
  | FRAMEBUFFER '=' MS_WINDOWS
  | FRAMEBUFFER '=' SGI_GL { refuse_device("GL (on SGI)"); }
  | FRAMEBUFFER '=' X { refuse_device("X11"); }
  | DEBUG optional_number_list { set_debug_device((*$2)[0]); }
  | DEVICEFILENAME '=' file_name { set_driver(script, {qk_filename, $3.c_str()}); }
  | DISPLAYGAMMA '=' number { set_driver(script, {qk_displaygamma, &$3}); }
  | DITHER '=' on_off { set_driver(script, {qk_dither, qk_enabled, on_off_token($3)}); }
  | ENABLED '=' on_off { set_driver(script, {qk_enabled, on_off_token($3)}); }
  | GRAYSCALE '=' on_off { set_driver(script, {qk_grayscale, qk_enabled, on_off_token($3)}); }
  | IMAGEQUANTIZE '(' quantize_settings ')'
  | MODE '=' driver_mode { set_driver(script, {qk_mode, pixel_mode_token($3)}); }
  | OPTIONSTRING '=' text { set_driver(script, {qk_optionstring, $3.c_str()}); }
  | RGBSHADES '=' point { set_shades(script, $3); }
  ;

image_format: BMP | DGPRLE | GIF | JPEG | TARGA | TIFFIMG ;
device_format: DXFLINES | POSTSCRIPT | IRISIMG | SUNRASTER | RASTER ;
quantize_settings: quantize_setting | quantize_settings ',' quantize_setting ;
quantize_setting:
    %empty
  | ENABLED '=' on_off {
      set_driver(script, {qk_imagequantize, qk_enabled, on_off_token($3)});
    }
  | NUMCOLORS '=' integer { set_driver(script, {qk_imagequantize, qk_numcolors, &$3}); }
  ;
driver_mode: MODE_RGB | MODE_RGBA | MODE_RGBZ | MODE_RGBAZ | MODE_A | MODE_Z | MODE_AZ ;
