// RIB files, read back by a small reader of RenderMan's requests.
#include <cctype>
#include <cmath>
#include <map>

#include "export_scene.h"
#include "geometry/nurb.h"
#include "geometry/patch.h"
#include "materials/texture_projection.h"

namespace {

/// A request with its parameters: numbers, and strings with their quotes.
struct Request {
  std::string name;
  std::vector<std::string> parameters;

  /// The numbers behind a parameter's name, or all in front of the first name.
  std::vector<double> numbers(const std::string &name = "") const {
    std::vector<double> found;
    // Without a name the numbers count from the start, and the first string ends them. In 2 "P" 5
    // 6 "N" 7 the call without a name gives 2, and "P" gives 5 and 6.
    bool counts = name.empty();
    for (const std::string &parameter : parameters) {
      if (parameter[0] == '"') {
        if (counts) break;
        // Decided anew at each string, so the next name ends the numbers of this one. The whole
        // string has to match, including a type if one is written in it.
        counts = parameter == '"' + name + '"';
      } else if (counts) {
        found.push_back(std::stod(parameter));
      }
    }
    return found;
  }
};

// Splits the text into words and flattens arrays by skipping brackets like blanks. A word that
// begins with a letter opens a request, and strings and other words go to the latest one, so a
// request must come before the first parameter.
std::vector<Request> read_rib(const std::string &text) {
  std::vector<Request> requests;
  for (size_t i = 0; i < text.size();) {
    const char c = text[i];
    size_t end = i + 1;
    if (c == '#') {
      // Without a line end this is npos, which also ends the loop.
      end = text.find_first_of("\r\n", i);
    } else if (c == '"') {
      while (text.at(end) != '"') end += text[end] == '\\' ? 2 : 1;
      // Takes in the closing quote, as the strings keep theirs. The loop above steps over an
      // escaped character together with its backslash, so \" does not end a string, and at()
      // throws if the closing quote is missing.
      ++end;
      requests.back().parameters.push_back(text.substr(i, end - i));
    } else if (!std::isspace(static_cast<unsigned char>(c)) && c != '[' && c != ']') {
      end = text.find_first_of(" \t\r\n[]", i);
      const std::string word = text.substr(i, end - i);
      if (std::isalpha(static_cast<unsigned char>(c))) {
        requests.push_back({word, {}});
      } else {
        requests.back().parameters.push_back(word);
      }
    }
    i = end;
  }
  return requests;
}

QdMatrix matrix_of(const Request &request) {
  const std::vector<double> numbers = request.numbers();
  EXPECT_EQ(numbers.size(), 16u);
  QdMatrix matrix;
  // Row by row: number 13 goes to m[3][1]. As the expectation above does not end the test, at()
  // throws when there are too few.
  for (size_t i = 0; i < 16; ++i) matrix.m[i / 4][i % 4] = static_cast<float>(numbers.at(i));
  return matrix;
}

class RibTest : public ExportTest {
 protected:
  std::vector<Request> export_and_read() {
    // A test may export twice to the same name, and a question about overwriting would get in the
    // way.
    qv::g_scene->opt.confirm_overwrites = false;
    EXPECT_EQ(run(qk_rib, "s.rib"), 0);
    EXPECT_EQ(reports(), "");
    return read_rib(text_of("s.rib"));
  }

  // The result points into the vector, so the caller has to keep that alive. When nothing matches,
  // the test fails but goes on with the first request, which needs a list that is not empty.
  static const Request &find(const std::vector<Request> &requests, const std::string &name) {
    const auto found = std::ranges::find(requests, name, &Request::name);
    EXPECT_NE(found, requests.end()) << name;
    return found == requests.end() ? requests.front() : *found;
  }
};

}  // namespace

