/*
 * Pins down the text and JSON forms of matchers and which values they accept. Tables pair an input
 * with the expected outcome, and matchers are mostly made by parsing, so the tests of matching
 * depend on the parser as well. Errors are compared by their text, so a change of wording shows up
 * here.
 */
#include "alertmanager/labels/matcher.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/testkit/expect.h"

namespace lumeris::alertmanager::labels {
namespace {

using testing::HasSubstr;

TEST(Matcher, TestsTheWholeValue) {
  // The value bc would pass b|c if each anchor held for one branch only. The negative types swap
  // the two lists. A dot does not match a line break, so .* refuses the value that contains one.
  const struct {
    std::string Matcher;
    std::vector<std::string> Accepted;
    std::vector<std::string> Refused;
  } cases[] = {
      {"a=b", {"b"}, {"", "bb"}},
      {"a!=b", {"", "bb"}, {"b"}},
      {"a=~b|c", {"b", "c"}, {"bc", "ab", ""}},
      {"a!~b|c", {"bc", "ab", ""}, {"b", "c"}},
      {"a=~.*", {"", "b"}, {"b\nc"}},
  };
  for (const auto& [text, accepted, refused] : cases) {
    const Matcher matcher = MUST(ParseMatcher(text));
    for (const std::string& value : accepted) {
      EXPECT_TRUE(matcher.Matches(value)) << text << " " << value;
    }
    for (const std::string& value : refused) {
      EXPECT_FALSE(matcher.Matches(value)) << text << " " << value;
    }
  }
}

TEST(Matcher, PrintsWhatIsReadBack) {
  // Holds the three characters that get escaped, then a tab and a space that do not. The space at
  // the end survives because the printed value is quoted.
  const Matcher matcher = MUST(NewMatcher(MatchType::NotEqual, "a", "a\"\\\n\t "));
  EXPECT_EQ(matcher.String(), "a!=\"a\\\"\\\\\\n\t \"");
  EXPECT_EQ(MUST(ParseMatcher(matcher.String())), matcher);
}

TEST(Matcher, HasAJSONForm) {
  const struct {
    std::string JSON;
    std::string Matcher;
  } cases[] = {
      {R"({"name":"a","value":"b","isRegex":false,"isEqual":true})", R"(a="b")"},
      {R"({"name":"a","value":"b","isRegex":false,"isEqual":false})", R"(a!="b")"},
      {R"({"name":"a","value":"b","isRegex":true,"isEqual":true})", R"(a=~"b")"},
      {R"({"name":"a","value":"b","isRegex":true,"isEqual":false})", R"(a!~"b")"},
  };
  // The JSON is compared as text, so the order of the fields counts, and so does writing those
  // that have their default.
  for (const auto& [json, text] : cases) {
    const Matcher matcher = MUST(json::Unmarshal<Matcher>(json));
    EXPECT_EQ(matcher.String(), text);
    EXPECT_EQ(MUST(json::Marshal(matcher)), json);
  }
  EXPECT_EQ(MUST(json::Unmarshal<Matcher>(R"({"name":"a","value":"b"})")).Type(), MatchType::Equal);
  // The pattern is compiled while reading, so the error shows it with its anchors.
  EXPECT_FAILS(json::Unmarshal<Matcher>(R"({"name":"a","value":"(","isRegex":true})"), HasSubstr("^(?:()$"));
}

TEST(ParseMatcher, ReadsQuotedAndBareValues) {
  const struct {
    std::string Text;
    std::string Value;
  } cases[] = {
      {"a=b", "b"},       {" a = \"b\" ", "b"}, {"a=b c\n", "b c"},         {"a=\" b \"", " b "},
      {"a=b\nc", "b\nc"}, {"a:b=", ""},         {R"(a=\t\n\\)", "\\t\n\\"}, {R"(a=b\)", "b\\"},
  };
  for (const auto& [text, value] : cases) {
    EXPECT_EQ(MUST(ParseMatcher(text)).Value(), value) << text;
  }
}

TEST(ParseMatcher, SaysWhatIsWrong) {
  // A name cannot begin with a digit, and ~ alone is no operator. In the case of "b\" the
  // backslash escapes the last quote, so the value is never closed.
  const struct {
    std::string Text;
    std::string Error;
  } cases[] = {
      {"", "bad matcher format: "},
      {"1a=b", "bad matcher format: 1a=b"},
      {"a~b", "bad matcher format: a~b"},
      {"a=\"b", "matcher value contains unescaped double quote: \"b"},
      {"a=b\"", "matcher value contains unescaped double quote: b\""},
      {"a=b\"c", "matcher value contains unescaped double quote: b\"c"},
      {R"(a="b\")", R"(matcher value contains unescaped double quote: "b\")"},
      {"a=\"b\xff\"", "matcher value not valid UTF-8: \"b\xff\""},
      {"a=~(", "error parsing regexp: missing ): ^(?:()$"},
  };
  for (const auto& [text, error] : cases) {
    EXPECT_FAILS(ParseMatcher(text), error);
  }
}

TEST(ParseMatchers, SplitsAtCommasOutsideQuotes) {
  // Neither the comma between quotes nor the one after an escaped quote splits the list. The stray
  // byte ff turns into U+FFFD here, whereas ParseMatcher refuses it.
  const struct {
    std::string Text;
    std::string Matchers;
  } cases[] = {
      {"", "{}"},
      {"{}", "{}"},
      {"a=b, c!=d ,", R"({a="b",c!="d"})"},
      {R"({a="1,2",b=~"x\",y"})", R"({a="1,2",b=~"x\",y"})"},
      {"a=b\xff", "{a=\"b\xef\xbf\xbd\"}"},
  };
  for (const auto& [text, matchers] : cases) {
    EXPECT_EQ(MUST(ParseMatchers(text)).String(), matchers) << text;
  }
  // An empty piece is dropped only at the end of the list; in the middle it is parsed, and fails.
  EXPECT_FAILS(ParseMatchers("a=b,,c=d"), "bad matcher format: ");
  // The space hides the opening brace, while the closing one is still removed, which leaves {a=b.
  EXPECT_FAILS(ParseMatchers(" {a=b}"), "bad matcher format: {a=b");
}

TEST(Matchers, AreSortedByNameValueAndType) {
  // Equal names and values are ordered by type as MatchType lists them, which puts = before !=.
  Matchers matchers = MUST(ParseMatchers("b=1,a=2,a!=1,a=1"));
  std::ranges::sort(matchers);
  EXPECT_EQ(matchers.String(), R"({a="1",a!="1",a="2",b="1"})");
}

TEST(Matchers, ReadMissingLabelsAsEmpty) {
  const types::LabelSet labels{{"a", "1"}};
  // Both b and c are missing: b equals the empty value that is asked for, and c is not 2.
  EXPECT_TRUE(MUST(ParseMatchers("a=1,b=,c!=2")).Matches(labels));
  // Fails on b alone, since a missing label does not differ from the empty value.
  EXPECT_FALSE(MUST(ParseMatchers("a=1,b!=")).Matches(labels));
  EXPECT_TRUE(Matchers().Matches(labels));
}

}  // namespace
}  // namespace lumeris::alertmanager::labels
