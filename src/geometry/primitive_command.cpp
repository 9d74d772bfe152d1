/*
 * Reads the kind of a primitive from the host's call and hands the remaining arguments to the
 * function that defines that kind. An object must be under definition, and the token must pass its
 * check before the table is searched. Small parsers that several kinds can use stand beside it.
 */
#include "geometry/primitive_command.h"

#include <algorithm>

#include "core/library.h"
#include "core/report.h"
#include "geometry/box.h"
#include "geometry/cone.h"
#include "geometry/define_polygon.h"
#include "geometry/disc.h"
#include "geometry/mesh.h"
#include "geometry/nurb.h"
#include "geometry/patch.h"
#include "geometry/rectangle.h"
#include "geometry/sphere.h"
#include "geometry/superquadric.h"
#include "geometry/user_primitive.h"
#include "quivex/geometry.h"
#include "scene/scene.h"

namespace qv {

namespace {

struct Kind {
  Keyword keyword;
  bool (*define)(Args &args);
};

constexpr Kind kKinds[] = {
    {kw_sphere, define_sphere},
    {kw_cone, define_cone},
    {kw_cylinder, define_cylinder},
    {kw_disc, define_disc},
    {kw_box, define_box},
    {kw_prism, define_prism},
    {kw_rectangle, define_rectangle},
    {kw_polygon, define_polygon},
    {kw_patch, define_patch},
    {kw_nurbpatch, define_nurb_patch},
    {kw_indexedpolygons, define_mesh},
    {kw_superquadric, define_superquadric},
    {kw_userdefined, define_userdefined},
};

}  // namespace

bool parse_sweep(Args &args, float &angle) {
  if (!args.parse_float(angle)) return false;
  // Written as a negation so that a NaN, which fails both comparisons, is refused too.
  if (!(angle >= 0 && angle <= 360)) {
    report(Severity::error, "ERR_BAD_PRIM_ANGLE", args.caller(), angle);
    angle = 360;
  }
  // A bad angle does not end the definition, which goes on with the full 360 degrees.
  return true;
}

bool parse_short(Args &args, int16_t &value) {
  int32_t wide;
  if (!args.parse_long(wide)) return false;
  // Out-of-range values wrap instead of being reported: 70000 becomes 4464.
  value = static_cast<int16_t>(wide);
  return true;
}

void define_primitive(QdToken kind, Args &args) {
  if (!g_scene->defining_object) {
    report(Severity::error, "ERR_NOT_DEFINING", args.caller());
    return;
  }
  const QdToken token = check_token(args.caller(), kind);
  if (!token) return;
  const auto found = std::ranges::find(kKinds, keyword_of(token), &Kind::keyword);
  if (found == std::end(kKinds)) {
    report(Severity::error, "ERR_BAD_TOKEN", args.caller(), token);
    return;
  }
  args.set_keyword(token);
  // Counts only primitives that were accepted, since an object with a count of zero does not
  // survive its definition.
  if (found->define(args)) ++g_scene->defined_primitives;
}

}  // namespace qv

void Qv_Primitive(QdToken kind, ...) {
  COMMAND_ARGS(args, "Qv_Primitive()", kind);
  qv::api_definition_entry_check(args.caller());
  qv::define_primitive(kind, args);
}
