/* Output drivers, and files of other formats. */
%code {
#include "script/actions_run.h"
};
%nterm <word> window_format export_format image_format framebuffer_kind driver_mode;

command:
    OUTPUTDRIVER driver_start handle '(' driver_settings ')' ';'
  | SAVEWINDOW '(' window_format ',' FILENAME '=' file_name ')' ';'
  | EXPORT '(' BDF ',' bdf_start FILENAME '=' file_name bdf_selections ')' ';'
  | IMPORT '(' BDF ',' bdf_start FILENAME '=' file_name bdf_selections ')' ';'
  | EXPORT '(' export_format ',' FILENAME '=' file_name ')' ';'
  | IMPORT '(' CAD3D ',' cad3d_settings ')' ';'
  ;

driver_start: %empty ;
bdf_start: %empty ;
window_format: IRISIMG | RASTER ;
export_format: DXF | RIB | TDS | VRML | WAVEFRONT ;
bdf_selections: %empty | bdf_selections ',' bdf_selection ;
bdf_selection:
    %empty
  | PATTERN '=' short_text
  | ALL
  | OBJECT
  | INSTANCE
  | TEXTURE
  | LIGHT
  | GROUP
  | SURFACE
  | CAMERA
  | OPTION
  | USERDATA
  ;

cad3d_settings: cad3d_setting | cad3d_settings ',' cad3d_setting ;
cad3d_setting:
    %empty
  | FILENAME '=' file_name
  | AUTOINSTANCE '=' on_off
  | VERBOSE '=' on_off
  | CALCNORMALS '=' on_off
  ;

driver_settings: driver_setting | driver_settings ',' driver_setting ;
driver_setting:
    %empty
  | FILE_TOKEN '=' '(' image_format ',' file_name ')'
  | POLYFILE '=' '(' QUIVEX ',' file_name ')'
  | FRAMEBUFFER '=' framebuffer_kind
  | DEBUG optional_number_list
  | DEVICEFILENAME '=' file_name
  | DISPLAYGAMMA '=' number
  | DITHER '=' on_off
  | ENABLED '=' on_off
  | GRAYSCALE '=' on_off
  | IMAGEQUANTIZE '(' quantize_settings ')'
  | MODE '=' driver_mode
  | OPTIONSTRING '=' text
  | RGBSHADES '=' point
  ;

image_format:
    BMP | DGPRLE | GIF | JPEG | TARGA | TIFFIMG | DXFLINES | POSTSCRIPT | IRISIMG | SUNRASTER
  | RASTER
  ;

framebuffer_kind: IBM | MS_WINDOWS | SGI_GL | X ;
quantize_settings: quantize_setting | quantize_settings ',' quantize_setting ;
quantize_setting: %empty | ENABLED '=' on_off | NUMCOLORS '=' number ;
driver_mode: MODE_RGB | MODE_RGBA | MODE_RGBZ | MODE_RGBAZ | MODE_A | MODE_Z | MODE_AZ ;
