/* Draws an exported scene from the front, a pixel for each unit from (-10, -10) to (20, 20), and
 * prints the colours at some of them. */
#include <GL/osmesa.h>
#include <stdio.h>

#include "s.c"

int main(void) {
  static unsigned char image[30][30][4];
  static const int places[][2] = {{0, 0}, {3, 3}, {-3, 0}, {10, 0}, {16, 0}, {13, 0}};
  OSMesaContext context = OSMesaCreateContextExt(OSMESA_RGBA, 16, 0, 0, NULL);
  if (!OSMesaMakeCurrent(context, image, GL_UNSIGNED_BYTE, 30, 30)) return 1;
  glEnable(GL_DEPTH_TEST);
  glClear(GL_DEPTH_BUFFER_BIT);
  glOrtho(-10, 20, -10, 20, -10, 10);
  frame();
  _3_crates__left();
  glFinish();
  for (int i = 0; i < 6; ++i) {
    const unsigned char *pixel = image[places[i][1] + 10][places[i][0] + 10];
    printf("%d %d %d\n", pixel[0], pixel[1], pixel[2]);
  }
  return glGetError();
}
