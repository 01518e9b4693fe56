/*
 * Pins down how YAML text becomes nodes, JSON and described records. The node tests compare the
 * JSON or the error text of whole documents and hold the parser to its limits on depth and
 * expansion. The record tests read into structs that start with defaults, some of which have a
 * ReadYAML hook that adds defaults or checks around ReadWithoutHook. Reading is lenient about
 * unknown keys unless UnknownKeys::Refuse is given.
 */
#include "base/yaml/yaml.h"

#include <map>

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::yaml {
namespace {

std::string AsJson(std::string_view text) {
  const Result<Node> node = Parse(text);
  return node ? MUST(json::Marshal(node->ToJson())) : std::string(node.Err().Text());
}

TEST(YamlNodes, DocumentsBecomeJson) {
  // Only the first document of a text counts, so the broken one after the separator does no harm.
  // A leading zero means octal: -017 is -(8 + 7) = -15. In the mapping with mixed keys only the
  // string key reaches the JSON, and of its two values the later one stays. In the merge the
  // mapping's own y: 3 wins over the anchor's, and x is 1 because the first mapping listed wins
  // over the second; a quoted '<<' is an ordinary key.
  const std::pair<std::string, std::string> cases[] = {
      {"", "null"},
      {"# only a comment\n", "null"},
      {"a: 1\n---\n[broken", R"({"a":1})"},
      {R"({"a": [1.5, "x\u00e9"]})", R"({"a":[1.5,"xé"]})"},
      {"[~, Null, yes, OFF, tRUE, y, 'true', !!str 1, !!float 2]", R"([null,null,true,false,"tRUE","y","true","1",2])"},
      {"[0x1F, -017, 0b11, 1_000, +4, 18446744073709551615, 1e3, .5]",
       "[31,-15,3,1000,4,18446744073709551615,1000,0.5]"},
      {"- 22:00\n- 2024-01-01\n- 1.2.3\n- inf\n- .\n- |\n  1\n", R"(["22:00","2024-01-01","1.2.3","inf",".","1\n"])"},
      {"{1: a, true: b, y: c, y: d}", R"({"y":"d"})"},
      {"[&a {x: 1, y: 1}, &b {x: 2, z: 2}, {y: 3, <<: [*a, *b]}, {'<<': 4}]",
       R"([{"x":1,"y":1},{"x":2,"z":2},{"x":1,"y":3,"z":2},{"\u003c\u003c":4}])"},
      {"a: 1\nb: [\n", "yaml: line 3: did not find expected node content"},
      {"a: \xff", "yaml: byte 3: invalid leading UTF-8 octet"},
      {"a: &a [*a]", "yaml: line 1: alias of an unknown anchor"},
      {"<<: 1", "yaml: line 1: a merge needs a mapping or a sequence of mappings"},
      {"!!int secret", "yaml: line 1: string tagged as integer"},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(AsJson(text), expected) << text;
  }
}

TEST(YamlNodes, DepthAndExpansionAreBounded) {
  const auto nested = [](size_t depth, std::string_view core) {
    return text::Concat(std::string(depth, '['), core, std::string(depth, ']'));
  };
  EXPECT_TRUE(Parse(nested(1000, "1")));
  EXPECT_EQ(AsJson(nested(1001, "1")), "yaml: line 1: nested deeper than 1000 levels");
  // Each item alone stays within the limit, but the alias stands for 600 levels inside 600 others,
  // so about 1200 are counted, and the error names the line of the alias.
  EXPECT_EQ(AsJson("- &a " + nested(600, "1") + "\n- " + nested(600, "*a")),
            "yaml: line 2: nested deeper than 1000 levels");

  // Each item names the one before it twice, so the last stands for 2^79 copies of x in a few
  // lines of text. The parser has to refuse by counting, as expanding would not end.
  std::string doubling = "- &a0 x\n";
  for (int i = 1; i < 80; ++i) {
    doubling += text::Format("- &a%d [*a%d, *a%d]\n", i, i - 1, i - 1);
  }
  EXPECT_TRUE(AsJson(doubling).ends_with("document contains excessive aliasing"));
}

TEST(YamlNodes, MergesAndTagsAreChargedLikeAliases) {
  // Nests `depth` mappings that each merge the next, around 100 keys of 500 digits. Each level
  // takes over all the keys: at 990 levels that is 99,000 entries with some 49 MB of key text,
  // from a document of about 60 KB. 990 keeps below the depth limit, so that the other limit is
  // the one to strike.
  const auto merged = [](size_t depth) {
    std::string keys;
    for (int i = 0; i < 100; ++i) {
      keys += text::Format("%0500d: 1, ", i);
    }
    return text::Concat(text::Repeat("&a {<<: ", depth), "{", keys, text::Repeat("}", depth + 1));
  };
  // The outermost mapping has no keys of its own; the 100 have come up through 20 merges.
  EXPECT_EQ(MUST(Parse(merged(20))).Entries().size(), 100U);
  EXPECT_TRUE(AsJson(merged(990)).ends_with("document contains excessive aliasing"));

  // Each tag that starts with the handle stands for the whole prefix. One use is fine, but 1000
  // short items would carry 100 MB of tags. A scalar, a sequence and a mapping are tried in turn,
  // since a tag on any of them must count.
  const std::string longPrefix = "%TAG ! " + std::string(100'000, 'x') + "\n---\n";
  EXPECT_EQ(AsJson(longPrefix + "[!a b]"), R"(["b"])");
  for (const std::string_view item : {"- !a b\n", "- !a []\n", "- !a {}\n"}) {
    EXPECT_TRUE(AsJson(longPrefix + text::Repeat(item, 1000)).ends_with("document contains excessive aliasing"));
  }
}

constexpr errors::Named ErrNoName{"a receiver needs a name"};

struct Receiver {
  std::string Name;
  int8_t Retries = 0;

  // The default is set before the fields are read, so that a number in the document replaces it.
  // The name is checked last, when the document has had its say. ReadWithoutHook reads the fields
  // without coming back to this method.
  Result<> ReadYAML(const Node& node) {
    Retries = 3;
    TRY(ReadWithoutHook(node, *this));
    return Name.empty() ? ErrNoName : Result<>();
  }
};
DESCRIBE(Receiver, FIELD(Name), FIELD(Retries));

struct Owned {
  int64_t OrgID = 1;
};
// The name for YAML leaves the JSON name alone: the tests read orgId and expect OrgID in the
// output.
DESCRIBE(Owned, FIELD(OrgID, .yaml = "orgId"));

struct Config : Owned {
  std::string DocsURL;
  std::string Hidden;
  bool Enabled = false;
  double Ratio = 0;
  Duration Wait{};
  Time Since;
  std::optional<Receiver> Fallback;
  std::vector<Receiver> Receivers;
  std::map<std::string, json::Value> Vars;
};
// The embedded record's key stands beside the others, not below one of its own. The name "-" keeps
// a field out of reach of the document, so `hidden: x` leaves it empty.
DESCRIBE(Config, EMBEDDED(Owned), FIELD(DocsURL), FIELD(Hidden, .yaml = "-"), FIELD(Enabled), FIELD(Ratio), FIELD(Wait),
         FIELD(Since), FIELD(Fallback), FIELD(Receivers), FIELD(Vars));

TEST(YamlRecords, ReadsFieldsOnTopOfDefaults) {
  Config config;
  // The null for orgId leaves the default of 1, and OrgId, in another case, is not that key. A
  // string field takes a plain scalar as it is written, so 0x10 and True are not converted. 1.0
  // fits an integer because it is whole, and 1m30s becomes 90 * 10^9 nanoseconds.
  MUST(Unmarshal(R"(
orgId: ~
OrgId: 5
docsurl: 0x10
hidden: x
enabled: on
ratio: 2
wait: 1m30s
since: 2024-01-02T03:04:05Z
fallback:
receivers: [{name: True}, {name: b, retries: 1.0}]
vars: {a: [1, x]}
unknown: {deep: [1]}
)",
                 config));
  EXPECT_EQ(MUST(json::Marshal(config)),
            R"({"OrgID":1,"DocsURL":"0x10","Hidden":"","Enabled":true,"Ratio":2,"Wait":90000000000,)"
            R"("Since":"2024-01-02T03:04:05Z","Fallback":null,)"
            R"("Receivers":[{"Name":"True","Retries":3},{"Name":"b","Retries":1}],"Vars":{"a":[1,"x"]}})");
}

TEST(YamlRecords, ErrorsGiveTheLineAndNotTheValue) {
  // The messages tell the kind of the value and the target type but not the value, which may be a
  // password. A quoted '1' stays a string and is refused for a number; 128 is one more than int8_t
  // holds. The hook's own error comes through without a line.
  const std::pair<std::string, std::string> cases[] = {
      {"\norgId: secret", "yaml: line 2: cannot read this string into int64"},
      {"orgId: '1'", "yaml: line 1: cannot read this string into int64"},
      {"orgId: 1.5", "yaml: line 1: cannot read this float into int64"},
      {"wait: secret", "yaml: line 1: cannot read this string into Duration"},
      {"docsurl: [a]", "yaml: line 1: cannot read this sequence into string"},
      {"receivers: {a: b}", "yaml: line 1: cannot read this mapping into []Receiver"},
      {"fallback: {name: a, retries: 128}", "yaml: line 1: cannot read this integer into int8"},
      {"text", "yaml: line 1: cannot read this string into Config"},
      {"fallback: {}", "a receiver needs a name"},
  };
  for (const auto& [text, expected] : cases) {
    Config config;
    EXPECT_EQ(Unmarshal(text, config).Err().Text(), expected);
  }
}

/// A record that others extend, and whose checks they want.
struct Route {
  std::string Receiver;

  // A record that embeds this one has to call this method itself if it has a hook of its own, for
  // that hook hides this one.
  Result<> ReadYAML(const Node& node) {
    TRY(ReadWithoutHook(node, *this));
    return Receiver.empty() ? ErrNoName : Result<>();
  }
};
DESCRIBE(Route, FIELD(Receiver));

struct OwnedRoute : Route {
  std::string Owner;
  std::vector<OwnedRoute> Routes;

  // The first pass fills the whole record and, in strict reading, finds unknown keys in the name
  // of OwnedRoute. The second is there for the checks of Route, which knows none of the keys added
  // here and would refuse them, so a new field must be added to that list too. `comment` is taken
  // out of both passes: it is allowed, but kept nowhere.
  Result<> ReadYAML(const Node& node) {
    TRY(ReadWithoutHook(node.Without({"comment"}), *this));
    return Route::ReadYAML(node.Without({"comment", "owner", "routes"}));
  }
};
DESCRIBE(OwnedRoute, EMBEDDED(Route), FIELD(Owner), FIELD(Routes));

TEST(YamlRecords, StrictReadingNamesTheFirstUnknownKey) {
  const std::pair<std::string, std::string> cases[] = {
      {"receiver: a\nowner: b\ncomment: c\nroutes:\n- {receiver: d, comment: e}", "(no error)"},
      {"receiver: a\nRECEIVER: b\nowners: c", R"(yaml: line 2: OwnedRoute has no key "RECEIVER")"},
      {"receiver: a\nroutes:\n- receiver: b\n  'a\"b': ~", R"(yaml: line 4: OwnedRoute has no key "a\"b")"},
      {"receiver: &a {x: 1}\n<<: *a", "yaml: line 1: OwnedRoute has no key \"x\""},
      {"owner: a", "a receiver needs a name"},
  };
  for (const auto& [text, expected] : cases) {
    OwnedRoute route;
    EXPECT_EQ(testkit::ErrorText(Unmarshal(text, route, UnknownKeys::Refuse)), expected) << text;
  }
  // Without Refuse the misspelt key is passed over and the rest is read.
  OwnedRoute route;
  MUST(Unmarshal("{receiver: a, owners: b}", route));
  EXPECT_EQ(route.Receiver, "a");
}

}  // namespace
}  // namespace lumeris::yaml
