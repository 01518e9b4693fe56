/*
 * Checks YAML writing from both ends: described records against an exact text, and difficult texts
 * and numbers against two readers. The record test reads its output back into a second record and
 * compares the two as JSON. The text test builds one large document, parses it with the project's
 * own reader and then has a Python script load it with PyYAML and list the differences. The
 * remaining tests cover rewriting parsed documents and the failures that Marshal and Finish
 * report.
 */
#include <map>
#include <utility>

#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "base/yaml/yaml.h"

namespace lumeris::yaml {
namespace {

// Its hook writes a placeholder in place of the text, or null when there is none. There is no hook
// for reading, so reading back yields the placeholder itself.
struct Secret {
  std::string Text;

  Result<> WriteYAML(Writer& writer) const { return (Text.empty() ? writer.Null() : writer.Text("<secret>")).Status(); }
};
DESCRIBE_AS(Secret, std::string);

struct Address {
  std::string Host;
  std::string Port;
};
DESCRIBE(Address, FIELD(Host), FIELD(Port));

struct Notifier {
  bool SendResolved = false;
};
DESCRIBE(Notifier, FIELD(SendResolved, .yaml = "send_resolved"));

// Has a field for each way of being written or left out, and contains itself through Children, so
// the same rules are tested one level down.
struct Receiver : Notifier {
  std::string Name;
  Secret Password;
  Secret Token;
  Address Server;
  Address Proxy;
  std::optional<Duration> Wait;
  std::optional<Duration> Interval;
  std::vector<std::string> Labels;
  std::vector<std::string> Globs;
  std::optional<std::vector<std::string>> Days;
  std::map<int, std::string> Codes;
  std::vector<std::vector<std::string>> Matchers;
  std::vector<Receiver> Children;
  Time Since;
  Time Until;
  float Ratio = 0;
  json::Value Settings;
};
// A tag that starts with a comma sets options but no key, so Proxy goes by proxy. Wait and
// Interval have the same type and differ only in omitempty: the absent Wait is written as null,
// while an absent Interval disappears, as it does in the child.
DESCRIBE(Receiver, EMBEDDED(Notifier), FIELD(Name), FIELD(Password, .yaml = "password"),
         FIELD(Token, .yaml = "token,omitempty"), FIELD(Server, .yaml = "server,omitempty,flow"),
         FIELD(Proxy, .yaml = ",omitempty"), FIELD(Wait), FIELD(Interval, .yaml = "interval,omitempty"),
         FIELD(Labels, .yaml = ",omitempty"), FIELD(Globs, .emptyAsNull = true), FIELD(Days, .yaml = ",omitempty"),
         FIELD(Codes, .yaml = ",omitempty"), FIELD(Matchers, .yaml = ",omitempty,flow"),
         FIELD(Children, .yaml = "children,omitempty"), FIELD(Since, .yaml = ",omitempty"),
         FIELD(Until, .yaml = ",omitempty"), FIELD(Ratio, .yaml = ",omitempty"), FIELD(Settings, .yaml = ",omitempty"));

TEST(YamlWriter, RecordsAreWrittenByTheirTagsAndReadBack) {
  Receiver receiver;
  // As a plain word, yes is a boolean to many readers, so the expected text has it in quotes.
  receiver.Name = "yes";
  receiver.Token.Text = "s3";
  receiver.Server = {"mail", "25"};
  receiver.Interval = 90s;
  // Present but empty. With omitempty an optional is left out only when absent, so this one
  // appears as [], while the empty Labels, a plain list, is missing from the text.
  receiver.Days.emplace();
  // The second line is indented by two spaces more, which the literal block has to keep on top of
  // its own indentation.
  receiver.Codes = {{7, "a: b\n  {{ c }}\n"}};
  // In flow style the comma in b,c would end the item, so that text needs quotes, as do the empty
  // one and the equals sign.
  receiver.Matchers = {{"a", "=", ""}, {"b,c"}};
  receiver.Children.emplace_back().Name = "é";
  receiver.Since = MUST(Time::Parse(layouts::RFC3339, "2024-03-05T07:08:09.5+01:00"));
  // 0.1F is not exactly 0.1. The expected 0.1 shows that it is formatted as a float and not
  // widened to a double with more digits.
  receiver.Ratio = 0.1F;
  // The keys come out sorted, with n and y in quotes. 1.50 keeps its final zero and 1E9 gains a
  // point and a sign.
  receiver.Settings = MUST(json::Parse(R"({"n":1.50,"url":null,"e":1E9,"list":[{"x":"1","y":[]},{}]})"));

  const std::string text = R"(send_resolved: false
name: 'yes'
password: null
token: <secret>
server: {host: mail, port: '25'}
wait: null
interval: 1m30s
globs: []
days: []
codes:
  7: |
    a: b
      {{ c }}
matchers: [[a, '=', ''], ['b,c']]
children:
- send_resolved: false
  name: é
  password: null
  wait: null
  globs: []
since: 2024-03-05T07:08:09.5+01:00
ratio: 0.1
settings:
  e: 1.0e+9
  list:
  - x: '1'
    'y': []
  - {}
  'n': 1.50
  url: null
)";
  EXPECT_EQ(MUST(Marshal(receiver)), text);

