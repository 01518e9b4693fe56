/*
 * Checks the line layout and the summary against written cases, then the delta and both HTML views
 * with documents made by chance. Outside programs are the judges: Python reads the HTML with
 * html5lib, and Node applies the delta with jsondiffpatch. `Told` passes such a program one JSON
 * value per line, and a random test succeeds only if the program prints the number of cases and
 * nothing else. Pairs without a difference are left out, since they have no view.
 */
#include "pkg/components/dashdiffs/dashdiffs.h"

#include <random>

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/components/dashdiffs/json_lines.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::dashdiffs {
namespace {

using json::Value;

/// Makes documents by chance, but the same ones in every run.
class Documents {
 public:
  Value New() {
    Value document = Value::Object();
    for (int count = Below(6) + 1; count > 0; --count) {
      document.Set(Name(), Any(3));
    }
    return document;
  }

  /// The value after a few changes, which leave the elements of an array in their order.
  Value Edited(const Value& value) {
    // One value in eight is replaced outright, perhaps by another kind, so the result for a
    // document need not be an object; the callers test for that.
    if (Below(8) == 0) {
      return Any(2);
    }
    Value edited = value.IsArray() ? Value::Array() : Value::Object();
    if (value.IsArray()) {
      for (const Value& item : value.Items()) {
        // A new element comes before an old one with a chance of one in six. The old one is then
        // dropped with the same chance, or kept, and a third of those kept are edited inside.
        if (Below(6) == 0) {
          edited.Append(Any(2));
        }
        if (Below(6) != 0) {
          edited.Append(Below(3) == 0 ? Edited(item) : item);
        }
      }
    } else if (value.IsObject()) {
      for (const json::Member& member : value.Members()) {
        if (Below(6) != 0) {
          edited.Set(member.Key(), Below(3) == 0 ? Edited(member.GetValue()) : member.GetValue());
        }
      }
      edited.Set(Name(), Any(1));
    } else if (const auto text = value.AsString()) {
      // Puts up to 39 characters of the old text and some new pieces before the whole old text. A
      // long text thus stays long and partly equal, which leads to a text patch in the delta.
      return text::Concat(text::FirstRunes(*text, Below(40)), Text(), *text);
    } else {
      return Any(0);
    }
    return edited;
  }

  Value Shuffled(const Value& value) {
    std::vector<Value> items(value.Items().begin(), value.Items().end());
    std::ranges::shuffle(items, random);
    return items;
  }

 private:
  // `end` must be above 0. The numbers of mt19937 are fixed by the standard; those of
  // std::uniform_int_distribution may differ between libraries.
  int Below(int end) { return static_cast<int>(random() % end); }

  /// Without quotes, backslashes and controls, which the views print as they are.
  std::string Text() {
    // The braces, the tag and the entity show whether the views escape text. In UTF-8 the two
    // accented letters share their first byte and the two faces their first three, so a text patch
    // that splits between bytes would cut a character.
    static constexpr std::string_view pieces[] = {"a", "panel ", "{{1+1}}", "<b>", "&amp;", "'",
                                                  "é", "è",      "😀",      "😁",  "%41+ "};
    std::string text;
    for (int count = Below(12); count > 0; --count) {
      text += pieces[Below(std::size(pieces))];
    }
    return text;
  }

  std::string Name() {
    return text::Concat(std::string(1, static_cast<char>('a' + Below(12))), Below(4) == 0 ? Text() : "");
  }

  Value Any(int depth) {
    // Kinds 0 to 4 are scalars, 5 and 6 arrays, 7 and 8 objects. At depth 0 only scalars can be
    // drawn, which ends the recursion.
    const int kind = Below(depth > 0 ? 9 : 5);
    if (kind < 5) {
      const Value scalars[] = {nullptr, Below(2) == 0, Below(4), Below(1000) * 12345.678, Text()};
      return scalars[kind];
    }
    Value container = kind < 7 ? Value::Array() : Value::Object();
    for (int count = Below(7); count > 0; --count) {
      if (container.IsArray()) {
        container.Append(Any(depth - 1));
      } else {
        container.Set(Name(), Any(depth - 1));
      }
    }
    return container;
  }

  std::mt19937 random{7};  // NOLINT: the same documents each time.
};

Result<std::string> Diff(DiffType type, const Value& base, const Value& changed) {
  return CalculateDiff(type, simplejson::Json(base), simplejson::Json(changed));
}

/// What the program says about the lines that it is given.
std::string Told(std::vector<std::string> program, const std::vector<Value>& lines) {
  // Each value has to stay on one line, as the scripts read one case per line; JSON writes a line
  // feed within a text as an escape.
  std::string input;
  for (const Value& line : lines) {
    input += MUST(json::Marshal(line)) + "\n";
  }
  return testkit::Run({.Arguments = std::move(program), .Input = input}).Output;
}

Value Parsed(std::string_view text) {
  return MUST(json::Parse(text));
}

TEST(DashboardDiff, LaysOutBothDocumentsInOne) {
  // The first number of an expected line is the kind of change: 0 for the brackets of a container
  // on both sides, 1 added, 2 deleted, 3 and 4 the old and the new form, 5 an unchanged value. A
  // line number of 0 means that the line is missing on that side. In the terminal layout, the 3
  // that moves from place 2 to 0 appears as deleted and as added, both at its old place.
  const struct {
    std::string_view Base, Changed;
    std::vector<std::string> Lines;  // The change, the left and the right line, then the text.
    Layout For = Layout::Page;
  } cases[] = {
      {R"({"a":1,"b":2})",
       R"({"a":1,"b":2,"c":3})",
       {"0 1 1 {", R"(5 2 2  "a": 1,)", R"(5 3 3  "b": 2)", R"(1 0 4  "c": 3)", "0 4 5 }"}},
      {R"({"panels":[{"id":1,"title":"A"}],"title":"D","version":1})",
       R"({"panels":[{"id":1,"title":"B"}],"title":"D","version":2})",
       {"0 1 1 {", R"(0 2 2  "panels": [)", "0 3 3   {", R"(5 4 4    "id": 1,)", R"(3 5 0    "title": "A")",
        R"(4 0 5    "title": "B")", "0 6 6   }", "0 7 7  ],", R"(5 8 8  "title": "D",)", R"(3 9 0  "version": 1)",
        R"(4 0 9  "version": 2)", "0 10 10 }"}},
      {R"({"a":[1000000,2.50,null]})",
       R"({"a":[false,1000000,{},null]})",
       {"0 1 1 {", R"(0 2 2  "a": [)", "1 0 3   false,", "5 3 4   1e+06,", "2 4 0   2.5,", "1 0 5   {", "1 0 6   }",
        "5 5 7   null", "0 6 8  ]", "0 7 9 }"}},
      {R"({"a":["\n",2,3,[4,5,8]]})",
       R"({"a":[3,"\n",5,2,[4,6,8]]})",
       {"0 1 1 {", R"(0 2 2  "a": [)", R"(5 3 3   0: "\n",)", "1 0 4   2: 5,", "5 4 5   1: 2,", "2 5 0   2: 3,",
        "1 0 6   0: 3,", "0 6 7   3: [", "5 7 8    0: 4,", "2 8 0    1: 5,", "1 0 9    1: 6", "5 9 10    2: 8",
        "0 10 11   ]", "0 11 12  ]", "0 12 13 }"},
       Layout::Terminal},
  };
  for (const auto& [base, changed, expected, layout] : cases) {
    std::vector<std::string> printed;
    FormatLines(
        Compare(Parsed(base), Parsed(changed)).value(),
        [&](const JSONLine& line) {
          printed.push_back(text::Format("%d %d %d %s%s", static_cast<int>(line.Change), line.LeftLine, line.RightLine,
                                         std::string(line.Indent, ' '), line.Text));
        },
        layout);
    EXPECT_EQ(printed, expected);
  }
}

TEST(DashboardDiff, SumsUpByTopLevelMember) {
  // Reads one view per line as a JSON string and prints each top-level element as one line of
  // text. A link shows its `line-display` in brackets, an arrow icon becomes "->", and any run of
  // white space becomes one space, so the markup's own layout does not matter.
  constexpr const char* Script = R"(
import html5lib, json, sys

def text(node):
    if node.tag == "diff-link-json":
        return "(" + node.get("line-display") + ") " + inner(node)
    return ("-> " if node.get("name") == "'arrow-right'" else "") + inner(node)

def inner(node):
    return (node.text or "") + "".join(text(child) + (child.tail or "") for child in node)

for view in sys.stdin:
    for group in html5lib.parseFragment(json.loads(view), namespaceHTMLElements=False):
        print(" ".join(text(group).split()))
)";
  // The numbers in brackets count the lines of both documents merged into one listing. The first
  // case is also in `LaysOutBothDocumentsInOne`: there the titles are the fifth and sixth lines
  // and the versions the tenth and eleventh, hence (5 - 6) and (10 - 11).
  const struct {
    std::string_view Base, Changed, Blocks;
  } cases[] = {
      {R"({"panels":[{"id":1,"title":"A"}],"title":"D","version":1})",
       R"({"panels":[{"id":1,"title":"B"}],"title":"D","version":2})",
       "panels changed changed title A -> B (5 - 6)\n"
       "version changed 1 -> 2 (10 - 11)\n"},
      // Nothing unchanged follows the last panel in its list.
      {R"({"panels":[{"id":1},{"id":2,"x":[]}],"time":{"from":"a","to":"b"}})",
       R"({"panels":[{"id":1}],"time":{"from":"a","to":"c"}})",
       "panels changed panels deleted (6 - 11)\n"
       "time changed changed to b -> c (14 - 15)\n"},
      // The first panel is now the last.
      {R"({"panels":[{"id":1},{"id":2}]})", R"({"panels":[{"id":2},{"id":1}]})",
       "panels changed panels deleted (3 - 6) panels added (9 - 12)\n"},
      // The inside of a member that is added or deleted whole is no change of its neighbour.
      {R"({"a":1,"b":{"c":2},"d":[3],"e":4})", R"({"a":2,"d":5,"e":[6],"f":{"g":7}})",
       "a changed 1 -> 2 (2 - 3)\n"
       "b deleted (4)\n"
       "d changed 5 (7 - 10)\n"
       "e changed 4 -> (11 - 12)\n"
       "f added (15)\n"},
      // Zero, false and the empty text are left out.
      {R"({"a":0,"b":{"c":"","d":{"e":1}}})", R"({"a":true,"b":{"c":"x","d":2}})",
       "a changed true (2 - 3)\n"
       "b changed changed c x (5 - 6) d changed (7 - 11)\n"},
  };
  for (const auto& [base, changed, blocks] : cases) {
    EXPECT_EQ(Told({"/usr/bin/python3", "-c", Script}, {MUST(Diff(DiffType::Basic, Parsed(base), Parsed(changed)))}),
              blocks);
  }
}

TEST(DashboardDiff, OtherProgramsPatchWithTheDelta) {
  // Applies each delta with jsondiffpatch and prints the cases whose result is not the changed
  // document, then the number of cases. The output is the bare count only if every patch works.
  constexpr const char* Script = R"(
import { patch } from "jsondiffpatch/with-text-diffs";
import { readFileSync } from "node:fs";
import { isDeepStrictEqual } from "node:util";
const lines = readFileSync(0, "utf8").trim().split("\n");
for (const line of lines) {
  const [base, changed, delta] = JSON.parse(line);
  if (!isDeepStrictEqual(patch(base, delta), changed)) console.log(line);
}
console.log(lines.length);
)";
  // In the first pair the 4 moves from place 3 to 0. The others have repeated elements, or long
  // texts that are written as a patch even when the new text is empty.
  const std::pair<std::string_view, std::string_view> written[] = {
      {R"({"a":[1,2,3,4]})", R"({"a":[4,1,2,3]})"},
      {R"({"a":[1,1,2,1,{"x":1,"y":2}]})", R"({"a":[{"x":1,"y":3},2,1,1,5,1]})"},
      {R"({"a":"thirty bytes and more are compared as text"})", R"({"a":""})"},
      {R"({"a":"thirty bytes and more 😀 are compared as text"})", R"({"a":"thirty bytes and more 😁😀 are text"})"},
      {R"({"a":"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa"})",
       R"({"a":"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa"})"},
  };
  std::vector<Value> triples;
  const auto add = [&](const Value& base, const Value& changed) {
    // Equal values have no delta; `Diff` would give an error in place of text.
    if (base != changed) {
      triples.push_back(Value::Array({base, changed, MUST(json::Parse(MUST(Diff(DiffType::Delta, base, changed))))}));
    }
  };
  for (const auto& [base, changed] : written) {
    add(MUST(json::Parse(base)), MUST(json::Parse(changed)));
  }
  Documents documents;
  // A round adds at most two triples, and equal pairs add none. The loop may end at 1001, so the
  // expected count below comes from the vector.
  while (triples.size() < 1000) {
    const Value base = documents.New();
    const Value edited = documents.Edited(base);
    add(base, edited.IsObject() ? edited : documents.New());
    // Both sides hold the same elements in other orders, with some of them repeated, so each
    // difference in the list is a move.
    const Value list = Value::Array({1, 1, "x", base, edited, 2, 2, base, 3});
    add(Value::Object({{"list", documents.Shuffled(list)}}), Value::Object({{"list", documents.Shuffled(list)}}));
  }
  EXPECT_EQ(Told({"node", "--input-type=module", "-e", Script}, triples), text::Format("%d\n", triples.size()));
}

