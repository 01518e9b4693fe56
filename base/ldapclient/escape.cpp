/*
 * Escapes text byte by byte for two LDAP syntaxes: in a filter, special bytes, NUL and non-ASCII
 * ones become a backslash and two hex digits, while a name keeps its bytes, puts a backslash
 * before special ones and uses hex for NUL alone.
 */
#include "base/ldapclient/escape.h"

#include "base/text/ascii.h"

namespace lumeris::ldapclient {
namespace {

void AppendHexPair(std::string& escaped, char byte) {
  const auto value = static_cast<unsigned char>(byte);
  escaped += {'\\', text::LowerHexDigit(value >> 4U), text::LowerHexDigit(value)};
}

}  // namespace

std::string EscapeFilter(std::string_view value) {
  std::string escaped;
  for (const char byte : value) {
    if (byte == '\0' || !text::IsAscii(byte) || std::string_view(R"(()*\)").contains(byte)) {
      AppendHexPair(escaped, byte);
    } else {
      escaped += byte;
    }
  }
  return escaped;
}

std::string EscapeDN(std::string_view value) {
  std::string escaped;
  for (size_t at = 0; at < value.size(); ++at) {
    const char byte = value[at];
    const bool isFirst = at == 0;
    const bool isLast = at + 1 == value.size();
    if (byte == '\0') {
      AppendHexPair(escaped, byte);
      continue;
    }
    if (std::string_view(R"("+,;<=>\)").contains(byte) || (byte == '#' && isFirst) ||
        (byte == ' ' && (isFirst || isLast))) {
      escaped += '\\';
    }
    escaped += byte;
  }
  return escaped;
}

}  // namespace lumeris::ldapclient
