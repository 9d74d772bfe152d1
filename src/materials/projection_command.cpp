// Qv_TxtrParam and Qv_Inquire_TxtrParam.
#include "core/args.h"
#include "core/library.h"
#include "core/settings.h"
#include "materials/texture_projection.h"
#include "quivex/materials.h"

namespace qv {
namespace {

// One list of keywords serves both commands. The parameters are auto so that it takes a
// SettingParser with a projection to fill as well as a SettingInquiry with a const one; a setting
// added here is known to both at once.
void projection_settings(auto &s, auto &projection) {
  s.flag(kw_enabled, projection.enabled);
  s.code(kw_model, kProjectionModels, projection.model);
  s.code(kw_coordsystem, kProjectionSystems, projection.coord_system);
  s.vector(kw_origin, projection.origin);
  s.vector(kw_upoint, projection.upoint);
  s.vector(kw_vpoint, projection.vpoint);
  s.vector(kw_wpoint, projection.wpoint);
}

/// The object or instance that a command names; null after a report.
HierarchyNode *find_node(const char *caller, QdToken kind, const char *name) {
  const QdToken token = check_token(caller, kind);
  if (!token) return nullptr;
  if (token != qk_object && token != qk_instance) {
    report(Severity::error, "ERR_WRONG_TOKEN_2", caller, token, qk_object, qk_instance);
    return nullptr;
  }
  if (!check_handle_name(caller, name)) return nullptr;
  if (token == qk_object) return find_object(name);
  return find_instance(name);
}

template <class Visitor>
bool visit_projection(Args &args, auto &projection) {
  return for_each_group(args, [&](Keyword keyword) {
    return visit_setting<Visitor>(args, keyword,
                                  [&](Visitor &s) { projection_settings(s, projection); });
  });
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_TxtrParam(QdToken kind, const char *name, ...) {
  COMMAND_ARGS(args, "Qv_TxtrParam()", name);
  api_entry_check(args.caller());
  HierarchyNode *node = find_node(args.caller(), kind, name);
  if (!node) return;
  // The node gets a default projection before the list is read, so it keeps one even when the list
  // then fails.
  if (!node->projection) node->projection = std::make_unique<TextureProjection>();

  // Values go into a copy, so a list that breaks off or yields unusable axes leaves the node's own
  // vectors as they were.
  TextureProjection projection = *node->projection;
  if (!visit_projection<SettingParser>(args, projection)) return;
  switch (find_projection_axes(projection, args.caller())) {
    case ProjectionAxes::good:
      *node->projection = projection;
      break;
    case ProjectionAxes::no_length:
      // The new values are dropped here too; the former projection stays in place but is switched
      // off.
      node->projection->enabled = false;
      break;
    case ProjectionAxes::no_plane:
      break;
  }
}

void Qv_Inquire_TxtrParam(QdToken kind, const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_TxtrParam()", name);
  api_entry_check(args.caller());
  const HierarchyNode *node = find_node(args.caller(), kind, name);
  if (!node) return;
  // A node without a projection answers the defaults from a temporary and still has none
  // afterwards.
  const TextureProjection projection = node->projection ? *node->projection : TextureProjection{};
  visit_projection<SettingInquiry>(args, projection);
}