TEST_F(RibTest, HoldsTheSceneInWorldSpace) {
  using namespace qv;
  std::optional<BoundingBox> box;
  std::map<std::string, int> faces;
  std::string object;
  QdMatrix to_world = kIdentity;
  int depth = 0;
  for (const Request &request : export_and_read()) {
    if (request.name == "AttributeBegin") ++depth;
    if (request.name == "AttributeEnd") --depth;
    // The third parameter holds the name of the object, still in its quotes, as do the keys
    // expected below.
    if (request.name == "Attribute") object = request.parameters.at(2);
    // Transform replaces the current matrix instead of multiplying it, so the latest one holds for
    // the polygons that follow and no stack is kept here.
    if (request.name == "Transform") to_world = matrix_of(request);
    if (request.name != "PointsPolygons") continue;
    // The sizes come first, then as many indices as they add up to.
    const std::vector<double> numbers = request.numbers(), points = request.numbers("P");
    // For 3 3 0 1 2 0 2 3 the loop reads 3, then 3, and stops at two sizes and six corners, which
    // make up the eight numbers.
    size_t sizes = 0, corners = 0;
    while (sizes + corners < numbers.size()) corners += static_cast<size_t>(numbers[sizes++]);
    EXPECT_EQ(sizes + corners, numbers.size());
    // Indices count from 0, so the largest one plus one is the number of points; more points would
    // mean that some at the end are unused.
    EXPECT_EQ(*std::max_element(numbers.begin() + sizes, numbers.end()) + 1, points.size() / 3);
    faces[object] += static_cast<int>(sizes);
    for (size_t i = 0; i < points.size(); i += 3) {
      const QdVector p = {static_cast<float>(points[i]), static_cast<float>(points[i + 1]),
                          static_cast<float>(points[i + 2])};
      extend_box(box, transform_position(p, to_world));
    }
  }
  EXPECT_EQ(depth, 0);
  EXPECT_EQ(faces, (std::map<std::string, int>{{"\"3 crates, left\"", 12}, {"\"frame\"", 8}}));
  ASSERT_TRUE(box);
  EXPECT_EQ(box->minimum.x, -4);
  EXPECT_EQ(box->minimum.z, -1);
  EXPECT_EQ(box->maximum.x, 17);
  EXPECT_EQ(box->maximum.z, 5);
}

TEST_F(RibTest, HoldsCameraLightsAndShaders) {
  using namespace qv;
  Camera::Settings &camera = g_scene->active_camera->settings;
  camera.window_distance = 20;
  // A light that is off must be left out without a gap in the numbers of the others.
  g_scene->lights.find("bulb")->settings.enabled = false;
  Surface &surface = *g_scene->surfaces.find("a.b");
  surface.face_opacity = 0.25f;
  surface.shininess = 0;
  surface.phong_metal = 1;

  const std::vector<Request> requests = export_and_read();
  EXPECT_EQ(find(requests, "ScreenWindow").numbers(),
            (std::vector<double>{-0.25, 0.25, -0.25, 0.25}));
  EXPECT_EQ(find(requests, "Format").numbers(), (std::vector<double>{640, 480, 1}));
  // The camera looks from the origin of its own space, so the eye in the world has to land there.
  const QdVector eye = transform_position({0, 0, 30}, matrix_of(find(requests, "ConcatTransform")));
  EXPECT_NEAR(std::hypot(eye.x, eye.y, eye.z), 0, 1e-4f);

  std::string lights;
  for (const Request &request : requests) {
    if (request.name == "LightSource") lights += request.parameters[0] + request.parameters[1];
    if (request.name == "LightSource" && request.parameters[0] == "\"roreruri\"") {
      EXPECT_EQ(request.numbers("from"), (std::vector<double>{0, 20, 0}));
      // The shader takes its angles in radians: these are 30 and 5 degrees.
      EXPECT_NEAR(request.numbers("coneangle").at(0), 0.523599, 1e-6);
      EXPECT_NEAR(request.numbers("conedeltaangle").at(0), 0.0872665, 1e-6);
    }
  }
  EXPECT_EQ(lights, "\"ambientlight\"1\"roreruri\"2\"distantlight\"3");

  // Finds the surface by the opacity set above. The two requests behind it, its colour and its
  // shader, are then read by their position, so their order in the file matters.
  const auto shader = std::ranges::find_if(requests, [](const Request &request) {
    return request.name == "Opacity" && request.numbers().at(0) == 0.25;
  });
  ASSERT_NE(shader, requests.end());
  EXPECT_EQ(shader[1].numbers(), (std::vector<double>{1, 0.6, 0}));
  EXPECT_EQ(shader[2].parameters[0], "\"plastic\"");
  // With phong_metal at 1 the highlight takes the colour of the surface.
  EXPECT_EQ(shader[2].numbers("specularcolor"), (std::vector<double>{1, 0.6, 0}));
  // A shininess of 0 must still come out as a finite roughness.
  EXPECT_EQ(shader[2].numbers("roughness"), std::vector<double>{0});
}

