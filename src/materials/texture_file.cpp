// Textures in scene files.
#include <set>

#include "core/report.h"
#include "materials/texture_image.h"
#include "materials/textures.h"
#include "scene/bdf_fields.h"
#include "scene/bdf_node.h"
#include "scene/scene.h"

namespace qv {
namespace {

// The one texture that a block may change in place: read_name gives a block with any other name
// already in use a new name.
constexpr char kDefaultTexture[] = "default";

// The writer and the reader share these packet numbers, so a changed value no longer matches files
// already written. The field lists below carry the numbers of their packets in place.
enum : uint16_t {
  kTextureBlock = 0x41a,
  kName = 0x8,
  kEnabled = 0xd,
  kKind = 0x88c,
  kImageName = 0xf,
  kPatternName = 0x895,
  kMatrix = 0x89c,
  kInverse = 0x89d,
  kMatrixClass = 0x89e
};

// --- packets that are kept in another form than the settings ------------------------------------

void tolerance(BdfFieldWriter &f, const AlphaSource &alpha) {
  const auto &[red, green, blue] = alpha.tolerance;
  f.file().shorts(0x950, red, green, blue);
}

// The values come in the order in which the writer puts them: red, green, blue. Each is limited to
// 0 to INT16_MAX.
void tolerance(BdfFieldReader &f, AlphaSource &alpha) {
  if (!f.at(0x950)) return;
  for (uint16_t &value : alpha.tolerance) f.file().read_short(value, 0, INT16_MAX);
}

// Only the map's name and one flag go into the file, not its colours. Without a map no packet is
// written, and a reader then leaves its pattern's map as it was.
void colour_map(BdfFieldWriter &f, const PatternParams &pattern) {
  if (!pattern.colour_map) return;
  f.file().string(0xa, pattern.colour_map->name);
  f.flag(0xe, pattern.colour_map->interpolation != tok::LINEAR);
}

void colour_map(BdfFieldReader &f, PatternParams &pattern) {
  if (f.at(0xa)) {
    const std::string name = f.file().read_string();
    // An empty name is looked up as "none". The map that the pattern has so far goes along as the
    // second argument.
    pattern.colour_map = find_or_load_colormap(name.empty() ? "none" : name, pattern.colour_map);
  }
  // The value is read only to get past the packet's data.
  if (f.at(0xe)) f.file().read_flag();  // the colour map's own file says it
}

void octaves(BdfFieldWriter &f, const PatternParams &pattern) {
  f.file().shorts(0x897, pattern.octaves);
}

void octaves(BdfFieldReader &f, PatternParams &pattern) {
  if (f.at(0x897)) f.file().read_short(pattern.octaves, 0, kMaxOctaves);
}

// No transform means no packets, and so the optional stays empty on reading.
void transform(BdfFieldWriter &f, const std::optional<TextureTransform> &transform) {
  if (!transform) return;
  f.file().matrix(kMatrix, transform->matrix);
  f.file().matrix(kInverse, transform->inverse);
  f.file().shorts(kMatrixClass, transform->matrix_class);
}

void transform(BdfFieldReader &f, std::optional<TextureTransform> &transform) {
  // A reader sees one packet at a time, so whichever of the three comes first creates the
  // transform and the others fill in the same one.
  const auto here = [&](uint16_t opcode) {
    if (!f.at(opcode)) return false;
    if (!transform) transform.emplace();
    return true;
  };
  if (here(kMatrix)) transform->matrix = f.file().read_matrix();
  if (here(kInverse)) transform->inverse = f.file().read_matrix();
  if (here(kMatrixClass)) {
    f.file().read_short(transform->matrix_class, 0, static_cast<int>(MatrixClass::general));
  }
}

// --- the lists of packets -----------------------------------------------------------------------

void image_fields(auto &f, auto &texture, auto &image_type) {
  // One list serves both directions. A BdfFieldWriter writes a packet at each line; a
  // BdfFieldReader is made for a single opcode, and only the line with that opcode reads. The
  // parameters are auto so that the writer can pass const settings and the reader ones it can
  // change.
  auto &mapping = texture.mapping;
  f.flag(0x88d, texture.map_matrix_computed);
  f.image_type(0x88e, image_type);
  f.sampling(0x88f, mapping.sampling);
  f.flag(0x890, mapping.ewa_pyramid);
  f.number(0x891, mapping.ewa_clamp, 0);
  auto &window = mapping.window;
  // One packet holds all four edges, in the order u_min, v_min, u_max, v_max, so their order here
  // is part of the file format.
  f.reals(0x892, BoundedReal{window.u_min, 0, 1}, BoundedReal{window.v_min, 0, 1},
          BoundedReal{window.u_max, 0, 1}, BoundedReal{window.v_max, 0, 1});
  f.flag(0x893, mapping.wrap_u);
  f.flag(0x894, mapping.wrap_v);
  f.real(0x970, mapping.mipmap_blur, 0);
  f.alpha_source(0x94e, mapping.alpha.type);
  f.colour(0x94f, mapping.alpha.key_colour);
  tolerance(f, mapping.alpha);
  f.flag(0x951, mapping.alpha.invert);
}

void pattern_fields(auto &f, auto &texture) {
  auto &pattern = texture.pattern;
  f.colour(0x92e, pattern.colour1);
  f.colour(0x92f, pattern.colour2);
  f.colour(0x930, pattern.colour3);
  colour_map(f, pattern);
  octaves(f, pattern);
  f.real(0x898, pattern.turbulence);
  f.real(0x899, pattern.frequency);
  auto &p = pattern.param;
  // The lower bound of -FLT_MAX lets negative parameters through.
  f.reals(0x89a, BoundedReal{p[0], -FLT_MAX}, BoundedReal{p[1], -FLT_MAX},
          BoundedReal{p[2], -FLT_MAX}, BoundedReal{p[3], -FLT_MAX}, BoundedReal{p[4], -FLT_MAX},
          BoundedReal{p[5], -FLT_MAX});
  f.real(0x89b, pattern.fractal_weight);
  transform(f, texture.transform);
}

// --- writing -------------------------------------------------------------------------------------

class TextureWriter {
 public:
  explicit TextureWriter(BdfWriter &file) : file_(file) {}

