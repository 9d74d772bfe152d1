/*
 * Builds polygons in two ways. Between a begin and an end the scene owns one open polygon, to
 * which each data call adds a vertex, normal, colour, texture coordinate or pair of tangents; the
 * end checks it and hands it on as a primitive, or drops it. The other way takes whole arrays in
 * one call, checks them first and then fills a polygon of its own, without touching the open one.
 */
#include "geometry/define_polygon.h"

#include "core/colour.h"
#include "core/colour_names.h"
#include "core/library.h"
#include "core/report.h"
#include "geometry/polygon.h"
#include "geometry/primitive_command.h"
#include "quivex/geometry.h"
#include "scene/scene.h"

namespace qv {

namespace {

/// Textures are mapped onto triangles and quadrilaterals only.
constexpr int kMaxTexturedVertices = 4;

// The cast relies on begin_polygon(), which puts a Polygon there. Answers null when none is open.
Polygon *open_polygon() {
  return static_cast<Polygon *>(g_scene->open_polygon.get());
}

/// False after a report when the data make no polygon.
bool check_polygon(const char *caller, const Polygon &polygon) {
  const int vertices = polygon.count(tok::VERTEX);
  // Tangents are counted singly but come in pairs. No pair, one pair, or at least one for each
  // vertex will do: with 4 vertices, 2 or 3 pairs are refused.
  const int tangents = polygon.count(tok::TANGENTS) / 2;
  if (vertices < 3) {
    report(Severity::error, "ERR_2_VERT", caller);
  } else if (polygon.count(tok::TEXTURE) > 0 && vertices > kMaxTexturedVertices) {
    report(Severity::error, "ERR_POLY_TXTR", caller);
  } else if (tangents > 1 && tangents < vertices) {
    report(Severity::error, "ERR_POLY_TANGS", caller, vertices, tangents);
  } else {
    return true;
  }
  return false;
}

}  // namespace

void begin_polygon(Args &args) {
  Scene &scene = *g_scene;
  if (!scene.defining_object) {
    report(Severity::error, "ERR_NOT_DEFINING", args.caller());
  } else if (!args.expect_end()) {
    return;
  } else if (scene.open_polygon) {
    report(Severity::error, "ERR_POLY_BEGIN_NESTING", args.caller());
  } else {
    // From here until end_polygon() or discard_polygon() the scene owns the polygon, and a second
    // begin is refused.
    scene.open_polygon = std::make_unique<Polygon>();
  }
}

void add_polygon_data(QdToken kind, Args &args) {
  const QdToken token = check_token(args.caller(), kind);
  if (!token) return;
  args.set_keyword(token);

  Code model = tok::RGB;
  // The list is parsed to its end before the polygon is looked up, so a malformed call adds
  // nothing. A colour has its model before the pointer, and tangents have two pointers.
  const void *first = nullptr, *second = nullptr;
  if (keyword_of(token) == kw_color) {
    if (!args.parse_colour_model(model)) return;
  }
  if (!args.parse_pointer(first)) return;
  if (keyword_of(token) == kw_tangents && !args.parse_pointer(second)) return;
  if (!args.end_list()) return;

  Polygon *const polygon = open_polygon();
  if (!polygon) {
    report(Severity::error, "ERR_NOT_DOING_POLY", args.caller());
    return;
  }
  const auto *const vector = static_cast<const QdVector *>(first);
  switch (keyword_of(token)) {
    case kw_vertex:
      polygon->add_vertex(*vector);
      break;
    case kw_normal:
      polygon->add_normal(*vector);
      break;
    case kw_texture: {
      // Two plain floats are read here, not a vector; the third component is set to 1.
      const auto *const uv = static_cast<const QdFloat *>(first);
      polygon->add_texture({uv[0], uv[1], 1});
      break;
    }
    case kw_tangents:
      polygon->add_tangents(*vector, *static_cast<const QdVector *>(second));
      break;
    case kw_color:
      // For a named colour the pointer is the text itself, not an array of names. A name that
      // fails the check adds no colour.
      if (model != tok::COLORNAME) {
        polygon->add_colour(opaque(convert_colour(model, *static_cast<const QdColor *>(first))));
      } else if (const auto *name = static_cast<const char *>(first);
                 check_handle_name(args.caller(), name)) {
        polygon->add_colour(lookup_colour(name));
      }
      break;
    default:
      report(Severity::error, "ERR_BAD_TOKEN", args.caller(), token);
  }
}

void end_polygon(Args &args) {
  Scene &scene = *g_scene;
  if (!scene.defining_object) {
    report(Severity::error, "ERR_NOT_DEFINING", args.caller());
    return;
  }
  // The end of the list is checked first, because a bad one drops the open polygon too. With no
  // polygon open, the missing begin is reported only if the list itself was in order.
  const bool ended = args.expect_end();
  if (!scene.open_polygon) {
    if (ended) report(Severity::error, "ERR_END_POLYGON", args.caller());
  } else if (ended && check_polygon(args.caller(), *open_polygon())) {
    add_primitive_entry(std::move(scene.open_polygon));
    // end_object_definition() reads this count: an object for which it is still 0 is deleted.
    ++scene.defined_primitives;
  } else {
    discard_polygon(args.caller());
  }
}

void discard_polygon(const char *caller) {
  // With the pointer empty again, the next begin_polygon() is accepted.
  g_scene->open_polygon.reset();
  report(Severity::warning, "ERR_REMOVE_PRIM", caller);
}

// Only stores the pointers while the groups are parsed and reads the arrays afterwards, since the
// number of vertices may come after them in the list. Answers true only when a polygon was added.
bool define_polygon(Args &args) {
  int32_t vertices = 0;
  const QdVector *positions = nullptr, *normals = nullptr, *texcoords = nullptr;
  const QdVector *tangents_u = nullptr, *tangents_v = nullptr;
  Code model = tok::RGB;
  const void *colours = nullptr;
  const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
    switch (keyword) {
      case kw_numvertices:
        return args.parse_posnz_long(vertices);
      case kw_vertex:
        return args.parse_pointer(positions);
      case kw_normal:
        return args.parse_pointer(normals);
      case kw_color:
        return args.parse_colour_model(model) && args.parse_pointer(colours);
      case kw_tangents:
        return args.parse_pointer(tangents_u) && args.parse_pointer(tangents_v);
      case kw_texture:
        return args.parse_pointer(texcoords);
      default:
        return std::nullopt;
    }
  });
  if (!complete) return false;

  // 0 is the starting value, so here it means that no number was given.
  if (vertices == 0) {
    report(Severity::error, "ERR_POLY_NUMVERT", args.caller());
  } else if (vertices < 3) {
    report(Severity::error, "ERR_2_VERT", args.caller());
  } else if (texcoords && vertices > kMaxTexturedVertices) {
    report(Severity::error, "ERR_POLY_TXTR", args.caller());
  } else if (!positions) {
    report(Severity::error, "ERR_NO_VERTICES", args.caller());
  } else {
    auto polygon = std::make_unique<Polygon>();
    // Each array that was given must hold an entry for every vertex. Tangents need no count check
    // as in check_polygon(), because one pair is added for each vertex.
    for (int32_t i = 0; i < vertices; ++i) {
      if (normals) polygon->add_normal(normals[i]);
      if (colours && model == tok::COLORNAME) {
        // Here the colours are an array of pointers to names. A bad name becomes white instead of
        // being left out, so that later colours stay with their vertices.
        const char *const name = static_cast<const char *const *>(colours)[i];
        const bool named = check_handle_name(args.caller(), name);
        polygon->add_colour(named ? lookup_colour(name) : QvRgba{1, 1, 1, 1});
      } else if (colours) {
        const QdColor &colour = static_cast<const QdColor *>(colours)[i];
        polygon->add_colour(opaque(convert_colour(model, colour)));
      }
      if (tangents_u) polygon->add_tangents(tangents_u[i], tangents_v[i]);
      // The array has whole vectors, of which x and y are used; add_polygon_data() reads two bare
      // floats instead.
      if (texcoords) polygon->add_texture({texcoords[i].x, texcoords[i].y, 1});
      polygon->add_vertex(positions[i]);
    }
    add_primitive_entry(std::move(polygon));
    return true;
  }
  return false;
}

}  // namespace qv

void Qv_Polygon_Begin(QdToken end, ...) {
  // The first argument is itself the end of the list, so the list consists of that one slot.
  const qv::Slot slots[] = {end};
  qv::Args args("Qv_Polygon_Begin()", slots);
  qv::api_definition_entry_check(args.caller());
  qv::begin_polygon(args);
}

void Qv_Polygon_Data(QdToken kind, ...) {
  COMMAND_ARGS(args, "Qv_Polygon_Data()", kind);
  qv::api_definition_entry_check(args.caller());
  qv::add_polygon_data(kind, args);
}

void Qv_Polygon_End(QdToken end, ...) {
  const qv::Slot slots[] = {end};
  qv::Args args("Qv_Polygon_End()", slots);
  qv::api_definition_entry_check(args.caller());
  qv::end_polygon(args);
}
