// Qv_Inquire_Texture.
#include "core/library.h"
#include "materials/texture_image.h"
#include "materials/texture_settings.h"
#include "quivex/materials.h"
#include "scene/scene.h"

namespace qv {
namespace {

// Without an image both answers are still given, as null, so the argument list is consumed in the
// same way.
bool inquire_image_name(Args &args, const TextureImage *image) {
  return args.answer(image ? image_type_token(image->type) : nullptr) &&
         args.answer<const char *>(image ? image->file_name.c_str() : nullptr);
}

bool inquire_alpha_source(Args &args, const AlphaSource &alpha) {
  // The shared list answers the plain settings. Type and tolerance are added here because they
  // need forms of their own: a numbered type, and three integers in one answer.
  return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
    alpha_settings(s, alpha);
    s.code(kw_type, kNumberedTypes, alpha.type);
    s.at(kw_chromakeytolerance, [&] {
      const auto &[red, green, blue] = alpha.tolerance;
      return args.answer(std::array<QdInt, 3>{red, green, blue});
    });
  });
}

bool inquire_filter(Args &args, const ImageMapping &mapping) {
  if (!args.answer(convert_filter_to_token(mapping.sampling))) return false;
  // The clamp is optional: it is looked for only with EWA, and only if the argument group goes on.
  // Whatever then follows must be the ewaclamp token.
  if (mapping.sampling != tok::EWA || Args::is_marker(args.peek())) return true;
  return args.expect_token(qk_ewaclamp) && args.answer<QdInt>(mapping.ewa_clamp);
}

void fill_image_info(TextureImage &image, bool header_only, QvTextureImageInfo &info) {
  // On failure `info` keeps the zeros and the status of 1 that inquire_image_info put there.
  if (!(header_only ? read_texture_header(image) : load_texture_image(image))) return;
  info.x_resolution = static_cast<uint16_t>(image.width);
  info.y_resolution = static_cast<uint16_t>(image.height);
  info.edge = static_cast<uint16_t>(image.edge());
  info.channels = static_cast<uint16_t>(image.channels);
  info.status = 0;
  // Sizes alone need no texels, so the plane pointers stay null.
  if (header_only) return;
  info.red = texture_plane(image, 0);
  // A grey image has only its red plane filled in; the null green and blue tell the host so.
  if (!image.is_grey()) {
    info.green = texture_plane(image, 1);
    info.blue = texture_plane(image, 2);
  }
  // The alpha is the last channel: plane 1 of a grey image with alpha, plane 3 of one with
  // colours.
  if (image.has_alpha()) info.alpha = texture_plane(image, image.channels - 1);
}

bool inquire_image_info(Args &args, TextureImage *image) {
  auto *info = args.next_output_pointer<QvTextureImageInfo>();
  if (!info) return false;
  // Anything between the pointer and the next marker has to be the headeronly token. Without it
  // the picture is loaded in full.
  const bool header_only = !Args::is_marker(args.peek());
  if (header_only && !args.expect_token(qk_headeronly)) return false;
  *info = {};
  // Stands for failure until fill_image_info clears it. A texture without an image, or one that
  // can't be loaded, still counts as an answered question, so the result is true.
  info->status = 1;
  if (image) fill_image_info(*image, header_only, *info);
  return true;
}

std::optional<bool> inquire_texture(Keyword keyword, Args &args, Texture &texture) {
  const ImageMapping &mapping = texture.mapping;
  const PatternParams &pattern = texture.pattern;
  switch (keyword) {
    case kw_referencecount:
      return args.answer<QdInt>(texture.users);
    case kw_postagestamp:
      return args.answer<SnapShotImage_Info *>(
          mapping.image && mapping.image->stamp ? &*mapping.image->stamp : nullptr);
    case kw_snapshotinfo:  // hosts may fill it
      // Creates the stamp if need be, so that the host gets a place to write to. The inquiry thus
      // changes the texture, which is why it isn't const here.
      if (!texture.stamp) texture.stamp.emplace();
      return args.answer<SnapShotImage_Info *>(&*texture.stamp);
    case kw_textureimage:
      return inquire_image_name(args, mapping.image.get());
    case kw_alphachansrc:
      return inquire_alpha_source(args, mapping.alpha);
    case kw_filter:
      return inquire_filter(args, mapping);
    case kw_cropwindow: {
      const TextureWindow &w = mapping.window;
      return args.answer(std::array{w.u_min, w.v_min, w.u_max, w.v_max});
    }
    case kw_imageinfo:
      return inquire_image_info(args, mapping.image.get());
    case kw_name:
      return args.answer(proc_texture_name_from_code(pattern.code));
    case kw_colormap:
      return args.expect_token(qk_filename) &&
             args.answer<const char *>(pattern.colour_map ? pattern.colour_map->name.c_str()
                                                          : nullptr);
    case kw_numoctaves:
      return args.answer<QdInt>(pattern.octaves);
    case kw_matrix:
      // A texture without a transform answers with the identity, not with null.
      return args.answer(texture.transform ? texture.transform->matrix : kIdentity);
    default:
      // The remaining keywords are looked up in the same setting lists, whatever the texture's
      // kind.
      return visit_setting<SettingInquiry>(args, keyword, [&](SettingInquiry &s) {
        common_texture_settings(s, texture);
        image_settings(s, texture);
        pattern_settings(s, texture);
      });
  }
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Inquire_Texture(const char *name, QdToken *kind, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Texture()", kind);
  api_entry_check(args.caller());
  if (!check_handle_name(args.caller(), name)) return;
  // `kind` is the first output pointer but also the named parameter before the variable ones.
  // Putting it back lets the same checked call fetch it as any other.
  args.prepend(kind);
  QdToken *const answer = args.next_output_pointer<QdToken>();
  if (!answer) return;
  Texture *texture = find_texture(name);
  *answer = !texture ? qk_notfound : texture->procedural ? qk_procedural : qk_image;
  // For an unknown name the kind is the only answer; the pointers of the remaining groups are left
  // untouched.
  if (!texture) return;
  for_each_group(args, [&](Keyword keyword) { return inquire_texture(keyword, args, *texture); });
}
