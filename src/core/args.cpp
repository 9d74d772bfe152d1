/*
 * Turns the slots of a command's argument list into checked values. fetch() supplies each slot,
 * first what was put in front of the list and then the va_list or the built span, and next() adds
 * the memory of having reached the end. On top of these, next_group() finds a keyword, the value
 * parsers take what follows it, and end_group() or skip_bad_token() reads up to the next
 * separator. The parsers stack up: the bounded numbers call parse_float() or parse_long(), and
 * table settings go through parse_code() to parse_allowed(). Reports quote the shared caller_ and
 * keyword_, so the keyword has to be set before its values are read.
 */
#include "core/args.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/choices.h"
#include "core/colour.h"
#include "core/colour_names.h"
#include "core/library.h"
#include "core/message_format.h"
#include "core/report.h"

namespace qv {
namespace {

constexpr TokenCode kTransformations[] = {
    {kw_matrix, tok::MATRIX}, {kw_rotate, tok::ROTATE},       {kw_rotate3d, tok::ROTATE3D},
    {kw_shear, tok::SHEAR},   {kw_translate, tok::TRANSLATE}, {kw_scale, tok::SCALE},
};

// The row order is what a host sees when parse_code() refuses a word: hsv is listed as sub-token 1
// and rgb as 4.
constexpr TokenCode kColourModels[] = {
    {kw_hsv, tok::HSV},
    {kw_hls, tok::HLS},
    {kw_cmy, tok::CMY},
    {kw_rgb, tok::RGB},
    {kw_rgb2, tok::RGB2},
    {kw_YIQ, tok::YIQ},
    {kw_XYZ1, tok::XYZ1},
    {kw_xyY1, tok::xyY1},
    {kw_XYZ2, tok::XYZ2},
    {kw_xyY2, tok::xyY2},
    {kw_XYZ3, tok::XYZ3},
    {kw_xyY3, tok::xyY3},
    {kw_colorname, tok::COLORNAME},
};

// An exclusive bound: parse_positive_float() refuses 1e-6 itself along with everything below it.
constexpr float kSmallestPositive = 1e-6f;

// The range tests are phrased so that a value that is no number fails them.
bool is_nonneg(float value) {
  return value >= 0;
}
bool is_norm(float value) {
  return value >= 0 && value <= 1;
}

/// Reports a value that the keyword being read does not take.
bool refuse(const Args &args, ReportLabel<const char *, QdToken> label) {
  // The constant false lets a parser report and fail in a single return statement. Labels that
  // take other arguments than caller and keyword go to report() directly.
  report(Severity::error, label, args.caller(), args.keyword());
  return false;
}

bool is_printable(char c) {
  // ASCII 32 to 126. Bytes of 128 and more fail whether char is signed, where they are negative,
  // or unsigned, where they lie above '~'.
  return c >= ' ' && c <= '~';
}

}  // namespace

std::string slot_text(Slot slot) {
  if (slot == CMDEND) return "CMDEND";
  if (slot == CMDSEP) return "CMDSEP";
  // A small value is printed as a number, since it must not be followed as an address below.
  if (is_small_value(slot)) return std::to_string(reinterpret_cast<uintptr_t>(slot));

  // It may as well be the address of numbers: reading stops at the first byte that is no text.
  constexpr size_t kLongest = 60;
  const char *text = static_cast<const char *>(slot);
  std::string out;
  while (out.size() < kLongest && is_printable(text[out.size()])) out += text[out.size()];
  // The loop stops at 60 characters, at an unprintable byte or at the terminator, and only the
  // last means the text is whole. A text of 60 characters is shown in full, one of 61 as its first
  // 60 and the dots.
  if (text[out.size()] != '\0') out += "...";
  return out;
}

// The order of the tests matters: a marker is no address, so it has to be ruled out before *name
// is read. Only the first failure is reported.
bool check_handle_name(const char *caller, const char *name, bool is_file_name) {
  if (Args::is_marker(name)) {
    report(Severity::error, "ERR_BAD_NAME1", caller);
  } else if (*name == '\0') {
    report(Severity::error, "ERR_BAD_NAME4", caller);
  } else if (is_token(name)) {
    report(Severity::error, "ERR_BAD_NAME5", caller);
  } else if (is_file_name) {
    // File names leave here, before the character rules, so they may begin with a space or contain
    // quotes.
    return true;
  } else if (!is_printable(*name) || *name == ' ' || *name == '"') {
    // Printability and the space are tested on the first character only: "a b" passes, " ab" does
    // not.
    report(Severity::error, "ERR_BAD_NAME2", caller, name);
  } else if (std::strchr(name, '"')) {
    report(Severity::error, "ERR_BAD_NAME3", caller, name);
  } else {
    return true;
  }
  return false;
}

// --- slots ---------------------------------------------------------------------------------------

Slot Args::fetch() {
  // An implied separator comes before a slot held in ahead_, so that the held word begins the next
  // group instead of continuing this one.
  if (separator_ahead_) {
    separator_ahead_ = false;
    return CMDSEP;
  }
  if (has_ahead_) {
    has_ahead_ = false;
    return ahead_;
  }
  // Once CMDEND has been taken by next(), the variadic list must not be touched again: va_arg past
  // the last argument is undefined.
  if (ended_) return CMDEND;
  if (variadic_) return va_arg(list_, Slot);
  return position_ < slots_.size() ? slots_[position_++] : CMDEND;
}

Slot Args::next() {
  const Slot slot = fetch();
  // Set here and not in fetch(), because peek() has not consumed the end yet and next_word() may
  // get the same bits as an ordinary value.
  if (slot == CMDEND) ended_ = true;
  return slot;
}

Slot Args::peek() {
  if (separator_ahead_) return CMDSEP;
  // Fetching and holding the slot again makes repeated peeks give the same answer. A held CMDEND
  // sets ended_ only when next() takes it.
  ahead_ = fetch();
  has_ahead_ = true;
  return ahead_;
}

intptr_t Args::next_word() {
  // Goes past next() on purpose: a zero or null read here must not mark the list as ended.
  return reinterpret_cast<intptr_t>(fetch());
}

// --- groups --------------------------------------------------------------------------------------

QdToken Args::next_group() {
  // Separators in a row, or in front of the first keyword, count as one, so empty groups are
  // passed over.
  Slot slot = next();
  while (slot == CMDSEP) slot = next();
  if (slot == CMDEND) return nullptr;
  const QdToken keyword = check_token(caller_, slot);
  // A word that is no keyword leaves the previous one in place. The null result then looks like
  // the end of the list, and ended() tells the two apart.
  if (keyword) keyword_ = keyword;
  return keyword;
}

bool Args::skip_bad_token() {
  refuse(*this, "ERR_BAD_TOKEN2");
  // The number of values of an unknown keyword is not known, so everything up to the next marker
  // is dropped.
  Slot slot = next();
  while (!is_marker(slot)) slot = next();
  return slot == CMDSEP;
}

bool Args::end_group() {
  const Slot slot = next();
  // CMDEND is good here too. The next call of next_group() then gets CMDEND again through ended_
  // and finishes the loop normally.
  if (is_marker(slot)) return true;
  report(Severity::error, "ERR_CMDSEP_EXPECTED", caller_, slot_text(slot), keyword_);
  return false;
}

bool Args::expect_end() {
  if (next() == CMDEND) return true;
  report(Severity::error, "ERR_CMDEND_EXPECTED2", caller_);
  return false;
}

bool Args::end_list() {
  const Slot slot = next();
  if (slot == CMDEND) return true;
  report(Severity::error, "ERR_CMDEND_EXPECTED", caller_, slot_text(slot), keyword_);
  return false;
}

// --- pointers and names --------------------------------------------------------------------------

bool Args::parse_raw_pointer(Slot &out) {
  if (verbose_parsing()) {
    report(Severity::info, "INFO_PARSING_ABOUT_TO", caller_, "general purpose pointer.");
  }
  const Slot slot = next();
  // Tested before the assignment, so a list that ends too early leaves the caller's pointer as it
  // was.
  if (is_bad_value(slot)) return refuse(*this, "ERR_BAD_PARAMS_PTR");
  out = slot;
  return true;
}

bool Args::parse_filename(bool allow_empty, const char *&out) {
  const Slot slot = next();
  if (verbose_parsing()) {
    report(Severity::info, "INFO_PARSING_FILENAME", caller_, slot_text(slot));
  }
  if (is_bad_value(slot)) return refuse(*this, "ERR_BAD_PARAMS_FN_PTR");
  const char *name = static_cast<const char *>(slot);
  const bool is_empty = *name == '\0';
  // With allow_empty an empty name skips the check, which would otherwise refuse it. Markers and
  // keywords were already turned away above, so *name could be read.
  if (!(is_empty && allow_empty) && !check_handle_name(caller_, name, true)) return false;
  out = name;
  return true;
}

bool Args::parse_handle_name(const char *&out) {
  const char *name;
  // Read into a local first: a pointer that is acceptable but names something invalid must not
  // reach the output.
  if (!parse_pointer(name) || !check_handle_name(caller_, name)) return false;
  out = name;
  return true;
}

// --- numbers -------------------------------------------------------------------------------------

template <class T>
const T *Args::next_value() {
  const Slot slot = next();
  // Null stands for a marker or a keyword found in place of the address. The type behind the
  // address cannot be checked, so T has to match what the command documents.
  return is_bad_value(slot) ? nullptr : static_cast<const T *>(slot);
}

bool Args::parse_float(float &out) {
  const float *value = next_value<float>();
  if (!value) return refuse(*this, "ERR_BAD_PARAMS_FLOATPTR");
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_QdFLOAT", caller_, *value);
  out = *value;
  return true;
}

bool Args::parse_nonneg_float(float &out) {
  float value;
  if (!parse_float(value)) return false;
  if (!is_nonneg(value)) return refuse(*this, "ERR_BAD_NEG_FLOAT");
  out = value;
  return true;
}

bool Args::parse_positive_float(float &out) {
  float value;
  if (!parse_float(value)) return false;
  // Written as a negated comparison so that a value that is no number is refused as well; `value
  // <= kSmallestPositive` would let it through.
  if (!(value > kSmallestPositive)) return refuse(*this, "ERR_POS_FLOAT");
  out = value;
  return true;
}

bool Args::parse_norm_float(float &out) {
  float value;
  if (!parse_float(value)) return false;
  if (!is_norm(value)) return refuse(*this, "ERR_BAD_NORM_FLOAT");
  out = value;
  return true;
}

bool Args::parse_float_array(int n, bool nonneg, bool norm, const float *&out) {
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_QdFLOAT_ARR", caller_);
  const float *values = next_value<float>();
  if (!values) {
    report(Severity::error, "ERR_BAD_PARAMS_FLOATPTR2", caller_, n, keyword_);
    return false;
  }
  // Tested before the sign, so with both flags set a -0.5 is reported as outside 0 to 1.
  if (norm && !std::all_of(values, values + n, is_norm)) {
    report(Severity::error, "ERR_BAD_NORM_FLOAT2", caller_, keyword_, n);
    return false;
  }
  if (nonneg && !std::all_of(values, values + n, is_nonneg)) {
    report(Severity::error, "ERR_BAD_NEG_FLOAT2", caller_, keyword_, n);
    return false;
  }
  // The output points into the host's own array; a caller that needs the numbers after the command
  // has to copy them.
  out = values;
  return true;
}

bool Args::parse_long(int32_t &out) {
  const int32_t *value = next_value<int32_t>();
  if (!value) return refuse(*this, "ERR_BAD_PARAMS_LONGPTR");
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_QdINT", caller_, *value);
  out = *value;
  return true;
}

bool Args::parse_nonneg_long(int32_t &out) {
  int32_t value;
  if (!parse_long(value)) return false;
  if (value < 0) return refuse(*this, "ERR_BAD_NEG_LONG");
  out = value;
  return true;
}

bool Args::parse_posnz_long(int32_t &out) {
  int32_t value;
  if (!parse_long(value)) return false;
  if (value < 1) return refuse(*this, "ERR_BAD_POSNZ_LONG");
  out = value;
  return true;
}

bool Args::parse_nonneg_short(int16_t &out) {
  int32_t value;
  if (!parse_nonneg_long(value)) return false;
  // Checked before the narrowing cast, which would turn 40000 into -25536. The report is the one
  // for negative values.
  if (value > INT16_MAX) return refuse(*this, "ERR_BAD_NEG_LONG");
  out = static_cast<int16_t>(value);
  return true;
}

bool Args::parse_posnz_short(int16_t &out) {
  int32_t value;
  if (!parse_posnz_long(value)) return false;
  if (value > INT16_MAX) return refuse(*this, "ERR_BAD_POSNZ_LONG");
  out = static_cast<int16_t>(value);
  return true;
}

bool Args::parse_long_array(int n, bool nonneg, const int32_t *&out) {
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_QdINT_ARR", caller_);
  const int32_t *values = next_value<int32_t>();
  if (!values) {
    report(Severity::error, "ERR_BAD_PARAMS_LONGPTR2", caller_, n, keyword_);
    return false;
  }
  if (nonneg && std::any_of(values, values + n, [](int32_t value) { return value < 0; })) {
    report(Severity::error, "ERR_BAD_NEG_LONG2", caller_, keyword_, n);
    return false;
  }
  out = values;
  return true;
}

bool Args::parse_oversample(int16_t &x, int16_t &y) {
  const int32_t *samples;
  if (!parse_long_array(2, true, samples)) return false;
  const auto fits = [](int32_t factor) { return factor >= 1 && factor <= INT16_MAX; };
  // Both factors or neither: {4, 0} changes nothing, not even x.
  if (fits(samples[0]) && fits(samples[1])) {
    x = static_cast<int16_t>(samples[0]);
    y = static_cast<int16_t>(samples[1]);
  } else {
    report(Severity::error, "ERR_AA_OSP", caller_);
  }
  // A factor of 0 or above INT16_MAX is reported yet still answers true, so the command goes on
  // with its old setting. A negative one has already failed in parse_long_array().
  return true;
}

bool Args::parse_vector(QdVector &out) {
  const QdVector *v = next_value<QdVector>();
  if (!v) return refuse(*this, "ERR_BAD_PARAMS_VECTOR");
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_QdVECTOR", caller_, v->x, v->y, v->z);
  out = *v;
  return true;
}

// --- keywords ------------------------------------------------------------------------------------

bool Args::parse_onoff(bool &out) {
  const Slot slot = next();
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_ONOFF", caller_, slot_text(slot));
  if (is_marker(slot)) return refuse(*this, "ERR_BAD_PARAMS_ONOFF");
  const QdToken token = find_token(slot);
  if (token != qk_on && token != qk_off) {
    report(Severity::error, "ERR_BAD_TOKEN", caller_, slot_text(slot));
    return false;
  }
  out = token == qk_on;
  return true;
}

bool Args::parse_enabled(bool &out) {
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_ENABLED", caller_);
  // Only looks ahead, since expect_token() below has to read the same slot.
  if (is_marker(peek())) return refuse(*this, "ERR_UNEXPECTED_END");
  expect_token(qk_enabled);  // another word is reported, and the value still counts
  return parse_onoff(out);
}

bool Args::expect_token(QdToken expected) {
  // The slot is used up whether or not it matches, which is why parse_enabled() can go on to the
  // value after a wrong word.
  const QdToken token = check_token(caller_, next());
  if (!token) return false;
  if (token == expected) return true;
  report(Severity::error, "ERR_WRONG_TOKEN", caller_, token, expected);
  return false;
}

bool Args::parse_allowed(QdToken &out, std::span<const QdToken> allowed) {
  if (verbose_parsing()) {
    report(Severity::info, "INFO_PARSING_ABOUT_TO", caller_, "list of tokens");
  }
  const Slot slot = next();
  if (is_marker(slot)) return refuse(*this, "ERR_UNEXPECTED_END");
  const QdToken token = check_token(caller_, slot);
  // A slot without a keyword and a keyword outside the list take the same path from here: both get
  // the list of choices.
  if (token && std::ranges::find(allowed, token) != allowed.end()) {
    out = token;
    return true;
  }
  refuse(*this, "ERR_BAD_TOKEN_LIST");
  int number = 0;
  for (const QdToken choice : allowed) {
    const std::string line = format_text("     Sub-token no. %d = '%s'\n", ++number, choice);
    call_error_handler(Severity::error, "", line.c_str());
  }
  return false;
}

bool Args::parse_token_list(QdToken &out, std::initializer_list<QdToken> allowed) {
  // The span refers to the array behind the initializer list, which lives until the call returns;
  // parse_allowed() does not keep it.
  return parse_allowed(out, {allowed.begin(), allowed.size()});
}

bool Args::parse_code(Choices table, Code &out) {
  std::vector<QdToken> allowed;
  for (const TokenCode &row : table) {
    // Rows marked kFilesOnly have no word that a command may use, so they are neither accepted nor
    // listed as choices.
    if (row.keyword != kFilesOnly) allowed.push_back(token_of(row.keyword));
  }
  QdToken token;
  if (!parse_allowed(token, allowed)) return false;
  // The token came out of this table's own rows, so the lookup finds its row.
  out = code_of(table, token);
  return true;
}

bool Args::parse_axis(Code &out) {
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_AXIS", caller_, slot_text(peek()));
  return parse_code(kAxes, out);
}

// --- colours and transformations -----------------------------------------------------------------

bool Args::parse_colour_model(Code &model) {
  if (verbose_parsing()) {
    report(Severity::info, "INFO_PARSING_COLORTYPE", caller_, slot_text(peek()));
  }
  return parse_code(kColourModels, model);
}

bool Args::parse_color(Code model, QvRgba &out) {
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_COLOR", caller_);
  const Slot slot = next();
  if (is_bad_value(slot)) return refuse(*this, "ERR_BAD_PARAMS_COLOR");
  // The model, read earlier, decides what the slot points to: a text for COLORNAME, three numbers
  // otherwise.
  if (model == tok::COLORNAME) {
    const char *name = static_cast<const char *>(slot);
    if (!check_handle_name(caller_, name)) return false;
    out = lookup_colour(name);
    return true;
  }
  const QdColor &colour = *static_cast<const QdColor *>(slot);
  // Only the lower bound is tested; components above 1 go on to convert_colour().
  if (!is_nonneg(colour.r) || !is_nonneg(colour.g) || !is_nonneg(colour.b)) {
    report(Severity::error, "ERR_BAD_COLOR_COMP", caller_);
    return false;
  }
  out = opaque(convert_colour(model, colour));
  return true;
}

bool Args::parse_transformations(QdToken kind, Transformation &out) {
  if (verbose_parsing()) {
    report(Severity::info, "INFO_PARSING_ABOUT_TO", caller_, "transformation");
  }
  // The reports of the values below then name the transformation's keyword.
  keyword_ = kind;
  Transformation read;
  read.kind = code_of(kTransformations, kind);
  const auto read_values = [&] {
    switch (read.kind) {
      case tok::MATRIX: {
        const QdMatrix *matrix;
        if (!parse_pointer(matrix)) return false;
        read.matrix = *matrix;
        return true;
      }
      case tok::ROTATE:
        // Operands are read in list order, and && stops at the first failure, so no further slots
        // are taken.
        return parse_axis(read.axis) && parse_float(read.angle);
      case tok::ROTATE3D:
      case tok::SHEAR:
        return parse_vector(read.first) && parse_vector(read.second) && parse_float(read.angle);
      case tok::TRANSLATE:
      case tok::SCALE:
        return parse_vector(read.third);
      default:
        report(Severity::error, "ERR_BAD_TOKEN", "QV_Parse_Transformations()", slot_text(kind));
        return false;
    }
  };
  if (!read_values()) return false;
  // Assigned as a whole after all values were good: a failed third value leaves no half-filled
  // transformation behind.
  out = read;
  return true;
}

// --- answers -------------------------------------------------------------------------------------

Slot Args::next_output_slot() {
  const Slot slot = next();
  if (!is_marker(slot)) return slot;
  refuse(*this, "ERR_UNEXPECTED_END");
  // answer() takes this null as failure and returns before writing through it.
  return nullptr;
}

bool Args::inquire_enabled(bool flag) {
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_ENABLED", caller_);
  if (is_marker(peek())) return refuse(*this, "ERR_UNEXPECTED_END");
  // As in parse_enabled(), a wrong word is reported but the answer is still written to the slot
  // after it.
  expect_token(qk_enabled);
  return answer<QdToken>(flag ? qk_on : qk_off);
}

}  // namespace qv

// The exported form of check_handle_name(): an invalid name is reported through the same labels,
// besides the answer in *valid.
void Qv_Verify_Handle_Name(const char *name, QdShort is_file_name, QdInt *valid) {
  const char *caller = "Qv_Verify_Handle_Name()";
  qv::api_definition_entry_check(caller);
  *valid = qv::check_handle_name(caller, name, is_file_name != 0);
}
