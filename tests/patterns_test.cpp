/*
 * Holds pattern_match to the answers of POSIX fnmatch on random pairs, then covers what that
 * comparison leaves out: the time a hard pattern takes and the errors that malformed patterns
 * raise through the public calls. A last test checks the helpers that compare, trim and split
 * text.
 */
#include <fnmatch.h>

#include <random>

#include "core/text.h"
#include "support.h"

using namespace qv;

namespace {

using PatternsTest = LibraryTest;

TEST_F(PatternsTest, AgreeWithTheCLibrary) {
  std::mt19937 random(20240601);
  const auto pick = [&](std::string_view from) { return from[random() % from.size()]; };
  const auto make_class = [&] {
    std::string text = "[";
    if (random() % 3 == 0) text += '!';
    for (int members = 1 + random() % 3; members > 0; --members) {
      // Ranges are put in order because a reversed one is accepted here, as the [c-a]x case below
      // shows, and fnmatch need not agree.
      char first = pick("abc"), last = pick("abc");
      if (first > last) std::swap(first, last);
      text += first;
      if (random() % 2) text += std::string("-") + last;
    }
    return text + ']';
  };
  int matches = 0;
  for (int i = 0; i < 200'000; ++i) {
    std::string pattern, text;
    for (int parts = 1 + random() % 6; parts > 0; --parts) {
      switch (random() % 8) {
        case 0:
        case 1:
          pattern += '*';
          break;
        case 2:
          pattern += '?';
          break;
        case 3:
          pattern += make_class();
          break;
        case 4:
          // A character follows each backslash, so no pattern ends in a lone escape, which is an
          // error here.
          pattern += std::string("\\") + pick("a*?[\\B");
          break;
        default:
          pattern += pick("abcAB-]!");
      }
    }
    for (int length = 1 + random() % 8; length > 0; --length) text += pick("aabbccAB*[-]!");
    const bool fold = random() % 2;
    const bool expected = fnmatch(pattern.c_str(), text.c_str(), fold ? FNM_CASEFOLD : 0) == 0;
    matches += expected;
    ASSERT_EQ(pattern_match(pattern.c_str(), text.c_str(), fold), expected ? Match::yes : Match::no)
        << pattern << " and " << text << (fold ? ", any case" : "");
  }
  // Agreement on mismatches alone would prove little, so more than 5% of the pairs must match.
  EXPECT_GT(matches, 10'000);
}

TEST_F(PatternsTest, ALongTextWithManyStarsIsQuick) {
  std::string pattern;
  // The text holds no b, so a matcher that retried every star's choices would go through a vast
  // number of splits before failing.
  for (int i = 0; i < 50; ++i) pattern += "*a";
  EXPECT_EQ(pattern_match((pattern + "*b").c_str(), std::string(5000, 'a').c_str(), false),
            Match::no);
}

TEST_F(PatternsTest, BadPatternsAreReported) {
  const struct {
    const char *pattern, *text;
    // The match sets pattern_ok and the separate check sets verified. They differ for [!] and the
    // empty pattern, which fail in a match yet verify.
    QdInt match, pattern_ok, verified;
    const char *label;
  } cases[] = {
      {"[c-a]x", "bx", 1, 1, 1, ""},
      {"[]", "x", 0, 0, 0, "ERR_PATTERN_EMPTY"},
      {"[abc", "a", 0, 0, 0, "ERR_PATTERN_CLOSE"},
      {"[a-]", "a", 0, 0, 0, "ERR_PATTERN_RANGE"},
      {"ab\\", "ab", 0, 0, 0, "ERR_PATTERN_ESC"},
      {"[a-\\", "ab", 0, 0, 0, "ERR_PATTERN_ESC"},
      {"[!]", "x", 0, 0, 1, "ERR_PATTERN_VALID"},
      {"", "x", 0, 0, 1, "ERR_PATTERN_BAD"},
      {"*", "", 0, 1, 1, "ERR_PATTERN_BADTXT"},
  };
  for (const auto &[pattern, text, match, pattern_ok, verified, label] : cases) {
    // Starting at -1 exposes an output that a call leaves unwritten.
    QdInt matches = -1, ok = -1, valid = -1;
    Qv_Pattern_Match(pattern, text, 0, &matches, &ok);
    EXPECT_EQ(matches, match) << pattern;
    EXPECT_EQ(ok, pattern_ok) << pattern;
    EXPECT_EQ(reports(), label) << pattern;
    Qv_Verify_Search_Pattern(pattern, &valid);
    EXPECT_EQ(valid, verified) << pattern;
    EXPECT_EQ(reports(), verified ? "" : label) << pattern;
  }
}

TEST(Text, CaseAndBlanks) {
  EXPECT_EQ(string_compare_nocase("Camera", "cAMERA"), 0);
  EXPECT_LT(string_compare_nocase("ab", "abc"), 0);
  // Bytes compare as unsigned: 0xC3 is 195, above z at 122, though as a signed char it would be
  // negative.
  EXPECT_GT(string_compare_nocase("\xc3", "z"), 0);
  EXPECT_EQ(string_trim_blanks(" \tna me  "), "na me");
  EXPECT_EQ(string_trim_blanks("\t\t "), "");
  EXPECT_EQ(split(";a,b", ";,"), (std::vector<std::string_view>{"", "a", "b"}));
}

}  // namespace
