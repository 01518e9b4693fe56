/*
 * Checks, splits and decodes e-mail text. An address must match as a whole one regular expression,
 * which is built from named parts, compiled on the first call and then kept. Quoted-printable text
 * is taken line by line: blanks at the end of a line go, its bytes are decoded, and the line break
 * is put back unless a final "=" joins the lines. The first malformed line gives up the whole
 * result, so no half-decoded text gets out.
 */
#include "pkg/util/email.h"

#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"

namespace lumeris::util {
namespace {

std::string AddressPattern() {
  const std::string wide = R"(\x{A0}-\x{D7FF}\x{F900}-\x{FDCF}\x{FDF0}-\x{FFEF})";

  // Lower-case letters are enough in all these sets, because `IsEmail` lowers the address before
  // matching.
  const std::string atom = "[a-z0-9!#$%&'*+/=?^_`{|}~" + wide + "-]+";
  const std::string dotAtom = atom + R"((?:\.)" + atom + ")*";

  const std::string foldingSpace = R"((?:(?:[ \t]*\r\n)?[ \t]+)?)";
  const std::string plainItem = R"([\x01-\x08\x0B\x0C\x0E-\x1F\x7F\x21\x23-\x5B\x5D-\x7E)" + wide + "]";
  const std::string escapedItem = R"(\([\x01-\x09\x0B-\x7F)" + wide + "]";
  const std::string quoted =
      "\"(?:" + foldingSpace + "(?:" + plainItem + "|" + escapedItem + "))*" + foldingSpace + "\"";

  const std::string letterOrDigit = "[a-z0-9" + wide + "]";
  const std::string label = letterOrDigit + "(?:[a-z0-9._~" + wide + "-]*" + letterOrDigit + ")?";
  const std::string letter = "[a-z" + wide + "]";
  const std::string lastLabel = letter + "(?:[a-z0-9_~" + wide + "-]*" + letter + ")?";

  return "(?:" + dotAtom + "|" + quoted + ")@(?:" + label + R"(\.)+)" + lastLabel + R"(\.?)";
}

/// Appends one line, without its line break, and tells whether it was well formed.
bool AppendDecodedLine(std::string& out, std::string_view line) {
  while (!line.empty()) {
    const char byte = line.front();
    line.remove_prefix(1);
    if (byte == '=') {
      // An escape cut short by the end of the line, such as "=4", is malformed too.
      if (line.size() < 2 || !text::IsHexDigit(line[0]) || !text::IsHexDigit(line[1])) {
        return false;
      }
      // For "=C3" this is 12 * 16 + 3 = 195, one byte of a UTF-8 character.
      out += static_cast<char>(text::HexDigitValue(line[0]) * 16 + text::HexDigitValue(line[1]));
      line.remove_prefix(2);
    } else if (text::IsAscii(byte) && !text::IsPrint(static_cast<char32_t>(byte)) && byte != '\t' && byte != '\r') {
      return false;
    } else {
      out += byte;
    }
  }
  return true;
}

}  // namespace

bool IsEmail(std::string_view address) {
  static const auto pattern = regex::Regex::MustCompile(AddressPattern());
  return pattern.MatchesWhole(text::ToLower(address));
}

std::vector<std::string> SplitEmails(std::string_view list) {
  return text::FieldsBy(list, "\r\n,;");
}

std::string DecodeQuotedPrintable(std::string_view encoded) {
  std::string decoded;
  for (std::string_view rest = encoded; !rest.empty();) {
    const auto [line, later, hasBreak] = text::Cut(rest, "\n");
    rest = later;
    // White space at the end of a line was added on the way, and an "=" there joins the line to the next.
    std::string_view content = text::TrimRight(line, " \t\r");
    const bool continues = text::ConsumeSuffix(content, "=");
    // A final "=" with no line break after it has nothing to join, so "=41=" comes back whole.
    if (!AppendDecodedLine(decoded, content) || (continues && !hasBreak)) {
      return std::string(encoded);
    }
    if (hasBreak && !continues) {
      // Looks at the untrimmed `line`, since `content` has already lost its "\r".
      decoded += line.ends_with('\r') ? "\r\n" : "\n";
    }
  }
  return decoded;
}

}  // namespace lumeris::util
