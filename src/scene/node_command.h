// What the commands on master objects and on instances have in common.
#pragma once

#include <optional>

#include "core/args.h"
#include "scene/hierarchy.h"

namespace qv {

/// Reads the groups of a command. The handler takes a keyword and answers whether its values were
/// good, or nothing when it does not know the keyword. False when the list was left before its end.
template <class Handler>
bool for_each_group(Args &args, Handler &&handler) {
  while (const QdToken keyword = args.next_group()) {
    const std::optional<bool> done = handler(keyword_of(keyword));
    const bool go_on = done ? *done && args.end_group() : args.skip_bad_token();
    if (!go_on) return false;
  }
  return args.ended();
}

/// The keywords that set the same in objects and instances.
std::optional<bool> set_node(Keyword keyword, Args &args, HierarchyNode &node);

/// The keywords that inquire the same of objects and instances.
std::optional<bool> inquire_node(Keyword keyword, Args &args, HierarchyNode &node);

}  // namespace qv
