// Qv_Object and Qv_Inquire_Object, with what they share with the commands on instances.
#include <iterator>

#include "commands/node_command.h"
#include "core/library.h"
#include "core/report.h"
#include "geometry/convert.h"
#include "quivex/scene.h"

namespace qv {

// Has three results: true when the keyword was carried out, false when its values could not be
// read, and empty when the keyword is not one of these. set_object() passes its leftovers here and
// hands the result on unchanged, so the empty case must stay distinct from false.
std::optional<bool> set_node(Keyword keyword, Args &args, HierarchyNode &node) {
  switch (keyword) {
    case kw_localaxes: {
      const QdAxes *axes;
      if (!args.parse_pointer(axes)) return false;
      // Copies the axes, so the node does not depend on the host's memory after the call.
      node.axes = *axes;
      return true;
    }
    case kw_opened:
      return args.parse_enabled(node.opened);
    case kw_resetmatrix:
      node.matrix = kIdentity;
      return true;
    default:
      return std::nullopt;
  }
}

// Uses the same three results as set_node(). A false answer means that an argument was not
// accepted, while an empty one leaves the keyword to the caller.
std::optional<bool> inquire_node(Keyword keyword, Args &args, HierarchyNode &node) {
  switch (keyword) {
    case kw_childinstance: {
      int32_t index;
      if (!args.parse_nonneg_long(index)) return false;
      // Indices count from 0, and one past the end is answered with a null name instead of an
      // error. With three children, 0 to 2 give names and 3 gives null. The test must come before
      // std::next, which may not step beyond the end.
      const bool exists = static_cast<size_t>(index) < node.children.size();
      return args.answer(exists ? (*std::next(node.children.begin(), index))->name.c_str()
                                : nullptr);
    }
    case kw_localaxes:
      return args.answer(&node.axes);
    case kw_matrix:
      return args.answer(node.matrix);
    case kw_numchildren:
      return args.answer(static_cast<QdInt>(node.children.size()));
    case kw_opened:
      return args.inquire_enabled(node.opened);
    case kw_surfacelink:
      // A node without a surface of its own is answered with null; what it inherits is not looked
      // up.
      return args.answer(node.surface ? node.surface->name.c_str() : nullptr);
    default:
      return std::nullopt;
  }
}

namespace {

// Reads `all`, or `primitive` with a number above zero. The number stays 0 for `all`, and as the
// parser demands a nonzero one for `primitive`, 0 can stand for the whole object in the call at
// the end.
bool convert_to_meshes(Args &args, Object &object) {
  if (Args::is_marker(args.peek())) return true;  // nothing is named, so nothing is converted
  const QdToken which = check_token(args.caller(), args.next());
  if (!which) return false;
  int32_t number = 0;
  if (which == qk_primitive) {
    if (!args.parse_posnz_long(number)) return false;
  } else if (which != qk_all) {
    report(Severity::error, "ERR_WRONG_TOKEN_2", args.caller(), which, qk_all, qk_primitive);
    return false;
  }
  return convert_object_to_indexed_polygons(object, number);
}

std::optional<bool> set_object(Keyword keyword, Args &args, Object &object) {
  switch (keyword) {
    case kw_boundingbox: {
      QdVector minimum, maximum;
      // The chain stops at the first value that cannot be read, so the object's box is set only
      // when both corners are there.
      return args.parse_vector(minimum) && args.parse_vector(maximum) &&
             set_object_box(object.name, minimum, maximum);
    }
    case kw_converttoip:
      return convert_to_meshes(args, object);
    default:
      return set_node(keyword, args, object);
  }
}

std::optional<bool> inquire_object(Keyword keyword, Args &args, Object &object) {
  switch (keyword) {
    case kw_boundingbox: {
      QdVector *minimum = args.next_output_pointer<QdVector>();
      // The second pointer is asked for only after the first was given, and nothing is written
      // until both are known. A failed inquiry therefore leaves the host's variables as they were.
      QdVector *maximum = minimum ? args.next_output_pointer<QdVector>() : nullptr;
      if (!maximum) return false;
      // An object without bounds still gets an answer: kNoBoxMinimum for the minimum and its
      // negation for the maximum.
      const std::optional<BoundingBox> box = object_bounds(object);
      *minimum = box ? box->minimum : kNoBoxMinimum;
      *maximum = box ? box->maximum : -kNoBoxMinimum;
      return true;
    }
    case kw_numinstances:
      return args.answer(static_cast<QdInt>(object.instances.size()));
    case kw_numprimitives:
      return args.answer(static_cast<QdInt>(object.primitives.size()));
    default:
      return inquire_node(keyword, args, object);
  }
}

// Looks the name up only after it passed the check. Null covers both a refused name and an unknown
// object, and the commands below then return without reading their keyword groups.
Object *find_named_object(const Args &args, const char *name) {
  return check_handle_name(args.caller(), name) ? find_object(name) : nullptr;
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Object(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Object()", name);
  api_entry_check(args.caller());
  Object *object = find_named_object(args, name);
  if (!object) return;
  for_each_group(args, [&](Keyword keyword) { return set_object(keyword, args, *object); });
}

void Qv_Inquire_Object(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Object()", name);
  api_entry_check(args.caller());
  Object *object = find_named_object(args, name);
  if (!object) return;
  for_each_group(args, [&](Keyword keyword) { return inquire_object(keyword, args, *object); });
}
