/*
 * Sweeps a contour along a path and sends the skin between neighbouring sections, and on request
 * the two ends, to a polygon sink. The control points of path and contour and the settings along
 * the path share one list, data, in the order given; controls() picks out one kind. render() turns
 * them into curves and carries a single frame from section to section, so each section builds on
 * the turns of those before. The rest estimates bounds, prints, checks the counts, and writes and
 * reads the scene file, where gencyl_fields() serves both directions.
 */
#include "geometry/gencyl.h"
#include "core/choices.h"

#include <numbers>

#include "core/output.h"
#include "core/report.h"
#include "geometry/grid.h"
#include "geometry/tessellator.h"
#include "scene/bdf_fields.h"
#include "scene/scene.h"

namespace qv {

namespace {

constexpr double kRadians = std::numbers::pi / 180;

/// The axes of the contour's plane. The path runs against x cross y.
struct ContourFrame {
  Vector3d x = {1, 0, 0}, y = {0, 1, 0};
  Vector3d path = {0, 0, -1};

  /// Turns the plane the shortest way until the path runs in that direction.
  void follow(const Vector3d &direction) {
    // Both directions must have unit length: then the axis is as long as the sine of the angle,
    // and dividing by 1 + cosine completes the rotation without any angle. From (0, 0, -1) to (1,
    // 0, 0) the axis is (0, -1, 0), x becomes (0, 0, 1) and y stays.
    const Vector3d axis = cross(path, direction);
    const double cosine = dot(path, direction);
    // For opposite directions the axis has no length and 1 + cosine goes to 0. A half turn about y
    // does instead: only x changes its sign.
    if (cosine < -1 + 1e-12) {
      x = x * -1;
    } else {
      const auto turn = [&](const Vector3d &v) {
        return v * cosine + cross(axis, v) + axis * (dot(axis, v) / (1 + cosine));
      };
      x = turn(x);
      y = turn(y);
    }
    path = direction;
  }

  /// Turns the contour about the path, right-handed; radians.
  void rotate(double angle) {
    const double cosine = std::cos(angle), sine = std::sin(angle);
    // y needs x as it was before the turn. A quarter turn makes x the old -y and y the old x.
    const Vector3d old_x = x;
    x = x * cosine - y * sine;
    y = y * cosine + old_x * sine;
  }
};

/// One value for each point of the path curve, or none.
struct PathSettings {
  // As these are curves too, the position of an entry holds the value and its tangent how fast the
  // value changes.
  vec<CurvePoint> scales, rotations, colours;
};

/// The contour in its place on the path.
struct Section {
  const CurvePoint &path;
  const ContourFrame &frame;
  Vector3d scale = {1, 1, 1};
  // How the points move along the path, besides running with it: the change of the scale, and the
  // turn in radians, both per piece of the path.
  Vector3d growth = {};
  double spin = 0;
  Vector3d inner_scale = {1, 1, 1};  ///< a little further in, for the normals of a tip

