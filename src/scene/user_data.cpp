/*
 * Keeps arrays of plain values under names in the current scene, lists them as text, and writes
 * them to and reads them from BDF files. An item holds raw bytes with a type and a count;
 * layout_of turns the type into sizes, and storing, listing and reading all rely on it. Values
 * from the host and from a file both enter through set_user_data, so the byte length of a stored
 * item is its count times the size of one element. The list itself is created with the first item,
 * so a scene without any has a null pointer there.
 */
#include "scene/user_data.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "core/args.h"
#include "core/files.h"
#include "core/library.h"
#include "core/output.h"
#include "core/report.h"
#include "quivex/scene.h"
#include "scene/bdf.h"
#include "scene/scene.h"

namespace qv {

namespace {

constexpr char kReadCaller[] = "QV_Read_BDF_UserData()";

/// The numbers that an element consists of: their size, and how many there are.
struct Layout {
  size_t size, count;
};

// Three vectors, for example, take 3 * 4 * 3 = 36 bytes. A number that is no type falls through
// the switch to a size of 0, which callers use as the sign to refuse it. A new type needs a case
// here and, unless it consists of floats, one in list_elements.
Layout layout_of(UserDataType type) {
  switch (type) {
    case UserDataType::character:
      return {1, 1};
    case UserDataType::short_integer:
      return {2, 1};
    case UserDataType::integer:
    case UserDataType::real:
      return {4, 1};
    case UserDataType::colour:
    case UserDataType::vector:
      return {4, 3};
    case UserDataType::matrix:
      return {4, 16};
  }
  return {0, 0};
}

UserDataItem *find_item(std::string_view name) {
  const auto &items = g_scene->user_data;
  return items ? items->find(name) : nullptr;
}

// --- listing -------------------------------------------------------------------------------------

template <class T>
std::vector<T> values_of(const UserDataItem &item) {
  // The bytes are copied into a vector of T because they are stored as std::byte, not as objects
  // of type T. Twelve bytes give three int32_t values.
  std::vector<T> values(item.data.size() / sizeof(T));
  std::memcpy(values.data(), item.data.data(), values.size() * sizeof(T));
  return values;
}

void list_elements(FILE *file, const UserDataItem &item) {
  switch (item.type) {
    case UserDataType::character: {
      const char *text = reinterpret_cast<const char *>(item.data.data());
      // The precision bounds the output, since the host's characters need not end in a zero. A
      // zero within them ends the text early.
      std::fprintf(file, "\t\t[Char Array] = %.*s\n", static_cast<int>(item.data.size()), text);
      return;
    }
    case UserDataType::short_integer: {
      int index = 0;
      for (const int16_t value : values_of<int16_t>(item)) {
        std::fprintf(file, "\t\t[QdShort # %d] = %d\n", index++, value);
      }
      return;
    }
    case UserDataType::integer: {
      int index = 0;
      for (const int32_t value : values_of<int32_t>(item)) {
        std::fprintf(file, "\t\t[QdInt # %d] = %d\n", index++, value);
      }
      return;
    }
    default:
      break;
  }

  // What is left here consists of floats: real, colour, vector and matrix.
  const std::vector<float> values = values_of<float>(item);
  for (int i = 0; i < item.count; ++i) {
    // An element starts after the floats of those before it: vector 2 begins at values[6], matrix
    // 1 at values[16].
    const float *v = &values[layout_of(item.type).count * i];
    if (item.type == UserDataType::real) {
      std::fprintf(file, "\t\t[QdFloat # %d] = %f\n", i, v[0]);
    } else if (item.type == UserDataType::matrix) {
      std::fprintf(file, "\t\t[QdMatrix # %d] = \n", i);
      for (int k = 0; k < 16; ++k) std::fprintf(file, "\t\t\t%f\n", v[k]);
    } else {
      const char *name = item.type == UserDataType::colour ? "QdColor" : "QdVector";
      std::fprintf(file, "\t\t[%s # %d] = %f %f %f\n", name, i, v[0], v[1], v[2]);
    }
  }
}

void list_items(FILE *file) {
  const auto &items = g_scene->user_data;
  if (!items || items->empty()) {
    std::fprintf(file, "No user data values defined\n");
  } else {
    std::fprintf(file, "User data values:\n");
    for (const UserDataItem &item : *items) {
      std::fprintf(file, "\t'%s', Number of items = %d, BDF save flag = %d:\n", item.name.c_str(),
                   item.count, item.bdf_save ? 1 : 0);
      list_elements(file, item);
    }
  }
  std::fprintf(file, "\n");
}

void list_to_text_output() {
  char *text = nullptr;
  size_t size = 0;
  FILE *stream = open_memstream(&text, &size);
  if (!stream) return;
  list_items(stream);
  // The stream must be closed before the text is used: only then are the buffer and its pointer up
  // to date. The buffer comes from malloc, and freeing it is left to the caller of open_memstream.
  std::fclose(stream);
  // The text goes in as an argument, not as the format, because names and character data may
  // contain percent signs.
  print_text("%s", text);
  std::free(text);
}

// --- scene files ---------------------------------------------------------------------------------

void write_item(BdfWriter &file, const UserDataItem &item) {
  // The data comes last, because read_item needs the name, the count and the type by the time it
  // meets opcode 2342.
  const BdfWriter::Block block(file, 1086);
  file.string(2339, item.name);
  file.longs(2340, item.count);
  file.shorts(2341, item.type);
  if (item.type == UserDataType::character) {
    file.raw(2342, item.data);
  } else {
    // The header carries the length in bytes, not the number of elements: two matrices give 128.
    file.header(2342, static_cast<int64_t>(item.data.size()));
    file.put_bytes(item.data);
  }
}

/// The values as they are, so that what the host has stored comes back bit by bit.
template <class T>
std::vector<std::byte> read_bits(BdfReader &file, size_t count) {
  const std::vector<T> values = file.read_array<T>(count);
  const auto bytes = std::as_bytes(std::span(values));
  return {bytes.begin(), bytes.end()};
}

std::vector<std::byte> read_data(BdfReader &file, int type, size_t count) {
  const Layout layout = layout_of(static_cast<UserDataType>(type));
  switch (layout.size) {
    case 1:
      return file.read_raw();
    case 2:
      return read_bits<int16_t>(file, count * layout.count);
    case 4:
      // Floats are fetched as 32-bit integers too. The number of values is elements times parts,
      // so two matrices ask for 32.
      return read_bits<int32_t>(file, count * layout.count);
  }
  return {};  // the packet then counts as not read, which refuses the file
}

bool read_item(BdfReader &file) {
  std::string name;
  int32_t count = 0;
  int16_t type = 0;
  return file.read_block(kReadCaller, 1086, [&](uint16_t opcode) {
    switch (opcode) {
      case 2339:
        name = file.read_string();
        return true;
      case 2340:
        file.read_long(count, 1, INT32_MAX);
        return true;
      case 2341:
        type = file.read_short();
        return true;
      case 2342: {
        const std::vector<std::byte> data = read_data(file, type, count);
        // Catches data that comes before its name or count, and a length that does not fit them:
        // two vectors must bring 24 bytes. For characters this is the only check of the length
        // against the count, since read_raw is not told the count.
        if (name.empty() || count == 0 || data.size() != count * user_data_size(type)) {
          file.fail();
        } else {
          // The save flag is not in the file; it is set because write_bdf_user_data writes only
          // items that have it. An item of the same name already in the scene is replaced.
          set_user_data(name, true, count, type, data.data());
        }
        return true;
      }
    }
    return false;
  });
}

}  // namespace

size_t user_data_size(int type) {
  const Layout layout = layout_of(static_cast<UserDataType>(type));
  return layout.size * layout.count;
}

bool set_user_data(std::string_view name, bool save, int32_t count, int type, const void *data) {
  const size_t size = user_data_size(type);
  // All refusals come before the first change, so a failed call leaves an existing item as it was.
  if (count < 1 || !data || size == 0) return false;
  // The data may be the item's own, handed back by the host.
  const auto *bytes = static_cast<const std::byte *>(data);
  std::vector<std::byte> copy(bytes, bytes + count * size);
  // An existing item is filled anew in place and so keeps its position in the list; only a new
  // name is added.
  UserDataItem *item = find_item(name);
  if (!item) {
    auto &items = g_scene->user_data;
    if (!items) items = std::make_unique<UserData>();
    item = &items->add(std::string(name));
  }
  item->bdf_save = save;
  item->type = static_cast<UserDataType>(type);
  item->count = count;
  // The old buffer is given up here. A pointer that Qv_User_Data_Inquire handed out earlier for
  // this item is no longer valid.
  item->data = std::move(copy);
  return true;
}

void list_user_data(const char *file_name) {
  if (!file_name) return list_to_text_output();
  const File file = open_file(file_name, "wb", g_scene->opt.confirm_overwrites, nullptr);
  if (!file) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", "list_user_data()", "list", file_name);
    return;
  }
  list_items(file.get());
}

