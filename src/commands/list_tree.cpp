// The listing of the instance tree.
#include <cstdio>
#include <vector>

#include "commands/listing.h"
#include "core/files.h"
#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// Children that are still to be written, and the column of their names.
struct Level {
  // Points at a list owned by the world, an instance or a master, so none of these lists may
  // change during the walk.
  const ChildList *children;
  ChildList::iterator next;
  int column;
};

// Writes the tree depth first. The last entry of `levels` is the list being written; once it runs
// out it is dropped, and the list above it goes on from its own `next`.
void write_tree(FILE *file) {
  constexpr int kFirstColumn = 14;
  const ChildList &top = g_scene->world->children;
  std::fputs("\nChildren attached to the world:\n\n", file);

  // A stack of its own: a tree may be deeper than the program's.
  std::vector<Level> levels;
  const auto push = [&](const ChildList &children, int column) {
    if (!children.empty()) levels.push_back({&children, children.begin(), column});
  };
  push(top, kFirstColumn);
  while (!levels.empty()) {
    Level &level = levels.back();
    if (level.next == level.children->end()) {
      levels.pop_back();
      continue;
    }
    // Copied because push() may move the vector's storage, after which `level` would dangle.
    const int column = level.column;
    // The world's own list is the bottom entry and stays until everything below it is written, so
    // a size of one marks a direct child of the world.
    const bool on_top = levels.size() == 1;
    const Instance &child = **level.next++;
    if (on_top) {
      std::fputs("\tworld\n\t  +-> ", file);
    } else {
      std::fprintf(file, "%*s+-> ", column - 4, "");
    }
    std::fprintf(file, "%s\n", child.name.c_str());
    // Pushed before the master's children, so those end up on top and are written first. For a
    // name at column 14, its own children are named at 18; the master's bracket also stands at 18,
    // and the master's children are named at 22.
    push(child.children, column + 4);
    if (child.master) {
      std::fprintf(file, "%*s--> (%s)\n", column, "", child.master->name.c_str());
      push(child.master->children, column + 8);
    }
  }

  if (top.empty()) {
    std::fputs("\t---> None", file);
  } else {
    std::fputs(
        "\nNames surrounded with round brackets are object names. The name to\n"
        "the left is an instance of this object, and the name(s) to the right\n"
        "are instances attached to this object.",
        file);
  }
  std::fputs("\n", file);
}

}  // namespace

void list_children(const char *file_name) {
  if (!file_name) return write_tree(stdout);
  constexpr char kCaller[] = "list_children()";
  File file = open_file(file_name, "wb", g_scene->opt.confirm_overwrites, nullptr);
  if (!file) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", kCaller, "list", file_name);
    return;
  }
  write_tree(file.get());
  // Closed by hand and checked, since buffered output may fail to reach the file only at this
  // point.
  if (!close_written_file(std::move(file))) {
    report(Severity::error, "OUTERR_FILE_WRITE", kCaller, "list", file_name);
  }
}

}  // namespace qv
