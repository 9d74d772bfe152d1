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
  std::unique_ptr<QvPrimitiveEntry> (*read)(BdfReader &file, const char *caller);
};

constexpr PrimitiveBlock kBlocks[] = {
    {kRectangleBlock, "QV_Read_BDF_Rectangle()", QV_Read_BDF_Rectangle},
    {kQuadricBlock, "QV_Read_BDF_SDC()", QV_Read_BDF_SDC},
    {kPolygonBlock, "QV_Read_BDF_Polygon()", QV_Read_BDF_Polygon},
    {kBoxBlock, "QV_Read_BDF_Box()", QV_Read_BDF_Box},
    {kLineBlock, "QV_Read_BDF_Line()", QV_Read_BDF_Line},
    {kNurbPatchBlock, "QV_Read_BDF_NURB_Patch()", QV_Read_BDF_NURB_Patch},
    {kPatchBlock, "QV_Read_BDF_Patch()", QV_Read_BDF_Patch},
    {kGencylBlock, "QV_Read_BDF_GenCyl()", QV_Read_BDF_GenCyl},
    {kRevolveBlock, "QV_Read_BDF_Revolve()", QV_Read_BDF_Revolve},
    {kSuperquadricBlock, "QV_Read_BDF_Superquadric()", QV_Read_BDF_Superquadric},
    {kMeshBlock, "QV_Read_BDF_IndexedPolygons()", QV_Read_BDF_IndexedPolygons},
};

}  // namespace

bool read_primitive_block(BdfReader &file, uint16_t opcode, bool &known) {
  const auto block = std::ranges::find(kBlocks, opcode, &PrimitiveBlock::opcode);
  known = block != std::end(kBlocks);
  if (!known) return false;

  std::unique_ptr<QvPrimitiveEntry> primitive = block->read(file, block->caller);
  if (!primitive) {
    report(Severity::warning, "ERR_REMOVE_PRIM", block->caller);
    return !file.failed();
  }
  if (std::optional<QvBoundingBox> &box = primitive->bounding_box) {
    box = box_between(box->minimum, box->maximum);
  }
  add_primitive_entry(std::move(primitive));
  return true;
}

}  // namespace qv
