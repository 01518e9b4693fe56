/*
 * Tests the path search from text to result. Found parses a path, selects from a document and
 * gives the matches as a JSON array, so results compare as text. One test takes its expected
 * answers from a JavaScript library run in Node, the next has them written down, and the last two
 * cover refused paths and the limit on steps.
 */
#include "base/jsonpath/jsonpath.h"

#include "base/json/json.h"
#include "base/json/reader.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"

namespace lumeris::jsonpath {
namespace {

using json::Value;
using testing::HasSubstr;

// The keys stand in sorted order, so `$.hosts[1].*` gives the same sequence whether members are
// walked by key or as written. The last host has no load, which the filters rely on.
constexpr std::string_view Document =
    R"({"a b":{"c'd":7},"hosts":[{"load":0.5,"name":"a"},{"load":2,"name":"b","tags":["x","y"]},{"name":"c"}],)"
    R"("n":null,"é":{"load":3}})";

std::string Found(std::string_view path, const Value& document) {
  return std::string(MUST(json::Marshal(Value(MUST(MUST(Path::Parse(path)).Select(document, 100))))));
}

TEST(JSONPath, FindsWhatAnIndependentReaderFinds) {
  const std::vector<std::string> paths{
      "$",
      "$.n",
      "$.none",
      "$.hosts",
      "$.hosts[0].name",

      "$.hosts[7]",
      "$.hosts.name",
      "$['a b']",

      "$.é.load",
      "$.hosts[*].load",
      "$.hosts[0,2].name",

      "$.hosts[:2].name",
      "$.hosts[1:].name",
      "$.hosts[::2].name",
      "$.hosts[-2:].name",
      "$.hosts.*.name",
      "$.hosts[1].*",
      "$..load",
      "$..tags[0]",
      "$..[1]",
      "$.hosts[?(@.load > 0.5)].name",
      "$.hosts[?(@.name == 'b' || @.name=='c')].name",
      "$.hosts[?(@.tags && @.load >= 2)].name",
      "$.hosts[?(@.name != 'a')].name",
      "$.hosts[?(@.load<2)].name",
  };
  // With `-e` the arguments start at index 1 of argv: first the document, then the paths. `wrap`
  // gives an array for a single match too, as Found does.
  constexpr std::string_view Witness = R"(
      const {JSONPath} = require('jsonpath-plus');
      const [json, ...paths] = process.argv.slice(1);
      for (const path of paths) {
        console.log(JSON.stringify(JSONPath({path, json: JSON.parse(json), wrap: true})));
      })";
  std::vector<std::string> command{"node", "-e", std::string(Witness), std::string(Document)};
  command.insert(command.end(), paths.begin(), paths.end());
  const testkit::Outcome outcome = testkit::Run({.Arguments = command});
  // Stops here if Node or the library is missing, before lines are looked up that were never
  // printed. The script prints one line for each path, in order, so line i belongs to path i.
  ASSERT_EQ(outcome.Status, 0) << outcome.Output;
  const std::vector<std::string> expected = text::Split(outcome.Output, "\n");
  const Value document = MUST(json::Parse(Document));
  for (size_t i = 0; i < paths.size(); ++i) {
    EXPECT_EQ(Found(paths[i], document), expected[i]) << paths[i];
  }
}

TEST(JSONPath, HandlesWhatThatReaderDoesNot) {
  const Value document = MUST(json::Parse(Document));
  // In the slice from 9 to -9 the start is clamped to 2 and the end to -1, and the huge step
  // leaves after one item, so only "c" remains. In the last case the inner filter looks at the
  // children of each candidate: the load of 3 sits in the candidate itself, and a host's load of 2
  // is not above 2.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"$.hosts[-1].name", R"(["c"])"},
      {"$.hosts[0]['name','load']", R"(["a",0.5])"},
      {R"($["a b"]["c'd"])", "[7]"},
      {"$.hosts[::-1].name", R"(["c","b","a"])"},
      {"$.hosts[9:-9:-99999999999].name", R"(["c"])"},
      {"$.hosts[::0]", "[]"},
      {R"($['\u0061 b']['c\'d'])", "[7]"},
      {"$.hosts[?!(@.load < 1) && @.load].name", R"(["b"])"},
      {"$.hosts[?(@.load < $.é.load)].name", R"(["a","b"])"},
      {"$.hosts[?(@.load == @.none)].name", R"(["c"])"},
      {"$.hosts[?('a' < @.name)].name", R"(["b","c"])"},
      {"$[?(@[?(@.load > 2)])]", "[]"},
  };
  for (const auto& [path, found] : cases) {
    EXPECT_EQ(Found(path, document), found) << path;
  }
  // The document has three names, so the limit is what ends this search.
  EXPECT_EQ(MUST(MUST(Path::Parse("$..name")).Select(document, 2)).size(), 2);
}

TEST(JSONPath, RefusesWhatIsNoPath) {
  for (const std::string_view path :
       {"", "a", "@.a", "$a", "$.", "$..", "$[", "$[]", "$[a]", "$['a", "$[1", "$[1:2:3:4]", "$.a b", "$[?]",
        "$[?(@.a]", "$[?(@.a ==)]", "$[?(1)]", "$[99999999999999999999]"}) {
    EXPECT_FAILS(Path::Parse(path), testing::AnyOf(HasSubstr("JSONPath"), HasSubstr("out of range"))) << path;
  }
  // The first text opens level upon level and meets the nesting limit. The second already fails at
  // its second `$`, which cannot follow `@` directly.
  EXPECT_FAILS(Path::Parse("$[?" + text::Repeat("(", 20000)), HasSubstr("nested too deeply"));
  EXPECT_FAILS(Path::Parse(text::Repeat("$[?@", 20000)), HasSubstr("JSONPath"));
}

TEST(JSONPath, BoundsItsWork) {
  // Each `..` picks a depth below the last. Two of them make about 900 * 900 / 2 = 405,000 visits,
  // but three already about 900^3 / 6 = 121 million, beyond the ten million allowed. Neither path
  // finds anything, so the limit of 2 cannot end the search early.
  const Value deep = MUST(json::Parse(text::Repeat("[", 900) + text::Repeat("]", 900)));
  EXPECT_OK(MUST(Path::Parse("$..[0]..a")).Select(deep, 2));
  EXPECT_FAILS(MUST(Path::Parse("$..[0]..[0]..[0]..[0]..a")).Select(deep, 2), ErrTooMuchWork);
}

}  // namespace
}  // namespace lumeris::jsonpath
