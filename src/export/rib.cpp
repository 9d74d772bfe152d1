// RenderMan RIB files. Objects keep their own coordinates, and patches stay patches.
#include <charconv>
#include <numbers>

#include "core/environment.h"
#include "core/library.h"
#include "core/report.h"
#include "core/text.h"
#include "export/exporter.h"
#include "export/scene_facts.h"
#include "export/surface_image.h"
#include "geometry/mesh_operations.h"
#include "geometry/nurb.h"
#include "geometry/patch.h"
#include "materials/texture_image.h"
#include "scene/scene.h"

namespace qv {
namespace {

// Writes a scene as one RenderMan frame: begin() sends the picture settings, texture maps and
// camera, then opens the world and adds the lights, and end() closes what begin() opened. In
// between, each object becomes an attribute block with its own matrix, since points are kept in
// object space. takes_primitive() writes NURBS and bicubic patches as they are and turns down
// other primitives, while mesh() writes polygons, split by surface. begin_object() and
// write_shader() serve both routes. Light angles are held in degrees and written in radians.
constexpr float kRadians = static_cast<float>(std::numbers::pi / 180);

QdVector vector_of(const QvRgba &colour) {
  return {colour.r, colour.g, colour.b};
}

class RibExporter : public Exporter {
 public:
  RibExporter()
      : Exporter({.caller = "QV_Export_RIB_File()",
                  .label = "RIB",
                  .is_text = true,
                  .skips_hidden = true,
                  .in_object_space = true}) {
    option("output_texture_data", writes_textures_);
  }

 private:
  // PointsPolygons accepts only convex polygons, hence the tessellation of concave ones.
  CaptureOptions capture_options() const override {
    return {.textures = writes_textures_, .tangents = false, .tessellate_concave = true};
  }

  bool begin() override;
  bool mesh(Mesh &mesh, const WalkState &place) override;
  // True means that the primitive is fully written; false leaves it to be written as polygons by
  // mesh().
  bool takes_primitive(const Primitive &primitive, const Surface &surface,
                       const QdMatrix &to_object, const WalkState &place) override;
  bool end() override {
    file().print("WorldEnd\nFrameEnd\n");
    return true;
  }

  void write_structure();
  void write_window(const CameraFacts &facts);
  void write_texture_maps();
  void write_output();
  void write_camera(const CameraFacts &facts);
  void write_light(const Light &light, int number);

  // Opens an attribute block that the caller has to close with AttributeEnd once the geometry is
  // written.
  void begin_object(const Instance &instance, const QdMatrix &to_world);
  void write_shader(const Surface &surface);
  bool write_polygons(Mesh &mesh, const Surface &surface);
  /// The image that the surface's shader shows.
  std::optional<SurfaceImage> image_of(const Surface &surface) const {
    return writes_textures_ ? surface_image(surface, ImageUse::diffuse_colour) : std::nullopt;
  }
  /// What the shader multiplies its light by, and an image if there is one.
  QdVector shader_colour(const Surface &surface) const {
    // White leaves the image's colours as they are, because the shader multiplies the two: 0.5
    // times 1 stays 0.5.
    return image_of(surface) ? QdVector{1, 1, 1} : vector_of(surface.colour);
  }
  void write_nurb_patch(const NurbPatch &patch);
  void write_knots(const NurbDirection &direction);
  void write_bicubic_patch(const BicubicPatch &patch);
  void write_basis(const PatchDirection &direction);

  bool write_numbers(size_t count, const std::function<int64_t(size_t)> &number_at);
  bool write_vectors(const vec<QdVector> &data, int components);

  template <class Vector>
  void print_list(std::string_view parameter, const Vector &v) {
    file().print("\t\"", parameter, "\" [ ", v, " ]\n");
  }
  template <class... Values>
  void print_parameter(std::string_view parameter, const Values &...values) {
    file().print("\t\"", parameter, "\" ", values..., '\n');
  }
  void print_matrix(std::string_view command, const QdMatrix &matrix) {
    file().print(command, " [\n");
    write_matrix(file(), matrix, 1);
    file().print("]\n");
  }

