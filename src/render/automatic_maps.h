// The automatic environment and reflection maps of instances.
#pragma once

namespace qv {

/// Creates the maps that the instances need.
void render_automatic_maps();
/// Free the images of an instance's maps, or with null of all.
void free_auto_cubenvmap_images(const char *instance_name);
void free_auto_reflectmap_image(const char *instance_name);

}  // namespace qv
