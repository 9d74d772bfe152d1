// Listings of the scene as text.
#include "commands/listing.h"

#include "bdf_scene.h"
#include "geometry/listing.h"
#include "materials/textures.h"
#include "render/render.h"
#include "scene/axes.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

using ListingTest = LibraryTest;

// Runs a listing function and returns what it wrote to standard output. Google Test allows one
// capture at a time, so a function passed here must not use printed itself; calls that stand side
// by side in an expected text are fine, since one ends before the next begins. The function should
// not throw either, because the capture would then stay open.
template <class List, class... Arguments>
std::string printed(List list, Arguments... arguments) {
  testing::internal::CaptureStdout();
  list(arguments...);
  return testing::internal::GetCapturedStdout();
}

// What an object shows when its local axes were not touched: the unit axes at the origin, with
// scale 1. Both objects in the first test share it, and both are still marked as opened.
const std::string kAxesText =
    "\t\t'Opened' flag = on\n"
    "\t\tLocal axes:\n"
    "\t\t\tX axis = (1.00 0.00 0.00).\n"
    "\t\t\tY axis = (0.00 1.00 0.00).\n"
    "\t\t\tZ axis = (0.00 0.00 1.00).\n"
    "\t\t\tOrigin = (0.00 0.00 0.00).\n"
    "\t\t\tScale = 1\n"
    "\t\t\t'Axes valid' flag is off\n"
    "\t\t\t'Origin valid' flag is off\n"
    "\t\t\t'Aligned to Global Axes' flag is on\n";

// Takes the expected text from matrix_print itself. The tests thus check which matrix a listing
// shows and where, while the number format is left to that function.
std::string matrix_listing(const QdMatrix &matrix) {
  return printed(matrix_print, matrix);
}

}  // namespace

TEST_F(ListingTest, Objects) {
  // A null name asks for all objects, and having none is a normal answer on standard output. An
  // unknown name prints nothing and reports an error instead.
  EXPECT_EQ(printed(list_masters, nullptr), "No master objects have been defined.\n");
  EXPECT_EQ(printed(list_masters, "none"), "");
  EXPECT_EQ(reports(), "ERR_FIND_OBJ");

  add_surfaces();
  create_null_object("shelf");
  Object &object = *add_object("thing");
  // The line goes into the object that add_object has just opened and becomes the current
  // primitive, so its matrix can be set next.
  alloc_line({0, 0, 0}, {1, 2, 3});
  QdMatrix shifted = kIdentity;
  // A matrix that differs from the identity gives the line its own "Private transformation matrix"
  // section, and makes a mix-up with the object's matrix visible.
  shifted.m[3][1] = 5;
  g_scene->current_primitive->matrix = shifted;
  // Adds "wood" as an entry among the primitives, listed after the line. The object's own surface,
  // set below, is "paint" and has a separate place in the listing.
  set_object_surface(*g_scene->surfaces.find("wood"));
  // Ends the definition by hand. No closing command runs, so the bounding box is filled in by hand
  // as well.
  g_scene->object_being_defined = nullptr;
  object.bounding_box = {{0, 0, 0}, {1, 2, 3}};
  object.surface = g_scene->surfaces.find("paint");
  // A projection with its defaults is enough to bring up the whole section on texture coordinates,
  // even though it is not enabled.
  object.projection = std::make_unique<TextureProjection>();
  add_instance("thing", "only");
  add_instance("shelf", "board");
  // Hangs an instance of "thing" on the object "shelf" itself, not on its instance "board". That
  // is why the child shows up in the listing of the master object.
  attach_child(tok::OBJECT, "shelf", "only");

  const std::string identity = matrix_listing(kIdentity);
  const std::string shelf = "\t\"shelf\" : 1 instance\n" + kAxesText +
                            "\t\tObject transformation matrix:\n" + identity +
                            "\t\tAttached children:\n"
                            "\t\t\t\"only\"\n"
                            "\t\tNo primitives defined for this object\n";
  // This text already counts two instances, as it is compared after "second" has been added. The
  // one for "shelf" holds before and after, so it serves for both checks.
  const std::string thing =
      "\t\"thing\" : 2 instances\n"
      "\t\t\tBounding box:\n"
      "\t\t\t\t(0.00 0.00 0.00) to (1.00 2.00 3.00).\n" +
      kAxesText +
      "\t\tExplicit texture coordinate parameterization:\n"
      "\t\t\tMethod = Spherical\n"
      "\t\t\tEnable = off\n"
      "\t\t\tProjection done in Object-space\n"
      "\t\t\tOrigin = (0.00 0.00 0.00).\n"
      "\t\t\tU axis point = (1.00 0.00 0.00).\n"
      "\t\t\tV axis point = (0.00 1.00 0.00).\n"
      "\t\t\tW axis point = (0.00 0.00 1.00).\n"
      "\t\tObject transformation matrix:\n" +
      identity +
      "\t\tSurface = \"paint\"\n"
      "\t\tNo children instances are attached.\n"
      "\t\tLine:\n"
      "\t\t\tfrom (0 0 0 1) to (1 2 3 1).\n"
      "\t\t\tPrivate transformation matrix:\n" +
      matrix_listing(shifted) + "\t\tSurface:\n\t\t\tName = \"wood\"\n";
  EXPECT_EQ(printed(list_data, tok::OBJECT, "shelf"), shelf);
  add_instance("thing", "second");
  // An empty name lists all objects under a heading. "shelf" was created first and comes first.
  EXPECT_EQ(printed(list_data, tok::OBJECT, ""),
            "Master object names, their associated instances, ctm, children and primitives:\n" +
                shelf + thing);
}

