/*
 * Renders pictures of what surrounds an instance and keeps them in that instance: up to six for a
 * cube map, one for a plane mirror. Each pass of render_automatic_maps matches surfaces to the
 * instances that wear them and calls render_auto_cube_map or render_auto_reflect_map. These find
 * the instance's box and surroundings, set up a camera, skip views that would show nothing and run
 * render_pass with a MapTarget, which leaves its picture in g_pictures. A MapUnderWay has to live
 * from before the first pass until the pictures have been moved into the instance, for its
 * destructor empties g_pictures.
 */
#include "render/automatic_maps.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <unordered_map>
#include <utility>

#include "core/colour.h"
#include "core/library.h"
#include "core/report.h"
#include "materials/texture_image.h"
#include "render/map_wearers.h"
#include "render/pass.h"

namespace qv {
namespace {

// --- a map ---------------------------------------------------------------------------------------

constexpr int kFaces = CubeMapSettings::kFaces;

struct FaceDirection {
  QdVector ahead, up;
};
// Each ahead is a unit vector along one axis; face_camera relies on that when it adds up the
// components to get the sign. The up of the last two faces lies along z, since y is their line of
// sight. The order must match that of the labels and suffixes used for the files.
constexpr FaceDirection kFaceDirections[kFaces] = {
    {{0, 0, 1}, {0, 1, 0}}, {{0, 0, -1}, {0, 1, 0}}, {{-1, 0, 0}, {0, 1, 0}},
    {{1, 0, 0}, {0, 1, 0}}, {{0, 1, 0}, {0, 0, 1}},  {{0, -1, 0}, {0, 0, -1}}};

/// The pictures of the map under way. They live here, not on the stack, for a host may jump out of
/// a pass.
std::array<TextureImageRef, kFaces> g_pictures;

/// Takes a square picture into memory. One in which nothing was drawn is dropped.
class MapTarget : public ImageTarget {
 public:
  MapTarget(TextureImageRef &result, TextureImageRef image)
      : result_(result), image_(std::move(image)) {
    // Black beforehand, because row() passes over the rows that come without a line.
    std::fill_n(image_->top.get(), texels_of_level(image_->top_level), make_texel(0, 0, 0));
  }

  // A null line means that the row is empty. If all rows are, drawn_ stays false and close() hands
  // over nothing.
  void row(int row, int /*frame_row*/, const QvRgba *line) override {
    if (!line) return;
    drawn_ = true;
    Texel *const texels = image_->top.get() + static_cast<size_t>(row) * image_->edge();
    // Reads edge() pixels of the line, so the pass has to be at least as wide as the image. That
    // is why the callers set both resolution overrides to the side of the image.
    for (int x = 0; x < image_->edge(); ++x) {
      texels[x] =
          make_texel(colour_byte(line[x].r), colour_byte(line[x].g), colour_byte(line[x].b));
    }
  }
  // The picture is handed over only here, so a pass that ends without closing its target leaves
  // the slot in g_pictures empty. No row may follow, as the image has been moved away.
  void close() override {
    if (drawn_) result_ = std::move(image_);
  }

 private:
  TextureImageRef &result_;
  TextureImageRef image_;
  bool drawn_ = false;
};

/// Stands on the stack while a map is rendered. Puts back what the passes leave of themselves, for
/// the scene's own picture is still to come.
class MapUnderWay {
 public:
  // When a host jumped out of an earlier pass, the destructor may not have run, so its leftovers
  // are dropped here.
  MapUnderWay() { g_pictures = {}; }
  ~MapUnderWay() {
    g_pictures = {};
    remember_view(view_);
    publish_image_size(size_);
  }
  MapUnderWay(const MapUnderWay &) = delete;

