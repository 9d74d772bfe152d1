/*
 * Writes scenes to binary files, reads them into a new scene or on top of the old one, and
 * compares the results. The main check is a round trip: a scene that was read must write the same
 * bytes as the one it came from, so a lost or reordered value shows up as a difference. The
 * fixture's write() and read() share one file, and add_scene() starts an empty scene between them.
 * The remaining tests cover name clashes, selection, headers, single option codes and damaged
 * input.
 */
#include "bdf_scene.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <random>

#include "commands/scene_file.h"
#include "scene/bdf.h"
#include "support.h"

using namespace qv;

namespace {

// Files written with this mask lack the named entities that the scene refers to, so tests that
// read one into a new scene call add_named_entities() first.
constexpr uint32_t kOwnBlocks = kBdfObjects | kBdfInstances | kBdfOptions | kBdfUserData;

/// Where two files part; -1 for the same bytes.
std::ptrdiff_t difference(const std::vector<unsigned char> &a,
                          const std::vector<unsigned char> &b) {
  // Both ends are passed, so the comparison stops at the shorter file. If one file is the start of
  // the other, the answer is the length of the shorter one and not -1.
  const auto [at, other] = std::mismatch(a.begin(), a.end(), b.begin(), b.end());
  return at == a.end() && other == b.end() ? -1 : at - a.begin();
}

}  // namespace

class BdfFile : public LibraryTest {
 protected:
  /// Writes the current scene and answers the file's bytes.
  std::vector<unsigned char> write(QdInt mask, const char *pattern = "") {
    const std::string file = path("scene.bdf");
    // Starts at a value that is neither success nor failure, so a call that forgets to set it
    // fails the check below.
    QdInt status = -1;
    Qv_BDF_Write(file.c_str(), &status, qk_selectmask, &mask, CMDSEP, qk_selectpattern, pattern,
                 CMDSEP, qk_confirm, qk_overwrites, qk_enabled, qk_off, CMDEND);
    EXPECT_EQ(status, 0);
    return file_bytes(file);
  }

  // Reads what write() left last. The mask 1 takes all kinds of blocks.
  QdInt read(QdInt mask = 1) {
    QdInt status = -1;
    Qv_BDF_Read(path("scene.bdf").c_str(), &status, qk_selectmask, &mask, CMDEND);
    return status;
  }

  static bool has_object(const char *name) { return g_scene->objects.find(name); }
  static Instance *instance(const char *name) { return g_scene->instances.find(name); }
};

TEST_F(BdfFile, ReadingAndWritingAgainGivesTheSameBytes) {
  build_scene();
  const auto first = write(kOwnBlocks);
  add_scene();
  add_named_entities();
  EXPECT_EQ(read(), 0);
  EXPECT_EQ(difference(write(kOwnBlocks), first), -1);
  EXPECT_EQ(reports(), "");

  // Comparing pointers shows that the names in the file were resolved to the entities of the new
  // scene. A parent can be an instance, as here, or an object, as for "crate1".
  EXPECT_EQ(instance("low")->parent, instance("room"));
  EXPECT_EQ(instance("crate1")->parent, g_scene->objects.find("shelf"));
  EXPECT_EQ(g_scene->opt.mist.inverse_thickness, 1);
  EXPECT_EQ(instance("crate2")->master->primitives[2]->matrix->m[3][1], 5);
}

TEST_F(BdfFile, AWholeSceneStaysTheSame) {
  build_scene();
  const auto first = write(kBdfAll);
  add_scene();
  EXPECT_EQ(read(), 0);
  EXPECT_EQ(difference(write(kBdfAll), first), -1);
  EXPECT_EQ(reports(), "");
}

