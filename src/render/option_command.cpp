// Qv_Option.
#include "core/library.h"
#include "core/report.h"
#include "image/output.h"
#include "quivex/render.h"
#include "render/option_settings.h"
#include "render/view.h"

namespace qv {
namespace {

// For values read as 32 bits but kept in 16: 32767 passes, 32768 would change its value when
// stored.
bool fits(int32_t value) {
  return value >= INT16_MIN && value <= INT16_MAX;
}

// Adds to the plain settings those groups that need more than one value or step. option_settings
// calls these functions, and set_option hands over the words that do not have a function of their
// own there.
struct OptionParser : SettingParser {
  /// Only the cube maps of single instances have an offset: here it is read and ignored.
  void auto_map(Keyword entry, AutoMapSettings &map) {
    at(entry, [&] {
      return visit_settings<AutoMapParser>(args, [&](AutoMapParser &s) {
        QdVector unused;
        auto_map_settings(s, entry, map, true);
        if (entry == kw_autocubenvmap) s.vector(kw_originoffset, unused);
      });
    });
  }

  void culling(Keyword entry, Code &value) {
    // Relies on `disabled` being the first entry of kCullings. Another order in that table would
    // drop a different choice here.
    code(entry, Choices(kCullings).subspan(1), value);  // without `disabled`
  }

  void render_level(Keyword entry, SceneOptions &o) {
    at(entry, [&] {
      // Kept apart from the scene until the whole list has been read, so a failed list leaves the
      // old render level in force. The settings inside the list are stored as they are read and
      // are not taken back.
      Code method;
      if (!args.parse_code(kRenderLevels, method)) return false;
      const auto list = [&](SettingParser &s) {
        custom_renderer_settings(s, o.custom);
        s.at(kw_maxpolygons, [&] {
          int32_t limit;
          if (!args.parse_posnz_long(limit)) return false;
          // The number is read for each method, so that the list stays in step, but it is kept for
          // this one alone.
          if (method == tok::IRISPIPE) o.irispipe_max_polygons = limit;
          return true;
        });
        s.at(kw_params, [&] {
          const int32_t *unused;
          return args.parse_long_array(3, true, unused);
        });
        s.at(kw_processingmode, [&] {
          Code mode;
          if (!args.parse_code(kProcessingModes, mode)) return false;
          o.deferred = mode == tok::DEFERRED;
          return true;
        });
      };
      if (!visit_settings<SettingParser>(args, list)) return false;
      o.render_level = method;
      return true;
    });
  }

  /// The settings change together, or not at all.
  void shown_vectors(Keyword entry, bool &enabled, float &scale, QvRgba &colour) {
    at(entry, [&] {
      bool new_enabled = enabled;
      float new_scale = scale;
      QvRgba new_colour = colour;
      const auto list = [&](SettingParser &s) {
        shown_vectors_settings(s, new_enabled, new_colour);
        s.at(kw_scale, [&] {
          float read;
          if (!args.parse_nonneg_float(read)) return false;
          // Zero gets past the parser and is refused here. It is no reason to stop: the old scale
          // stays, and a colour or switch in the same list still takes effect.
          if (read > 0) {
            new_scale = read;
          } else {
            report(Severity::error, "ERR_SHOWNORM_SF", args.caller());
          }
          return true;
        });
      };
      if (!visit_settings<SettingParser>(args, list)) return false;
      enabled = new_enabled;
      scale = new_scale;
      colour = new_colour;
      return true;
    });
  }

  void texture(Keyword entry, SceneOptions &o) {
    at(entry, [&] {
      return visit_settings<SettingParser>(args, [&](SettingParser &s) {
        texture_settings(s, o);
        s.at(kw_filteroverride, [&] { return filter_override(o); });
      });
    });
  }

