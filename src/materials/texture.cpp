// The textures of the current scene. They hold no pattern or image yet, and no surface uses them.
#include "core/output.h"
#include "core/report.h"
#include "scene/scene.h"
#include "scene/services.h"

namespace qv {
namespace {

void copy_settings(const QvTextureParams &source, QvTextureParams &copy) {
  copy.procedural = source.procedural;
  copy.enabled = source.enabled;
  copy.bdf_save = source.bdf_save;
  copy.transform = source.transform;
}

const QdMatrix *matrix_of(const QvTextureParams &texture) {
  return texture.transform ? &texture.transform->matrix : nullptr;
}

void print_texture(const QvTextureParams &texture) {
  QV_Printf("\n\tTexture name: \"%s\"\n", texture.name.c_str());
  QV_Printf("\t\tEnable state = %s\n", on_off(texture.enabled));
  QV_Printf("\t\tBDF save flag is %s\n", on_off(texture.bdf_save));
  QV_Printf("\t\tNumber of surfaces pointing at texture = %d\n", texture.users);
  const QdMatrix *matrix = matrix_of(texture);
  if (!matrix) return;
  QV_Printf("\t\tThe modified global 3D texture transformation matrix:\n");
  matrix_print(*matrix);
}

}  // namespace

void init_default_texture() {
  qv_current_scene->textures.add("default").procedural = true;
}

void delete_texture(QvTextureParams &texture) {
  if (texture.users != 0) {
    report(Severity::error, "ERR_TXTR_SURFPNT", "delete_texture_node()", texture.name);
  } else {
    qv_current_scene->textures.remove(texture);
  }
}

void QV_Copy_Texture(std::string_view source_name, std::string_view copy_name) {
  if (source_name == copy_name) {
    report(Severity::error, "ERR_COPY_TEXTURE", "QV_Copy_Texture()", source_name);
    return;
  }
  const QvTextureParams *source = find_texture(source_name);
  if (!source) return;
  NamedList<QvTextureParams> &textures = qv_current_scene->textures;
  QvTextureParams *copy = textures.find(copy_name);
  if (!copy) copy = &textures.add(std::string(copy_name));
  copy_settings(*source, *copy);
}

bool compare_textures(std::string_view first_name, std::string_view second_name) {
  const QvTextureParams *first = find_texture(first_name), *second = find_texture(second_name);
  if (!first || !second) return false;
  const QdMatrix *a = matrix_of(*first), *b = matrix_of(*second);
  return first->procedural == second->procedural && first->enabled == second->enabled &&
         (a && b ? *a == *b : a == b);
}

void list_textures(const char *name) {
  const NamedList<QvTextureParams> &textures = qv_current_scene->textures;
  if (textures.empty()) {
    QV_Printf("\nNo textures defined\n");
  } else if (name) {
    if (const QvTextureParams *texture = find_texture(name)) print_texture(*texture);
  } else {
    QV_Printf("\nCurrently defined textures:\n");
    for (const QvTextureParams &texture : textures) print_texture(texture);
  }
}

void write_bdf_textures(BdfWriter &, const BdfSelection &) {}

bool read_bdf_texture(BdfReader &file, const BdfSelection &) {
  return file.skip_unknown({1050, -1});
}

}  // namespace qv
