// A scene that every exporter has to bring across: a hierarchy, two surfaces on one object, a mesh
// with a hole, lights of three kinds, and names with blanks, digits and signs.
#pragma once

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "geometry/box.h"
#include "meshes.h"
#include "scene/scene.h"
#include "scene/walk.h"
#include "support.h"

/// In world space the crate goes from (9, -1, -1) to (17, 1, 1): a box of side 2 in "a.b" and
/// beside it one in "a_b". The frame lies in the plane z = 5, from (-4, -4) to (4, 4), around a
/// hole from
/// (-1, -1) to (1, 1). The eye is at (0, 0, 30).
class ExportTest : public LibraryTest {
 protected:
  ExportTest() {
    add_surface("a.b", {1, 0.6f, 0, 1});
    add_surface("a_b", {0, 0, 1, 1});
    add_surface("unused", {1, 1, 1, 1});
    add_crate();
    add_frame();
    place("crate", "3 crates, left", "shelf", {0, 0, 0});
    place("frame", "frame", "world", {0, 0, 5});
    add_lights();
    const QdVector eye = {0, 0, 30}, target = {0, 0, 0}, up = {0, 1, 0};
    Qv_Camera("view 1", qk_active, CMDSEP, qk_lookfrom, &eye, CMDSEP, qk_lookat, &target, CMDSEP,
              qk_lookup, &up, CMDEND);
    EXPECT_EQ(reports(), "");
  }

  /// Exports to a file of the test's folder and answers the status.
  QdInt run(QdToken format, const std::string &file_name,
            const std::vector<std::pair<const char *, const void *>> &options = {}) {
    const std::string file = path(file_name);
    std::vector<const char *> names = {"filename"};
    std::vector<const void *> values = {file.c_str()};
    for (const auto &[name, value] : options) {
      names.push_back(name);
      values.push_back(value);
    }
    names.push_back(nullptr);
    QdInt status = -1;
    Qv_Export(&status, format, qk_params, names.data(), values.data(), CMDEND);
    return status;
  }
  static const void *number(intptr_t value) { return reinterpret_cast<const void *>(value); }

  std::string text_of(const std::string &file_name) const {
    std::ifstream file(path(file_name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  /// What a command prints, with its exit code behind it when that is not 0. {} in the command
  /// stands for the test's folder.
  std::string output_of(std::string command) const {
    for (size_t at; (at = command.find("{}")) != std::string::npos;) {
      command.replace(at, 2, folder());
    }
    FILE *const pipe = popen(("exec 2>&1\n" + command).c_str(), "r");
    std::string output;
    char block[4096];
    while (const size_t count = std::fread(block, 1, sizeof block, pipe)) {
      output.append(block, count);
    }
    if (const int code = pclose(pipe)) output += "\nexit " + std::to_string(WEXITSTATUS(code));
    return output;
  }

  static void place(const char *object, const char *name, const char *parent, QdVector to) {
    qv::Instance &instance = *qv::add_instance(object, name);
    instance.matrix = translation(to);
    qv::attach_child(qv::tok::INSTANCE, parent, name);
  }

  static QdMatrix translation(const QdVector &to) {
    QdMatrix matrix = qv::kIdentity;
    matrix.m[3][0] = to.x;
    matrix.m[3][1] = to.y;
    matrix.m[3][2] = to.z;
    return matrix;
  }

 private:
  static void add_surface(const char *name, const QvRgba &colour) {
    qv::g_scene->surfaces.add(name).colour = colour;
  }

  static void add_crate() {
    using namespace qv;
    add_object("crate");
    set_object_surface(*g_scene->surfaces.find("a.b"));
    add_mesh(cube_around_origin());
    set_object_surface(*g_scene->surfaces.find("a_b"));
    add_mesh(cube_around_origin()).matrix = translation({6, 0, 0});
    g_scene->object_being_defined = nullptr;
    create_null_instance("shelf")->matrix = translation({10, 0, 0});
    attach_child(tok::INSTANCE, "world", "shelf");
  }

  static qv::Mesh cube_around_origin() {
    using namespace qv;
    Mesh cube = make_cube();
    for (QdVector &v : cube[kVertices].data) v = v * 2.0f - QdVector{1, 1, 1};
    return cube;
  }

  static qv::Primitive &add_mesh(qv::Mesh mesh) {
    auto &primitive = qv::add_primitive<qv::IndexedPolygons>(std::move(mesh));
    primitive.bounding_box = qv::vertex_bounds(primitive.mesh);
    return primitive;
  }

  static void add_frame() {
    using namespace qv;
    add_object("frame");
    add_mesh(make_mesh({{-4, -4, 0},
                        {4, -4, 0},
                        {4, 4, 0},
                        {-4, 4, 0},
                        {-1, -1, 0},
                        {-1, 1, 0},
                        {1, 1, 0},
                        {1, -1, 0}},
                       {{1, 2, 3, 4, kHoleMarker, 5, 6, 7, 8}}));
    g_scene->object_being_defined = nullptr;
  }

  static void add_lights() {
    const QdVector from = {0, 20, 0}, at = {0, 0, 0}, direction = {0, 0, 1};
    const QdFloat cutoff = 30, delta = 5;
    Qv_Light("bulb", qk_model, qk_point, CMDSEP, qk_shinefrom, &from, CMDEND);
    Qv_Light("spot 2", qk_model, qk_spot, CMDSEP, qk_shinefrom, &from, CMDSEP, qk_shineat, &at,
             CMDSEP, qk_cutoff, &cutoff, CMDSEP, qk_delta, &delta, CMDEND);
    Qv_Light("sun", qk_model, qk_direction, CMDSEP, qk_shinefrom, &direction, CMDEND);
  }
};
