/*
 * Tests the evaluator from the outside, through Context and Value. One table of schemas and
 * documents drives two tests: the first compares exact error texts, the second asks another
 * evaluator for its verdicts. The other tests cover what failures carry, how values are looked
 * into, inclusion between schemas, loading of packages, bounded work on deep or endless input, and
 * use from several threads. They compile short sources in place, and the package test reads its
 * files from an overlay.
 */
#include "base/cue/cue.h"

#include <set>
#include <thread>

#include "base/cue/testkit/witness.h"
#include "base/testkit/expect.h"
#include "base/text/format.h"

namespace lumeris::cue {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A row is one schema with one document. Errors is the complete text, one failure per line in the
// order Check reports them, so a change of order or wording breaks a row just as a wrong verdict
// does.
struct Case {
  std::string_view Schema;  ///< a source with a definition #D
  std::string_view Document;
  std::string_view Errors;  ///< none if the document fits
};

// Rows with the same schema, or nearly the same, show where a verdict turns. In `a: (*1 | 2) | *3`
// both 1 and 3 are marked, so a has no single default, `a + 1` stays open and b may be 4. In `(*1
// | 2) | 3` only 1 is marked, so b must be 2 and 4 conflicts. A value in the document overrides a
// default: with `a: *1 | 2 | 3, b: a` and a given as 2, b is 2 and no longer 1.
constexpr Case Cases[] = {
    // Kinds, numbers and bounds.
    {R"(#D: {a: string})", R"({"a":5})", "#D.a: conflicting values string and 5"},
    {R"(#D: {a: int})", R"({"a":1.0})", "#D.a: conflicting values int and 1.0"},
    {R"(#D: {a: uint8 & <13})", R"({"a":-1})", "#D.a: conflicting values uint8 and -1"},
    {R"(#D: {a: uint8 & <13})", R"({"a":13})", "#D.a: conflicting values <13 and 13"},
    {R"(#D: {a: uint64, b: int64})", R"({"a":18446744073709551615,"b":9223372036854775808})",
     "#D.b: conflicting values int64 and 9223372036854775808"},
    {R"(#D: {a: !=null, b: =~"^x" & !="xy"})", R"({"a":null,"b":"xy"})",
     "#D.a: conflicting values !=null and null\n#D.b: conflicting values !=\"xy\" and \"xy\""},

    // Closed structs.
    {R"(#D: {a?: int, b: {c?: int}, o: {...}})", R"({"x":1,"b":{"y":1},"o":{"z":1}})",
     "#D.x: field not allowed\n#D.b.y: field not allowed"},
    {R"(#D: {a: {b: int}}, #E: {_x: int})", R"({"_x":1,"#x":1})", "#D._x: field not allowed\n#D.#x: field not allowed"},
    {"#A: {x?: {y?: int}}\n#D: {#A, x?: {z?: int}, b?: int}", R"({"x":{"y":1,"z":2},"b":1})", ""},
    {"#A: {x?: {y?: int}}\n#D: {#A, x?: {z?: int}, b?: int}", R"({"x":{"w":1},"c":1})",
     "#D.x.w: field not allowed\n#D.c: field not allowed"},
    {"#A: {x?: int, ...}\n#D: {#A, b?: int}", R"({"c":1})", ""},
    {"#A: {x?: int}\n#B: {#A, y?: int}\n#D: {a: #B & #A}", R"({"a":{"y":1}})", "#D.a.y: field not allowed"},
    {"b: {x?: int}\nc: {y?: int}\n#D: {a: b & c}", R"({"a":{"x":1,"y":1,"z":1}})", "#D.a.z: field not allowed"},
    {"#F: {i: _, s: _, out: i & s}\nd: (#F & {i: {x: 1}, s: {y: 2}}).out\n#D: {a: {...} & d}",
     R"({"a":{"x":1,"y":3,"z":1}})", "#D.a.y: conflicting values 2 and 3"},
    {R"(#D: {[=~"^a"]: int, b?: string})", R"({"b":"x","ab":"s","c":1})",
     "#D.ab: conflicting values int and \"s\"\n#D.c: field not allowed"},
    {R"(#D: {[string]: int, [=~"^a"]: <5})", R"({"a":7,"b":7})", "#D.a: conflicting values <5 and 7"},
    {R"(#D: {[Name=string]: {name: Name}})", R"({"x":{"name":"x"},"y":{"name":"x"}})",
     "#D.y.name: conflicting values \"y\" and \"x\""},

    // Disjunctions and defaults.
    {R"(#D: {a: *"dark" | "light"})", R"({"a":5})", R"(#D.a: conflicting values "dark" | "light" and 5)"},
    {R"(#D: {a: (int | string) & (string | bool)})", R"({"a":1})", "#D.a: conflicting values int | string and 1"},
    {"#D: {a: (*1 | 2) | *3, b: a + 1, c: (*1 | 2 | 3) & (2 | 3), d: c + 1}", R"({"b":4,"d":3})", ""},
    {"#D: {a: (*1 | 2) | 3, b: a + 1, s: *{x: 1} | {x: 2}, c: s.x}", R"({"b":4,"s":{"x":2},"c":1})",
     "#D.b: conflicting values 2 and 4\n#D.c: conflicting values 2 and 1"},
    {"#D: {a: *1 | 2 | 3, b: a}", R"({"a":2,"b":1})", "#D.b: conflicting values 2 and 1"},
    {"#P: {type: string, a?: int}\n#R: {type: \"row\", b?: int}\n#D: {p: [...(#P | #R)]}",
     R"({"p":[{"b":1,"type":"row"},{"a":1,"type":"row"},{"b":1,"type":"x"},{"type":"row","b":"x"},{"type":7}]})",
     "#D.p.2.b: field not allowed\n#D.p.3.b: conflicting values int and \"x\"\n"
     "#D.p.4.type: conflicting values string and 7"},
    {"#A: {x: 1} | {y: 1}\n#D: {#A, z: 1}", R"({"x":1,"y":1})", "#D.y: field not allowed"},
    {"_t: [\"a\", \"b\"]\n#D: {a: or(_t)}", R"({"a":"c"})", R"(#D.a: conflicting values "a" | "b" and "c")"},

    // Lists.
    {R"(#D: {a: [int, ...string]})", R"({"a":[1,"x",2]})", "#D.a.2: conflicting values string and 2"},
    {R"(#D: {a: [int, ...string]})", R"({"a":[]})", "#D.a: conflicting values [int, ...string] and []"},
    {R"(#D: {a: [int, int]})", R"({"a":[1,2,3]})", "#D.a: conflicting values [int, int] and [1, 2, 3]"},
    {"#T: int | [...#T]\n#D: {t: #T}", R"({"t":[1,[2,[3,["x"]]]]})",
     "#D.t.1.1.1.0: conflicting values int | [...#T] and \"x\""},

    // References and comprehensions, with which one field depends on another.
    {"#T: {v?: int, l?: #T}\n#D: #T", R"({"l":{"l":{"v":"3"}}})", "#D.l.l.v: conflicting values int and \"3\""},
    {"#D: {a: int, _small: a & <5, #S: {b: a}}", R"({"a":5})", "#D._small: conflicting values <5 and 5"},
    {"#T: {c?: #T & {c?: _}}\n#D: #T", R"({"c":{"c":{"x":1}}})", "#D.c.c.x: field not allowed"},
    {"#D: {a: b, b: a}", R"({"a":1,"b":2})", "#D.a: conflicting values 1 and 2\n#D.b: conflicting values 2 and 1"},
    {"#D: {a: int, b: a * 2 + 1, c: <a}", R"({"a":2,"b":6,"c":2})",
     "#D.b: conflicting values 5 and 6\n#D.c: conflicting values <2 and 2"},
    {R"(#D: {a: string, if a == "x" {b: int}, if a != "x" && len(a) > 1 {c: int}})", R"({"a":"x","b":"1","c":1})",
     "#D.b: conflicting values int and \"1\"\n#D.c: field not allowed"},
    {"#D: {a?: int, if a != _|_ {b: string}}", R"({"b":"x"})", "#D.b: field not allowed"},
    {"#D: {a: [...int], b: [for i, x in a if x > 1 {x * 2 + i}]}", R"({"a":[1,2,3],"b":[5,9]})",
     "#D.b.1: conflicting values 8 and 9"},
    {"#D: {xs: [...int], s: [{v: 0}, for i, x in xs {v: s[i].v + x}], sum: s[len(xs)].v}", R"({"xs":[1,2,3],"sum":7})",
     "#D.sum: conflicting values 6 and 7"},
};

// Success becomes the empty string, the same form in which a row says that its document fits.
std::string ErrorsOf(const Result<>& result) {
  return result.Ok() ? "" : std::string(result.Err().Text());
}

// Each row is judged three times: the schema must be valid alone, Check must give the exact text,
// and unifying must reach the same verdict. The unified value is asked only for its verdict, so
// its wording may differ from that of Check.
TEST(CUE, ChecksDocuments) {
  const Context context;
  for (const Case& one : Cases) {
    SCOPED_TRACE(text::Format("%s <= %s", one.Schema, one.Document));
    const Value schema = MUST(context.Compile("schema.cue", one.Schema));
    const Value document = MUST(context.ReadJSON("doc.json", one.Document));
    EXPECT_OK(schema.Validate());
    EXPECT_EQ(ErrorsOf(schema.Lookup("#D").Check(document)), one.Errors);
    EXPECT_EQ(schema.Lookup("#D").Unify(document).Validate().Ok(), one.Errors.empty());
  }
}

/// An independent evaluator, which names all cases that it refuses.
TEST(CUE, AgreesWithAnotherEvaluatorOnTheDocuments) {
  // All rows go into one package, so each gets a struct of its own, which keeps definitions such
  // as #D and #A of different rows apart.
  std::string all = "package cases\n";
  std::set<std::string> refused;
  for (const Case& one : Cases) {
    // The name comes from the position in the table, so the first row is case0. A name in a failed
    // comparison leads straight back to its row.
    const std::string name = text::Format("case%d", &one - Cases);
    // The document is pasted in as it is, since JSON is also valid CUE. The line breaks around the
    // schema matter because a row may hold several declarations.
    all += text::Format("%s: {\n%s\nresult: #D & %s\n}\n", name, one.Schema, one.Document);
    if (!one.Errors.empty()) {
      refused.insert(name);
    }
  }
  // Sets are compared in both directions: a row that only one of the evaluators refuses shows up,
  // whichever of them it is.
  EXPECT_EQ(testkit::FaultyFields({{"cue.mod/module.cue", R"(module: "cases.internal/cases")"}, {"main.cue", all}}),
            refused);
}

TEST(CUE, FailuresNameBothSides) {
  const Context context;
  EXPECT_FAILS(context.ReadJSON("doc.json", "{\"a\":\n {\"b\":1,\"c\":1,\"b\":2}}"),
               R"(doc.json:2:2: the key "b" comes twice)");
  const Value schema =
      MUST(context.Compile("schema.cue", "#D: {\n\ttitle?: string\n\tlist: [...{\n\t\tn?: <5\n\t}]\n}"));
  const Value document = MUST(context.ReadJSON("doc.json", R"({
  "title": 5,
  "list": [{}, {"a.b\n": {"c": ["\""]}, "n": 5}]
})"));
  // Three failures come from one check, so checking goes on after the first. They arrive in the
  // order title, list.1."a.b\n", list.1.n.
  const Result<> result = schema.Lookup("#D").Check(document);
  ASSERT_FALSE(result.Ok());
  const std::vector<Failure>& all = result.Err().As<Failures>()->All;
  ASSERT_EQ(all.size(), 3U);

  EXPECT_EQ(all[0].Why, Failure::Reason::Conflict);
  EXPECT_THAT(all[0].Path, ElementsAre("#D", "title"));
  EXPECT_EQ(all[0].Schema, "string");
  EXPECT_EQ(all[0].Data, "5");
  EXPECT_EQ(KindText(all[0].SchemaKind) + KindText(all[0].DataKind), "stringint");
  // The schema's position comes first, then the document's. Columns start at 1 and a tab counts as
  // one: in "\ttitle?: string" the type begins at column 10.
  EXPECT_THAT(all[0].Positions, ElementsAre(Position{"schema.cue", 2, 10}, Position{"doc.json", 2, 12}));

  EXPECT_EQ(all[1].Why, Failure::Reason::NotAllowed);
  // Path holds the bare labels, unescaped and unquoted, so a label with a dot and a line break
  // stays one element. List items appear as their index in text form.
  EXPECT_THAT(all[1].Path, ElementsAre("#D", "list", "1", "a.b\n"));
  EXPECT_EQ(all[1].Data, R"({"c": ["\""]})");
  // A field that isn't allowed has no value in the schema to point at. The first position is
  // therefore the opening brace of the closed struct, and the second is the key in the document
  // rather than its value.
  EXPECT_THAT(all[1].Positions, ElementsAre(Position{"schema.cue", 3, 12}, Position{"doc.json", 3, 17}));

