/* The least host program: renders a ball into ball.tga. */
#include <quivex/quivex.h>

int main(void) {
  const QdFloat radius = 2;
  Qv_Initialize(NULL, NULL);
  Qv_Object_Define("ball", CMDEND);
  Qv_Primitive(qk_sphere, qk_radius, &radius, CMDEND);
  Qv_Object_End(CMDEND);
  Qv_Add_Instance(qk_instance, "my ball", qk_object, "ball", CMDEND);
  Qv_Attach(qk_instance, "my ball", qk_instance, "world", CMDEND);
  Qv_Output_Driver("file", qk_file, qk_targa, CMDSEP, qk_filename, "ball.tga", CMDSEP, qk_enabled,
                   qk_on, CMDEND);
  Qv_Render(CMDEND);
  return 0;
}
