// Renders one example of every primitive kind, in a textured room with mirrors, into a TARGA file:
// gallery [data folder] [picture]
#include <quivex/quivex.h>

#include <cmath>
#include <cstdio>
#include <functional>
#include <string>

#include "lend_threads.h"
#include "teapot.h"

// Commands take their values by address; a temporary lives until the call is over.
template <class T>
const T *at(const T &value) {
  // T comes from the argument alone, and a variadic command can't convert it. A length therefore
  // has to be written 2.0f: a plain 2 would hand over the address of an int.
  return &value;
}

/// Defines an object and shows it in the next place of the grid.
static void show(const char *name, float scale, const std::function<void()> &add_primitive) {
  // Kept between calls, so the order of the calls in main decides where each object stands.
  static int place = 0;
  // What add_primitive adds goes into the object that is open between these two calls. The one
  // name then serves for the object, its instance and its surface, so it must be unique among the
  // shows.
  Qv_Object_Define(name, CMDEND);
  add_primitive();
  Qv_Object_End(CMDEND);

  // Rows of four: the fifth object, place 4, gets column 0 and row 1, and so stands at x = -4.8, z
  // = 0.
  const int column = place % 4, row = place / 4;
  ++place;
  Qv_Add_Instance(qk_instance, name, qk_object, name, CMDEND);
  // Scaling comes before the move, so the grid distances stay unscaled. The other way round, the
  // teapot's x of -4.8 would shrink to -2.88.
  Qv_Transform(qk_instance, name, qk_postmultiply, qk_scale, at(QdVector{scale, scale, scale}),
               CMDEND);
  Qv_Transform(qk_instance, name, qk_postmultiply, qk_translate,
               at(QdVector{3.2f * column - 4.8f, 0, 3.4f * row - 3.4f}), CMDEND);
  // The counter has already moved on, so the first object uses 1: red is about 0.91 and blue 0.38.
  // Both stay within 0.15 and 0.95 for any place.
  const QdColor colour = {0.55f + 0.4f * std::sin(2.0f * place), 0.6f,
                          0.55f + 0.4f * std::cos(2.0f * place)};
  Qv_Surface(name, qk_color, qk_rgb, &colour, CMDSEP, qk_shadingcoeffs, qk_diffuse, at(0.8f),
             CMDEND);
  Qv_Surfacelink(qk_surface, name, qk_instance, name, CMDEND);
  Qv_Attach(qk_instance, name, qk_instance, "world", CMDEND);
}

static void add_polygon() {
  Qv_Polygon_Begin(CMDEND);
  for (int i = 0; i < 7; ++i) {
    // A seventh of a full turn in radians; it has to change together with the number of corners.
    const float angle = 0.8976f * i;
    Qv_Polygon_Data(qk_vertex, at(QdVector{std::cos(angle), 1 + std::sin(angle), 0}), CMDEND);
  }
  Qv_Polygon_End(CMDEND);
}

/// A square frame: -999 stands between an outline and its hole.
static void add_frame() {
  // The outline runs anticlockwise seen from +z, the hole clockwise.
  const QdVector corners[] = {{-1, 0, 0},       {1, 0, 0},        {1, 2, 0},       {-1, 2, 0},
                              {-0.5f, 0.5f, 0}, {-0.5f, 1.5f, 0}, {0.5f, 1.5f, 0}, {0.5f, 0.5f, 0}};
  // Indices count from 1. The marker is an entry too, so the single polygon below has 9 entries
  // for its 8 vertices.
  const QdInt indices[] = {1, 2, 3, 4, -999, 5, 6, 7, 8};
  Qv_Primitive(qk_indexedpolygons, qk_numpolygons, at(1), CMDSEP, qk_verticesperpoly, at(9), CMDSEP,
               qk_vertex, at(8), corners, indices, CMDEND);
}

