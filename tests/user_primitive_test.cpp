/*
 * Tests a primitive whose polygons come from the host program, one request at a time. Host plays
 * that program: the library calls its callback with a request, whose code selects the answer and
 * whose first user word leads back to the Host. A cycle starts with INIT, goes on with polygons
 * and their vertices until the host says that there are no more, and ends with SHUTDOWN. Tests
 * fill in polygons and statuses beforehand, run the primitive by capturing, rendering or asking
 * for bounds, and compare the result, the reports and the log of codes.
 */
#include "geometry/user_primitive.h"

#include <cfloat>

#include "geometry/convert.h"
#include "geometry/mesh.h"
#include "geometry/sphere.h"
#include "primitive_checks.h"
#include "recording_method.h"
#include "render/render.h"

namespace {

struct Vertex {
  QdVector position = {};
  // Bits for the values that count. The host hands out pointers to the others too, so the library
  // has to go by these bits.
  uint16_t present = 0;
  QdVector normal = {}, tangent = {};
  QdColor colour = {};
  float uv[2] = {};
  uint16_t status = QV_UDP_OK;
};

/// A host with fixed answers. Its address travels in the first user word.
struct Host {
  struct Polygon {
    std::vector<Vertex> vertices;
    const char *surface = nullptr;
    uint16_t status = QV_UDP_OK;
  };

  std::vector<Polygon> polygons;
  std::map<int, int> status;  ///< of other requests
  uint16_t box_present = 0;
  QdVector box[2] = {};
  uint16_t processing = 0;
  float angle = 0, tolerance = 0.01f;
  // Run inside the callback, so they may change the request, call the primitive again or throw.
  std::function<void(QvUdpRequest &)> on_processed, on_polygon;

  std::string log;  ///< the codes of all requests, vertices left out
  size_t polygon = 0, vertex = 0;
  bool in_hole = false;

  void answer(QvUdpRequest &request) {
    if (request.code != QV_UDP_VERTEX) log += static_cast<char>('0' + request.code);
    request.status = static_cast<uint16_t>(status[request.code]);
    switch (request.code) {
      case QV_UDP_INIT:
        // Rewinds both positions, so that a new cycle starts again with the first polygon.
        polygon = vertex = 0;
        break;
      case QV_UDP_PROCESSING:
        request.processing = processing;
        request.angle = angle;
        request.vertex_tolerance = request.normal_tolerance = tolerance;
        break;
      case QV_UDP_PROCESSED:
        if (on_processed) on_processed(request);
        break;
      case QV_UDP_BOX:
        request.present = box_present;
        request.box_minimum = &box[0];
        request.box_maximum = &box[1];
        break;
      case QV_UDP_POLYGON:
        // Comes before the test for the end, so the hook also runs for the request that is
        // answered with NO_MORE.
        if (on_polygon) on_polygon(request);
        if (polygon == polygons.size()) {
          request.status = QV_UDP_NO_MORE;
          break;
        }
        request.status = polygons[polygon].status;
        request.surface_name = polygons[polygon].surface;
        if (request.surface_name) request.present = QV_UDP_HAS_SURFACE;
        vertex = 0;
        // The position is already one ahead while the corners are asked for, hence the polygon - 1
        // below.
        ++polygon;
        break;
      case QV_UDP_VERTEX: {
        const auto &vertices = polygons[polygon - 1].vertices;
        if (vertex == vertices.size()) {
          request.status = QV_UDP_NO_MORE;
          break;
        }
        const Vertex &v = vertices[vertex++];
        request.vertex = &v.position;
        request.normal = &v.normal;
        request.tangent_u = request.tangent_v = &v.tangent;
        request.colour = &v.colour;
        request.texture = v.uv;
        request.present = v.present;
        request.status = v.status;
        break;
      }
    }
  }

