/*
 * Defines a master object and the primitives in it. Between begin_object and end_object, one
 * ObjectDraft holds the primitive in the making, its extra settings and the transform for it. An
 * end action takes the primitive out of the draft, checks it and hands it on; place_primitive then
 * pairs the transform with what was added and clears the draft for the next one.
 */
#include "script/actions_objects.h"

#include "core/report.h"
#include "geometry/define.h"
#include "scene/scene.h"
#include "script/value_forms.h"

namespace qv {

void begin_object(Interpreter &script, Name name) {
  if (!add_object(name)) {
    report(Severity::fatal, "YACC_ABRT_ADD_OBJ", kScriptParser, *name.text);
  }
  g_scene->defining_object = true;
  script.begin<ObjectDraft>();
}

void end_object(Interpreter &) {
  Scene &scene = *g_scene;
  complete_object(*scene.object_being_defined);
  scene.defining_object = false;
  scene.object_being_defined = nullptr;
  scene.current_primitive = nullptr;
}

QdMatrix &next_transform(Interpreter &script) {
  std::optional<QdMatrix> &transform = script.draft<ObjectDraft>().transform;
  // The first call starts from the identity; later ones return the same matrix, so transforms can
  // build up until place_primitive clears it.
  return transform ? *transform : transform.emplace(kIdentity);
}

void switch_surface(Interpreter &script, Name name) {
  Surface *const surface = lookup_surface(name);
  if (!surface) {
    report(Severity::warning, "YACC_SURF_NOTFOUND", kScriptParser, *name.text);
    return;
  }
  set_object_surface(*surface);
  // Whatever the list holds by now counts as placed, so a primitive refused later cannot leave its
  // transform on one of these entries.
  script.draft<ObjectDraft>().placed = g_scene->object_being_defined->primitives.size();
}

void place_primitive(Interpreter &script) {
  ObjectDraft &draft = script.draft<ObjectDraft>();
  const auto &primitives = g_scene->object_being_defined->primitives;
  // With placed at 2, an accepted primitive makes the size 3 and gets the transform. After a
  // refused one the size is still 2, and the transform is dropped below without touching the older
  // entry.
  if (primitives.size() > draft.placed) primitives.back()->matrix = draft.transform;
  draft.placed = primitives.size();
  draft.transform.reset();
  draft.primitive.reset();
  draft.settings.reset();
}

// --- simple primitives ---------------------------------------------------------------------------

float check_spin(float angle) {
  if (angle <= 360) return angle;
  report(Severity::warning, "YACC_SPIN360", kScriptParser);
  return 0;
}

void begin_cone(Interpreter &script, Code kind) {
  begin_primitive<Cone>(script, kind);
  begin_settings<ConeSettings>(script);
}

void end_cone(Interpreter &script) {
  auto cone = take_primitive<Cone>(script);
  if (cone->kind == tok::CONE) cone->apex_radius = 0;
  alloc_cone(std::move(cone), settings<ConeSettings>(script).length);
}

void end_superquadric(Interpreter &script) {
  auto superquadric = take_primitive<Superquadric>(script);
  if (superquadric->model == tok::TOROID && !(superquadric->radius > 0)) {
    report(Severity::error, "YACC_SUPERQ_RAD", kScriptParser);
    return;
  }
  alloc_superquadric(std::move(superquadric));
}

void end_polygon(Interpreter &script) {
  auto polygon = take_primitive<Polygon>(script);
  const int vertices = polygon->count(tok::VERTEX);
  const int textures = polygon->count(tok::TEXTURE);
  // Tangents come in pairs, so 4 vertices go with 8 of them. A single pair passes with any vertex
  // count.
  const int tangents = polygon->count(tok::TANGENTS) / 2;
  if (vertices < 3) report(Severity::fatal, "YACC_POLY_2_VERT", kScriptParser);
  if (textures != 0 && textures != vertices) {
    report(Severity::fatal, "YACC_POLY_TXTRVERTEX", kScriptParser);
  }
  if (tangents > 1 && tangents != vertices) {
    report(Severity::fatal, "YACC_POLY_TANGVERTEX", kScriptParser);
  }
  // As textures have to match the vertices in number, this limits textured polygons to three or
  // four corners.
  if (textures > 4) report(Severity::fatal, "YACC_TRIANQUAD", kScriptParser);
  add_primitive_entry(std::move(polygon));
}

}  // namespace qv
