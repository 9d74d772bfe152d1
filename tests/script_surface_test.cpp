// The script command on surfaces: the same as what a host's function does.
#include <fstream>
#include <iterator>

#include "materials/textures.h"
#include "scene/scene.h"
#include "textures.h"

using namespace qv;

namespace {

// The host's functions take numbers, colours and vectors by address. As these constants live at
// namespace scope, lambdas can use them without capturing anything.
const QdFloat kHalf = 0.5f, kTwo = 2, kThirty = 30;
const QdInt kEight = 8;
const QdColor kRed = {1, 0, 0};
const QdVector kPoint = {1, 2, 3}, kOrigin = {0, 0, 0}, kUp = {0, 1, 0};

// Prepares two textures for the surfaces: "plank" comes from an image file and "grain" from a
// procedural pattern. Having both kinds lets the tests show where only an image will do, as in a
// spherical environment map.
class ScriptSurfaceTest : public TextureImageTest {
 protected:
  ScriptSurfaceTest() {
    Qv_Set_Environment("QX_WORKING_DIR", folder().c_str());
    write_targa(path("a.tga"), 8, 8, speckle);
    update_texture("plank", {}, {.image_file = "a.tga", .image_type = tok::TARGA});
    TextureSettings pattern;
    pattern.procedural = true;
    pattern.pattern.code = pattern::hlssweep;
    update_texture("grain", pattern, {.names_pattern = true});
  }

  // Returns the reports instead of the status, so an empty string means that the commands went
  // through without complaint.
  std::string run(const std::string &commands) {
    Qv_Script_Command(qk_execute, commands.c_str(), CMDEND);
    return reports();
  }
  // The surface "s" must exist, as the result of the lookup is dereferenced unchecked.
  static SurfaceSettings &surface() { return *lookup_surface("s"); }

