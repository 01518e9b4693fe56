#pragma once

#include <string>
#include <string_view>

/// Classes and case of Unicode characters, from tables frozen in this repository (scripts/generate-text-tables), so
/// that every instance and every machine gives the same results. Case is mapped one character to one, without
/// regard to language. Bytes that are not UTF-8 come out as U+FFFD.
namespace lumeris::text {

bool IsLetter(char32_t rune);
bool IsUpper(char32_t rune);
bool IsLower(char32_t rune);

/// A decimal digit of any script.
bool IsDigit(char32_t rune);

/// The White_Space property: the six of ASCII, U+0085, U+00A0 and the typographic spaces.
bool IsSpace(char32_t rune);

/// A letter, mark, number, punctuation, symbol or the ASCII space.
bool IsPrint(char32_t rune);

char32_t ToLower(char32_t rune);
char32_t ToUpper(char32_t rune);
char32_t ToTitle(char32_t rune);

std::string ToLower(std::string_view text);
std::string ToUpper(std::string_view text);

/// Simple case folding: two texts that differ only in case fold to the same key.
std::string Fold(std::string_view text);
bool EqualFold(std::string_view left, std::string_view right);

/// The first letter of each word in title case, the rest unchanged: "an ADMIN" gives "An ADMIN". Words end at white
/// space and at ASCII punctuation other than "_".
std::string CapitalizeWords(std::string_view text);

/// The first letter of each word in title case, the rest in lower case: "an ADMIN's day" gives "An Admin's Day".
/// Words are letters, digits, marks and "_", and go on across a single apostrophe, full stop or colon.
std::string TitleCase(std::string_view text);

}  // namespace lumeris::text
