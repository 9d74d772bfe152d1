/*
 * Registers an output driver whose callbacks collect what the renderer sends in the one current
 * Screen, and wraps library calls in short builders for surfaces, objects, meshes and instances.
 * The callbacks reach the Screen through g_screen, which the constructor sets and the destructor
 * clears. Opening the driver drops the previous results; the picture is then allocated when the
 * first row or pixel arrives.
 */
#include "screen.h"

namespace {

Screen *g_screen;
// Set by take_pen and used by the take_pixels callback, so the colour has to arrive before the
// pixels it is meant for.
QvRgba g_pen;

QdShort open_screen(QvRenderState *) {
  g_screen->picture = {};
  g_screen->rows.clear();
  g_screen->single_pixels = 0;
  g_screen->is_open = true;
  return 0;
}

QdShort close_screen(QvRenderState *) {
  // The destructor does not unregister the driver, so this can be called when there is no Screen
  // any more.
  if (g_screen) g_screen->is_open = false;
  return 0;
}

// Allocates the picture on first use, with the resolution of the render state, and answers the
// start of a row. In a picture 10 wide, row 2 starts at pixel 20; a row past the end makes at()
// throw.
QvRgba *row_of_picture(const QvRenderState *state, int row) {
  Picture &picture = g_screen->picture;
  if (picture.pixels.empty()) {
    const int width = state->x_resolution, height = state->y_resolution;
    picture = {width, height, std::vector<QvRgba>(static_cast<size_t>(width) * height)};
  }
  return &picture.pixels.at(static_cast<size_t>(row) * picture.width);
}

QdShort take_row(QvRenderState *state, const QvScanlineInfo *line) {
  EXPECT_TRUE(g_screen->rows.insert(line->row).second) << "row " << line->row << " came twice";
  QvRgba *const out = row_of_picture(state, line->row) + line->first_x;
  for (int x = 0; x < line->count; ++x) {
    // A constant line carries one colour and one alpha for its whole length, so only element 0 is
    // read.
    const QdColor &c = line->colour_line[line->constant ? 0 : x];
    out[x] = {c.r, c.g, c.b, line->alpha_line[line->constant ? 0 : x]};
  }
  return 0;
}

QdShort take_pen(QvRenderState *, const QdColor *colour, QdFloat alpha) {
  g_pen = {colour->r, colour->g, colour->b, alpha};
  return 0;
}

QdShort take_pixels(QvRenderState *state, QdInt x, QdInt row, QdInt count, QdInt) {
  // Such pixels are counted here but their row is not entered in rows, which lets a test tell the
  // two ways of delivery apart.
  g_screen->single_pixels += count;
  std::fill_n(row_of_picture(state, row) + x, count, g_pen);
  return 0;
}

}  // namespace

Screen::Screen(int width, int height) {
  // Comes before the registration because the callbacks dereference it.
  g_screen = this;
  Qv_Output_Driver("screen", qk_userdefined, "rows", qk_od_fn_initialize, open_screen,
                   qk_od_fn_close, close_screen, qk_od_fn_outputscanline, take_row, CMDEND);
  Qv_Option(qk_quiet, qk_enabled, qk_on, CMDEND);
  resize(width, height);
}

Screen::~Screen() {
  g_screen = nullptr;
}

void Screen::resize(int width, int height) {
  const QdInt size[] = {width, height};
  Qv_Option(qk_resolution, size, CMDEND);
}

void Screen::take_pixels() {
  // Registers under the same name again, now with callbacks for pen and pixels. The leading ::
  // picks the free function, which this member's name would otherwise hide.
  Qv_Output_Driver("screen", qk_userdefined, "rows and pixels", qk_od_fn_initialize, open_screen,
                   qk_od_fn_close, close_screen, qk_od_fn_outputscanline, take_row,
                   qk_od_fn_setpixel, ::take_pixels, qk_od_fn_setforegroundcolor, take_pen, CMDEND);
}

const Picture &Screen::render(QdToken method) {
  // Without this, a render that delivers nothing would answer the previous picture. The reference
  // that is returned shows the next render's result once there is one.
  picture = {};
  // The option is not set back, so a method given once also holds for later renders without one.
  if (method) Qv_Option(qk_renderlevel, method, CMDEND);
  Qv_Render(CMDEND);
  return picture;
}

void run_script(const std::string &commands) {
  // The plus turns the lambda into a plain function pointer, which can be passed as a command
  // argument.
  Qv_Script_Command(
      qk_cbptr, +[](const QvScriptCallbackInfo *, QdInt *) {}, CMDEND);
  EXPECT_EQ(Qv_Script_Command(qk_execute, commands.c_str(), CMDEND) & 0xff, QV_SCRIPT_DONE)
      << commands;
}

void add_glowing_surface(const std::string &name, const QdColor &colour, float opacity) {
  // The temporaries behind by() live until the whole call has returned, which is as long as the
  // command needs them.
  Qv_Surface(name.c_str(), qk_color, qk_rgb, &colour, CMDSEP, qk_opacity, qk_facecoeff, &opacity,
             CMDSEP, qk_shadingcoeffs, qk_luminous, by(1.0f), qk_ambient, by(0.0f), qk_diffuse,
             by(0.0f), qk_specular, by(0.0f), CMDEND);
}

void define_object(const std::string &name, const std::function<void()> &add_primitives) {
  Qv_Object_Define(name.c_str(), CMDEND);
  add_primitives();
  Qv_Object_End(CMDEND);
}

void add_polygon(const std::vector<QdVector> &corners) {
  Qv_Polygon_Begin(CMDEND);
  for (const QdVector &corner : corners) Qv_Polygon_Data(qk_vertex, &corner, CMDEND);
  Qv_Polygon_End(CMDEND);
}

void add_mesh(const std::vector<QdVector> &corners,
              const std::vector<std::vector<QdInt>> &polygons) {
  // The polygons are flattened: {1, 2, 3} and {1, 3, 4} become sizes 3, 3 and indices 1, 2, 3, 1,
  // 3, 4. A -999 before a hole counts towards the size of its polygon.
  std::vector<QdInt> sizes, indices;
  for (const std::vector<QdInt> &polygon : polygons) {
    sizes.push_back(static_cast<QdInt>(polygon.size()));
    indices.insert(indices.end(), polygon.begin(), polygon.end());
  }
  Qv_Primitive(qk_indexedpolygons, qk_numpolygons, by(static_cast<QdInt>(sizes.size())), CMDSEP,
               qk_verticesperpoly, sizes.data(), CMDSEP, qk_vertex,
               by(static_cast<QdInt>(corners.size())), corners.data(), indices.data(), CMDEND);
}

void place(const std::string &object, const std::string &name, const std::string &surface,
           const QdVector &where) {
  Qv_Add_Instance(qk_instance, name.c_str(), qk_object, object.c_str(), CMDEND);
  Qv_Transform(qk_instance, name.c_str(), qk_postmultiply, qk_translate, &where, CMDEND);
  if (!surface.empty()) {
    Qv_Surfacelink(qk_surface, surface.c_str(), qk_instance, name.c_str(), CMDEND);
  }
  Qv_Attach(qk_instance, name.c_str(), qk_instance, "world", CMDEND);
}
