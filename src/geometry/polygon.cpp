/*
 * Walks a stored stream of vertices, normals, colours, texture coordinates and tangents to make
 * one polygon for a sink, a printed listing, or a scene-file block that can be read back. The
 * order of the stream carries meaning, since a normal or colour stays in force for the vertices
 * after it. A tangent pair takes two neighbouring entries, so the loops that handle tangents must
 * consume both or remember which half they are at. Rendering fills arrays that belong to the sink.
 */
#include "geometry/polygon.h"

#include <algorithm>

#include "core/output.h"
#include "geometry/listing.h"
#include "geometry/polygon_sink.h"

namespace qv {

namespace {

QvRgba to_colour(const QvPoint &p) {
  return {p.x, p.y, p.z, p.w};
}

}  // namespace

int Polygon::count(Code kind) const {
  return static_cast<int>(std::ranges::count(data, kind, &PolygonDatum::kind));
}

// A stored box wins and is not checked against the vertices. Otherwise the box is worked out anew
// on each call and not kept; a stream without vertices gives none.
std::optional<BoundingBox> Polygon::bounds(bool /*enumerate*/) {
  std::optional<BoundingBox> box = bounding_box;
  if (box) return box;
  for (const PolygonDatum &datum : data) {
    if (datum.kind == tok::VERTEX) extend_box(box, xyz(datum.value));
  }
  return box;
}

bool Polygon::visit_points(const std::function<void(const QdVector &)> &visit) const {
  for (const PolygonDatum &datum : data) {
    if (datum.kind == tok::VERTEX) visit(xyz(datum.value));
  }
  return true;
}

size_t polygon_datum_size() {
  return sizeof(PolygonDatum);
}

void Polygon::render(PolygonSink &sink) {
  const PolygonWants &wants = sink.wants();
  QvRgba colour = wants.colour;  // in force
  const int vertices = count(tok::VERTEX);
  // Room must be made before the first write, because growing loses the contents.
  PolygonArrays &arrays = sink.reserve(vertices);

  int v = 0, normals = 0, colours = 0, texcoords = 0, tangents = 0;
  QvPoint normal = {};
  for (size_t i = 0; i < data.size(); ++i) {
    const QvPoint &value = data[i].value;
    switch (data[i].kind) {
      case tok::VERTEX:
        if (wants.vertex_attributes) {
          arrays.normals[v] = normal;
          arrays.colours[v] = colour;
        }
        arrays.vertices[v++] = value;
        break;
      case tok::NORMAL:
        normal = value;
        // The first one also serves the vertices before it.
        if (wants.vertex_attributes && normals++ == 0) {
          // For vertex, vertex, normal, vertex, v is 2 here, so elements 0 and 1 are filled and
          // the third vertex takes the normal by the usual way.
          std::fill_n(arrays.normals.begin(), v, normal);
        }
        break;
      case tok::COLOUR:
        if (wants.vertex_attributes) {
          // Vertices before the first colour keep the surface's, as colours do not reach back the
          // way the first normal does.
          colour = to_colour(value);
        } else if (colours++ == 0) {
          // Without vertex attributes one colour serves the whole polygon: the first in the
          // stream, with the opacity of the surface instead of its own.
          arrays.colours[0] = to_colour(value);
          arrays.colours[0].a = wants.colour.a;
        }
        break;
      case tok::TEXTURE:
        // The n-th coordinate belongs to the n-th vertex, wherever it stands in the stream.
        // Surplus ones are dropped, which keeps the index inside the reserved room.
        if (wants.uv && texcoords < vertices) arrays.texcoords[texcoords++] = xyz(value);
        break;
      case tok::TANGENTS:
        // Steps to the v half even when tangents are not wanted, or that half would be taken for
        // the start of a pair. `value` still refers to the u half.
        ++i;
        if (wants.tangents && tangents < vertices) {
          arrays.tangents_u[tangents] = value;
          arrays.tangents_v[tangents++] = data[i].value;
        }
        break;
    }
  }
  if (!wants.vertex_attributes && colours == 0) arrays.colours[0] = wants.colour;
  // Vertices that got none of their own share the last.
  for (int i = texcoords; texcoords > 0 && i < v; ++i)
    arrays.texcoords[i] = arrays.texcoords[i - 1];
  // With four vertices and two pairs, elements 2 and 3 repeat the pair of element 1.
  for (int i = tangents; tangents > 0 && i < v; ++i) {
    arrays.tangents_u[i] = arrays.tangents_u[i - 1];
    arrays.tangents_v[i] = arrays.tangents_v[i - 1];
  }

  QvPipePoly poly = sink.new_polygon(v);
  poly.num_normals = normals > 0 ? v : 0;
  poly.num_colours = wants.vertex_attributes ? v : 1;
  poly.texture_kinds = 0xc0;
  poly.has_uv = texcoords > 0;
  poly.has_tangents = tangents > 0;
  sink.send(poly);
}

void Polygon::list() const {
  print_text("\t\tPolygon.\n");
  for (size_t i = 0; i < data.size(); ++i) {
    print_text("\t\t\t");
    print_token_word(data[i].kind);
    if (data[i].kind == tok::TANGENTS) {
      print_text(", U: ");
      // The increment moves on to the v half, which the shared print below then writes.
      print_vector4(data[i++].value, false);
      print_text(", V: ");
    } else {
      print_text(" ");
    }
    print_vector4(data[i].value, true);
  }
}

void Polygon::write(BdfWriter &file) const {
  BdfWriter::Block block(file, kPolygonBlock);
  bool second_tangent = false;
  for (const auto &[kind, value] : data) {
    switch (kind) {
      case tok::COLOUR:
        file.vector4(0x8be, to_colour(value));
        break;
      case tok::VERTEX:
        file.vertex(0x8bf, xyz(value));
        break;
      case tok::NORMAL:
        file.vertex(0x8c0, xyz(value));
        break;
      case tok::TEXTURE:
        file.vertex(0x8c1, xyz(value));
        break;
      case tok::TANGENTS:
        // The two halves differ only by opcode, so the flag flips with each entry; the reader
        // needs u before v.
        file.vertex(second_tangent ? 0x8c3 : 0x8c2, xyz(value));
        second_tangent = !second_tangent;
        break;
    }
  }
  file.bounding_box(bounding_box);
}

std::unique_ptr<Primitive> read_polygon(BdfReader &file, const char *caller) {
  auto polygon = std::make_unique<Polygon>();
  QdVector tangent_u = {};
  const bool whole = file.read_block(caller, kPolygonBlock, [&](uint16_t opcode) {
    switch (opcode) {
      case 0x8be:
        polygon->add_colour(file.read_vector4());
        return true;
      case 0x8bf:
        polygon->add_vertex(file.read_vertex());
        return true;
      case 0x8c0:
        polygon->add_normal(file.read_vertex());
        return true;
      case 0x8c1:
        polygon->add_texture(file.read_vertex());
        return true;
      case 0x8c2:
        // Held back until the v half arrives, because the stream takes tangents only in pairs.
        tangent_u = file.read_vertex();
        return true;
      case 0x8c3:
        polygon->add_tangents(tangent_u, file.read_vertex());
        return true;
      case 2:
        polygon->bounding_box = file.read_bounding_box();
        return true;
    }
    return false;
  });
  // Null makes read_primitive_block report the primitive and leave it out; reading goes on unless
  // the file itself has failed.
  if (!whole || polygon->count(tok::VERTEX) < 3) return nullptr;
  return polygon;
}

}  // namespace qv
