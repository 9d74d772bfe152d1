// The input of scripts: what is skipped after an error in a braced body.
#include "script/input.h"

#include <fstream>

#include "support.h"

using namespace qv;

namespace {

using ScriptInputTest = LibraryTest;

TEST_F(ScriptInputTest, ABodyIsSkippedToItsOwnBrace) {
  Qv_Set_Environment("QX_SEARCHPATH_SCRIPTS", folder().c_str());
  struct Case {
    const char *outer, *inner;  ///< the error lies at the start of the inner file
    int rejected;
    int line;  ///< where reading goes on, 0 when the brace is missing
  };
  for (const Case &c : {
           Case{"\n\n}\n", "a;\n{ } b;\n", 'a', 4},  // it closes in the file that opened it
           {"\n\n}\n", "}\n\n", 'a', 2},
           {"\n\n}\n", "}\n}\n", '{', 3},
           {"\n\n}\n", "", '}', 1},
           {"\n\n", "a;", 'a', 0},
       }) {
    std::ofstream(path("outer")) << c.outer;
    std::ofstream(path("inner")) << c.inner;
    ScriptPosition position;
    ScriptInput input(position, [](std::string_view) {});
    ASSERT_TRUE(input.open_file("outer"));
    input.begin_command();
    ASSERT_TRUE(input.open_file("inner"));
    input.skip_body(c.rejected);
    input.end_command();
    EXPECT_EQ(reports(), c.line ? "" : "LEX_CURLY1");
    if (c.line != 0) {
      EXPECT_EQ(input.line(), c.line) << c.inner;
    }
  }
}

}  // namespace
