/*
 * Reads commands from lists of slots and checks what is taken, what is refused and which report a
 * refusal makes. Some tests go through set_thing(), a small command with the loop of groups that
 * CMDSEP parts and CMDEND ends; others lay an Args over an array of slots to meet one parser
 * alone. Numbers are passed by address, so a slot may hold a pointer, a text, a mark or a plain
 * word, and the parsers have to tell these apart. The list of reports is emptied as it is read, so
 * each check sees just what was made since the one before.
 */
#include "core/args.h"

#include <cmath>
#include <functional>

#include "core/scene_state.h"
#include "support.h"

using namespace qv;

namespace {

using ArgsTest = LibraryTest;

// A command of the usual shape, called through a variadic list as hosts do.
struct Thing {
  // The defaults differ from the values that the tests pass, so a field that was not read can be
  // told from one that was.
  float radius = 1;
  bool capped = false;
  int32_t subdivisions = 0;
  // Starts at -1 because the test passes 0, which must be seen to arrive.
  std::intptr_t word = -1;
};

// Each group is one keyword, its values and an end. Values go straight into the thing, so an error
// further on returns with the earlier fields already changed.
void set_thing(Thing *thing, ...) {
  // `thing` is the last named parameter, after which the variadic list begins.
  COMMAND_ARGS(args, "set_thing()", thing);
  // A null keyword ends the loop; it stands for the end of the list, not for an error.
  while (QdToken keyword = args.next_group()) {
    switch (keyword_of(keyword)) {
      case kw_radius:
        if (!args.parse_positive_float(thing->radius)) return;
        break;
      case kw_capped:
        if (!args.parse_enabled(thing->capped)) return;
        break;
      case kw_subdivisions:
        if (!args.parse_posnz_long(thing->subdivisions)) return;
        break;
      case kw_userdefined:
        // Takes the slot itself and not what it points to, so there is no value that could be
        // refused, zero included.
        thing->word = args.next_word();
        break;
      default:
        // Passes over the values of the unknown keyword as well. The `continue` then leaves out
        // end_group(), which would look for a separator after a group that has already been dealt
        // with.
        if (!args.skip_bad_token()) return;
        continue;
    }
    // Demands a separator or the end of the list here; a further keyword straight after the values
    // is an error.
    if (!args.end_group()) return;
  }
}

TEST_F(ArgsTest, ACommandReadsItsGroups) {
  const float radius = 2.5f;
  const int32_t subdivisions = 8;
  Thing thing;
  // The list may begin with a separator, and keywords may be plain texts such as "capped" as well
  // as the library's own pointers. The zero is an intptr_t because a plain int may fill less than
  // a slot of a variadic list.
  set_thing(&thing, CMDSEP, qk_radius, &radius, CMDSEP, qk_userdefined, std::intptr_t(0), CMDSEP,
            "capped", qk_enabled, "on", CMDSEP, qk_subdivisions, &subdivisions, CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(thing.radius, 2.5f);
  EXPECT_TRUE(thing.capped);
  EXPECT_EQ(thing.subdivisions, 8);
  EXPECT_EQ(thing.word, 0) << "a zero by value does not end the list";
}

TEST_F(ArgsTest, AKeywordThatTheCommandLacksIsSkippedWithItsValues) {
  const float radius = 2.5f;
  Thing thing;
  // One unknown keyword has two values and a separator after it, the other is the last of the
  // list. The radius between them must still be read.
  set_thing(&thing, qk_translate, &radius, &radius, CMDSEP, qk_radius, &radius, CMDSEP, qk_scale,
            &radius, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN2 ERR_BAD_TOKEN2");
  EXPECT_EQ(thing.radius, 2.5f);
}

TEST_F(ArgsTest, AnErrorEndsTheCommandAndKeepsWhatWasRead) {
  const float radius = 2.5f;
  Thing thing;
  // The separator after &radius is missing. parse_positive_float() has stored 2.5 by the time
  // end_group() meets the next keyword, hence the new radius and the untouched `capped`.
  set_thing(&thing, qk_radius, &radius, qk_capped, qk_enabled, qk_on, CMDEND);
  const std::vector<Reported> made = take_reports();
  ASSERT_EQ(made.size(), 1u);
  EXPECT_EQ(made[0].label, "ERR_CMDSEP_EXPECTED");
  EXPECT_NE(made[0].message.find("capped"), std::string::npos) << made[0].message;
  EXPECT_EQ(thing.radius, 2.5f);
  EXPECT_FALSE(thing.capped);
}

// Each parser with a value that it takes or refuses; verbose parsing must not read a bad slot.
TEST_F(ArgsTest, ValuesAreChecked) {
  // One slot, the parser that gets it and the report expected; an empty label means that the value
  // is taken.
  struct Case {
    Slot slot;
    std::function<bool(Args &)> parse;
    std::string label;
  };
  // Wraps a parser of one number. The output starts at -99, a value that no case passes, so a
  // change of it must go together with success.
  const auto real = [](bool (Args::*parse)(float &)) {
    return [parse](Args &args) {
      float out = -99;
      const bool ok = (args.*parse)(out);
      EXPECT_EQ(ok, out != -99) << "a refused value leaves the output alone";
      return ok;
    };
  };
  const auto integer = [](bool (Args::*parse)(int32_t &)) {
    return [parse](Args &args) {
      int32_t out = -99;
      const bool ok = (args.*parse)(out);
      EXPECT_EQ(ok, out != -99);
      return ok;
    };
  };
  const auto reals = [](bool nonneg, bool norm) {
    return [=](Args &args) {
      const float *out;
      return args.parse_float_array(3, nonneg, norm, out);
    };
  };
  const auto onoff = [](Args &args) {
    bool out;
    return args.parse_onoff(out);
  };
  const auto colour = [](Code model) {
    return [model](Args &args) {
      QvRgba out;
      return args.parse_color(model, out);
    };
  };
  const auto file_name = [](bool allow_empty) {
    return [allow_empty](Args &args) {
      const char *out;
      return args.parse_filename(allow_empty, out);
    };
  };

  // The values lie close to the limits: 1e-6 is still refused as positive and 2e-6 is taken, and
  // 1.0000001f rounds to the next float after 1. Comparisons with NaN are false, so a plain test
  // for `< 0` would let it through.
  const float minus = -1, tiny = 1e-6f, small = 2e-6f, one = 1, above = 1.0000001f, nan = NAN;
  const int32_t zero = 0, negative = -1;
  // `mixed` may pass as not negative but not as normalised, because of its 2; `bad` passes only
  // where neither is asked for; `broken` has its NaN in the middle, so looking at the first number
  // is not enough.
  const float mixed[] = {0, 0.5f, 2}, bad[] = {0.5f, -0.5f, 0.5f}, broken[] = {0, NAN, 0};
  // Marks and keywords stand where a value should be, and the 7 is no address at all: a parser
  // must refuse these without reading through them.
  const Case cases[] = {
      {CMDSEP, real(&Args::parse_float), "ERR_BAD_PARAMS_FLOATPTR"},
      {CMDEND, real(&Args::parse_float), "ERR_BAD_PARAMS_FLOATPTR"},
      {qk_zbuffer, real(&Args::parse_float), "ERR_BAD_PARAMS_FLOATPTR"},
      {&minus, real(&Args::parse_float), ""},
      {&minus, real(&Args::parse_nonneg_float), "ERR_BAD_NEG_FLOAT"},
      {&nan, real(&Args::parse_nonneg_float), "ERR_BAD_NEG_FLOAT"},
      {&tiny, real(&Args::parse_positive_float), "ERR_POS_FLOAT"},
      {&small, real(&Args::parse_positive_float), ""},
      {&one, real(&Args::parse_norm_float), ""},
      {&above, real(&Args::parse_norm_float), "ERR_BAD_NORM_FLOAT"},
      {CMDSEP, integer(&Args::parse_long), "ERR_BAD_PARAMS_LONGPTR"},
      {&zero, integer(&Args::parse_nonneg_long), ""},
      {&negative, integer(&Args::parse_nonneg_long), "ERR_BAD_NEG_LONG"},
      {&zero, integer(&Args::parse_posnz_long), "ERR_BAD_POSNZ_LONG"},
      {CMDSEP, reals(true, false), "ERR_BAD_PARAMS_FLOATPTR2"},
      {mixed, reals(true, false), ""},
      {mixed, reals(true, true), "ERR_BAD_NORM_FLOAT2"},
      {bad, reals(false, false), ""},
      {bad, reals(true, false), "ERR_BAD_NEG_FLOAT2"},
      {broken, reals(true, false), "ERR_BAD_NEG_FLOAT2"},
      {CMDSEP, onoff, "ERR_BAD_PARAMS_ONOFF"},
      {"ON", onoff, "ERR_BAD_TOKEN"},
      {reinterpret_cast<Slot>(7), onoff, "ERR_BAD_TOKEN"},
      {"off", onoff, ""},
      {CMDEND, colour(tok::RGB), "ERR_BAD_PARAMS_COLOR"},
      {bad, colour(tok::RGB), "ERR_BAD_COLOR_COMP"},
      {"red", colour(tok::COLORNAME), ""},
      {"", file_name(false), "ERR_BAD_NAME4"},
      {"", file_name(true), ""},
      {"\"a b\"", file_name(false), ""},
      {qk_file, file_name(true), "ERR_BAD_PARAMS_FN_PTR"},
  };
  for (const bool verbose : {false, true}) {
    current_scene_state()->verbose_parsing = verbose;
    for (size_t i = 0; i < std::size(cases); ++i) {
      // One slot and no end mark after it, so a parser that looked further would leave the array.
      const Slot slots[] = {cases[i].slot};
      Args args("Test()", slots);
      args.set_keyword(qk_radius);
      EXPECT_EQ(cases[i].parse(args), cases[i].label.empty()) << "case " << i;
      EXPECT_EQ(reports(), cases[i].label) << "case " << i;
    }
  }
  current_scene_state()->verbose_parsing = false;
}

TEST_F(ArgsTest, ARefusedChoiceNamesTheOthers) {
  const Slot slots[] = {qk_zaxis};
  Args args("Test()", slots);
  args.set_keyword(qk_upaxis);
  QdToken out = nullptr;
  // The refusal makes one report for itself and one more for each permitted token, numbered from
  // 1.
  EXPECT_FALSE(args.parse_token_list(out, {qk_xaxis, qk_yaxis}));
  EXPECT_EQ(out, nullptr);
  const std::vector<Reported> made = take_reports();
  ASSERT_EQ(made.size(), 3u);
  EXPECT_EQ(made[0].label, "ERR_BAD_TOKEN_LIST");
  EXPECT_EQ(made[1].message, "     Sub-token no. 1 = 'xaxis'\n");
  EXPECT_EQ(made[2].message, "     Sub-token no. 2 = 'yaxis'\n");
}

TEST_F(ArgsTest, Transformations) {
  const float angle = 30;
  const QdVector a = {1, 2, 3}, b = {4, 5, 6};
  // The calls share one Args and each goes on where the last one stopped: rotate takes the axis
  // and the angle, shear begins at &a, and a third.x of 4 shows that scale reached the second &b.
  const Slot slots[] = {"yaxis", &angle, &a, &b, &angle, &b, &a};
  Args args("Test()", slots);
  Transformation t;
  ASSERT_TRUE(args.parse_transformations(qk_rotate, t));
  EXPECT_EQ(t.kind, tok::ROTATE);
  EXPECT_EQ(t.axis, tok::Y_AXIS);
  EXPECT_EQ(t.angle, 30);
  ASSERT_TRUE(args.parse_transformations(qk_shear, t));
  EXPECT_EQ(t.first.z, 3);
  EXPECT_EQ(t.second.z, 6);
  ASSERT_TRUE(args.parse_transformations(qk_scale, t));
  EXPECT_EQ(t.third.x, 4);
  // An unknown kind must leave `t` as the scaling filled it.
  EXPECT_FALSE(args.parse_transformations(qk_zbuffer, t));
  EXPECT_EQ(t.kind, tok::SCALE);
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN");
}

TEST_F(ArgsTest, Answers) {
  QdToken flag = nullptr;
  const Slot slots[] = {qk_enabled, &flag, CMDSEP};
  Args args("Test()", slots);
  EXPECT_TRUE(args.inquire_enabled(true));
  EXPECT_EQ(flag, qk_on);
  // The next slot is CMDSEP where the address for an answer should be, so nothing may be written.
  EXPECT_FALSE(args.answer(1.0f));
  EXPECT_EQ(reports(), "ERR_UNEXPECTED_END");
}

TEST_F(ArgsTest, HandleNames) {
  const struct {
    const char *name;
    bool is_file;
    const char *label;
  } cases[] = {
      {"lamp post", false, ""},
      {"zbuffer", false, ""},
      {"%&!", false, ""},
      {nullptr, false, "ERR_BAD_NAME1"},
      {CMDSEP, false, "ERR_BAD_NAME1"},
      {" lamp", false, "ERR_BAD_NAME2"},
      {"\"lamp", false, "ERR_BAD_NAME2"},
      {"la\"mp", false, "ERR_BAD_NAME3"},
      {"", true, "ERR_BAD_NAME4"},
      {qk_light, true, "ERR_BAD_NAME5"},
      {" a\"b", true, ""},
  };
  for (const auto &[name, is_file, label] : cases) {
    // Neither 0 nor 1, so the comparison below also shows that an answer was written.
    QdInt valid = -1;
    // A text in memory of its own: the literal "zbuffer" could be merged with the keyword's.
    const std::string copy = name && name != CMDSEP && !is_token(name) ? name : "";
    // An empty copy means null, CMDSEP, a keyword or a name that is empty itself; these go in by
    // their own pointer.
    Qv_Verify_Handle_Name(copy.empty() ? name : copy.c_str(), is_file, &valid);
    EXPECT_EQ(valid, *label == '\0') << label;
    EXPECT_EQ(reports(), label);
  }
}

TEST_F(ArgsTest, AnySlotCanBePrinted) {
  const float number = 0.1f;
  const std::string long_text(500, 'x');
  EXPECT_EQ(slot_text(CMDEND), "CMDEND");
  EXPECT_EQ(slot_text(CMDSEP), "CMDSEP");
  EXPECT_EQ(slot_text(reinterpret_cast<Slot>(65535)), "65535");
  EXPECT_EQ(slot_text(qk_zbuffer), "zbuffer");
  // The bytes of 0.1f are CD, CC, CC and 3D, which make no readable text, so only the dots are
  // left.
  EXPECT_EQ(slot_text(&number), "...");
  EXPECT_EQ(slot_text(long_text.c_str()), std::string(60, 'x') + "...");
}

}  // namespace