  static void callback(QvUdpRequest *request) {
    reinterpret_cast<Host *>(request->user1)->answer(*request);
  }
};

Host::Polygon polygon(std::initializer_list<QdVector> points, const char *surface = nullptr) {
  Host::Polygon out = {{}, surface};
  for (const QdVector &p : points) out.vertices.push_back({p});
  return out;
}

class UserPrimitiveTest : public PassTest {
 protected:
  UserPrimitiveTest() {
    object_ = add_object("generated");
    primitive_ = &add_primitive<UserPrimitive>(
        UserPrimitiveData{Host::callback, reinterpret_cast<intptr_t>(&host_), 0});
  }
  // Removing the primitive sends a last request to the host, so it has to happen while host_ still
  // exists; members are destroyed after this body. A test that has removed the primitive itself
  // sets the pointer to null.
  ~UserPrimitiveTest() override {
    if (primitive_) object_->primitives.clear();
  }

  void make_cube() {
    for (const float z : {0, 1}) {
      host_.polygons.push_back(polygon({{0, 0, z}, {1, 0, z}, {1, 1, z}, {0, 1, z}}));
    }
    // Both squares were made to face up. Turning the lower one round lets it face down, so that
    // the six faces point outwards, which the volume tests depend on.
    std::reverse(host_.polygons[0].vertices.begin(), host_.polygons[0].vertices.end());
    for (const auto &[a, b] : {std::pair<QdVector, QdVector>{{0, 0, 0}, {1, 0, 0}},
                               {{1, 0, 0}, {1, 1, 0}},
                               {{1, 1, 0}, {0, 1, 0}},
                               {{0, 1, 0}, {0, 0, 0}}}) {
      host_.polygons.push_back(polygon({a, b, b + QdVector{0, 0, 1}, a + QdVector{0, 0, 1}}));
    }
  }

  Host host_;
  Object *object_;
  UserPrimitive *primitive_;
};

}  // namespace

TEST_F(UserPrimitiveTest, DeliversWhatTheHostGenerates) {
  make_cube();
  // Ends the cycle with the sixth polygon, so the log has six requests for polygons and no seventh
  // to hear NO_MORE.
  host_.polygons.back().status = QV_UDP_LAST_POLYGON;
  EXPECT_NEAR(closed_volume(capture(*primitive_)), 1, 1e-6);
  EXPECT_EQ(host_.log,
            "031"
            "06666661");
  EXPECT_EQ(reports(), "");

  object_->primitives.clear();
  primitive_ = nullptr;
  EXPECT_EQ(host_.log.back(), '2');
}

TEST_F(UserPrimitiveTest, IsRendered) {
  Qv_Surface("red", CMDEND);
  Qv_Surface("blue", CMDEND);
  make_cube();
  host_.polygons.erase(host_.polygons.begin());
  // The lower square is gone, so number 1 is the side at y = 0. A face without a surface and one
  // with kInheritedSurface both take the blue of the instance.
  host_.polygons[1].surface = "red";
  host_.polygons[2].surface = kInheritedSurface;
  Instance &instance = *add_instance("generated", "one");
  instance.surface = lookup_surface("blue");
  instance.matrix.m[3][0] = instance.matrix.m[3][1] = -0.5f;
  attach_child(tok::INSTANCE, "world", "one");
  render_world();
  std::string surfaces;
  for (const SeenPolygon &polygon : g_host.polygons) surfaces += polygon.surface + " ";
  EXPECT_EQ(surfaces, "blue red blue blue blue ");
  EXPECT_EQ(reports(), "");
}

TEST_F(UserPrimitiveTest, ValuesHoldForTheCornersAfterThem) {
  Host::Polygon p;
  for (int i = 0; i < 7; ++i) p.vertices.push_back({{float(i), float(i * i), 0}});
  p.vertices[2].present = QV_UDP_HAS_NORMAL_TO_NORMALISE;
  p.vertices[2].normal = {0, 5, 0};
  p.vertices[5].present = QV_UDP_HAS_NORMAL | QV_UDP_HAS_COLOUR;
  p.vertices[5].normal = {0, 0, 1};
  p.vertices[5].colour = {0, 1, 0};
  p.vertices[0].present = QV_UDP_HAS_TANGENT_U | QV_UDP_HAS_TANGENT_V | QV_UDP_HAS_TEXTURE;
  p.vertices[0].tangent = {1, 0, 0};
  host_.polygons = {p};
  const Polygons out = capture(*primitive_);
  ASSERT_EQ(out.size(), 1u);
  ASSERT_EQ(out[0].normals.size(), 7u);
  // The first normal given, at corner 2, also serves the corners before it. It is brought from
  // length 5 to 1 and holds until corner 5 gives another.
  EXPECT_EQ(out[0].normals[0].y, 1);
  EXPECT_EQ(out[0].normals[4].y, 1);
  EXPECT_EQ(out[0].normals[6].z, 1);
  // A colour is not carried back like that: corner 4 does not have the green that starts at corner
  // 5.
  EXPECT_EQ(out[0].colours[4].r, 1);
  EXPECT_EQ(out[0].colours[6].r, 0);
  EXPECT_EQ(out[0].tangents_v[6].x, 1);
  EXPECT_EQ(out[0].texcoords.size(), 7u);
}