 private:
  // Taken when the object is made, which therefore has to happen before a pass replaces the view
  // and the size.
  const View view_ = last_view();
  const ImageSize size_ = current_image_size();
};

/// Rounds the resolution of a map up to a power of two, and answers its exponent.
int round_resolution(AutoMapSettings &settings) {
  // Anything below 2, negative numbers included, counts as 2 and gives the exponent 1. A wish of
  // 300 gives a side of 512 and the exponent 9, if kMaxTextureSide allows it.
  const auto wanted = static_cast<unsigned>(std::max<int>(settings.image_resolution, 2));
  // Counting the zero bits below gives the exponent only for a power of two, so kMaxTextureSide
  // has to be one as well.
  const unsigned side = std::min<unsigned>(std::bit_ceil(wanted), kMaxTextureSide);
  // Written back into the caller's settings, which may be those of the whole scene. The callers
  // read the side of the picture from there, so they must call this first.
  settings.image_resolution = static_cast<int16_t>(side);
  return std::countr_zero(side);
}

// Starts from a copy of the scene's options and replaces a group of them only where the map's
// settings override it.
SceneOptions map_options(const AutoMapSettings &settings) {
  SceneOptions options = g_scene->opt;
  options.render_level = tok::ZSCANLINE;
  options.display_mode = tok::CUBICALENVMAP;
  // With this off, Background answers black with an alpha of 0 for every pixel.
  options.background.colouring = false;
  options.field = tok::OFF;
  if (settings.shadows_override) options.shadows = settings.shadows;
  if (settings.texture_override) options.texturing = settings.texture;
  if (settings.antialias_override) {
    options.antialias = settings.antialias;
    options.oversample_x = settings.oversample_x;
    options.oversample_y = settings.oversample_y;
  }
  // Culling has no flag of its own; the value DISABLED stands for no override.
  if (settings.culling_override != tok::DISABLED) options.culling = settings.culling_override;
  return options;
}

/// True when an instance would not be seen if another one were hidden.
bool goes_with(const Instance &instance, const Instance &hidden) {
  if (&instance == &hidden) return true;
  // The walk up the tree ends at an instance that does not inherit being hidden, and at a parent
  // that is an object. The second test is also what makes the cast below valid. A knob that
  // inherits from its door goes with the door; one that does not stays in the door's map.
  if (!instance.inherit_hidden || !instance.parent || instance.parent->is_object()) return false;
  return goes_with(static_cast<const Instance &>(*instance.parent), hidden);
}

std::function<bool(const Instance &)> leave_out(const Instance &wearer,
                                                const std::vector<Instance *> &disabled) {
  // Holds references, so the wearer and its list must outlive every request that carries this
  // function. The wearer takes along what goes with it, but a disabled instance is matched by
  // itself alone.
  return [&wearer, &disabled](const Instance &instance) {
    return goes_with(instance, wearer) || std::ranges::find(disabled, &instance) != disabled.end();
  };
}

/// What a camera sees.
class Sight {
 public:
  /// False after a report when it sees nothing.
  bool look_through(const PlacedCamera &camera, const ImageSize &size,
                    const MirrorPlane *mirror = nullptr) {
    // The view has to be set up first, because add_mirror reads it.
    if (!view_.look_through(camera, size, Follow::path, mirror)) return false;
    volume_.set_window(camera.settings, size);
    if (mirror) volume_.add_mirror(*mirror, view_);
    return true;
  }
  bool shows(const BoundingBox &box, const QdMatrix &to_world = kIdentity) const {
    // The box is tested in eye space, with both matrices joined into one. A box that is partly
    // inside counts as shown.
    return volume_.place_of(box, matrix_multiply(to_world, view_.world_to_eye)) != Inside::outside;
  }

 private:
  View view_;
  ViewVolume volume_;
};

/// An instance that has surroundings.
struct Wearer {
  QdMatrix to_world;
  BoundingBox box;           ///< of its object
  BoundingBox surroundings;  ///< in the world

