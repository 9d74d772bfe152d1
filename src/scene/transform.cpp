/*
 * Multiplies operations into the matrices of named scene entities, or replaces those matrices
 * whole. The two functions that take a kind and a name find the entity in the current scene and
 * raise kTransformChanged there. Multiplying ends in apply_transformation, which knows only one
 * matrix. An edit of several entities builds the change once on the identity and then multiplies
 * it into each. Texture changes of both sorts meet in transform_texture, which keeps the inverse
 * and the class in step with the matrix.
 */
#include "scene/transform.h"

#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// The entity of that name, or null after a report.
template <class T>
T *find_target(const NamedList<T> &list, const char *kind, std::string_view name) {
  T *found = list.find(name);
  if (!found) report(Severity::error, "ERR_MATRIX_ABORT", "do_matrix_op()", kind, name);
  return found;
}

template <class T>
bool transform_entities(NamedList<T> &list, const char *kind, std::string_view name,
                        const Transformation &operation, bool premultiply) {
  // The name is tested before anything is looked up, so an entity that is itself called "all"
  // cannot be reached alone here.
  if (name != "all") {
    T *target = find_target(list, kind, name);
    return target && apply_transformation("do_matrix_op()", operation, target->matrix, premultiply);
  }
  if (premultiply) {
    report(Severity::error, "ERR_PREMULT_ALL", "do_matrix_op()");
    return false;
  }
  if (list.empty()) {
    report(Severity::error, "ERR_NO_IN_OB_L_DEF", "do_matrix_op()");
    return false;
  }
  // The operation is checked while the change is built. A scale by (2, 0, 1) fails here, with one
  // report and before the first entity has moved.
  QdMatrix change = kIdentity;
  if (!apply_transformation("do_matrix_op()", operation, change, false)) return false;
  for (T &target : list) matrix_postmultiply(target.matrix, change);
  return true;
}

bool transform_group(Group &group, const Transformation &operation) {
  if (group.members.empty()) {
    report(Severity::error, "ERR_GROUP_ASSOC", "do_matrix_op()", group.name);
    return false;
  }
  QdMatrix change = kIdentity;
  if (!apply_transformation("do_matrix_op()", operation, change, false)) return false;
  for (Entity *member : group.members) {
    // Members of other kinds are passed over, and this test is what makes the cast below valid. A
    // group with members but no instance succeeds and changes nothing.
    if (member->kind != tok::INSTANCE) continue;
    matrix_postmultiply(static_cast<Instance *>(member)->matrix, change);
  }
  return true;
}

/// False after a report for a texture that cannot have a matrix.
bool check_procedural(const char *caller, const Texture &texture) {
  if (!texture.procedural) report(Severity::error, "ERR_MATRIX_TXTR", caller);
  return texture.procedural;
}

bool refuse_premultiply() {
  report(Severity::error, "ERR_BAD_PREMULT", "do_matrix_op()");
  return false;
}

}  // namespace

bool apply_transformation(const char *caller, const Transformation &operation, QdMatrix &target,
                          bool premultiply) {
  switch (operation.kind) {
    case tok::TRANSLATE:
      make_translate_matrix(target, operation.third, premultiply);
      return true;
    case tok::SCALE: {
      const QdVector &factors = operation.third;
      // A zero factor would flatten space along its axis and leave a matrix without an inverse,
      // which transform_texture has to compute. Negative factors pass: (1, -1, 1) mirrors.
      if (factors.x == 0 || factors.y == 0 || factors.z == 0) {
        report(Severity::error, "ERR_0_SCALE_ARGS", caller, factors.x, factors.y, factors.z);
        return false;
      }
      make_scale_matrix(target, factors, premultiply);
      return true;
    }
    case tok::ROTATE:
      make_rotate_matrix(target, operation.axis, operation.angle, premultiply);
      return true;
    case tok::ROTATE3D:
      return make_rotate3d_matrix(target, operation.angle, operation.first, operation.second,
                                  premultiply);
    case tok::SHEAR:
      return shear_matrix(target, operation.first, operation.second, operation.angle, premultiply);
    default:
      report_unknown_code(caller);
      return false;
  }
}

bool transform_texture(const char *caller, const Transformation &operation,
                       std::optional<TextureTransform> &transform) {
  // The work is done on a copy that is stored only at the end, so a refused operation leaves the
  // caller's transform as it was, or still absent.
  TextureTransform changed = transform.value_or(TextureTransform{});
  if (operation.kind == tok::MATRIX) {
    changed.matrix = operation.matrix;
    // A matrix given whole can be anything, hence the general class. An operation derives the new
    // class from its kind and the class so far.
    changed.matrix_class = MatrixClass::general;
  } else {
    if (!apply_transformation(caller, operation, changed.matrix, false)) return false;
    changed.matrix_class = update_matrix_classification(operation.kind, changed.matrix_class);
  }
  matrix_invert(changed.matrix, changed.inverse);
  transform = changed;
  return true;
}

bool apply_matrix_operation(const Transformation &operation, bool premultiply, Code kind,
                            std::string_view name) {
  Scene &scene = *g_scene;
  scene.change_bits |= Scene::kTransformChanged;
  switch (kind) {
    case tok::OBJECT:
      return transform_entities(scene.objects, "object", name, operation, premultiply);
    case tok::INSTANCE:
      return transform_entities(scene.instances, "instance", name, operation, premultiply);
    case tok::LIGHT:
      return transform_entities(scene.lights, "light", name, operation, premultiply);
    case tok::GROUP: {
      // The lookup comes before the test of premultiply, so a wrong name is reported as a wrong
      // name in either case.
      Group *group = find_target(scene.groups, "group", name);
      if (!group) return false;
      return premultiply ? refuse_premultiply() : transform_group(*group, operation);
    }
    case tok::TEXTURE: {
      if (name == "all") {
        if (premultiply) return refuse_premultiply();
        report(Severity::error, "ERR_TXTROP_ALL", "do_matrix_op()");
        return false;
      }
      Texture *texture = find_target(scene.textures, "texture", name);
      if (!texture || !check_procedural("do_matrix_op()", *texture)) return false;
      return premultiply ? refuse_premultiply()
                         : transform_texture("do_matrix_op()", operation, texture->transform);
    }
    default:
      return false;
  }
}

bool change_matrix(Code kind, std::string_view name, const QdMatrix &matrix) {
  // Serves three entity types. A null pointer ends in false, with the scene not marked as changed.
  const auto change = [&](auto *entity) {
    if (!entity) return false;
    entity->matrix = matrix;
    g_scene->change_bits |= Scene::kTransformChanged;
    return true;
  };
  switch (kind) {
    case tok::OBJECT:
      return change(find_object(name));
    case tok::INSTANCE:
      return change(find_instance(name));
    case tok::LIGHT:
      return change(find_light(name));
    case tok::TEXTURE: {
      Texture *texture = find_texture(name);
      if (!texture || !check_procedural("change_matrix()", *texture)) return false;
      g_scene->change_bits |= Scene::kTransformChanged;
      // Assigning the matrix alone would leave the old inverse and class beside it, so the texture
      // takes the same path as an operation of kind tok::MATRIX.
      return transform_texture("change_matrix()", {.kind = tok::MATRIX, .matrix = matrix},
                               texture->transform);
    }
    default:
      report_unknown_code("change_matrix()");
      return false;
  }
}

}  // namespace qv
