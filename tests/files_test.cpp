// Search paths, the places where files are read and written, and path names.
#include "core/files.h"

#include <filesystem>
#include <fstream>

#include "core/search_path.h"
#include "support.h"

using namespace qv;

namespace {

class FilesTest : public LibraryTest {
 protected:
  // The working directory belongs to the whole process, so it is saved before the change and put
  // back by the destructor. Relative names in the tests therefore refer to "here", one level below
  // the test's folder.
  FilesTest() : before_(std::filesystem::current_path()) {
    std::filesystem::create_directory(path("here"));
    std::filesystem::current_path(path("here"));
  }
  ~FilesTest() override { std::filesystem::current_path(before_); }

  void make(const std::string &name, const std::string &content = "x") {
    // Creates the missing parent folders, so a name like "a/wood.tif/inner" also makes a directory
    // called wood.tif.
    std::filesystem::create_directories(std::filesystem::path(path(name)).parent_path());
    std::ofstream(path(name)) << content;
  }
  std::string content(const std::string &name) {
    std::ifstream file(path(name));
    return {std::istreambuf_iterator<char>(file), {}};
  }
  /// The path that a search opens, without the test's folder; empty when it opens none.
  std::string found(const char *name, const char *mode = "rb", const char *variable = "QX_PLACES") {
    std::string path;
    if (!open_file(name, mode, false, variable, &path)) return "";
    // Cuts off the folder and its slash. A path that the search opened relative to the working
    // directory has no such prefix and is returned as it is.
    return path.starts_with(folder()) ? path.substr(folder().size() + 1) : path;
  }

  /// The directories of a search path's value, their macros expanded.
  static std::vector<std::string> directories_of(std::string_view list) {
    SearchPath path;
    path.add(list);
    std::vector<std::string> directories;
    // The list has no count here; at() returns null behind the last directory.
    for (size_t i = 0; const SearchPath::Directory *directory = path.at(i); ++i) {
      directories.push_back(directory->path);
    }
    return directories;
  }

