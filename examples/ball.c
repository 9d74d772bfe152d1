/* The least host program: renders a ball into ball.tga. */
#include <quivex/quivex.h>

/* Renders one sphere in the order that a scene needs: options, a master object, an instance of it
   below "world", then light, camera, output file and the render itself. Values are passed by
   address, so they stand in variables that live through the calls. */
int main(void) {
  const QdFloat radius = 3, window[] = {8, 6};
  const QdInt half_turn = 32, resolution[] = {640, 480};
  const QdVector sunwards = {-1, 2, 2};

  Qv_Initialize(NULL, NULL);
  Qv_Option(qk_quiet, qk_enabled, qk_on, CMDSEP, qk_resolution, resolution, CMDSEP, qk_confirm,
            qk_overwrites, qk_enabled, qk_off, CMDEND);

  Qv_Object_Define("ball", CMDEND);
  Qv_Primitive(qk_sphere, qk_radius, &radius, CMDSEP, qk_usubdiv, &half_turn, CMDSEP, qk_vsubdiv,
               &half_turn, CMDEND);
  Qv_Object_End(CMDEND);
  Qv_Add_Instance(qk_instance, "my ball", qk_object, "ball", CMDEND);
  Qv_Attach(qk_instance, "my ball", qk_instance, "world", CMDEND);

  Qv_Light("sun", qk_model, qk_direction, CMDSEP, qk_shinedir, &sunwards, CMDEND);
  Qv_Camera("default", qk_window, window, CMDEND);
  Qv_Output_Driver("file", qk_file, qk_targa, CMDSEP, qk_filename, "ball.tga", CMDEND);
  Qv_Render(CMDEND);
  return 0;
}