// The script knows the format from its description alone. What it writes has the other byte order.
TEST_F(BdfFile, AnIndependentReaderAgrees) {
  ASSERT_TRUE(has_program("python3"));
  build_scene();
  const auto first = write(kOwnBlocks);
  const auto script = std::filesystem::path(__FILE__).replace_filename("bdf_independent.py");
  const std::string command = "python3 " + script.string() + " ";
  // The script reads the file, and with a second argument also writes it with swapped bytes. An
  // exit status other than 0 fails the test, as does a missing interpreter above.
  ASSERT_EQ(std::system((command + path("scene.bdf") + " " + path("swapped.bdf")).c_str()), 0);

  add_scene();
  add_named_entities();
  QdInt status = -1;
  Qv_BDF_Read(path("swapped.bdf").c_str(), &status, CMDEND);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(difference(write(kOwnBlocks), first), -1);
  EXPECT_EQ(reports(), "");

  // A file with all kinds of blocks must satisfy the script too, this time without a copy.
  write(1);
  EXPECT_EQ(std::system((command + path("scene.bdf")).c_str()), 0);
}

TEST_F(BdfFile, NamesThatAreTakenGetNumbers) {
  build_scene();
  write(kOwnBlocks);
  // The scene is still there, so all names in the file are taken: the first reading adds "#2" and
  // the second "#3". References within the file must follow to the renamed entities and not to the
  // originals. The world isn't doubled, so rooms keep it as their parent.
  ASSERT_EQ(read(), 0);
  ASSERT_EQ(read(), 0);
  EXPECT_EQ(reports(), "");
  for (const std::string number : {"#2", "#3"}) {
    const Instance *crate = instance(("crate1" + number).c_str());
    ASSERT_TRUE(crate);
    EXPECT_EQ(crate->master->name, "crate" + number);
    EXPECT_EQ(crate->parent->name, "shelf" + number);
    const Instance *room = instance(("room" + number).c_str());
    EXPECT_EQ(room->parent, g_scene->world);
    EXPECT_EQ(room->auto_cube_map.disabled_instances[0]->name, "low" + number);
  }
}

TEST_F(BdfFile, NumbersReplaceOlderNumbers) {
  // The cases must run in this order, because the same "a" gives "a#2" at first and "a#4" the next
  // time. A number after the last "#" is replaced, a bare "#" is used as it is, and "#y" counts as
  // part of the name.
  const struct {
    const char *name, *unique;
  } cases[] = {{"a", "a#2"}, {"a", "a#4"}, {"a#3", "a#2"}, {"b#", "b#2"}, {"x#y", "x#y#2"}};
  for (const auto &c : cases) {
    EXPECT_EQ(make_name_unique(tok::OBJECT, c.name), c.unique);
  }
  // The first new name stays the translation of "a". Each kind has translations of its own, so an
  // instance "a" keeps its name.
  EXPECT_EQ(translate_name(tok::OBJECT, "a"), "a#2");
  EXPECT_EQ(translate_name(tok::INSTANCE, "a"), "a");
  // Translations last until they are forgotten and would otherwise affect later readings.
  forget_translations();
}

TEST_F(BdfFile, SelectsKindsAndNames) {
  build_scene();
  EXPECT_EQ(write(0x020).size(), 178u);  // no kind has this bit: header and end

  write(kBdfObjects, "sh*");
  add_scene();
  EXPECT_EQ(read(), 0);
  EXPECT_TRUE(has_object("shelf"));
  EXPECT_FALSE(has_object("crate"));

  write(1);
  add_scene();
  // The file holds the object "shelf" as well, so this shows that the mask also selects while
  // reading.
  EXPECT_EQ(read(kBdfOptions), 0);
  EXPECT_TRUE(g_scene->objects.empty());
  EXPECT_EQ(reports(), "");

  // No object matches the pattern. This is reported, yet write() still expects a status of 0.
  write(kBdfObjects, "none");
  EXPECT_EQ(reports(), "ERR_FIND_OBJ");
}

