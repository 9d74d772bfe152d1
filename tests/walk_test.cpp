/*
 * Tests the walk through the scene tree, both by Qv_Walk_Tree with a host's callback and by
 * walk_tree with a C++ one, and the lookups that find a single instance without a full walk.
 * WalkTest builds a small tree for every test. In the first two, note appends each node it sees to
 * a Trace, whose text is compared with the expected visits; later tests hang random or very deep
 * branches on the same tree, so its own nodes count there too.
 */
#include "scene/walk.h"

#include <cstring>
#include <map>
#include <random>

#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

/// What the host's callback saw, and what it is to answer where.
struct Trace {
  std::string text;
  // No node has an empty name, so by default nothing is answered.
  const char *answer_at = "";
  QdInt answer = 0;
};

// The answer travels through result, while the return value stays 0. The Trace comes in as an
// integer in user1. The checks fix how the record is laid out: depth starts at 1, info is the last
// of depth records, and node_stack is indexed by depth itself, not by depth - 1.
QdInt note(QvWalkInfo *info, QdInt *result) {
  Trace &trace = *reinterpret_cast<Trace *>(info->user1);
  EXPECT_EQ(info, info->records + info->depth - 1);
  EXPECT_EQ(info->user2, 7);
  EXPECT_EQ(info->node_stack[info->depth], info->node);
  EXPECT_EQ(info->world_matrix_reference->m[3][0], info->world_matrix.m[3][0]);
  if (!trace.text.empty()) trace.text += ' ';
  trace.text += info->name + std::to_string(info->depth);
  if (std::strcmp(info->name, trace.answer_at) == 0) *result = trace.answer;
  return 0;
}

/// world: a(b c) h1 h2, where h1 and h2 are instances of "holder", which holds x(y).
class WalkTest : public LibraryTest {
 protected:
  // "free" is never attached and stands for an instance outside the tree. The children x and y are
  // attached once but visited twice, since both h1 and h2 show the object that holds them. The
  // walk need not follow the order of attachment: world is given a, h2, h1 and walked as h1, h2,
  // a.
  WalkTest() {
    add_object("ball");
    add_primitive<Primitive>(tok::SPHERE);
    create_null_object("holder");
    for (const char *name : {"a", "b", "c", "x", "y", "free"}) create_null_instance(name);
    add_instance("holder", "h1");
    add_instance("holder", "h2");
    for (const char *name : {"a", "h2", "h1"}) attach_child(tok::INSTANCE, "world", name);
    for (const char *name : {"b", "c"}) attach_child(tok::INSTANCE, "a", name);
    attach_child(tok::OBJECT, "holder", "x");
    attach_child(tok::INSTANCE, "x", "y");
  }
};

// Answer 1 ends the walk, and 2 leaves out all that is below the node. Answer 3 leaves out the
// children of a, but at h1 the walk still enters its object. Objects appear in the text and take
// up a level, but are not counted: the full walk shows 12 nodes, two of them holder, and returns
// 10.
TEST_F(WalkTest, HostSteersTheWalk) {
  const struct {
    const char *at;
    QdInt answer;
    const char *seen;
    QdInt count;
  } cases[] = {
      {"", 0, "world1 h12 holder3 x4 y5 h22 holder3 x4 y5 a2 b3 c3", 10},
      {"x", 1, "world1 h12 holder3 x4", 3},
      {"a", 2, "world1 h12 holder3 x4 y5 h22 holder3 x4 y5 a2", 8},
      {"a", 4, "world1 h12 holder3 x4 y5 h22 holder3 x4 y5 a2", 8},
      {"a", 3, "world1 h12 holder3 x4 y5 h22 holder3 x4 y5 a2", 8},
      {"h1", 3, "world1 h12 holder3 x4 y5 h22 holder3 x4 y5 a2 b3 c3", 10},
      {"h1", 2, "world1 h12 h22 holder3 x4 y5 a2 b3 c3", 8},
      {"holder", 2, "world1 h12 holder3 h22 holder3 a2 b3 c3", 6},
      {"holder", 1, "world1 h12 holder3", 2},
  };
  for (const auto &c : cases) {
    Trace trace = {"", c.at, c.answer};
    QdInt count = 0;
    Qv_Walk_Tree(&count, reinterpret_cast<intptr_t>(&trace), 7, note, CMDEND);
    EXPECT_EQ(trace.text, c.seen) << c.at << ' ' << c.answer;
    EXPECT_EQ(count, c.count) << c.at << ' ' << c.answer;
  }
  EXPECT_EQ(reports(), "");
}

