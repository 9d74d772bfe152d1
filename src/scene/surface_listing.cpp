// Listings of surfaces.
#include "scene/surface_listing.h"
#include "core/colour.h"
#include "core/maths.h"
#include "core/output.h"
#include "scene/scene.h"
#include "scene/texture_image.h"

namespace qv {

// Leaves the line open: the caller adds the line break or goes on with more text. The text is
// passed as an argument and not as the format, so a percent sign in it is printed as it stands.
void print_named_word(const char *text, Code code) {
  print_text("%s", text);
  print_token_word(code);
}

namespace {

// Callers add no line break after this one, in contrast to print_named_word.
void print_named_colour(const char *text, const QvRgba &colour) {
  print_text("%s", text);
  print_colour4(colour, true);
}

// The name serves twice, for the switch and for the value. The colour is listed even when its
// switch is off, so the stored value can still be seen.
void print_switched_colour(const char *name, bool enabled, const QvRgba &colour) {
  print_text("\t\t%s colour enable is %s.\n\t\t\t%s colour is ", name, on_off(enabled), name);
  print_colour4(colour, true);
}

// The six coefficients are listed for either shading model, also the two that the text marks as
// ray traced. Only the last part depends on the model.
void print_shading(const SurfaceSettings &s) {
  print_text("\t\tShading coefficients:\n");
  print_text("\t\t\tLuminous = %g\n", s.luminous);
  print_text("\t\t\tAmbient = %g\n", s.ambient);
  print_text("\t\t\tDiffuse = %g\n", s.diffuse);
  print_text("\t\t\tSpecular = %g\n", s.specular);
  print_text("\t\t\tReflect (ray traced) = %g\n", s.reflect);
  print_text("\t\t\tIndex-of-refraction (ray traced) = %g\n", s.index_of_refraction);
  // Any model other than PHONG is listed as Blinn, so a further model would need a branch of its
  // own here.
  if (s.shading_model == tok::PHONG) {
    print_text("\t\tShading model is Phong. Shininess = %d, metal = %g\n", s.shininess,
               s.phong_metal);
  } else {
    print_text("\t\tShading model is Blinn.\n\t\t\t'c3' = %g, index of refraction = %g, ",
               s.blinn_c3, s.blinn_refraction);
    print_text("metal = %g\n", s.blinn_metal);
  }
}

// An empty rotation prints nothing, rather than an identity matrix, so print_chrome and
// print_sphere can pass theirs on without a test.
void print_rotation(const std::optional<QdMatrix> &rotation) {
  if (!rotation) return;
  print_text("\t\t\tThe rotation matrix is:\n");
  matrix_print(*rotation);
}

// When the mapping is off, its stored colours and rotation are left out and the listing has just
// this one line.
void print_chrome(const Chrome &chrome) {
  print_text("\t\tChrome environment mapping is %s\n", on_off(chrome.enabled));
  if (!chrome.enabled) return;
  print_text("\t\t\treflection coefficient = %g\n", chrome.reflection);
  print_named_colour("\t\t\tground colour = ", chrome.ground);
  print_named_colour("\t\t\thorizon colour = ", chrome.horizon);
  print_named_colour("\t\t\tsky colour = ", chrome.sky);
  print_named_colour("\t\t\tzenith colour = ", chrome.zenith);
  print_rotation(chrome.rotation);
}

// The sampling method comes before the test of the switch, so it is listed for a disabled map too.
// It is read from the first face alone; a different method on another face would not show.
void print_cube(const CubeMapSettings &map) {
  constexpr const char *kFaces[] = {"Front", "Back", "Left", "Right", "Top", "Bottom"};
  print_text("\t\tCubical environment mapping is %s\n", on_off(map.enabled));
  print_named_word("\t\t\tSampling method = ", map.faces[0].sampling);
  print_text("\n");
  if (!map.enabled) return;
  print_text("\t\t\tReflection coefficient = %g\n", map.reflection);
  print_text("\t\t\tType = %s\n", map.automatic ? "automatic" : "6 images");
  print_text("\t\t\tTexture image filenames:\n");
  const char *const *name = kFaces;
  for (const ImageMapping &face : map.faces) {
    if (face.image) print_text("\t\t\t\t%s face = %s\n", *name, face.image->file_name.c_str());
    // Moves on for a face without an image as well, which keeps names and faces in step: with
    // images on faces 0 and 2 only, the lines say Front and Left.
    ++name;
  }
}

void print_sphere(const SphereMapSettings &map) {
  print_text("\t\tSpherical environment mapping is %s\n", on_off(map.enabled));
  if (!map.enabled) return;
  if (map.texture) print_text("\t\t\tTexture defintion = \"%s\"\n", map.texture->name.c_str());
  // Reciprocals of the stored scales, as for the image textures of layers: 0.5 is printed as 2.
  print_text("\t\t\tU,V texture scaling = (%g,%g)\n", 1 / map.u_scale, 1 / map.v_scale);
  print_text("\t\t\tU,V texture offset = (%g,%g)\n", map.u_offset, map.v_offset);
  print_text("\t\t\tReflection coefficient = %g\n", map.reflection);
  print_rotation(map.rotation);
}

// Unlike the chrome, cube and sphere listings, this one goes on when the map is off. Only the file
// name depends on something, namely on whether there is an image.
void print_reflect_map(const ReflectMapSettings &map) {
  print_text("\t\tPlaner reflectance map is %s\n", on_off(map.enabled));
  print_text("\t\t\tType = %s\n", map.automatic ? "automatic" : "image file");
  print_named_word("\t\t\tSampling method = ", map.mapping.sampling);
  print_text("\n\t\t\tReflection coefficient = %g\n", map.reflection);
  if (!map.mapping.image) return;
  print_text("\t\t\tTexture image filename = %s\n", map.mapping.image->file_name.c_str());
}

void print_outline(const RenderModel::Outline &outline) {
  print_text("\t\t\tPolygon outline/fill post-processor.\n");
  print_text("\t\t\t\tOutline width = %g.\n", outline.width);
  print_named_colour("\t\t\t\tOutline colour = ", outline.colour);
  print_named_word("\t\t\t\tMode: ", outline.mode);
  print_text("\n");
  // An area of zero gets no line, so a listing without "Delta area" means 0.
  if (outline.min_interior_area != 0) {
    print_text("\t\t\t\tDelta area = %g.\n", outline.min_interior_area);
  }
}

// Both colours are listed whether or not their faces are on. A face that is off has no line, so
// the absence of "Back face enabled" is what tells that it is off.
void print_extrude(const RenderModel::Extrude &extrude) {
  print_text("\t\t\tPolygon extrude post-processor.\n");
  print_text("\t\t\t\tDepth of extrusion = %g.\n", extrude.depth);
  print_named_colour("\t\t\t\tSide face colour = ", extrude.side_colour);
  print_named_colour("\t\t\t\tBack face colour = ", extrude.back_colour);
  if (extrude.front_face) print_text("\t\t\t\tFront face enabled.\n");
  if (extrude.side_faces) print_text("\t\t\t\tSide face enabled.\n");
  if (extrude.back_face) print_text("\t\t\t\tBack face enabled.\n");
  if (!extrude.use_vanishing_point) return;
  const QvPoint &p = extrude.vanishing_point;
  print_text("\t\t\t\tVanishing point is (%g %g %g %g).\n", p.x, p.y, p.z, p.w);
}

// The three arrays are indexed in the order X, Y, Z. Position and colour are listed for all three
// planes, including those whose flag in the mask is 0.
void print_fake_shadow(const RenderModel::FakeShadow &shadow) {
  const bool *enabled = shadow.plane_enabled;
  const float *position = shadow.plane_position;
  print_text("\t\t\tFake shadow post-processor.\n");
  print_text("\t\t\t\tX, Y, Z shadow plane enable mask = %d %d %d\n", enabled[0], enabled[1],
             enabled[2]);
  print_text("\t\t\t\tX, Y, Z plane positions = %g %g %g\n", position[0], position[1], position[2]);
  print_text("\t\t\t\tColour scale = %g\n", shadow.colour_scale);
  print_named_colour("\t\t\t\tX plane shadow colour = ", shadow.plane_colour[0]);
  print_named_colour("\t\t\t\tY plane shadow colour = ", shadow.plane_colour[1]);
  print_named_colour("\t\t\t\tZ plane shadow colour = ", shadow.plane_colour[2]);
}

void print_render_models(const RenderModel &models) {
  // Bound by position, so the names must follow the order of the members in RenderModel. A member
  // added there has to be added here too, or this no longer compiles.
  const auto &[zbuffer_outline, outline, extrude, fake_shadow] = models;
  const bool any =
      zbuffer_outline.enabled || outline.enabled || extrude.enabled || fake_shadow.enabled;
  // With a model switched on, the text ends after the colon and the blocks of the enabled models
  // follow; otherwise "none." completes it.
  print_text("\t\tSpecial rendering models enabled: %s\n", any ? "" : "none.");
  if (zbuffer_outline.enabled) {
    print_text("\t\t\tZbuffer polygon outliner.\n");
    print_named_colour("\t\t\t\tOutline colour = ", zbuffer_outline.colour);
  }
  if (outline.enabled) print_outline(outline);
  if (extrude.enabled) print_extrude(extrude);
  if (fake_shadow.enabled) print_fake_shadow(fake_shadow);
}

// The word of the override leaves the line open, and each of the two branches completes it, so
// both texts begin with a full stop.
void print_solarize(const SurfaceSettings &s) {
  print_named_word("\t\tSolarize override option is: ", s.solarize_override);
  if (!s.colour_map) {
    print_text(". No colour map selected.\n");
    return;
  }
  print_text(". Colour map name = %s\n", s.colour_map->name.c_str());
  print_named_word("\t\t\tInterpolation type is ", s.colour_map->interpolation);
  print_text("\n");
}

// Prints the whole listing of one surface, from its own values through the optional blocks to the
// texture layers.
void print_surface(const Surface &s) {
  print_text("\tName: \"%s\"\n", s.name.c_str());
  print_text("\t\tNumber of instances/objects pointing at surface = %d\n", s.users);
  print_named_colour("\t\tColour ", s.colour);
  print_text("\t\tBDF save flag is %s\n", on_off(s.bdf_save));
  print_text("\t\t'Pass To Children' flag is %s\n", on_off(s.pass_to_children));
  print_switched_colour("Ambient surface", s.use_ambient_colour, s.ambient_colour);
  print_switched_colour("Luminous surface", s.use_luminous_colour, s.luminous_colour);
  print_text("\t\tOpacity values:\n");
  print_text("\t\t\tFace opacity = %g\n", s.face_opacity);
  print_text("\t\t\tReflect opacity = %g\n", s.reflect_opacity);
  print_text("\t\t\tEdge opacity = %g\n", s.edge_opacity);
  print_text("\t\t\tEdge opacity exponent = %g\n", s.edge_exponent);
  print_text("\t\t\tEdge opacity enable is %s\n", on_off(s.edge_enabled));
  print_switched_colour("Specular highlight", s.use_specular_colour, s.specular_colour);
  print_shading(s);
  // These five blocks are listed only if the surface has them. A missing one leaves no trace,
  // while one that is present but switched off still reports that state through its own printer.
  if (s.chrome) print_chrome(*s.chrome);
  if (s.cubical_map) print_cube(*s.cubical_map);
  if (s.spherical_map) print_sphere(*s.spherical_map);
  if (s.reflect_map) print_reflect_map(*s.reflect_map);
  if (s.render_model) print_render_models(*s.render_model);
  print_named_word("\t\tShading level override is: ", s.shading_override);
  // The leading line break ends the line of the shading override.
  print_text("\n\t\tShadow catcher flag is %s\n", on_off(s.shadow_catcher));
  print_solarize(s);
  print_layers(s.layers);
}

}  // namespace

// Lists the name alone, not the settings that print_surface shows. The surface is read without a
// test, so the switch must refer to one.
void SurfaceSwitch::list() const {
  print_text("\t\tSurface:\n\t\t\tName = \"%s\"\n", surface->name.c_str());
}

// A null name lists all surfaces of the scene in the order of its list. Any other name, even an
// empty one, is looked up, and if that finds nothing no listing is printed.
void list_surfaces(const char *name) {
  if (name) {
    if (const Surface *surface = find_surface_or_report(name)) print_surface(*surface);
    return;
  }
  print_text("\nCurrently defined surfaces:\n\n");
  for (const Surface &surface : g_scene->surfaces) print_surface(surface);
}

}  // namespace qv