TEST_F(UserPrimitiveTest, HolesFollowTheirOutline) {
  Host::Polygon p =
      polygon({{0, 0, 0}, {9, 0, 0}, {9, 9, 0}, {0, 9, 0}, {1, 1, 0}, {1, 2, 0}, {2, 1, 0}});
  p.vertices[3].status = QV_UDP_LAST_OF_CONTOUR;
  p.vertices[6].status = QV_UDP_LAST_VERTEX;
  host_.polygons = {p, polygon({{0, 0, 1}, {1, 0, 1}, {0, 1, 1}})};
  const Polygons out = capture(*primitive_);
  ASSERT_EQ(out.size(), 3u);
  EXPECT_EQ(out[0].vertices.size(), 4u);
  EXPECT_EQ(out[1].vertices.size(), 3u);
  // The hole runs the other way round and by itself would have the normal -1 along z. It gets that
  // of its outline.
  EXPECT_EQ(out[1].plane_normal.z, 1);
  EXPECT_FALSE(out[2].has_plane_normal);
  EXPECT_EQ(host_.log,
            "031"
            "06661");
  // The hole is joined to its outline by an edge used twice, which makes a ring of 7 + 2 corners
  // and so 9 - 2 = 7 triangles. The last 1 is the polygon that follows.
  EXPECT_EQ(convert_to_mesh(*primitive_)->num_polygons(), 7 + 2 - 2 + 1);
}

TEST_F(UserPrimitiveTest, IsStoredAsAMesh) {
  make_cube();
  Qv_Surface("red", CMDEND);
  host_.polygons[3].surface = "red";
  host_.polygons[4].surface = kInheritedSurface;
  host_.polygons[5].vertices[0].present = QV_UDP_HAS_COLOUR;
  const auto bytes = written(path("mesh"), [&](BdfWriter &file) { primitive_->write(file); });
  ASSERT_TRUE(read_primitive(bytes));
  auto &mesh = static_cast<IndexedPolygons &>(*object_->primitives.back());
  ASSERT_EQ(mesh.kind, tok::INDEXEDPOLYGONS);
  EXPECT_NEAR(closed_volume(capture(mesh)), 1, 1e-6);
  EXPECT_EQ(mesh.mesh[kVertices].data.size(), 8u);
  EXPECT_EQ(mesh.bounding_box->maximum.z, 1);
  ASSERT_EQ(mesh.mesh.surfaces.size(), 6u);
  EXPECT_FALSE(mesh.mesh.surfaces[0]);
  EXPECT_EQ(mesh.mesh.surfaces[3]->name, "red");
  EXPECT_EQ(mesh.mesh.surfaces[4]->name, kInheritedSurface);
  // Only the polygon that the host has coloured keeps a colour.
  const auto &colours = mesh.mesh.indices(kColours);
  EXPECT_EQ(std::ranges::count(colours, kNoValue), 5 * 4);
}

TEST_F(UserPrimitiveTest, BoundsComeFromTheHostOrHisPolygons) {
  make_cube();
  // With false the polygons are not generated, so there is a box only if the host names one.
  EXPECT_FALSE(primitive_->bounds(false));
  EXPECT_EQ(primitive_->bounds(true)->maximum.z, 1);
  host_.box_present = QV_UDP_HAS_BOX;
  host_.box[0] = {-2, -2, -2};
  host_.box[1] = {3, 3, 3};
  EXPECT_EQ(primitive_->bounds(false)->minimum.x, -2);
  host_.box[1].y = FLT_MAX;
  host_.log.clear();
  // FLT_MAX in the host's box means no bounds. The polygons are not consulted even though true
  // would allow it: the log has no 6.
  EXPECT_FALSE(primitive_->bounds(true));
  EXPECT_EQ(host_.log, "051");
  EXPECT_EQ(reports(), "");
}

