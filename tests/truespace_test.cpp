// trueSpace files, through a reader of their own.
#include <cstring>

#include "export/truespace.h"
#include "export_scene.h"
#include "materials/texture_image.h"

namespace {

/// Takes a file apart into lines: the chunks with their number, their parent's and their name, and
/// what is in them.
class TrueSpaceReader {
 public:
  explicit TrueSpaceReader(std::string data) : data_(std::move(data)) {}

  std::string read() {
    if (text(32) != "Caligari V00.01BLH             \n") return "no header";
    while (at_ < data_.size()) read_chunk();
    return out_.str();
  }

 private:
  void read_chunk() {
    const std::string type = text(4);
    const uint32_t major = u16(), minor = u16(), id = u32(), parent = u32(), size = u32();
    // The size counts what follows the 20 bytes of the chunk's head.
    const size_t end = at_ + size;
    out_ << type << ' ' << major << '.' << minor << ' ' << id << " in " << parent;
    if (type == "Scen") read_scene();
    if (type == "Grou" || type == "PolH") read_place();
    if (type == "PolH") read_polygons();
    if (type == "Mat1") read_material();
    if (type == "Vews" || type == "END ") at_ = end;
    // A reader that stopped short or ran over marks the line. The next chunk starts where the size
    // says, so one wrong chunk does not upset the rest.
    out_ << (at_ == end ? "\n" : " has another size\n");
    at_ = end;
  }

  void read_scene() {
    // Operands of << are evaluated from left to right, so the reads in one statement follow the
    // order of the file. The letters of text(u16()) come after their count.
    out_ << ' ' << u16() << ' ' << name() << " background" << floats(3) << ' ' << text(u16());
    out_ << floats(3) << ' ' << u16() << " fog " << u16() << floats(7);
  }

  void read_place() {
    out_ << ' ' << name() << "\n  axes" << floats(12);
    // Three rows of four numbers, the same for whatever the tests export: x is reversed, and y and
    // z change places.
    EXPECT_EQ(floats(12), " -1 0 0 0 0 0 1 0 0 1 0 0");
  }

  void read_polygons() {
    const uint32_t vertices = u32();
    out_ << "\n  " << vertices << " vertices";
    for (uint32_t i = 0; i < vertices; ++i) {
      const std::string vertex = floats(3);
      if (i == 0 || i + 1 == vertices) out_ << ',' << vertex;
    }
    const uint32_t textures = u32();
    out_ << "\n  " << textures << " textures";
    for (uint32_t i = 0; i < textures; ++i) out_ << ',' << floats(2);
    const uint32_t faces = u32();
    for (uint32_t i = 0; i < faces; ++i) {
      // A hole has no material number, so those two bytes are read for faces alone. Reading them
      // for both would shift what follows.
      const bool is_hole = text(1)[0] == 8;
      const uint32_t corners = u16();
      out_ << "\n  " << (is_hole ? "hole" : "face " + std::to_string(u16())) << ':';
      for (uint32_t k = 0; k < corners; ++k) {
        out_ << ' ' << u32();
        // Has to be read even where the file has no texture coordinates, as a corner takes 8 bytes
        // either way.
        const uint32_t texture = u32();
        if (textures > 0) out_ << '/' << texture;
      }
    }
  }

  void read_material() {
    out_ << " number " << u16() << ' ' << text(2) << ' ' << int{text(1)[0]} << floats(8);
  }