 private:
  /// Behind `ewa`, a word other than `ewaclamp` begins the next group.
  bool filter_override(SceneOptions &o) {
    constexpr int16_t kDefaultClamp = 20;
    // Stored at once, so the new filter stays in force even if the clamp value behind it cannot be
    // read.
    if (!args.parse_code(kFilterOverrides, o.filter_override)) return false;
    if (o.filter_override != tok::EWA) return true;
    // Choosing `ewa` also turns its pyramid on. A clamp set earlier is kept: with 0 it becomes 20,
    // with 8 it remains 8.
    o.ewa_pyramid = true;
    if (o.ewa_clamp < 1) o.ewa_clamp = kDefaultClamp;
    if (Args::is_marker(args.peek())) return true;
    if (find_token(args.peek()) != qk_ewaclamp) {
      // The word just seen belongs to the next group but has no separator before it. It has only
      // been peeked at, so the next group can still read it.
      args.imply_separator();
      return true;
    }
    args.next();
    return args.parse_posnz_short(o.ewa_clamp);
  }
};

// False is returned only when the two numbers cannot be read. A bad size is reported and then
// skipped with true, so that the groups behind it are still carried out.
bool set_resolution(Args &args, SceneOptions &o) {
  const int32_t *size;
  if (!args.parse_long_array(2, false, size)) return false;
  const int32_t x = size[0], y = size[1];
  // Both numbers are checked before either is stored, so the scene never gets a new width with an
  // old height.
  if (!is_resolution(x, y) || !fits(x) || !fits(y)) {
    report(Severity::error, "ERR_SCR_REZ", args.caller());
    return true;
  }
  o.resolution_x = static_cast<int16_t>(x);
  o.resolution_y = static_cast<int16_t>(y);
  // Comes after both numbers are stored, so that the check finds the new resolution.
  check_camera_resolution_change();
  return true;
}

bool set_multiprocessor(Args &args, SceneOptions::HostRenderer &host) {
  return visit_settings<SettingParser>(args, [&](SettingParser &s) {
    s.pointer(kw_cbptr, host.callback);
    s.number(kw_param1, host.param1);
    s.number(kw_param2, host.param2);
  });
}

bool set_subdivisions(Args &args, SceneOptions::Subdivisions &subdivisions) {
  QdToken kind;
  if (!parse_subdivision_kind(args, kind)) return false;
  // Triangles have a switch in place of counts and are done here; they have no row in the table of
  // counts.
  if (kind == qk_triangles) return args.parse_enabled(subdivisions.triangles);

  // Counts are collected in a copy, which replaces the scene's settings only when the list was
  // read to its end and at least one count was accepted.
  SceneOptions::Subdivisions changed = subdivisions;
  bool any = false;
  const auto read_count = [&](Keyword word) {
    int32_t count;
    if (!args.parse_long(count)) return false;
    if (count < 1 || !fits(count)) {
      report(Severity::error, "ERR_SUBDIV_GT0", args.caller());
    } else if (const SubdivisionCount *row = find_subdivision_count(kind, word)) {
      changed.*row->count = static_cast<int16_t>(count);
      any = true;
    }
    return true;
  };
  const auto list = [&](SettingParser &s) {
    // All four words are offered for each kind; whether the kind has such a count is decided in
    // read_count.
    for (const Keyword word : {kw_path, kw_contour, kw_usubdiv, kw_vsubdiv}) {
      s.at(word, [&] { return read_count(word); });
    }
  };
  if (!visit_settings<SettingParser>(args, list)) return false;
  if (!any) {
    report(Severity::error, "ERR_SUBDIV_OPT", args.caller(), kind);
    return true;
  }
  subdivisions = changed;
  return true;
}

// The three groups named here do not fit the shared list of settings and have readers of their
// own. Everything else goes through option_settings.
std::optional<bool> set_option(Keyword keyword, Args &args, Scene &scene) {
  switch (keyword) {
    case kw_multiprocessor:
      return set_multiprocessor(args, scene.opt.multiprocessor);
    case kw_resolution:
      return set_resolution(args, scene.opt);
    case kw_subdivisions:
      return set_subdivisions(args, scene.opt.subdivisions);
    default:
      return visit_setting<OptionParser>(args, keyword,
                                         [&](OptionParser &s) { option_settings(s, scene); });
  }
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Option(QdToken keyword, ...) {
  COMMAND_ARGS(args, "Qv_Option()", keyword);
  // The first keyword arrives as a named parameter and not in the variable list. Putting it back
  // in front lets the loop read the first group like the later ones.
  args.prepend(keyword);
  api_entry_check(args.caller());
  for_each_group(args, [&](Keyword group) { return set_option(group, args, *g_scene); });
}