TEST_F(UserPrimitiveTest, FindsThePlaneOfASurface) {
  make_cube();
  Surface red("red"), blue("blue");
  host_.polygons[2].surface = "red";
  host_.polygons[4].surface = "green";
  bool others = true;
  const auto plane = query_user_primitive(*primitive_, red, others);
  ASSERT_TRUE(plane);
  EXPECT_EQ(plane->normal.y, -1);
  EXPECT_FALSE(others);
  EXPECT_FALSE(query_user_primitive(*primitive_, blue, others));
  EXPECT_FALSE(others) << "the first polygon inherits its surface";
  host_.polygons[0].surface = "green";
  EXPECT_FALSE(query_user_primitive(*primitive_, blue, others));
  // Turns true once the first polygon names green, which is not the surface asked for.
  EXPECT_TRUE(others);
}

TEST_F(UserPrimitiveTest, HostsGetTheirPolygonsProcessed) {
  CapturingSink nowhere({});
  make_cube();
  host_.processing = QV_UDP_WELD_VERTICES | QV_UDP_SMOOTH_NORMALS | QV_UDP_WELD_NORMALS;
  host_.angle = 180;
  QdInt *kept = nullptr;
  std::vector<QdVector> normals;
  host_.on_processed = [&](QvUdpRequest &request) {
    EXPECT_EQ(request.polygon_sizes[5], 4);
    normals.clear();
    for (int i = 0; i < 24; ++i) {
      normals.push_back(request.normals[request.normal_indices[i] - 1]);
      const QdVector corner = request.vertices[request.vertex_indices[i] - 1];
      // Smoothing gives a corner the mean direction of three faces, whose product with the offset
      // from the centre is 3 * 0.5 / sqrt(3) = 0.87. The normal of a single face would give 0.5
      // and fail.
      EXPECT_GT(dot(normals.back(), corner - QdVector{0.5f, 0.5f, 0.5f}), 0.8f);
    }
    // Leaving null in the request makes the array the host's own, which is released below with
    // Qv_Free_Memory().
    kept = std::exchange(request.vertex_indices, nullptr);
  };
  primitive_->render(nowhere);
  ASSERT_EQ(normals.size(), 24u);
  EXPECT_EQ(*std::max_element(kept, kept + 24), 8);
  Qv_Free_Memory(kept);
  EXPECT_EQ(reports(), "");

  // 180 was accepted and 200 is not. The cycle is shut down before a polygon is asked for.
  host_.angle = 200;
  host_.log.clear();
  primitive_->render(nowhere);
  EXPECT_EQ(reports(), "ERR_UDP_VTXTHRS");
  EXPECT_EQ(host_.log, "031") << "it is not drawn";
  host_.processing = 0x100;
  primitive_->render(nowhere);
  host_.processing = QV_UDP_WELD_VERTICES;
  host_.status[QV_UDP_PROCESSED] = 1;
  host_.on_processed = nullptr;
  primitive_->render(nowhere);
  EXPECT_EQ(reports(), "ERR_UDP_PROC_BADMSK ERR_UDP_PROC_RESULT");
}

