// Cameras in scene files.
#include "core/choices.h"
#include "scene/bdf_fields.h"
#include "scene/camera.h"
#include "scene/scene.h"

namespace qv {
namespace {

using Settings = Camera::Settings;

constexpr char kCaller[] = "QV_Read_BDF_Camera()";
constexpr uint16_t kCameraBlock = 1026, kMirrorBlock = 1028;
// kDrt takes the number after kViewport, 2119, just below the 2120 with which the mirror's own
// vectors begin. Putting another name between the two would change the number in the file.
enum : uint16_t { kObject = 6, kName = 16, kInstance = 17, kActive = 2100, kViewport = 2118, kDrt };

// One table serves both directions: write_camera passes a BdfFieldWriter with const settings,
// read_packet a BdfFieldReader with settings it may change. A number changed here therefore
// changes for reading and writing alike, and files written before would no longer match.
void camera_fields(auto &f, auto &camera) {
  f.code_or(2101, camera.projection, kCameraProjections, tok::ORTHOGRAPHIC);
  f.number(2102, camera.resolution_override_x);
  f.number(2103, camera.resolution_override_y);
  f.real(2104, camera.pixel_aspect_override);
  f.real(2105, camera.form_aspect_ratio, FLT_MIN);
  f.code(2106, camera.form_mapping_type, kFormMappings, tok::TYPE3);
  f.vertex(2107, camera.look_from);
  f.vertex(2108, camera.look_at);
  f.vertex(2109, camera.look_up);
  f.real(2110, camera.twist);
  f.real(2111, camera.window_width, kSmallestCameraValue);
  f.real(2112, camera.window_height, kSmallestCameraValue);
  f.real(2113, camera.window_distance, kSmallestCameraValue);
  f.real(2114, camera.hither, kSmallestCameraValue);
  f.real(2115, camera.yon);
  f.real(2116, camera.reserved_a);
  f.real(2117, camera.reserved_b);
}

void mirror_fields(auto &f, auto &invert) {
  f.flag(13, invert.enabled);
  f.vertex(2120, invert.origin);
  f.vertex(2121, invert.x_point);
  f.vertex(2122, invert.y_point);
}

// The packet number tells what the carrier is: kObject for an object, kInstance otherwise.
// CameraReader::read_mirror turns the same two numbers back into a Resolve kind.
void write_mirror(BdfWriter &file, const CameraMirror &invert) {
  const BdfWriter::Block block(file, kMirrorBlock);
  BdfFieldWriter fields(file);
  mirror_fields(fields, invert);
  if (const HierarchyNode *carrier = invert.attached_to) {
    file.string(carrier->is_object() ? kObject : kInstance, carrier->name);
  }
}

// The name goes out ahead of the bulk of the settings, so that a reader which doesn't want this
// camera can abandon the block early. Viewport, drt and mirror are left out when unset, and
// reading such a block leaves them unset too.
void write_camera(BdfWriter &file, const Camera &camera) {
  const Settings &settings = camera.settings;
  const BdfWriter::Block block(file, kCameraBlock);
  file.shorts(2343, settings.bdf_overwrite);
  file.string(kName, camera.name);
  // Compares addresses, so `camera` has to be the scene's own entry; a copy would be written as
  // inactive.
  file.shorts(kActive, &camera == g_scene->active_camera);
  if (settings.attached_instance) file.string(kInstance, settings.attached_instance->name);
  BdfFieldWriter fields(file);
  camera_fields(fields, settings);
  if (const auto &port = settings.viewport) {
    file.floats(kViewport, port->left, port->bottom, port->right, port->top);
  }
  if (const auto &drt = settings.drt) {
    // The window offsets come last because read_drt also accepts arrays that end after the first
    // six values.
    file.floats(kDrt, drt->subpixel_x, drt->subpixel_y, drt->lens_x, drt->lens_y,
                drt->focal_distance, drt->fstop, drt->window_x, drt->window_y);
  }
  if (settings.invert) write_mirror(file, *settings.invert);
}

// Gathers one camera block in its members and touches the scene only in create(), after the block
// has been read. The members are not reset between reads, so each camera needs a fresh reader.
class CameraReader {
 public:
  CameraReader(BdfReader &file, const BdfSelection &selection)
      : file_(file), selection_(selection) {}

  // False means that the block could not be read. A camera that the selection leaves out, or one
  // without a name, still counts as read but is not stored.
  bool read() {
    if (!file_.read_block(kCaller, kCameraBlock, [&](uint16_t op) { return read_packet(op); })) {
      return false;
    }
    if (name_.empty()) file_.report_bad_value();
    if (selected_) create();
    return true;
  }

 private:
  // Returns whether the packet was recognised. Numbers without a case of their own are tried
  // against the table in camera_fields.
  bool read_packet(uint16_t opcode) {
    switch (opcode) {
      case 2343:
        settings_.bdf_overwrite = file_.read_flag();
        return true;
      case kName:
        read_name();
        return true;
      case kActive:
        active_ = file_.read_flag();
        return true;
      case kInstance:
        carrier_ = file_.read_string();
        return true;
      case kViewport:
        read_viewport();
        return true;
      case kDrt:
        read_drt();
        return true;
      case kMirrorBlock:
        read_mirror();
        return true;
    }
    BdfFieldReader field(file_, opcode);
    camera_fields(field, settings_);
    return field.found();
  }

