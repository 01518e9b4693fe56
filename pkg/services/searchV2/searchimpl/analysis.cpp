/*
 * Turns names and queries into the two forms in which they are compared: separate words in lower
 * case, and the whole text in upper case. The word split reads one character at a time and starts
 * a word where the class changes, with exceptions for capitals.
 */
#include "pkg/services/searchV2/searchimpl/analysis.h"

#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf8.h"

namespace lumeris::searchV2 {
namespace {

enum class Class : uint8_t { Separator, Lower, Upper, Digit, Other };

Class ClassOf(char32_t rune) {
  if (rune < 0x80) {  // Nearly always.
    const char byte = static_cast<char>(rune);
    const bool isPrinted = byte > ' ' && byte < 0x7F;
    return byte >= 'a' && byte <= 'z'         ? Class::Lower
           : byte >= 'A' && byte <= 'Z'       ? Class::Upper
           : byte >= '0' && byte <= '9'       ? Class::Digit
           : isPrinted || text::IsSpace(rune) ? Class::Separator
                                              : Class::Other;
  }
  return text::IsSpace(rune)   ? Class::Separator
         : text::IsLower(rune) ? Class::Lower
         : text::IsUpper(rune) ? Class::Upper
         : text::IsDigit(rune) ? Class::Digit
                               : Class::Other;
}

}  // namespace

std::vector<std::string> WordsOf(std::string_view text) {
  std::vector<std::string> words;
  Class previous = Class::Separator;
  size_t length = 0;  // Of the present word, in characters.
  while (!text.empty()) {
    const text::DecodedRune rune = text::DecodeRune(text);
    text.remove_prefix(rune.Size);
    const Class current = ClassOf(rune.Rune);
    if (current != Class::Separator) {
      const bool isCapitalised = previous == Class::Upper && current == Class::Lower && length == 1;
      // Looks one character ahead, so that the last capital of a run goes to the word behind it:
      // in "CPUUsage" the second U stands before "s" and begins "usage". For the same reason
      // "CPUs" gives "cp" and "us".
      const bool beginsCapitalised =
          previous == Class::Upper && current == Class::Upper && ClassOf(text::DecodeRune(text).Rune) == Class::Lower;
      if ((current != previous && !isCapitalised) || beginsCapitalised) {
        words.emplace_back();
        length = 0;
      }
      text::AppendRune(words.back(), text::ToLower(rune.Rune));
      ++length;
    }
    // Separators are remembered too. So the first character after one, or of the text, opens a
    // word, and `words.back()` has something to return.
    previous = current;
  }
  return words;
}

std::string FormatForNameSortField(std::string_view text) {
  return std::string(text::Trim(text::ToUpper(text), " "));
}

}  // namespace lumeris::searchV2