  Receiver copy;
  // Refusing unknown keys makes the test fail if the writer uses a key that the reader does not
  // know.
  MUST(Unmarshal(text, copy, UnknownKeys::Refuse));
  // The token was written as its placeholder, so the original has to be changed to match before
  // the two are compared.
  receiver.Token.Text = "<secret>";
  EXPECT_EQ(MUST(json::ToValue(copy)), MUST(json::ToValue(receiver)));
}

/// Texts that something in YAML stumbles over, and every short one of characters that it gives a meaning to.
std::vector<std::string> DifficultTexts() {
  std::vector<std::string> texts = {"null",
                                    "Null",
                                    "true",
                                    "TRUE",
                                    "no",
                                    "Off",
                                    "y",
                                    "N",
                                    "=",
                                    "<<",
                                    "~",
                                    "1.0",
                                    "-1_000",
                                    "+.5",
                                    "1e3",
                                    "017",
                                    "08",
                                    "0x1",
                                    "-0x_F",
                                    "0o17",
                                    "0b101",
                                    "0xFFFFFFFFFFFFFFFFFFFF",
                                    "99999999999999999999",
                                    "1.0e+999",
                                    ".inf",
                                    "-.INF",
                                    ".NaN",
                                    "inf",
                                    "10.0.0.1",
                                    "22:00",
                                    "1:15",
                                    "9:05:03.5",
                                    "2024-1-1",
                                    "2024-01-02T03:04:05Z",
                                    "2024-01-02 03:04:05 +1",
                                    "2024-01-02 draft",
                                    "...",
                                    "---",
                                    "--- a",
                                    "%YAML 1.1",
                                    "!a",
                                    "!!str a",
                                    "&a",
                                    "*a",
                                    "@a",
                                    "`a",
                                    "|",
                                    ">-",
                                    "[a]",
                                    "{a: b}",
                                    "a, b",
                                    "'a'",
                                    "it's",
                                    "\"a\"",
                                    "a\\b",
                                    "a\r\nb",
                                    "\x01\x7f",
                                    std::string("a\0b", 3),
                                    "é日本\n",
                                    "🔥",
                                    "\ufeffa",
                                    "\u00a0",
                                    "a\u0085b",
                                    "a\u2028b",
                                    "a\n\u2029\n",
                                    "a\n---\nb\n",
                                    "a\n...\n",
                                    "  {{ a }}\n\n\n  b\n",
                                    std::string(500, 'a'),
                                    text::Repeat("long line ", 50)};
  // Each round adds the texts of one length and then extends them by one character. With ten
  // characters and lengths 0 to 3 that gives 1 + 10 + 100 + 1000 = 1111 texts.
  std::vector<std::string> longer = {""};
  for (int length = 0; length <= 3; ++length) {
    texts.insert(texts.end(), longer.begin(), longer.end());
    std::vector<std::string> shorter = std::exchange(longer, {});
    for (const std::string& text : shorter) {
      // The string_view leaves out the terminating zero, which a loop over the bare literal would
      // take for one more character.
      for (const char next : std::string_view("a1 \n\t-:#?.")) {
        longer.push_back(text + next);
      }
    }
  }
  return texts;
}

TEST(YamlWriter, EveryTextIsTheSameToUsAndToOthers) {
  const std::vector<std::string> texts = DifficultTexts();
  // Each text is used both as a list item and as a mapping key, because the library allows fewer
  // styles for keys: a literal block cannot be one.
  json::Value document = json::Value::Object({{"texts", texts}, {"keys", json::Value::Object()}});
  for (const std::string& text : texts) {
    document.Get("keys").Set(text, text);
  }
  // Includes the largest uint64 and exponents with and without a sign, which the writer has to
  // bring into a form that both readers take for a number.
  document.Set("numbers", MUST(json::Parse("[0,-1,1.5,1e3,2E-7,1e+300,18446744073709551615,1e19,true,null,[],{}]")));

  Writer writer;
  // The same document twice, first in block and then in flow style, where commas and brackets also
  // have a meaning. The request for flow covers the second one only.
  writer.BeginSequence().Write(document).Flow().Write(document);
  for (const std::string& text : texts) {
    // Here each text stands alone two sequences deep, so that it follows directly after two dashes
    // on the same line.
    writer.BeginSequence().BeginSequence().Text(text).EndSequence().EndSequence();
  }
  const std::string written = MUST(writer.EndSequence().Finish());
  json::Value expected = json::Value::Array({document, document});
  for (const std::string& text : texts) {
    expected.Append(json::Value::Array({json::Value::Array({text})}));
  }
  // First the project's own reader. A failure here points to the writer or that reader before
  // Python is involved.
  EXPECT_EQ(MUST(Parse(written)).ToJson(), expected);

  // Types are compared before values because Python holds True equal to 1, which would hide a
  // boolean read as a number. Only an int and a float of equal value may stand for each other. The
  // output is cut to five differences to stay readable.
  constexpr std::string_view compare = R"(
import json, sys, yaml
both = json.load(sys.stdin.buffer)
def differences(a, b, path):
    if type(a) != type(b) and not (a == b and {type(a), type(b)} == {int, float}):
        yield path, a, b
    elif isinstance(a, dict) and a.keys() == b.keys():
        for key in a: yield from differences(a[key], b[key], path + [key])
    elif isinstance(a, list) and len(a) == len(b):
        for i in range(len(a)): yield from differences(a[i], b[i], path + [i])
    elif a != b:
        yield path, a, b
print(list(differences(yaml.safe_load(both["written"]), both["expected"], []))[:5])
)";
  // Text and expectation travel as one JSON object on standard input, since arguments of a process
  // cannot contain zero bytes, which one of the texts does.
  const json::Value both = json::Value::Object({{"written", written}, {"expected", expected}});
  // An empty list is the only output that passes, so a script that stops early and prints nothing
  // fails the test too.
  EXPECT_EQ(
      testkit::Run({.Arguments = {"/usr/bin/python3", "-c", std::string(compare)}, .Input = MUST(json::Marshal(both))})
          .Output,
      "[]\n");
}

