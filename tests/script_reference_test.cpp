// The reference pages of the command language: they name every word, and their examples run.
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <sstream>

#include "script/maths.h"
#include "support.h"

namespace {

namespace fs = std::filesystem;
using Words = std::set<std::string>;

// Each parent_path() drops one component, so the project folder lies two levels above
// QUIVEX_TEST_DATA. A slash at the end of that path would use up one of the two steps.
const fs::path kProject = fs::path(QUIVEX_TEST_DATA).parent_path().parent_path();

struct Page {
  const char *name;
  std::vector<const char *> families;  ///< files of script/grammar/
};
// GoogleTest finds this overload through the namespace of Page and uses it in messages. Without it
// a parameter would be printed as raw bytes.
void PrintTo(const Page &page, std::ostream *out) {
  *out << page.name;
}

// The language page must stay first, since ReservedWordsAreListed reads kPages[0]. Each name needs
// the seven characters of "script-" in front, which the names of the example tests cut off.
const Page kPages[] = {
    {"script-language.md", {"run"}},
    {"script-shapes.md", {"objects", "meshes", "patches"}},
    {"script-scene.md", {"scene", "cameras", "lights"}},
    {"script-materials.md", {"surfaces", "surface_layers", "textures", "environment_maps"}},
    {"script-pictures.md", {"options", "backdrop", "output"}},
};

// A file that cannot be opened gives an empty string and no exception, so a missing page shows up
// as missing words.
std::string read(const fs::path &path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

std::string read_page(const Page &page) {
  return read(kProject / "docs" / page.name);
}

Words words_of(const std::string &text) {
  // A word starts with a letter and goes on with letters, digits and underscores: "type2 = (4,
  // x_1)" gives type2 and x_1.
  static const std::regex kWord("[A-Za-z]\\w*");
  Words words;
  for (std::sregex_iterator i(text.begin(), text.end(), kWord), end; i != end; ++i) {
    words.insert(i->str());
  }
  return words;
}

/// The words that a page sets as code, in front of its list of reserved words.
Words documented_words(const Page &page) {
  std::istringstream text(read_page(page));
  std::string code;
  bool is_block = false;
  // Reading stops at the heading because the list behind it names the vocabulary anyway. Counted
  // as documentation, it would hide words that the page never explains.
  for (std::string line; std::getline(text, line) && line != "## Reserved words";) {
    if (line.starts_with("```")) {
      is_block = !is_block;
    } else if (is_block) {
      code += line + '\n';
    } else {
      std::istringstream parts(line);
      bool is_code = false;
      // Splitting at backticks makes prose and code alternate: "Use `on` or `off`." gives "Use ",
      // "on", " or ", "off" and ".", of which the second and fourth are code. A line that starts
      // with a backtick has an empty first piece, so the order still holds.
      for (std::string part; std::getline(parts, part, '`'); is_code = !is_code) {
        if (is_code) code += part + '\n';
      }
    }
  }
  return words_of(code);
}

/// The words of the vocabulary by their symbols. One symbol can have several spellings.
const std::multimap<std::string, std::string> kSpellings = {
#define VOCABULARY_WORD(text, symbol) {#symbol, text},
#include "core/vocabulary.def"
#undef VOCABULARY_WORD
};

/// Symbols of a grammar file of which a page has no spelling.
std::string missing_words(const fs::path &grammar, const Words &documented) {
  std::string missing;
  for (const std::string &symbol : words_of(read(grammar))) {
    const auto [first, last] = kSpellings.equal_range(symbol);
    const bool found = std::any_of(
        first, last, [&](const auto &spelling) { return documented.contains(spelling.second); });
    // Names in the grammar that are no vocabulary symbols have an empty range and are passed over.
    // One documented spelling is enough; if there is none, the first is reported.
    if (first != last && !found) missing += first->second + ' ';
  }
  return missing;
}

TEST(ScriptReferenceTest, PagesNameEveryWordOfTheirCommands) {
  const fs::path script = kProject / "src/script";
  Words all, families;
  for (const Page &page : kPages) {
    const Words documented = documented_words(page);
    all.insert(documented.begin(), documented.end());
    for (const std::string family : page.families) {
      families.insert(family);
      EXPECT_EQ(missing_words(script / "grammar" / (family + ".y"), documented), "")
          << page.name << " lacks these words of " << family;
    }
  }
  // The frame belongs to no single page, so its words may stand on any of them.
  EXPECT_EQ(missing_words(script / "frame.y", all), "");
  // The opposite direction: a grammar file that no row of kPages lists fails here.
  for (const auto &file : fs::directory_iterator(script / "grammar")) {
    if (file.path().extension() != ".y") continue;
    EXPECT_TRUE(families.contains(file.path().stem())) << file.path() << " has no page";
  }

  for (const char *pattern : {
#define PATTERN_NAME(name, code) #name,
#include "core/vocabulary.def"
#undef PATTERN_NAME
       }) {
    EXPECT_TRUE(all.contains(pattern)) << pattern;
  }
  for (const qv::MathFunction &function : qv::math_functions()) {
    const std::string_view word = function.word;
    // The last character of a function's word is left out of the lookup.
    EXPECT_TRUE(all.contains(std::string(word.substr(0, word.size() - 1)))) << word;
  }
}

TEST(ScriptReferenceTest, ReservedWordsAreListed) {
  const std::string page = read_page(kPages[0]);
  const std::string kFence = "```text\n";
  // The search for the fence starts at the heading, so an earlier text block is not taken for the
  // list.
  const size_t list = page.find(kFence, page.find("\n## Reserved words")) + kFence.size();
  Words reserved;
  for (const auto &spelling : kSpellings) reserved.insert(spelling.second);
#define PATTERN_NAME(name, code) reserved.insert(#name);
#include "core/vocabulary.def"
#undef PATTERN_NAME
  // Comparing whole sets also catches listed words that are no longer reserved.
  EXPECT_EQ(words_of(page.substr(list, page.find("```", list) - list)), reserved);
}

// --- examples ------------------------------------------------------------------------------------

/// The examples of a page build on each other, and write to the current folder.
class ScriptExamplesTest : public LibraryTest, public testing::WithParamInterface<Page> {
 protected:
  // The member old_folder_ is initialised before this body runs, so it still holds the folder from
  // before the change.
  ScriptExamplesTest() {
    fs::current_path(folder());
    // Listings go to it, and not into the test's output.
    Qv_Script_Command(
        qk_cbptr, +[](const QvScriptCallbackInfo *, QdInt *) {}, CMDEND);
  }
  ~ScriptExamplesTest() override { fs::current_path(old_folder_); }

  void run(const std::string &script) {
    // The temporary stream closes at the end of the statement, so the file is complete before the
    // command reads it.
    std::ofstream("example.scr") << script;
    try {
      const int status = Qv_Script_Command(qk_read, "example.scr", CMDEND);
      EXPECT_EQ(status & 0xff, QV_SCRIPT_DONE) << script;
    } catch (const FatalReport &fatal) {
      // A fatal report is caught here, so the later examples of the page still run.
      ADD_FAILURE() << fatal.label << " in\n" << script;
    }
    for (const Reported &report : take_reports()) {
      EXPECT_LT(report.severity, 3) << report.label << ": " << report.message << script;
    }
  }

 private:
  const fs::path old_folder_ = fs::current_path();
};

TEST_P(ScriptExamplesTest, RunWithoutReports) {
  std::istringstream page(read_page(GetParam()));
  int examples = 0;
  for (std::string line; std::getline(page, line);) {
    if (!line.starts_with("```")) continue;
    const std::string kind = line.substr(3);
    // This loop also consumes the closing fence, so the outer loop only meets opening ones.
    std::string block;
    while (std::getline(page, line) && line != "```") block += line + '\n';
    if (kind == "scr") {
      run(block);
      ++examples;
    } else if (kind != "text") {
      std::ofstream(kind) << block;  // a file that later examples read
    }
  }
  // Guards against a page whose fences are no longer recognised, which would otherwise pass
  // without running anything.
  EXPECT_GT(examples, 2);
}

INSTANTIATE_TEST_SUITE_P(Pages, ScriptExamplesTest, testing::ValuesIn(kPages),
                         [](const auto &info) {
                           // Turns "script-shapes.md" into "shapes". GoogleTest takes only
                           // letters, digits and underscores in these names, so a further hyphen
                           // in a page's name would be refused.
                           return fs::path(info.param.name).stem().string().substr(7);
                         });

}  // namespace