TEST_F(ListingTest, Instances) {
  // These three helpers build the shared scene that the names below come from. They have to run in
  // this order, because the instances refer to the objects, and the objects to the named entities.
  add_named_entities();
  build_objects();
  build_instances();
  const Instance &room = *find_instance("room");
  // The room has no master object but has most attributes set, so nearly every optional part of an
  // instance listing appears. The two map sections differ on purpose: the cubical one uses its own
  // values and has an origin offset, the planar one says that it uses the global values. The axes
  // and the matrix come from their own print functions, so this text fixes just their place.
  EXPECT_EQ(printed(list_data, tok::INSTANCE, "room"),
            "\troom : No master object\n"
            "\t\tis attached to instance world\n"
            "\t\t'Opened' flag = off\n\t\tLocal axes:\n" +
                printed(list_axes, room.axes) +
                "\t\tInstance attributes:\n"
                "\t\t\tInstance does not cast shadows.\n"
                "\t\t\tInstance can get shadowed.\n"
                "\t\t\tThis instance is currently hidden.\n"
                "\t\t\tThis instance's 'inherit hide flag' is on.\n"
                "\t\t\tFace culling override option is: Front\n"
                "\t\t\tAutomatic cubical environment map local options:\n"
                "\t\t\t\tAnti-alias override enable toggle is 'Disabled'\n"
                "\t\t\t\tCulling override mode is Off\n"
                "\t\t\t\tFrame skip count = 1\n"
                "\t\t\t\tImage resolution = 100\n"
                "\t\t\t\tOrigin offset = (1, 2, 3)\n"
                "\t\t\t\tShadow enable override toggle is 'Disabled'\n"
                "\t\t\t\tTexture enable override toggle is 'Disabled'\n"
                "\t\t\t\tUse global values is off\n"
                "\t\t\t\tDisabled instances:\n"
                "\t\t\t\t\tlow:\n"
                "\t\t\t\t\tcrate2:\n"
                "\t\t\t\t\tcrate1:\n"
                "\t\t\tAutomatic planar reflectance map local options:\n"
                "\t\t\t\tAnti-alias override enable toggle is 'Disabled'\n"
                "\t\t\t\tCulling override mode is Back\n"
                "\t\t\t\tFrame skip count = 1\n"
                "\t\t\t\tImage resolution = 512\n"
                "\t\t\t\tShadow enable override toggle is 'Disabled'\n"
                "\t\t\t\tTexture enable override toggle is 'Disabled'\n"
                "\t\t\t\tUse global values is on\n"
                "\t\t\t\tDisabled instances:\n"
                "\t\t\t\t\tlow:\n"
                "\t\tDisabled lights:\n"
                "\t\t\tfill:\n"
                "\t\t\t\tCompletely disabled\n"
                "\t\t\t\tSpecular illumination disabled\n"
                "\t\t\tkey:\n"
                "\t\t\t\tDiffuse illumination disabled\n"
                "\t\tInstance transformation matrix:\n" +
                matrix_listing(room.matrix));
  const std::string all = printed(list_instances, nullptr);
  // Position 0 means that the listing begins with this heading, directly followed by the world,
  // which has no master.
  EXPECT_EQ(all.find("\nInstances, their associated master objects, and ctm:\n\tworld : No master"),
            0u);
  // An instance can hang on an object instead of on another instance, and the listing has to say
  // which of the two it is.
  EXPECT_NE(all.find("\tcrate1 : crate\n\t\tis attached to object shelf\n"), std::string::npos);
}

