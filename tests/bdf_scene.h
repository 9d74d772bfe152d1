// A scene with everything that the blocks of objects, instances, options and user data keep.
#pragma once

#include <fstream>
#include <iterator>
#include <vector>

#include "geometry/box.h"
#include "geometry/line.h"
#include "quivex/quivex.h"
#include "scene/light.h"
#include "scene/scene.h"

// What those blocks name and other blocks keep.
inline void add_surfaces() {
  // build_objects and build_instances look these names up, so they must be there first.
  for (const char *name : {"paint", "wood"}) qv::g_scene->surfaces.add(name);
}
inline void add_lights() {
  // The instance "room" switches parts of these lights off by name.
  for (const char *name : {"key", "fill"}) Qv_Light(name, CMDEND);
}
inline void add_named_entities() {
  // Enough for a scene that is to take in the objects and instances from a file, since their
  // blocks only name surfaces and lights.
  add_surfaces();
  add_lights();
}

// Ends an object that was begun with add_object. The axes are computed first, because the object
// is reached through the pointer that is then cleared.
inline void end_object() {
  qv::compute_object_axes(*qv::g_scene->object_being_defined, false);
  qv::g_scene->object_being_defined = nullptr;
}

inline void build_objects() {
  using namespace qv;
  Scene &scene = *g_scene;
  // `wood` is dereferenced below without a check, so add_surfaces must have run.
  Surface *paint = scene.surfaces.find("paint"), *wood = scene.surfaces.find("wood");

  Object &crate = *add_object("crate");
  crate.surface = paint;
  // The projection must exist before its members are set.
  crate.projection = std::make_unique<TextureProjection>();
  crate.projection->model = tok::BOX;
  crate.projection->coord_system = tok::WORLD;
  crate.projection->u_length = 3;
  alloc_box(std::make_unique<Box>(tok::BOX, BoxShape{.centre = {1, 2, 3}, .width = 4}));
  set_object_surface(*wood);
  alloc_line({0, 0, 0}, {1, 2, 3});
  // The matrix is optional and needs a value before one of its elements can be changed. It goes to
  // the current primitive, the line, so this has to come before the next box is made.
  scene.current_primitive->matrix = kIdentity;
  scene.current_primitive->matrix->m[3][1] = 5;
  alloc_box(std::make_unique<Box>(tok::PRISM));
  crate.bounding_box->maximum.x = 2.5f;  // smaller than the primitives, as a host may set it
  end_object();

  create_null_object("shelf");

  Qv_Object_Define("shapes", CMDEND);
  // These kinds need no arguments and are made with their defaults.
  for (const QdToken kind : {qk_sphere, qk_cone, qk_cylinder, qk_disc, qk_rectangle}) {
    Qv_Primitive(kind, CMDEND);
  }
  const QdVector corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  const QdInt three = 3;
  // The number of corners goes before the corners, which are handed over as one array.
  Qv_Primitive(qk_polygon, qk_numvertices, &three, CMDSEP, qk_vertex, corners, CMDEND);
  Qv_Object_End(CMDEND);
}

