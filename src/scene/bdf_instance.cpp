// Instances in scene files.
#include <array>

#include "scene/bdf_fields.h"
#include "scene/bdf_node.h"
#include "scene/scene.h"

namespace qv {

namespace {

// Writes instances as blocks 1052 and reads them back. Name and master lead each block, because
// the reader can make the instance only once it has both and answers false for other packets until
// then. Settings go straight into the instance as they are read, while parents, light overrides
// and disabled instances are collected by name. They are applied or queued after the block has
// been read completely. When reading fails, a new instance is deleted, and "world", which existed
// before, gets its old state back.
constexpr char kCaller[] = "QV_Read_BDF_Instance()";
constexpr char kWorld[] = "world";

// Bits of the flags packet, which holds each as a value of its own.
enum : int16_t { kCastsShadows = 1, kShadowed = 2, kHidden = 4, kInheritHidden = 8 };

void reflect_map_fields(auto &f, auto &map) {
  f.flag(2407, map.use_global_values);
  automap_fields(f, map.settings);
}

void cube_map_fields(auto &f, auto &map) {
  f.flag(2408, map.use_global_values);
  f.vertex(2409, map.origin_offset);
  automap_fields(f, map.settings);
}

// Disabled instances come first, each in a block 1104 of its own that holds the name, and the
// settings in `fields` follow. The list is written from head to tail; queue_references() relies on
// that order when it rebuilds the list.
template <class Map, class Fields>
void write_automap(BdfWriter &file, uint16_t opcode, const Map &map, Fields fields) {
  const BdfWriter::Block block(file, opcode);
  for (const Instance *disabled : map.disabled_instances) {
    const BdfWriter::Block entry(file, 1104);
    file.string(17, disabled->name);
  }
  BdfFieldWriter writer(file);
  fields(writer, map);
}

void write_instance(BdfWriter &file, const Instance &instance) {
  const BdfWriter::Block block(file, 1052);
  file.string(17, instance.name);
  // Written even without a master: the reader creates the instance on this packet, and an empty
  // name makes it a null instance.
  file.string(6, instance.master ? std::string_view(instance.master->name) : "");
  if (instance.parent) {
    file.string(18, instance.parent->name);
    // 1 stands for a parent that is an instance, 0 for a master object. The reader picks the kind
    // of reference by this value.
    file.shorts(19, !instance.parent->is_object());
  }
  file.matrix(3, instance.matrix);
  write_node_surface(file, instance);
  // Four values in fixed order, not one combined mask: an instance that casts shadows, is
  // shadowed, is visible and inherits hiding gives 1, 2, 0, 8. The reader takes them one by one as
  // flags.
  file.shorts(2345, instance.casts_shadows ? kCastsShadows : 0, instance.shadowed ? kShadowed : 0,
              instance.hidden ? kHidden : 0, instance.inherit_hidden ? kInheritHidden : 0);
  file.shorts(2029, culling_to_file_code(instance.culling_override));
  file.shorts(20, instance.opened);
  for (const DisabledLight &entry : instance.disabled_lights) {
    const BdfWriter::Block light(file, 1014);
    file.string(9, entry.light->name);
    file.shorts(12, entry.illumination, entry.diffuse, entry.specular);
  }
  write_node_blocks(file, instance);
  // The field lists are templates through their auto parameters and can't be passed as values
  // themselves, hence the lambda around each.
  write_automap(file, 1100, instance.auto_reflect_map,
                [](auto &f, const auto &map) { reflect_map_fields(f, map); });
  write_automap(file, 1102, instance.auto_cube_map,
                [](auto &f, const auto &map) { cube_map_fields(f, map); });
}

/// Everything that a block can change of "world", which is there before the file is read.
class WorldBackup {
 public:
  explicit WorldBackup(const Instance &world)
      : matrix_(world.matrix),
        surface_(world.surface),
        opened_(world.opened),
        axes_(world.axes),
        attributes_(world) {
    // The projection is held by pointer and read_node_setting() changes an existing one in place,
    // so its contents have to be copied.
    if (world.projection) projection_ = std::make_unique<TextureProjection>(*world.projection);
  }
  void restore(Instance &world) {
    world.matrix = matrix_;
    world.surface = surface_;
    world.opened = opened_;
    world.axes = axes_;
    // Moves the copy out, so a backup can be restored once. If "world" had no projection, this
    // removes one that the block has added.
    world.projection = std::move(projection_);
    // Assigns just the attributes part of the instance; its name, for one, stays untouched.
    static_cast<InstanceAttributes &>(world) = attributes_;
  }