TEST_F(ListingTest, Tree) {
  // Even an empty scene has the world; without children it gets this short text, without the
  // legend on names in brackets.
  EXPECT_EQ(printed(list_children, nullptr), "\nChildren attached to the world:\n\n\t---> None\n");
  add_named_entities();
  build_objects();
  build_instances();
  // Children of an object show up below every instance of it. "crate1" is attached to the object
  // "shelf" and therefore appears twice, once through "shelf2" and once through "shelf1" in the
  // room. The word "world" is repeated for each instance directly below it.
  const std::string tree =
      "\nChildren attached to the world:\n\n"
      "\tworld\n"
      "\t  +-> shelf2\n"
      "              --> (shelf)\n"
      "                  +-> crate1\n"
      "                      --> (crate)\n"
      "\tworld\n"
      "\t  +-> room\n"
      "              +-> low\n"
      "                  --> (crate)\n"
      "              +-> shelf1\n"
      "                  --> (shelf)\n"
      "                      +-> crate1\n"
      "                          --> (crate)\n"
      "\nNames surrounded with round brackets are object names. The name to\n"
      "the left is an instance of this object, and the name(s) to the right\n"
      "are instances attached to this object.\n";
  EXPECT_EQ(printed(list_data, tok::CHILDREN, nullptr), tree);
  // With a name, the tree goes to a file instead of standard output. The bytes must equal the
  // printed text, so both ways have to produce the same tree.
  list_data(tok::CHILDREN, path("tree").c_str());
  const auto bytes = file_bytes(path("tree"));
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), tree);
  EXPECT_EQ(reports(), "");
  // The directory does not exist, so the file cannot be opened. The listing reports that and
  // returns; it does not throw.
  list_data(tok::CHILDREN, path("missing/tree").c_str());
  EXPECT_EQ(reports(), "OUTERR_FILE_OPEN_WRITE");
}

TEST_F(ListingTest, NamesAndGroups) {
  // The part that stays the same in both listings below: the entities present before the test adds
  // anything. The steps in between add an object, an instance, a group and an output driver, none
  // of which belongs to these four lists.
  const std::string fixed =
      "\nCurrently defined lights:\n\t\"defaultambient\"\n"
      "\nCurrently defined surfaces:\n\t\"default\"\n"
      "\nCurrently defined textures:\n\t\"default\"\n"
      "\nCurrently defined cameras:\n\t\"default\"\n";
  // For a scene without additions the sections for objects, groups and drivers turn into short
  // sentences. Instances still have an entry, because the world is one.
  EXPECT_EQ(printed(list_data, tok::NAMES, nullptr),
            "No master objects have been defined.\n"
            "\nInstances and their associated master objects:\n"
            "\t\"world\" : No master\n"
            "\nNo groups defined.\n" +
                fixed + "\nNo output drivers have been defined yet\n");

  create_null_object("shelf");
  add_instance("shelf", "board");
  append_to_group(tok::INSTANCE, "things", "board");
  // The group now holds an instance and a light under one name, so each entry has to be printed
  // with its kind, and the count of 2 covers both kinds.
  append_to_group(tok::LIGHT, "things", "defaultambient");
  // A driver has a handle and a description, and the listing prints the description as its device
  // name.
  g_scene->output_drivers.add("screen").set_description("A screen");
  const std::string group = "\tthings : 2\n\t\tInstance : board\n\t\tLight : defaultambient\n";
  EXPECT_EQ(printed(list_data, tok::GROUP, "things"), group);
  // Called directly here, while the check above came in through list_data with the NAMES token;
  // both lead to the same listing. The counts and names show what was added since then: one
  // instance of "shelf" and a group of two.
  EXPECT_EQ(printed(list_defined_names),
            "Master object names and number of associated instances:\n"
            "\t\"shelf\" : 1\n"
            "\nInstances and their associated master objects:\n"
            "\t\"world\" : No master\n"
            "\t\"board\" : \"shelf\"\n"
            "\nGroup name, number of entries associated with it, and its entries:\n" +
                group + fixed +
                "\nCurrently defined output drivers:\n"
                "\tHandle name = \"screen\". Device Name = \"A screen\"\n");
}

