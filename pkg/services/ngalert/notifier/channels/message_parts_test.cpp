/*
 * Checks that cutting a text leaves no partial character, tag, entity or link behind, and that
 * text which only resembles markup is cut like any other.
 */
#include "pkg/services/ngalert/notifier/channels/message_parts.h"

#include "base/testkit/expect.h"

namespace lumeris::ngalert::channels {
namespace {

TEST(MessageParts, TextsAreNotCutWithinACharacterOrMarkup) {
  const std::tuple<std::string_view, size_t, std::string_view> cases[] = {
      {"0123456789", 10, "0123456789"},
      {"0123456789", 9, "012345..."},
      {"01234é6789", 9, "01234..."},
      {"0<b>4</b>9", 9, "0<b>4..."},
      {"0123&lt;89", 9, "0123..."},
      {"0123&#39;9", 10, "0123&#39;9"},
      {"0123&a=5;9", 9, "0123&a..."},
      {"0 < 4 > 89", 9, "0 < 4 ..."},
      {R"(0<a href="http://a?b=c&amp;d=e">9</a>)", 28, "0..."},
      {"01 [a](http://b/c) 9", 18, "01 ..."},
      {"[3] 5 (789)", 10, "[3] 5 (..."},
  };
  for (const auto& [text, limit, cut] : cases) {
    EXPECT_EQ(CutToBytes(std::string(text), limit), cut);
  }
  // Eight characters, so six may stay beside the one-character ellipsis; the sixth lies within the
  // entity, which goes as a whole.
  EXPECT_EQ(CutToCharacters("éééé&lt;", 7, "…"), "éééé…");
}

}  // namespace
}  // namespace lumeris::ngalert::channels
