// The local axes of selected instances, drawn for output drivers that ask for them.
#include <array>

#include "render/lines.h"
#include "render/pass.h"
#include "render/pick_list.h"

namespace qv {
namespace {

/// A line in units of the axes.
struct Stroke {
  // Both ends count in lengths of the axis, whose tip is at 1. With a scale of 2, a mark at 0.75
  // lies 1.5 from the origin before the frame is applied.
  QdVector from, to;
};

constexpr Stroke kXMarks[] = {
    {{0.75f, 0.05f, 0}, {0.85f, 0.15f, 0}},  // an X from the front
    {{0.75f, 0.15f, 0}, {0.85f, 0.05f, 0}},
    {{0.75f, 0, 0.05f}, {0.85f, 0, 0.15f}},  // and from above
    {{0.75f, 0, 0.15f}, {0.85f, 0, 0.05f}},
    {{1, 0, 0}, {0.9f, 0.075f, 0}},  // the arrowhead
    {{1, 0, 0}, {0.9f, -0.075f, 0}},
};
constexpr Stroke kYMarks[] = {
    {{0.1f, 0.75f, 0}, {0.1f, 0.8f, 0}},  // a Y from the front
    {{0.1f, 0.8f, 0}, {0.15f, 0.85f, 0}}, {{0.1f, 0.8f, 0}, {0.05f, 0.85f, 0}},
    {{0, 0.75f, 0.1f}, {0, 0.8f, 0.1f}},  // and from the side
    {{0, 0.8f, 0.1f}, {0, 0.85f, 0.15f}}, {{0, 0.8f, 0.1f}, {0, 0.85f, 0.05f}},
    {{0, 1, 0}, {0.075f, 0.9f, 0}},       {{0, 1, 0}, {-0.075f, 0.9f, 0}},
};
constexpr Stroke kZMarks[] = {
    {{0, 0.05f, 0.75f}, {0, 0.05f, 0.85f}},  // a Z from the side
    {{0, 0.05f, 0.85f}, {0, 0.15f, 0.75f}}, {{0, 0.15f, 0.75f}, {0, 0.15f, 0.85f}},
    {{0.05f, 0, 0.75f}, {0.15f, 0, 0.75f}},  // and from above
    {{0.15f, 0, 0.75f}, {0.05f, 0, 0.85f}}, {{0.05f, 0, 0.85f}, {0.15f, 0, 0.85f}},
    {{0, 0, 1}, {0, 0.075f, 0.9f}},         {{0, 0, 1}, {0, -0.075f, 0.9f}},
};
// Indexed by the axis number, 0 to 2 for x, y and z, which draw() also turns into a flag of the
// record.
constexpr std::span<const Stroke> kMarks[3] = {kXMarks, kYMarks, kZMarks};

// Draws the three axes of one instance, then their letters and arrowheads. Points start in units
// of the axes, pass through the frame, and go by to_eye_ straight into eye space, where draw()
// clips and projects them. The pass and the axes are held by reference and must outlive the
// painter.
class AxesPainter {
 public:
  AxesPainter(RenderPass &pass, const QdAxes &axes, const QdMatrix &to_world)
      : pass_(pass), axes_(axes), to_eye_(matrix_multiply(to_world, pass.view.world_to_eye)) {}

  void run() {
    bool visible = false;
    for (int axis = 0; axis < 3; ++axis) {
      QdVector end = {};
      component(end, axis) = 1;
      // The |= has no short circuit, so all three axes are drawn even after one has proved
      // visible.
      visible |= draw(axis, along_axes({}), along_axes(end));
    }
    // The marks are spared when none of the axes is in view.
    if (!visible) return;
    for (int axis = 0; axis < 3; ++axis) {
      for (const Stroke &stroke : kMarks[axis]) {
        draw(axis, place_mark(stroke.from), place_mark(stroke.to));
      }
    }
  }

 private:
  QdVector along_axes(const QdVector &p) const {
    return transform_position(p * axes_.scale, axes_.frame);
  }
  // With aligned_to_global_axes, only the origin goes through the frame, and the offset is added
  // unturned. At a scale of 2, the mark {1, 0, 0} then lies 2 along x from the origin, however the
  // frame is rotated. The axis lines themselves still follow the frame.
  QdVector place_mark(const QdVector &p) const {
    if (!axes_.aligned_to_global_axes) return along_axes(p);
    return along_axes({}) + p * axes_.scale;
  }

  /// False when the line is out of view.
  bool draw(int axis, const QdVector &from, const QdVector &to) const {
    QvPoint ends[2] = {vector_to_point(transform_position(from, to_eye_)),
                       vector_to_point(transform_position(to, to_eye_))};
    QvPipePoly line = {};
    line.num_vertices = 2;
    line.vertices = ends;
    if (pass_.clips) {
      const CrossedPlanes crossed = pass_.volume.crossed_planes(ends);
      if (crossed.outside || !pass_.volume.clip(line, crossed.planes) || line.num_vertices < 2) {
        return false;
      }
    }
    const View &view = pass_.view;
    // Tested whether or not the pass clips, before to_ndc() gets the points. The ends are read
    // through the line, since clipping works on that.
    if (view.is_too_close(line.vertices[0].z) || view.is_too_close(line.vertices[1].z)) {
      return false;
    }
    QvPoint start = view.to_ndc(line.vertices[0]), end = view.to_ndc(line.vertices[1]);
    if (!clip_line_2d(pass_.size, start, end)) return false;
    QvDevicePoint points[2] = {device_point(pass_.size, start), device_point(pass_.size, end)};
    QvPolylineRecord record = {};
    (axis == 0 ? record.axis_x : axis == 1 ? record.axis_y : record.axis_z) = 1;
    draw_polyline_2d(pass_, points, record);
    return true;
  }

  RenderPass &pass_;
  const QdAxes &axes_;
  const QdMatrix to_eye_;
};

void draw_instance_axes(RenderPass &pass, const HierarchyNode &node, const QdMatrix &to_world) {
  if (node.axes.axes_valid && node.axes.origin_valid) AxesPainter(pass, node.axes, to_world).run();
}

}  // namespace

// The node at depth - 1 goes first: when it is picked, its axes are drawn with its own matrix and
// the current node is not looked at, so a call draws one set of axes at most. The test of depth
// keeps the index from falling below 0.
void draw_selected_axes(RenderPass &pass, const WalkState &state) {
  const int depth = state.depth;
  if (depth > 0 && state.nodes[depth - 1] && is_in_pick_list(*state.nodes[depth - 1])) {
    draw_instance_axes(pass, *state.nodes[depth - 1], state.matrices[depth - 1]);
  } else if (is_in_pick_list(state.node())) {
    draw_instance_axes(pass, state.node(), state.world_matrix());
  }
}

}  // namespace qv