TEST_F(RibTest, KeepsPatches) {
  using namespace qv;
  add_object("quilt");
  auto nurb = std::make_unique<NurbPatch>();
  nurb->u.points = nurb->u.order = nurb->v.points = nurb->v.order = 2;
  nurb->rational = true;
  // Two points of order 2 need 2 + 2 = 4 knots in each direction.
  for (const Code direction : {tok::UKNOTS, tok::VKNOTS}) {
    for (const float knot : {0, 0, 1, 1}) add_nurb_patch_knot(*nurb, direction, knot);
  }
  for (const QvPoint &p : {QvPoint{0, 0, 0, 1}, {2, 0, 0, 1}, {0, 2, 0, 1}, {2, 2, 0, 3}}) {
    add_nurb_patch_point(*nurb, 4, p);
  }
  ASSERT_TRUE(alloc_nurb_patch(std::move(nurb)));
  // The patch moves within its object and the instance moves in the world, so the Transform in the
  // file has to hold both: 7 in z and 1234.5 in x.
  g_scene->current_primitive->matrix = translation({0, 0, 7});
  auto patch = std::make_unique<BicubicPatch>();
  patch->u.basis = {tok::CARDINAL, 0.5f, 0};
  for (int i = 0; i < 16; ++i) {
    add_patch_point(*patch, {static_cast<float>(i % 4), static_cast<float>(i / 4), 0});
  }
  alloc_patch(std::move(patch));
  g_scene->object_being_defined = nullptr;
  place("quilt", "quilt", "world", {1234.5f, 0, 0});

  std::vector<Request> requests = export_and_read();
  const Request &nu_patch = find(requests, "NuPatch");
  // For u and then for v: the number of points, the order, the four knots, and the range from 0 to
  // 1.
  EXPECT_EQ(nu_patch.numbers(),
            (std::vector<double>{2, 2, 0, 0, 1, 1, 0, 1, 2, 2, 0, 0, 1, 1, 0, 1}));
  // Points are written multiplied by their weight: (2, 2, 0) with weight 3 becomes 6 6 0 3.
  EXPECT_EQ(nu_patch.numbers("Pw"),
            (std::vector<double>{0, 0, 0, 1, 2, 0, 0, 1, 0, 2, 0, 1, 6, 6, 0, 3}));
  // Walks back from the patch to the nearest Transform before it and returns where that puts the
  // origin. It relies on one being there.
  const auto place_of = [&](const Request &patch) {
    const Request *request = &patch;
    while (request->name != "Transform") --request;
    return transform_position({0, 0, 0}, matrix_of(*request));
  };
  EXPECT_EQ(place_of(nu_patch).x, 1234.5f);
  EXPECT_EQ(place_of(nu_patch).z, 7);
  const Request &mesh = find(requests, "PatchMesh");
  EXPECT_EQ(mesh.numbers("P").size(), 48u);
  EXPECT_EQ(place_of(mesh).z, 0);
  const std::vector<double> basis = find(requests, "Basis").numbers();
  // The first row of a cardinal basis of tension t is -t, 2 - t, t - 2, t, here with t = 0.5.
  EXPECT_EQ(std::vector(basis.begin(), basis.begin() + 4), (std::vector{-0.5, 1.5, -1.5, 0.5}));

  // Under a texture projection they become polygons.
  find_instance("quilt")->projection = std::make_unique<TextureProjection>();
  for (const Request &request : export_and_read()) EXPECT_NE(request.name, "PatchMesh");
}

