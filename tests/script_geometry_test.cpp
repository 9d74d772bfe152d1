// Objects that scripts define.
#include <cmath>
#include <fstream>
#include <functional>

#include "bdf_scene.h"
#include "geometry/gencyl.h"
#include "geometry/mesh.h"
#include "geometry/revolve.h"
#include "scene/bdf.h"
#include "support.h"

using namespace qv;

namespace {

// Runs script text that defines objects, then examines the primitives in g_scene or the bytes of a
// written file. Most tests reuse the object name "shapes", which works because define removes the
// previous object first.
class ScriptGeometryTest : public LibraryTest {
 protected:
  // Lets scripts in the test's folder be read by their bare names, such as "part.scr".
  ScriptGeometryTest() { Qv_Set_Environment("QX_SEARCHPATH_SCRIPTS", folder().c_str()); }

  // Answers the status unmasked; callers that compare it look at the low byte only.
  int run(const std::string &commands) {
    return Qv_Script_Command(qk_execute, commands.c_str(), CMDEND);
  }
  /// Defines "shapes" anew and answers its primitives.
  const std::vector<std::unique_ptr<Primitive>> &define(const std::string &body) {
    // Defining a name that is still taken is fatal, as the end of WhatIsOutOfRangeIsReported
    // shows, so the old object has to go first.
    if (Object *old = g_scene->objects.find("shapes")) delete_object(*old);
    run("define object shapes { " + body + " }");
    // Static, because a reference to it is answered when the definition left no object. A
    // reference to an object's own primitives ends with that object, so it must not be used after
    // the next define.
    static const std::vector<std::unique_ptr<Primitive>> kNone;
    const Object *object = g_scene->objects.find("shapes");
    return object ? object->primitives : kNone;
  }
  // Answers the label of the fatal report that the body causes, or an empty string when it causes
  // none. A fatal error must not leave a half-built object behind, and the reports are taken so
  // that they do not show up in a later check.
  std::string fatal(const std::string &body) {
    try {
      define(body);
    } catch (const FatalReport &report) {
      EXPECT_FALSE(g_scene->objects.find("shapes"));
      take_reports();
      return report.label;
    }
    return "";
  }
  std::vector<unsigned char> object_bytes() {
    const QdInt mask = kBdfObjects;
    // Starts at a value other than 0, so a call that never sets the status fails the check below.
    QdInt status = -1;
    // The mask restricts the file to objects, and confirmation of overwriting is off because a
    // test writes the same file several times.
    Qv_BDF_Write(path("objects.bdf").c_str(), &status, qk_selectmask, &mask, CMDSEP, qk_confirm,
                 qk_overwrites, qk_enabled, qk_off, CMDEND);
    EXPECT_EQ(status, 0);
    return file_bytes(path("objects.bdf"));
  }
};

template <class T>
const T *at(const T &value) {
  // The address of a temporary is good until the end of the full expression, so at(7) may be used
  // within a command's argument list but not be kept.
  return &value;
}

// Builds each object twice, from script text and through host calls, and compares the written
// bytes, so any parameter stored differently shows up without being checked by name.
TEST_F(ScriptGeometryTest, HostsAndScriptsMakeTheSameObjects) {
  const QdVector corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  std::vector<QdVector> net;
  std::string net_text;
  for (int i = 0; i < 16; ++i) {
    // A net of 4 by 4 points, as numbers for the host and as text for the script. For i = 6 both
    // get the point 2 1 0; the comma is left out after the last point.
    net.push_back({float(i % 4), float(i / 4), float(i % 3)});
    net_text += std::to_string(i % 4) + " " + std::to_string(i / 4) + " " + std::to_string(i % 3) +
                (i < 15 ? "," : "");
  }
  // Four control points in a direction with order 4 need 4 + 4 = 8 knots.
  const float knots[] = {0, 0, 0, 0, 1, 1, 1, 1};
  struct Case {
    std::string script;
    std::function<void()> host;
  };
  const Case cases[] = {
      {"sphere(); cylinder(); cone(); disc(); box(); prism(); rectangle(); superquadric();",
       [] {
         for (const QdToken kind : {qk_sphere, qk_cylinder, qk_cone, qk_disc, qk_box, qk_prism,
                                    qk_rectangle, qk_superquadric}) {
           Qv_Primitive(kind, CMDEND);
         }
       }},
      {"sphere(centervertex = (1, 2, 3), radius = .5, closed = on, usubdiv = 7, vsubdiv = 8.9,"
       "angle = 90);",
       [] {
         // The script's vsubdiv of 8.9 has to equal the host's 8, so fractions of whole-number
         // parameters are cut off and not rounded.
         Qv_Primitive(qk_sphere, qk_centervertex, at(QdVector{1, 2, 3}), CMDSEP, qk_radius, at(.5f),
                      CMDSEP, qk_closed, qk_enabled, qk_on, CMDSEP, qk_usubdiv, at(7), CMDSEP,
                      qk_vsubdiv, at(8), CMDSEP, qk_angle, at(90.f), CMDEND);
       }},
      {"cylinder(baseradius = 3, , apexradius = 2, length = -4, capped = on, upaxis = xaxis,"
       "basevertex = (1, 0, 0), subdiv = 5); cone(baseradius = 2, apexradius = 1);",
       [] {
         // The script has an empty place between two commas after baseradius, which must make no
         // difference.
         Qv_Primitive(qk_cylinder, qk_baseradius, at(3.f), CMDSEP, qk_apexradius, at(2.f), CMDSEP,
                      qk_length, at(-4.f), CMDSEP, qk_capped, qk_enabled, qk_on, CMDSEP, qk_upaxis,
                      qk_xaxis, CMDSEP, qk_basevertex, at(QdVector{1, 0, 0}), CMDSEP, qk_subdiv,
                      at(5), CMDEND);
         // The script also gives this cone an apexradius of 1. The host does not, and equal bytes
         // show that the value has no effect on a cone.
         Qv_Primitive(qk_cone, qk_baseradius, at(2.f), CMDEND);
       }},
      {"box(width = 2, height = 3, length = 4, faceselect = 5);"
       "disc(innerradius = .5, outerradius = 2, twist = on);"
       "rectangle(width = 2, length = 3, offset = 1, upaxis = zaxis, reverse = on);",
       [] {
         Qv_Primitive(qk_box, qk_width, at(2.f), CMDSEP, qk_height, at(3.f), CMDSEP, qk_length,
                      at(4.f), CMDSEP, qk_faceselect, at(5), CMDEND);
         Qv_Primitive(qk_disc, qk_innerradius, at(.5f), CMDSEP, qk_outerradius, at(2.f), CMDSEP,
                      qk_twist, qk_enabled, qk_on, CMDEND);
         Qv_Primitive(qk_rectangle, qk_width, at(2.f), CMDSEP, qk_length, at(3.f), CMDSEP,
                      qk_offset, at(1.f), CMDSEP, qk_upaxis, qk_zaxis, CMDSEP, qk_reverse,
                      qk_enabled, qk_on, CMDEND);
       }},
      {"polygon(vertex = (0, 0, 0), vertex = (1, 0, 0), vertex = (0, 1, 0));",
       [&] {
         Qv_Primitive(qk_polygon, qk_numvertices, at(3), CMDSEP, qk_vertex, corners, CMDEND);
       }},
      {"polygon 0 0 0 vertex 1 0 0 0 1 0 end",
       [&] {
         // The form without brackets, with the word vertex before only the second point, must give
         // the same polygon as the bracketed one.
         Qv_Primitive(qk_polygon, qk_numvertices, at(3), CMDSEP, qk_vertex, corners, CMDEND);
       }},
      {"patch(vbasis(type = beta, tension = 2), usubdiv = 3, vertices = (" + net_text + "));",
       [&] {
         // The script names neither the size of the net nor a ubasis; the host spells out the 4 by
         // 4 points and the bezier basis that have to result.
         Qv_Primitive(qk_patch, qk_numuctrlpnts, at(4), CMDSEP, qk_numvctrlpnts, at(4), CMDSEP,
                      qk_ubasis, qk_bezier, CMDSEP, qk_vbasis, qk_beta, CMDSEP, qk_vtension,
                      at(2.f), CMDSEP, qk_usubdiv, at(3), CMDSEP, qk_vertices, net.data(), CMDEND);
       }},
      {"nurbpatch(numuctrlpnts = 4, numvctrlpnts = 4, uorder = 4, vorder = 4, urange = (0, .5),"
       "uknots = (0,0,0,0,1,1,1,1), vknots = (0,0,0,0,1,1,1,1), vertices = (" +
           net_text + "));",
       [&] {
         Qv_Primitive(qk_nurbpatch, qk_numuctrlpnts, at(4), CMDSEP, qk_numvctrlpnts, at(4), CMDSEP,
                      qk_uorder, at(4), CMDSEP, qk_vorder, at(4), CMDSEP, qk_urange,
                      at<std::array<float, 2>>({0, .5f}), CMDSEP, qk_uknots, knots, CMDSEP,
                      qk_vknots, knots, CMDSEP, qk_vertices, net.data(), CMDEND);
       }},
  };
  for (const Case &c : cases) {
    define(c.script);
    const auto from_script = object_bytes();
    // The host's object takes the same name, so the name cannot make the bytes differ, and the
    // script's object must be gone before that name is free.
    delete_object(*g_scene->objects.find("shapes"));
    Qv_Object_Define("shapes", CMDEND);
    c.host();
    Qv_Object_End(CMDEND);
    EXPECT_EQ(from_script, object_bytes()) << c.script;
    EXPECT_EQ(reports(), "") << c.script;
  }
}

TEST_F(ScriptGeometryTest, TransformsAndSurfacesApplyToWhatFollows) {
  add_surfaces();
  const auto &shapes = define(
      "surface = paint; translate(1, 0, 0); rotate(zaxis, 90); box();"
      "scale(2, 2, 2); surface = \"wood\"; sphere(); cone();"
      "translate(1, 2, 3); disc(innerradius = 2); box(); surface = marzipan;");
  // These are box, surface switch, sphere, cone and box. The disc is refused since its inner
  // radius is too large, and the unknown surface at the end adds nothing.
  ASSERT_EQ(shapes.size(), 5u);
  // Transforms apply in the order written: the origin moves to (1, 0, 0), and the turn by 90
  // degrees about z then takes it to (0, 1, 0).
  const QdVector moved = transform_position({0, 0, 0}, *shapes[0]->matrix);
  EXPECT_NEAR(moved.x, 0, 1e-6);
  EXPECT_NEAR(moved.y, 1, 1e-6);
  // A surface set before the first primitive becomes the object's own, while one set later becomes
  // a primitive that switches the surface.
  EXPECT_EQ(g_scene->objects.find("shapes")->surface->name, "paint");
  EXPECT_EQ(shapes[1]->kind, tok::SURFACE);
  // A transform is used up by the next primitive: the sphere is scaled, the cone after it has no
  // matrix.
  EXPECT_EQ(shapes[2]->matrix->m[0][0], 2);
  EXPECT_FALSE(shapes[3]->matrix);
  EXPECT_FALSE(shapes[4]->matrix);  // what was refused took its transform along
  EXPECT_EQ(reports(), "ERR_DISC_RADIUS YACC_SURF_NOTFOUND");

  // The turn is the same as that of an instance.
  const QdMatrix turned = *define("rotate3d(90, (1, 0, 0), (1, 0, 1)); box();")[0]->matrix;
  // The axis runs parallel to z through x = 1. The point (2, 0, 0) lies 1 beside it and lands at
  // (1, -1, 0), so a positive angle turns the opposite way to rotate(zaxis, 90) above.
  EXPECT_NEAR(transform_position({2, 0, 0}, turned).y, -1, 1e-6);

  std::ofstream(path("part.scr")) << "sphere();\ncone();\n";
  std::ofstream(path("whole.scr"))
      << "define object whole {\ntranslate(1, 2, 3);\nread \"part.scr\";\nbox();\n}\n";
  EXPECT_EQ(Qv_Script_Command(qk_read, "whole.scr", CMDEND) & 0xff, QV_SCRIPT_DONE);
  const Object *whole = g_scene->objects.find("whole");
  ASSERT_TRUE(whole);
  // The sphere and the cone come from part.scr and the box from the outer file, so reading does
  // not interrupt the definition. The translation written before the read goes to the first
  // primitive of the file that is read, and to that one only.
  ASSERT_EQ(whole->primitives.size(), 3u);
  EXPECT_TRUE(whole->primitives[0]->matrix);
  EXPECT_FALSE(whole->primitives[1]->matrix);
}

TEST_F(ScriptGeometryTest, ADefinitionOfAStringReadsFiles) {
  std::ofstream(path("inner.scr")) << "disc();";
  std::ofstream(path("part.scr")) << "sphere();\nread \"inner.scr\"; cone();";
  std::ofstream(path("bad.scr")) << "sphere();\nsphere(?); cone();\n";
  // The file ends inside the definition, with its curly bracket still open.
  std::ofstream(path("open.scr")) << "define object o {\nsphere();\n";
  struct Case {
    const char *commands;
    int primitives;  ///< of the object, 0 when there is none
    int status;
    const char *reports;
  };
  for (const Case &c : {
           // part.scr gives three primitives, its own sphere and cone with the disc of inner.scr
           // between them. The next case reads it twice between two boxes, which makes 1 + 3 + 3 +
           // 1 = 8. In the remaining cases an error or a missing bracket discards the whole
           // object, including the primitives that were fine.
           Case{"define object o { read part.scr; }", 3, QV_SCRIPT_DONE, ""},
           {"define object o {\nbox(); read part.scr;\nread part.scr; box();\n}\n;", 8,
            QV_SCRIPT_DONE, ""},
           {"define object o { read bad.scr; box(); }", 0, QV_SCRIPT_ERRORS, "ERR_DEL_UNC_OBJ"},
           {"define object o { read part.scr;", 0, QV_SCRIPT_DONE, "ERR_DEL_UNC_OBJ"},
           {"read open.scr; !x = 1;", 0, QV_SCRIPT_ERRORS, "LEX_CURLY1 ERR_DEL_UNC_OBJ"},
       }) {
    // The status and the reports are separate results: a definition left open at the end of the
    // string is reported, yet its status is still that of success.
    EXPECT_EQ(Qv_Script_Command(qk_execute, c.commands, CMDEND) & 0xff, c.status) << c.commands;
    EXPECT_EQ(reports(), c.reports) << c.commands;
    const Object *object = g_scene->objects.find("o");
    EXPECT_EQ(object ? int(object->primitives.size()) : 0, c.primitives) << c.commands;
    // Frees the name for the next case, which defines "o" again.
    if (object) Qv_Remove(qk_object, "o", CMDEND);
  }
}

TEST_F(ScriptGeometryTest, BodiesOfAContour) {
  const auto &shapes = define(
      "revolve(centered = on, pathsubdiv = 5, angle = 180,"
      "contour = (basis(type = cardinal, tension = .5), (1, 0), 1 1, vertex = (2, 2), (1, 3)));"
      "gencyl(capped = on, contoursubdiv = 6, twistangle = 30, offset = (1, 2),"
      "contour = ((1, 0), (0, 1), (-1, 0), (0, -1)), rotate = (0, 10, 20, 30),"
      "path = (basis(type = cardinal), (0, 0, 0), 0 1 0, (0, 2, 0), (0, 3, 0)),"
      "colour = (colour = (rgb, 1, 0, 0), (0, 1, 0), (0, 0, 1), (1, 1, 1)));");
  ASSERT_EQ(shapes.size(), 2u);
  EXPECT_EQ(reports(), "");
  const auto &revolve = static_cast<const Revolve &>(*shapes[0]);
  // The contour writes its points in three ways, in brackets, as bare numbers and after "vertex
  // =". All count, and the basis in front of them is not taken for a point.
  EXPECT_EQ(revolve.profile.size(), 4u);
  EXPECT_EQ(revolve.basis.type, tok::CARDINAL);
  EXPECT_EQ(revolve.basis.first, .5f);
  EXPECT_EQ(revolve.angle, 180);
  // For a revolved body, pathsubdiv sets the steps of the rotation.
  EXPECT_EQ(revolve.rotation_subdivisions, 5);
  EXPECT_TRUE(revolve.centered);
  const auto &gencyl = static_cast<const Gencyl &>(*shapes[1]);
  EXPECT_EQ(gencyl.path_basis.type, tok::CARDINAL);
  // The script gives a basis for the path only, so the contour keeps the default, and the cardinal
  // basis must not spill over to it.
  EXPECT_EQ(gencyl.contour_basis.type, tok::BETA2);
  EXPECT_EQ(gencyl.contour_subdivisions, 6);
  // Controls with one number per point keep it in x, so the fourth rotation is found there as 30.
  EXPECT_EQ(gencyl.controls(tok::ROTATE)[3].x, 30);
  EXPECT_EQ(gencyl.controls(tok::COLOUR)[0].x, 1);
  EXPECT_EQ(gencyl.offset_y, 2);
}

TEST_F(ScriptGeometryTest, WhatIsOutOfRangeIsReported) {
  // Sixteen points after an empty place, which is skipped. The text also closes the vertex list
  // and the call, so a body that uses it only has to open the patch.
  const std::string points16 =
      "vertices = (,0 0 0,0 0 0,0 0 0,0 0 0,0 0 0,0 0 0,0 0 0,0 0 0,0 0 0,"
      "0 0 0,0 0 0,0 0 0,0 0 0,0 0 0,0 0 0,0 0 0));";
  const std::string path = "path = ((0,0,0),(0,1,0),(0,2,0),(0,3,0))";
  const std::string contour = "contour = ((1,0),(0,1),(-1,0),(0,-1))";
  struct Case {
    std::string body, labels;
    size_t primitives;
  };
  // These errors are not fatal, and the count tells what becomes of the primitive: a sphere with
  // an angle of 400 is reported but kept, a toroid of radius 0 is dropped. The fractal gives
  // neither a primitive nor a report, and show inside a definition discards the object with its
  // sphere.
  for (const Case &c : {
           Case{"sphere(angle = 400);", "YACC_SPIN360", 1},
           {"superquadric(model = toroid, toroidradius = 0);", "YACC_SUPERQ_RAD", 0},
           {"fractal((0,0,0),(1,0,0),(0,1,0),1,1,1,1,1,1,1,1,1);", "", 0},
           {"revolve(contour = ((1,0), (1,1), (2,2)));", "YACC_REVOLVE_4KNOTS", 0},
           {"patch(numuctrlpnts = 3," + points16, "YACC_PATCH_ARGS", 1},
           {"patch(ubasis(type = tension, tension = 2)," + points16, "YACC_TENSION_NORM", 1},
           {"patch(ubasis(bias = 2)," + points16, "YACC_BEZ_NOPARAM", 1},
           {"sweptcyl(path = (upvector = (0,0,0), (0,0,0)), contour = ((1,0)));", "YACC_UPVEC_NZ",
            0},
           {"sphere(); show;", "ERR_DEL_UNC_OBJ", 0},
       }) {
    EXPECT_EQ(define(c.body).size(), c.primitives) << c.body;
    EXPECT_EQ(reports(), c.labels) << c.body;
  }
  // These errors end the definition with a fatal report, so no object may remain; fatal() checks
  // that as well as handing over the label.
  for (const auto &[body, label] : std::vector<std::pair<std::string, std::string>>{
           {"polygon(vertex = (0,0,0), vertex = (1,0,0));", "YACC_POLY_2_VERT"},
           {"polygon 0 0 0 1 0 0 0 1 0 texture 0 0 end", "YACC_POLY_TXTRVERTEX"},
           {"patch(numuctrlpnts = 6," + points16, "YACC_BEZ_4PNTS"},
           {"patch(vertices = ((0,0,0)));", "ERR_PATCH_KNOTS"},
           {"gencyl(" + path + ");", "YACC_ARRAYS"},
           {"gencyl(" + path + "," + contour + ", scale = ((1,1),(2,2),(1,1)));", "YACC_ARRAYS"},
           {"gencyl(" + path + "," + contour + ", rotate = (1,2,3,4,5));", "YACC_PNTS_NE"},
           {"gencyl(path = (1));", "YACC_PARSE_ERR"},
           {"gencyl(path = ((1,2)));", "YACC_PC_3ARGS"},
           {"gencyl(scale = ((1,2,3)));", "YACC_CSR_2ARGS"},
           {"sweptcyl(path = (scale (1,1)), contour = ((1,0)));", "YACC_SWEPT_XFRM"},
       }) {
    EXPECT_EQ(fatal(body), label) << body;
  }
  // An empty body still defines an object, so the second definition meets a name that is taken.
  // That is fatal, but the first object must survive it.
  define("");
  EXPECT_THROW(run("define object shapes { }"), FatalReport);
  EXPECT_TRUE(g_scene->objects.find("shapes"));
}

// --- meshes --------------------------------------------------------------------------------------

const Mesh &mesh_of(const Primitive &primitive) {
  // The cast is unchecked, so callers must pass a primitive that they know to be an indexed mesh.
  return static_cast<const IndexedPolygons &>(primitive).mesh;
}

TEST_F(ScriptGeometryTest, MeshesInBothLayouts) {
  add_surfaces();
  const std::string header =
      "indexedpolygons(numpolygons = 2, numindices = 6, numvertices = 4, numnormals = 4,"
      "numtextures = 1, indiceoffset = 1,";
  // The same mesh is written twice in one object, first with brackets and then as bare numbers.
  // One set of expectations then serves both layouts.
  const auto &shapes =
      define(header +
             "vertices = ((0,0,0), vertex 1 0 0, (0,1,0), (1,1,0)),"
             "indices = (3, (0, 1, 2, paint), smoothing = (1, 3), 3, (1, 3, 2)),"
             "textures = ((.5, 2)), indices = ((0, 0, 0), (-1, -1, -1)),"
             "normals = ((0,0,1), (0,0,1), (0,0,1), (0,0,1)), sharedindices);" +
             header +
             "vertices 0 0 0 1 0 0 0 1 0 1 1 0 indices 3 0 1 2 surface = paint, 3 1 3 2 "
             "normals 0 0 1 0 0 1 0 0 1 0 0 1 indices textures .5 2 indices 0 0 0, -1 -1 -1);");
  EXPECT_EQ(reports(), "");
  ASSERT_EQ(shapes.size(), 2u);
  for (const auto &shape : shapes) {
    const Mesh &mesh = mesh_of(*shape);
    EXPECT_TRUE(is_sound(mesh));
    // The script counts from 0 and the mesh from 1: with indiceoffset = 1, the corners 0, 1, 2 and
    // 1, 3, 2 become 1, 2, 3 and 2, 4, 3.
    EXPECT_EQ(mesh[kVertices].indices, (vec<int32_t>{1, 2, 3, 2, 4, 3}));
    // The offset turns 0 into 1 but leaves -1 as it is; otherwise the second polygon would end up
    // with index 0.
    EXPECT_EQ(mesh[kTextures].indices, (vec<int32_t>{1, 1, 1, -1, -1, -1}));
    EXPECT_EQ(mesh[kTextures].data[0].y, 2);
    EXPECT_EQ(mesh.surfaces[0]->name, "paint");
    EXPECT_FALSE(mesh.surfaces[1]);
    // This asks something of the second mesh only, where the word indices follows the normals with
    // no numbers after it.
    EXPECT_TRUE(mesh[kNormals].shared || shape == shapes[0]);
  }
}

TEST_F(ScriptGeometryTest, MeshErrorsAreFatal) {
  const std::string start =
      "indexedpolygons(numpolygons = 1, numindices = 3, numvertices = 3,"
      "vertices = ((0,0,0), (1,0,0), (0,1,0)), indices = (";
  std::string many = "65536, (1";
  // One corner is there already, so this makes 65536, one more than 16 bits can hold.
  for (int i = 0; i < 65535; ++i) many += ",1";
  // The polygon claims four corners, but it lists three and the header announces three indices.
  EXPECT_EQ(fatal(start + "4, (1, 2, 3)));"), "YACC_BAD_INDICES");
  EXPECT_EQ(fatal(start + many + ")));"), "YACC_TOOMANY_INDICES");
  // Only three vertices exist, so index 4 points past the end.
  EXPECT_EQ(fatal(start + "3, (1, 2, 4)));"), "FATAL_INDX_VBND");
  EXPECT_EQ(fatal("indexedpolygons(numpolygons = 0, numindices = 3, numvertices = 3, vertices"
                  " 0 0 0 indices 1 1);"),
            "ERR_INDX_PPOS");
  // Unlike the cases above, a stray word in the normals' indices must not be fatal: define would
  // let the exception through and the test would fail. The object is merely discarded as
  // unfinished.
  define(start + "3, (1, 2, 3)), normals = (), indices = ( other ));");
  EXPECT_EQ(reports(), "ERR_DEL_UNC_OBJ");
}

// Lists a mesh as script text, reads that text back and compares the written bytes, so nothing the
// mesh stores may be lost or rounded on the way.
TEST_F(ScriptGeometryTest, ListedMeshesReadBackTheSame) {
  add_surfaces();
  // Values such as 1/3, .1 and 1e-20 have no exact short decimal form, so the bytes agree only if
  // the listing writes enough digits to restore each float.
  const std::vector<QdVector> vertices = {{0, 0, 0},   {4, 0, 1 / 3.f}, {4, 4, 1e-20f},
                                          {0, 4, .1f}, {1, 1, 0},       {1, 2, 0},
                                          {2, 1, 0},   {-9, 5, 1e9f}};
  // The first polygon uses eight entries: the corners 1 to 4, the mark for a hole, and the hole's
  // corners 5 to 7. Two triangles follow, so 8 + 3 + 3 = 14 entries match the sizes below.
  const QdInt corners[] = {1, 2, 3, 4, -999, 5, 6, 7, 1, 2, 8, 1, 8, 4};
  // Runs parallel to the corners, so the mark for a hole stands at the same place. The -1 entries
  // leave the second polygon without normals of its own.
  const QdInt normal_indices[] = {1, 2, 1, 2, -999, 1, 2, 1, -1, -1, -1, 2, 2, 2};
  const QdVector normals[] = {{0, 0, 1}, {0, .6f, .8f}};
  // Eight entries each, one per vertex, because both are passed without an index array.
  const std::vector<QdVector> colours(8, {.25f, .5f, 1}), textures(8, {3.7f, -2, 1});
  const QdInt sizes[] = {8, 3, 3};
  const char *surfaces[] = {"paint", kInheritedSurface, nullptr};
  Qv_Object_Define("shapes", CMDEND);
  // Makes two meshes, one with a surface list that holds a name, the inherited surface and a null
  // entry, the other with no list at all.
  for (const char **names : {surfaces, static_cast<const char **>(nullptr)}) {
    Qv_Primitive(qk_indexedpolygons, qk_numpolygons, at(3), CMDSEP, qk_verticesperpoly, sizes,
                 CMDSEP, qk_surfacelink, names, CMDSEP, qk_vertex, at(8), vertices.data(), corners,
                 CMDSEP, qk_normal, at(2), normals, normal_indices, CMDSEP, qk_color, at(8), qk_rgb,
                 colours.data(), nullptr, CMDSEP, qk_texture, at(8), textures.data(), nullptr,
                 CMDEND);
  }
  Qv_Object_End(CMDEND);
  EXPECT_EQ(reports(), "");

  const auto first = object_bytes();
  run("list indexedpolygons \"" + path("mesh.scr") + "\";");
  // The listing defines "shapes" itself, so the original must be gone before the file is read.
  delete_object(*g_scene->objects.find("shapes"));
  EXPECT_EQ(Qv_Script_Command(qk_read, "mesh.scr", CMDEND) & 0xff, QV_SCRIPT_DONE);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(object_bytes(), first);
}

TEST_F(ScriptGeometryTest, ListedMeshesKeepTheirPlaceSurfaceAndName) {
  const std::string surface = "brushed steel of the left wheel rim", name = surface + " object";
  alloc_surface(surface);
  std::string corners = "1";
  // Gives 1, 2, 3 a hundred times over, so the single polygon has 300 corners on three vertices.
  for (int i = 1; i < 300; ++i) corners += "," + std::to_string(i % 3 + 1);
  run("define object \"" + name + "\" { surface = \"" + surface +
      "\"; scale(1, 1, -2); translate(0, 0, 5);"
      "indexedpolygons(numpolygons = 1, numindices = 300, numvertices = 3, numnormals = 3,"
      "vertices = ((0,0,0), (1,0,0), (0,1,1)), indices = (300, (" +
      corners + ")), normals = ((0,0,1), (0,0,1), (0,0,1)), sharedindices);}");
  run("list indexedpolygons \"" + path("mesh.scr") + "\";");
  delete_object(*g_scene->objects.find(name));
  // The first 29 of the name's 42 characters now belong to something else, so the full name has to
  // survive the listing for the lookup below to find the mesh.
  run("nullnode(object = \"" + name.substr(0, 29) + "\");");  // another one
  Qv_Script_Command(qk_read, "mesh.scr", CMDEND);
  EXPECT_EQ(reports(), "");

  const Object *object = g_scene->objects.find(name);
  ASSERT_TRUE(object);
  EXPECT_EQ(object->surface->name, surface);
  const Mesh &mesh = mesh_of(*object->primitives[0]);
  // The vertices are listed with the transform applied: z = 1 is scaled to -2 and then moved by 5
  // to 3.
  EXPECT_EQ(mesh[kVertices].data[2].z, 3);
  // The normal flips with the negative scale and has length 1 again; the translation does not
  // touch it.
  EXPECT_EQ(mesh[kNormals].data[0].z, -1);
  // Scaling z by a negative number mirrors the mesh and would turn its front to the back, so the
  // corners are listed in reverse and begin with 3.
  EXPECT_EQ(mesh[kVertices].indices[0], 3);  // the front stays the front
  // The other two vertices go from z = 0 to 5, so the box must start at 3, the place of the third
  // one after the transform.
  EXPECT_EQ(object->primitives[0]->bounding_box->minimum.z, 3);
}

}  // namespace