TEST_F(UserPrimitiveTest, HostileAnswersEndInReports) {
  const Host::Polygon good = polygon({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
  // Puts a sound polygon ahead of the spoilt one, so a count of 1 shows that what came before the
  // error is still drawn.
  const auto with = [&](uint16_t polygon_status, uint16_t vertex_status, float x = 0) {
    Host::Polygon p = good;
    p.status = polygon_status;
    p.vertices[1].status = vertex_status;
    p.vertices[1].position.x = x;
    return std::vector<Host::Polygon>{good, p};
  };
  const struct {
    const char *reported;
    std::vector<Host::Polygon> polygons;
    // For an unknown surface this is 1 as well: the polygon is drawn in spite of the report.
    size_t drawn;
  } cases[] = {
      {"ERR_UDP_NO_POLYS", {}, 0},
      {"ERR_UDP_BAD_POLY", with(QV_UDP_FAILED, 0), 1},
      {"ERR_UDP_BAD_STATUS", with(99, 0), 1},
      {"ERR_UDP_BAD_VTX", with(0, QV_UDP_FAILED), 1},
      {"ERR_UDP_BAD_VTX", with(0, 0, NAN), 1},
      {"ERR_UDP_BAD_STATUS_VTX", with(0, 77), 1},
      {"ERR_UDP_2FEW_VERT", {good, polygon({{0, 0, 0}})}, 1},
      {"ERR_UDP_2FEW_VERT", {good, polygon({})}, 1},
      {"ERR_UDP_NO_SURF", {polygon({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, "none")}, 1},
      {"ERR_UDP_BAD_VTX", {{std::vector<Vertex>(70000)}}, 0},
  };
  for (const auto &c : cases) {
    host_.polygons = c.polygons;
    host_.log.clear();
    EXPECT_EQ(capture(*primitive_).size(), c.drawn);
    EXPECT_EQ(reports(), c.reported);
    EXPECT_EQ(host_.log.back(), '1') << "the cycle is shut down";
  }

  host_.polygons = {good};
  host_.status[QV_UDP_INIT] = 1;
  EXPECT_TRUE(capture(*primitive_).empty());
  host_.status[QV_UDP_INIT] = 0;
  host_.status[QV_UDP_SHUTDOWN] = 1;
  EXPECT_FALSE(primitive_->bounds(true));
  EXPECT_EQ(reports(), "ERR_UDP_INIT ERR_UDP_SHUTDOWN");
  host_.status[QV_UDP_SHUTDOWN] = 0;

  // One that asks for its own box while it delivers, and one that leaves by an exception.
  host_.on_polygon = [&](QvUdpRequest &) { EXPECT_FALSE(primitive_->bounds(true)); };
  EXPECT_EQ(capture(*primitive_).size(), 1u);
  // Two reports, since the hook runs for the polygon and again for the request that finds no more.
  // The outer cycle is not disturbed and delivers its polygon.
  EXPECT_EQ(reports(), "ERR_UDP_INIT ERR_UDP_INIT");
  host_.on_polygon = [](QvUdpRequest &) { throw FatalReport{"host"}; };
  EXPECT_THROW(capture(*primitive_), FatalReport);
  host_.on_polygon = nullptr;
  // The exception must have ended its cycle, or this one would be refused like the nested one
  // above.
  EXPECT_EQ(capture(*primitive_).size(), 1u);
  EXPECT_EQ(reports(), "");
}

TEST_F(UserPrimitiveTest, IsDefinedAndInquired) {
  // The callback is a plain function pointer, so its lambda cannot capture and needs a static
  // string.
  static std::string asked;
  asked.clear();
  const QvUdpCallback callback = [](QvUdpRequest *request) {
    asked += std::to_string(request->user1 + request->user2) + " ";
    if (request->code == QV_UDP_POLYGON) request->status = QV_UDP_NO_MORE;
  };
  g_scene->object_being_defined = nullptr;
  const QdInt one = -1, two = 20;
  Qv_Object_Define("commanded", CMDEND);
  Qv_Primitive(qk_userdefined, callback, &one, &two, CMDSEP, CMDEND);
  EXPECT_EQ(reports(), "ERR_CMDEND_EXPECTED");
  Qv_Primitive(qk_userdefined, callback, &one, &two, CMDEND);
  Qv_Object_End(CMDEND);
  asked.clear();
  QdToken kind = nullptr;
  QdVector minimum, maximum;
  Qv_Inquire_Primitive(qk_object, "commanded", 0, &kind, qk_boundingbox, &minimum, &maximum,
                       CMDEND);
  EXPECT_EQ(kind, qk_userdefined);
  EXPECT_EQ(minimum.x, -FLT_MAX);
  // Four requests for one inquiry, each with both user words: -1 + 20 = 19.
  EXPECT_EQ(asked, "19 19 19 19 ");
  EXPECT_EQ(reports(), "");
}
