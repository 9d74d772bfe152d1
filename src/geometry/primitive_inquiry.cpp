// Qv_Inquire_Primitive.
#include <functional>

#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "geometry/convert.h"
#include "geometry/delivery.h"
#include "geometry/host_arrays.h"
#include "quivex/geometry.h"
#include "scene/scene.h"

namespace qv {

namespace {

// Translates the code stored in a primitive into the token that the host gets as its kind.
constexpr TokenCode kKinds[] = {
    {kw_userdefined, tok::USERDEFINED},
    {kw_polygon, tok::POLYGON},
    {kw_sphere, tok::SPHERE},
    {kw_disc, tok::DISC},
    {kw_box, tok::BOX},
    {kw_prism, tok::PRISM},
    {kw_patch, tok::PATCH},
    {kw_indexedpolygons, tok::INDEXEDPOLYGONS},
    {kw_revolve, tok::REVOLVE},
    {kw_gencyl, tok::GENCYL},
    {kw_superquadric, tok::SUPERQUADRIC},
    {kw_nurbpatch, tok::NURBPATCH},
    {kw_cone, tok::CONE},
    {kw_cylinder, tok::CYLINDER},
    {kw_rectangle, tok::RECTANGLE},
};

/// A copy of each polygon's surface name, null for those without one.
char **copy_surface_names(const Mesh &mesh) {
  vec<char *> names(mesh.surfaces.size());
  for (size_t i = 0; i < names.size(); ++i) {
    if (!mesh.surfaces[i]) continue;
    const std::string &name = mesh.surfaces[i]->name;
    // The extra character is the terminating null, which the host needs to find the end of the
    // name.
    names[i] = copy_for_host(std::span(name.c_str(), name.size() + 1));
  }
  // The host gets an array of its own as well as its own strings, with one entry per element of
  // mesh.surfaces.
  return copy_for_host(std::span<char *const>(names));
}

// Answers in a fixed order: element count, data, indices, and whether the data are shared. The
// vertex channel has no shared answer, so the host passes one output pointer fewer for it. An
// empty channel answers 0 and null pointers. The chain stops at the first answer that fails.
bool inquire_channel(Args &args, const Mesh &mesh, MeshChannelId id) {
  const MeshChannel &channel = mesh[id];
  const bool any = !channel.empty();
  return args.answer(static_cast<QdInt>(channel.data.size())) &&
         args.answer(any ? channel.data.data() : nullptr) &&
         args.answer(any ? mesh.indices(id).data() : nullptr) &&
         (id == kVertices || args.answer(static_cast<QdInt>(any && channel.shared)));
}

/// The answers for other kinds than meshes are those for an empty one.
bool answer_mesh(Args &args, const Mesh &mesh) {
  // An empty list must answer null, which data() alone does not promise.
  const auto data_of = [](const auto &list) { return list.empty() ? nullptr : list.data(); };
  while (!Args::is_marker(args.peek())) {
    QdToken word;
    if (!args.parse_token_list(
            word,
            {qk_numpolygons, qk_flags, qk_verticesperpoly, qk_selectedpolygonslist, qk_surfacelink,
             qk_vertex, qk_normal, qk_color, qk_texture, qk_utangent, qk_vtangent, qk_opacity})) {
      return false;
    }
    const auto answer = [&] {
      switch (keyword_of(word)) {
        case kw_numpolygons:
          return args.answer(mesh.num_polygons());
        case kw_flags:
          return args.answer(data_of(mesh.flags));
        case kw_verticesperpoly:
          return args.answer(data_of(mesh.sizes));
        case kw_selectedpolygonslist:
          return args.answer(data_of(mesh.selected));
        case kw_surfacelink: {
          char ***const names = args.next_output_pointer<char **>();
          // The names are copied only once there is a place to put them, so a bad output pointer
          // leaves no copies behind.
          if (names) *names = copy_surface_names(mesh);
          return names != nullptr;
        }
        default:
          // Only the channel words of the list above get here. A word added to that list needs its
          // own case unless it names a channel.
          return inquire_channel(args, mesh,
                                 static_cast<MeshChannelId>(channel_of(keyword_of(word))));
      }
    };
    if (!answer()) return false;
  }
  return true;
}

bool send_polygons(Args &args, Primitive &primitive) {
  void *callback = nullptr;
  int32_t param1 = 0, param2 = 0;
  while (!Args::is_marker(args.peek())) {
    QdToken word;
    if (!args.parse_token_list(word, {qk_cbptr, qk_param1, qk_param2})) return false;
    // The words may come in any order, and a repeated one replaces the earlier value. Parameters
    // left out stay 0.
    const bool read = word == qk_cbptr    ? args.parse_pointer(callback)
                      : word == qk_param1 ? args.parse_long(param1)
                                          : args.parse_long(param2);
    if (!read) return false;
  }
  // Runs after the whole group has been read, so a bad word means that no polygon is delivered.
  // Polygons start with the scene's first surface.
  send_polygons_to_host(primitive, g_scene->surfaces.front(),
                        reinterpret_cast<QvPolygonCallback>(callback), {param1, param2});
  return true;
}

bool inquire_bounds(Args &args, Primitive &primitive) {
  QdVector *const minimum = args.next_output_pointer<QdVector>();
  // The second pointer is read only if the first was good, and nothing is written unless both are.
  QdVector *const maximum = minimum ? args.next_output_pointer<QdVector>() : nullptr;
  if (!maximum) return false;
  // Without a box the host gets kNoBoxMinimum as the minimum and its negation as the maximum, so
  // both outputs are set either way.
  const std::optional<BoundingBox> box = primitive.bounds(true);
  *minimum = box ? box->minimum : kNoBoxMinimum;
  *maximum = box ? box->maximum : -kNoBoxMinimum;
  return true;
}

Primitive *find_primitive(Args &args, QdToken object_word, const char *name, QdInt number) {
  const Slot words[] = {object_word};
  // Wraps the one word in an argument list of its own, so that it is checked and reported in the
  // same way as words from a variable list.
  Args word(args.caller(), words);
  if (!word.expect_token(qk_object) || !check_handle_name(args.caller(), name)) return nullptr;
  Object *const object = find_object(name);
  if (!object) return nullptr;
  if (object->primitives.empty()) {
    // Numbers count from 0, so an object with three primitives takes 0 to 2. An empty object gets
    // its own report, as no number would fit it.
    report(Severity::error, "ERR_PRIMINQ_NO_PRIM", args.caller(), name);
  } else if (number < 0 || static_cast<size_t>(number) >= object->primitives.size()) {
    report(Severity::error, "ERR_PRIMINQ_BAD_NUM", args.caller());
  } else {
    // The object keeps ownership; the pointer is good only while the primitive stays in it.
    return object->primitives[number].get();
  }
  return nullptr;
}

void inquire_primitive(Args &args, Primitive &primitive) {
  static const Mesh kNoMesh;
  while (const QdToken keyword = args.next_group()) {
    bool answered;
    switch (keyword_of(keyword)) {
      case kw_boundingbox:
        answered = inquire_bounds(args, primitive);
        break;
      case kw_indexedpolygons:
        // The kind is tested before the cast, which is valid for meshes alone.
        answered = answer_mesh(args, primitive.kind == tok::INDEXEDPOLYGONS
                                         ? static_cast<IndexedPolygons &>(primitive).mesh
                                         : kNoMesh);
        break;
      case kw_sendpolydata:
        answered = send_polygons(args, primitive);
        break;
      default:
        // An unknown keyword does not end the inquiry if it can be skipped; the loop then goes on
        // without end_group(), as no group was read.
        if (!args.skip_bad_token()) return;
        continue;
    }
    if (!answered || !args.end_group()) return;
  }
}

}  // namespace
}  // namespace qv

void Qv_Inquire_Primitive(QdToken object, const char *name, QdInt number, QdToken *kind, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Primitive()", kind);
  qv::api_entry_check(args.caller());
  // The kind pointer is a named parameter and not part of the variable list. Putting it in front
  // lets it be checked like the other output pointers.
  args.prepend(kind);
  QdToken *const out = args.next_output_pointer<QdToken>();
  if (!out) return;
  *out = nullptr;
  // The kind was set to null just before, so that is what the host finds when the search fails.
  qv::Primitive *const primitive = qv::find_primitive(args, object, name, number);
  if (!primitive) return;
  *out = qv::token_of(qv::kKinds, primitive->kind);
  qv::inquire_primitive(args, *primitive);
}
