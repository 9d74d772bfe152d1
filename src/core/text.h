// Small text helpers. Only the 26 ASCII letters have a case.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qv {

std::string string_to_lower(std::string_view text);
std::string string_to_upper(std::string_view text);
int string_compare_nocase(std::string_view a, std::string_view b);

/// Without blanks and tabs at both ends.
std::string_view string_trim_blanks(std::string_view text);

/// The parts of a text between any of the separators, empty parts included.
std::vector<std::string_view> split(std::string_view text, std::string_view separators);

// Wildcard patterns: * any run of characters, ? one character, [a-z] and [!a-z] one of a class,
// \ before a character that stands for itself.

bool text_has_wildcards(std::string_view text);

/// What a match came to; a bad pattern has been reported. An empty text is reported and matches
/// nothing.
enum class Match { no, yes, bad_pattern };
Match pattern_match(const char *pattern, const char *text, bool ignore_case);

}  // namespace qv
