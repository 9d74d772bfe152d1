// Automatic maps: mirrors in a room with a wall of its own colour on each side.
#include "render/automatic_maps.h"

#include <cmath>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "materials/textures.h"
#include "render/pass.h"
#include "screen.h"
#include "textures.h"

using namespace qv;

namespace {

constexpr int kSide = 64;
constexpr float kWall = 10;  ///< from the middle of the room

/// In the order of the faces of a cube: front (+z), back, left (-x), right, top (+y), bottom.
constexpr QdColor kColours[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0}, {0, 1, 1}, {1, 0, 1}};

// One character for each channel: 0 below 0.1, 1 above 0.9 and ? between. (1, 0.05, 0) gives
// "100", whereas a mixture of two walls gets a ? and so equals no wall's name.
std::string name_of(const QdColor &colour) {
  std::string name;
  for (const float value : {colour.r, colour.g, colour.b}) {
    name += value < 0.1f ? '0' : value > 0.9f ? '1' : '?';
  }
  return name;
}

// Puts six glowing walls around the origin and offers the means to place mirrors among them. The
// tests reckon by geometry which wall a mirror should show at a pixel and compare its colour, or
// look straight at the middles of the map's faces.
class AutomaticMapsTest : public TextureImageTest {
 protected:
  AutomaticMapsTest() {
    // Otherwise a render would ask the host before it makes maps; TheHostDecides turns this on
    // again.
    g_scene->opt.confirm_autoreflectmaps = false;
    // Both are static and outlive a test, so they are reset for each one.
    g_answer = 0;
    g_asked = 0;
    for (int i = 0; i < 6; ++i) add_wall(i);
  }

  // Lit by itself alone: with diffuse, specular and ambient at 0 a wall shows its exact colour
  // whatever the lights do, which name_of() depends on.
  static Surface &glowing(const std::string &name, const QdColor &colour) {
    Surface &surface = g_scene->surfaces.add(name);
    surface.colour = {colour.r, colour.g, colour.b, 1};
    surface.luminous = 1;
    surface.diffuse = surface.specular = surface.ambient = 0;
    return surface;
  }

  // The object and its instance share one name. The size is given as width along x, height along y
  // and length along z.
  static Instance &add_box(const std::string &name, const QdVector &centre, const QdVector &size,
                           Surface &surface) {
    Qv_Object_Define(name.c_str(), CMDEND);
    Qv_Primitive(qk_box, qk_centervertex, &centre, CMDSEP, qk_width, &size.x, CMDSEP, qk_height,
                 &size.y, CMDSEP, qk_length, &size.z, CMDEND);
    Qv_Object_End(CMDEND);
    return add_thing(name, surface);
  }
  static Instance &add_thing(const std::string &name, Surface &surface) {
    Instance &instance = *add_instance(name, name);
    instance.surface = &surface;
    // Hung into the world, as an instance that is merely added is not yet part of what is
    // rendered.
    attach_child(tok::INSTANCE, "world", name);
    return instance;
  }

  // Black, so the colours seen on it come from the map and not from the surface itself.
  static Surface &mirror_surface() {
    Surface &surface = glowing("mirror", {0, 0, 0});
    CubeMapSettings &map = surface.cubical_map.emplace();
    map.enabled = map.automatic = true;
    return surface;
  }
  static Instance &add_ball(const std::string &name, Surface &surface, float x = 0) {
    // Many facets, because the tests reckon with an exact sphere.
    const QdInt subdivisions = 64;
    const QdVector centre = {x, 0, 0};
    Qv_Object_Define(name.c_str(), CMDEND);
    Qv_Primitive(qk_sphere, qk_centervertex, &centre, CMDSEP, qk_usubdiv, &subdivisions, CMDSEP,
                 qk_vsubdiv, &subdivisions, CMDEND);
    Qv_Object_End(CMDEND);
    return add_thing(name, surface);
  }

  static void look(const QdVector &from, const QdVector &at, float window) {
    Camera::Settings &camera = g_scene->active_camera->settings;
    camera.look_from = from;
    camera.look_at = at;
    // With the window at distance 1 its size is twice the tangent of half the angle of view, and
    // ray_back() can use -1 as its z.
    camera.window_distance = 1;
    camera.window_width = camera.window_height = window;
  }
  /// The ray through a pixel of a camera that looks along the z axis.
  static QdVector ray_back(int x, int y, float window) {
    const auto place = [&](int i) {
      // Goes through the middle of the pixel: with a window of 0.42, pixel 0 of 64 gives (0.5 / 64
      // - 0.5) * 0.42 = -0.2067. This holds only if look_from and look_at differ in z alone.
      return ((static_cast<float>(i) + 0.5f) / kSide - 0.5f) * window;
    };
    return {place(x), place(y), -1};
  }

