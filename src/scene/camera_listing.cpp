// Listings of cameras.
#include "core/output.h"
#include "scene/camera.h"
#include "scene/scene.h"

namespace qv {
namespace {

// The heading has no line end, so that "None currently specified" can follow on the same line; the
// values therefore begin with a line end of their own.
void print_drt(const Camera::Settings &camera) {
  print_text("\tCurrent 'drtparams' values:");
  if (!camera.drt) {
    print_text(" None currently specified.\n");
    return;
  }
  const CameraJitter &drt = *camera.drt;
  print_text("\n\t\tSub-pixel window offset # 1 (in pixels) = (%g,%g)\n", drt.subpixel_x,
             drt.subpixel_y);
  print_text("\t\tSub-pixel window offset # 2 (in eye-space on projection plane) = (%g,%g)\n",
             drt.window_x, drt.window_y);
  print_text("\t\tLens world-space offset = (%g,%g)\n", drt.lens_x, drt.lens_y);
  print_text("\t\tFocal distance = %g\n", drt.focal_distance);
  print_text("\t\tCamera fstop = %g\n", drt.fstop);
  // The diameter is not stored but worked out here: a window distance of 10 and an fstop of 4
  // print 2.5.
  print_text("\t\t(Current lens diameter (window distance / fstop) = %g)\n",
             camera.window_distance / drt.fstop);
}

void print_eye(const Camera::Settings &camera) {
  const QdVector &from = camera.look_from, &at = camera.look_at, &up = camera.look_up;
  print_text("\tEye look_from is: (%g %g %g)\n", from.x, from.y, from.z);
  print_text("\tEye look_at is: (%g %g %g)\n", at.x, at.y, at.z);
  print_text("\tEye look_up direction is: (%g %g %g)\n", up.x, up.y, up.z);
}

void print_mirror(const Camera::Settings &camera) {
  // This answer means that the camera has no mirror settings at all. Settings that exist but are
  // switched off take the path below, which shows their state and still lists the plane.
  if (!camera.invert) {
    print_text("\t'Invert' option is not enabled.\n");
    return;
  }
  const CameraMirror &invert = *camera.invert;
  print_text("\t'Invert' option is %s. Current parameters are:\n", on_off(invert.enabled));
  print_text("\t\tOrigin = ");
  print_vector(invert.origin, true);
  print_text("\t\tX axis = ");
  print_vector(invert.x_point, true);
  print_text("\t\tY axis = ");
  print_vector(invert.y_point, true);
  if (const HierarchyNode *carrier = invert.attached_to) {
    print_text("\t\tPlane is attached to ");
    print_token_word(carrier->kind);
    print_text(" \"%s\".\n", carrier->name.c_str());
  }
}

void print_output(const Camera::Settings &camera) {
  // Zero and negative values mean that there is no override.
  if (camera.pixel_aspect_override > 0) {
    print_text("\tPixel aspect ratio override value is %g\n", camera.pixel_aspect_override);
  } else {
    print_text("\tPixel aspect ratio is determined by the output driver\n");
  }
  print_text("\tProjection type is ");
  print_token_word(camera.projection);
  // The x value alone decides whether there is an override; y is printed along with it untested.
  // Both texts begin with a line end because the projection line above is still open.
  if (camera.resolution_override_x > 0) {
    print_text("\n\tScreen resolution override for window is %d by %d\n",
               camera.resolution_override_x, camera.resolution_override_y);
  } else {
    print_text("\n\tScreen resolution is determined by 'option resolution' command\n");
  }
}

void print_window(const Camera::Settings &camera) {
  constexpr double kDegrees = 57.29577951308232;
  // Without a viewport the corners of a default Viewport are shown. The blank after the comma
  // tells the two cases apart: a corner that was set prints as "(0.5, 0.5)", a default one has no
  // blank.
  const Viewport port = camera.viewport.value_or(Viewport{});
  const char *space = camera.viewport ? " " : "";
  print_text("\tLower left viewport corner (ndc) is (%g,%s%g).\n", port.left, space, port.bottom);
  print_text("\t\tUpper right viewport corner (ndc) is (%g,%s%g).\n", port.right, space, port.top);
  print_text("\tWindow values: width = %g, height = %g\n", camera.window_width,
             camera.window_height);
  // The field of view is the horizontal one, twice the angle between the view axis and the
  // window's side edge. A width of 2 at distance 1 gives atan2(1, 1), 45 degrees, and so prints
  // 90; with a height of 1 the aspect ratio is 2.
  print_text("\tWindow2 values: Fov (degrees) = %g, frame aspect ratio = %g\n",
             2 * std::atan2(camera.window_width / 2.0, camera.window_distance) * kDegrees,
             camera.window_width / camera.window_height);
}

}  // namespace

// The helpers each print whole lines, so their order here is the order of the listing. Where a
// token word ends a line, the line end has to be added separately, as after the form mapping type.
void print_camera(const Camera &camera) {
  const Camera::Settings &settings = camera.settings;
  print_text("camera \"%s\":", camera.name.c_str());
  // A comparison of addresses: the mark appears for the scene's own entry, not for a copy of the
  // active camera.
  if (&camera == g_scene->active_camera) {
    print_text("     --->>> Currently Active Camera <<<---");
  }
  print_text("\n");
  if (const Instance *carrier = settings.attached_instance) {
    print_text("\tCamera is attached to instance \"%s\".\n", carrier->name.c_str());
    print_text("\t   (Note: eye vectors relative to instance's coordinate system!)\n");
  } else {
    print_text("\tCamera is not attached to any instance.\n");
  }
  print_text("\tBDF overwrite flag is %s\n\tBDF save flag is %s\n", on_off(settings.bdf_overwrite),
             on_off(settings.bdf_save));
  print_text("\tClipping planes: near (hither) = %g, far (yon) = %g\n", settings.hither,
             settings.yon);
  print_text("\tDistance to projection window = %g\n", settings.window_distance);
  print_drt(settings);
  print_eye(settings);
  print_text("\tForm aspect ratio is %g\n\tForm mapping type is ", settings.form_aspect_ratio);
  print_token_word(settings.form_mapping_type);
  print_text("\n");
  print_mirror(settings);
  print_output(settings);
  print_text("\tTwist angle is %.2f degrees\n", settings.twist);
  print_window(settings);
}

// The scene must have an active camera, as its name is read without a test. The vectors come from
// the argument instead, so the caller has to pass settings that belong to that camera.
void print_active_camera_eye(const Camera::Settings &camera) {
  print_text("\tActive camera name: %s\n", g_scene->active_camera->name.c_str());
  print_eye(camera);
  const QdVector &from = camera.look_from, &at = camera.look_at, &up = camera.look_up;
  // All nine numbers go on one line in the order from, at, up, cut to two significant digits:
  // 12.34 prints as 12 and 1234 as 1.2e+03. The lines of print_eye above give them more precisely.
  print_text("\t(eye %.2g %.2g %.2g %.2g %.2g %.2g %.2g %.2g %.2g)\n", from.x, from.y, from.z, at.x,
             at.y, at.z, up.x, up.y, up.z);
}

// A null name lists all cameras. With a name just that camera is printed, without the heading, and
// nothing is printed here if it isn't found.
void list_cameras(const char *name) {
  if (name) {
    if (const Camera *camera = find_camera(name)) print_camera(*camera);
    return;
  }
  print_text("\nCurrently defined cameras:\n\n");
  // Empty for the first camera and a line end from then on, which puts a blank line between
  // cameras but none before the first or after the last.
  const char *between = "";
  for (const Camera &camera : g_scene->cameras) {
    print_text("%s", between);
    print_camera(camera);
    between = "\n";
  }
}

}  // namespace qv
