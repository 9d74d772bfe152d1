/*
 * Opens and closes the definition of a master object, and adds empty objects and instances. A
 * start creates the object, sets the scene's defining flag and zeroes its count of primitives; the
 * end reads that count to choose between deleting the object and completing it. The entry points
 * at the bottom only unpack the host's arguments before they hand over.
 */
#include "geometry/define.h"

#include <algorithm>

#include "core/library.h"
#include "core/report.h"
#include "geometry/define_polygon.h"
#include "geometry/polygon.h"
#include "quivex/geometry.h"
#include "scene/scene.h"

namespace qv {

namespace {

/// The box around all primitives; none when one of them has none yet, or generates its shape anew
/// each time.
std::optional<BoundingBox> fixed_bounds(const Object &object) {
  std::optional<BoundingBox> all;
  for (const auto &primitive : object.primitives) {
    // Surface and line entries are passed over before their bounds are asked for, so they neither
    // widen the box nor cancel it.
    if (primitive->kind == tok::SURFACE || primitive->kind == tok::LINE) continue;
    if (primitive->kind == tok::USERDEFINED) return std::nullopt;
    const std::optional<BoundingBox> box = primitive->bounds(false);
    if (!box) return std::nullopt;
    // A primitive with a matrix has its box transformed first, so that all boxes are united in the
    // same space.
    unite(all, primitive->matrix ? transform_box(*box, *primitive->matrix) : *box);
  }
  return all;
}

}  // namespace

void start_object_definition(const char *name, Args &args) {
  // The object is added last: a bad name or a list that does not end leaves the scene as it was.
  if (!check_handle_name(args.caller(), name) || !args.expect_end() || !add_object(name)) return;
  g_scene->defining_object = true;
  g_scene->defined_primitives = 0;
}

void end_object_definition(Args &args) {
  Scene &scene = *g_scene;
  if (!scene.defining_object) {
    report(Severity::error, "ERR_END_OBJECT", args.caller());
    return;
  }
  if (!args.expect_end()) return;
  // An unfinished polygon goes before the count is read. It was not counted, since end_polygon()
  // counts only those it accepts, so an object with nothing else is deleted below.
  if (scene.open_polygon) {
    report(Severity::error, "ERR_END_OBJ_POLY", args.caller());
    discard_polygon(args.caller());
  }
  Object &object = *scene.object_being_defined;
  if (scene.defined_primitives == 0) {
    report(Severity::error, "ERR_OBJ_DELETE", args.caller(), object.name);
    delete_object(object);
  } else {
    complete_object(object);
  }
  // Reset after both outcomes, as the object may just have been deleted and the scene must not go
  // on pointing to it.
  scene.defining_object = false;
  scene.object_being_defined = nullptr;
  scene.current_primitive = nullptr;
}

void complete_object(Object &object) {
  // Objects of many small polygons are tested against the view as a whole.
  const auto is_polygon = [](const auto &primitive) { return primitive->kind == tok::POLYGON; };
  // A box that is there already is kept. Where fixed_bounds() finds none, the object stays without
  // one.
  if (!object.bounding_box && std::ranges::any_of(object.primitives, is_polygon)) {
    object.bounding_box = fixed_bounds(object);
  }
  compute_object_axes(object, false);
}

}  // namespace qv

void Qv_Object_Define(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Object_Define()", name);
  qv::api_entry_check(args.caller());
  qv::start_object_definition(name, args);
}

void Qv_Object_End(QdToken end, ...) {
  const qv::Slot slots[] = {end};
  qv::Args args("Qv_Object_End()", slots);
  qv::api_definition_entry_check(args.caller());
  qv::end_object_definition(args);
}

void Qv_Add_Instance(QdToken instance, ...) {
  COMMAND_ARGS(args, "Qv_Add_Instance()", instance);
  qv::api_entry_check(args.caller());
  const auto *const name = static_cast<const char *>(args.next());
  // The arguments come as keyword, name, keyword, name. The two keywords go into a list of their
  // own, so that they can be checked in turn once the whole call has been read.
  const qv::Slot keywords[] = {instance, args.next()};
  const auto *const object = static_cast<const char *>(args.next());
  if (!args.expect_end()) return;

  qv::Args words(args.caller(), keywords);
  if (words.expect_token(qk_instance) && words.expect_token(qk_object) &&
      qv::check_handle_name(args.caller(), name) && qv::check_handle_name(args.caller(), object)) {
    qv::add_instance(object, name);
  }
}

void Qv_Add_Empty_Node(QdToken kind, ...) {
  COMMAND_ARGS(args, "Qv_Add_Empty_Node()", kind);
  qv::api_entry_check(args.caller());
  const auto *const name = static_cast<const char *>(args.next());
  if (!args.expect_end()) return;
  const QdToken token = qv::check_token(args.caller(), kind);
  if (!token) return;
  if (token != qk_instance && token != qk_object) {
    qv::report(qv::Severity::error, "ERR_WRONG_TOKEN_2", args.caller(), token, qk_instance,
               qk_object);
  } else if (qv::check_handle_name(args.caller(), name)) {
    // The casts give both branches the same type, as the conditional needs, and drop the results.
    token == qk_instance ? void(qv::create_null_instance(name))
                         : void(qv::create_null_object(name));
  }
}