TEST_F(ListingTest, OtherKinds) {
  EXPECT_EQ(printed(list_data, tok::CAD3DOBJECTS, ""), "");
  EXPECT_EQ(reports(), "ERR_CAD3D_NAME");
  // Its output is not looked at, but a report would not go unnoticed: the next call of reports()
  // expects the label of the unknown light and nothing else.
  list_data(tok::CAD3DOBJECTS, "file");
  EXPECT_EQ(printed(list_data, tok::LIGHT, "none"), "");
  EXPECT_EQ(reports(), "ERR_FIND_LIGHT");
  EXPECT_EQ(printed(list_data, tok::USERDATA, ""), "No user data values defined\n\n");
  // Fog is no kind that can be listed, and asking for it is fatal. The call is made without
  // printed, since the exception would skip the end of the capture.
  EXPECT_THROW(list_data(tok::FOG, nullptr), FatalReport);
}

TEST_F(ListingTest, Dimensions) {
  // Corners with a zero, a positive and a negative value, all at z = 1. The bounds must therefore
  // come from the corners and cannot simply start at zero: the expected minimum and maximum of z
  // are both 1.
  const QdVector corners[] = {{0, 0, 1}, {2, 0, 1}, {2, -3, 1}};
  Qv_Object_Define("triangle", CMDEND);
  Qv_Polygon_Begin(CMDEND);
  for (const QdVector &corner : corners) Qv_Polygon_Data(qk_vertex, &corner, CMDEND);
  Qv_Polygon_End(CMDEND);
  Qv_Object_End(CMDEND);
  // Moves the instance by 10 along x. The object's own bounds stay 0 to 2, while those of the
  // instance must become 10 to 12.
  add_instance("triangle", "moved")->matrix.m[3][0] = 10;
  EXPECT_EQ(printed(bounds_object, "triangle"),
            "Minimum x = 0.000000, maximum x = 2.000000\n"
            "Minimum y = -3.000000, maximum y = 0.000000\n"
            "Minimum z = 1.000000, maximum z = 1.000000\n");
  // The first 44 characters are exactly the line for x, the one axis along which the instance was
  // moved.
  EXPECT_EQ(printed(list_dimensions, "moved").substr(0, 44),
            "Minimum x = 10.000000, maximum x = 12.000000");

  // Three ways to have no dimensions: an instance without a master, an instance whose master has
  // no primitives, and an object made of a sphere, for which no bounds are listed.
  create_null_object("empty");
  create_null_instance("node");
  add_instance("empty", "nothing");
  Qv_Object_Define("sphere", CMDEND);
  Qv_Primitive(qk_sphere, CMDEND);
  Qv_Object_End(CMDEND);
  // Asked about the object itself, an empty definition is a plain answer and no error. The same
  // emptiness reached through the instance "nothing" is reported below.
  EXPECT_EQ(printed(bounds_object, "empty"), "No primitives defined for this object\n");
  EXPECT_EQ(reports(), "");
  // The three calls share one capture, which shows that none of them prints anything. Their labels
  // then have to arrive in the order of the calls.
  EXPECT_EQ(printed([] {
              list_dimensions("node");
              list_dimensions("nothing");
              bounds_object("sphere");
            }),
            "");
  EXPECT_EQ(reports(), "ERR_DIMEN_NO_MAST ERR_DIMEN_NO_PRIM ERR_DIMEN_PRIM");
}