  void write(const Texture &texture) {
    const BdfWriter::Block block(file_, kTextureBlock);
    file_.string(kName, texture.name);
    file_.shorts(kEnabled, texture.enabled);
    // The kind has to precede the settings, because the reader starts its settings afresh at this
    // packet and would lose whatever came before. The name and the enabled flag may precede it, as
    // the reader keeps them apart.
    file_.shorts(kKind, texture.procedural);
    if (texture.procedural) {
      write_pattern(texture);
    } else {
      write_image(texture);
    }
  }

 private:
  // Expects a texture that has its image: the pointer is followed without a test.
  void write_image(const Texture &texture) {
    const TextureImage &image = *texture.mapping.image;
    file_.string(kImageName, image.file_name);
    BdfFieldWriter fields(file_);
    image_fields(fields, static_cast<const TextureSettings &>(texture), image.type);
    // Several textures can share an image. insert() tells whether this file has met it before, so
    // the stamp is written only with the first texture that uses it.
    const bool is_first = images_.insert(&image).second;
    if (is_first && image.stamp) write_bdf_snapshot_image(file_, *image.stamp, StampBlock::image);
  }

  void write_pattern(const Texture &texture) {
    // This stamp belongs to the texture itself, unlike that of an image, and is left out while it
    // holds no picture.
    if (texture.stamp && texture.stamp->present) {
      write_bdf_snapshot_image(file_, *texture.stamp, StampBlock::entity);
    }
    file_.string(kPatternName, proc_texture_name_from_code(texture.pattern.code));
    BdfFieldWriter fields(file_);
    pattern_fields(fields, static_cast<const TextureSettings &>(texture));
  }

  BdfWriter &file_;
  std::set<const TextureImage *> images_;  ///< whose stamps the file has
};

// --- reading -------------------------------------------------------------------------------------

/// What a block has told so far.
class TextureReader {
 public:
  // One reader serves one block. Packets only fill its members; the scene's texture changes in
  // finish(), once the whole block has been read.
  TextureReader(BdfReader &file, const BdfSelection &selection)
      : file_(file), selection_(selection) {}