TEST_F(BdfFile, ChecksTheHeader) {
  const auto verify = [&](const std::string &contents) {
    // The temporary stream closes at the end of this statement, so the whole text is in the file
    // before it is read.
    std::ofstream(path("x")) << contents;
    QdInt status = -1;
    Qv_BDF_Read(path("x").c_str(), &status, qk_verifyheader, CMDEND);
    return status;
  };
  const auto bytes = write(1);
  const std::string good(bytes.begin(), bytes.end());
  EXPECT_EQ(good.substr(0, 55), "Binary Data File v1.9 for the Quivex Rendering System. ");
  EXPECT_EQ(verify(good), 0);
  // With qk_verifyheader a foreign header is just an answer of 1, without a report. A file too
  // short to hold a header is a read error, and reading the foreign file without that keyword
  // reports its format.
  EXPECT_EQ(verify(std::string(200, 'x')), 1);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(verify("short"), 1);
  EXPECT_EQ(reports(), "ERR_BDF_READ");

  QdInt status = -1;
  std::ofstream(path("x")) << std::string(200, 'x');
  Qv_BDF_Read(path("x").c_str(), &status, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(reports(), "ERR_BDF_FRMT");
  Qv_BDF_Read(path("none").c_str(), &status, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(reports(), "ERR_FILE_OPEN_READ");
  Qv_BDF_Read(path("x").c_str(), &status, "no keyword", CMDEND);
  EXPECT_EQ(status, 1);
}

TEST_F(BdfFile, AFullDiskIsAFailure) {
  QdInt status = -1;
  // On Linux this device can be opened, but every write to it fails for lack of space.
  Qv_BDF_Write("/dev/full", &status, qk_confirm, qk_overwrites, qk_enabled, qk_off, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(reports(), "ERR_BDF_WRITE");
}

TEST_F(BdfFile, OptionCodes) {
  SceneOptions &o = g_scene->opt;
  // All cases change the same options, so their order counts: the value 7 for 2131 is refused and
  // leaves the UPPER set by the case before.
  const struct {
    uint16_t opcode;
    int16_t value;
    std::function<int()> field;
    int expected;
    const char *labels;
  } cases[] = {
      {2134, 5, [&] { return o.render_level; }, tok::ZBUFFER, ""},
      {2134, 9, [&] { return o.render_level; }, tok::ZSCANLINE, ""},
      {2136, 9, [&] { return o.shading; }, tok::SMOOTH_SHADING, "ERR_BDF_VALUE"},
      {2136, 4, [&] { return o.shading; }, tok::OFF, ""},
      {2131, 1, [&] { return o.field; }, tok::UPPER, ""},
      {2131, 7, [&] { return o.field; }, tok::UPPER, "ERR_BDF_VALUE"},
      {2130, 4, [&] { return o.culling; }, tok::OFF, "ERR_BDF_VALUE"},
      {2144, 0, [&] { return o.subdivisions.cone; }, 6, "ERR_BDF_VALUE"},
      {2142, 50, [&] { return o.resolution_x; }, -1, "ERR_BDF_VALUE"},
  };
  for (const auto &c : cases) {
    const std::string file = path("options");
    FILE *stream = std::fopen(file.c_str(), "wb");
    {
      // The inner braces destroy the block and then the writer while the stream is still open.
      // Closing the stream first would leave them with a dead one.
      BdfWriter writer(stream);
      const BdfWriter::Block block(writer, 1030);
      writer.shorts(c.opcode, c.value);
      writer.longs(2187, 1, 2, 3);
    }
    std::fclose(stream);
    const auto bytes = file_bytes(file);
    BdfReader reader(bytes, file);
    BdfReader::Header header;
    EXPECT_TRUE(reader.read_header(header) && read_bdf_options(reader));
    EXPECT_EQ(c.field(), c.expected) << c.opcode << " " << c.value;
    EXPECT_EQ(reports(), c.labels) << c.opcode << " " << c.value;
  }
}

TEST_F(BdfFile, KeepsWhatTheOptionCommandAccepts) {
  const QdInt one = 1;
  const QdFloat two = 2;
  Qv_Option(qk_shadowmap, qk_shadowmapsize, &one, qk_attenuation, &two, CMDEND);
  // What it refuses, as a file may hold it.
  g_scene->opt.normal_scale = 0;
  g_scene->opt.autoreflectmap_render_count = 0;
  write(kBdfOptions);
  add_scene();
  EXPECT_EQ(read(), 0);
  const SceneOptions &o = g_scene->opt;
  EXPECT_EQ(o.shadowmap.resolution, 1);
  EXPECT_EQ(o.shadowmap.ambient_attenuation, 2);
  // The zeros in the file are refused with one report each, and the new scene has 1 in both
  // places.
  EXPECT_EQ(o.normal_scale, 1);
  EXPECT_EQ(o.autoreflectmap_render_count, 1);
  EXPECT_EQ(reports(), "ERR_BDF_VALUE ERR_BDF_VALUE");
}

TEST_F(BdfFile, DamagedFilesLeaveTheSceneAlone) {
  build_scene();
  const auto bytes = write(kOwnBlocks);
  add_scene();
  add_named_entities();
  ASSERT_EQ(read(), 0);
  const auto before = write(kOwnBlocks);
  const auto &objects = g_scene->objects;
  const auto &instances = g_scene->instances;
  const size_t object_count = objects.size(), instance_count = instances.size();

  // Cut in the first object, and in the block of "world".
  const std::string world("\x05\0world", 7);
  const auto in_world = std::search(bytes.begin(), bytes.end(), world.begin(), world.end());
  const size_t cuts[] = {600, static_cast<size_t>(in_world - bytes.begin()) + 200};
  for (const size_t cut : cuts) {
    EXPECT_FALSE(read_scene({bytes.data(), cut}, "cut", 1, {}));
    EXPECT_EQ(reports(), "ERR_BDF_PREEOF ERR_BDF_READ");
    EXPECT_FALSE(g_scene->defining_object);
    // The first cut falls inside the first object, so none is added. The second comes after the
    // objects, and those read completely stay, which is why the loop below deletes them before the
    // bytes are compared.
    if (cut == cuts[0]) {
      EXPECT_EQ(objects.size(), object_count);
    }
    EXPECT_EQ(instances.size(), instance_count);
  }
  while (objects.size() > object_count) delete_object(g_scene->objects.back());
  EXPECT_EQ(difference(write(kOwnBlocks), before), -1);
}

TEST_F(BdfFile, MutatedFilesNeverCrash) {
  build_scene();
  const auto bytes = write(1);
  // The fixed seed gives the same files in each run, so a failing round can be repeated.
  std::mt19937 random(1);
  const auto below = [&](size_t n) { return random() % n; };
  for (int round = 0; round < 3000; ++round) {
    auto mutated = bytes;
    for (size_t changes = 1 + below(4); changes > 0; --changes) {
      // Spares the first 160 bytes and the last 40, so the damage lands behind the start of the
      // header. The size must stay above 200 for this, and the cut below keeps at least 400 bytes.
      const size_t at = 160 + below(mutated.size() - 200);
      switch (below(4)) {
        case 0:
          mutated[at] ^= 1 << below(8);
          break;
        case 1:
          mutated[at] = static_cast<unsigned char>(random());
          break;
        case 2:
          mutated.resize(std::max<size_t>(at, 400));
          break;
        case 3: {  // a packet or a part of one twice
          const size_t length = std::min<size_t>(6 + below(100), mutated.size() - at);
          // Copied first, because a vector can't insert a range of its own elements.
          const std::vector<unsigned char> part(&mutated[at], &mutated[at] + length);
          mutated.insert(mutated.begin() + static_cast<std::ptrdiff_t>(at), part.begin(),
                         part.end());
        }
      }
    }
    // Readings add to the scene, so it is emptied every 20 rounds to keep it from growing without
    // end.
    if (round % 20 == 0) Qv_Flush(qk_structures, CMDEND);
    // Whether the reading succeeds doesn't matter here. It must not throw, and it must not leave
    // an object open for definition.
    ASSERT_NO_THROW(read_scene(mutated, "mutated", 1, {})) << round;
    ASSERT_FALSE(g_scene->defining_object) << round;
    take_reports();
  }
}