  /// The wall that a ray meets; -1 when it is too close to two of them.
  static int wall_ahead(const QdVector &from, const QdVector &direction) {
    // For each axis, takes the wall on the side the ray heads for and the distance to it; the
    // nearest one is hit. From the middle along (0.5, 0, 1) the right wall is 20 away and the
    // front one 10, so the front wall, 0, is the answer. `from` must lie inside the room.
    float distances[3];
    int walls[3];
    for (int axis = 0; axis < 3; ++axis) {
      // Indices into kColours for x, y and z: right, top and front on the positive side, left,
      // bottom and back on the negative.
      constexpr int kPositive[] = {3, 4, 0}, kNegative[] = {2, 5, 1};
      const float d = component(direction, axis), p = component(from, axis);
      // A ray parallel to a pair of walls gets a huge distance instead of a division by zero.
      distances[axis] = d == 0 ? 1e9f : ((d > 0 ? kWall : -kWall) - p) / d;
      walls[axis] = d > 0 ? kPositive[axis] : kNegative[axis];
    }
    const int nearest = static_cast<int>(std::ranges::min_element(distances) - distances);
    for (int axis = 0; axis < 3; ++axis) {
      // Close to an edge of the room a small error of the map would show the neighbour. Along
      // (0.9, 0, 1) the walls are 11.1 and 10 away, less than 15% apart, so the pixel isn't
      // judged.
      if (axis != nearest && distances[axis] < 1.15f * distances[nearest]) return -1;
    }
    return walls[nearest];
  }

  /// The colours in the middles of the faces.
  static std::string seen_by(const Instance &instance) {
    const auto &faces = instance.auto_cube_map.faces;
    std::string seen;
    // An instance without a map gives an empty text; a face without a picture gives "none", which
    // keeps the others in their places.
    for (int i = 0; faces && i < 6; ++i) {
      const TextureImage *image = (*faces)[i].image.get();
      if (!image) {
        seen += "none ";
        continue;
      }
      const auto texel = TextureImageTest::texel(*image, image->edge() / 2, image->edge() / 2);
      const auto unit = [](int byte) { return static_cast<float>(byte) / 255; };
      seen += name_of({unit(texel[0]), unit(texel[1]), unit(texel[2])}) + ' ';
    }
    return seen;
  }
  static constexpr char kAllWalls[] = "100 010 001 110 011 101 ";

  /// How many times a report was made since the last call.
  int count(const std::string &label) {
    int found = 0;
    // Taking the reports empties the list, so those with other labels are gone for later checks,
    // too.
    for (const Reported &report : take_reports()) found += report.label == label;
    return found;
  }

  // Static because a handler is a lambda without captures and can't reach the fixture.
  static inline QdInt g_answer, g_asked;

  Screen screen_{kSide, kSide};

 private:
  static void add_wall(int face) {
    constexpr QdVector kSides[] = {{0, 0, 1}, {0, 0, -1}, {-1, 0, 0},
                                   {1, 0, 0}, {0, 1, 0},  {0, -1, 0}};
    const QdVector &side = kSides[face];
    // A wall is 0.01 thick along its own axis and as wide as the room along the others: face 3 has
    // the size (0.01, 20, 20) and its centre at (10, 0, 0).
    const auto size = [](float along) { return along == 0 ? 2 * kWall : 0.01f; };
    const std::string name = "wall" + std::to_string(face);
    add_box(name, side * kWall, {size(side.x), size(side.y), size(side.z)},
            glowing(name, kColours[face]));
  }
};