  // The bound <5 has the kind number, since it doesn't restrict the value to integers, while the 5
  // in the document is an int.
  EXPECT_EQ(KindText(all[2].SchemaKind) + KindText(all[2].DataKind), "numberint");
  EXPECT_THAT(all[2].Positions, ElementsAre(Position{"schema.cue", 4, 7}, Position{"doc.json", 3, 46}));
}

TEST(CUE, LooksIntoValues) {
  const Context context;
  const Value root = MUST(context.Compile("a.cue", R"(
    a: {
      kept: *3 | int
      "odd label": [1, {b: "x"}]
      later?: null | string
      _hidden: 1
      #Def: _
    }
    list: [string, ...(*{n: 1} | {n: 2, ...})]
    none: *[] | [...string]
    open: {...}
    func: {in: int, out: in + 1}
    #C: {x: int})"));
  const Value a = root.Lookup("a");
  // A path is written as it was read: labels that aren't identifiers keep their quotes and list
  // items their brackets, so a path can be looked up again.
  EXPECT_EQ(root.Lookup(R"(a."odd label"[1].b)").Path(), R"(a."odd label"[1].b)");
  EXPECT_EQ(MUST(a.Get("odd label").Items().at(1).Get("b").AsString()), "x");
  EXPECT_EQ(MUST(a.Lookup("kept").AsInt64()), 3);
  // JSON output takes the default 3 for kept and leaves out the optional later, the hidden _hidden
  // and the definition #Def.
  EXPECT_EQ(MUST(a.ToJSON()).String(), "map[kept:3 odd label:[1 map[b:x]]]");
  // An optional field doesn't exist as a value. The result of a failed lookup still knows the
  // whole path that was asked for, even below the missing field.
  EXPECT_FALSE(a.Lookup("later").Exists());
  EXPECT_EQ(a.Lookup("later.x").Path(), "a.later.x");

  // With true, optional fields are listed too, but hidden fields and definitions are not: three of
  // the five labels remain.
  const std::vector<Field> fields = a.Fields(true);
  ASSERT_EQ(fields.size(), 3U);
  EXPECT_EQ(fields[2].Label, "later");
  EXPECT_TRUE(fields[2].Optional);
  EXPECT_EQ(KindText(fields[2].Value.Kinds()), "(null|string)");

  // Element is the value that every further item must fit, here the disjunction after the dots and
  // not the leading string.
  const Value element = *root.Get("list").Element();
  EXPECT_EQ(element.Alternatives().size(), 2U);
  EXPECT_EQ(MUST(element.Default()->ToJSON()).String(), "map[n:1]");
  EXPECT_OK(element.Alternatives()[1].Unify(MUST(context.ReadJSON("", R"({"n":2})"))).Validate(Completeness::Concrete));
  // The path says 1 because the element stands after one fixed item, so it is taken as the item
  // with index 1.
  EXPECT_FAILS(element.Alternatives()[0].Unify(MUST(context.ReadJSON("", R"({"n":2})"))).Validate(),
               "list.1.n: conflicting values 1 and 2");
  // Both alternatives are lists without items at this point, yet they must not be merged: only the
  // second can take more.
  EXPECT_EQ(root.Get("none").Alternatives().size(), 2U);
  EXPECT_FALSE(root.Get("open").Default());

  const Value data = MUST(context.ReadJSON("", R"({"x":1,"y":2})"));
  // Fill gives back a new root in which dependent fields are computed again: in is 4, so out is 4
  // + 1 = 5.
  EXPECT_EQ(MUST(root.Fill("func.in", MUST(context.Compile("", "4"))).Lookup("func.out").AsInt64()), 5);
  EXPECT_TRUE(root.Lookup("open").Allows("more"));
  EXPECT_FALSE(root.Lookup("#C").Allows("more"));
  // Plain data becomes a closed struct when it is filled in under a definition's name, so x passes
  // and z is refused.
  EXPECT_FAILS(root.Fill("#New", data).Lookup("#New").Check(MUST(context.ReadJSON("", R"({"x":1,"z":2})"))),
               "#New.z: field not allowed");
  // The int in #C is a fine schema but no concrete value, so only this stricter validation refuses
  // it.
  EXPECT_FAILS(root.Lookup("#C").Validate(Completeness::Concrete), "#C.x: incomplete value int");
  const std::pair<std::string, Value> parts[] = {{"l", context.List({&data, 1})}, {"d", root.Lookup("a.kept")}};
  EXPECT_EQ(MUST(context.Struct(parts).ToJSON()).String(), "map[d:3 l:[map[x:1 y:2]]]");
}

TEST(CUE, Subsumes) {
  const Context context;
  // Each row asks whether the first value includes the second. Inclusion runs one way: 0 to 300
  // covers all of uint8, which ends at 255, but not the reverse. An optional field in the wide
  // value may be missing in the narrow one, but if it is present or optional there, its type must
  // fit as well. The tree rows refer to themselves, so the comparison has to end without unrolling
  // them.
  const std::tuple<std::string, std::string, bool> cases[] = {
      {"_", "{a: 1}", true},
      {"int", "3", true},
      {"3", "int", false},
      {"int | string", "string", true},
      {"string", "int | string", false},
      {">=0 & <=300", "uint8", true},
      {"uint8", ">=0 & <=300 & int", false},
      {"{a: int}", "{a: 1, b: 2}", true},
      {"{a: int, b: int}", "{a: 1}", false},
      {"{a: int, b: int | *2}", "{a: int}", true},
      {"{a: int, b?: string}", "{a: int}", true},
      {"{b?: string}", "{b: 3}", false},
      {"{b?: string}", "{b?: int}", false},
      {"[...int]", "[1, 2]", true},
      {"[int]", "[...int]", false},
      {"[...{a: int}]", "[...{a: string}]", false},
      {"#Tree", "#SmallTree", true},
      {"#SmallTree", "#Tree", false},
  };
  for (const auto& [wide, narrow, expected] : cases) {
    SCOPED_TRACE(wide + " includes " + narrow);
    const Value both = MUST(context.Compile("", text::Format(R"(
      #Tree: {n?: int, l?: null | #Tree, r?: [...#Tree]}
      #SmallTree: {n?: uint8, l?: #SmallTree, r?: [...#SmallTree]}
      wide: %s
      narrow: %s)",
                                                             wide, narrow)));
    EXPECT_EQ(both.Get("wide").Subsumes(both.Get("narrow"), Subsumption::Final).Ok(), expected);
  }
  // The field one has the default 3 and may still become any int. Without Final the value 3
  // includes it, and with Final the remaining int counts and the same question fails.
  const Value marked = MUST(context.Compile("", "one: *3 | int, other: 3"));
  EXPECT_OK(marked.Get("other").Subsumes(marked.Get("one")));
  EXPECT_FAILS(marked.Get("other").Subsumes(marked.Get("one"), Subsumption::Final), "other: 3 does not include int");
}

TEST(CUE, LoadsPackages) {
  // Package a is made of one.cue and two.cue. The file three.cue names another package and
  // four.cue lies in a deeper directory. If either were taken in, its w would conflict with the 1
  // in two.cue.
  const Overlay files = {
      {"/m/a/one.cue",
       "package a\nimport (\n\t\"strings\"\n\tother \"m.internal/m/b\"\n\t\"x.internal/lib\"\n)\n"
       "x: other.y\nz: w + lib.#V @note(\"a)\")\nname: strings.MinRunes(2)"},
      {"/m/a/two.cue", "package a\nw: 1 // one"},
      {"/m/a/three.cue", "package tests\nw: 2"},
      {"/m/a/deeper/four.cue", "package a\nw: 3"},
      {"/m/b/b.cue", "package b\ny: 5"},
      {"/m/cue.mod/pkg/x.internal/lib/lib.cue", "package lib\n#V: 7"},
      {"/m/c/c.cue", "package c\nimport \"m.internal/m/none\"\n"},
      {"/m/d/d.cue", "package d\na: {\n  b: missing\n}"},
      {"/m/e/e.cue", "package e\na: [1, 2\n"},
  };
  const auto load = [&](const std::string& package) {
    return Load({.ModuleRoot = "/m", .ModulePath = "m.internal/m", .Directory = "/m/" + package, .Package = package},
                files);
  };
  const Context context;
  const Value a = context.Build(MUST(load("a")));
  EXPECT_EQ(MUST(a.Get("x").AsInt64()), 5);
  // w is 1 and lib.#V is 7, so z is 8 only if both files of the package and the vendored import
  // were found.
  EXPECT_EQ(MUST(a.Get("z").AsInt64()), 8);
  // The letter takes two bytes in UTF-8 but is one rune, so a count of bytes would wrongly accept
  // it.
  EXPECT_FAILS(a.Fill("name", MUST(context.Compile("", R"("ä")"))).Get("name").Validate(),
               R"(name: conflicting values strings.MinRunes(2) and "ä")");
  // Missing imports, unknown references and syntax errors are all reported by Load, before any
  // value is built. Each text starts with file, line and column.
  EXPECT_FAILS(load("c"), R"(/m/c/c.cue:2:8: import "m.internal/m/none": no files of package "none" in "/m/none")");
  EXPECT_FAILS(load("d"), R"(/m/d/d.cue:3:6: reference "missing" not found)");
  EXPECT_FAILS(load("e"), "/m/e/e.cue:3:1: expected a value, found the end");
}

TEST(CUE, EndsWhateverItIsGiven) {
  constexpr size_t Depth = 999;
  const Context context;
  // Wraps the innermost value in 999 objects, each with the single key "c".
  const auto nested = [&](std::string_view innermost) {
    std::string text;
    for (size_t i = 0; i < Depth; ++i) {
      text += R"({"c":)";
    }
    return MUST(context.ReadJSON("", text + std::string(innermost) + std::string(Depth, '}')));
  };
  // Each level could be tried in two ways, and the last schema has to be unified with its documents.
  for (const std::string_view schema :
       {"{c?: _}", "{c?: #D} | int", "{c?: #D, a?: int} | {c?: #D, b?: int} | int", "{v: int, w: v, c?: #D} | int"}) {
    SCOPED_TRACE(schema);
    const Value definition = MUST(context.Compile("", text::Format("#D: %s", schema))).Lookup("#D");
    // In the third schema both struct alternatives accept an object with only c. Trying both
    // afresh on each level would take 2 to the power of 999 attempts.
    EXPECT_OK(definition.Check(nested("1")));
    // Null is neither a struct nor an int, so it fits only where c may be anything. In the other
    // schemas the misfit at the bottom has to undo every level above it.
    EXPECT_EQ(definition.Check(nested("null")).Ok(), schema == "{c?: _}");
  }

  const Context impatient(10'000);
  // Both a and b are required, so each #D contains another one and the value has no end. Only the
  // limit on work stops the evaluation.
  EXPECT_FAILS(MUST(impatient.Compile("", "#D: {a: {b: #D}}")).Lookup("#D").Validate(),
               "the evaluation takes too much work");
}

TEST(CUE, ThreadsShareSchemas) {
  const Context context;
  const Value root =
      MUST(context.Compile("", "#E: {n: int}\n#D: {list: [...#E], first: list[0].n}\n#F: {list: [...#E]}"));
  const Value document = MUST(context.ReadJSON("", R"({"list":[{"n":1},{"n":2}]})"));
  // Declared after the values that the threads refer to, so the threads are joined before those
  // values are destroyed.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      EXPECT_OK(root.Lookup("#F").Check(document));
      // Here first depends on list[0].n, so each thread makes the evaluator follow a reference
      // through the shared schema into the shared document.
      EXPECT_EQ(MUST(root.Lookup("#D").Unify(document).Get("first").AsInt64()), 1);
      EXPECT_EQ(document.Get("list").Items().size(), 2U);
    });
  }
}

}  // namespace
}  // namespace lumeris::cue
