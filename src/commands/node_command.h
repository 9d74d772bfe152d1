// What the commands on master objects and on instances have in common.
#pragma once

#include <optional>

#include "core/args.h"
#include "scene/hierarchy.h"

namespace qv {

/// The keywords that set the same in objects and instances.
std::optional<bool> set_node(Keyword keyword, Args &args, HierarchyNode &node);

/// The keywords that inquire the same of objects and instances.
std::optional<bool> inquire_node(Keyword keyword, Args &args, HierarchyNode &node);

}  // namespace qv
