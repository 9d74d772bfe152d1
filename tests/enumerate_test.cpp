/*
 * Checks which names Qv_Enumerate and Qv_Handle_Name_Exists find, and what callers get for wrong
 * arguments. The tests fill the current scene, enumerate it with a callback that appends what it
 * receives to g_seen, and compare that text with the expected calls. Some callbacks delete what is
 * being walked, or the whole scene. g_seen outlives a test, so it has to be cleared before each
 * enumeration whose calls are compared.
 */
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

class EnumerateTest : public LibraryTest {
 protected:
  EnumerateTest() {
    for (const char *name : {"chair1", "table", "chair2", "Chair3"}) create_null_instance(name);
    g_scene->lights.add("lamp");
    g_scene->lights.add("sun");
  }
};

std::string g_seen;

// Answers nonzero, which ends the enumeration, at the call whose index equals user1; with user1 at
// 0 it lets the enumeration run through.
QdInt note(QvEnumerateInfo *info) {
  g_seen += std::to_string(info->call_index) + '/' + std::to_string(info->num_matches) + ' ' +
            std::to_string(info->name_bytes) + '+' + std::to_string(info->second_name_bytes) + ' ' +
            (info->name ? info->name : "-");
  if (info->second_name) g_seen += std::string(">") + info->second_name;
  g_seen += info->entity ? "; " : " without entity; ";
  return info->user1 != 0 && info->call_index == info->user1;
}

TEST_F(EnumerateTest, Names) {
  // The byte counts include each name's terminating null: chair1 and chair2 need 2 * 7 = 14.
  // Stopping at call 2 still counts all 3 matches. Without a match there is one call with no name
  // and 0 matches, whereas a refused kind gives -1 and no call.
  const struct {
    const char *pattern;
    QdShort ignore_case;
    intptr_t stop_at;
    QdToken kind;
    QdInt count;
    const char *seen, *reported;
  } cases[] = {
      {"chair*", 0, 0, qk_instance, 2, "1/2 14+0 chair1; 2/2 14+0 chair2; ", ""},
      {"chair*", 1, 2, qk_instance, 3, "1/3 21+0 chair1; 2/3 21+0 chair2; ", ""},
      {"stool", 0, 0, qk_instance, 0, "1/0 0+0 -; ", ""},
      {"*", 0, 0, qk_group, 0, "1/0 0+0 - without entity; ", ""},
      {"*", 0, 0, qk_userdata, 0, "1/0 0+0 - without entity; ", ""},
      {"*", 0, 0, qk_surface, 1, "1/1 8+0 default; ", ""},
      {"*", 0, 0, qk_zbuffer, -1, "", "ERR_BAD_TOKEN"},
  };
  for (const auto &c : cases) {
    QdInt count = 99;
    g_seen.clear();
    Qv_Enumerate(&count, c.pattern, c.ignore_case, c.stop_at, 0, note, c.kind, CMDEND);
    EXPECT_EQ(count, c.count) << c.pattern;
    EXPECT_EQ(g_seen, c.seen);
    EXPECT_EQ(reports(), c.reported);
  }
  QdInt count = 0;
  // A null callback just counts, and the kind may be given as text. The brackets match one
  // character out of a set.
  Qv_Enumerate(&count, "chair[12]", 0, 0, 0, nullptr, "instance", CMDEND);
  EXPECT_EQ(count, 2);
  Qv_Enumerate(&count, "*", 0, 0, 0, note, qk_camera, qk_shadowmap, CMDEND);
  EXPECT_EQ(count, -1);
  EXPECT_EQ(reports(), "ERR_CMDEND_EXPECTED2");
  Qv_Enumerate(&count, "[a", 0, 0, 0, note, qk_camera, CMDEND);
  EXPECT_EQ(count, -1);
  EXPECT_NE(reports(), "");
}