// A subset starts at the first place of the named node and keeps its depth in the whole tree, so x
// gives "x4 y5" once, not twice. A search visits just the node itself, with depth 4 for y where
// the walk has 5. An instance outside the tree gives 0 without an error, an unknown name -1 with
// one.
TEST_F(WalkTest, SubsetAndSearch) {
  const struct {
    QdToken keyword;
    const char *name, *seen;
    QdInt count;
    const char *reported;
  } cases[] = {
      {qk_subset, "a", "a2 b3 c3", 3, ""},
      {qk_subset, "x", "x4 y5", 2, ""},
      {qk_subset, "free", "", 0, ""},
      {qk_subset, "world", "world1 h12 holder3 x4 y5 h22 holder3 x4 y5 a2 b3 c3", 10, ""},
      {qk_search, "y", "y4", 1, ""},
      {qk_search, "free", "", 0, ""},
      {qk_search, "none", "", -1, "ERR_FIND_INST"},
      {qk_area, "a", "", -1, "ERR_BAD_TOKEN"},
  };
  for (const auto &c : cases) {
    Trace trace;
    // A value that no case expects, so that a count left unset is noticed.
    QdInt count = 99;
    Qv_Walk_Tree(&count, reinterpret_cast<intptr_t>(&trace), 7, note, c.keyword, c.name, CMDEND);
    EXPECT_EQ(trace.text, c.seen) << c.name;
    EXPECT_EQ(count, c.count) << c.name;
    EXPECT_EQ(reports(), c.reported) << c.name;
  }
  QdInt count = 0;
  // The list has to end right after the name; a separator there is an error.
  Qv_Walk_Tree(&count, 0, 0, nullptr, qk_subset, "a", CMDSEP, CMDEND);
  EXPECT_EQ(count, -1);
  EXPECT_EQ(reports(), "ERR_CMDEND_EXPECTED");
}

// The red surface of holder reaches h1, h2 and x. Since own is not passed on, b and c return to
// the default and count as its providers themselves. Of the children of the hidden a, only c is
// hidden, because it has inherit_hidden. For b, selected like a, the selected ancestor is the
// upper one, a.
TEST_F(WalkTest, ChildrenInherit) {
  Surface &red = g_scene->surfaces.add("red");
  Surface &own = g_scene->surfaces.add("own");
  own.pass_to_children = false;
  find_instance("a")->surface = &own;
  find_object("holder")->surface = &red;
  find_instance("a")->selected = find_instance("b")->selected = true;
  find_instance("a")->hidden = find_instance("c")->inherit_hidden = true;

  std::string seen;
  walk_tree([&](WalkState &state) {
    seen += state.node().name + ':' + state.surface->name + '/' + state.surface_provider->name +
            (state.in_selection ? " of " + state.selected_ancestor->name : "") +
            (state.hidden ? " hidden" : "") + (state.has_next_sibling ? " +" : "") + '\n';
    // What a callback does to the state stays with it.
    state.surface = &red;
    state.hidden = true;
    // This is why y is missing from the expected text.
    return state.node().name == "x" ? Walk::skip_below : Walk::go_on;
  });
  EXPECT_EQ(seen,
            "world:default/world\n"
            "h1:red/holder +\n"
            "x:red/holder\n"
            "h2:red/holder +\n"
            "x:red/holder\n"
            "a:own/a of a hidden\n"
            "b:default/b of a +\n"
            "c:default/c of a hidden\n");
}