void write_bdf_user_data(BdfWriter &file) {
  const auto &items = g_scene->user_data;
  const auto is_saved = [](const UserDataItem &item) { return item.bdf_save; };
  // Without an item to save, the outer block is left out altogether instead of being written
  // empty.
  if (!items || std::none_of(items->begin(), items->end(), is_saved)) return;
  const BdfWriter::Block block(file, 1084);
  for (const UserDataItem &item : *items) {
    if (item.bdf_save) write_item(file, item);
  }
}

bool read_bdf_user_data(BdfReader &file) {
  return file.read_block(kReadCaller, 1084, [&](uint16_t opcode) {
    if (opcode != 1086) return false;
    read_item(file);
    return true;
  });
}

}  // namespace qv

using namespace qv;

QdInt Qv_User_Data_Set(const char *name, QdShort save, QdInt count, QdShort type,
                       const void *data) {
  constexpr char kCaller[] = "Qv_User_Data_Set()";
  api_entry_check(kCaller);
  // The values are copied, so the host may release its array after the call. Any save other than 0
  // counts as true.
  return check_handle_name(kCaller, name) && set_user_data(name, save, count, type, data);
}

QdInt Qv_User_Data_Inquire(const char *name, QdShort *save, QdInt *count, QdShort *type,
                           void **data) {
  constexpr char kCaller[] = "Qv_User_Data_Inquire()";
  api_entry_check(kCaller);
  // A refused name leaves the four outputs untouched, while an unknown one sets them to zero and
  // null. For a known item, data points into the item's own storage, not to a copy.
  if (!check_handle_name(kCaller, name)) return 0;
  UserDataItem *item = find_item(name);
  *save = item && item->bdf_save;
  *count = item ? item->count : 0;
  *type = item ? static_cast<QdShort>(item->type) : 0;
  *data = item ? item->data.data() : nullptr;
  return item != nullptr;
}

QdInt Qv_User_Data_Delete(const char *name) {
  constexpr char kCaller[] = "Qv_User_Data_Delete()";
  api_entry_check(kCaller);
  if (!check_handle_name(kCaller, name)) return 0;
  UserDataItem *item = find_item(name);
  // An item that was found proves that the list exists, so the list needs no test of its own.
  if (item) g_scene->user_data->remove(*item);
  return item != nullptr;
}