  bool writes_textures_ = false;
};

std::string working_path(const std::string &name) {
  return environment_value("QX_WORKING_DIR").value_or("") + "/" + name;
}

// In a RIB string a backslash starts an escape sequence, so paths are written with forward
// slashes.
std::string with_slashes(std::string path) {
  std::ranges::replace(path, '\\', '/');
  return path;
}

/// What the maps that are made of textures are called.
std::string map_name(const Texture &texture) {
  // MakeTexture and the shader's texturename parameter both use this name, which is what joins
  // them.
  return quoted("color_" + texture.name);
}

// Only tok::FRONT gives one-sided surfaces; other settings show both sides.
int sides(Code culling) {
  return culling == tok::FRONT ? 1 : 2;
}

// --- the head of the file ------------------------------------------------------------------------

bool RibExporter::begin() {
  const CameraFacts facts = active_camera_facts();
  write_structure();
  write_window(facts);
  file().print("FrameBegin 1\n");
  if (writes_textures_) write_texture_maps();
  write_output();
  write_camera(facts);
  // The order matters here: WorldBegin freezes the camera and picture settings, and the
  // transformation in force at that moment becomes world to camera. The lights come after it so
  // that their positions are in world space.
  file().print("WorldBegin\nOrientation \"rh\"\nSides ", sides(g_scene->opt.culling), '\n');
  int number = 0;
  for (const Light &light : g_scene->lights) {
    // Enabled lights are numbered 1, 2, 3 without gaps; a disabled one uses up no number.
    if (light.settings.enabled) write_light(light, ++number);
  }
  // The pairs belong to the patch corners (0,0), (1,0), (0,1) and (1,1), so v = 0 gets 1 and v = 1
  // gets 0. Polygons can carry their own st values, which write_polygons() inverts itself.
  file().print(
      "# Renderman's texture maps are inverted in 'v', so create a default inverted texture space\n"
      "TextureCoordinates 0 1 1 1 0 0 1 0\n");
  return true;
}

void RibExporter::write_structure() {
  QvLocalDateTime now;
  Qv_Get_Local_DateTime(&now);
  char time[48];
  std::snprintf(time, sizeof time, "%02d/%02d/%04d %02d:%02d:%02d", now.month + 1, now.day,
                now.year + 1900, now.hour, now.minute, now.second);
  file().print("##RenderMan RIB-Structure 1.1\n##Scene ", comment_text(file().path()),
               "\n##Creator ", kVersionText, "\n##CreationDate ", time,
               "\n##Frames 1\n##Shaders quivex1\n"
               "##CapabilitiesNeeded Programmable Shading, Bump Mapping\nversion 3.03\n");
}

void RibExporter::write_window(const CameraFacts &facts) {
  const Camera::Settings &camera = facts.camera.settings;
  const SceneOptions &opt = g_scene->opt;
  // The scene's resolution counts only if both numbers are positive; 640 by 0 falls back to the
  // camera's image size for both.
  const bool is_set = opt.resolution_x > 0 && opt.resolution_y > 0;
  file().print("Format ", is_set ? opt.resolution_x : facts.image_width, ' ',
               is_set ? opt.resolution_y : facts.image_height, ' ', facts.pixel_aspect, '\n');
  if (camera.form_mapping_type == tok::TYPE1) {
    file().print("FrameAspectRatio ", camera.window_width / camera.window_height, '\n');
  } else if (camera.form_mapping_type == tok::TYPE2) {
    file().print("FrameAspectRatio ", camera.form_aspect_ratio, '\n');
  }
  // In perspective the window is measured at the distance 1.
  const float distance = camera.projection == tok::PERSPECTIVE ? camera.window_distance : 1;
  // A window 4 wide at a distance of 2 gives x = 0.5 * 4 / 2 = 1, so the screen runs from -1 to 1.
  // Without perspective the same window runs from -2 to 2.
  const float x = 0.5f * facts.window_width / distance, y = 0.5f * facts.window_height / distance;
  file().print("ScreenWindow ", -x, ' ', x, ' ', -y, ' ', y, '\n');
}

void RibExporter::write_texture_maps() {
  const auto wrap = [](bool repeats) { return repeats ? "\"periodic\" " : "\"clamp\" "; };
  for (const Texture &texture : g_scene->textures) {
    // Maps are made only for textures that are switched on, in use and based on an image; the test
    // of image must precede the use of its file name.
    if (!texture.enabled || texture.procedural || texture.users == 0) continue;
    const ImageMapping &mapping = texture.mapping;
    if (!mapping.image) continue;
    const std::string &name = mapping.image->file_name;
    const std::string path = is_absolute_pathname(name) ? name : working_path(name);
    file().print("MakeTexture ", quoted(with_slashes(path)), ' ', map_name(texture), "\n\t",
                 wrap(mapping.wrap_u), wrap(mapping.wrap_v), "\"box\" 1.0 1.0\n");
  }
}

void RibExporter::write_output() {
  const std::string picture = string_to_lower(split_file_base_name(file().path())) + ".tif";
  file().print("# Uncomment the following line to cause output to be sent to a TIFF file\n",
               "# Display ", quoted(with_slashes(working_path(picture))), " \"file\" \"rgb\"\n",
               "# Uncomment the following for anti-aliased output\n# PixelSamples 2 2\n"
               "CropWindow 0 1 0 1\nHider \"hidden\" \"jitter\" [0.001]\n");
}

void RibExporter::write_camera(const CameraFacts &facts) {
  const Camera::Settings &camera = facts.camera.settings;
  const bool is_perspective = camera.projection == tok::PERSPECTIVE;
  // Projection has to come before ConcatTransform, since it resets the current transformation.
  // Perspective keeps its default field of view of 90 degrees, in which a screen unit equals one
  // unit at distance 1; write_window() scales its window to match.
  file().print("##CameraOrientation ", facts.look_from, ' ', facts.look_at, ' ', facts.look_up,
               "\nProjection ", is_perspective ? "\"perspective\"" : "\"orthographic\"",
               "\nClipping ", camera.hither, ' ', camera.yon, '\n');
  print_matrix("ConcatTransform", facts.world_to_eye);
  ++stats().cameras;
}

void RibExporter::write_light(const Light &light, int number) {
  const Light::Settings &settings = light.settings;
  const LightFacts facts = light_facts(light);
  ++stats().lights;
  file().print("# Current light source name = ", comment_text(light.name), '\n');
  const char *shader = "ambientlight";
  if (settings.model == tok::LIGHT_DIRECTION) {
    shader = "distantlight";
  } else if (settings.model == tok::LIGHT_POINT) {
    shader = "pointnofalloff";
    file().print(
        "# NOTE: We use the 'no-fall-off' light shader since Renderman's fall-off starts at 0 and "
        "Quivex's at the 'intensity-reference-distance'\n");
  } else if (settings.model == tok::LIGHT_SPOT) {
    shader = "roreruri";
    file().print(
        "# NOTE: We use the 'roreruri' light shader (instead of spotlight.sl) since Renderman's "
        "fall-off starts at 0 and Quivex's at the 'intensity-reference-distance'\n");
  }
  file().print("LightSource \"", shader, "\" ", number, '\n');
  print_list("lightcolor", QdVector{settings.colour.r, settings.colour.g, settings.colour.b});
  print_parameter("intensity", settings.intensity);
  if (settings.model == tok::LIGHT_DIRECTION) {
    const QdVector &from = settings.shine_from;
    // The light shines from this point towards the origin, which is along facts.direction. With
    // direction (0, 0, -1) and a shine_from of length 2, from becomes (0, 0, 2).
    print_list("from", facts.direction * -vector_length(from));
    print_list("to", "0 0 0");
  } else if (settings.model != tok::AMBIENT_COMP) {
    print_list("from", facts.position);
  }
  if (settings.model == tok::LIGHT_SPOT) {
    print_list("to", facts.target);
    // 30 degrees become about 0.524. The delta below is the soft rim inside the cone, not an
    // addition to it.
    print_parameter("coneangle", settings.cutoff * kRadians);
    print_parameter("conedeltaangle", settings.delta * kRadians);
    print_parameter("beamdistribution", settings.dropoff);
  }
}

// --- objects -------------------------------------------------------------------------------------

void RibExporter::begin_object(const Instance &instance, const QdMatrix &to_world) {
  ++stats().objects;
  // tok::DISABLED means that the instance has no override and takes the scene's culling.
  const Code own = instance.culling_override;
  file().print("AttributeBegin\nAttribute \"identifier\" \"name\" ", quoted(instance.name),
               "\nSides ", sides(own == tok::DISABLED ? g_scene->opt.culling : own), '\n');
  // Transform replaces the object's current matrix instead of adding to it, so to_world must hold
  // the whole way from object to world.
  print_matrix("Transform", to_world);
}

void RibExporter::write_shader(const Surface &surface) {
  ++stats().surfaces;
  const float opacity = surface.face_opacity;
  file().print("# Current Shader name = ", comment_text(surface.name), "\nOpacity [ ",
               QdVector{opacity, opacity, opacity}, " ]\nColor [ ", shader_colour(surface), " ]\n");
  if (const auto image = image_of(surface)) {
    file().print("Surface \"paintedplastic\"\n");
    print_parameter("texturename", map_name(image->texture));
  } else {
    file().print("Surface \"plastic\"\n");
  }
  print_parameter("Ka", surface.ambient);
  print_parameter("Kd", surface.diffuse);
  print_parameter("Ks", surface.specular);
  const bool is_metal = surface.phong_metal > 0.5f;
  // A specular colour set on the surface wins; without one, a metal reflects in its own colour and
  // anything else in white.
  print_list("specularcolor", surface.use_specular_colour ? vector_of(surface.specular_colour)
                              : is_metal                  ? vector_of(surface.colour)
                                                          : QdVector{1, 1, 1});
  // Roughness falls as shininess grows: 10 gives 0.05 and 50 gives 0.01. Zero is handled apart to
  // avoid a division by zero.
  print_parameter("roughness", surface.shininess == 0 ? 0 : 0.5 / surface.shininess);
}

bool RibExporter::mesh(Mesh &mesh, const WalkState &place) {
  report(Severity::info, "INFO_IP_EXPORT_FILE_NAME", "QV_RIB_Database_Callback()", "RIB");
  begin_object(instance_at(place), place.world_matrix());
  const bool complete = for_each_surface(mesh, [&](Mesh &piece, Surface &surface) {
    // Each call sets opacity, colour and surface shader anew, so these do not carry over from the
    // piece before.
    write_shader(surface);
    return write_polygons(piece, surface);
  });
  file().print("AttributeEnd\n");
  return complete;
}

bool RibExporter::write_polygons(Mesh &mesh, const Surface &surface) {
  // All values of a corner have one index, and none may be missing.
  fill_missing_normals(mesh);
  // Cs overrides Color at each vertex, so gaps take the same colour that write_shader() set.
  fill_missing_values(mesh[kColours], shader_colour(surface));
  fill_missing_values(mesh[kTextures], {0, 0, 0});
  if (!combine_indices(mesh)) return false;
  const vec<int32_t> &indices = mesh.indices(kVertices);
  file().print("AttributeBegin\nPointsPolygons\n");
  // First come the corner counts, then the corner indices, which count from 1 in the mesh and from
  // 0 in RIB: a 3 is written as 2.
  const bool has_lists =
      write_numbers(mesh.sizes.size(), [&](size_t i) { return mesh.sizes[i]; }) &&
      write_numbers(indices.size(), [&](size_t i) { return indices[i] - 1; });
  if (!has_lists) return false;

  // RenderMan's v runs the other way, so 0.25 becomes 0.75. This changes the piece itself, whose
  // coordinates stay inverted from here on.
  for (QdVector &uv : mesh[kTextures].data) uv.y = 1 - uv.y;
  constexpr struct {
    const char *name;
    MeshChannelId id;
    int components;
  } kParameters[] = {
      {"P", kVertices, 3}, {"st", kTextures, 2},  {"N", kNormals, 3},
      {"Cs", kColours, 3}, {"Os", kOpacities, 3},
  };
  for (const auto &[name, id, components] : kParameters) {
    if (mesh[id].empty()) continue;
    file().print("\t\"", name, "\" \n");
    if (!write_vectors(mesh[id].data, components)) return false;
  }
  file().print("AttributeEnd\n");
  stats().polygons += mesh.num_polygons();
  return true;
}

/// Breaks lines before they reach the edge of a terminal.
bool RibExporter::write_numbers(size_t count, const std::function<int64_t(size_t)> &number_at) {
  constexpr size_t kWidth = 78, kTab = 8;
  // The opening tab and bracket take 10 columns. With entries of 4 characters, 17 fit exactly, as
  // 10 + 17 * 4 = 78, and the 18th starts a new line at column 8.
  size_t width = kTab + 2;
  file().print("\t[ ");
  for (size_t i = 0; i < count; ++i) {
    if (!go_on(i, count)) return false;
    char text[24];
    // The longest int64_t has 20 characters with its sign, so to_chars() has room for every value,
    // and the remaining 4 bytes hold the two spaces.
    char *end = std::to_chars(text, text + 20, number_at(i)).ptr;
    *end++ = ' ';
    *end++ = ' ';
    const size_t length = end - text;
    if (width + length > kWidth) {
      file().print("\n\t");
      width = kTab;
    }
    file().print(std::string_view(text, length));
    width += length;
  }
  file().print("]\n");
  return true;
}

bool RibExporter::write_vectors(const vec<QdVector> &data, int components) {
  file().print("\t[\n");
  for (size_t i = 0; i < data.size(); ++i) {
    if (!go_on(i, data.size())) return false;
    const QdVector v = tidy(data[i]);
    file().print('\t', v.x, ' ', v.y);
    if (components == 3) file().print(' ', v.z);
    file().print('\n');
  }
  file().print("\t]\n");
  return true;
}

// --- patches -------------------------------------------------------------------------------------

bool RibExporter::takes_primitive(const Primitive &primitive, const Surface &surface,
                                  const QdMatrix &to_object, const WalkState &place) {
  const Instance &instance = instance_at(place);
  const bool is_patch = primitive.kind == tok::NURBPATCH || primitive.kind == tok::PATCH;
  // A projection gives texture coordinates to polygons only.
  if (!is_patch || instance.projection || instance.master->projection) return false;
  // The primitive's own matrix is applied first, then the place in the world. Each patch opens a
  // block of its own and so counts as an object.
  begin_object(instance, matrix_multiply(to_object, place.world_matrix()));
  write_shader(surface);
  if (primitive.kind == tok::NURBPATCH) {
    write_nurb_patch(static_cast<const NurbPatch &>(primitive));
  } else {
    write_bicubic_patch(static_cast<const BicubicPatch &>(primitive));
  }
  file().print("AttributeEnd\n");
  return true;
}

void RibExporter::write_nurb_patch(const NurbPatch &patch) {
  if (patch.texture) {
    file().print("TextureCoordinates [");
    // RIB lists the corners as (0,0), (1,0), (0,1), (1,1). If the patch stores (0,0), (1,0),
    // (1,1), (0,1), the order 3, 2, 0, 1 writes 0 1, 1 1, 0 0, 1 0, the same inverted layout as
    // the default in begin().
    for (const int corner : {3, 2, 0, 1}) {
      file().print(' ', (*patch.texture)[2 * corner], ' ', (*patch.texture)[2 * corner + 1]);
    }
    file().print(" ]\n");
  }
  file().print("NuPatch ");
  write_knots(patch.u);
  file().print('\t');
  write_knots(patch.v);
  file().print(patch.rational ? "\t\"Pw\" [\n" : "\t\"P\" [\n");
  for (const QvPoint &p : patch.points) {
    if (patch.rational) {
      // Pw takes homogeneous points, so x, y and z are multiplied by the weight: (1, 2, 3) with
      // weight 2 becomes 2 4 6 2.
      file().print("\t\t", xyz(p) * p.w, ' ', p.w, '\n');
    } else {
      file().print("\t\t", xyz(p), " \n");
    }
  }
  file().print("\t]\n");
}

// NuPatch reads this group for u and then for v. It expects as many knots as points plus order: 7
// points of order 4 need 11.
void RibExporter::write_knots(const NurbDirection &direction) {
  file().print(direction.points, ' ', direction.order, "\n\t[");
  for (const float knot : direction.knots) file().print(knot, ' ');
  file().print("]\n\t", direction.minimum, ' ', direction.maximum, '\n');
}

void RibExporter::write_bicubic_patch(const BicubicPatch &patch) {
  file().print("Basis\n");
  write_basis(patch.u);
  write_basis(patch.v);
  file().print("PatchMesh \"bicubic\" ", patch.u.points, " \"nonperiodic\" ", patch.v.points,
               " \"nonperiodic\"\n\t\"P\" [\n");
  for (const QdVector &p : patch.points) file().print('\t', p, '\n');
  file().print("\t]\n");
}

// The step is how far one curve piece lies from the next: 7 control points give 2 pieces with the
// Bezier step of 3, and 4 pieces with the step of 1 that goes with a written matrix.
void RibExporter::write_basis(const PatchDirection &direction) {
  if (direction.basis.type == tok::BEZIER) {
    file().print("\t \"bezier\" 3 \n");
    return;
  }
  const BasisMatrix basis = setup_bicubic_matrix(direction.basis);
  QdMatrix matrix;
  for (int i = 0; i < 4; ++i) {
    for (int k = 0; k < 4; ++k) matrix.m[i][k] = static_cast<float>(basis.m[i][k]);
  }
  file().print("\t[\n");
  write_matrix(file(), matrix, 1);
  file().print("\t] 1\n");
}

}  // namespace

std::unique_ptr<Exporter> make_rib_exporter() {
  return std::make_unique<RibExporter>();
}

}  // namespace qv