TEST(YamlWriter, DocumentsKeepTheirOrderAndMeaning) {
  // The first case keeps z before a and rewrites each scalar: 0x1F is 16 + 15 = 31 and 1_0.50 is
  // 10.5. The second has keys that are not texts; the sequence [d] needs the explicit question
  // mark. An empty input counts as null, and the tag in the last case turns 1 into a text, hence
  // the quotes.
  const std::pair<std::string, std::string> cases[] = {
      {"{z: 0x1F, a: [~, ON, 1_0.50, 1e3, 2e6, -0.0, .inf, -.Inf, .NAN], '<<': '1'}",
       "z: 31\na:\n- null\n- true\n- 10.5\n- 1000\n- 2.0e+06\n- -0.0\n- .inf\n- -.inf\n- .nan\n'<<': '1'\n"},
      {"{1: a, null: b, 2024-01-01: c, [d]: {e: f}}", "1: a\nnull: b\n'2024-01-01': c\n? - d\n: e: f\n"},
      {"", "null\n"},
      {"!!str 1", "'1'\n"},
  };
  for (const auto& [text, expected] : cases) {
    // A new writer for each case, as Finish closes the document and moves the text out.
    Writer writer;
    const std::string written = MUST(writer.Write(MUST(Parse(text))).Finish());
    EXPECT_EQ(written, expected) << text;
  }
}

// Leaves a mapping open on purpose, so that its own error has to win over any complaint about the
// unfinished document.
struct Stubborn {
  Result<> WriteYAML(Writer& writer) const {
    writer.BeginMapping();
    return errors::New("out of ideas");
  }
};
DESCRIBE_OPAQUE(Stubborn);

TEST(YamlWriter, FailuresAreReported) {
  // Starts as null and is wrapped 1001 times, one array more than the limit allows.
  json::Value deep;
  for (int i = 0; i < 1001; ++i) {
    deep = json::Value::Array({deep});
  }
  // Qualified because the argument's type would otherwise bring json::Marshal into the lookup as
  // well.
  EXPECT_EQ(testkit::ErrorText(yaml::Marshal(deep)), "yaml: nested deeper than 1000 levels");
  EXPECT_EQ(testkit::ErrorText(Marshal(std::string("a\xff"))), "yaml: a text is not UTF-8");
  EXPECT_EQ(testkit::ErrorText(Marshal(std::map<bool, int>{{true, 1}})), "yaml: unsupported type: map[bool]int32");
  EXPECT_EQ(testkit::ErrorText(Marshal(std::vector<Stubborn>(2))), "out of ideas");

  // The mapping is still open and its key has no value, so Finish must report a failure instead of
  // half a document.
  Writer unfinished;
  unfinished.BeginMapping().Text("a");
  EXPECT_FALSE(unfinished.Finish());
}

}  // namespace
}  // namespace lumeris::yaml
