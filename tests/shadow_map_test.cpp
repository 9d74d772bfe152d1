// The shadow maps of lights: their settings, their images' life, and their blocks in scene files.
#include "render/shadow_map.h"

#include <functional>

#include "bdf_scene.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

// Gives the tests a light of their own, "lamp", whose list of shadow maps begins with one named
// "default". The tests change it through the host's functions and look at the result in the scene.
class ShadowMapTest : public LibraryTest {
 protected:
  ShadowMapTest() {
    Qv_Light("lamp", CMDEND);
    lamp_ = g_scene->lights.find("lamp");
  }

  /// Gives a map one image, as if it had been computed.
  static ShadowMap &compute(ShadowMap &map) {
    // An image and the flag belong together; the tests check that both go at once.
    map.faces[0] = std::make_unique<ShadowMapImage>();
    map.generated = true;
    return map;
  }

  Light *lamp_;
};

const QdFloat kHalf = 0.5f, kOneAndAHalf = 1.5f;
const QdVector kElsewhere = {1, 2, 3};
// 65539 is 65536 + 3: cut to 16 bits it would become 3, a size that is accepted, so the check has
// to come before the value is narrowed.
const QdInt kZero = 0, kTwo = 2, kThree = 3, kTooLarge = 65539;

TEST_F(ShadowMapTest, SettingsOutOfRangeAreIgnoredOrRefused) {
  // Each of the four values is out of range and is passed over without a report, which leaves the
  // defaults checked below.
  Qv_Light("lamp", qk_shadowmap, "default", qk_shadowmapsize, &kTwo, qk_attenuation, &kOneAndAHalf,
           qk_numsamples, &kZero, qk_minsamples, &kZero, CMDEND);
  // This reference is used to the end of the test, which works because no map is added to the list
  // meanwhile.
  const ShadowMapSettings &params = lamp_->shadow_maps.front().params;
  EXPECT_EQ(params.resolution, 512);
  EXPECT_EQ(params.ambient_attenuation, 0);
  EXPECT_EQ(params.samples, 16);
  EXPECT_EQ(params.min_samples, 3);
  EXPECT_EQ(reports(), "");

  // The bias is reported, but the command is not dropped: the size of 3, the smallest that fits,
  // is taken, and bias1 ends at 0.5, level with the value given for bias0.
  Qv_Light("lamp", qk_shadowmap, "default", qk_shadowmapsize, &kThree, qk_bias0, &kHalf, CMDEND);
  EXPECT_EQ(reports(), "ERR_SM_BIAS_ERR");
  EXPECT_EQ(params.resolution, 3);
  EXPECT_EQ(params.bias1, 0.5f);

  Qv_Light("lamp", qk_shadowmap, "default", qk_shadowmapsize, &kTooLarge, CMDEND);
  Qv_Light("lamp", qk_shadowmap, "default", qk_usecamera, "none", CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_POSNZ_LONG ERR_FIND_CAMERA");
}

TEST_F(ShadowMapTest, InquiriesAnswerWhatWasSet) {
  Qv_Light("lamp", qk_shadowmap, "soft", qk_numsamples, &kThree, qk_useglobalvalues, qk_enabled,
           qk_off, qk_cullingoverride, qk_back, qk_usecamera, "default", CMDEND);
  QdInt samples;
  QdToken global, culling, enabled;
  // The file starts as an empty string so that the null pointer expected below must come from the
  // inquiry.
  const char *camera, *file = "";
  const auto inquire = [&] {
    // The first qk_enabled belongs to qk_useglobalvalues; the second asks for the state of the map
    // itself.
    Qv_Inquire_Light("lamp", qk_shadowmap, "soft", qk_numsamples, &samples, qk_useglobalvalues,
                     qk_enabled, &global, qk_cullingoverride, &culling, qk_enabled, &enabled,
                     qk_usecamera, &camera, qk_shadowmapfilename, &file, CMDEND);
  };
  inquire();
  EXPECT_EQ(samples, 3);
  EXPECT_EQ(global, qk_off);
  EXPECT_EQ(culling, qk_back);
  // Naming an unknown map creates it, and it stays off until it is enabled.
  EXPECT_EQ(enabled, qk_off);
  EXPECT_STREQ(camera, "default");
  EXPECT_EQ(file, nullptr);

  for (const char *none : {"", static_cast<const char *>(nullptr)}) {
    // Sets the camera again in each round, so that the second way of removing it has something to
    // remove.
    Qv_Light("lamp", qk_shadowmap, "soft", qk_usecamera, "default", CMDEND);
    // A null name must not end the list of arguments: the qk_enabled after it still has to take
    // effect.
    Qv_Light("lamp", qk_shadowmap, "soft", qk_usecamera, none, qk_enabled, qk_on, CMDEND);
    inquire();
    EXPECT_EQ(camera, nullptr);
    EXPECT_EQ(enabled, qk_on);
  }
  EXPECT_EQ(reports(), "");
  Qv_Inquire_Light("lamp", qk_shadowmap, "none", qk_numsamples, &samples, CMDEND);
  EXPECT_EQ(reports(), "ERR_FIND_SHADOWMAP");
}

TEST_F(ShadowMapTest, TheDefaultMapKeepsItsNameAndPlace) {
  // The cases build on one another, as each starts from the list that the one before has left.
  // "default" can be neither removed nor renamed, nor can another map take its name; a renamed map
  // keeps its place, so "default a b" becomes "default c b".
  const struct {
    std::function<void()> change;
    const char *labels, *maps;
  } cases[] = {
      {[] { Qv_Light("lamp", qk_shadowmap, "a", CMDSEP, qk_shadowmap, "b", CMDEND); }, "",
       "default a b "},
      {[] { Qv_Light("lamp", qk_shadowmap, "default", qk_remove, CMDEND); }, "ERR_SM_REMOVE",
       "default a b "},
      {[] { Qv_Light("lamp", qk_shadowmap, "default", qk_rename, "x", CMDEND); }, "ERR_SM_RENAME",
       "default a b "},
      {[] { Qv_Light("lamp", qk_shadowmap, "a", qk_rename, "default", CMDEND); }, "ERR_SM_ASSOC",
       "default a b "},
      {[] { Qv_Light("lamp", qk_shadowmap, "a", qk_rename, "c", qk_enabled, qk_on, CMDEND); }, "",
       "default c b "},
      {[] { Qv_Light("lamp", qk_shadowmap, "c", qk_remove, CMDEND); }, "", "default b "},
      {[] { Qv_Light("lamp", qk_shadowmap, "c", qk_remove, CMDEND); }, "ERR_LIGHT_SM_DEL",
       "default b "},
  };
  for (const auto &c : cases) {
    c.change();
    std::string maps;
    for (const ShadowMap &map : lamp_->shadow_maps) maps += map.name + " ";
    EXPECT_EQ(maps, c.maps);
    EXPECT_EQ(reports(), c.labels);
  }
  // The command creates the light and names its default map at once; that must find the map that
  // comes with the light, not add a second.
  Qv_Light("new", qk_shadowmap, "default", qk_bias1, &kHalf, CMDEND);
  const auto &maps = g_scene->lights.find("new")->shadow_maps;
  ASSERT_EQ(maps.size(), 1u);
  EXPECT_EQ(maps.front().params.bias1, 0.5f);
}

TEST_F(ShadowMapTest, ImagesGoWhenTheyNoLongerFit) {
  create_null_instance("arm");
  // Stays valid through all cases, since none of them adds or removes a map.
  ShadowMap &map = lamp_->shadow_maps.front();
  // The cases run in order on one light, and the order matters: the same file name frees the image
  // when it is new and not when it is repeated. Moving the light keeps the image, while attaching
  // or detaching it, changing it to a spot or switching it off does not. Flushing another light
  // leaves this one alone.
  const struct {
    std::function<void()> change;
    bool frees;
  } cases[] = {
      {[] { Qv_Light("lamp", qk_shadowmap, "default", qk_shadowmapfilename, "a", CMDEND); }, true},
      {[] { Qv_Light("lamp", qk_shadowmap, "default", qk_shadowmapfilename, "a", CMDEND); }, false},
      {[] { Qv_Light("lamp", qk_shadowmap, "default", qk_shadowmapfilename, "", CMDEND); }, false},
      {[] { Qv_Light("lamp", qk_shadowmap, "default", qk_enabled, qk_off, CMDEND); }, true},
      {[] { Qv_Light("lamp", qk_shinefrom, &kElsewhere, CMDEND); }, false},
      {[] { Qv_Light("lamp", qk_model, qk_point, CMDEND); }, false},
      {[] { Qv_Light("lamp", qk_model, qk_spot, CMDEND); }, true},
      {[] { Qv_Light("lamp", qk_enabled, qk_off, CMDEND); }, true},
      {[] { Qv_Light("lamp", qk_enabled, qk_on, CMDEND); }, false},
      {[] { attach_light("lamp", "arm"); }, true},
      {[] { detach_light("lamp"); }, true},
      {[] { Qv_Flush(qk_shadowmaps, CMDEND); }, true},
      {[] { Qv_Flush(qk_shadowmaps, qk_light, "lamp", CMDEND); }, true},
      {[] { Qv_Flush(qk_shadowmaps, qk_light, "lamp", qk_shadowmap, "default", CMDEND); }, true},
      {[] { Qv_Flush(qk_shadowmaps, qk_light, "defaultambient", CMDEND); }, false},
  };
  for (const auto &c : cases) {
    // The case before may have freed the image, so a new one is made each time.
    compute(map);
    c.change();
    // The difference of the pointers is the index of the case, printed when a check fails.
    EXPECT_EQ(map.generated, !c.frees) << &c - cases;
    EXPECT_EQ(map.faces[0] == nullptr, c.frees) << &c - cases;
  }
  EXPECT_EQ(reports(), "");
  // A map's name means nothing without its light, as each light has a "default"; this is reported,
  // and so is a name that the light does not have.
  Qv_Flush(qk_shadowmaps, qk_shadowmap, "default", CMDEND);
  Qv_Flush(qk_shadowmaps, qk_light, "lamp", qk_shadowmap, "none", CMDEND);
  EXPECT_EQ(reports(), "ERR_SM_NO_LITENAME ERR_FIND_SHADOWMAP");
}

// --- blocks in scene files ----------------------------------------------------------------------

class ShadowMapBlock : public ShadowMapTest {
 protected:
  /// Writes the packets of a block and reads them into the light.
  ShadowMap *read(const std::function<void(BdfWriter &)> &write_packets) {
    const std::string file = path("map");
    FILE *stream = std::fopen(file.c_str(), "wb");
    {
      // The inner scope ends the block and then the writer, in reverse order of their making,
      // while the stream is still open.
      BdfWriter writer(stream);
      const BdfWriter::Block block(writer, 1024);
      write_packets(writer);
    }
    std::fclose(stream);
    const auto bytes = file_bytes(file);
    BdfReader reader(bytes, file);
    BdfReader::Header header;
    // The block's header has to be consumed first; the packets follow it.
    EXPECT_TRUE(reader.read_header(header));
    std::string camera;
    // The result is null if the block made no map. The camera's name is handed back separately and
    // is not looked at here.
    return read_bdf_shadow_map(reader, *lamp_, camera);
  }
};

TEST_F(ShadowMapBlock, MissingAndBadValuesGiveDefaults) {
  const ShadowMap *map = read([](BdfWriter &file) {
    file.string(2092, "soft");
    file.shorts(2353, 0);
    file.shorts(2356, 9);
    file.floats(2093, 0.25f);
    file.shorts(2417, 2);
  });
  // Two packets have values that are not allowed. Each is reported, and the block is still read to
  // its end.
  EXPECT_EQ(reports(), "ERR_BDF_VALUE ERR_BDF_VALUE");
  ASSERT_TRUE(map);
  // Refused values leave the defaults, such as 512 and OFF, and so do settings without a packet,
  // such as the bias of 0.3. The good 0.25 between them is taken.
  EXPECT_EQ(map->params.resolution, 512);
  EXPECT_EQ(map->params.culling_override, tok::OFF);
  EXPECT_EQ(map->params.ambient_attenuation, 0.25f);
  EXPECT_EQ(map->params.bias0, 0.3f);
  EXPECT_EQ(map->params.flags, 0);
}

TEST_F(ShadowMapBlock, DamagedOrNamelessBlocksMakeNoMap) {
  // A packet with the wrong count of values spoils the whole block, unlike a bad value, even
  // though the name before it was read.
  EXPECT_FALSE(read([](BdfWriter &file) {
    file.string(2092, "soft");
    file.shorts(2096, 1);
  }));
  EXPECT_EQ(reports(), "ERR_BDF_BADCNT");
  EXPECT_FALSE(read([](BdfWriter &file) { file.shorts(13, 1); }));
  EXPECT_FALSE(read([](BdfWriter &file) { file.string(2092, "default"); }));
  EXPECT_EQ(reports(), "ERR_SM_NULL_IDNAME ERR_SM_ASSOC");
  // After three failed blocks the light has just its default map, so none of them left an
  // unfinished one behind.
  EXPECT_EQ(lamp_->shadow_maps.size(), 1u);
}

}  // namespace