/// A quarter of a tube: a rational quarter circle along u, straight along v.
static void add_nurb_patch() {
  // The cosine of 45 degrees, as weight of the middle point, makes the curve a true circle:
  // halfway along, x and z are both 0.7071.
  const float w = std::sqrt(0.5f);
  // u runs fastest: three points at height 0, then three at height 2. The weights follow the same
  // order.
  const QdVector points[] = {{1, 0, 0}, {1, 0, 1}, {0, 0, 1}, {1, 2, 0}, {1, 2, 1}, {0, 2, 1}};
  const QdFloat weights[] = {1, w, 1, 1, w, 1};
  // Each direction needs as many knots as points plus order: 3 + 3 along u, 2 + 2 along v.
  const QdFloat u_knots[] = {0, 0, 0, 1, 1, 1}, v_knots[] = {0, 0, 1, 1};
  Qv_Primitive(qk_nurbpatch, qk_numuctrlpnts, at(3), CMDSEP, qk_numvctrlpnts, at(2), CMDSEP,
               qk_uorder, at(3), CMDSEP, qk_vorder, at(2), CMDSEP, qk_uknots, u_knots, CMDSEP,
               qk_vknots, v_knots, CMDSEP, qk_vertices, points, CMDSEP, qk_weights, weights,
               CMDEND);
}

/// A floor and a wall with images, which come with the library. The polish of the floor is a map
/// that is rendered beforehand.
static void add_room() {
  Qv_Texture("parquet", qk_image, qk_textureimage, qk_jpeg, "parquet.jpg", CMDEND);
  Qv_Texture("bricks", qk_image, qk_textureimage, qk_jpeg, "bricks.jpg", CMDEND);
  const QdFloat repeat = 0.2f, shine = 0.25f, diffuse = 0.7f, specular = 0;
  Qv_Surface("boards", qk_texture, "wood", qk_texturelink, "parquet", qk_uscale, &repeat, qk_vscale,
             &repeat, CMDSEP, qk_reflectmap, qk_enabled, qk_on, qk_automatic, qk_enabled, qk_on,
             qk_reflectcoeff, &shine, CMDSEP, qk_shadingcoeffs, qk_diffuse, &diffuse, qk_specular,
             &specular, CMDEND);
  Qv_Surface("masonry", qk_texture, "stones", qk_texturelink, "bricks", qk_uscale, &repeat,
             qk_vscale, &repeat, CMDSEP, qk_shadingcoeffs, qk_diffuse, &diffuse, qk_specular,
             &specular, CMDEND);
  // The floor lies just below height 0, where the teapot, frame and patch have their lowest
  // points, so that it doesn't coincide with them. The wall, 20 high around 9.99, starts at the
  // same -0.01, and the floor reaches from z = -8 to 12, past the wall at -6.
  const struct {
    const char *name, *surface;
    QdToken up_axis;
    QdVector centre;
  } kSides[] = {{"floor", "boards", qk_yaxis, {0, -0.01f, 2}},
                {"wall", "masonry", qk_zaxis, {0, 9.99f, -6}}};
  const QdFloat size = 20;
  for (const auto &[name, surface, up_axis, centre] : kSides) {
    Qv_Object_Define(name, CMDEND);
    Qv_Primitive(qk_rectangle, qk_width, &size, CMDSEP, qk_length, &size, CMDSEP, qk_upaxis,
                 up_axis, CMDSEP, qk_centervertex, &centre, CMDEND);
    Qv_Object_End(CMDEND);
    Qv_Add_Instance(qk_instance, name, qk_object, name, CMDEND);
    Qv_Surfacelink(qk_surface, surface, qk_instance, name, CMDEND);
    Qv_Attach(qk_instance, name, qk_instance, "world", CMDEND);
  }
}

/// Lets one thing reflect the others, and another one look like marble.
static void finish_surfaces() {
  // With so little diffuse light, against the 0.8 that show() gave, the reflection dominates.
  const QdFloat diffuse = 0.1f, shine = 0.85f;
  const QdInt resolution = 256;
  // This name and "teapot" below must match those passed to show(), which makes the surfaces.
  Qv_Surface("sphere", qk_cubicalenvmap, qk_enabled, qk_on, qk_automatic, qk_enabled, qk_on,
             qk_reflectcoeff, &shine, CMDSEP, qk_shadingcoeffs, qk_diffuse, &diffuse, CMDEND);
  Qv_Option(qk_autocubenvmap, qk_imageresolution, &resolution, CMDEND);
  Qv_Texture("marble", qk_procedural, qk_name, "marble2", CMDSEP, qk_colormap, qk_filename,
             "marble.cmp", CMDEND);
  Qv_Surface("teapot", qk_texture, "veins", qk_texturelink, "marble", CMDEND);
}