TEST_F(AutomaticMapsTest, ABallMirrorsTheWallsWhereTheyAre) {
  Instance &ball = add_ball("ball", mirror_surface());
  const QdVector eye = {0, 0, 5};
  // Seen from a distance of 5, a ball of radius 1 reaches to 1 / sqrt(24) = 0.204 at distance 1.
  // Half the window is 0.21, so the ball just fits into the picture.
  look(eye, {0, 0, 0}, 0.42f);
  for (const Code method : {tok::ZSCANLINE, tok::ZBUFFER, tok::PAINTERS}) {
    SCOPED_TRACE(method);
    g_scene->opt.render_level = method;
    Qv_Render(CMDEND);
    EXPECT_EQ(reports(), "");
    EXPECT_EQ(seen_by(ball), kAllWalls);
    int checked = 0, right = 0;
    std::set<int> walls;
    for (int y = 0; y < kSide; ++y) {
      for (int x = 0; x < kSide; ++x) {
        // Where the ray meets the ball, which has the radius 1.
        const QdVector ray = ray_back(x, y, 0.42f);
        // The numbers of a * t * t + 2 * b * t + c = 0 for a point on the ball. The middle ray (0,
        // 0, -1) has a = 1, b = -5, c = 24 and root = 1, so t = 4 and it meets the ball at (0, 0,
        // 1).
        const float a = dot(ray, ray), b = dot(ray, eye), c = dot(eye, eye) - 1;
        const float root = b * b - a * c;
        // A negative root is a miss. Small ones belong to the rim, where a slight shift of the
        // place turns the reflection a lot.
        if (root < 0.3f) continue;
        // On a ball of radius 1 around the origin the place itself is the normal.
        const QdVector normal = eye + ray * ((-b - std::sqrt(root)) / a);
        // The reflected ray is followed from the middle of the room and not from its place on the
        // ball, since a cube map is looked up by direction alone.
        const int wall = wall_ahead({0, 0, 0}, ray - normal * (2 * dot(ray, normal)));
        if (wall < 0) continue;
        ++checked;
        walls.insert(wall);
        right += name_of(rgb(screen_.picture.at(x, y))) == name_of(kColours[wall]);
      }
    }
    // Keeps the share below from being met by a handful of pixels, or by none.
    EXPECT_GT(checked, 1000);
    EXPECT_GE(walls.size(), 5u);  // the one behind the ball shows at its very edge only
    EXPECT_GT(right, checked * 98 / 100);
  }
}

TEST_F(AutomaticMapsTest, BallsOfAnySizeMirrorRoomsOfAnySize) {
  Instance &ball = add_ball("ball", mirror_surface());
  for (const float size : {0.0001f, 1.0f, 30000.0f}) {
    SCOPED_TRACE(size);
    for (Instance &instance : g_scene->instances) {
      // The world is left as it is; scaled along with its children it would apply the size twice.
      if (&instance == g_scene->world) continue;
      instance.matrix = kIdentity;
      // Ball and walls grow together, so the map must stay the same while the distances range from
      // 0.001 to 300000. Fixed near and far limits would cut walls away.
      for (int i = 0; i < 3; ++i) instance.matrix.m[i][i] = size;
    }
    ASSERT_TRUE(render_auto_cube_map(ball));
    EXPECT_EQ(seen_by(ball), kAllWalls);
  }
  Instance &plate = add_box("plate", {0, 0, 0}, {15, 0.001f, 15}, *ball.surface);
  // The ball still has the radius 30000 from the last round and encloses the plate, whose map
  // would show the ball instead of the walls.
  ball.hidden = true;
  ASSERT_TRUE(render_auto_cube_map(plate));
  EXPECT_EQ(seen_by(plate), kAllWalls);
}

TEST_F(AutomaticMapsTest, FromAfarAllRaysAreOneWithoutPerspective) {
  Surface &surface = glowing("mirror", {0, 0, 0});
  // Blue is full in each texel, so a pixel that shows the sky passes the check for blue, while red
  // and green change with the place and betray a shifted reflection.
  write_targa(path("sky.tga"), 64, 32, [](int x, int y) { return std::array{x * 3, y * 7, 255}; });
  update_texture("sky", {.mapping = {.wrap_u = false}},
                 {.image_file = path("sky.tga"), .image_type = tok::TARGA});
  SphereMapSettings &map = surface.spherical_map.emplace();
  map.enabled = true;
  map.texture = TextureRef(g_scene->textures.find("sky"));
  surface.chrome.emplace().enabled = true;
  surface.chrome->reflection = 0.2f;
  add_ball("ball", surface);
  Camera::Settings &camera = g_scene->active_camera->settings;
  camera.projection = tok::ORTHOGRAPHIC;
  std::vector<Picture> pictures;
  // Parallel rays don't depend on how far away the camera stands. If reflections were reckoned
  // from the eye's position, the two pictures would differ.
  for (const float distance : {2.0f, 9.0f}) {
    look({distance, 0, 0}, {0, 0, 0}, 2);
    Qv_Render(CMDEND);
    // Copied, because the next render fills the same picture.
    pictures.push_back(screen_.picture);
  }
  EXPECT_EQ(reports(), "");
  for (int y = 4; y < kSide - 4; ++y) {
    for (int x = kSide / 2 - 4; x < kSide / 2 + 4; ++x) {
      // The seam of the sky lies here, where one column of the ball looks along the x axis.
      EXPECT_GT(pictures[0].at(x, y).b, 0.9f) << x << ' ' << y;
      EXPECT_LT(difference(pictures[0].at(x, y), pictures[1].at(x, y)), 0.02f) << x << ' ' << y;
    }
  }
}