TEST_F(EnumerateTest, EntriesOfLists) {
  for (const char *light : {"sun", "lamp"}) {
    change_disabled_light(*find_instance("chair2"), light, tok::DIFFUSE_COMP, false);
  }
  change_disabled_instance(find_instance("chair1")->auto_cube_map.disabled_instances, "table",
                           false);
  // A name counts once per entry: chair2 has two lights, so 2 * 7 = 14 bytes, and lamp and sun
  // need 5 + 4 = 9.
  const struct {
    QdToken sub_kind;
    const char *seen;
  } cases[] = {
      {qk_lightoverride, "1/2 14+9 chair2>lamp; 2/2 14+9 chair2>sun; "},
      {qk_cubenvmapdisabledinst, "1/1 7+6 chair1>table; "},
      {qk_reflectmapdisabledinst, "1/0 0+0 -; "},
  };
  for (const auto &c : cases) {
    g_seen.clear();
    Qv_Enumerate(nullptr, "chair?", 0, 0, 0, note, qk_instance, c.sub_kind, CMDEND);
    EXPECT_EQ(g_seen, c.seen);
  }
  QdInt count = 0;
  Qv_Enumerate(&count, "*", 0, 0, 0, note, qk_light, qk_lightoverride, CMDEND);
  EXPECT_EQ(count, -1);
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN");
}

TEST_F(EnumerateTest, CallbackMayRemoveEntities) {
  g_seen.clear();
  QdInt count = 0;
  // The first call removes chair1 and also chair2, which is still to come. The count stays at the
  // 4 matches found at the start, but chair2 is passed over, so three calls are made.
  Qv_Enumerate(
      &count, "*a*", 0, 0, 0,
      [](QvEnumerateInfo *info) -> QdInt {
        g_seen += info->name + std::string(" ");
        Qv_Remove(qk_instance, info->name, CMDEND);
        if (find_instance("chair2")) Qv_Remove(qk_instance, "chair2", CMDEND);
        return 0;
      },
      qk_instance, CMDEND);
  EXPECT_EQ(count, 4);
  EXPECT_EQ(g_seen, "chair1 table Chair3 ");
  EXPECT_EQ(g_scene->instances.size(), 1u);

  // The same for entries.
  create_null_instance("chair");
  for (const char *light : {"sun", "lamp"}) {
    change_disabled_light(*find_instance("chair"), light, tok::DIFFUSE_COMP, false);
  }
  g_seen.clear();
  Qv_Enumerate(
      nullptr, "chair", 0, 0, 0,
      [](QvEnumerateInfo *info) -> QdInt {
        g_seen += info->second_name + std::string(" ");
        change_disabled_light(*find_instance(info->name), info->second_name, tok::DIFFUSE_COMP,
                              true);
        return 0;
      },
      qk_instance, qk_lightoverride, CMDEND);
  EXPECT_EQ(g_seen, "lamp sun ");
}

TEST_F(EnumerateTest, EndsWithItsScene) {
  g_seen.clear();
  Qv_Enumerate(
      nullptr, "*", 0, 0, 0,
      [](QvEnumerateInfo *info) -> QdInt {
        g_seen += info->name + std::string(" ");
        // The scene goes away during the first call, so the remaining matches must not be visited.
        const QdInt id = g_scene->id;
        Qv_Scene_Maintenance(qk_remove, &id, CMDEND);
        return 0;
      },
      qk_instance, CMDEND);
  EXPECT_EQ(g_seen, "world ");
}

TEST_F(EnumerateTest, HandleNameExists) {
  // Names are compared literally here, so tab* finds nothing. Unlike in Qv_Enumerate, an
  // unsuitable kind answers 0 without a report.
  const struct {
    const char *name;
    QdToken kind;
    QdInt exists;
  } cases[] = {
      {"table", qk_instance, 1},      {"tab*", qk_instance, 0},   {"table", qk_light, 0},
      {"sun", qk_light, 1},           {"default", qk_surface, 1}, {"default", qk_zbuffer, 0},
      {"default", "surface copy", 0},
  };
  for (const auto &c : cases) {
    QdInt exists = 99;
    Qv_Handle_Name_Exists(c.name, &exists, c.kind, CMDEND);
    EXPECT_EQ(exists, c.exists) << c.name;
  }
  EXPECT_EQ(reports(), "");
  QdInt exists = 99;
  Qv_Handle_Name_Exists("table", &exists, qk_instance, qk_instance);
  EXPECT_EQ(exists, 0);
  EXPECT_EQ(reports(), "ERR_CMDEND_EXPECTED2");
}

}  // namespace