int main(int argc, char **argv) {
  const char *picture = argc > 2 ? argv[2] : "gallery.tga";
  Qv_Initialize(argc > 1 ? argv[1] : nullptr, nullptr);
  lend_threads();
  // The lambdas capture this by reference, which holds because show() calls them before it
  // returns.
  const QdInt many = 40;

  show("teapot", 0.6f, add_teapot);
  show("polygon", 1, add_polygon);
  show("mesh", 1, add_frame);
  show("nurb patch", 1, add_nurb_patch);
  show("sphere", 1, [&] {
    Qv_Primitive(qk_sphere, qk_centervertex, at(QdVector{0, 1, 0}), CMDSEP, qk_usubdiv, &many,
                 CMDSEP, qk_vsubdiv, &many, CMDEND);
  });
  show("cone", 1,
       [&] { Qv_Primitive(qk_cone, qk_length, at(2.0f), CMDSEP, qk_subdiv, &many, CMDEND); });
  show("cylinder", 1, [&] {
    Qv_Primitive(qk_cylinder, qk_length, at(2.0f), CMDSEP, qk_capped, qk_enabled, qk_on, CMDSEP,
                 qk_subdiv, &many, CMDEND);
  });
  show("toroid", 0.7f, [&] {
    Qv_Primitive(qk_superquadric, qk_model, qk_toroid, CMDSEP, qk_toroidradius, at(2.0f), CMDSEP,
                 qk_usubdiv, &many, CMDSEP, qk_vsubdiv, &many, CMDEND);
  });
  show("box", 1.5f, [] { Qv_Primitive(qk_box, CMDEND); });
  show("prism", 1.5f, [] { Qv_Primitive(qk_prism, CMDEND); });
  show("disc", 1,
       [&] { Qv_Primitive(qk_disc, qk_innerradius, at(0.4f), CMDSEP, qk_subdiv, &many, CMDEND); });
  // Exponents well below 1 square the shape off into a box with rounded edges.
  show("ellipsoid", 1, [&] {
    Qv_Primitive(qk_superquadric, qk_e1, at(0.3f), CMDSEP, qk_e2, at(0.3f), CMDSEP, qk_usubdiv,
                 &many, CMDSEP, qk_vsubdiv, &many, CMDEND);
  });

  add_room();
  // Has to follow the shows, whose surfaces for the sphere and the teapot it changes.
  finish_surfaces();

  Qv_Light("sun", qk_model, qk_direction, CMDSEP, qk_shinedir, at(QdVector{-3, 6, 5}), CMDEND);
  // The window has the same 4:3 shape as the resolution; change both together to keep the
  // proportions.
  const QdFloat window[] = {8, 6};
  const QdInt resolution[] = {800, 600}, oversample[] = {3, 3};
  Qv_Camera("default", qk_lookfrom, at(QdVector{2, 10, 15}), CMDSEP, qk_lookat,
            at(QdVector{0, 0.4f, 0.6f}), CMDSEP, qk_focallength, at(10.0f), CMDSEP, qk_window,
            window, CMDEND);
  // Both confirmations are off, so that an existing picture is replaced and the automatic maps of
  // floor and sphere are made without a question.
  Qv_Option(qk_quiet, qk_enabled, qk_on, CMDSEP, qk_resolution, resolution, CMDSEP, qk_antialias,
            qk_enabled, qk_on, qk_oversample, oversample, CMDSEP, qk_confirm, qk_overwrites,
            qk_enabled, qk_off, CMDSEP, qk_confirm, qk_autoreflectmaps, qk_enabled, qk_off, CMDEND);
  Qv_Output_Driver("picture", qk_file, qk_targa, CMDSEP, qk_filename, picture, CMDSEP, qk_enabled,
                   qk_on, CMDEND);
  Qv_Render(CMDEND);
  const QvLastError *error;
  Qv_Inquire_Last_Error(&error);
  // A null label means no error. Warnings, severity 3, still count as success.
  if (error->label && error->severity >= 4) return 1;
  std::printf("Rendered every kind of primitive into %s\n", picture);
}
