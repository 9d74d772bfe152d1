/*
 * Checks that keywords, their code numbers and the words of the command language convert into one
 * another, and that anything else is turned away. Lookups of unknown values end in one of three
 * ways, which the tests keep apart: a report with a null or zero result, a plain zero, or a
 * FatalReport that is thrown. Reading the reports also clears them, so they are compared right
 * after the calls that cause them.
 */
#include "core/tokens.h"

#include "support.h"

using namespace qv;

namespace {

using TokensTest = LibraryTest;

TEST_F(TokensTest, EveryKeywordIsFoundByItsTextAndNumber) {
  // Built from the library's own list, so a keyword added there is tested here without another
  // edit.
  const struct {
    std::string text;
    QdToken token;
  } keywords[] = {
#define KEYWORD_ROW(word) {#word, qk_##word},
      QUIVEX_KEYWORDS(KEYWORD_ROW)
#undef KEYWORD_ROW
  };
  // The numbers of the keywords count up from 0 in the order of the list.
  int number = 0;
  for (const auto &[text, token] : keywords) {
    EXPECT_EQ(check_token("Test()", text.c_str()), token) << text;
    EXPECT_EQ(check_token("Test()", token), token) << text;
    EXPECT_EQ(keyword_of(token), number++) << text;
    EXPECT_EQ(token, text);
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(TokensTest, WhatIsNoKeywordIsReported) {
  const float number = 0.1f;
  // The last two are no text at all. The address 42 cannot even be read, so it has to be refused
  // without a look at its content.
  const struct {
    const void *value;
    const char *label;
  } cases[] = {
      {CMDEND, "ERR_BUG_CMDEND"},   {CMDSEP, "ERR_BUG_CMDSEP"},
      {"ZBUFFER", "ERR_BAD_TOKEN"}, {"", "ERR_BAD_TOKEN"},
      {&number, "ERR_BAD_TOKEN"},   {reinterpret_cast<const void *>(42), "ERR_BAD_TOKEN"},
  };
  for (const auto &[value, label] : cases) {
    EXPECT_EQ(check_token("Test()", value), nullptr);
    EXPECT_EQ(reports(), label);
  }
  EXPECT_THROW(Qv_Inquire_Token("nonsense"), FatalReport);
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN FATAL_INQ_TOKEN");
}

TEST_F(TokensTest, CodesOfKeywordsLeadBack) {
  for (Code code : {445, 421, 424, 543, 791, 792, 544, 644, 809}) {
    EXPECT_EQ(image_type_code(image_type_token(code)), code);
  }
  for (Code code : {489, 371, 370, 271}) {
    EXPECT_EQ(culling_code(culling_token(code)), code);
  }
  EXPECT_EQ(culling_code(qk_front), 370);
  EXPECT_THROW(culling_code(qk_zbuffer), FatalReport);

  EXPECT_EQ(entity_token_to_code(qk_light), 366);
  EXPECT_EQ(entity_token_to_code(std::string("light").c_str()), 0) << "only the token itself";
}

TEST_F(TokensTest, WordsOfTheCommandLanguage) {
  EXPECT_EQ(word_to_token("color"), 327);
  EXPECT_EQ(word_to_token("x11"), 317);
  EXPECT_EQ(word_to_token("SPHERE"), 0);
  EXPECT_EQ(token_to_word(327), "colour") << "the first of several words";
  EXPECT_EQ(token_to_word(8994), "checker");
  EXPECT_THROW(token_to_word(tok::NULLSTRING), FatalReport);

  testing::internal::CaptureStdout();
  print_token_word(376);
  print_token_word(tok::XYZ1);
  // Text still in the buffer of stdout would be missing from the captured string.
  fflush(stdout);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "SmoothXYZ1");

  EXPECT_EQ(proc_texture_code_from_name("wood"), 8960);
  EXPECT_EQ(proc_texture_code_from_name("sphere"), 0);
  EXPECT_STREQ(proc_texture_name_from_code(264), "rgb");
}

}  // namespace
