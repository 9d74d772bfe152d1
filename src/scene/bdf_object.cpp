// Master objects in scene files, and the texture projections that instances have as well.
#include "core/choices.h"
#include "core/report.h"
#include "scene/axes.h"
#include "scene/bdf_fields.h"
#include "scene/bdf_node.h"
#include "scene/scene.h"

namespace qv {

namespace {

// Writes master objects as blocks 1000 and reads them back, along with the surface, projection and
// axes that instances share. While reading, a Definition adds the object on its name packet, takes
// settings until packet 5 and treats what follows as primitives. Which object and primitive are
// current is kept in the scene, so the definition has to be closed there on every way out.
// finish() does so after a complete read; otherwise the destructor closes it and deletes the
// object.
constexpr char kCaller[] = "QV_Read_BDF_Object()";

void projection_fields(auto &f, auto &projection) {
  f.flag(13, projection.enabled);
  // The last argument matters for writing alone: a model without a file code is written as
  // SPHERICAL. On reading, an unknown code is reported and the field keeps its value.
  f.code(2035, projection.model, kProjectionModels, tok::SPHERICAL);
  f.code(2036, projection.coord_system, kProjectionSystems, tok::OBJECT);
  f.vertex(2037, projection.origin);
  f.vertex(2038, projection.upoint);
  f.vertex(2039, projection.vpoint);
  f.vertex(2389, projection.wpoint);
  f.vertex(2069, projection.u_axis);
  f.vertex(2070, projection.v_axis);
  f.vertex(2071, projection.w_axis);
  f.real(2072, projection.u_length);
  f.real(2073, projection.v_length);
  f.real(2388, projection.w_length);
}

void write_object(BdfWriter &file, const Object &object) {
  const BdfWriter::Block block(file, 1000);
  // Has to come first, since the reader accepts no other packet before the object has a name.
  file.string(6, object.name);
  file.bounding_box(object.bounding_box);
  file.matrix(3, object.matrix);
  write_node_surface(file, object);
  write_node_blocks(file, object);
  file.shorts(20, object.opened);
  // An empty packet that switches the reader to primitives. It gives packets 3 and 7 a new
  // meaning: before it they belong to the object, after it to the current primitive and to the
  // primitives' surface.
  file.header(5, 0);
  for (const auto &primitive : object.primitives) {
    primitive->write(file);
    // Follows its primitive, because the reader gives a matrix to the primitive read last.
    if (primitive->matrix) file.matrix(3, *primitive->matrix);
  }
}

/// The object that a block defines. It goes again when its block can't be read.
class Definition {
 public:
  Definition(BdfReader &file, ReadPrimitive read_primitive)
      : file_(file), read_block_(read_primitive), scene_(*g_scene) {}
  Definition(const Definition &) = delete;
  ~Definition() {
    // close() runs first, so the scene no longer points to the object or its primitive when they
    // are deleted. After finish() the definition is not open and the object stays.
    if (is_open()) delete_object(close());
  }

  bool read_packet(uint16_t opcode) {
    if (opcode == 6 && !object_) return begin();
    if (!object_) return false;
    return in_primitives_ ? read_primitive(opcode) : read_setting(opcode);
  }

  void finish() {
    if (!is_open()) return;
    close();
    // The primitives have grown the box while they were read; the stored one holds.
    if (bounding_box_) object_->bounding_box = bounding_box_;
    compute_object_axes(*object_, false);
  }

 private:
  bool begin() {
    std::string name = file_.read_string();
    if (name.empty()) {
      file_.report_bad_value();
      file_.abandon_block();
      // The packet itself was known, hence true. object_ stays null, so read_packet() would refuse
      // whatever else came from this block.
      return true;
    }
    // A second "cube" may become "cube#2"; the translation recorded with it leads instances in the
    // file to the new object.
    if (scene_.objects.find(name)) name = make_name_unique(tok::OBJECT, name);
    object_ = add_object(name);
    scene_.defining_object = true;
    return true;
  }

  /// A fatal report on the way may have ended the definition already.
  bool is_open() const { return object_ && scene_.object_being_defined == object_; }
  Object &close() {
    scene_.defining_object = false;
    scene_.object_being_defined = nullptr;
    scene_.current_primitive = nullptr;
    return *object_;
  }