  /// Both ways to make the surface "s" must give the same scene file, and one that differs from
  /// that of the `plain` surface.
  template <class Host>
  void compare(const std::string &settings, Host host, const std::string &plain = "") {
    // Makes the surface, keeps the scene's saved text and removes the surface again. Each of the
    // makes in compare therefore starts without "s" and can't inherit settings from the one
    // before.
    const auto saved = [&](auto make) {
      make();
      const std::string scene = saved_scene();
      Qv_Remove(qk_surface, "s", CMDEND);
      return scene;
    };
    // Any report counts as a failure here, even if the surface comes out right.
    const auto script = [&](const std::string &text) {
      return saved([&] { EXPECT_EQ(run("surface s (" + text + ");"), "") << text; });
    };
    const std::string by_script = script(settings);
    EXPECT_TRUE(by_script == saved(host)) << settings;
    // Guards against a setting that both ways ignore: the two scenes would then be equal and the
    // check above would pass. For this reason a value passed to compare must differ from what the
    // plain surface already has.
    EXPECT_FALSE(by_script == script(plain)) << settings;
    EXPECT_EQ(reports(), "") << settings;
  }
};

TEST_F(ScriptSurfaceTest, MakesWhatAHostMakes) {
// Puts the host's arguments between the surface's name and CMDEND. The script's text comes first
// and the equivalent calls after it.
#define SAME(settings, ...) compare(settings, [] { Qv_Surface("s", __VA_ARGS__, CMDEND); })
  // The script takes both spellings, colour and color, and the lines below mix them on purpose of
  // coverage.
  SAME("colour = (1, 0, 0)", qk_color, qk_rgb, &kRed);
  SAME("ambientcolour (enabled = on, colour = (1, 0, 0))", qk_ambientcolor, qk_enabled, qk_on,
       qk_color, qk_rgb, &kRed);
  SAME("luminouscolor (enabled = on, colour = (1, 0, 0))", qk_luminouscolor, qk_enabled, qk_on,
       qk_color, qk_rgb, &kRed);
  SAME("specularcolour (enabled = on, color = (1, 0, 0))", qk_specularcolor, qk_enabled, qk_on,
       qk_color, qk_rgb, &kRed);
  SAME("opacity (facecoeff = 0.5)", qk_opacity, qk_facecoeff, &kHalf);
  SAME("opacity (reflectcoeff = 0.5)", qk_opacity, qk_reflectcoeff, &kHalf);
  SAME("opacity (edgecoeff = 0.5)", qk_opacity, qk_edgecoeff, &kHalf);
  SAME("opacity (edgeexp = 2)", qk_opacity, qk_edgeexp, &kTwo);
  // The script's single word edgeenabled corresponds to two levels for the host, qk_edge and then
  // qk_enabled.
  SAME("opacity (edgeenabled = on)", qk_opacity, qk_edge, qk_enabled, qk_on);
  SAME("specularmodel (type = phong, shininess = 8, metal = 0.5)", qk_model, qk_phong, qk_shininess,
       &kEight, qk_metal, &kHalf);
  SAME("specularmodel (type = blinn, c3 = 0.5, indexrefract = 2, metal = 0.5)", qk_model, qk_blinn,
       qk_c3, &kHalf, qk_indexrefract, &kTwo, qk_metal, &kHalf);
  SAME("shadingcoeffs (luminous = 0.5)", qk_shadingcoeffs, qk_luminous, &kHalf);
  SAME("shadingcoeffs (ambient = 0.5)", qk_shadingcoeffs, qk_ambient, &kHalf);
  SAME("shadingcoeffs (diffuse = 0.5)", qk_shadingcoeffs, qk_diffuse, &kHalf);
  SAME("shadingcoeffs (specular = 0.5)", qk_shadingcoeffs, qk_specular, &kHalf);
  SAME("shadingcoeffs (reflect = 0.5)", qk_shadingcoeffs, qk_reflect, &kHalf);
  SAME("shadingcoeffs (ior = 2)", qk_shadingcoeffs, qk_ior, &kTwo);
  SAME("passtochildren = off", qk_passtochildren, qk_enabled, qk_off);
  // Unlike passtochildren, this setting has no qk_enabled before its value, because off is one
  // choice beside flat, gouraud and smooth.
  SAME("shadingoverride = off", qk_shadingoverride, qk_off);
  SAME("shadingoverride = flat", qk_shadingoverride, qk_flat);
  SAME("shadingoverride = gouraud", qk_shadingoverride, qk_gouraud);
  SAME("shadingoverride = smooth", qk_shadingoverride, qk_smooth);
  SAME("shadowcatcher = on", qk_shadowcatcher, qk_enabled, qk_on);

  // Rotations add up, so the same keyword may come twice and both turns must reach the saved
  // scene.
  SAME("chrome (enabled = on, reflectcoeff = 0.5, rotate (yaxis, 30), rotate (zaxis, 30))",
       qk_chrome, qk_enabled, qk_on, qk_reflectcoeff, &kHalf, qk_rotate, qk_yaxis, &kThirty,
       qk_rotate, qk_zaxis, &kThirty);
  // The numbered colours run from the bottom up: 1 is the ground, 2 the horizon, 3 the sky and 4
  // the zenith.
  SAME("chrome (colour1 = (1, 0, 0))", qk_chrome, qk_groundcolor, qk_rgb, &kRed);
  SAME("chrome (colour2 = (1, 0, 0))", qk_chrome, qk_horizoncolor, qk_rgb, &kRed);
  SAME("chrome (colour3 = (1, 0, 0))", qk_chrome, qk_skycolor, qk_rgb, &kRed);
  SAME("chrome (colour4 = (1, 0, 0))", qk_chrome, qk_zenithcolor, qk_rgb, &kRed);
  // The host gives qk_enabled twice: the first belongs to qk_automatic, the second switches the
  // map itself on.
  SAME("reflectmap (automatic = on, enabled = on, reflectcoeff = 0.5, filter = bilinear)",
       qk_reflectmap, qk_automatic, qk_enabled, qk_on, qk_enabled, qk_on, qk_reflectcoeff, &kHalf,
       qk_filter, qk_bilinear);
  SAME("reflectmap (textureimage = (targa, \"a.tga\"))", qk_reflectmap, qk_textureimage, qk_targa,
       "a.tga");
  SAME("cubicalenvmap (automatic = on, enabled = on, reflectcoeff = 0.5, filter = pointsample)",
       qk_cubicalenvmap, qk_automatic, qk_enabled, qk_on, qk_enabled, qk_on, qk_reflectcoeff,
       &kHalf, qk_filter, qk_pointsample);
  // A script names the side of the cube directly, while the host puts qk_textureimage before each
  // side.
  SAME("cubicalenvmap (enabled = on, left = (targa, \"a.tga\"), bottom = (tiff, \"b.tif\"))",
       qk_cubicalenvmap, qk_enabled, qk_on, qk_textureimage, qk_left, qk_targa, "a.tga",
       qk_textureimage, qk_bottom, qk_tiff, "b.tif");
  // The link must lead to an image texture such as plank; with grain the map is refused, as
  // ReportsWhatItReplacesOrRefuses shows.
  SAME("sphenvmap (enabled = on, texturelink = plank, reflectcoeff = 0.5, rotate (xaxis, 30))",
       qk_sphenvmap, qk_enabled, qk_on, qk_texturelink, "plank", qk_reflectcoeff, &kHalf, qk_rotate,
       qk_xaxis, &kThirty);
  SAME("sphenvmap (uscale = 2, voffset = 0.5)", qk_sphenvmap, qk_uscale, &kTwo, qk_voffset, &kHalf);
  SAME("sphenvmap (vscale = 2, uoffset = 0.5)", qk_sphenvmap, qk_vscale, &kTwo, qk_uoffset, &kHalf);
  SAME(
      "rendermodel (polywire (enabled = on, linewidth = 2, mode = interior,"
      " mininteriorarea = 0.5))",
      qk_rendermodel, qk_polywire, qk_enabled, qk_on, qk_linewidth, &kTwo, qk_mode, qk_interior,
      qk_mininteriorarea, &kHalf);
#undef SAME
}

// A layer needs a texture link to exist at all, so the plain surface for the comparison already
// has one with the same texture. The difference that compare demands can then come only from the
// setting under test.
TEST_F(ScriptSurfaceTest, MakesTheLayersThatAHostMakes) {
  const auto same = [&](const std::string &settings, auto... values) {
    const std::string plain = "texturelayer a (texturelink = grain";
    compare(
        plain + ", " + settings + ")",
        [=] { Qv_Surface("s", qk_texture, "a", qk_texturelink, "grain", values..., CMDEND); },
        plain + ")");
  };
  same("enabled = off", qk_enabled, qk_off);
  same("uscale = 2", qk_uscale, &kTwo);
  same("vscale = 2", qk_vscale, &kTwo);
  same("uoffset = 2", qk_uoffset, &kTwo);
  same("voffset = 2", qk_voffset, &kTwo);
  // Three transformations in one layer also check that their order is kept, since moving, turning
  // and scaling in another order give a different matrix.
  same("translate (1, 2, 3), rotate (zaxis, 30), scale (1, 2, 3)", qk_translate, &kPoint, qk_rotate,
       qk_zaxis, &kThirty, qk_scale, &kPoint);
  // The script's angle comes first and the host's last, and the two points trade places: the
  // script's (0, 0, 0), (1, 2, 3) is the host's kPoint, kOrigin.
  same("rotate3d (30, (0, 0, 0), (1, 2, 3))", qk_rotate3d, &kPoint, &kOrigin, &kThirty);
  // Here only the angle moves to the end; the two vectors keep the script's order, unlike those of
  // rotate3d.
  same("shear (30, (0, 1, 0), (1, 2, 3))", qk_shear, &kUp, &kPoint, &kThirty);
  // One modulate group of the script needs a qk_modulate for each channel on the host's side.
  same("modulate (bump = on, faceopacity invert = on)", qk_modulate, qk_bump, qk_enabled, qk_on,
       qk_modulate, qk_faceopacity, qk_invert, qk_enabled, qk_on);
  same("modulate (reflectopacity invert = on)", qk_modulate, qk_reflectopacity, qk_invert,
       qk_enabled, qk_on);
  // Without a prefix the blend applies to the diffuse colour, and so does the mask on the next
  // line.
  same("colourblend = 0.5", qk_colorblend, qk_diffuse, &kHalf);
  same("colourblendmask = alphachan", qk_colorblendmask, qk_diffuse, qk_alphachan);

  struct Target {
    std::string word;
    QdToken keyword;
  };
  // The prefix diffuse, spelled out, has to mean the same as no prefix at all.
  for (const auto &[word, keyword] : {Target{"ambient", qk_ambient},
                                      {"specular", qk_specular},
                                      {"luminous", qk_luminous},
                                      {"diffuse", qk_diffuse}}) {
    same(word + "colourblendmask = rgb", qk_colorblendmask, keyword, qk_rgb);
  }
  for (const auto &[word, keyword] : {Target{"colour", qk_color},
                                      {"ambientcolour", qk_ambientcolor},
                                      {"specularcolour", qk_specularcolor},
                                      {"luminouscolour", qk_luminouscolor}}) {
    // A layer modulates colour from the start, so "on" would change nothing and fail the
    // comparison with the plain layer. The colour is switched off instead, and the other three are
    // switched on.
    const bool on = keyword != qk_color;
    same("modulate (" + word + (on ? " = on)" : " = off)"), qk_modulate, keyword, qk_enabled,
         on ? qk_on : qk_off);
    same("modulatesrc (" + word + " = alphachan)", qk_modulatesrc, keyword, qk_alphachan);
    // Colour channels take three numbers for their multiplier and bias; the single-valued channels
    // in the next loop take one.
    same("multiplier (" + word + " = (1, 2, 3))", qk_multiplier, keyword, &kPoint);
    same("bias (" + word + " = (1, 2, 3))", qk_bias, keyword, &kPoint);
  }
  for (const auto &[word, keyword] : {Target{"diffuse", qk_diffuse},
                                      {"ambient", qk_ambient},
                                      {"luminous", qk_luminous},
                                      {"specular", qk_specular},
                                      {"reflect", qk_reflect},
                                      {"faceopacity", qk_faceopacity},
                                      {"reflectopacity", qk_reflectopacity},
                                      {"bumpu", qk_bumpu},
                                      {"bumpv", qk_bumpv}}) {
    same("modulatesrc (" + word + " = alphachan)", qk_modulatesrc, keyword, qk_alphachan);
    same("multiplier (" + word + " = 2)", qk_multiplier, keyword, &kTwo);
    same("bias (" + word + " = 2)", qk_bias, keyword, &kTwo);
    // The two bump directions have their own source, multiplier and bias, but modulate knows them
    // only together as bump, which is tested above. Mix is not tried for them either.
    if (word.starts_with("bump")) continue;
    same("mix (" + word + " = 0.5)", qk_mix, keyword, &kHalf);
    same("modulate (" + word + " = on)", qk_modulate, keyword, qk_enabled, qk_on);
  }
}

// Every case holds one setting that is refused with a single report. The checks after it show that
// the refusal changes neither the rest of the command nor the values that the setting was meant to
// replace.
TEST_F(ScriptSurfaceTest, ReportsWhatItReplacesOrRefuses) {
  struct Case {
    const char *settings, *reports;
  };
  for (const Case &c : {
           Case{"reflectmap (enabled = on)", "YACC_REFLECTMAP_FN"},
           {"cubicalenvmap (enabled = on)", "ERR_CUBICALENVMAP_2D"},
           {"sphenvmap (enabled = on)", "YACC_SPHENV_FN"},
           {"sphenvmap (enabled = on, texturelink = grain)", "YACC_SPHENV_2D"},
           {"sphenvmap (uscale = 0)", "YACC_UVSCALE"},
           {"rendermodel (extrude (faceenables = (0, 0, 0)))", "YACC_EXTRUDE_ENABLE"},
           {"shadingcoeffs (ior = 0.5)", "ERR_BAD_IOR"},
           {"opacity (facecoeff = 1.5)", "YACC_FLOAT_NORM"},
           {"texturelayer a (uscale = 2)", "YACC_TXTRLINK"},
           {"texturelayer a (remove)", "YACC_TXTR_RM"},
           {"texturelayer a (rename b)", "YACC_TXTR_RENAME"},
           {"texturelayer a (texturelink = nosuch)", "ERR_FIND_TXTRDEF"},
       }) {
    // A valid setting comes before the refused one and another after it, so the command must be
    // read to its end.
    const std::string before = "surface s (colour = (1, 0, 0), ";
    EXPECT_EQ(run(before + c.settings + ", shadowcatcher = on);"), c.reports) << c.settings;
    // The rest of the command counts.
    EXPECT_TRUE(surface().shadow_catcher) << c.settings;
    // A layer that was refused, or that was to be removed or renamed without existing, must not
    // remain as an empty entry.
    EXPECT_TRUE(surface().layers.empty()) << c.settings;
    // The maps and the render model exist only if a setting has touched them, so each is tested
    // before use. A map may be left behind by the refused command, but it must be switched off.
    if (surface().reflect_map) {
      EXPECT_FALSE(surface().reflect_map->enabled);
    }
    if (surface().cubical_map) {
      EXPECT_FALSE(surface().cubical_map->enabled);
    }
    if (surface().spherical_map) {
      EXPECT_FALSE(surface().spherical_map->enabled);
      EXPECT_FALSE(surface().spherical_map->texture);
    }
    if (surface().render_model) {
      // Faces that are all disabled are refused, and the side faces stay on as they were.
      EXPECT_TRUE(surface().render_model->extrude.side_faces);
    }
    // The next case needs a new surface; otherwise its checks could see the maps of this one.
    Qv_Remove(qk_surface, "s", CMDEND);
  }
  // Empty parentheses for a layer that the same command has just made are fatal. The surface was
  // new, so nothing of it may remain after the exception.
  EXPECT_THROW(run("surface s (texturelayer a (texturelink = plank), texturelayer a ());"),
               FatalReport);
  EXPECT_EQ(lookup_surface("s"), nullptr);
}

// What an error undoes depends on whether the surface existed before the command. The texture's
// count of users shows whether the layers were really let go or kept.
TEST_F(ScriptSurfaceTest, AnErrorLeavesNoHalfSurface) {
  // The reference stays valid through the test because the texture is not removed, so users can be
  // read again after each run.
  const Texture &plank = *g_scene->textures.find("plank");
  // The layer is linked before the error comes. Dropping the new surface must also release that
  // link, or plank would keep a user that no longer exists.
  run("surface s (texturelayer a (texturelink = plank), nonsense);");
  EXPECT_EQ(lookup_surface("s"), nullptr);
  EXPECT_EQ(plank.users, 0);
  // An existing surface keeps what was read before the error.
  run("surface t ();");
  run("surface t (texturelayer a (texturelink = plank), nonsense);");
  EXPECT_EQ(plank.users, 1);
}

TEST_F(ScriptSurfaceTest, ExistingLayersChangeInPlace) {
  // The second command edits a, appends c, removes b and renames c to d, which leaves a and d in
  // this order. It finds the layers by name, including c, which it made itself a moment earlier.
  EXPECT_EQ(run("surface s (texturelayer a (texturelink = plank, enabled = off),"
                "  texturelayer b (texturelink = plank));"
                "surface s (texturelayer a (multiplier (colour = (2, 2, 2)), texturelink = grain),"
                "  texturelayer c (texturelink = plank), texturelayer b (remove),"
                "  texturelayer c (rename d));"),
            "");
  const SurfaceLayers &layers = surface().layers;
  ASSERT_EQ(layers.size(), 2u);
  // The switch from the first command is still off, which shows that a was changed and not made
  // anew when it got its multiplier and its other texture.
  EXPECT_FALSE(layers[0].enabled);
  EXPECT_EQ(layers[0].colour.multiplier[1], 2);
  EXPECT_EQ(layers[0].texture->name, "grain");
  EXPECT_EQ(layers[1].name, "d");
}

// These settings have no counterpart in the comparisons above, so the fields of the surface are
// checked directly.
TEST_F(ScriptSurfaceTest, SettingsThatOnlyScriptsKnow) {
  // The second specularmodel leaves the value of metal empty, which sets it to 0 and so undoes the
  // 0.5 before it. Outline, extrude and fakeshadow carry no enabled setting, since naming them is
  // enough to switch them on.
  EXPECT_EQ(run("surface s (specularmodel (type = phong, metal = 0.5),"
                "  specularmodel (type = phong, metal = ),"
                "  solarizeoverride (enabled = off, filename = \"\"),"
                "  rendermodel (enabled = on, polywire (enabled = off),"
                "    outline (colour = (1, 0, 0)),"
                "    extrude (depth = 2, sidecolour = (1, 0, 0), backcolour = (0, 1, 0),"
                "      faceenables = (1, 0, 1), vanishingpoint = (1, 2, 3)),"
                "    fakeshadow (planeenables = (0, 1, 0), planeoffsets = (1, 2, 3), scale = 0.5,"
                "      colour3 = (1, 0, 0))),"
                "  texturelayer a (texturelink = plank, worldspace = on, matte (enabled = on, "
                "colour = (1, 0, 0)),"
                "    matrix ((1, 0, 0), (0, 1, 0), (0, 0, 1), (4, 5, 6))));"),
            "");
  // Scripts give three components; the fourth, 1, is added when the colour is stored.
  const QvRgba red = {1, 0, 0, 1};
  EXPECT_EQ(surface().phong_metal, 0);
  EXPECT_EQ(surface().solarize_override, tok::OFF);
  // The names follow the order of the members in the render model, so a change of that order would
  // silently attach them to other parts.
  const auto &[zbuffer_outline, outline, extrude, shadow] = *surface().render_model;
  // The script's outline goes to zbuffer_outline, while polywire, which the command switches off,
  // goes to outline.
  EXPECT_TRUE(zbuffer_outline.enabled && !outline.enabled && extrude.enabled && shadow.enabled);
  EXPECT_TRUE(zbuffer_outline.colour == red && extrude.side_colour == red);
  EXPECT_EQ(extrude.depth, 2);
  // The three numbers of faceenables stand for the front, the sides and the back, so (1, 0, 1)
  // leaves out the sides.
  EXPECT_TRUE(extrude.front_face && !extrude.side_faces && extrude.back_face);
  // Giving a vanishing point also puts it to use, and w = 1 makes it a place and not a direction.
  EXPECT_TRUE(extrude.use_vanishing_point && extrude.vanishing_point.w == 1);
  EXPECT_TRUE(shadow.plane_enabled[1] && !shadow.plane_enabled[2]);
  EXPECT_EQ(shadow.plane_position[2], 3);
  EXPECT_EQ(shadow.colour_scale, 0.5f);
  // Scripts count the planes' colours from 1, so colour3 lands at index 2.
  EXPECT_TRUE(shadow.plane_colour[2] == red);
  const TextureLayer &layer = surface().layers.at(0);
  EXPECT_TRUE(layer.in_world && layer.matting && layer.matte_colour == red);
  // The script's fourth row (4, 5, 6) is the translation, so row 3, column 1 holds 5.
  EXPECT_EQ(layer.transform->matrix.m[3][1], 5);
}

}  // namespace
