// Named arrays of the host's own, which travel with the scene.
#pragma once

#include <span>
#include <vector>

#include "scene/node.h"

namespace qv {

/// What the type numbers of an item's elements stand for.
enum class UserDataType : int16_t {
  character = 1,
  short_integer,
  integer,
  real,
  colour,
  vector,
  matrix
};

struct UserDataItem : Entity {
  explicit UserDataItem(std::string name) : Entity(tok::USERDATA, std::move(name)) {}

  bool bdf_save = false;
  UserDataType type = UserDataType::character;
  int32_t count = 0;
  std::vector<std::byte> data;
};

/// The items of a scene in the order of their creation.
class UserData : public NamedList<UserDataItem> {};

/// The bytes of one element; 0 for a number that is no type.
size_t user_data_size(int type);

/// Makes or replaces an item of the current scene. False when the values describe none.
bool set_user_data(std::string_view name, bool save, int32_t count, int type, const void *data);

/// Lists the items to a file, or with null to the text output.
void list_user_data(const char *file_name);

}  // namespace qv
