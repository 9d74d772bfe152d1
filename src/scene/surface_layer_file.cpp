/*
 * Writes and reads a surface's texture layers, one block of numbered packets for each. Writing and
 * reading walk the same lists from surface_layer.h, so the order of those lists is part of the
 * file format. On reading, read_packet takes the present packets and passes others to
 * read_old_packet. A layer is filled in a local and joins the surface once its block is read and
 * its texture linked.
 */
#include "scene/surface_layer_file.h"
#include "core/choices.h"
#include "core/report.h"

namespace qv {
namespace {

enum : uint16_t { kLayerBlock = 1018, kTextureName = 8, kSwitches = 2040 };

int16_t mask_code(Code mask) {
  return file_code_of(kLayerMasks, mask);
}
Code read_mask(BdfReader &file) {
  const Code mask = code_of_file(kLayerMasks, file.read_short());
  // A code that the table does not know counts as ALPHACHAN, and so it does for sources below.
  return mask ? mask : Code(tok::ALPHACHAN);
}

int16_t source_code(Code source) {
  return file_code_of(kLayerSources, source);
}
Code read_source(BdfReader &file) {
  const Code source = code_of_file(kLayerSources, file.read_short());
  return source ? source : Code(tok::ALPHACHAN);
}

// --- writing -------------------------------------------------------------------------------------

void write_switches(BdfWriter &file, const TextureLayer &layer) {
  std::vector<int16_t> bits;
  int bit = 1;
  // Fourteen switches take the bits 1, 2, 4, 16, 32 and on up to 16384. That is the highest
  // positive bit of a short, so a fifteenth switch would not fit.
  for (const bool *is_on : layer_switches(layer)) {
    bits.push_back(static_cast<int16_t>(*is_on ? bit : 0));
    bit <<= bit == 4 ? 2 : 1;  // 8 means nothing
  }
  file.short_array(kSwitches, bits);
}

// The arrays have fixed lengths that the reader relies on: 4 colours of 6 floats and 9 scales of 2
// make 42 scales, and there are 4 blends, 4 masks, 4 + 9 = 13 sources and 7 mixes.
void write_changes(BdfWriter &file, const TextureLayer &layer) {
  std::vector<float> scales, blends, mixes;
  std::vector<int16_t> masks, sources;
  for (const LayerColour *colour : layer_colours(layer)) {
    scales.insert(scales.end(), colour->multiplier.begin(), colour->multiplier.end());
    scales.insert(scales.end(), colour->bias.begin(), colour->bias.end());
    blends.push_back(colour->blend);
    masks.push_back(mask_code(colour->mask));
    sources.push_back(source_code(colour->source));
  }
  for (const LayerScale *scale : layer_scales(layer)) {
    scales.insert(scales.end(), {scale->multiplier, scale->bias});
    sources.push_back(source_code(scale->source));
  }
  for (const float *mix : layer_mixes(layer)) mixes.push_back(*mix);
  file.float_array(2410, scales);
  file.float_array(2411, blends);
  file.short_array(2412, masks);
  file.short_array(2413, sources);
  file.float_array(2414, mixes);
}

void write_layer(BdfWriter &file, const TextureLayer &layer) {
  const BdfWriter::Block block(file, kLayerBlock);
  file.string(11, layer.name);
  file.shorts(13, layer.enabled);
  // The layer must have a texture, since the pointer is followed without a test.
  file.string(kTextureName, layer.texture->name);
  file.floats(12, layer.u_scale, layer.v_scale, layer.u_offset, layer.v_offset);
  write_switches(file, layer);
  write_changes(file, layer);
  // The same switch as packet 13; the reader accepts either, and the later one wins.
  file.shorts(2042, layer.enabled);
  if (layer.transform) {
    file.matrix(2074, layer.transform->matrix);
    file.matrix(2075, layer.transform->inverse);
    file.shorts(2076, layer.transform->matrix_class);
  }
  file.shorts(2043, layer.matting);
  file.vector4(2044, layer.matte_colour);
}

// --- reading -------------------------------------------------------------------------------------

void read_switches(BdfReader &file, TextureLayer &layer) {
  // Any major version above 1 counts as minor 9, which gives the full set of switches.
  const int minor = file.major_version > 1 ? 9 : file.minor_version;
  // Older files hold fewer switches: 3 in version 1.0, 4 up to 1.2, 6 up to 1.6 and 14 from 1.7
  // on. Those that are missing keep their defaults, and reading on would run into values that were
  // never written.
  size_t count = minor < 1 ? 3 : minor < 3 ? 4 : minor < 7 ? 6 : 14;
  for (bool *is_on : layer_switches(layer)) {
    if (count-- == 0) return;
    *is_on = file.read_flag();
  }
}

void read_scale(BdfReader &file, LayerScale &scale) {
  scale.multiplier = file.read_float();
  scale.bias = file.read_float();
}

// A colour has three multipliers followed by three biases, in step with write_changes.
void read_scale(BdfReader &file, LayerColour &colour) {
  for (float &multiplier : colour.multiplier) multiplier = file.read_float();
  for (float &bias : colour.bias) bias = file.read_float();
}

// Whichever of the three transform packets comes first creates the transform, and the others add
// to it.
TextureTransform &transform_of(TextureLayer &layer) {
  return layer.transform ? *layer.transform : layer.transform.emplace();
}

/// Packets of older versions. False for any other.
bool read_old_packet(BdfReader &file, uint16_t opcode, TextureLayer &layer) {
  // The old packets have their own order, which differs from layer_scales. Packet 2328 holds 6
  // floats for the colour and 4 pairs, 14 in all; packet 2387 holds 5 sources.
  LayerScale *const scales[] = {&layer.bump_u, &layer.bump_v, &layer.face_opacity,
                                &layer.reflect_opacity};
  switch (opcode) {
    case 2328:
      read_scale(file, layer.colour);
      for (LayerScale *scale : scales) read_scale(file, *scale);
      return true;
    case 2329:
      file.read_float(layer.face_opacity.mix, 0, 1);
      return true;
    case 2330:
      file.read_float(layer.reflect_opacity.mix, 0, 1);
      return true;
    case 2386:
      layer.colour.mask = read_mask(file);
      return true;
    case 2387:
      layer.colour.source = read_source(file);
      for (LayerScale *scale : scales) scale->source = read_source(file);
      return true;
    case 2045:
      file.read_float(layer.colour.blend, 0, 1);
      return true;
    case 2041:
      // The value is dropped, but the packet is known and has to be consumed.
      file.read_float();
      return true;
    default:
      return false;
  }
}

bool read_packet(BdfReader &file, uint16_t opcode, TextureLayer &layer) {
  switch (opcode) {
    case 11:
      layer.name = file.read_string();
      return true;
    case 13:
    case 2042:
      layer.enabled = file.read_flag();
      return true;
    case 12:
      for (float *value : {&layer.u_scale, &layer.v_scale, &layer.u_offset, &layer.v_offset}) {
        *value = file.read_float();
      }
      return true;
    case kSwitches:
      read_switches(file, layer);
      return true;
    case 2410:
      // Colours before scales, as write_changes stores them; swapping the loops would shift all
      // the values.
      for (LayerColour *colour : layer_colours(layer)) read_scale(file, *colour);
      for (LayerScale *scale : layer_scales(layer)) read_scale(file, *scale);
      return true;
    case 2411:
      for (LayerColour *colour : layer_colours(layer)) file.read_float(colour->blend, 0, 1);
      return true;
    case 2412:
      for (LayerColour *colour : layer_colours(layer)) colour->mask = read_mask(file);
      return true;
    case 2413:
      for (LayerColour *colour : layer_colours(layer)) colour->source = read_source(file);
      for (LayerScale *scale : layer_scales(layer)) scale->source = read_source(file);
      return true;
    case 2414:
      // layer_mixes puts specular after reflect, unlike layer_coefficients, so the two lists are
      // not interchangeable.
      for (float *mix : layer_mixes(layer)) file.read_float(*mix, 0, 1);
      return true;
    case 2074:
      transform_of(layer).matrix = file.read_matrix();
      return true;
    case 2075:
      transform_of(layer).inverse = file.read_matrix();
      return true;
    case 2076:
      file.read_short(transform_of(layer).matrix_class, 0, static_cast<int>(MatrixClass::general));
      return true;
    case 2043:
      layer.matting = file.read_flag();
      return true;
    case 2044:
      layer.matte_colour = file.read_vector4();
      return true;
    default:
      return read_old_packet(file, opcode, layer);
  }
}

}  // namespace

void layer_blocks(BdfFieldWriter &f, const SurfaceLayers &layers) {
  for (const TextureLayer &layer : layers) write_layer(f.file(), layer);
}

// The texture's name is kept aside, translated, and linked after the block has ended. If no
// texture is found under it, the layer is dropped and the surface goes without it.
void layer_blocks(BdfFieldReader &f, SurfaceLayers &layers) {
  if (!f.at(kLayerBlock)) return;
  BdfReader &file = f.file();
  TextureLayer layer;
  std::string texture;
  const bool read = file.read_block(running_command(), kLayerBlock, [&](uint16_t opcode) {
    if (opcode != kTextureName) return read_packet(file, opcode, layer);
    texture = translate_name(tok::TEXTURE, file.read_string());
    return true;
  });
  if (read) add_texture_layer(layers, std::move(layer), texture);
}

}  // namespace qv