TEST(DashboardDiff, TheViewsShowEveryChangeAndNothingElse) {
  // Rebuilds both documents from the listing: lines without a plus must give the old one, lines
  // without a minus the new one, and the line numbers on each side must run from 1 without a gap.
  // Integers are read as floats, so 1 and 1.0 are equal. `parse` fails if a text has become a <b>
  // element, or if "{{" stands outside `ng-non-bindable`, where AngularJS would evaluate it. The
  // summary must name exactly the top-level members that differ, and link only to marked lines.
  constexpr const char* Script = R"(
import html5lib, json, sys

def parse(view):
    root = html5lib.parseFragment(view, namespaceHTMLElements=False)
    def walk(node, plain):
        plain = plain or "ng-non-bindable" in node.attrib
        assert node.tag != "b" and (plain or "{{" not in "".join([node.text or "", *node.attrib.values()])), node.attrib
        for child in node:
            assert plain or "{{" not in (child.tail or "")
            walk(child, plain)
    walk(root, False)
    return root

def of_class(root, name):
    return [node for node in root.iter() if name in node.get("class", "").split()]

def same(value):
    return json.dumps(value, sort_keys=True)

def document(lines, first_number):
    text = ""
    for number, (numbers, line) in enumerate(lines, 1):
        assert numbers[first_number] == str(number), numbers
        line = line.removesuffix(",")
        text += ("" if text[-1:] in ("", "[", "{") or line[0] in "]}" else ",") + line
    return same(json.loads(text, parse_int=float))

count = 0
for case in sys.stdin:
    base, changed, lines, basic = json.loads(case, parse_int=float)
    left, right, marked = [], [], set()
    for line in parse(lines).iter("p"):
        numbers = [span.text for span in of_class(line, "diff-line-number")]
        value, = of_class(line, "diff-value")
        assert value.text == value.get("title")
        kind = line.get("class").removeprefix("diff-line diff-json-")
        sign = {"added": "+", "new": "+", "deleted": "-", "old": "-"}.get(kind)
        assert of_class(line, "diff-line-icon")[0].text == sign
        if sign != "+": left.append((numbers, value.text))
        if sign != "-": right.append((numbers, value.text))
        if sign: marked.add(line.get("id"))
    assert document(left, 0) == same(base), (left, base)
    assert document(right, -1) == same(changed), (right, changed)

    blocks = of_class(parse(basic), "diff-group")
    titles = [of_class(block, "diff-title")[0].text for block in blocks]
    assert sorted(title or "" for title in titles) == sorted(
        key for key in base.keys() | changed.keys() if same(base.get(key, "absent")) != same(changed.get(key, "absent"))), titles
    for block in blocks:
        links = ["l" + link.get("line-link") for link in block.iter("diff-link-json")]
        assert links and marked.issuperset(links), (titles, links)
    count += 1
print(count)
)";
  std::vector<Value> cases;
  const auto add = [&](const Value& base, const Value& changed) {
    // An edit that is no longer an object is skipped, and the loop below goes on until 200 cases
    // remain. Both views go into one case, as the links of one are checked against the lines of
    // the other.
    if (changed.IsObject() && changed != base) {
      cases.push_back(Value::Array(
          {base, changed, MUST(Diff(DiffType::JSON, base, changed)), MUST(Diff(DiffType::Basic, base, changed))}));
    }
  };
  Documents documents;
  while (cases.size() < 200) {
    const Value base = documents.New();
    const Value edited = documents.Edited(base);
    add(base, edited);
    const Value list = Value::Array({1, 1, "x", base, edited, 2, 2, base, 3});
    add(Value::Object({{"list", documents.Shuffled(list)}}), Value::Object({{"list", documents.Shuffled(list)}}));
  }
  EXPECT_EQ(Told({"/usr/bin/python3", "-c", Script}, cases), text::Format("%d\n", cases.size()));
}

TEST(DashboardDiff, RefusesWhatHasNoView) {
  // 1 and 1.0 are the same double and -0 counts as 0, so the first two arrays are equal and have
  // no delta.
  const struct {
    DiffType Type;
    std::string_view Base, Changed, Reason;
  } cases[] = {
      {DiffType::Delta, R"({"a":[1,0]})", R"({"a":[1.0,-0]})", "dashdiff: diff is nil"},
      {DiffType::Delta, "{}", "[]", "dashdiff: a dashboard must be an object"},
  };
  for (const auto& [type, base, changed, reason] : cases) {
    EXPECT_FAILS(Diff(type, Parsed(base), Parsed(changed)), std::string(reason));
  }
  EXPECT_EQ(ParseDiffType("html"), DiffType::Basic);
}

}  // namespace
}  // namespace lumeris::dashdiffs