 private:
  QdMatrix matrix_;
  SurfaceRef surface_;
  bool opened_;
  QdAxes axes_;
  std::unique_ptr<TextureProjection> projection_;
  InstanceAttributes attributes_;
};

class InstanceReader {
 public:
  explicit InstanceReader(BdfReader &file) : file_(file) {}

  bool read() {
    const bool read =
        file_.read_block(kCaller, 1052, [&](uint16_t opcode) { return read_packet(opcode); });
    // The block ended before an instance was made or taken, so there is nothing to undo or to
    // queue.
    if (!instance_) return read;
    if (read) {
      queue_references();
    } else if (world_backup_) {
      world_backup_->restore(*instance_);
    } else {
      delete_instance(*instance_);
    }
    return read;
  }

 private:
  // One block 1014. A block without packet 12 keeps the three defaults, and since
  // queue_references() acts on false values alone, it changes nothing.
  struct LightOverride {
    std::string light;
    std::array<bool, 3> on = {true, true, true};  ///< illumination, diffuse, specular
  };

  // The state follows from two members: no name yet, a name but no instance, and an instance. A
  // second packet 17 or 6 matches neither condition, falls through to the last line and comes out
  // as unknown.
  bool read_packet(uint16_t opcode) {
    if (opcode == 17 && name_.empty()) {
      name_ = file_.read_string();
      if (name_.empty()) refuse();
      return true;
    }
    if (opcode == 6 && !name_.empty() && !instance_) {
      create(file_.read_string());
      return true;
    }
    return instance_ && read_setting(opcode);
  }

  void refuse() {
    file_.report_bad_value();
    file_.abandon_block();
  }

  void create(const std::string &master) {
    if (name_ == kWorld) {
      // "world" can't be an instance of an object, so a master is refused before anything has been
      // changed or backed up.
      if (!master.empty()) return refuse();
      instance_ = g_scene->world;
      world_backup_.emplace(*instance_);
      // Comes after the backup, which thus keeps the old value, and before packet 20, which can
      // still override it.
      instance_->opened = true;
      return;
    }
    if (g_scene->instances.find(name_)) {
      // With "lamp" in the scene, the new one may become "lamp#2". The call also records the
      // translation, by which later references to "lamp" in the file find it.
      name_ = make_name_unique(tok::INSTANCE, name_);
    }
    // The master may itself have been renamed when its block was read, so its name is translated
    // first.
    instance_ = master.empty() ? create_null_instance(name_)
                               : add_instance(translate_name(tok::OBJECT, master), name_);
    if (!instance_) file_.abandon_block();
  }

  bool read_setting(uint16_t opcode) {
    Instance &instance = *instance_;
    switch (opcode) {
      case 18:
        // The parent may come later in the file, so just its name is kept until
        // queue_references().
        parent_ = file_.read_string();
        return true;
      case 19:
        parent_kind_ =
            file_.read_flag() ? Resolve::instance_below_instance : Resolve::instance_below_object;
        return true;
      case 3:
        instance.matrix = file_.read_matrix();
        return true;
      case 2345:
        read_flags();
        return true;
      case 20:
        instance.opened = file_.read_flag();
        return true;
      case 1014:
        return read_light_override();
      case 1100:
        // Starts from defaults, since "world" may hold earlier settings that would otherwise
        // survive wherever the block has no packet for them.
        instance.auto_reflect_map = {};
        return read_automap(opcode, instance.auto_reflect_map, reflect_disabled_,
                            [](auto &f, auto &map) { reflect_map_fields(f, map); });
      case 1102:
        instance.auto_cube_map = {};
        return read_automap(opcode, instance.auto_cube_map, cube_disabled_,
                            [](auto &f, auto &map) { cube_map_fields(f, map); });
    }
    BdfFieldReader field(file_, opcode);
    field.culling(2029, instance.culling_override);
    return field.found() || read_node_setting(file_, opcode, instance);
  }