  void sample(const Gencyl &gencyl, const CurvePoint &point, const Vanishing &vanishing,
              const PolygonWants &wants, GridSample &out) const {
    const Vector3d &p = point.position, &t = point.tangent;
    // The offset is added after scaling and so keeps its size: 2 scaled by 3 with an offset of 1
    // gives 7.
    const double x = p.x * scale.x + gencyl.offset_x, y = p.y * scale.y + gencyl.offset_y;
    out.position = (path.position + frame.x * x + frame.y * y).to_float();
    if (!wants.vertex_attributes) return;

    // The direction in which the contour runs here. At a tip, where the scale is 0, it has no
    // length, and the scale a little further in supplies it.
    Vector3d around = frame.x * (t.x * scale.x) + frame.y * (t.y * scale.y);
    if (vanishing.vanishes(around)) {
      around = frame.x * (t.x * inner_scale.x) + frame.y * (t.y * inner_scale.y);
    }
    // The growth applies to p alone, as the offset is not scaled, but the spin applies to x and y,
    // as the offset turns with the contour. The signs follow ContourFrame::rotate(), which moves x
    // towards -y and y towards x.
    const Vector3d along = path.tangent + frame.x * (p.x * growth.x + y * spin) +
                           frame.y * (p.y * growth.y - x * spin);
    out.normal = vanishing.normal(along, around);
    if (!wants.tangents) return;
    // Against the contour, because u falls from 1 to 0 along its points.
    out.tangent_u = vanishing.direction(around * -1, {0, 1, 0});
    out.tangent_v = vanishing.direction(along, {0, 1, 0});
  }
};

/// Cuts the face of an end into triangles: numbers of the contour's points.
vec<Triangle> cap_triangles(const vec<CurvePoint> &contour) {
  // The last point of a closed contour is its first one again.
  const auto count = static_cast<int32_t>(contour.size()) - 1;
  Tessellator polygon;
  polygon.begin_contour();
  for (int32_t i = 0; i < count; ++i) polygon.add_vertex(contour[i].position);
  vec<Triangle> triangles;
  vec<Crossing> crossings;
  polygon.triangulate(triangles, crossings);
  // Corners at crossings are numbered behind the points, and the section has no samples for them.
  if (crossings.empty()) return triangles;
  // The face of a contour that crosses itself has gaps: a fan closes the body all the same.
  triangles.clear();
  // The fan starts from the last point: five points give 0 1 4, 1 2 4 and 2 3 4.
  for (int32_t i = 0; i + 2 < count; ++i) triangles.push_back({i, i + 1, count - 1});
  return triangles;
}

// The section is a copy, as the normals of its samples are overwritten while the row itself is
// still needed for the next strip of the skin.
void emit_cap(PolygonSink &sink, vec<GridSample> section, const vec<Triangle> &triangles,
              const QdVector &normal, bool start) {
  for (GridSample &sample : section) sample.normal = normal;
  for (const auto &[a, b, c] : triangles) {
    // The two ends look in opposite directions, so the triangles of one run the other way round.
    if (start) {
      emit_end(sink, {&section[a], &section[b], &section[c]});
    } else {
      emit_end(sink, {&section[c], &section[b], &section[a]});
    }
  }
}

}  // namespace

vec<QdVector> Gencyl::controls(Code kind) const {
  vec<QdVector> values;
  for (const GencylDatum &datum : data) {
    if (datum.kind == kind) values.push_back(datum.value);
  }
  return values;
}

void Gencyl::render(PolygonSink &sink) {
  const auto &defaults = g_scene->opt.subdivisions;
  const int steps = path_subdivisions >= 1 ? path_subdivisions : defaults.gencyl_path;
  const vec<QdVector> path_controls = controls(tok::PATH),
                      contour_controls = controls(tok::CONTOUR);
  const vec<CurvePoint> path = spline_curve(path_controls, path_basis, steps);
  const vec<CurvePoint> contour =
      spline_curve(contour_controls, contour_basis,
                   contour_subdivisions >= 1 ? contour_subdivisions : defaults.gencyl_contour);
  if (path.empty() || contour.empty()) return;
  const auto along_path = [&](Code kind) {
    const vec<QdVector> values = controls(kind);
    // Settings count only when there is one for each control point of the path. Otherwise the
    // whole kind is ignored, as bounds() does with scales.
    return values.size() == path_controls.size() ? spline_curve(values, path_basis, steps)
                                                 : vec<CurvePoint>();
  };
  const PathSettings settings = {along_path(tok::SCALE), along_path(tok::ROTATE),
                                 along_path(tok::COLOUR)};
  // It has to know the control points before the first question about what vanishes.
  Vanishing vanishing;
  for (const QdVector &point : path_controls) vanishing.include(point);
  for (const QdVector &point : contour_controls) vanishing.include(point);

  const size_t last = path.size() - 1, last_point = contour.size() - 1;
  // This value of pi is part of what a twist angle means.
  const double twist_step = twist * 3.1415 / 180 / last;
  const vec<Triangle> cap = capped ? cap_triangles(contour) : vec<Triangle>();
  const QvRgba own = sink.wants().colour;
  ContourFrame frame;
  // Samples point to their colour. The previous row still needs its own while the current one is
  // filled, so the sections take turns with the two.
  QvRgba colours[2];  // of the current section and the one before
  GridRows rows(contour.size());
  for (size_t k = 0; k <= last; ++k) {
    const Vector3d &tangent = path[k].tangent;
    // Where the path stands still there is no direction to follow, and the frame keeps the one
    // from the section before.
    if (!vanishing.vanishes(tangent)) {
      frame.follow(tangent * (1 / std::sqrt(dot(tangent, tangent))));
    }
    const double rotation =
        settings.rotations.empty() ? 0 : settings.rotations[k].position.x * kRadians;
    // The turns add up, since the frame is never reset: a steady rotation of 5 degrees turns the
    // fourth section by 20 in all. The first section gets no twist, so that the last one ends up
    // with exactly the whole of it.
    frame.rotate(k == 0 ? rotation : rotation + twist_step);

    Section section = {.path = path[k], .frame = frame};
    // From one section to the next becomes per piece of the path, to match the tangents of the
    // curves: a piece has that many steps.
    section.spin = (rotation + twist_step) * steps;
    if (!settings.scales.empty()) {
      section.scale = settings.scales[k].position;
      section.growth = settings.scales[k].tangent;
      const double place = static_cast<double>(k) / last;
      // Follows the growth for a small way. If further_in() answers 0.01 more than the place, a
      // scale of 0 that grows by 2 becomes 0.02, enough to give the contour a direction.
      section.inner_scale = section.scale + section.growth * (further_in(place) - place);
    }
    const QdVector colour = settings.colours.empty() ? QdVector{own.r, own.g, own.b}
                                                     : settings.colours[k].position.to_float();
    colours[k % 2] = {colour.x, colour.y, colour.z, 1};

    for (size_t i = 0; i <= last_point; ++i) {
      GridSample &sample = rows.current[i];
      section.sample(*this, contour[i], vanishing, sink.wants(), sample);
      // With 4 pieces in the contour, the second point has u = 0.75; v rises from 0 at the start
      // of the path to 1 at its end.
      sample.uv = {static_cast<float>(last_point - i) / last_point, static_cast<float>(k) / last,
                   0};
      sample.colour = &colours[k % 2];
      // The first section and the first point of each section have nothing behind them to span a
      // face with.
      if (i > 0 && k > 0) {
        emit_surface(sink,
                     {&rows.previous[i - 1], &rows.current[i - 1], &sample, &rows.previous[i]});
      }
    }
    // Only now is the row complete, and the next call of advance() makes it the previous one. The
    // frame's path points onwards, so at the start it is turned round to face out of the body.
    if (capped && (k == 0 || k == last)) {
      const Vector3d outward = frame.path * (k == 0 ? -1 : 1);
      emit_cap(sink, {rows.current, rows.current + contour.size()}, cap, outward.to_float(),
               k == 0);
    }
    rows.advance();
  }
}

std::optional<BoundingBox> Gencyl::bounds(bool /*enumerate*/) {
  std::optional<BoundingBox> box = bounding_box;
  // A box that was given is taken as it is, without a look at the data.
  if (box) return box;
  // The sections stay as near to the path as their farthest control point. Cardinal splines swing
  // out between theirs: less than half as far again.
  const auto swing = [](const SplineBasis &basis) {
    return basis.type == tok::CARDINAL ? 1.5f : 1;
  };
  float radius = 0, scale = 0;
  int path_points = 0, scales = 0;
  for (const auto &[kind, value] : data) {
    path_points += kind == tok::PATH;
    scales += kind == tok::SCALE;
    const float size = std::hypot(value.x, value.y);
    if (kind == tok::PATH) extend_box(box, value);
    if (kind == tok::CONTOUR) radius = std::max(radius, size * swing(contour_basis));
    // The larger of both scales stands for all directions, which keeps the box large enough for
    // uneven ones.
    if (kind == tok::SCALE) scale = std::max({scale, std::abs(value.x), std::abs(value.y)});
  }
  // Without a path point there is nothing to put a box around.
  if (!box) return box;
  // Scales that do not match the path have no effect.
  if (scales > 0 && scales == path_points) radius *= scale * swing(path_basis);
  // Added after the scale, as in Section::sample(): a radius of 2, a scale of 3 and offsets of 3
  // and 4 make 6 + 5 = 11.
  radius += std::hypot(offset_x, offset_y);
  if (path_basis.type == tok::CARDINAL) box->enlarge();
  // The same in every direction, since a section may be turned any way in space.
  const QdVector reach = {radius, radius, radius};
  return BoundingBox{box->minimum - reach, box->maximum + reach};
}

void Gencyl::list() const {
  print_text("\t\tGeneralized cylinder.\n");
  print_text("\t\t\tTwist value: %f\n", twist);
  if (capped) print_text("\t\t\tThe ends are capped\n");
  // Nothing is printed for 0, which leaves the choice to the defaults of the scene in render().
  if (path_subdivisions > 0) print_text("\t\t\tPath subdivision = %d\n", path_subdivisions);
  if (contour_subdivisions > 0) {
    print_text("\t\t\tContour subdivision = %d\n", contour_subdivisions);
  }
  print_text("\t\t\tPath spline type = ");
  print_token_word(path_basis.type);
  print_text(". Tension = %g\n\t\t\tContour spline type = ", path_basis.first);
  print_token_word(contour_basis.type);
  print_text(". Tension = %g\n", contour_basis.first);
  print_text("\t\t\tContour offsets: x = %g, y = %g\n", offset_x, offset_y);
  for (const auto &[kind, value] : data) {
    switch (kind) {
      case tok::COLOUR:
        print_text("\t\t\tColour ");
        print_vector4(vector_to_point(value), true);
        break;
      case tok::PATH:
        print_text("\t\t\tPath Vertex %.4f %.4f %.4f\n", value.x, value.y, value.z);
        break;
      case tok::CONTOUR:
        print_text("\t\t\tContour vertex %.4f %.4f\n", value.x, value.y);
        break;
      case tok::ROTATE:
        print_text("\t\t\tContour rotation by %g degrees\n", value.x);
        break;
      case tok::SCALE:
        print_text("\t\t\tScale pair %.4f %.4f\n", value.x, value.y);
        break;
    }
  }
}

namespace {

// Only reports, and only the first kind that does not match: the body is kept all the same, and
// render() does without those settings. A kind that is not given at all is fine.
void check_gencyl_data(const char *caller, const Gencyl &gencyl) {
  const auto count = [&](Code kind) {
    return std::ranges::count(gencyl.data, kind, &GencylDatum::kind);
  };
  const auto path = count(tok::PATH);
  for (const Code kind : {tok::SCALE, tok::ROTATE, tok::COLOUR}) {
    if (const auto given = count(kind); given && given != path) {
      report(Severity::error, "YACC_PNTS_NE", caller);
      return;
    }
  }
}

}  // namespace

void alloc_gencyl(std::unique_ptr<Gencyl> gencyl) {
  check_gencyl_data("alloc_gencyl_data()", *gencyl);
  add_primitive_entry(std::move(gencyl));
}

// --- scene file ----------------------------------------------------------------------------------

namespace {

constexpr uint16_t kColourPacket = 0x8e9;
// One table for both directions: write() looks up the packet by the kind, read_gencyl() the kind
// by the packet. Colours stand apart because they are stored with four numbers.
constexpr std::pair<Code, uint16_t> kDataPackets[] = {
    {tok::PATH, 0x8ea}, {tok::CONTOUR, 0x8eb}, {tok::ROTATE, 0x8ec}, {tok::SCALE, 0x8ed}};

// Writer and reader go through this same list, so a field added here is both saved and loaded. The
// numbers identify the fields in the file: with a changed one, files written earlier no longer
// load that field.
void gencyl_fields(auto &f, auto &gencyl) {
  f.code(0x8e1, gencyl.path_basis.type, kCurveBases, tok::BETA2);
  f.code(0x8e2, gencyl.contour_basis.type, kCurveBases, tok::BETA2);
  f.flag(0x8e3, gencyl.capped);
  f.real(0x8e4, gencyl.twist);
  f.real(0x8e5, gencyl.offset_x);
  f.real(0x8e6, gencyl.offset_y);
  f.real(0x8e7, gencyl.path_basis.first);
  f.real(0x8e8, gencyl.contour_basis.first);
  f.number(0x86d, gencyl.path_subdivisions);
  f.number(0x86e, gencyl.contour_subdivisions);
}

}  // namespace

void Gencyl::write(BdfWriter &file) const {
  const BdfWriter::Block block(file, kGencylBlock);
  BdfFieldWriter fields(file);
  gencyl_fields(fields, *this);
  // The order of the list is kept, so the points of each curve come back in the sequence in which
  // they were given.
  for (const auto &[kind, value] : data) {
    if (kind == tok::COLOUR) {
      // The fourth number is filled up with 1 and dropped again on reading.
      file.vector4(kColourPacket, {value.x, value.y, value.z, 1});
    } else {
      const auto packet = std::ranges::find(kDataPackets, kind, &std::pair<Code, uint16_t>::first);
      if (packet != std::end(kDataPackets)) file.vertex(packet->second, value);
    }
  }
  file.bounding_box(bounding_box);
}

std::unique_ptr<Primitive> read_gencyl(BdfReader &file, const char *caller) {
  auto gencyl = std::make_unique<Gencyl>();
  // Called with the code of each packet; the answer tells whether it was recognised. Points and
  // settings are appended as they come, so their order in the file is their order along the
  // curves.
  const bool whole = file.read_block(caller, kGencylBlock, [&](uint16_t opcode) {
    if (opcode == kColourPacket) {
      const QvRgba c = file.read_vector4();
      gencyl->data.push_back({tok::COLOUR, {c.r, c.g, c.b}});
      return true;
    }
    const auto packet = std::ranges::find(kDataPackets, opcode, &std::pair<Code, uint16_t>::second);
    if (packet != std::end(kDataPackets)) {
      gencyl->data.push_back({packet->first, file.read_vertex()});
      return true;
    }
    if (opcode == 2) {
      gencyl->bounding_box = file.read_bounding_box();
      return true;
    }
    BdfFieldReader field(file, opcode);
    // The whole list is run for a single packet, and found() tells whether one of its codes
    // matched.
    gencyl_fields(field, *gencyl);
    return field.found();
  });
  // A block that could not be read to its end yields no body, whereas counts that do not match are
  // only reported.
  if (!whole) return nullptr;
  check_gencyl_data(caller, *gencyl);
  return gencyl;
}

}  // namespace qv
