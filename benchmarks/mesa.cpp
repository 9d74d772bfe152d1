// The same polygons through Mesa's software renderer, on one thread.
#include <GL/osmesa.h>
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "polygons.h"

namespace {

// What the fixed lighting does at vertices, at every pixel.
constexpr char kVertexShader[] = R"(
varying vec3 normal, point;
void main() {
  normal = gl_NormalMatrix * gl_Normal;
  point = vec3(gl_ModelViewMatrix * gl_Vertex);
  gl_Position = ftransform();
})";
// The numbers 0.3, 0.4, 0.7 and 32 are those of the material in set_up_scene and must change with
// them. Positions are in eye space, where the eye is the origin, so -point leads to it. A normal
// that points away is turned, which lights both sides. Where the lamp does not reach, the
// highlight is dropped as well. A point with full diffuse and highlight gets 1.4, which is cut to
// 1 in the picture.
constexpr char kPixelShader[] = R"(
varying vec3 normal, point;
void main() {
  vec3 n = normalize(normal), eye = normalize(-point);
  vec3 light = normalize(gl_LightSource[0].position.xyz - point);
  if (dot(n, eye) < 0.0) n = -n;
  float diffuse = max(dot(n, light), 0.0);
  float highlight = diffuse > 0.0 ? pow(max(dot(eye, reflect(-light, n)), 0.0), 32.0) : 0.0;
  gl_FragColor = vec4(vec3(0.3 + 0.4 * diffuse + 0.7 * highlight), 1.0);
})";

// The caller names the function's type, and the cast trusts it, so type and name must belong
// together.
template <class Function>
Function function(const char *name) {
  return reinterpret_cast<Function>(OSMesaGetProcAddress(name));
}

// Needs a current context. The program stays in use for all later drawing in it and takes the
// place of the fixed lighting.
void use_pixel_shader() {
  const auto create = function<PFNGLCREATESHADERPROC>("glCreateShader");
  const auto source = function<PFNGLSHADERSOURCEPROC>("glShaderSource");
  const auto compile = function<PFNGLCOMPILESHADERPROC>("glCompileShader");
  const auto attach = function<PFNGLATTACHSHADERPROC>("glAttachShader");
  const GLuint program = function<PFNGLCREATEPROGRAMPROC>("glCreateProgram")();
  const auto add = [&](GLenum kind, const char *text) {
    const GLuint shader = create(kind);
    // Without lengths, the text is read up to its closing zero.
    source(shader, 1, &text, nullptr);
    compile(shader);
    attach(program, shader);
  };
  add(GL_VERTEX_SHADER, kVertexShader);
  add(GL_FRAGMENT_SHADER, kPixelShader);
  function<PFNGLLINKPROGRAMPROC>("glLinkProgram")(program);
  function<PFNGLUSEPROGRAMPROC>("glUseProgram")(program);
}

// Works on the current context, whose matrices must still be the identity, as they are in a new
// one.
void set_up_scene() {
  glViewport(0, 0, kWidth, kHeight);
  glMatrixMode(GL_PROJECTION);
  // Shrinks the window from its distance of 8 to the near plane at 0.1: half the width becomes 8 *
  // 0.1 / 8 / 2 = 0.05, half the height 0.028125.
  constexpr double kHither = 0.1, kScale = kHither / kWindowDistance / 2;
  glFrustum(-kWindowWidth * kScale, kWindowWidth * kScale, -kWindowHeight * kScale,
            kWindowHeight * kScale, kHither, 100000);
  glMatrixMode(GL_MODELVIEW);
  // OpenGL's eye stays at the origin, so the scene moves back by 8 instead.
  glTranslatef(0, 0, -kEyeDistance);

  const float position[] = {kLamp.x, kLamp.y, kLamp.z, 1}, white[] = {1, 1, 1, 1};
  const float ambient[] = {0.3f, 0.3f, 0.3f, 1}, diffuse[] = {0.4f, 0.4f, 0.4f, 1};
  const float specular[] = {0.7f, 0.7f, 0.7f, 1};
  // With white light all around, the material's ambient 0.3 arrives unchanged. The lamp adds none,
  // since its own ambient is black by default.
  glLightModelfv(GL_LIGHT_MODEL_AMBIENT, white);
  glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1);
  // The position is transformed by the matrix of this moment, so the call must follow
  // glTranslatef: (6, 8, 10) becomes (6, 8, 2) before the eye. The fourth number, 1, makes it a
  // point and not a direction.
  glLightfv(GL_LIGHT0, GL_POSITION, position);
  glMaterialfv(GL_FRONT_AND_BACK, GL_AMBIENT, ambient);
  glMaterialfv(GL_FRONT_AND_BACK, GL_DIFFUSE, diffuse);
  glMaterialfv(GL_FRONT_AND_BACK, GL_SPECULAR, specular);
  glMaterialf(GL_FRONT_AND_BACK, GL_SHININESS, 32);
  glEnable(GL_LIGHTING);
  glEnable(GL_LIGHT0);
  glEnable(GL_DEPTH_TEST);
}

// The first two use the fixed lighting at vertices; smooth brings in the shaders.
enum class Shading { flat, gouraud, smooth };

void mesa(benchmark::State &state, Quads (*make)(), Shading shading) {
  // Must be set before the context is made, as llvmpipe reads it when it starts. With 0 it has no
  // threads of its own and draws in the calling one.
  setenv("LP_NUM_THREADS", "0", 1);
  const int attributes[] = {OSMESA_FORMAT, OSMESA_RGBA, OSMESA_DEPTH_BITS, 24, 0};
  const OSMesaContext context = OSMesaCreateContextAttribs(attributes, nullptr);
  // Mesa draws straight into this memory, four bytes a pixel, so it must outlive the context's
  // use.
  std::vector<uint32_t> picture(static_cast<size_t>(kWidth) * kHeight);
  if (!OSMesaMakeCurrent(context, picture.data(), GL_UNSIGNED_BYTE, kWidth, kHeight)) {
    state.SkipWithError("no context");
    return;
  }
  set_up_scene();
  // GL_FLAT gives a whole quadrilateral the colour of one corner, GL_SMOOTH blends those of all
  // four.
  glShadeModel(shading == Shading::flat ? GL_FLAT : GL_SMOOTH);
  if (shading == Shading::smooth) use_pixel_shader();

  const Quads quads = make();
  glEnableClientState(GL_VERTEX_ARRAY);
  glEnableClientState(GL_NORMAL_ARRAY);
  // Only the addresses are kept, so quads must stay alive and unchanged until the last drawing.
  // The arrays also feed gl_Vertex and gl_Normal in the shaders.
  glVertexPointer(3, GL_FLOAT, sizeof(Vertex), &quads[0].position);
  glNormalPointer(GL_FLOAT, sizeof(Vertex), &quads[0].normal);
  for (auto _ : state) {
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glDrawArrays(GL_QUADS, 0, static_cast<GLsizei>(quads.size()));
    // Drawing may be put off, so the clock has to wait until the picture is done.
    glFinish();
  }
  OSMesaDestroyContext(context);
}

BENCHMARK_CAPTURE(mesa, mesh_flat, make_mesh, Shading::flat)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(mesa, mesh_gouraud, make_mesh, Shading::gouraud)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(mesa, mesh_smooth, make_mesh, Shading::smooth)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(mesa, large_flat, make_large, Shading::flat)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(mesa, large_gouraud, make_large, Shading::gouraud)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(mesa, large_smooth, make_large, Shading::smooth)->Unit(benchmark::kMillisecond);

}  // namespace
