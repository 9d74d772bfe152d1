// 3D Studio files: a tree of chunks, each with its number and its length. Their z axis points up.
//
//  3ds.cpp            the file, its names and its meshes
//  3ds_materials.cpp  surfaces
//  3ds_maps.cpp       their images
//  3ds_settings.cpp   views, background, fog, camera and lights
//  3ds_smoothing.cpp  which triangles are smooth between each other
#pragma once

#include <span>
#include <unordered_map>
#include <unordered_set>

#include "export/exporter.h"
#include "export/names.h"
#include "export/scene_facts.h"

namespace qv {

/// Opens a chunk, whose length is filled in at the end of the scope.
class Chunk3ds {
 public:
  Chunk3ds(ExportFile &file, uint32_t id) : file_(file), start_(file.position()) {
    file.u16(id);
    file.u32(0);
  }
  Chunk3ds(const Chunk3ds &) = delete;
  ~Chunk3ds() { file_.patch_u32(start_ + 2, static_cast<uint32_t>(file_.position() - start_)); }

 private:
  ExportFile &file_;
  const uint64_t start_;
};

/// A part of 1 as a whole percentage, cut off at 100.
void write_percentage_3ds(ExportFile &file, double part);

/// Unique names of limited length: "Sphere", "Sphere___1", "Sphere___2" ...
class Names3ds {
 public:
  explicit Names3ds(size_t longest) : longest_(longest) {}
  std::string issue(std::string_view name);

 private:
  const size_t longest_;
  std::unordered_map<std::string, int> last_number_;
  std::unordered_set<std::string> issued_;
};

class Exporter3ds : public Exporter {
 public:
  Exporter3ds()
      : Exporter({.caller = "QV_Export_3D_Studio_File()",
                  .label = "3D Studio",
                  .announces_capture = true}) {}

 private:
  CaptureOptions capture_options() const override {
    return {
        .colours = false, .tangents = false, .triangulate_all = true, .tessellate_concave = true};
  }
  bool begin() override;
  bool mesh(Mesh &mesh, const WalkState &place) override;
  bool end() override;

  // --- meshes ---
  class Pieces;
  bool write_object(const Mesh &mesh, const Pieces &piece, std::span<const uint32_t> masks,
                    const std::string &name, const Instance &instance, bool is_hidden);
  bool write_coordinates(const Mesh &mesh, const Pieces &piece, const std::string &name);
  bool write_faces(const Mesh &mesh, const Pieces &piece, std::span<const uint32_t> masks,
                   const std::string &name);
  void write_face_materials(std::span<const SurfaceRef> surfaces);

  // --- in 3ds_materials.cpp ---
  bool write_materials();
  void write_material(const Surface &surface, const std::string &name);

  // --- in 3ds_settings.cpp ---
  void write_views(std::string_view camera_name);
  void write_ambient_light();
  void write_background();
  void write_fog();
  void write_camera(const CameraFacts &facts, const std::string &name);
  void write_lights();
  void write_light(const Light &light, const LightFacts &facts, const QdVector &position);

  // --- values ---
  void write_text(std::string_view text);
  void write_point(const QdVector &p) { file().vector({p.x, -p.z, p.y}); }
  void write_flag(uint32_t id) { Chunk3ds chunk(file(), id); }
  void write_colour(uint32_t id, const QdColor &colour, float scale = 1);
  void write_byte_colour(uint32_t id, const QdColor &colour, double scale);

  static constexpr char kObjectCaller[] = "QV_3DS_Write_Mesh_Data_SubEntryPoint()";
  static constexpr size_t kNameLength = 10, kMaterialNameLength = 16;
  Names3ds object_names_{kNameLength};  ///< also of the camera and the lights
  Names3ds material_names_{kMaterialNameLength};
  std::unordered_map<const Surface *, std::string> materials_;
};

}  // namespace qv