  void read_name() {
    name_ = file_.read_string();
    // An empty name is never selected, whatever the selection says. Packets that came before the
    // name may already have changed settings_, which does no harm because create() is then not
    // called.
    selected_ = !name_.empty() && selection_.matches(name_);
    if (!selected_) file_.abandon_block();
  }

  void read_viewport() {
    const auto v = file_.read_array<float>(4);
    // The order is that of write_camera: left, bottom, right, top. With any other number of values
    // the viewport stays as it was.
    if (v.size() == 4) set_camera_viewport(settings_, {v[0], v[1], v[2], v[3]});
  }

  void read_drt() {
    // Versions 1.0 to 1.3 hold six values, without the window offset; 1.4 and other major versions
    // hold eight. A 1.3 file thus asks for 6 and a 2.0 file for 8.
    const bool has_window_offset = file_.major_version != 1 || file_.minor_version >= 4;
    const size_t count = has_window_offset ? 8 : 6;
    const auto v = file_.read_array<float>(count);
    if (v.size() != count) return;
    // Has to come before the window offset, which is written through settings_.drt and needs it to
    // be set.
    change_jitter(settings_, std::span(v).first(6));
    if (has_window_offset) {
      settings_.drt->window_x = v[6];
      settings_.drt->window_y = v[7];
    }
  }

  // The plane is collected in a local and handed over only if the file has not failed. The carrier
  // is kept as a name and a kind, since the pointer is found later in resolve_camera_attachment.
  void read_mirror() {
    CameraMirror invert;
    file_.read_block(kCaller, kMirrorBlock, [&](uint16_t opcode) {
      if (opcode == kObject || opcode == kInstance) {
        mirror_carrier_kind_ = opcode == kObject ? Resolve::camera_mirror_on_object
                                                 : Resolve::camera_mirror_on_instance;
        mirror_carrier_ = file_.read_string();
        return true;
      }
      BdfFieldReader field(file_, opcode);
      mirror_fields(field, invert);
      return field.found();
    });
    if (!file_.failed()) change_camera_mirror(settings_, invert);
  }

  void create() {
    // Written as a negation so that a NaN in either value is caught as well. Both planes are
    // replaced together, because one default beside one odd value could still be out of order:
    // hither 10 with yon 5 gives the default pair.
    if (!(settings_.hither < settings_.yon)) {
      const Settings defaults;
      file_.report_bad_value();
      settings_.hither = defaults.hither;
      settings_.yon = defaults.yon;
    }
    const bool replaces = settings_.bdf_overwrite || name_ == "default";
    if (!replaces && g_scene->cameras.find(name_)) {
      // The name must be final before the camera is stored and the references are queued, as they
      // find the camera again by this name.
      name_ = make_name_unique(tok::CAMERA, name_);
    }
    store_camera(name_, std::move(settings_), active_);
    if (!carrier_.empty()) queue_reference(Resolve::camera_on_instance, name_, carrier_);
    if (!mirror_carrier_.empty()) {
      queue_reference(mirror_carrier_kind_, name_, mirror_carrier_);
    }
  }

  BdfReader &file_;
  const BdfSelection &selection_;
  Settings settings_;
  std::string name_, carrier_, mirror_carrier_;
  // Has a meaning only while mirror_carrier_ is not empty.
  Resolve mirror_carrier_kind_ = {};
  bool selected_ = false, active_ = false;
};

}  // namespace

void write_bdf_cameras(BdfWriter &file, const BdfSelection &selection) {
  for (const Camera &camera : g_scene->cameras) {
    if (!file.ok()) return;
    const bool saved = camera.settings.bdf_save || selection.ignore_save_flags;
    if (saved && selection.matches(camera.name)) write_camera(file, camera);
  }
}

bool read_bdf_camera(BdfReader &file, const BdfSelection &selection) {
  return CameraReader(file, selection).read();
}

// The camera name is used as it is, since create() queued the final one. The target is still the
// name from the file and goes through translate_name before it is looked up.
void resolve_camera_attachment(Resolve kind, std::string_view camera_name,
                               std::string_view target) {
  Camera *camera = find_camera(camera_name);
  if (!camera) return;
  Camera::Settings &settings = camera->settings;
  const Code target_kind = kind == Resolve::camera_mirror_on_object ? tok::OBJECT : tok::INSTANCE;
  const std::string name = translate_name(target_kind, target);
  if (kind == Resolve::camera_on_instance) {
    // find_instance can return null, which leaves the camera unattached.
    settings.attached_instance = find_instance(name);
  } else if (settings.invert) {
    settings.invert->attached_to = find_mirror_carrier(target_kind, name);
  }
}

}  // namespace qv
