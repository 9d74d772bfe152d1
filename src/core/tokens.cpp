#include "core/tokens.h"

#include "core/choices.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <string_view>

#include "core/args.h"
#include "core/report.h"
#include "core/scene_state.h"

#define DEFINE_TOKEN(word) QdToken qk_##word = nullptr;
QUIVEX_KEYWORDS(DEFINE_TOKEN)
#undef DEFINE_TOKEN

namespace qv {
namespace {

// The texts lie one behind the other, so that one comparison of addresses tells a token.
#define KEYWORD_TEXT(word) #word "\0"
constexpr char kTexts[] = QUIVEX_KEYWORDS(KEYWORD_TEXT);
#undef KEYWORD_TEXT

struct KeywordIndex {
  std::array<uint16_t, kw_count> offset = {};               ///< of a keyword's text
  std::array<uint16_t, std::size(kTexts)> keyword_at = {};  ///< the keyword that holds a byte
};

constexpr KeywordIndex kIndex = [] {
  KeywordIndex index;
  size_t position = 0;
  for (uint16_t keyword = 0; keyword < kw_count; ++keyword) {
    index.offset[keyword] = static_cast<uint16_t>(position);
    do {
      index.keyword_at[position] = keyword;
    } while (kTexts[position++] != '\0');
  }
  return index;
}();

constexpr const char *text_of(size_t keyword) {
  return kTexts + kIndex.offset[keyword];
}

static_assert(
    [] {
      for (size_t i = 1; i < kw_count; ++i) {
        if (std::string_view(text_of(i - 1)) >= text_of(i)) return false;
      }
      return true;
    }(),
    "the keywords are out of order");

constexpr TokenCode kEntityKinds[] = {
    {kw_camera, tok::CAMERA},   {kw_instance, tok::INSTANCE}, {kw_group, tok::GROUP},
    {kw_light, tok::LIGHT},     {kw_object, tok::OBJECT},     {kw_outputdriver, tok::OUTPUTDRIVER},
    {kw_surface, tok::SURFACE}, {kw_texture, tok::TEXTURE},
};

Code code_or_fatal(Choices table, QdToken token, const char *caller) {
  const Code code = code_of(table, token);
  if (!code) report_unknown_code(caller);
  return code;
}

QdToken token_or_fatal(Choices table, Code code, const char *caller) {
  const QdToken token = token_of(table, code);
  if (!token) report_unknown_code(caller);
  return token;
}

}  // namespace

void init_keywords() {
#define SET_TOKEN(word) qk_##word = text_of(kw_##word);
  QUIVEX_KEYWORDS(SET_TOKEN)
#undef SET_TOKEN
}

bool is_token(const void *value) {
  // std::less orders pointers to different objects as well.
  const std::less<const void *> before;
  return !before(value, kTexts) && !before(text_of(kw_count - 1), value);
}

Keyword keyword_of(QdToken token) {
  return is_token(token) ? static_cast<Keyword>(kIndex.keyword_at[token - kTexts])
                         : kw_000_FIRST_KEYWORD;
}

QdToken token_of(Keyword keyword) {
  return text_of(keyword);
}

QdToken find_token(const void *value) {
  if (is_token(value)) return static_cast<QdToken>(value);
  const bool registered = qk_zzz_LAST_KEYWORD != nullptr;
  if (is_small_value(value) || !registered) return nullptr;

  const char *text = static_cast<const char *>(value);
  size_t low = 0, high = kw_count;
  while (low < high) {
    const size_t middle = (low + high) / 2;
    const int order = std::strcmp(text, text_of(middle));
    if (order == 0) return text_of(middle);
    if (order < 0) {
      high = middle;
    } else {
      low = middle + 1;
    }
  }
  return nullptr;
}

bool verbose_parsing() {
  const SceneState *scene = current_scene_state();
  return scene && scene->verbose_parsing;
}

QdToken check_token(const char *caller, const void *value) {
  if (verbose_parsing()) report(Severity::info, "INFO_PARSING_TOKEN", caller, slot_text(value));
  const QdToken token = find_token(value);
  if (!token) {
    if (value == CMDEND) {
      report(Severity::error, "ERR_BUG_CMDEND", caller);
    } else if (value == CMDSEP) {
      report(Severity::error, "ERR_BUG_CMDSEP", caller);
    } else {
      report(Severity::error, "ERR_BAD_TOKEN", caller, slot_text(value));
    }
  }
  return token;
}

Code code_of(Choices table, QdToken token) {
  if (!is_token(token)) return 0;
  const auto row = std::ranges::find(table, keyword_of(token), &TokenCode::keyword);
  return row == table.end() ? Code(0) : row->code;
}

QdToken token_of(Choices table, Code code) {
  const auto row = std::ranges::find(table, code, &TokenCode::code);
  return row == table.end() ? nullptr : token_of(row->keyword);
}

int16_t file_code_of(Choices table, Code code) {
  const auto row = std::ranges::find(table, code, &TokenCode::code);
  return row == table.end() ? int16_t(-1) : row->file_code;
}

Code code_of_file(Choices table, int file_code) {
  if (file_code < 0) return 0;
  const auto row = std::ranges::find(table, file_code, &TokenCode::file_code);
  return row == table.end() ? Code(0) : row->code;
}

Code entity_token_to_code(QdToken kind) {
  return code_of(kEntityKinds, kind);
}

QdToken convert_filter_to_token(Code filter) {
  const QdToken token = token_of(kTextureFilters, filter);
  return token ? token : qk_ewa;
}

Code image_type_code(QdToken type) {
  return code_or_fatal(kImageFileTypes, type, running_command());
}
QdToken image_type_token(Code type) {
  return token_or_fatal(kImageFileTypes, type, running_command());
}

Code culling_code(QdToken culling) {
  return code_or_fatal(kCullings, culling, "Convert_CullingType_To_Short()");
}
QdToken culling_token(Code culling) {
  return token_or_fatal(kCullings, culling, running_command());
}

}  // namespace qv

QdToken Qv_Inquire_Token(const char *text) {
  const char *caller = "QV_Inquire_Token()";
  const QdToken token = qv::check_token(caller, text);
  if (!token) qv::report(qv::Severity::fatal, "FATAL_INQ_TOKEN", caller);
  return token;
}