TEST_F(ListingTest, Options) {
  // Completes a line on the size of a structure. The sizes depend on the platform, so they are
  // worked out here and not written into the text.
  const auto bytes = [](size_t size) { return std::to_string(size) + " bytes)"; };
  // Compares the complete text for an untouched scene, so it guards the default values as much as
  // the wording and the order of the lines. A new option or a changed default has to be entered
  // here too. The filter section is taken from print_filter_options, so just its place is checked.
  // Options that are off show up in short form; the long forms are covered by the next test.
  EXPECT_EQ(printed(list_options),
            "\nCurrent option defaults:\n"
            "\n\tAnti-alias option is off"
            "\n\t\tX & Y resolution oversample factors = 1, 4."
            "\n\tAutomatic reflection map global parameters:\n"
            "\t\tCompute reflection maps enable is on"
            "\n\t\tMaximum number of times to render each auto-reflect instance = 1\n"
            "\t\tConfirm automatic reflection maps is on\n"
            "\tGlobal options for automatic cubical environment maps:\n"
            "\t\tAnti-alias override enable toggle is 'Disabled'\n"
            "\t\tCulling override mode is Off"
            "\n\t\tFrame skip count = 1\n"
            "\t\tImage resolution = 64\n"
            "\t\tShadow enable override toggle is 'Disabled'\n"
            "\t\tTexture enable override toggle is 'Disabled'\n"
            "\tGlobal options for automatic planar reflectance maps:\n"
            "\t\tAnti-alias override enable toggle is 'Disabled'\n"
            "\t\tCulling override mode is Off"
            "\n\t\tFrame skip count = 1\n"
            "\t\tImage resolution = 512\n"
            "\t\tShadow enable override toggle is 'Disabled'\n"
            "\t\tTexture enable override toggle is 'Disabled'\n"
            "\tAxes display is off"
            "\n\tBackground colouring is on"
            "\n\t\tBackground colour is the constant colour (0 0 0 1)"
            "\n\tBounding box clipping is on"
            "\n\tBump mapping enable (for true U,V tangent bumping) is on"
            "\n\tClipping (view volume clipping) is off"
            "\n\tClose device is on"
            "\n\tConfirm overwrites is on"
            "\n\tConfirm shadowmap generation is on"
            "\n\tCulling: Off"
            "\n\tDevice:\n"
            "\t\tDebug mode"
            "\n\tErase display is on" +
                printed(print_filter_options) +
                "\n\tFast preview rendering mode = off"
                "\n\tField rendering is Off"
                "\n\tFog option disabled."
                "\n\tLine clipping is off"
                "\n\tLine style (wireframe only): Solid"
                "\n\tMist option disabled."
                "\n\tQuiet mode is off"
                "\n\tRay tracing parameters:"
                "\n\t\tMax reflect ray depth = 3"
                "\n\t\tMax refract ray depth = 3"
                "\n\tRendering level is Z-Scanline hidden surface removal"
                "\n\t\tDeferred rendering mode = on"
                "\n\tResolution of output device (if no camera override): X = -1, Y = -1"
                "\n\tShading type: smooth, each pixel shaded individually"
                "\n\tShadows are on"
                "\n\tShadowmap global parameters:\n"
                "\t\tXY Resolution = 512\n"
                "\t\tCulling override: Off\n"
                "\t\tAmbient Attenuation = 0\n"
                "\t\tNumber of Samples = 16\n"
                "\t\tRes Factor = 1\n"
                "\t\tBias0 = 0.3, Bias1 = 0.4\n"
                "\t\tMinimum Samples = 3\n"
                "\t\tMinimum Size = 2\n"
                "\tShow bounding boxes is off"
                "\n\tShow normals is off"
                "\n\tShow tangents is off"
                "\n\tShow polygons is off"
                "\n\tSingle stepping of the pipeline is off"
                "\n\tSolarize is Off. No colour map selected."
                "\n\tSubdivisions:"
                "\n\t\tCone: 6"
                "\n\t\tCylinder: 6"
                "\n\t\tDisc: 6"
                "\n\t\tGenCyl:  Path = 2,"
                "\n\t\t         Contour = 2"
                "\n\t\tNURB Patch: u = 14, v = 14. Triangulation is off"
                "\n\t\tPatch: u = 6 v = 6. Triangulation is off"
                "\n\t\tRevolve: Rotation = 10,"
                "\n\t\t         Spline = 4"
                "\n\t\tSphere: u = 6, v = 6"
                "\n\t\tSuperquadric: u = 15, v = 15"
                "\n\t\tSweptCyl: 1"
                "\n\tTexturing sub-options:"
                "\n\t\tTexturing enable is on"
                "\n\t\tPreload textures toggle is off"
                "\n\t\tCompress MIPmap toggle is off"
                "\n\t\tSavemipmap toggle is off"
                "\n\t\tUse postage stamp image toggle is off"
                "\n\t\tTexture filter override = Disabled"
                "\n\tTransparency enable is on"
                "\n\t(Size of a Comm_Type node: " +
                bytes(sizeof(Entity)) +
                "\n\t(Size of a Data_Type node: " + bytes(polygon_datum_size()) +
                "\n\t(Size of a Surface_Type struct: " + bytes(sizeof(Surface)) +
                "\n\t(Size of a Camera_Type struct: " + bytes(sizeof(Camera)) +
                "\n\t(Size of a Segment struct: " + bytes(segment_size()) + "\n");
}