  bool read_setting(uint16_t opcode) {
    switch (opcode) {
      case 2:
        bounding_box_ = read_box();
        object_->bounding_box = bounding_box_;
        return true;
      case 3:
        object_->matrix = file_.read_matrix();
        return true;
      case 20:
        object_->opened = file_.read_flag();
        return true;
      case 5:
        // There is no way back: from here to the end of the block, packets go to read_primitive().
        in_primitives_ = true;
        return true;
    }
    return read_node_setting(file_, opcode, *object_);
  }

  std::optional<BoundingBox> read_box() {
    const BoundingBox box = file_.read_bounding_box();
    const QdVector extent = box.maximum - box.minimum;
    // A flat box with an extent of 0 is valid. A minimum of 0 with a maximum of -1 is reported, as
    // is NaN, which fails each comparison; an earlier valid box, if there was one, then stays.
    if (extent.x >= 0 && extent.y >= 0 && extent.z >= 0) return box;
    file_.report_bad_value();
    return bounding_box_;
  }

  bool read_primitive(uint16_t opcode) {
    switch (opcode) {
      case 3:
        // A matrix ahead of the first primitive has nothing to belong to and counts as unknown.
        if (!scene_.current_primitive) return false;
        scene_.current_primitive->matrix = file_.read_matrix();
        return true;
      case 7:
        // A surface that isn't found leaves the current one in force. The packet still counts as
        // known, so reading goes on.
        if (Surface *surface = read_surface(file_)) set_object_surface(*surface);
        return true;
      case 1072:
      case 1074:
      case 1078:
        // Primitives of extensions, which this library does not have.
        file_.fail();
        return true;
    }
    bool known = false;
    // The result tells whether the opcode is known, not whether it was read. A known primitive
    // that can't be read fails the file instead, and an unknown one just returns false.
    if (!read_block_(file_, opcode, known) && known) file_.fail();
    return known;
  }

  BdfReader &file_;
  const ReadPrimitive read_block_;
  Scene &scene_;
  Object *object_ = nullptr;
  // Stays empty until a valid box has been read; finish() then leaves the box that the primitives
  // have built up.
  std::optional<BoundingBox> bounding_box_;
  bool in_primitives_ = false;
};

}  // namespace

void SurfaceSwitch::write(BdfWriter &file) const {
  // Stands among the primitives, where read_primitive() takes it as the surface to set from there
  // on.
  file.string(7, surface->name);
}

Surface *read_surface(BdfReader &file) {
  // A surface renamed on reading is found under its new name through the translation.
  return find_surface_or_report(translate_name(tok::SURFACE, file.read_string()));
}

void write_node_surface(BdfWriter &file, const HierarchyNode &node) {
  if (node.surface) file.string(7, node.surface->name);
}

void write_node_blocks(BdfWriter &file, const HierarchyNode &node) {
  if (node.projection) {
    const BdfWriter::Block block(file, 1016);
    BdfFieldWriter fields(file);
    projection_fields(fields, *node.projection);
  }
  write_axes(file, node.axes);
}

bool read_node_setting(BdfReader &file, uint16_t opcode, HierarchyNode &node) {
  switch (opcode) {
    case 7:
      if (Surface *surface = read_surface(file)) node.surface = surface;
      return true;
    case 1016:
      // An existing projection is kept and changes only where the block has a packet; a new one
      // starts from its defaults.
      if (!node.projection) node.projection = std::make_unique<TextureProjection>();
      return file.read_block(running_command(), 1016, [&](uint16_t packet) {
        BdfFieldReader field(file, packet);
        projection_fields(field, *node.projection);
        return field.found();
      });
    case 1096:
      return read_axes(file, node.axes);
  }
  return false;
}

void write_bdf_objects(BdfWriter &file, const BdfSelection &selection) {
  write_selected(file, selection, g_scene->objects, find_object, write_object);
}

bool read_bdf_object(BdfReader &file, ReadPrimitive read_primitive) {
  // Lives until this function returns, so a block that fails leaves the definition open and the
  // destructor removes the partly read object.
  Definition definition(file, read_primitive);
  const bool read = file.read_block(
      kCaller, 1000, [&](uint16_t opcode) { return definition.read_packet(opcode); });
  if (read) definition.finish();
  return read;
}

}  // namespace qv