  std::string name() {
    EXPECT_EQ(u16(), 0u);
    std::string quoted = text(u16());
    quoted.insert(quoted.begin(), '\'');
    quoted.push_back('\'');
    return quoted;
  }
  std::string text(size_t length) {
    // Moves on even beyond the end. The position then exceeds the size, which stops read(), and
    // the caller still gets the length it asked for.
    at_ += length;
    return at_ <= data_.size() ? data_.substr(at_ - length, length) : std::string(length, '?');
  }
  uint32_t u16() {
    const std::string b = text(2);
    // Low byte first. The casts keep bytes above 127 from turning negative and filling the upper
    // bits.
    return uint8_t(b[0]) | uint8_t(b[1]) << 8;
  }
  uint32_t u32() {
    // A statement of its own, since the operands of | may be evaluated in either order. The bytes
    // 1 0 2 0 give 0x20001.
    const uint32_t low = u16();
    return low | u16() << 16;
  }
  std::string floats(int count) {
    std::ostringstream out;
    for (; count > 0; --count) {
      const uint32_t bits = u32();
      float value;
      std::memcpy(&value, &bits, sizeof value);
      out << ' ' << value + 0.0f;  // no -0
    }
    return out.str();
  }

  const std::string data_;
  size_t at_ = 0;
  std::ostringstream out_;
};

}  // namespace

class TrueSpaceTest : public ExportTest {
 protected:
  std::string read() const { return TrueSpaceReader(text_of("s.cob")).read(); }
};

TEST_F(TrueSpaceTest, KeepsTheTreeAndHoles) {
  ASSERT_EQ(run(qk_cob, "s.cob", {{"autofacet_angle", number(200)}}), 0);
  EXPECT_EQ(reports(), "");
  // Ids link the chunks: the crates, 6, stand in the shelf, 5, and their two materials name 6 as
  // their parent. The number after "face" picks one of these materials, and a hole follows the
  // face that it is cut from.
  EXPECT_EQ(read(), R"(Scen 0.3 3 in 0 0 'frame' background 0 0 0  0 0 0 0 fog 0 1 1 1 0 1000 1 0.3
Vews 0.4 0 in 0
PolH 0.2 2 in 3 'frame'
  axes 0 5 0 -1 0 0 0 0 1 0 1 0
  8 vertices, -4 -4 5, 1 -1 5
  0 textures
  face 0: 3 2 1 0
  hole: 7 6 5 4
Mat1 0.5 4 in 2 number 0 pa 120 1 1 1 1 0.3 0.42 0.14 1
Grou 0.1 5 in 3 'shelf'
  axes 0 0 0 -1 0 0 0 0 1 0 1 0
PolH 0.2 6 in 5 '3 crates, left'
  axes -10 0 0 -1 0 0 0 0 1 0 1 0
  16 vertices, 9 -1 -1, 15 1 1
  0 textures
  face 0: 3 2 1 0
  face 0: 7 6 5 4
  face 0: 4 5 3 0
  face 0: 2 6 7 1
  face 0: 1 7 4 0
  face 0: 5 6 2 3
  face 1: 11 10 9 8
  face 1: 15 14 13 12
  face 1: 12 13 11 8
  face 1: 10 14 15 9
  face 1: 9 15 12 8
  face 1: 13 14 10 11
Mat1 0.5 7 in 6 number 0 pa 120 1 0.6 0 1 0.3 0.42 0.14 1
Mat1 0.5 8 in 6 number 1 pa 120 0 0 1 1 0.3 0.42 0.14 1
END  1.0 0 in 0
)");
}

