#include "pkg/services/featuremgmt/strcase/strcase.h"

#include "base/text/strings.h"

namespace lumeris::strcase {
namespace {

enum class Class { Upper, Lower, Digit, Other };

Class ClassOf(char byte) {
  if (text::IsAsciiLetter(byte)) {
    return text::IsAsciiUpper(byte) ? Class::Upper : Class::Lower;
  }
  return text::IsAsciiDigit(byte) ? Class::Digit : Class::Other;
}

}  // namespace

std::string ToScreamingDelimited(std::string_view name, char delimiter, std::string_view ignore, bool screaming) {
  constexpr std::string_view Separators = " _-.";
  name = text::TrimSpace(name);
  std::string converted;
  for (size_t i = 0; i < name.size(); ++i) {
    const Class previous = i > 0 ? ClassOf(name[i - 1]) : Class::Other;
    const Class current = ClassOf(name[i]);
    const Class next = i + 1 < name.size() ? ClassOf(name[i + 1]) : Class::Other;
    const bool classChanges =
        current != Class::Other && next != Class::Other && current != next && !(i > 0 && ignore.contains(name[i - 1]));
    const bool beginsWord = current == Class::Upper && next == Class::Lower;

    // After an acronym, as in "JSONParser".
    if (classChanges && beginsWord && previous == Class::Upper) {
      converted += delimiter;
    }
    if (Separators.contains(name[i]) && !ignore.contains(name[i])) {
      converted += delimiter;
    } else {
      converted += screaming ? text::AsciiUpper(name[i]) : text::AsciiLower(name[i]);
    }
    if (classChanges && !beginsWord) {
      converted += delimiter;
    }
  }
  return converted;
}

}  // namespace lumeris::strcase