// The short way along the parents must give what the walk finds first.
TEST_F(WalkTest, FindingAgreesWithTheWalk) {
  // A random tree. Each new node hangs on an older one, so that nothing can contain itself.
  std::mt19937 random(5);
  // std::mt19937 yields the same numbers for a given seed on every platform, so the tree is the
  // same in each run.
  std::vector<HierarchyNode *> parents = {g_scene->world};
  const auto attach = [&](Instance *instance) {
    // The offsets add up along the path, so the world position helps to tell places apart. They
    // are whole numbers, which a float adds without rounding at this size, so comparing with == is
    // sound.
    make_translate_matrix(instance->matrix, {static_cast<float>(random() % 1000), 0, 0}, false);
    const HierarchyNode &parent = *parents[random() % parents.size()];
    ASSERT_TRUE(attach_child(parent.kind, parent.name, instance->name));
  };
  for (int i = 0; i < 60; ++i) {
    const std::string number = std::to_string(i);
    if (i % 4 == 0) {
      Object *object = create_null_object("object" + number);
      attach(add_instance(object->name, "first" + number));
      attach(add_instance(object->name, "second" + number));
      // Only now may others hang on the object. Had it been in the list earlier, one of its own
      // instances could have been attached to it, and the tree would contain itself.
      parents.push_back(object);
    }
    Instance *instance = create_null_instance("n" + number);
    attach(instance);
    parents.push_back(instance);
  }

  struct Place {
    float x;
    int depth;
    uint32_t path_key;
    bool has_next_sibling;
    bool operator==(const Place &) const = default;
  };
  const auto place = [](const WalkState &state) {
    return Place{state.world_matrix().m[3][0], state.depth, state.path_key, state.has_next_sibling};
  };
  std::map<const HierarchyNode *, Place> first;
  int visits = 0;
  walk_tree([&](WalkState &state) {
    ++visits;
    // emplace does nothing if the key exists, so the first place of each node is kept.
    first.emplace(&state.node(), place(state));
    return Walk::go_on;
  });
  EXPECT_GT(visits, static_cast<int>(first.size()) + 20);  // many have several places
  for (const Instance &instance : g_scene->instances) {
    WalkState state;
    QdMatrix matrix;
    // Instances that the walk never met, such as "free", have no entry, and both lookups must then
    // return false.
    const auto expected = first.find(&instance);
    EXPECT_EQ(find_in_tree(instance, state), expected != first.end()) << instance.name;
    EXPECT_EQ(get_instance_world_matrix(instance, matrix), expected != first.end());
    if (expected == first.end()) continue;
    EXPECT_TRUE(place(state) == expected->second) << instance.name;
    EXPECT_EQ(matrix.m[3][0], expected->second.x);
  }
}

// A walk that called itself for each level could run out of stack here.
TEST_F(WalkTest, DepthIsNotLimited) {
  constexpr int kDepth = 50000;
  Instance *parent = g_scene->world;
  for (int i = 0; i < kDepth; ++i) {
    Instance *child = create_null_instance("deep" + std::to_string(i));
    parent->children.add(*child);  // attach_child would look for loops each time
    // Adding the child does by hand what attach_child would do, so the parent has to be set as
    // well.
    child->parent = parent;
    parent = child;
  }
  int deepest = 0;
  EXPECT_EQ(walk_tree([&](WalkState &state) {
              deepest = std::max(deepest, state.depth);
              return Walk::go_on;
            }),
            kDepth + 10);
  // The world has depth 1, so the last of the chain has kDepth + 1. The 10 added to the count
  // above are the visits of the fixture's own tree.
  EXPECT_EQ(deepest, kDepth + 1);
}

}  // namespace
