#include "scene/auto_map_settings.h"

#include <cstdint>

#include "core/report.h"

namespace qv {
namespace {

bool fits(int32_t value, int32_t least) {
  return value >= least && value <= INT16_MAX;
}

AutoMapParse more_if(bool ok) {
  return ok ? AutoMapParse::more : AutoMapParse::failed;
}

/// The values of `antialias`: any run of `enabled` and `oversample`, up to a word of another kind.
template <class ReadEnabled, class ReadOversample>
AutoMapParse read_antialias(Args &args, ReadEnabled read_enabled, ReadOversample read_oversample) {
  for (;;) {
    const Slot slot = args.peek();
    if (slot == CMDSEP) return AutoMapParse::separator;
    if (slot == CMDEND) return AutoMapParse::finished;
    const QdToken word = find_token(slot);
    if (word == qk_enabled) {
      if (!read_enabled()) return AutoMapParse::failed;
    } else if (word == qk_oversample) {
      args.next();
      if (!read_oversample()) return AutoMapParse::failed;
    } else {
      return AutoMapParse::more;
    }
  }
}

AutoMapParse parse(Keyword sub_keyword, Args &args, AutoMapSettings &settings) {
  switch (sub_keyword) {
    case kw_antialiasoverride:
      return more_if(args.parse_enabled(settings.antialias_override));
    case kw_shadows:
      return more_if(args.parse_enabled(settings.shadows));
    case kw_shadowsoverride:
      return more_if(args.parse_enabled(settings.shadows_override));
    case kw_texture:
      return more_if(args.parse_enabled(settings.texture));
    case kw_textureoverride:
      return more_if(args.parse_enabled(settings.texture_override));

    case kw_antialias:
      return read_antialias(
          args, [&] { return args.parse_enabled(settings.antialias); },
          [&] { return parse_oversample(args, settings.oversample_x, settings.oversample_y); });

    case kw_cullingoverride: {
      QdToken culling;
      if (!args.parse_token_list(culling, {qk_disabled, qk_back, qk_front, qk_off})) break;
      settings.culling_override = culling_code(culling);
      return AutoMapParse::more;
    }
    case kw_framecount:
      return more_if(args.parse_posnz_short(settings.frame_count));
    case kw_imageresolution: {
      int32_t resolution;
      if (!args.parse_posnz_long(resolution)) break;
      if (fits(resolution, 2)) {
        settings.image_resolution = static_cast<int16_t>(resolution);
      } else {
        report(Severity::error, "ERR_ENVMAP_REZ", args.caller());
      }
      return AutoMapParse::more;
    }
    default:
      report_unknown_code(args.caller());
  }
  return AutoMapParse::failed;
}

AutoMapParse retrieve(Keyword sub_keyword, Args &args, const AutoMapSettings &settings) {
  switch (sub_keyword) {
    case kw_antialiasoverride:
      return more_if(args.inquire_enabled(settings.antialias_override));
    case kw_shadows:
      return more_if(args.inquire_enabled(settings.shadows));
    case kw_shadowsoverride:
      return more_if(args.inquire_enabled(settings.shadows_override));
    case kw_texture:
      return more_if(args.inquire_enabled(settings.texture));
    case kw_textureoverride:
      return more_if(args.inquire_enabled(settings.texture_override));
    case kw_antialias:
      return read_antialias(
          args, [&] { return args.inquire_enabled(settings.antialias); },
          [&] {
            QdInt *samples = args.next_output_pointer<QdInt>();
            if (!samples) return false;
            samples[0] = settings.oversample_x;
            samples[1] = settings.oversample_y;
            return true;
          });
    case kw_cullingoverride:
      return more_if(args.answer(culling_token(settings.culling_override)));
    case kw_framecount:
      return more_if(args.answer<QdInt>(settings.frame_count));
    case kw_imageresolution:
      return more_if(args.answer<QdInt>(settings.image_resolution));
    default:
      report_unknown_code(args.caller());
  }
  return AutoMapParse::failed;
}

/// Runs a parser under its own name in the reports.
template <class Parser>
AutoMapParse as_caller(const char *name, Args &args, Parser parser) {
  const char *command = args.caller();
  args.set_caller(name);
  const AutoMapParse outcome = parser();
  args.set_caller(command);
  return outcome;
}

}  // namespace

bool parse_oversample(Args &args, int16_t &x, int16_t &y) {
  const int32_t *samples;
  if (!args.parse_long_array(2, true, samples)) return false;
  if (fits(samples[0], 1) && fits(samples[1], 1)) {
    x = static_cast<int16_t>(samples[0]);
    y = static_cast<int16_t>(samples[1]);
  } else {
    report(Severity::error, "ERR_AA_OSP", args.caller());
  }
  return true;
}

AutoMapParse parse_auto_map_setting(QdToken sub_keyword, Args &args, AutoMapSettings &settings) {
  return as_caller("QV_Parse_Common_AutoEnvMap_Params()", args,
                   [&] { return parse(keyword_of(sub_keyword), args, settings); });
}

AutoMapParse answer_auto_map_setting(QdToken sub_keyword, Args &args,
                                     const AutoMapSettings &settings) {
  return as_caller("QV_Retrieve_Common_AutoEnvMap_Params()", args,
                   [&] { return retrieve(keyword_of(sub_keyword), args, settings); });
}

}  // namespace qv
