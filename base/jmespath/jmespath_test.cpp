/*
 * Tests the query language from expression text to result. The compliance suites are read from
 * JSON files under node_modules, by a path relative to the working directory, and each of their
 * cases goes through ExpectCompliance, which wants either a certain kind of error or a certain
 * value. Two further tests hold cases with exact output and check the limit on nesting.
 */
#include "base/jmespath/jmespath.h"

#include <map>

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::jmespath {
namespace {

using json::Value;

/// An object has no order of its own, but some of the cases expect that of their text.
bool DependsOnTheOrderOfMembers(std::string_view expression) {
  return expression.starts_with('*') || expression.contains(".*");
}

void ExpectCompliance(const Value& given, const Value& test) {
  static const std::map<std::string, Error> errors{{"syntax", ErrSyntax},
                                                   {"unknown-function", ErrUnknownFunction},
                                                   {"invalid-arity", ErrInvalidArity},
                                                   {"invalid-type", ErrInvalidType},
                                                   {"invalid-value", ErrInvalidValue}};
  const std::string expression = test["expression"].String();
  SCOPED_TRACE(expression);
  const Result<Value> found = Search(expression, given);
  // The presence of "error" decides, not a missing result, since null is a valid result.
  if (test.Find("error") != nullptr) {
    EXPECT_FAILS(found, errors.at(test["error"].String()));
    return;
  }
  ASSERT_OK(found);
  const Value& expected = test["result"];
  // Only the order of the outermost list is forgiven: [1,2] passes for [2,1], but [1,1] does not.
  const bool reordered = DependsOnTheOrderOfMembers(expression) && found->IsArray() && expected.IsArray() &&
                         std::ranges::is_permutation(found->Items(), expected.Items());
  EXPECT_TRUE(*found == expected || reordered)
      << MUST(json::Marshal(*found)) << " for " << MUST(json::Marshal(expected));
}

TEST(JMESPath, PassesTheComplianceCases) {
  int count = 0;
  for (const char* name : {"basic", "boolean", "current", "escape", "filters", "functions", "identifiers", "indices",
                           "literal", "multiselect", "pipe", "slice", "syntax", "unicode", "wildcard"}) {
    const Value suites =
        MUST(json::Parse(MUST(os::ReadFile(text::Concat("node_modules/jmespath/test/compliance/", name, ".json")))));
    for (const Value& suite : suites.Items()) {
      for (const Value& test : suite["cases"].Items()) {
        ExpectCompliance(suite["given"], test);
        ++count;
      }
    }
  }
  // Without this, suites that turned out empty would pass without checking anything.
  EXPECT_GT(count, 800);
}

TEST(JMESPath, HandlesWhatThoseCasesLeaveOut) {
  // The id is 2^53 + 1, which no double holds, so it comes out right only if it stays an integer.
  // In "o", b is written before a, so that [2,1] proves the order by key.
  const Value document =
      MUST(json::Parse(R"({"groups":["dev","ops"],"id":9007199254740993,"o":{"b":{"x":{"y":1}},"a":{"x":{"y":2}}}})"));
  const std::pair<std::string, std::string> cases[] = {
      {"contains(groups[*], 'adm') && 'Admin' || contains(groups[*], 'ops') && 'Editor' || 'Viewer'", R"("Editor")"},
      {"to_string(id)", R"("9007199254740993")"},
      {"o.*.x.y", "[2,1]"},
      {"[length('é€'), reverse('é€')]", R"([2,"€é"])"},
      {"groups[-99999999999999999999]", "null"},
      {"groups[1:99999999999999999999:99999999999999999999]", R"(["ops"])"},
      {"groups[::-99999999999999999999]", R"(["ops"])"},
      {"[avg(`[]`), to_number('nan'), 'a' < 'b']", "[null,null,null]"},
      {"[merge(o, {a: id}).a, o.a.x.y]", "[9007199254740993,2]"},
  };
  for (const auto& [expression, expected] : cases) {
    EXPECT_EQ(MUST(json::Marshal(MUST(MUST(Expression::Compile(expression)).Search(document)))), expected)
        << expression;
  }
  EXPECT_FAILS(Search("type(&id)", document), ErrInvalidType);
  // A single "=" is no symbol, so this already fails in the lexer, before any parsing.
  EXPECT_FAILS(Search("a.b[?c = 1]", document), R"(syntax error: unexpected "=" at offset 7)");
}

TEST(JMESPath, BoundsItsDepth) {
  // Some steps, such as "(", nest the parser's own calls. Others, such as "a||", only make the
  // tree higher on its left side. Each way has its own check in Parser::Read.
  for (const std::string_view step : {"(", "!", "[", "{a:", "abs(", "a.", "a||", "[0]", "[*]", "[]", "*.", "[?"}) {
    EXPECT_FAILS(Expression::Compile(text::Repeat(step, 20000) + "a"), testing::HasSubstr("too deeply")) << step;
  }
  // The 400 "||" make a tree of 402 levels, still within MaxDepth.
  EXPECT_EQ(MUST(Search(text::Repeat("a && 'x' || ", 400) + "'last'", nullptr)), "last");
}

}  // namespace
}  // namespace lumeris::jmespath