TEST_F(AutomaticMapsTest, AFlatMirrorShowsTheRoomBehindIt) {
  Surface &surface = glowing("water", {0, 0, 0});
  ReflectMapSettings &map = surface.reflect_map.emplace();
  map.enabled = map.automatic = true;
  const Instance &pond = add_box("pond", {0, -4, -2}, {12, 0.02f, 12}, surface);
  const QdVector eye = {2, 0, 9};
  look(eye, {2, 0, 0}, 1.6f);
  Qv_Render(CMDEND);
  EXPECT_EQ(reports(), "");
  ASSERT_TRUE(pond.auto_reflect_map.picture);
  int checked = 0, right = 0;
  std::set<int> walls;
  for (int y = 0; y < kSide; ++y) {
    for (int x = 0; x < kSide; ++x) {
      const QdVector ray = ray_back(x, y, 1.6f);
      // Follows the ray down to the water at y = -4. A ray with y = -0.5 goes 8 steps from the eye
      // at (2, 0, 9) and lands at z = 1.
      const QdVector place = eye + ray * ((-4 - eye.y) / ray.y);
      // Rays that don't go down can't meet the pond. The pond reaches 6 from its centre, so 5.7
      // leaves out its border.
      if (ray.y >= 0 || std::abs(place.x) > 5.7f || std::abs(place.z + 2) > 5.7f) continue;
      // A level mirror turns round just the y of the ray. Here the ray starts at the place itself,
      // as a planar map, unlike a cube map, is right for each point of the plane.
      const int wall = wall_ahead(place, {ray.x, -ray.y, ray.z});
      if (wall < 0) continue;
      ++checked;
      walls.insert(wall);
      right += name_of(rgb(screen_.picture.at(x, y))) == name_of(kColours[wall]);
    }
  }
  EXPECT_GT(checked, 300);
  EXPECT_GE(walls.size(), 2u);
  EXPECT_GT(right, checked * 98 / 100);
}

TEST_F(AutomaticMapsTest, MapsLeaveOutWhatTheyAreTold) {
  Instance &ball = add_ball("ball", mirror_surface());
  // The box stands between the ball and the front wall and covers the middle of that face, hence
  // the white name in first place.
  Instance &pearl = add_box("pearl", {0, 0, 5}, {1, 1, 1}, glowing("white", {1, 1, 1}));
  ASSERT_TRUE(render_auto_cube_map(ball));
  EXPECT_EQ(seen_by(ball), "111 010 001 110 011 101 ");
  ball.auto_cube_map.disabled_instances.push_back(&pearl);
  ASSERT_TRUE(render_auto_cube_map(ball));
  EXPECT_EQ(seen_by(ball), kAllWalls);
  // Emptied so that the last part below depends on the hiding alone.
  ball.auto_cube_map.disabled_instances.clear();

  // A copy sees other things.
  copy_instance("ball", "copy");
  EXPECT_FALSE(g_scene->instances.find("copy")->auto_cube_map.faces);
  // The copy stands where the ball is and would otherwise fill the ball's own map.
  detach_child("copy");

  // Children that hide with their parent are no surroundings of its own.
  pearl.inherit_hidden = true;
  detach_child("pearl");
  attach_child(tok::INSTANCE, "ball", "pearl");
  // 100 is no power of two; it is raised to 128, in the option as well as in the images.
  g_scene->opt.auto_cube_map.image_resolution = 100;
  ASSERT_TRUE(render_auto_cube_map(ball));
  EXPECT_EQ(seen_by(ball), kAllWalls);
  EXPECT_EQ((*ball.auto_cube_map.faces)[0].image->width, 128);
  EXPECT_EQ(g_scene->opt.auto_cube_map.image_resolution, 128);
}

