// The words of all settings that choose one of several, with the codes that records and scene files
// keep for them. Commands read and answer a setting by its table (Args::parse_code, token_of),
// scene files by the same one (BdfFieldWriter::code). The order is that of the reports.
#pragma once

#include "core/tokens.h"

namespace qv {

// --- shapes and places ---------------------------------------------------------------------------

inline constexpr TokenCode kAxes[] = {
    {kw_xaxis, tok::X_AXIS, 0}, {kw_yaxis, tok::Y_AXIS, 1}, {kw_zaxis, tok::Z_AXIS, 2}};

// `disabled` and `off` are separate rows with separate codes, so a value read through this table
// keeps them apart.
inline constexpr TokenCode kCullings[] = {{kw_disabled, tok::DISABLED, 0},
                                          {kw_back, tok::BACK, 1},
                                          {kw_front, tok::FRONT, 2},
                                          {kw_off, tok::OFF, 3}};

// The third number belongs to this table alone: beta2 is 1 and cardinal 3 here, but 0 and 1 in
// kCurveBases.
inline constexpr TokenCode kPatchBases[] = {{kw_beta, tok::BETA, 0},
                                            {kw_beta2, tok::BETA2, 1},
                                            {kw_bezier, tok::BEZIER, 2},
                                            {kw_cardinal, tok::CARDINAL, 3},
                                            {kw_tension, tok::TENSION, 4}};
// A table of its own and no subspan of kPatchBases: the two rows are not neighbours there, and
// their third numbers differ.
inline constexpr TokenCode kCurveBases[] = {{kw_beta2, tok::BETA2, 0},
                                            {kw_cardinal, tok::CARDINAL, 1}};
// The third numbers start at 6, so they cannot be derived from a row's position.
inline constexpr TokenCode kSuperquadricModels[] = {{kw_ellipsoid, tok::ELLIPSOID, 6},
                                                    {kw_toroid, tok::TOROID, 7}};

// --- numbered choices ----------------------------------------------------------------------------

inline constexpr TokenCode kNumberedTypes[] = {
    {kw_off, tok::OFF, 10},    {kw_type1, tok::TYPE1, 0},  {kw_type2, tok::TYPE2, 1},
    {kw_type3, tok::TYPE3, 2}, {kw_type4, tok::TYPE4, 3},  {kw_type5, tok::TYPE5, 4},
    {kw_type6, tok::TYPE6, 5}, {kw_type7, tok::TYPE7, 6},  {kw_type8, tok::TYPE8, 7},
    {kw_type9, tok::TYPE9, 8}, {kw_type10, tok::TYPE10, 9}};
// Starts behind the `off` row and takes type1 to type5. The cut goes by position, so a row
// inserted or moved above shifts what is accepted.
inline constexpr Choices kFormMappings = Choices(kNumberedTypes).subspan(1, 5);
// type1 to type4, cut from the same rows; type5 is the one choice that kFormMappings has beyond
// these.
inline constexpr Choices kBackgroundPatterns = Choices(kNumberedTypes).subspan(1, 4);

// --- images and textures -------------------------------------------------------------------------

inline constexpr TokenCode kImageFileTypes[] = {
    {kw_tiff, tok::TIFFIMG, 2}, {kw_dgprle, tok::DGPRLE, 0}, {kw_raster, tok::RASTER, 1},
    {kw_targa, tok::TARGA, 3},  {kw_jpeg, tok::JPEG, 6},     {kw_bmp, tok::BMP, 7},
    {kw_gif, tok::GIF, 4},      {kw_flic, tok::FLIC, 5},     {kw_iff, tok::IFFIMG, 8}};

// Two narrower tables are cut from this one by position: `disabled` has to stay first and `ewa`
// last.
inline constexpr TokenCode kFilterOverrides[] = {{kw_disabled, tok::DISABLED, 4},
                                                 {kw_pointsample, tok::POINTSAMPLE, 0},
                                                 {kw_bilinear, tok::BILINEAR, 1},
                                                 {kw_mipmap, tok::MIPMAP, 2},
                                                 {kw_ewa, tok::EWA, 3}};
// Everything but `disabled`: pointsample, bilinear, mipmap and ewa.
inline constexpr Choices kTextureFilters = Choices(kFilterOverrides).subspan(1);
// Three rows from the second on, pointsample, bilinear and mipmap, so that `ewa` is refused where
// this view is used.
inline constexpr Choices kMapFilters = Choices(kFilterOverrides).subspan(1, 3);

// `alphachan` is 0 here but 2 in kLayerMasks, where 0 belongs to `off`. A number from one table
// must not be looked up in the other.
inline constexpr TokenCode kLayerSources[] = {{kw_rgb, tok::RGB, 1},
                                              {kw_alphachan, tok::ALPHACHAN, 0}};
inline constexpr TokenCode kLayerMasks[] = {
    {kw_rgb, tok::RGB, 1}, {kw_alphachan, tok::ALPHACHAN, 2}, {kw_off, tok::OFF, 0}};

// `orthographic` shares its code with the row in kCameraProjections, but has 0 as its third number
// here and 1 there.
inline constexpr TokenCode kProjectionModels[] = {{kw_orthographic, tok::ORTHOGRAPHIC, 0},
                                                  {kw_spherical, tok::SPHERICAL, 1},
                                                  {kw_cylindrical, tok::CYLINDRICAL, 2},
                                                  {kw_box, tok::BOX, 3}};
inline constexpr TokenCode kProjectionSystems[] = {{kw_primitive, tok::PRIMITIVE, 0},
                                                   {kw_object, tok::OBJECT, 1},
                                                   {kw_instance, tok::INSTANCE, 2},
                                                   {kw_world, tok::WORLD, 3}};

// --- surfaces, lights and cameras ----------------------------------------------------------------

inline constexpr TokenCode kShadingModels[] = {{kw_phong, tok::PHONG, 0},
                                               {kw_blinn, tok::BLINN, 1}};
// `disabled` must remain the first row, since kShadings below is this table without it. `off`
// comes second in reports although its third number is the highest, 4.
inline constexpr TokenCode kShadingOverrides[] = {{kw_disabled, tok::DISABLED, 0},
                                                  {kw_off, tok::OFF, 4},
                                                  {kw_flat, tok::FLAT_SHADING, 1},
                                                  {kw_gouraud, tok::GOURAUD_SHADING, 2},
                                                  {kw_smooth, tok::SMOOTH_SHADING, 3}};
// BOTH has no word of its own: Args::parse_code() leaves the kFilesOnly row out of the allowed
// words, so a command can pick only outline or interior, while the table still holds the code.
inline constexpr TokenCode kOutlineModes[] = {
    {kw_outline, tok::OUTLINE, 0}, {kw_interior, tok::INTERIOR, 1}, {kFilesOnly, tok::BOTH, 2}};

inline constexpr TokenCode kLightModels[] = {{kw_ambient, tok::AMBIENT_COMP, 0},
                                             {kw_direction, tok::LIGHT_DIRECTION, 1},
                                             {kw_point, tok::LIGHT_POINT, 2},
                                             {kw_spot, tok::LIGHT_SPOT, 3}};

// `orthographic` comes first in reports although its third number is 1; row order and numbers are
// independent, so sorting the rows by number would change the reports.
inline constexpr TokenCode kCameraProjections[] = {{kw_orthographic, tok::ORTHOGRAPHIC, 1},
                                                   {kw_perspective, tok::PERSPECTIVE, 0}};

// --- options -------------------------------------------------------------------------------------

inline constexpr Choices kShadings = Choices(kShadingOverrides).subspan(1);
inline constexpr TokenCode kFields[] = {
    {kw_off, tok::OFF, 0}, {kw_upper, tok::UPPER, 1}, {kw_lower, tok::LOWER, 2}};
// These rows give no third number and take whatever default TokenCode has, as do `custom` and
// `raytrace` in kRenderLevels.
inline constexpr TokenCode kProcessingModes[] = {{kw_deferred, tok::DEFERRED},
                                                 {kw_preprocess, tok::PREPROCESS}};
/// Without the method of the shadow passes, which no host can choose and no scene is left with.
inline constexpr TokenCode kRenderLevels[] = {
    {kw_hiddenras, tok::HIDDENRAS, 1}, {kw_irispipe, tok::IRISPIPE, 6},
    {kw_zbuffer, tok::ZBUFFER, 5},     {kw_painters, tok::PAINTERS, 4},
    {kw_wireframe, tok::WIREFRAME, 0}, {kw_zscanline, tok::ZSCANLINE, 2},
    {kw_custom, tok::CUSTOM},          {kw_raytrace, tok::RAYTRACE}};

// In row order the third numbers run 0, 2, 4, 3, 1. A new row needs a number that is still free,
// not the next one by position.
inline constexpr TokenCode kBackgroundSchemes[] = {{kw_color, tok::COLOUR, 0},
                                                   {kw_colormap, tok::COLOURMAP, 2},
                                                   {kw_gradient, tok::GRADIENT, 4},
                                                   {kw_pattern, tok::PATTERN, 3},
                                                   {kw_surfacelink, tok::SURFACE, 1}};
// The third numbers are 0 and 2, with no row for 1, so closing the gap would give `exponential` a
// different number.
inline constexpr TokenCode kFogTypes[] = {{kw_linear, tok::LINEAR, 0},
                                          {kw_exponential, tok::EXPONENTIAL, 2}};

}  // namespace qv
