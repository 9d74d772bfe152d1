// Renders a still life into a TARGA file: demo [data folder] [picture]
#include <quivex/quivex.h>

#include <cstdio>
#include <string>

#include "lend_threads.h"

// Commands take their values by address; a temporary lives until the call is over.
template <class T>
const T *at(const T &value) {
  return &value;
}

// The caller chooses colour, opacity and highlight; the rest is the same for all surfaces. Only
// addresses are passed, and nothing converts what they point to, so the type of each literal
// counts: at(60) hands over an int, at(0.35f) a float.
static void surface(const char *name, QdColor colour, float opacity, float specular) {
  Qv_Surface(name, qk_color, qk_rgb, &colour, CMDSEP, qk_opacity, qk_facecoeff, &opacity, CMDSEP,
             qk_shadingcoeffs, qk_ambient, at(0.35f), qk_diffuse, at(0.75f), qk_specular, &specular,
             CMDSEP, qk_model, qk_phong, qk_shininess, at(60), CMDEND);
}

// Places an instance of a master object below another instance.
static void place(const char *object, const char *name, const char *parent, QdVector where,
                  const char *surface) {
  Qv_Add_Instance(qk_instance, name, qk_object, object, CMDEND);
  Qv_Transform(qk_instance, name, qk_postmultiply, qk_translate, &where, CMDEND);
  // The surface is named, not made here, so it must have been defined before.
  Qv_Surfacelink(qk_surface, surface, qk_instance, name, CMDEND);
  Qv_Attach(qk_instance, name, qk_instance, parent, CMDEND);
}

// What is called between Qv_Object_Define and Qv_Object_End becomes part of that object. Nothing
// is seen of it until place makes an instance.
static void define_objects() {
  Qv_Object_Define("ground", CMDEND);
  Qv_Primitive(qk_rectangle, qk_width, at(400.0f), CMDSEP, qk_length, at(400.0f), CMDEND);
  Qv_Object_End(CMDEND);

  Qv_Object_Define("ball", CMDEND);
  Qv_Primitive(qk_sphere, qk_radius, at(1.0f), CMDSEP, qk_usubdiv, at(48), CMDSEP, qk_vsubdiv,
               at(32), CMDEND);
  Qv_Object_End(CMDEND);

  Qv_Object_Define("block", CMDEND);
  Qv_Primitive(qk_box, qk_width, at(2.0f), CMDSEP, qk_height, at(1.0f), CMDSEP, qk_length, at(2.0f),
               CMDEND);
  Qv_Object_End(CMDEND);

  Qv_Object_Define("column", CMDEND);
  Qv_Primitive(qk_cylinder, qk_baseradius, at(0.6f), CMDSEP, qk_apexradius, at(0.5f), CMDSEP,
               qk_length, at(3.0f), CMDSEP, qk_capped, qk_enabled, qk_on, CMDSEP, qk_subdiv, at(40),
               CMDEND);
  Qv_Object_End(CMDEND);

  Qv_Object_Define("roof", CMDEND);
  Qv_Primitive(qk_cone, qk_baseradius, at(1.2f), CMDSEP, qk_length, at(1.4f), CMDSEP, qk_subdiv,
               at(40), CMDEND);
  Qv_Object_End(CMDEND);
}

// Surfaces and objects come first, because place refers to them by name.
static void build_scene() {
  surface("sand", {0.80f, 0.72f, 0.58f}, 1, 0);
  surface("stone", {0.62f, 0.66f, 0.70f}, 1, 0.2f);
  surface("copper", {0.85f, 0.42f, 0.25f}, 1, 0.8f);
  surface("glass", {0.45f, 0.75f, 0.90f}, 0.35f, 0.9f);
  define_objects();
  place("ground", "floor", "world", {0, 0, 0}, "sand");
  Qv_Instance("floor", qk_castsshadows, qk_enabled, qk_off, CMDEND);

  // A tower is an empty instance that carries its parts; turning it turns them all.
  for (int i = 0; i < 5; ++i) {
    // The number keeps the names of the five towers and their parts apart, as instances are found
    // by name.
    const std::string tower = "tower" + std::to_string(i);
    Qv_Add_Empty_Node(qk_instance, tower.c_str(), CMDEND);
    Qv_Attach(qk_instance, tower.c_str(), qk_instance, "world", CMDEND);
    // The parts are stacked in the tower's own space: the block of height 1 reaches from 0 to 1,
    // the column of length 3 from there to 4, where the roof begins. A ball of radius 1 at 4.9
    // reaches down to 3.9 and so sinks a little into the column.
    place("block", (tower + " foot").c_str(), tower.c_str(), {0, 0.5f, 0}, "stone");
    place("column", (tower + " shaft").c_str(), tower.c_str(), {0, 1, 0}, "stone");
    // Towers 0, 2 and 4 get a roof, 1 and 3 a ball.
    if (i % 2 == 0) {
      place("roof", (tower + " top").c_str(), tower.c_str(), {0, 4, 0}, "copper");
    } else {
      place("ball", (tower + " top").c_str(), tower.c_str(), {0, 4.9f, 0}, "copper");
    }
    // First out by 6, then round the y axis by 72 degrees for each tower, which spreads the five
    // evenly over a circle. With the two steps exchanged, all would stand on the same spot, each
    // only turned about itself.
    Qv_Transform(qk_instance, tower.c_str(), qk_postmultiply, qk_translate, at(QdVector{0, 0, -6}),
                 CMDEND);
    Qv_Transform(qk_instance, tower.c_str(), qk_postmultiply, qk_rotate, qk_yaxis, at(72.0f * i),
                 CMDEND);
  }
  place("ball", "bubble", "world", {0, 2, 0}, "glass");
  // The scaling is put before the translation that place has made, so the centre stays at height
  // 2. With its radius now 2, the ball just touches the floor. Put after it, the centre would move
  // up to 4.
  Qv_Transform(qk_instance, "bubble", qk_premultiply, qk_scale, at(QdVector{2, 2, 2}), CMDEND);
  // Glass lets the light through.
  Qv_Instance("bubble", qk_castsshadows, qk_enabled, qk_off, CMDSEP, qk_shadowed, qk_enabled,
              qk_off, CMDEND);
  // Fits inside the glass: its farthest corners are about 1.92 from the centre of the bubble,
  // whose radius is 2.
  place("block", "core", "world", {0, 1.2f, 0}, "copper");
}

