/*
 * Checks what expressions match and replace, what foreign patterns may cost, and how bytes that
 * are not UTF-8 are treated. An Allowance is never passed on: it bounds Regex::Compile while it is
 * in scope. A MatchingTime is asked by the caller before each match. Several tables go through
 * ReplaceAll, whose result shows the matches and their places at once.
 */
#include "base/regex/regex.h"

#include "base/regex/allowance.h"
#include "base/regex/matching_time.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::regex {
namespace {

TEST(Regex, SearchesUnlessAskedForTheWhole) {
  const auto digits = Regex::MustCompile(R"(\d+)");
  EXPECT_TRUE(digits.Matches("a12"));
  EXPECT_FALSE(digits.MatchesWhole("a12"));
  EXPECT_FALSE(digits.Matches("٣"));
  EXPECT_FALSE(Regex::MustCompile("^a$").Matches("a\n"));
  // A search would settle for "a", the first branch; matching the whole text has to take the
  // second.
  EXPECT_TRUE(Regex::MustCompile("a|ab").MatchesWhole("ab"));
}

TEST(Regex, FindsGroupsThatOutliveTheExpression) {
  // The expression is gone after this statement. The match still finds "key" because it shares
  // ownership of the names, and the text is a literal.
  const auto match = Regex::MustCompile(R"((?P<key>\w+)=(\d*)(;)?)").Find("-- size=");
  ASSERT_TRUE(match);
  EXPECT_EQ((*match)[0], "size=");
  EXPECT_EQ(match->Named("key"), "size");
  EXPECT_EQ(match->Named("other"), "");
  EXPECT_EQ(match->Begin(1), 3U);
  EXPECT_EQ(match->End(), 8U);
  // Group 2 matched an empty text, group 3 took no part, and group 4 does not exist.
  EXPECT_TRUE(match->Has(2));
  EXPECT_FALSE(match->Has(3));
  EXPECT_FALSE(match->Has(4));
  EXPECT_TRUE(Regex::MustCompile("()").Find({})->Has(1));
  EXPECT_FALSE(Regex::MustCompile("a").Find("b"));
}

TEST(Regex, Replaces) {
  const struct {
    std::string_view pattern, text, replacement, expected;
  } cases[] = {
      {R"((\w)=(?P<value>\d))", "a=1, b=2", "$value:$1", "1:a, 2:b"},
      {"(a)", "a", "${1}x $1x $9", "ax  "},
      {"a", "a", "$$1 $ ${} ${1 \\0$", "$1 $ ${} ${1 \\0$"},
      {"a*", "baaäc", "-", "-b-ä-c-"},
      {"^a", "aaa", "b", "baa"},
      {R"(\ba)", "aa a", "b", "ba b"},
      {"a|ab", "ab", "x", "xb"},
      {"<.+?>", "<a><b>", "x", "xx"},
  };
  // In "baaäc", a* matches before b, then "aa"; the empty match right after "aa" is left out, so
  // one dash stands between b and ä.
  for (const auto& each : cases) {
    EXPECT_EQ(Regex::MustCompile(each.pattern).ReplaceAll(each.text, each.replacement), each.expected) << each.pattern;
  }
  const auto word = Regex::MustCompile("[a-z]+");
  EXPECT_EQ(word.ReplaceAllLiteral("a b", "$0"), "$0 $0");
  EXPECT_EQ(word.ReplaceAllWith("a bcd", [](const Match& match) { return std::to_string(match[0].size()); }), "1 3");
}

TEST(Regex, ForeignPatternsHaveOneAllowance) {
  const auto compiled = [](std::string_view pattern, int count) {
    const Allowance allowance{{}};
    int compiled = 0;
    while (compiled < count && Regex::Compile(pattern)) {
      ++compiled;
    }
    return compiled;
  };
  EXPECT_EQ(compiled("^(?:prod|staging)-db-[0-9]+$", 10'000), 10'000);
  EXPECT_LT(compiled(R"(\pL{100})", 100), 10);
  // Reading these classes takes time, though the compiled program shows nothing of it.
  EXPECT_LT(compiled("[" + text::Repeat(R"(\pL)", 1000) + "]", 100), 10);
  EXPECT_EQ(compiled(text::Repeat("a|", 600'000), 1), 0);

  const CancelScope gone = Context().WithCancel();
  gone.Cancel();
  const Allowance allowance(gone);
  EXPECT_FAILS(Regex::Compile("a"), ErrCanceled);
  // The cancelled allowance is still in scope here, yet it does not bind the program's own
  // patterns.
  EXPECT_TRUE(Regex::MustCompile("a").Matches("a"));
}

TEST(Regex, MatchingForeignPatternsHasItsTime) {
  // Gives the number of matches that were let through. The estimate is the worst case of a search,
  // each instruction at each byte.
  const auto matched = [](std::string_view pattern, const std::string& text, Duration limit) {
    const Regex compiled = Regex::MustCompile(pattern);
    MatchingTime time({}, limit);
    int matched = 0;
    while (matched < 100 && time.Take(compiled.Size() * text.size())) {
      compiled.Matches(text);
      ++matched;
    }
    return matched;
  };
  // That is 990 copies of three optional choices, so very many instructions stay alive at each
  // byte.
  constexpr std::string_view Slow = R"(^(?:(?:.?|\S?|\w?){10}){99}$)";
  const std::string host = "host-1.example.org";
  EXPECT_EQ(matched("^host-[0-9]+$", host, 0s), 100);
  EXPECT_LT(matched(Slow, host, 0s), 10);
  EXPECT_EQ(matched(Slow, host, 1h), 100) << "the time counts, not what could take as long";
  // The estimate for 100,000 bytes is refused before the first match, since a match cannot be
  // stopped once it runs.
  EXPECT_EQ(matched(Slow, text::Repeat("a", 100'000), 2s), 0) << "nothing interrupts a match";

  const CancelScope ctx = Context().WithCancel();
  MatchingTime time(ctx);
  EXPECT_OK(time.Take(1));
  ctx.Cancel();
  EXPECT_FAILS(time.Take(1), ErrCanceled);
}

TEST(Regex, BadBytesAreCharactersLikeAnyOther) {
  EXPECT_TRUE(Regex::MustCompile("admin.*").MatchesWhole("admin\xff"));
  const auto matches = Regex::MustCompile("<(.+?)>").FindAll("\xff<\xfe\xfd>\xff<ä>");
  ASSERT_EQ(matches.size(), 2U);
  EXPECT_EQ(matches[0][1], "\xfe\xfd");
  EXPECT_EQ(matches[1][1], "ä");
  // A bad byte counts as one byte in positions, though U+FFFD would take three: six bytes precede
  // the second "<".
  EXPECT_EQ(matches[1].Begin(), 6U);
}

// \C matches one byte, so a match can end inside the character that stands in for a bad one.
TEST(Regex, PositionsStayInOrderInsideCharacters) {
  EXPECT_EQ(Regex::MustCompile(R"(\C)").ReplaceAll("\xff\xffä", "$0"), "\xff\xffä");
}

TEST(Regex, NoMatchBeginsInsideACharacter) {
  const struct {
    std::string_view pattern, text, expected;
  } cases[] = {
      {R"(\B)", "aäa€a😀a", "aäa€a😀a"},         {R"(\B)", "a\xffz", "a\xffz"},
      {R"(\B)", "abä\n€", "a<>bä<>\n<>€<>"},     {R"(x*\B|(z))", "aäz", "aä<z>"},
      {R"((?i)^a|\B(B)$)", "aaäab", "<>aäa<b>"}, {R"(\B(\.)\Q.))", "ä..)", "ä<.>"},
  };
  // A "<>" marks a match in which group 1 is empty or missing. "aäa" has none: both sides of ä are
  // word boundaries, and the place between its two bytes is no place for a match to begin.
  for (const auto& [pattern, text, expected] : cases) {
    const auto expression = Regex::MustCompile(pattern);
    EXPECT_EQ(expression.ReplaceAll(text, "<$1>"), expected) << pattern;
    // The replacement adds at least "<>", so an unchanged text means that nothing matched.
    EXPECT_EQ(expression.Matches(text), text != expected) << pattern;
  }
}

TEST(Regex, GroupsAreBounded) {
  const auto nested = [](size_t count) { return text::Repeat("(", count) + "a" + text::Repeat(")", count); };
  EXPECT_EQ(Regex::MustCompile(nested(1000)).ReplaceAll("a", "<$1000>"), "<a>");
  EXPECT_FAILS(Regex::Compile(nested(1001)), "error parsing regexp: more than 1000 groups");
  // 500 groups are within the limit by themselves; the hundred repetitions make the pattern too
  // large for them.
  EXPECT_FAILS(Regex::Compile("(?:" + text::Repeat("(a?)", 500) + "){100}"),
               "error parsing regexp: pattern too large for 500 groups");
}

TEST(Regex, ReportsBadPatterns) {
  EXPECT_FAILS(Regex::Compile("(a"), "error parsing regexp: missing ): (a");
  // RE2 has no back-references, so \1 is an error.
  EXPECT_THROW(Regex::MustCompile(R"((a)\1)"), errors::HardFailure);
}

TEST(Regex, QuoteMeta) {
  const std::string_view text = R"(a-b \.+*?()|[]{}^$ä)";
  EXPECT_EQ(QuoteMeta(text), R"(a-b \\\.\+\*\?\(\)\|\[\]\{\}\^\$ä)");
  EXPECT_TRUE(Regex::MustCompile(QuoteMeta(text)).MatchesWhole(text));
}

}  // namespace
}  // namespace lumeris::regex