  /// True when they are in the picture that is asked for.
  bool would_show(const PassRequest &request) const {
    // A trial with the same camera, options and mirror as the pass, to spare a rendering that
    // would show nothing. The request must have its camera by now.
    const PlacedCamera camera("", *request.camera, request.follow);
    Sight sight;
    return sight.look_through(camera, SizeRules(request.options, camera.settings).decide(),
                              request.mirror ? &*request.mirror : nullptr) &&
           sight.shows(surroundings);
  }
};

/// Nothing when there is nothing to see, or when it has no box; only that is a failure.
std::optional<Wearer> find_wearer(const Instance &instance, const std::vector<Instance *> &disabled,
                                  bool &has_box) {
  // Set before the early returns, so that an instance which is not shown counts as nothing to see
  // and not as a failure. The callers answer has_box when they get no wearer.
  has_box = true;
  Wearer wearer;
  if (!instance.shows_geometry() || !get_instance_world_matrix(instance, wearer.to_world)) {
    return {};
  }
  // The extents leave out the wearer and the disabled instances, so they are empty when the scene
  // holds nothing else. That is settled before the box is looked up, and no missing box is
  // reported for such a scene.
  const auto surroundings = worldspace_extents(false, leave_out(instance, disabled));
  if (!surroundings) return {};
  wearer.surroundings = *surroundings;
  const std::optional<BoundingBox> box = object_bounds(*instance.master);
  has_box = box.has_value();
  if (!has_box) return {};
  wearer.box = *box;
  return wearer;
}

QdVector middle(const BoundingBox &box) {
  return (box.minimum + box.maximum) * 0.5f;
}

ImageMapping map_image(TextureImageRef image) {
  ImageMapping mapping = make_map_image();
  mapping.image = std::move(image);
  return mapping;
}

/// The view through one side of the box around the mirror. Nothing where the centre lies on it.
std::optional<Camera::Settings> face_camera(const FaceDirection &face, const QdVector &centre,
                                            const BoundingBox &box,
                                            const BoundingBox &surroundings) {
  constexpr float kRounding = 5e-7f;                // of the largest coordinate
  constexpr double kHalfView = 0.7862708280234454;  // a little more than 45 degrees hides the seams
  // Just one component differs from zero, so the sum is 1 or -1 and tells which side of the box
  // the face looks through.
  const float along = face.ahead.x + face.ahead.y + face.ahead.z;
  // For a box from -1 to 3 in x and a centre at 0, this is 3 for the face along +x and 1 for the
  // one along -x.
  const float to_side =
      std::abs(dot(along > 0 ? box.maximum - centre : centre - box.minimum, face.ahead));
  const QdVector &low = box.minimum, &high = box.maximum;
  // For coordinates up to 1000 the limit is 0.0005. The comparison is negated so that a distance
  // that is not a number ends here too.
  if (!(to_side > kRounding * std::max({-low.x, -low.y, -low.z, high.x, high.y, high.z}))) {
    return {};
  }
  // On each axis the longer way from the centre to the ends of the surroundings. Its length is the
  // distance to their farthest corner.
  const QdVector farthest = {
      std::max(surroundings.maximum.x - centre.x, centre.x - surroundings.minimum.x),
      std::max(surroundings.maximum.y - centre.y, centre.y - surroundings.minimum.y),
      std::max(surroundings.maximum.z - centre.z, centre.z - surroundings.minimum.z)};

  Camera::Settings camera;
  camera.look_from = centre;
  camera.look_at = centre + face.ahead * 100;
  camera.look_up = face.up;
  // The near plane and the window both lie a fifth of the way to the side. The width below is
  // worked out from hither, so the two must stay equal: a side 5 away gives 1 for both and a
  // window about 2.0035 wide.
  camera.window_distance = camera.hither = 0.2f * to_side;
  // A little beyond the farthest corner, so that the far plane cuts nothing off; a larger default
  // is kept.
  camera.yon = std::max(camera.yon, 1.01f * std::sqrt(dot(farthest, farthest)));
  camera.window_width = camera.window_height =
      static_cast<float>(2 * std::tan(kHalfView) * camera.hither);
  return camera;
}

/// The scene's camera with a window that fills a square picture as it fills the scene's own.
Camera::Settings mirror_camera() {
  Camera::Settings camera = g_scene->active_camera->settings;
  const ImageSize size = SizeRules::of_scene().decide();
  // The scales of the scene's own picture are worked into the window of this copy: a width of 2
  // with an x_scale of 1.5 becomes 3.
  camera.window_width *= size.x_scale;
  camera.window_height *= size.y_scale;
  camera.form_mapping_type = tok::TYPE3;
  return camera;
}

/// The plane through the middle of a box, across its thinnest side.
MirrorPlane thinnest_plane(const BoundingBox &box) {
  const QdVector size = box.maximum - box.minimum;
  // Ties go to x before y and y before z. Sizes of 4, 0.1 and 3 give the y axis, and a cube gives
  // x.
  const QdVector normal = size.x <= size.y && size.x <= size.z ? QdVector{1, 0, 0}
                          : size.y <= size.z                   ? QdVector{0, 1, 0}
                                                               : QdVector{0, 0, 1};
  return {middle(box), normal};
}

// --- all maps ------------------------------------------------------------------------------------

enum class Consent { make_anew, keep_old, make_none };

/// Asks the host whether maps may be rendered.
Consent ask_for_maps() {
  const QvUserConfirmHandler ask = user_confirmation_handler();
  // Without a handler, or when the scene does not want to be asked, all maps are made.
  if (!g_scene->opt.confirm_autoreflectmaps || !ask) return Consent::make_anew;
  const QvUserConfirmRequest request = {3, nullptr, nullptr};
  // An answer that the handler leaves at 0, or one outside 1 to 4, ends in the default below and
  // has the maps made.
  QdInt answer = 0;
  ask(&request, &answer);
  switch (answer) {
    case 1:
      return Consent::keep_old;
    case 3:
      // This lasts beyond the present picture, as it changes the scene's option; answer 2 leaves
      // the option alone.
      g_scene->opt.compute_autoreflectmaps = false;
      return Consent::make_none;
    case 2:
      return Consent::make_none;
    case 4:
      report(Severity::fatal, "FATAL_USER_ABORT", "QV_Create_Automatic_Environment_Maps()");
      return Consent::make_none;
    default:
      return Consent::make_anew;
  }
}

/// Renders each map that a surface asks for once.
class MapsPass {
 public:
  explicit MapsPass(bool is_first) : is_first_(is_first) {
    walk_tree([&](const WalkState &state) {
      const auto &instance = static_cast<const Instance &>(state.node());
      if (!state.hidden && instance.shows_geometry()) {
        // An instance that the walk reaches more than once keeps the first place found, with the
        // surface and matrix it had there.
        places_.try_emplace(&instance, Place{state.surface, state.world_matrix()});
      }
      return Walk::go_on;
    });
  }