// Meshes keep the space of their object, but a projection may lie in that of the world.
TEST_F(RibTest, ProjectsTexturesInTheWorld) {
  using namespace qv;
  auto projection = std::make_unique<TextureProjection>();
  projection->model = tok::ORTHOGRAPHIC;
  projection->coord_system = tok::WORLD;
  projection->enabled = true;
  projection->upoint = {16, 0, 0};
  projection->vpoint = {0, 16, 0};
  // The fields were filled in directly, so the axes still have to be worked out from them before
  // the projection is used.
  ASSERT_EQ(find_projection_axes(*projection), ProjectionAxes::good);
  find_instance("frame")->projection = std::move(projection);
  find_instance("frame")->matrix = translation({8, 4, 5});
  ASSERT_EQ(run(qk_rib, "s.rib", {{"output_texture_data", number(1)}}), 0);
  std::vector<double> s;
  for (const Request &request : read_rib(text_of("s.rib"))) {
    if (request.name != "PointsPolygons") continue;
    const std::vector<double> st = request.numbers("st");
    // The numbers come in pairs of s and t, and the first of each pair is kept.
    for (size_t i = 0; i < st.size(); i += 2) s.push_back(st[i]);
  }
  ASSERT_FALSE(s.empty());
  // An s of 0.75 along an axis of length 16 is x = 12 in the world. The frame is moved by 8, so
  // the same corner has x = 4 in its own space, which would give only 0.25.
  EXPECT_EQ(*std::ranges::max_element(s), 0.75);
}

// An object may have normals and colours on some of its polygons only.
TEST_F(RibTest, LeavesNoValueMissing) {
  using namespace qv;
  add_object("flag");
  set_object_surface(*g_scene->surfaces.find("a.b"));
  Mesh coloured = make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{1, 2, 3}});
  // Added while it has neither normals nor colours; the second triangle gets both.
  add_primitive<IndexedPolygons>(coloured);
  coloured[kColours].data = {{0, 1, 0}, {0, 1, 0}, {0, 1, 0}};
  coloured[kColours].shared = true;
  coloured[kNormals].data = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
  coloured[kNormals].shared = true;
  add_primitive<IndexedPolygons>(std::move(coloured)).matrix = translation({5, 0, 0});
  g_scene->object_being_defined = nullptr;
  place("flag", "flag", "world", {0, 0, 0});

  const std::vector<Request> requests = export_and_read();
  const auto flag = std::ranges::find_if(requests, [](const Request &request) {
    return request.name == "Attribute" && request.parameters.at(2) == "\"flag\"";
  });
  // Searching from the attribute of the flag passes over the polygons of objects written before
  // it.
  const Request &polygons =
      *std::ranges::find(flag, requests.end(), "PointsPolygons", &Request::name);
  const std::vector<double> points = polygons.numbers("P"), normals = polygons.numbers("N"),
                            colours = polygons.numbers("Cs");
  // Both triangles are in one request: 2 triangles of 3 corners with 3 numbers each. Normals and
  // colours have to match that count, so the bare triangle needs values of its own.
  ASSERT_EQ(points.size(), 18u);
  ASSERT_EQ(normals.size(), 18u);
  ASSERT_EQ(colours.size(), 18u);
  for (size_t i = 0; i < 18; i += 3) {
    // The bare triangle runs counterclockwise about z, so its computed normal is the same as the
    // one given to the other.
    EXPECT_EQ(normals[i + 2], 1);
    EXPECT_EQ(colours[i], points[i] < 4 ? 1 : 0);  // orange, like the surface, and green
  }
}