TEST_F(TrueSpaceTest, WritesTextureCoordinatesWhereThereAreSome) {
  using namespace qv;
  find_instance("shelf")->hidden = true;
  for (const char *name : {"3 crates, left", "frame"}) find_instance(name)->hidden = true;
  Surface &surface = *g_scene->surfaces.find("default");
  surface.shading_override = tok::FLAT_SHADING;
  surface.shininess = 3;
  add_object("card");
  Mesh mesh = make_mesh({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{1, 2, 3}, {1, 3, 4}});
  mesh[kTextures].data = {{0, 0, 1}, {0.5f, 0.25f, 1}};
  // Numbers count from 1 here and from 0 in the file, where corners also run backwards: the first
  // triangle, with vertices 1 2 3 and textures 1 2 2, becomes 2/1 1/1 0/0. Corners without a value
  // are written as 0.
  mesh[kTextures].indices = {1, 2, 2, kNoValue, kNoValue, kNoValue};
  add_primitive<IndexedPolygons>(std::move(mesh));
  g_scene->object_being_defined = nullptr;
  // What is hidden has no chunk that its children could name.
  place("card", "card", "shelf", {0, 0, 0});
  ASSERT_EQ(run(qk_cob, "s.cob", {{"autofacet_angle", number(-5)}}), 0);
  const std::string text = read();
  const size_t mesh_at = text.find("PolH");
  ASSERT_NE(mesh_at, std::string::npos);
  EXPECT_EQ(text.substr(mesh_at), R"(PolH 0.2 2 in 3 'card'
  axes -10 0 0 -1 0 0 0 0 1 0 1 0
  4 vertices, 10 0 0, 10 1 0
  2 textures, 0 0, 0.5 0.25
  face 0: 2/1 1/1 0/0
  face 0: 3/0 2/0 0/0
Mat1 0.5 4 in 2 number 0 fa 0 1 1 1 1 0.3 0.42 0 1
END  1.0 0 in 0
)");

  find_instance("card")->hidden = true;
  // With nothing left to show, not even the Scen chunk is written.
  ASSERT_EQ(run(qk_cob, "s.cob"), 0);
  EXPECT_EQ(read(), "END  1.0 0 in 0\n");
}

TEST_F(TrueSpaceTest, EndsMaterialsWithTheirImages) {
  using namespace qv;
  Texture bricks("bricks"), bumps("bumps");
  for (Texture *texture : {&bricks, &bumps}) {
    texture->mapping.image = std::make_shared<TextureImage>();
    texture->mapping.image->file_name = texture->name + ".tif";
  }
  // The first image with a strength of the wanted kind wins: bricks for colour, and for bump the
  // first entry with its 0.5, not the last with 1.
  const SurfaceImage images[] = {{.texture = bumps, .strength = {.bump = 0.5f}},
                                 {.texture = bricks, .u_repeat = 2, .strength = {.colour = 1}},
                                 {.texture = bumps, .strength = {.colour = 1, .bump = 1}}};
  ExportFile file;
  ASSERT_TRUE(file.open(path("maps")));
  write_truespace_maps(file, images);
  ASSERT_TRUE(file.finish());
  using namespace std::string_literals;
  // The suffix s keeps the zero bytes, at which a plain literal would end. The numbers are floats
  // with the low byte first, 0x3f800000 being 1. In the maps the length of the name goes ahead of
  // it, 10 for bricks.tga.
  const std::string zero(4, '\0'), one = "\0\0\x80\x3f"s, two = "\0\0\0\x40"s, half = "\0\0\0\x3f"s;
  EXPECT_EQ(text_of("maps"), "t:\2\xa\0bricks.tga"s + zero + zero + two + one + "b:\2\x9\0"s +
                                 "bumps.tga" + zero + zero + one + one + half);

  Surface surface("s");
  surface.spherical_map = SphereMapSettings{.enabled = true, .texture = &bricks};
  ASSERT_TRUE(file.open(path("material")));
  write_truespace_material(file, surface, 0, 0);
  ASSERT_TRUE(file.finish());
  EXPECT_TRUE(text_of("material").ends_with("e:\2\xa\0bricks.tga"s));
}

TEST(ImageNames, HaveTheFormOfTrueSpace) {
  // Names become lower case. A relative folder is dropped, but a path from the root or a drive
  // stays. The endings tif and png give way to tga, while jpg and jpeg are kept and a name without
  // an ending gets none.
  const std::pair<const char *, const char *> cases[] = {
      {"Textures/Brick.TIF", "brick.tga"},
      {"C:\\MAPS\\Wood.JPG", "c:\\maps\\wood.jpg"},
      {"/Maps/a.png", "/maps/a.tga"},
      {"sky.jpeg", "sky.jpeg"},
      {"sky", "sky"},
  };
  for (const auto &[path, expected] : cases) EXPECT_EQ(qv::truespace_image_name(path), expected);
}