  /// Answers the number of instances that got maps.
  int run() {
    const PlacedCamera camera(*g_scene->active_camera, Follow::path);
    // The answer 0 also ends the loop in render_automatic_maps.
    if (!sight_.look_through(camera, SizeRules::of_scene().decide())) return 0;
    for (const Surface &surface : g_scene->surfaces) {
      const auto wants = [](const auto &map) {
        return map && map->enabled && map->automatic && map->reflection > 1e-6f;
      };
      const bool cube = wants(surface.cubical_map), mirror = wants(surface.reflect_map);
      if (!cube && !mirror) continue;
      for (Instance &instance : g_scene->instances) {
        const auto place = places_.find(&instance);
        if (place == places_.end()) continue;
        const Wearing wearing = find_wearing(instance, *place->second.inherited, surface);
        if (!wearing.anything) continue;
        // Reached only when a wearer has been found, so the host is not asked about a scene that
        // needs no maps.
        if (!may_start()) return made_;
        make_maps(instance, place->second, cube, mirror, wearing.plane);
      }
    }
    return made_;
  }

 private:
  struct Place {
    const Surface *inherited;
    QdMatrix to_world;
    bool has_cube = false, has_mirror = false;  ///< made in this pass
  };

  /// The first map of a picture is the time to ask, and to free those of the last picture.
  bool may_start() {
    // The exchange gives false at the first call alone, so the host is asked at most once, and not
    // at all in later passes.
    if (!is_first_ || std::exchange(started_, true)) return true;
    const Consent consent = ask_for_maps();
    if (consent == Consent::make_anew) {
      free_automatic_cube_maps(nullptr);
      free_automatic_reflect_map(nullptr);
    }
    return consent != Consent::make_none;
  }

