// What the blocks of master objects and of instances have in common.
#pragma once

#include "core/text.h"
#include "scene/bdf.h"
#include "scene/hierarchy.h"

namespace qv {

/// The surface that a name packet means; null after a report.
Surface *read_surface(BdfReader &file);

void write_node_surface(BdfWriter &file, const HierarchyNode &node);
/// Texture projection and axes.
void write_node_blocks(BdfWriter &file, const HierarchyNode &node);
/// Reads one packet or block of those; false when it is none of them.
bool read_node_setting(BdfReader &file, uint16_t opcode, HierarchyNode &node);

/// Writes the entities of a list that are selected. A plain name must exist.
template <class T, class Write>
void write_selected(BdfWriter &file, const BdfSelection &selection, const NamedList<T> &list,
                    T *(*find)(std::string_view), Write write) {
  if (!selection.pattern.empty() && !text_has_wildcards(selection.pattern)) {
    if (const T *entity = find(selection.pattern)) write(file, *entity);
    return;
  }
  for (const T &entity : list) {
    if (!file.ok()) return;
    if (selection.matches(entity.name)) write(file, entity);
  }
}

}  // namespace qv