TEST_F(AutomaticMapsTest, SidesWithNothingToSeeHaveNoPicture) {
  Instance &ball = add_ball("ball", mirror_surface());
  // With the walls gone nothing surrounds the ball. That counts as success, yet leaves no faces at
  // all.
  for (int i = 0; i < 6; ++i) detach_child("wall" + std::to_string(i));
  take_reports();
  ASSERT_TRUE(render_auto_cube_map(ball));
  EXPECT_FALSE(ball.auto_cube_map.faces);

  add_box("pearl", {0, 0, 5}, {1, 1, 1}, glowing("white", {1, 1, 1}));
  QdInt status;
  Qv_Make_CubicalEnvMap("ball", path("garden").c_str(), 0, &status, CMDEND);
  EXPECT_EQ(status, 1);
  // One thing in front yields one rendered face, and therefore one report.
  EXPECT_EQ(seen_by(ball), "111 none none none none none ");
  EXPECT_EQ(count("ERR_AUTO_ENVMAP_GEN"), 1);
  std::ostringstream list;
  // The name is filled up to eight characters with underscores, while an image has the two letters
  // of its side in their place. Sides without a picture keep their line in the list, with no name.
  list << std::ifstream(path("garden__.CUB")).rdbuf();
  EXPECT_TRUE(
      list.str().ends_with("front  = gardenfr.tif\nback   = \nleft   = \nright  = \n"
                           "top    = \nbottom = \n"));
}

TEST_F(AutomaticMapsTest, MirrorsShowMirrorsAfterSeveralPasses) {
  Surface &surface = mirror_surface();
  add_ball("left", surface, -3);
  look({0, 0, 9}, {0, 0, 0}, 1.5f);
  // One ball sees no other mirror, so a single pass of 6 faces is made. With two, each pass lets
  // the maps show one reflection more: 3 passes of 2 x 6 faces.
  g_scene->opt.autoreflectmap_render_count = 3;
  g_scene->quiet = true;
  take_reports();
  Qv_Render(CMDEND);
  EXPECT_EQ(count("ERR_AUTO_ENVMAP_GEN"), 6);
  Instance &right = add_ball("right", surface, 3);
  Qv_Render(CMDEND);
  EXPECT_EQ(count("ERR_AUTO_ENVMAP_GEN"), 3 * 12);

  // Neither what isn't seen nor what doesn't wear the surface gets a map.
  right.surface = lookup_surface("wall0");
  // Looks away from the left ball, which then lies behind the camera; the right one has just lost
  // the mirror.
  look({0, 0, 9}, {0, 0, 90}, 1.5f);
  Qv_Render(CMDEND);
  EXPECT_EQ(count("ERR_AUTO_ENVMAP_GEN"), 0);
}

TEST_F(AutomaticMapsTest, TheHostDecides) {
  const Instance &ball = add_ball("ball", mirror_surface());
  look({0, 0, 5}, {0, 0, 0}, 0.5f);
  g_scene->opt.confirm_autoreflectmaps = true;
  Qv_Set_User_Confirmation_Handler([](const QvUserConfirmRequest *request, QdInt *answer) {
    g_asked += request->type == 3;
    *answer = g_answer;
  });
  // The cases run in this order on one scene. 2 makes no map; 1 makes those that are missing, so 6
  // faces at first and none the second time; 0 makes them anew though they exist; 3 switches
  // automatic maps off. The last 0 is therefore not even asked for, which leaves five questions
  // for six renders.
  const struct {
    QdInt answer;
    int faces;
  } kCases[] = {{2, 0}, {1, 6}, {1, 0}, {0, 6}, {3, 0}, {0, 0}};
  for (const auto &[answer, faces] : kCases) {
    g_answer = answer;
    take_reports();
    Qv_Render(CMDEND);
    EXPECT_EQ(count("ERR_AUTO_ENVMAP_GEN"), faces) << answer;
  }
  EXPECT_EQ(g_asked, 5);
  EXPECT_FALSE(g_scene->opt.compute_autoreflectmaps);
  EXPECT_EQ(seen_by(ball), kAllWalls);
}

