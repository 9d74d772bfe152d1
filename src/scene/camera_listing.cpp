// Listings of cameras.
#include "core/output.h"
#include "scene/camera.h"
#include "scene/scene.h"

namespace qv {
namespace {

void print_drt(const Camera_Type::Settings &camera) {
  QV_Printf("\tCurrent 'drtparams' values:");
  if (!camera.drt) {
    QV_Printf(" None currently specified.\n");
    return;
  }
  const QvDrtParams &drt = *camera.drt;
  QV_Printf("\n\t\tSub-pixel window offset # 1 (in pixels) = (%g,%g)\n", drt.subpixel_x,
            drt.subpixel_y);
  QV_Printf("\t\tSub-pixel window offset # 2 (in eye-space on projection plane) = (%g,%g)\n",
            drt.window_x, drt.window_y);
  QV_Printf("\t\tLens world-space offset = (%g,%g)\n", drt.lens_x, drt.lens_y);
  QV_Printf("\t\tFocal distance = %g\n", drt.focal_distance);
  QV_Printf("\t\tCamera fstop = %g\n", drt.fstop);
  QV_Printf("\t\t(Current lens diameter (window distance / fstop) = %g)\n",
            camera.window_distance / drt.fstop);
}

void print_eye(const Camera_Type::Settings &camera) {
  const QdVector &from = camera.look_from, &at = camera.look_at, &up = camera.look_up;
  QV_Printf("\tEye look_from is: (%g %g %g)\n", from.x, from.y, from.z);
  QV_Printf("\tEye look_at is: (%g %g %g)\n", at.x, at.y, at.z);
  QV_Printf("\tEye look_up direction is: (%g %g %g)\n", up.x, up.y, up.z);
}

void print_mirror(const Camera_Type::Settings &camera) {
  if (!camera.invert) {
    QV_Printf("\t'Invert' option is not enabled.\n");
    return;
  }
  const QvCameraInvert &invert = *camera.invert;
  QV_Printf("\t'Invert' option is %s. Current parameters are:\n", on_off(invert.enabled));
  QV_Printf("\t\tOrigin = ");
  print_vector(invert.origin, true);
  QV_Printf("\t\tX axis = ");
  print_vector(invert.x_point, true);
  QV_Printf("\t\tY axis = ");
  print_vector(invert.y_point, true);
  if (const HierarchyNode *carrier = invert.attached_to) {
    QV_Printf("\t\tPlane is attached to ");
    print_token_word(carrier->kind);
    QV_Printf(" \"%s\".\n", carrier->name.c_str());
  }
}

void print_output(const Camera_Type::Settings &camera) {
  if (camera.pixel_aspect_override > 0) {
    QV_Printf("\tPixel aspect ratio override value is %g\n", camera.pixel_aspect_override);
  } else {
    QV_Printf("\tPixel aspect ratio is determined by the output driver\n");
  }
  QV_Printf("\tProjection type is ");
  print_token_word(camera.projection);
  if (camera.resolution_override_x > 0) {
    QV_Printf("\n\tScreen resolution override for window is %d by %d\n",
              camera.resolution_override_x, camera.resolution_override_y);
  } else {
    QV_Printf("\n\tScreen resolution is determined by 'option resolution' command\n");
  }
}

void print_window(const Camera_Type::Settings &camera) {
  constexpr double kDegrees = 57.29577951308232;
  const QvCameraViewport port = camera.viewport.value_or(QvCameraViewport{});
  const char *space = camera.viewport ? " " : "";
  QV_Printf("\tLower left viewport corner (ndc) is (%g,%s%g).\n", port.left, space, port.bottom);
  QV_Printf("\t\tUpper right viewport corner (ndc) is (%g,%s%g).\n", port.right, space, port.top);
  QV_Printf("\tWindow values: width = %g, height = %g\n", camera.window_width,
            camera.window_height);
  QV_Printf("\tWindow2 values: Fov (degrees) = %g, frame aspect ratio = %g\n",
            2 * std::atan2(camera.window_width / 2.0, camera.window_distance) * kDegrees,
            camera.window_width / camera.window_height);
}

}  // namespace

void print_camera(const Camera_Type &camera) {
  const Camera_Type::Settings &settings = camera.settings;
  QV_Printf("camera \"%s\":", camera.name.c_str());
  if (&camera == qv_current_scene->active_camera) {
    QV_Printf("     --->>> Currently Active Camera <<<---");
  }
  QV_Printf("\n");
  if (const QvInstance *carrier = settings.attached_instance) {
    QV_Printf("\tCamera is attached to instance \"%s\".\n", carrier->name.c_str());
    QV_Printf("\t   (Note: eye vectors relative to instance's coordinate system!)\n");
  } else {
    QV_Printf("\tCamera is not attached to any instance.\n");
  }
  QV_Printf("\tBDF overwrite flag is %s\n\tBDF save flag is %s\n", on_off(settings.bdf_overwrite),
            on_off(settings.bdf_save));
  QV_Printf("\tClipping planes: near (hither) = %g, far (yon) = %g\n", settings.hither,
            settings.yon);
  QV_Printf("\tDistance to projection window = %g\n", settings.window_distance);
  print_drt(settings);
  print_eye(settings);
  QV_Printf("\tForm aspect ratio is %g\n\tForm mapping type is ", settings.form_aspect_ratio);
  print_token_word(settings.form_mapping_type);
  QV_Printf("\n");
  print_mirror(settings);
  print_output(settings);
  QV_Printf("\tTwist angle is %.2f degrees\n", settings.twist);
  print_window(settings);
}

void print_active_camera_eye(const Camera_Type::Settings &camera) {
  QV_Printf("\tActive camera name: %s\n", qv_current_scene->active_camera->name.c_str());
  print_eye(camera);
  const QdVector &from = camera.look_from, &at = camera.look_at, &up = camera.look_up;
  QV_Printf("\t(eye %.2g %.2g %.2g %.2g %.2g %.2g %.2g %.2g %.2g)\n", from.x, from.y, from.z, at.x,
            at.y, at.z, up.x, up.y, up.z);
}

void list_cameras(const char *name) {
  if (name) {
    if (const Camera_Type *camera = find_camera(name)) print_camera(*camera);
    return;
  }
  QV_Printf("\nCurrently defined cameras:\n\n");
  const char *between = "";
  for (const Camera_Type &camera : qv_current_scene->cameras) {
    QV_Printf("%s", between);
    print_camera(camera);
    between = "\n";
  }
}

}  // namespace qv