inline void build_instances() {
  using namespace qv;
  Scene &scene = *g_scene;
  // The world is changed as well, so that its own matrix and surface are part of what is kept.
  scene.world->matrix.m[3][0] = 7;
  scene.world->surface = scene.surfaces.find("paint");

  // "low" comes before its parent in the file.
  for (const char *name : {"low", "crate1", "crate2"}) add_instance("crate", name);
  // An instance without an object, which serves only as a parent.
  Instance &room = *create_null_instance("room");
  add_instance("shelf", "shelf1");
  add_instance("shelf", "shelf2");
  attach_child(tok::INSTANCE, "world", "room");
  attach_child(tok::INSTANCE, "room", "low");
  attach_child(tok::INSTANCE, "room", "shelf1");
  attach_child(tok::INSTANCE, "world", "shelf2");
  // Here the parent is an object and not an instance. "crate2" gets no parent from these calls.
  attach_child(tok::OBJECT, "shelf", "crate1");

  room.opened = room.casts_shadows = false;
  room.hidden = room.inherit_hidden = true;
  room.culling_override = tok::FRONT;
  room.matrix.m[0][0] = 0.1f;
  room.axes.scale = 9;
  // One light loses one component and the other two, so lists of different lengths are kept.
  change_disabled_light(room, "key", tok::DIFFUSE_COMP, false);
  change_disabled_light(room, "fill", tok::ILLUMINATION, false);
  change_disabled_light(room, "fill", tok::SPECULAR_COMP, false);
  // The order differs from the one in which the instances were made, where "low" was first.
  for (const char *name : {"crate1", "crate2", "low"}) {
    change_disabled_instance(room.auto_cube_map.disabled_instances, name, false);
  }
  change_disabled_instance(room.auto_reflect_map.disabled_instances, "low", false);
  room.auto_cube_map.use_global_values = false;
  room.auto_cube_map.origin_offset = {1, 2, 3};
  room.auto_cube_map.settings.image_resolution = 100;
  room.auto_reflect_map.settings.culling_override = tok::BACK;
}

inline void set_options() {
  using namespace qv;
  // Sets values of several kinds, such as tokens, flags, counts, floats and a colour, in the
  // option groups that nest as well as at the top.
  SceneOptions &o = g_scene->opt;
  g_scene->quiet = true;
  o.render_level = tok::ZBUFFER;
  o.shading = tok::GOURAUD_SHADING;
  o.culling = tok::BACK;
  o.field = tok::LOWER;
  o.filter_override = tok::EWA;
  o.antialias = true;
  o.oversample_x = 3;
  o.resolution_x = 640;
  o.resolution_y = 480;
  o.subdivisions.sphere_v = 33;
  o.axes_scale = 2;
  o.auto_cube_map.frame_count = 4;
  o.background.pattern = tok::TYPE3;
  o.background.scheme = tok::PATTERN;
  o.background.x_repeat = 3;
  o.fog.type = tok::EXPONENTIAL;
  o.fog.far_distance = 50;
  o.mist.up_axis = tok::Z_AXIS;
  o.mist.thickness = 2;  // its reciprocal is kept as it is
  o.show_normals = true;
  o.normal_colour = {1, 0, 0.5f, 1};
  o.solarize = tok::ON;
}

inline void build_user_data() {
  const int16_t shorts[] = {1, -2, 3};
  const int32_t ints[] = {1 << 20, -5};
  // One element is not a number and the rest after it are zero. User data has to be compared by
  // bytes, since a NaN is not equal to itself.
  const float floats[16] = {1.5f, -2.5f, __builtin_nanf("")};
  // The numbers after the name are the flag for saving, the count of elements and their type. The
  // count of the text is 5, without its closing zero.
  Qv_User_Data_Set("text", 1, 5, 1, "hello");
  Qv_User_Data_Set("shorts", 1, 3, 2, shorts);
  // The first number needs more than 16 bits and the second is negative, so a wrong width or sign
  // would show.
  Qv_User_Data_Set("ints", 1, 2, 3, ints);
  // The only entry with the saving flag at 0.
  Qv_User_Data_Set("not saved", 0, 2, 3, ints);
  Qv_User_Data_Set("floats", 1, 16, 4, floats);
  Qv_User_Data_Set("colours", 1, 5, 5, floats);
  Qv_User_Data_Set("vector", 1, 1, 6, floats);
  Qv_User_Data_Set("matrix", 1, 1, 7, floats);
}

inline void build_scene() {
  // The order matters: objects look up the surfaces, and instances name both the objects and the
  // lights.
  add_named_entities();
  build_objects();
  build_instances();
  set_options();
  build_user_data();
}

inline std::vector<unsigned char> file_bytes(const std::string &path) {
  // Binary mode keeps every byte as it is. A file that cannot be opened gives an empty vector.
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}