TEST_F(AutomaticMapsTest, AnAbortLeavesTheSceneAsItWas) {
  const Instance &ball = add_ball("ball", mirror_surface());
  look({0, 0, 5}, {0, 0, 0}, 0.5f);
  static int polls;
  // The variable is static, as the handler can't capture, and would keep its count if the test
  // were run again.
  polls = 0;
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *info, QdInt *answer) {
    if (info->reason == 3) *answer = ++polls > 100;  // in the second face
  });
  const Camera *camera = g_scene->active_camera;
  EXPECT_THROW(Qv_Render(CMDEND), FatalReport);
  // Without this the render at the end would be stopped as well.
  Qv_Reset_User_Interrupt_Handler();
  // The exception leaves from the middle of a face, so what was changed for it must be put back on
  // the way out: the ball visible, the host's camera active, no extra camera left and the
  // background in colour.
  EXPECT_FALSE(running_pass());
  EXPECT_FALSE(ball.auto_cube_map.faces);
  EXPECT_FALSE(ball.hidden);
  EXPECT_EQ(g_scene->active_camera, camera);
  EXPECT_EQ(g_scene->cameras.size(), 1u);
  EXPECT_TRUE(g_scene->opt.background.colouring);
  EXPECT_EQ(reports(), "FATAL_USER_ABORT");
  Qv_Render(CMDEND);
  EXPECT_EQ(seen_by(ball), kAllWalls);
}

TEST_F(AutomaticMapsTest, MapsBecomeFilesThatSurfacesCanShow) {
  const Instance &ball = add_ball("ball", mirror_surface());
  std::filesystem::create_directory(path("Maps"));
  // The file name is cut at its first dot, put in lower case and filled up to eight characters,
  // which makes old_____; the folder keeps its capital.
  const std::string base = path("Maps/Old.Room.env");
  Qv_Render(CMDEND);  // after it the host's driver is still the last one called
  QdInt status = -1;
  Qv_Make_CubicalEnvMap("ball", base.c_str(), 0, &status, CMDEND);
  EXPECT_EQ(status, 1);
  std::ostringstream list;
  list << std::ifstream(path("Maps/old_____.CUB")).rdbuf();
  EXPECT_EQ(list.str(),
            "#\n# 6-sided cubical environment map images in TIFF format\n"
            "# created from instance 'ball'.\n#\n\n"
            "front  = old___fr.tif\nback   = old___bk.tif\nleft   = old___lt.tif\n"
            "right  = old___rt.tif\ntop    = old___tp.tif\nbottom = old___bt.tif\n");

  // Read back, they are what was rendered.
  CubeMapSettings map;
  load_cube_list(map, path("Maps/old_____"));
  for (int i = 0; i < 6; ++i) {
    TextureImage &read = *map.faces[i].image;
    const TextureImage &rendered = *(*ball.auto_cube_map.faces)[i].image;
    ASSERT_TRUE(load_texture_image(read));
    ASSERT_EQ(read.width, rendered.width);
    // Compared texel by texel, so neither writing nor reading may lose or reorder anything.
    EXPECT_TRUE(std::equal(read.top.get(), read.top.get() + texels_of_level(read.top_level),
                           rendered.top.get()));
  }

  // The flat mirror, too; without `force` a map that is there is written as it is.
  Qv_Make_PlanarReflectMap("ball", path("Maps/Mirror.TIFF").c_str(), 0, &status, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_TRUE(std::filesystem::exists(path("Maps/mirror.tif")));
  EXPECT_EQ(reports(), "");
  take_reports();
  // The ball has its map already, so the files are written without rendering; with a 1 instead of
  // the 0 the six faces are made again.
  Qv_Make_CubicalEnvMap("ball", path("b").c_str(), 0, &status, CMDEND);
  EXPECT_EQ(count("ERR_AUTO_ENVMAP_GEN"), 0);
  Qv_Make_CubicalEnvMap("ball", path("b").c_str(), 1, &status, CMDEND);
  EXPECT_EQ(count("ERR_AUTO_ENVMAP_GEN"), 6);

  Qv_Make_CubicalEnvMap("ball", path("no/folder").c_str(), 0, &status, CMDEND);
  EXPECT_EQ(status, 0);
  Qv_Make_CubicalEnvMap("nobody", path("b").c_str(), 0, &status, CMDEND);
  EXPECT_EQ(status, 0);
  // The list must end right after the status, so the extra keyword is refused. Like the missing
  // folder and the unknown instance, it sets the status to 0 and makes one report.
  Qv_Make_CubicalEnvMap("ball", path("b").c_str(), 0, &status, qk_on, CMDEND);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(reports(), "OUTERR_FILE_OPEN_WRITE ERR_FIND_INST ERR_CMDEND_EXPECTED2");
}

}  // namespace