  bool read_packet(uint16_t opcode) {
    switch (opcode) {
      case kName:
        read_name();
        return true;
      case kEnabled:
        enabled_ = file_.read_flag();
        return true;
      case kKind:
        // Drops the settings gathered so far, including those that read_name copied from the
        // default texture. Name, enabled flag, image file and image type have members of their own
        // and survive.
        settings_ = {};
        settings_.procedural = file_.read_flag();
        return true;
      case kImageName:
        image_file_ = file_.read_string();
        return true;
      case kPatternName:
        read_pattern_name();
        return true;
      // The writer above makes no such packet. Its vector is read and dropped so that a block
      // containing one can still be read.
      case 0x896:
        file_.read_vector4();
        return true;
      case static_cast<uint16_t>(StampBlock::image):
        // Kept apart from the settings because it belongs to the image, which is known only after
        // update_texture has run.
        return read_bdf_snapshot_image(file_, StampBlock::image, image_stamp_.emplace());
      case static_cast<uint16_t>(StampBlock::entity):
        return read_bdf_snapshot_image(file_, StampBlock::entity, settings_.stamp.emplace());
    }
    // Both lists are tried whatever the texture's kind. found() then tells whether either of them
    // knew the opcode.
    BdfFieldReader field(file_, opcode);
    image_fields(field, settings_, image_type_);
    pattern_fields(field, settings_);
    return field.found();
  }

  void finish() {
    if (!is_selected_) return;
    // Set only now, as the kind packet follows the enabled flag and resets the settings.
    settings_.enabled = enabled_;
    const Texture *texture = update_texture(name_, std::move(settings_),
                                            {.image_file = image_file_,
                                             .image_type = image_type_,
                                             .names_pattern = names_pattern_,
                                             .make_stamp = !image_stamp_});
    // A stamp from the file goes to the image that the texture ended up with; make_stamp was false
    // in that case. Without a texture or an image it is dropped.
    if (texture && texture->mapping.image && image_stamp_) {
      texture->mapping.image->stamp = std::move(image_stamp_);
    }
  }

 private:
  void read_name() {
    name_ = file_.read_string();
    is_selected_ = selection_.matches(name_);
    // The rest of an unselected block is skipped, and finish() then does nothing.
    if (!is_selected_) {
      file_.abandon_block();
      return;
    }
    // An existing texture is not overwritten: the one read gets a unique name instead. Only the
    // default texture is updated, starting from its present settings.
    const Texture *existing = g_scene->textures.find(name_);
    if (!existing) return;
    if (name_ == kDefaultTexture) {
      settings_ = *existing;
    } else {
      name_ = make_name_unique(tok::TEXTURE, name_);
    }
  }

  void read_pattern_name() {
    const std::string name = file_.read_string();
    settings_.pattern.code = proc_texture_code_from_name(name);
    names_pattern_ = true;
    // A code of zero means that the pattern is unknown, which fails the file and not just this
    // texture.
    if (settings_.pattern.code) return;
    report(Severity::error, "ERR_BDF_BADPROCTXTR", running_command(), name, name_);
    file_.fail();
  }

  BdfReader &file_;
  const BdfSelection &selection_;
  std::string name_;
  // True from the start, so a block without a name packet still counts as selected.
  bool is_selected_ = true;
  bool enabled_ = true;
  TextureSettings settings_;
  std::string image_file_;
  Code image_type_ = tok::TIFFIMG;
  bool names_pattern_ = false;
  std::optional<PostageStamp> image_stamp_;
};

}  // namespace

void write_bdf_textures(BdfWriter &file, const BdfSelection &selection) {
  TextureWriter writer(file);
  write_selected(file, selection, g_scene->textures, find_texture,
                 [&](BdfWriter &, const Texture &texture) {
                   // Textures not marked for saving are passed over unless the selection overrides
                   // the mark.
                   if (texture.bdf_save || selection.ignore_save_flags) writer.write(texture);
                 });
}

bool read_bdf_texture(BdfReader &file, const BdfSelection &selection) {
  TextureReader reader(file, selection);
  const bool read = file.read_block(running_command(), kTextureBlock,
                                    [&](uint16_t opcode) { return reader.read_packet(opcode); });
  // A block that failed part way leaves the scene's textures as they were.
  if (read) reader.finish();
  return read;
}

}  // namespace qv