  void read_flags() {
    Instance &instance = *instance_;
    instance.casts_shadows = file_.read_flag();
    instance.shadowed = file_.read_flag();
    instance.hidden = file_.read_flag();
    // Files of version 1.6 hold three values here, those of 1.7 or 2.0 four. The && below skips
    // the read for the older ones, which would ask for a value that the packet does not have.
    const bool has_inherit_hidden = file_.major_version != 1 || file_.minor_version >= 7;
    instance.inherit_hidden = has_inherit_hidden && file_.read_flag();
  }

  bool read_light_override() {
    LightOverride &entry = light_overrides_.emplace_back();
    return file_.read_block(kCaller, 1014, [&](uint16_t opcode) {
      switch (opcode) {
        case 9:
          // Translated at once, because the override is applied by name at the end of this block
          // and does not pass through the queue.
          entry.light = translate_name(tok::LIGHT, file_.read_string());
          return true;
        case 12:
          for (bool &on : entry.on) on = file_.read_flag();
          return true;
      }
      return false;
    });
  }

  template <class Map, class Fields>
  bool read_automap(uint16_t start, Map &map, std::vector<std::string> &disabled, Fields fields) {
    return file_.read_block(kCaller, start, [&](uint16_t opcode) {
      if (opcode == 1104) return read_disabled_instance(disabled);
      // A field reader matches a single opcode, so every packet needs a fresh one.
      BdfFieldReader field(file_, opcode);
      fields(field, map);
      return field.found();
    });
  }

  bool read_disabled_instance(std::vector<std::string> &disabled) {
    constexpr char kListCaller[] = "QV_BDF_Read_AutoRefMap_DisabledInstList()";
    return file_.read_block(kListCaller, 1104, [&](uint16_t opcode) {
      if (opcode != 17) return false;
      // Kept as the file spells it; resolve() translates it when the instances that come later
      // have their final names.
      disabled.push_back(file_.read_string());
      return true;
    });
  }

  /// The lists of exceptions take each new entry to their head, so the last one goes first.
  void queue_references() {
    // The final name, after any renaming: resolve() looks the referring instance up without
    // translating it.
    const std::string &name = instance_->name;
    // Blocks for lights A and B are taken as B, then A. With each put at the head, the list reads
    // A, B again, as in the file.
    for (auto entry = light_overrides_.rbegin(); entry != light_overrides_.rend(); ++entry) {
      constexpr Code kComponents[] = {tok::ILLUMINATION, tok::DIFFUSE_COMP, tok::SPECULAR_COMP};
      for (int i = 0; i < 3; ++i) {
        if (!entry->on[i]) change_disabled_light(*instance_, entry->light, kComponents[i], false);
      }
    }
    // Needs packet 19, as the parent's name alone doesn't tell its kind. "world" is the root of
    // its own and is never attached, whatever the block says.
    if (parent_kind_ && !world_backup_) queue_reference(*parent_kind_, name, parent_);
    queue_disabled(Resolve::reflectmap_disabled, reflect_disabled_);
    queue_disabled(Resolve::cubemap_disabled, cube_disabled_);
  }

  void queue_disabled(Resolve kind, const std::vector<std::string> &names) {
    for (auto name = names.rbegin(); name != names.rend(); ++name) {
      queue_reference(kind, instance_->name, *name);
    }
  }

  BdfReader &file_;
  std::string name_;
  Instance *instance_ = nullptr;
  // Filled for "world" alone, so it also serves as the mark that instance_ was not made by this
  // reader.
  std::optional<WorldBackup> world_backup_;
  std::string parent_;
  std::optional<Resolve> parent_kind_;
  std::vector<LightOverride> light_overrides_;
  std::vector<std::string> reflect_disabled_, cube_disabled_;
};

}  // namespace

void write_bdf_instances(BdfWriter &file, const BdfSelection &selection) {
  // Without objects there is nothing to see, and no instance is kept.
  if (g_scene->objects.empty()) return;
  write_selected(file, selection, g_scene->instances, find_instance, write_instance);
}

bool read_bdf_instance(BdfReader &file) {
  // A new reader for each block keeps names and collected references from leaking into the next
  // one.
  return InstanceReader(file).read();
}

}  // namespace qv