TEST_F(ListingTest, OptionsInOtherStates) {
  // Brings many options to values other than their defaults. The lines below add states that the
  // helper's scene does not show by itself, or set them to values the expected parts name.
  set_options();
  SceneOptions &o = g_scene->opt;
  // One assignment switches on five flags. Fog, mist, dashed lines, axes and the depth map file
  // print their details just when enabled; otherwise they shrink to a single line or are left out.
  o.axes = o.dashed_lines = o.depth_map_enabled = o.fog.enabled = o.mist.enabled = true;
  o.pixels_per_dash = 4;
  o.depth_map_file = "depths";
  // Changes two places in the listing: the device section names the page file, and the resolution
  // line refers to a file of settings instead of giving X and Y.
  o.display_mode = tok::POSTSCRIPT;
  o.device_file_name = "page.ps";
  // The clamp is printed below the filter override, which therefore has to be in force as well for
  // the expected part to appear.
  o.ewa_clamp = 20;
  // An override that is switched on replaces the word 'Disabled' with the value it imposes, here
  // for anti-aliasing with its sampling factors and for shadows.
  o.auto_cube_map.antialias_override = o.auto_cube_map.shadows_override = true;
  const std::string options = printed(list_options);
  // Looks for pieces instead of comparing the whole text, since the rest is covered by the test of
  // the defaults. A piece that spans several lines also fixes their order and indentation.
  for (const char *part :
       {"\t\tAnti-alias override enable toggle is off\n\t\t\tOver-sampling values = 1,4\n",
        "\t\tShadow enable override toggle is 'on'\n\t\tShadow enable toggle is on\n",
        "\tAxes display is on. Scale factor is 2\n",
        "\n\t\tBackground colour is the pattern: Type3\n\t\t\tColor 1 = (1 1 1 1)\n"
        "\t\t\tColor 2 = (0 0 0 1)\n\t\t\tX repeat factor = 3\n\t\t\tY repeat factor = 8\n",
        "\n\tDevice:\n\t\tPostscript file: page.ps\n",
        "\n\tFog options:\n\t\tType = Exponential\n\t\tEnabled = on\n\t\tFog colour = (1 1 1 1)\n"
        "\t\tNear distance = 0\n\t\tNear blend = 0\n\t\tFar distance = 50\n\t\tFar blend = 1\n"
        "\t\tBackground fogged flag is on\n\t\tUse background colour flag is off\n",
        "\n\tLine style (wireframe only): Dashed. 4 pixels per dash.\n",
        "\n\tMist options:\n\t\tEnabled = on\n\t\tMist colour = (1 1 1 1)\n"
        "\t\tLength-to-density (distance) = 1\n\t\tZero altitude = 0\n\t\tVertical scale = 2\n"
        "\t\tBackground misted flag is on\n\t\tUp axis is:  Zaxis\n"
        "\t\tUse background colour flag is off\n",
        "\n\tRendering level is Floating-point Z-buffer:\n\t\tPolygon outline mode is off\n"
        "\t\tDefault outline colour is (1 1 1 1)\n"
        "\t\tDepth map file generated. Filename = depths\n",
        "(if no camera override): Defined in 'qzps.pro'.\n",
        "\n\tShow normals is on. Scale = 1, colour = (1 0 0.5 1)\n",
        "\n\t\tTexture filter override = Ewa\n\t\t\tWith clamping set to 20.\n"}) {
    // On failure the missing piece is shown together with the full listing, so the difference can
    // be found without running the test again.
    EXPECT_NE(options.find(part), std::string::npos) << part << options;
  }
}
