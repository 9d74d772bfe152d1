// Cameras.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "scene/hierarchy.h"

namespace qv {

class BdfReader;
class BdfWriter;
struct BdfSelection;
enum class Resolve : uint16_t;

struct Viewport {
  float left = 0, bottom = 0, right = 1, top = 1;  ///< of the output image, 0 to 1
};

/// Jitter for renders that are averaged by the host: inside a pixel and over the lens.
struct CameraJitter {
  float subpixel_x = 0, subpixel_y = 0;  ///< pixels of the output image
  float window_x = 0, window_y = 0;      ///< eye units on the projection plane
  float lens_x = 0, lens_y = 0;          ///< -1 to 1 across the lens
  float focal_distance = 1;
  float fstop = 8;
};

/// The plane that the picture is mirrored at, through `origin` and the two points.
struct CameraMirror {
  bool enabled = false;
  QdVector origin = {0, 0, 0}, x_point = {1, 0, 0}, y_point = {0, 1, 0};
  HierarchyNode *attached_to = nullptr;  ///< the object or instance whose matrix carries the points
};

struct Camera : Entity {
  explicit Camera(std::string name) : Entity(tok::CAMERA, std::move(name)) {}

  /// Everything but the name, so that a command can edit a copy and commit it.
  struct Settings {
    Instance *attached_instance = nullptr;  ///< the eye vectors are in its coordinates
    bool bdf_overwrite = false;
    bool bdf_save = true;
    Code projection = tok::PERSPECTIVE;
    int16_t resolution_override_x = 0, resolution_override_y = 0;
    float pixel_aspect_override = -1;
    float form_aspect_ratio = 1;
    Code form_mapping_type = tok::TYPE3;  ///< TYPE1 to TYPE5
    QdVector look_from = {10, 10, 10}, look_at = {0, 0, 0}, look_up = {0, 1, 0};
    float twist = 0;  ///< degrees
    float window_width = 10, window_height = 10, window_distance = 10;
    float hither = 0.1f, yon = 100000;
    float reserved_a = 5, reserved_b = 1;  ///< only carried to and from scene files
    std::optional<Viewport> viewport;
    std::optional<CameraJitter> drt;
    std::optional<CameraMirror> invert;
  } settings;
};

/// The least focal length, window size and near clipping distance.
inline constexpr float kSmallestCameraValue = 1e-5f;

// None of these fits the output to the active camera: who changes it calls
// check_camera_resolution_change.

/// A new camera; null after a report when the name is taken.
Camera *alloc_camera(std::string_view name, const Camera::Settings &settings);

/// Ends a definition: gives the settings to the camera of that name, or to a new one. Eye vectors
/// that make no view are reported, and give way to the camera's old ones or to the default ones.
void store_camera(std::string_view name, Camera::Settings settings, bool activate);

void create_default_camera();
void copy_camera(std::string_view source, std::string_view destination);
/// The default camera takes the place of an active one.
void delete_camera(std::string_view name);

/// True when eye, target and up vector make a view; reports otherwise.
bool check_eye(const Camera::Settings &camera);

// --- settings with checks: a refused change is reported and changes nothing ---------------------

bool set_camera_viewport(Camera::Settings &camera, const Viewport &viewport);

/// WINDOW: the width, or width and height. WINDOW2: the field of view in degrees and, if given, the
/// window's aspect ratio.
bool change_window_values(Camera::Settings &camera, Code kind, std::span<const float> values);

/// Up to six values: subpixel x and y, lens x and y, focal distance, fstop. One out of range is
/// passed over.
void change_jitter(Camera::Settings &camera, std::span<const float> values);

/// The camera's jitter, made when it has none.
CameraJitter &require_jitter(Camera::Settings &camera);

/// The object or instance that is to carry a mirror plane; null after a report.
HierarchyNode *find_mirror_carrier(Code kind, std::string_view name);

bool change_camera_mirror(Camera::Settings &camera, const CameraMirror &invert);
/// Switches the mirror only, with the default plane when the camera has none yet.
void enable_camera_mirror(Camera::Settings &camera, bool enabled);

/// True for unit vectors less than about 10 degrees apart or opposed.
bool are_nearly_parallel(const QdVector &a, const QdVector &b);

/// The unit directions that span a mirror plane; false when one of its points lies on the origin.
bool mirror_directions(const CameraMirror &invert, QdVector &x, QdVector &y);

// --- listings -----------------------------------------------------------------------------------

void print_camera(const Camera &camera);
void print_active_camera_eye(const Camera::Settings &camera);

void list_cameras(const char *name);

// --- scene files --------------------------------------------------------------------------------

void write_bdf_cameras(BdfWriter &file, const BdfSelection &selection);
bool read_bdf_camera(BdfReader &file, const BdfSelection &selection);
/// Attaches a camera, or its mirror plane, to what comes later in the file than the camera.
void resolve_camera_attachment(Resolve kind, std::string_view camera, std::string_view target);

}  // namespace qv
