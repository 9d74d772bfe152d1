// Worlds in VRML 1.0 and 2.0: one exporter for both, whose nodes lie deeper in a 2.0 file.
#pragma once

#include "export/exporter.h"
#include "export/names.h"
#include "export/scene_facts.h"
#include "export/surface_image.h"

namespace qv {

/// A turn around a unit axis by an angle in radians.
struct VrmlRotation {
  double x, y, z, angle;
};

/// What turns VRML's own view, along -z with y up, into the camera's. Nothing when they agree, or
/// when the vectors make no view.
std::optional<VrmlRotation> compute_vrml_orientation(const QdVector &look_from,
                                                     const QdVector &look_at,
                                                     const QdVector &look_up);

/// The size of highlights, from 0 for wide ones to 1.
float vrml_shininess(const Surface &surface);

/// The pixels of an image file as VRML holds them.
struct VrmlImage {
  int width, height, channels;
  vec<uint8_t> pixels;  ///< the bottom row first, the channels of a pixel side by side
};

/// Looks for an image file along the search path of textures, then beside the exported file.
std::optional<VrmlImage> read_vrml_image(const std::string &name, const std::string &exported_path);
void write_vrml_pixels(ExportFile &file, const VrmlImage &image);

class VrmlExporter : public Exporter {
 public:
  VrmlExporter();

 private:
  CaptureOptions capture_options() const override {
    return {.colours = false,
            .textures = writes_textures_,
            .tangents = false,
            .tessellate_concave = true,
            .keep_missing = false};
  }

  bool begin() override;
  bool mesh(Mesh &mesh, const WalkState &place) override;
  bool end() override;

  bool is_vrml1() const { return version_ == 10; }

  // --- vrml.cpp ---
  void write_camera();
  void write_light(const Light &light);
  bool write_materials();
  void write_material(const Surface &surface);

  // --- vrml_shape.cpp ---
  bool write_vrml1_shape(const Mesh &mesh);
  bool write_vrml2_shape(const Mesh &mesh, const Surface &surface);
  void write_vrml2_material(const Surface &surface);

  /// Polygons that follow each other, from `first` up to `end`.
  struct Run {
    int32_t first, end;
    size_t first_corner;
  };
  bool write_face_set(const Mesh &mesh, const Run &run, bool has_image);

  /// The image that a mesh of that surface is to show.
  std::optional<SurfaceImage> image_for(const Mesh &mesh, const Surface &surface) const;
  bool shows_images(const Mesh &mesh) const;
  void write_image(const SurfaceImage &image);
  std::string image_url(const std::string &file_name) const;

  bool write_points(const vec<QdVector> &points, int tabs);
  bool write_texture_points(const vec<QdVector> &points, int tabs);
  bool write_indices(const Mesh &mesh, MeshChannelId id, const Run &run, int tabs);

  const std::string &name_of(const Surface &surface);

  bool writes_textures_ = false, embeds_images_ = false, adds_prefix_ = false;
  int16_t version_ = 10;
  std::string url_prefix_;

  static bool is_keyword(std::string_view name) { return name == "DEF" || name == "USE"; }
  UniqueNames names_{{.before_number = "_", .is_reserved = is_keyword}};
  std::unordered_map<const Surface *, std::string> surface_names_;
};

}  // namespace qv
