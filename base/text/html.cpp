/*
 * Escapes byte by byte, which leaves UTF-8 intact because the bytes of longer characters never
 * equal these five ASCII ones. Existing entities are escaped again: "&lt;" becomes "&amp;lt;".
 */
#include "base/text/html.h"

namespace lumeris::text {

void AppendEscapedHtml(std::string& out, std::string_view text) {
  for (const char byte : text) {
    switch (byte) {
      case '&':
        out += "&amp;";
        break;
      case '<':
        out += "&lt;";
        break;
      case '>':
        out += "&gt;";
        break;
      case '"':
        out += "&#34;";
        break;
      case '\'':
        out += "&#39;";
        break;
      default:
        out += byte;
    }
  }
}

std::string EscapeHtml(std::string_view text) {
  std::string escaped;
  // A lower bound, since replacements only lengthen the text.
  escaped.reserve(text.size());
  AppendEscapedHtml(escaped, text);
  return escaped;
}

}  // namespace lumeris::text
