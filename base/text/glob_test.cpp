/*
 * Tries each pattern on one text it must accept and one it must refuse, then checks the errors of
 * malformed patterns.
 */
#include "base/text/glob.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::text {
namespace {

// The first two rows differ in separators: without any, "*" runs across "/" and ".", with them it
// stays within one label. In the row with nested braces, "b2x!" matches through the inner "2*",
// while "b!" fails because only the outer group has an empty alternative.
TEST(Glob, MatchesWholeTexts) {
  const struct {
    std::string_view pattern, separators, accepted, refused;
  } cases[] = {
      {"https://*.example.org", "", "https://a.b/c.example.org", "https://a.example.org.evil.net"},
      {"https://*.example.org", "/.", "https://a.example.org", "https://a.b.example.org"},
      {"a/**", "/", "a/b/\n\xff", "b/a/"},
      {"a?c", "/", "aöc", "a/c"},
      {"[a-cx]", "", "x", "-"},
      {"[!a-c]", "", "d", "b"},
      {"[^a-]", "", "-", "b"},
      {R"([\]])", "", "]", "\\"},
      {"{a,b{1,2*},}!", "", "b2x!", "b!"},
      {"a,b}", "", "a,b}", "a"},
      {R"(\*.+(|)$)", "", "*.+(|)$", "a.+(|)$"},
      {"", "", "", "\n"},
  };
  for (const auto& each : cases) {
    const Glob glob = MUST(Glob::Compile(each.pattern, each.separators));
    EXPECT_TRUE(glob.Matches(each.accepted)) << each.pattern;
    EXPECT_FALSE(glob.Matches(each.refused)) << each.pattern;
  }
}

TEST(Glob, RefusesMalformedPatterns) {
  for (const std::string_view pattern : {"[a", "[a-", "{a,b", "a\\"}) {
    EXPECT_FAILS(Glob::Compile(pattern), "unexpected end of input") << pattern;
  }
  EXPECT_FAILS(Glob::Compile("[]"), "empty character class");
  EXPECT_FAILS(Glob::Compile("[z-a]"), "character range z-a runs backwards");
  // The braces are balanced, so only the limit on depth can refuse this pattern.
  EXPECT_FAILS(Glob::Compile(Repeat("{", 5000) + Repeat("}", 5000)), "alternatives are nested too deeply");
}

}  // namespace
}  // namespace lumeris::text