 private:
  const std::filesystem::path before_;
};

TEST_F(FilesTest, MacrosOfSearchPaths) {
  Qv_Set_Environment("A", "one");
  // A macro may bring several entries, and text behind it joins the last one only: $(LIST)/b gives
  // one, two and xone/b. The empty entry between the two semicolons vanishes.
  Qv_Set_Environment("LIST", "$(A);two;;x$(A)");
  // Calls itself twice. The expected 16 letters show that the whole expansion stops when the limit
  // is first reached; ending just the innermost branch would let the second calls produce
  // thousands more.
  Qv_Set_Environment("LOOP", "x$(LOOP)$(LOOP)");
  // The parentheses and the dollar sign in this value must come through literally, without being
  // read as a macro.
  Qv_Set_Environment("QX_WORKING_DIR", "/my scenes (old) $");
  struct Case {
    const char *list;
    std::vector<std::string> directories;
    const char *reports;
  };
  for (const Case &c : {
           Case{"$(A)/b;;.,a b,/c", {"one/b", "", "/c"}, ""},
           {"$(LIST)/b", {"one", "two", "xone/b"}, ""},
           {"$(QX_WORKING_DIR)/b", {"/my scenes (old) $/b"}, ""},
           {"$", {}, "ERR_SP_PRE_TERM"},
           {"a$bc", {"ac"}, "ERR_BAD_SP_MACRO"},
           {"$(A", {}, "ERR_BAD_MACRO_CB"},
           {"a$()", {"a"}, "ERR_BAD_MACRO_0_LEN"},
           {"a$(NO_SUCH)", {"a"}, "ERR_NO_SEARCHPATH_MACRO"},
           {"a)", {"a"}, "ERR_SP_EXPECT_CB"},
           {"a$(A23456789_123456789_123456789_123456789_123456789_x)", {"a"}, "ERR_BAD_MACRO_LEN"},
           {"$(LOOP)", {std::string(16, 'x')}, "ERR_SP_EXP_LENGTH"},
       }) {
    // After an error, the text gathered before it mostly survives: "a$()" still gives "a", and
    // "a$bc" loses just the letter behind the dollar sign. A macro name of 51 characters is
    // already too long.
    EXPECT_EQ(directories_of(c.list), c.directories) << c.list;
    EXPECT_EQ(reports(), c.reports) << c.list;
  }
}

// Every level multiplies the work, while nothing is produced that would reach a limit.
TEST_F(FilesTest, MacrosThatComeToNothingEndToo) {
  std::string value;
  // L13 leads to 100 to the power of 13 uses of the empty L0, nested 14 deep, which is less than
  // the 16 levels that LOOP reaches above. So neither depth nor length can end this; the number of
  // expansions has to be limited.
  for (int i = 0; i < 100; ++i) value += "$(L0)";
  Qv_Set_Environment("L0", "");
  for (int level = 1; level < 14; ++level) {
    const std::string name = "L" + std::to_string(level);
    Qv_Set_Environment(name.c_str(), value.c_str());
    value = "";
    for (int i = 0; i < 100; ++i) value += "$(" + name + ")";
  }
  directories_of("$(L13)");
  EXPECT_EQ(reports(), "ERR_SP_EXP_LENGTH");
}

TEST_F(FilesTest, ReadsAlongTheSearchPath) {
  Qv_Set_Environment("QX_PLACES", "$(QX_WORKING_DIR)/a;$(QX_WORKING_DIR)/b");
  make("b/wood.tif");
  make("a/wood.tif/inner");  // a directory of that name is not the file
  make("textures/oak/bark.tif");
  make("here/local.tif");
  make("b/Pine.TIF");
  EXPECT_EQ(found("wood.tif"), "b/wood.tif");
  // An absolute path that does not exist falls back to its file name along the search path. The
  // next line keeps the last folder, oak, and finds it below textures, which is not in QX_PLACES.
  EXPECT_EQ(found("c:\\data\\tex\\wood.tif"), "b/wood.tif");
  EXPECT_EQ(found("/gone/oak/bark.tif"), "textures/oak/bark.tif");
  EXPECT_EQ(found("local.tif"), "local.tif");
  // Upper and lower case are ignored, and the path returned has the spelling on disk.
  EXPECT_EQ(found("pine.tif"), "b/Pine.TIF");
  EXPECT_EQ(found(""), "");
  EXPECT_EQ(found("missing.tif"), "");
  // A file that is not found is no error; an unknown variable and a name of 299 characters are.
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(found("wood.tif", "rb", "QX_UNKNOWN"), "");
  EXPECT_EQ(reports(), "ERR_NO_SEARCHPATH");
  EXPECT_EQ(found(std::string(299, 'a').c_str()), "");
  EXPECT_EQ(reports(), "ERR_FN_TOO_LONG");
}

TEST_F(FilesTest, WritesOnlyWhereItWasTold) {
  make("textures/a.tif", "precious");
  // The fallbacks of reading must not apply to writing: textures/a.tif would be found by its name
  // and emptied.
  EXPECT_EQ(found("/gone/a.tif", "wb", "QX_WORKING_DIR"), "");
  EXPECT_EQ(found("gone/a.tif", "wb", "QX_WORKING_DIR"), "");
  EXPECT_EQ(content("textures/a.tif"), "precious");
  EXPECT_EQ(found("a.tif", "wb", "QX_WORKING_DIR"), "a.tif");
  // Both calls return "a.tif", but for different files: the first lies in the test's folder, whose
  // prefix found() removes, the second in the working directory, as the next line confirms.
  EXPECT_EQ(found("a.tif", "wb", nullptr), "a.tif");
  EXPECT_TRUE(std::filesystem::exists(path("here/a.tif")));
}

TEST_F(FilesTest, AsksBeforeItOverwrites) {
  // The handler is a plain function pointer and cannot capture, so its state is static and has to
  // be reset here. It refuses the first request and agrees to the second.
  static int asked;
  static std::string request;
  asked = 0;
  make("a.tif", "precious");
  Qv_Set_User_Confirmation_Handler([](const QvUserConfirmRequest *r, QdInt *answer) {
    ++asked;
    request = std::string(r->file_name) + " in " + r->directory;
    *answer = asked > 1;
  });
  char opened[300];
  EXPECT_EQ(Qv_Search_And_Open_File("a.tif", "wb", 1, "QX_WORKING_DIR", opened), nullptr);
  EXPECT_EQ(asked, 1);
  EXPECT_EQ(request, "a.tif in " + folder());
  EXPECT_EQ(content("a.tif"), "precious");

  void *file = Qv_Search_And_Open_File(path("a.tif").c_str(), "wb", 1, nullptr, opened);
  ASSERT_NE(file, nullptr);
  Qv_Fclose_File(file);
  // Here the directory comes from the given path and keeps its slash, unlike the one taken from
  // the variable above.
  EXPECT_EQ(request, "a.tif in " + folder() + "/");
  EXPECT_EQ(opened, path("a.tif"));
  EXPECT_EQ(content("a.tif"), "");
}

TEST_F(FilesTest, BacksUpTheFileThatItFound) {
  make("d.1/scene.mtl", "new");
  make("d.1/scene.bak");
  // Takes up bk1 to bk9 and b10 to b99, so the next free name is scene.100. The extension keeps
  // three characters throughout, and the dot in the folder d.1 must not be mistaken for its start.
  for (int n = 1; n <= 99; ++n) make((n < 10 ? "d.1/scene.bk" : "d.1/scene.b") + std::to_string(n));
  Qv_Set_Environment("QX_PLACES", "$(QX_WORKING_DIR)/d.1");
  char backup[300];
  EXPECT_EQ(Qv_Handle_File_Backup("scene.mtl", "QX_PLACES", backup), 1);
  EXPECT_EQ(backup, path("d.1/scene.100"));
  EXPECT_EQ(content("d.1/scene.100"), "new");
  EXPECT_FALSE(std::filesystem::exists(path("d.1/scene.mtl")));

  make("textures/other.mtl");  // not where the next one would be written
  EXPECT_EQ(Qv_Handle_File_Backup("other.mtl", "QX_PLACES", nullptr), 0);
  EXPECT_EQ(Qv_Handle_File_Backup("/gone/other.mtl", "QX_PLACES", nullptr), 0);
  EXPECT_TRUE(std::filesystem::exists(path("textures/other.mtl")));
}

TEST_F(FilesTest, PathNames) {
  char text[300] = "c:\\a//b\\\\";
  Qv_Convert_Pathname(text);
  EXPECT_STREQ(text, "c:/a/b/");
  // Repeated slashes shrink to one, except for the pair that begins a server name.
  EXPECT_EQ(native_path("///server//a"), "//server/a");
  EXPECT_THROW(Qv_Convert_Pathname(nullptr), FatalReport);
  text[0] = '\0';
  EXPECT_THROW(Qv_Convert_Pathname(text), FatalReport);

  Qv_Check_File_Extension("d.1/scene", text, ".bak");
  EXPECT_STREQ(text, "d.1/scene.bak");
  // Input and output may be the same buffer. A name that is too long gives an empty string instead
  // of a shortened one.
  Qv_Check_File_Extension(text, text, ".x");
  EXPECT_STREQ(text, "d.1/scene.x");
  Qv_Check_File_Extension(std::string(400, 'a').c_str(), text, ".x");
  EXPECT_STREQ(text, "");

  EXPECT_EQ(split_file_base_name("d.1/wood.old.tif"), "wood");
  // The file comes first and the directory second. An absolute file name ignores the directory.
  EXPECT_EQ(join_path("a", "d/"), "d/a");
  EXPECT_EQ(join_path("a", "/"), "/a");
  EXPECT_EQ(join_path("c:/a", "d"), "c:/a");
  EXPECT_TRUE(is_absolute_pathname("  \\a"));
  EXPECT_FALSE(is_absolute_pathname(""));

  make("size", "12345");
  QdInt number;
  Qv_Filesize("size", folder().c_str(), &number);
  EXPECT_EQ(number, 5);
  Qv_Filesize("none", nullptr, &number);
  // A missing file is -1, which keeps it apart from an empty one.
  EXPECT_EQ(number, -1);
  Qv_File_Exists("", &number);
  EXPECT_EQ(number, 0);
  Qv_File_Exists(folder().c_str(), &number);
  EXPECT_EQ(number, 1);
}

TEST_F(FilesTest, ImageTypes) {
  Code code = 0;
  QdToken token;
  EXPECT_TRUE(determine_file_type("PICTURE.JPEG", code));
  EXPECT_EQ(code, tok::JPEG);
  EXPECT_EQ(Qv_Determine_Image_File_Type("PICTURE.JPEG", &token), 1);
  // The public call and determine_file_type differ: this one answers qk_tiff for a JPEG name, and
  // it knows "dib", which the other reports as a bad type.
  EXPECT_EQ(token, qk_tiff);
  EXPECT_EQ(Qv_Determine_Image_File_Type("a.Dib", &token), 0);
  EXPECT_EQ(token, qk_bmp);
  EXPECT_EQ(Qv_Determine_Image_File_Type("a.lbm", &token), 0);
  EXPECT_EQ(token, qk_iff);
  EXPECT_FALSE(determine_file_type("a.dib", code));
  EXPECT_EQ(reports(), "ERR_BAD_FILETYPE");
}

}  // namespace
