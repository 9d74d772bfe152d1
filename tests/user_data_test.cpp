/*
 * Stores named arrays with the scene, then replaces, deletes and lists them. Setting an item puts
 * the values under a name, and an inquiry gives back a pointer to the library's own copy; the
 * calls answer 1 for success and 0 otherwise. The type number fixes how the bytes are read: here 3
 * goes with whole numbers, 1 with characters and 5 with colours of three floats.
 */
#include "scene/user_data.h"

#include <filesystem>

#include "bdf_scene.h"
#include "support.h"

using namespace qv;

using UserDataTest = LibraryTest;

TEST_F(UserDataTest, ItemsAreReplacedInPlace) {
  const int32_t numbers[] = {1, 2, 3};
  for (const char *name : {"a", "b", "c"}) {
    EXPECT_EQ(Qv_User_Data_Set(name, 0, 3, 3, numbers), 1);
  }
  QdShort save, type;
  QdInt count;
  void *data;
  ASSERT_EQ(Qv_User_Data_Inquire("b", &save, &count, &type, &data), 1);
  EXPECT_EQ(count, 3);
  EXPECT_EQ(static_cast<int32_t *>(data)[2], 3);

  // The library's own copy may come back as the new data.
  EXPECT_EQ(Qv_User_Data_Set("b", 1, 2, 3, static_cast<int32_t *>(data) + 1), 1);
  ASSERT_EQ(Qv_User_Data_Inquire("b", &save, &count, &type, &data), 1);
  EXPECT_EQ(save, 1);
  EXPECT_EQ(count, 2);
  // The new data were the last two numbers of the old ones, 2 and 3, so they must be copied before
  // the old block is released.
  EXPECT_EQ(static_cast<int32_t *>(data)[0], 2);

  EXPECT_EQ(Qv_User_Data_Delete("a"), 1);
  EXPECT_EQ(Qv_User_Data_Delete("a"), 0);
  std::string names;
  for (const UserDataItem &item : *g_scene->user_data) names += item.name;
  EXPECT_EQ(names, "bc");
  EXPECT_EQ(Qv_User_Data_Inquire("a", &save, &count, &type, &data), 0);
  EXPECT_EQ(data, nullptr);

  // No items, an unknown type and no data are refused without a report, unlike the bad name below.
  EXPECT_EQ(Qv_User_Data_Set("d", 0, 0, 3, numbers), 0);
  EXPECT_EQ(Qv_User_Data_Set("d", 0, 1, 8, numbers), 0);
  EXPECT_EQ(Qv_User_Data_Set("d", 0, 1, 3, nullptr), 0);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(Qv_User_Data_Set("\"", 0, 1, 3, numbers), 0);
  EXPECT_EQ(reports(), "ERR_BAD_NAME2");
}

TEST_F(UserDataTest, Listing) {
  const auto listed = [&] {
    std::filesystem::remove(path("list"));
    list_user_data(path("list").c_str());
    const auto bytes = file_bytes(path("list"));
    return std::string(bytes.begin(), bytes.end());
  };
  EXPECT_EQ(listed(), "No user data values defined\n\n");
  const float colours[] = {1, 0.5f, 0, 0, 0, 1};
  // The count of 5 cuts the text before the exclamation mark.
  Qv_User_Data_Set("text", 1, 5, 1, "hello!");
  Qv_User_Data_Set("colours", 0, 2, 5, colours);
  EXPECT_EQ(listed(),
            "User data values:\n"
            "\t'text', Number of items = 5, BDF save flag = 1:\n"
            "\t\t[Char Array] = hello\n"
            "\t'colours', Number of items = 2, BDF save flag = 0:\n"
            "\t\t[QdColor # 0] = 1.000000 0.500000 0.000000\n"
            "\t\t[QdColor # 1] = 0.000000 0.000000 1.000000\n"
            "\n");
  testing::internal::CaptureStdout();
  list_user_data(nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), listed());
}