  void make_maps(Instance &instance, Place &place, bool cube, bool mirror,
                 const std::optional<MirrorPlane> &plane) {
    // An instance can come here for several surfaces, and for both kinds of map, but adds only one
    // to made_.
    const bool counted = place.has_cube || place.has_mirror;
    const std::optional<BoundingBox> box = object_bounds(*instance.master);
    // Without a box it counts as seen, so that the render function gets to report the missing box.
    const bool is_seen = !box || sight_.shows(*box, place.to_world);
    // In the first pass a map that is still there is one the host chose to keep. It is not counted
    // either, so a scene whose maps are all kept gets no second pass. Later passes render over
    // what the first one made.
    if (cube && !place.has_cube && !(is_first_ && instance.auto_cube_map.faces)) {
      // Out of sight counts as made, without a picture. After a failure the flag stays false, and
      // the next surface that asks tries again.
      place.has_cube = !is_seen || render_auto_cube_map(instance);
    }
    if (mirror && !place.has_mirror && !(is_first_ && instance.auto_reflect_map.picture)) {
      place.has_mirror = !is_seen || render_auto_reflect_map(instance, plane);
    }
    if (!counted && (place.has_cube || place.has_mirror)) ++made_;
  }

  const bool is_first_;
  bool started_ = false;
  int made_ = 0;
  Sight sight_;                                         ///< of the scene's camera
  std::unordered_map<const Instance *, Place> places_;  ///< of the instances to be seen
};

/// Frees the maps of the named instance, or with null of all.
template <class Free>
void free_maps(const char *instance_name, Free free) {
  if (!instance_name) {
    for (Instance &instance : g_scene->instances) free(instance);
  } else if (Instance *instance = find_instance(instance_name)) {
    free(*instance);
  }
}

}  // namespace

bool render_auto_cube_map(Instance &instance) {
  constexpr char kCaller[] = "QV_Create_AutoCubEnvMap()";
  AutoCubeMap &map = instance.auto_cube_map;
  // Dropped first, so that every early return leaves the instance without an outdated map.
  map.faces.reset();
  bool has_box;
  const std::optional<Wearer> wearer = find_wearer(instance, map.disabled_instances, has_box);
  if (!has_box) {
    report(Severity::warning, "ERR_AUTO_ENVMAP_NOBBOX", kCaller, instance.name,
           instance.master->name);
  }
  if (!wearer) return has_box;

  AutoMapSettings &settings = map.use_global_values ? g_scene->opt.auto_cube_map : map.settings;
  const int level = round_resolution(settings);
  // The offset is added in the object's space, so it turns and scales with the instance.
  const QdVector centre =
      transform_position(middle(wearer->box) + map.origin_offset, wearer->to_world);
  const BoundingBox box = transform_box(wearer->box, wearer->to_world);
  const MapUnderWay map_under_way;
  for (int i = 0; i < kFaces; ++i) {
    std::optional<Camera::Settings> camera =
        face_camera(kFaceDirections[i], centre, box, wearer->surroundings);
    // A flat plate has its centre on two sides of its box, and those two faces stay without a
    // picture.
    if (!camera) continue;
    camera->resolution_override_x = camera->resolution_override_y = settings.image_resolution;
    PassRequest request = {.options = map_options(settings),
                           .camera = camera,
                           .leaves_out = leave_out(instance, map.disabled_instances)};
    if (!wearer->would_show(request)) continue;
    report(Severity::info, "ERR_AUTO_ENVMAP_GEN", kCaller, i + 1, instance.name);
    TextureImageRef image = make_texture_image("dummycub.tif", level, 3);
    if (!image) report(Severity::fatal, "ERR_AUTO_ENVMAP_IMAGEMEM", kCaller, i + 1);
    request.target = std::make_unique<MapTarget>(g_pictures[i], std::move(image));
    // The faces rendered so far go with map_under_way, and the instance is left without a map.
    if (!render_pass(std::move(request))) return false;
  }
  if (std::ranges::none_of(g_pictures, [](const auto &image) { return image != nullptr; })) {
    return true;
  }
  map.faces.emplace();
  // A face that showed nothing gets a mapping whose image is null, so readers have to check each
  // one.
  for (int i = 0; i < kFaces; ++i) (*map.faces)[i] = map_image(std::move(g_pictures[i]));
  return true;
}

bool render_auto_reflect_map(Instance &instance, const std::optional<MirrorPlane> &mirror) {
  constexpr char kCaller[] = "QV_Create_AutoReflectMap()";
  AutoReflectMap &map = instance.auto_reflect_map;
  map.picture.reset();
  bool has_box;
  const std::optional<Wearer> wearer = find_wearer(instance, map.disabled_instances, has_box);
  if (!has_box) {
    report(Severity::warning, "ERR_AUTO_REFMAP_NOBBOX", kCaller, instance.name,
           instance.master->name);
  }
  if (!wearer) return has_box;

  AutoMapSettings &settings = map.use_global_values ? g_scene->opt.auto_reflect_map : map.settings;
  const int level = round_resolution(settings);
  Camera::Settings camera = mirror_camera();
  camera.resolution_override_x = camera.resolution_override_y = settings.image_resolution;
  // The camera is the scene's own, and the mirror is what makes the view differ. The plane, given
  // or guessed, is in the object's space and is brought into the world here.
  PassRequest request = {
      .options = map_options(settings),
      .camera = camera,
      .mirror = transform_plane(mirror.value_or(thinnest_plane(wearer->box)), wearer->to_world),
      .leaves_out = leave_out(instance, map.disabled_instances)};
  if (!wearer->would_show(request)) return true;

  const MapUnderWay map_under_way;
  report(Severity::info, "ERR_AUTO_REFLECT_GEN", kCaller, instance.name);
  TextureImageRef image = make_texture_image("dummyref.tif", level, 3);
  if (!image) report(Severity::fatal, "ERR_AUTO_REFLECTMAP_IMAGEMEM", kCaller);
  request.target = std::make_unique<MapTarget>(g_pictures[0], std::move(image));
  const bool rendered = render_pass(std::move(request));
  // Moved out before map_under_way empties g_pictures. The slot is empty when nothing was drawn.
  if (g_pictures[0]) map.picture = map_image(std::move(g_pictures[0]));
  return rendered;
}

void render_automatic_maps() {
  // A count of 0 or less still gives one pass. With a count of 3, two instances that get maps lead
  // to three passes, a single one to just one.
  const int passes = std::max<int>(g_scene->opt.autoreflectmap_render_count, 1);
  // Maps change by another pass only when they show each other.
  for (int i = 0; i < passes && MapsPass(i == 0).run() >= 2; ++i) {
  }
}

void free_automatic_cube_maps(const char *instance_name) {
  free_maps(instance_name, [](Instance &instance) { instance.auto_cube_map.faces.reset(); });
}

void free_automatic_reflect_map(const char *instance_name) {
  free_maps(instance_name, [](Instance &instance) { instance.auto_reflect_map.picture.reset(); });
}

}  // namespace qv
