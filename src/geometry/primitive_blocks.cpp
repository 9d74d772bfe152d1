// Primitives in scene files. A kind joins with a row here: its block, and the function that reads
// it.
#include <algorithm>

#include "core/report.h"
#include "geometry/box.h"
#include "geometry/gencyl.h"
#include "geometry/line.h"
#include "geometry/mesh.h"
#include "geometry/nurb.h"
#include "geometry/patch.h"
#include "geometry/polygon.h"
#include "geometry/primitive_blocks.h"
#include "geometry/quadric.h"
#include "geometry/rectangle.h"
#include "geometry/revolve.h"
#include "geometry/superquadric.h"
#include "scene/hierarchy.h"

namespace qv {

namespace {

struct PrimitiveBlock {
  uint16_t opcode;
  const char *caller;  ///< for reports
  /// Reads the block to its end. Null when the file is damaged, or holds no sound primitive there.
  std::unique_ptr<Primitive> (*read)(BdfReader &file, const char *caller);
};

constexpr PrimitiveBlock kBlocks[] = {
    {kRectangleBlock, "QV_Read_BDF_Rectangle()", read_rectangle},
    {kQuadricBlock, "QV_Read_BDF_SDC()", read_quadric},
    {kPolygonBlock, "QV_Read_BDF_Polygon()", read_polygon},
    {kBoxBlock, "QV_Read_BDF_Box()", read_box},
    {kLineBlock, "QV_Read_BDF_Line()", read_line},
    {kNurbPatchBlock, "QV_Read_BDF_NURB_Patch()", read_nurb_patch},
    {kPatchBlock, "QV_Read_BDF_Patch()", read_patch},
    {kGencylBlock, "QV_Read_BDF_GenCyl()", read_gencyl},
    {kRevolveBlock, "QV_Read_BDF_Revolve()", read_revolve},
    {kSuperquadricBlock, "QV_Read_BDF_Superquadric()", read_superquadric},
    {kMeshBlock, "QV_Read_BDF_IndexedPolygons()", read_mesh},
};

}  // namespace

bool read_primitive_block(BdfReader &file, uint16_t opcode, bool &known) {
  const auto block = std::ranges::find(kBlocks, opcode, &PrimitiveBlock::opcode);
  known = block != std::end(kBlocks);
  if (!known) return false;

  std::unique_ptr<Primitive> primitive = block->read(file, block->caller);
  if (!primitive) {
    report(Severity::warning, "ERR_REMOVE_PRIM", block->caller);
    return !file.failed();
  }
  if (std::optional<BoundingBox> &box = primitive->bounding_box) {
    box = box_between(box->minimum, box->maximum);
  }
  add_primitive_entry(std::move(primitive));
  return true;
}

}  // namespace qv
