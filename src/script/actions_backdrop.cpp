/*
 * Checks and stores fog, mist and background settings in the current scene, where they act at
 * once. A refused mist or background value is never stored; a refused fog is put back from its
 * draft.
 */
#include "script/actions_backdrop.h"

#include "core/report.h"
#include "script/value_forms.h"

namespace qv {

void check_fog(Interpreter &script) {
  // Equal distances are refused too, such as 5 and 5.
  if (fog().near_distance < fog().far_distance) return;
  report(Severity::error, "ERR_FOG_NEARFAR", kScriptParser);
  fog() = script.draft<FogDraft>().before;
}

void set_mist_distance(float distance) {
  // Zero has no inverse to store beside the distance.
  if (distance == 0) {
    report(Severity::error, "YACC_MIST_DIST", kScriptParser);
    return;
  }
  mist().distance = distance;
  mist().inverse_distance = 1 / distance;
}

void set_mist_thickness(float thickness) {
  if (thickness == 0) {
    report(Severity::error, "YACC_MIST_NZ", kScriptParser);
    return;
  }
  mist().thickness = thickness;
  mist().inverse_thickness = 1 / thickness;
}

void set_background_colour(const QvRgba &colour) {
  update_background_type(tok::COLOUR);
  background().colour = colour;
}

void set_background_surface(Name surface) {
  if (lookup_surface(surface)) {
    update_background_type(tok::SURFACE, surface);
  } else {
    report(Severity::warning, "ERR_BG_SURF", kScriptParser, *surface.text);
  }
}

}  // namespace qv
