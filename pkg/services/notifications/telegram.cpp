#include "pkg/services/notifications/telegram.h"

#include <algorithm>
#include <vector>

#include "base/regex/regex.h"
#include "base/text/html.h"
#include "base/text/strings.h"

namespace lumeris::notifications {
namespace {

/// Where a text holds "<", ">" or "&": tags and entities that Telegram knows, else the single character.
std::vector<regex::Match> FindMarkup(std::string_view text) {
  static const auto markup = regex::Regex::MustCompile(
      R"((?i)<(?:(a|b|blockquote|code|del|em|i|ins|pre|s|strike|strong|tg-spoiler|u)(?:\s+[a-z-]+(?:="[^"]*"|='[^']*')?)*)"
      R"(|(span)\s+class="tg-spoiler"|(tg-emoji)\s+emoji-id="\d+")\s*>)"
      R"(|</([a-z-]+)\s*>|&(?:lt|gt|amp|quot|#\d+|#x[0-9a-f]+);|[<>&])");
  return markup.FindAll(text);
}

}  // namespace

std::string EscapeForTelegram(std::string_view text) {
  const std::vector<regex::Match> markup = FindMarkup(text);
  struct OpenTag {
    std::string Name;
    size_t Index;
  };
  std::vector<OpenTag> open;
  std::vector<bool> isKept(markup.size());
  for (size_t index = 0; index < markup.size(); ++index) {
    const regex::Match& found = markup[index];
    if (found[0].starts_with('&')) {
      isKept[index] = found[0].size() > 1;
    } else if (const std::string end = text::AsciiLower(found[4]); !end.empty()) {
      const auto start = std::ranges::find(open.rbegin(), open.rend(), end, &OpenTag::Name);
      if (start != open.rend()) {
        isKept[start->Index] = isKept[index] = true;
        open.erase(std::prev(start.base()), open.end());
      }
    } else if (found[0].size() > 1) {
      open.push_back({text::AsciiLower(text::Concat(found[1], found[2], found[3])), index});
    }
  }

  std::string escaped;
  size_t done = 0;
  for (size_t index = 0; index < markup.size(); ++index) {
    escaped += text.substr(done, markup[index].Begin() - done);
    escaped += isKept[index] ? std::string(markup[index][0]) : text::EscapeHtml(markup[index][0]);
    done = markup[index].End();
  }
  escaped += text.substr(done);
  return escaped;
}

}  // namespace lumeris::notifications