static void light_scene() {
  Qv_Light("sun", qk_model, qk_direction, CMDSEP, qk_shinedir, at(QdVector{-3, 5, 4}), CMDSEP,
           qk_intensity, at(0.7f), CMDEND);
  Qv_Light("lamp", qk_model, qk_point, CMDSEP, qk_shinefrom, at(QdVector{8, 6, 8}), CMDSEP,
           qk_color, qk_rgb, at(QdColor{1, 0.85f, 0.6f}), CMDSEP, qk_intensity, at(0.4f), CMDEND);
  // Hangs straight above the middle and points down at the bubble.
  Qv_Light("spot", qk_model, qk_spot, CMDSEP, qk_shinefrom, at(QdVector{0, 14, 0}), CMDSEP,
           qk_shineat, at(QdVector{0, 0, 0}), CMDSEP, qk_cutoff, at(22.0f), CMDSEP, qk_delta,
           at(4.0f), CMDSEP, qk_intensity, at(0.6f), CMDEND);
  // A second call with the same name adds to a light that exists, so this follows the three above.
  for (const char *light : {"sun", "lamp", "spot"}) {
    Qv_Light(light, qk_shadowmap, "default", qk_enabled, qk_on, CMDEND);
  }

  // A blue sky, pale at the horizon.
  Qv_Background(qk_colorscheme, qk_gradient, qk_color1, qk_rgb, at(QdColor{0.30f, 0.50f, 0.80f}),
                qk_color2, qk_rgb, at(QdColor{0.85f, 0.90f, 0.95f}), qk_horizpos, at(0.75f),
                CMDEND);
}

// Both arguments may be left out; the picture then goes to demo.tga in the current folder, and the
// library is given no data folder.
int main(int argc, char **argv) {
  const char *picture = argc > 2 ? argv[2] : "demo.tga";
  Qv_Initialize(argc > 1 ? argv[1] : nullptr, nullptr);
  // After Qv_Initialize and before the render, as in the benchmarks.
  lend_threads();
  build_scene();
  light_scene();

  const QdFloat window[] = {8, 6};
  // The picture has the window's shape, 100 pixels to a unit both ways. Oversampling by 3 and 3
  // makes 9 samples a pixel.
  const QdInt resolution[] = {800, 600}, oversample[] = {3, 3};
  Qv_Camera("default", qk_lookfrom, at(QdVector{7, 5.5f, 19}), CMDSEP, qk_lookat,
            at(QdVector{0, 1.8f, 0}), CMDSEP, qk_focallength, at(10.0f), CMDSEP, qk_window, window,
            CMDEND);
  // Both confirmations are off, so the program runs through without a question, even when the
  // picture exists already.
  Qv_Option(qk_quiet, qk_enabled, qk_on, CMDSEP, qk_resolution, resolution, CMDSEP, qk_antialias,
            qk_enabled, qk_on, qk_oversample, oversample, CMDSEP, qk_confirm, qk_overwrites,
            qk_enabled, qk_off, CMDSEP, qk_confirm, qk_shadowmaps, qk_enabled, qk_off, CMDEND);
  Qv_Output_Driver("picture", qk_file, qk_targa, CMDSEP, qk_filename, picture, CMDSEP, qk_enabled,
                   qk_on, CMDEND);

  QvRenderStatistics statistics;
  Qv_Render(qk_statistics, &statistics, CMDEND);
  const QvLastError *error;
  Qv_Inquire_Last_Error(&error);
  // A label of null means that no error is on record. Anything below severity 4 counts as success,
  // and the line with the number of polygons is printed.
  if (error->label && error->severity >= 4) return 1;
  std::printf("Rendered %.0f polygons into %s\n", statistics.polygons, picture);
}
