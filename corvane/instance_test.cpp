/*
 * Binds small lineages written in CUE and checks what hydrating, dehydrating and translating make
 * of JSON data. Results are compared as JSON text, so the expected strings list their keys in
 * sorted order. The translation test also covers the lacunas and the messages of refused
 * translations.
 */
#include "corvane/instance.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "corvane/testkit/lineages.h"

namespace lumeris::corvane {
namespace {

std::string Text(const Instance& instance) {
  return MUST(json::Marshal(MUST(instance.UnwrapCUE().ToJSON())));
}

class InstanceTest : public ::testing::Test {
 protected:
  const testkit::Lineages lineages;
};

TEST_F(InstanceTest, DefaultsAreFilledInAndLeftOut) {
  // The fields cover a scalar default, an absent optional, a list with a default, an open list
  // without one, a nested struct and a list of alternatives. The closing dots let the undeclared
  // "x" through.
  const auto lineage = MUST(lineages.Bind(R"(
    name: "ship"
    seqs: [{schemas: [{
      a:      int | *3
      b?:     string
      times?: [...string] | *["1m", "5m"]
      crew:   [...string]
      deck?: {length: int | *10, open: bool | *false}
      decks?: [...(#Sail | #Engine)]
      #Sail: {type: "sail", area: int | *50}
      #Engine: {type: "engine", power: int | *900, fuel: {...}}
      ...
    }]}]
  )"));
  struct Case {
    std::string_view Data;
    std::string_view Hydrated;
    std::string_view Dehydrated;
  };
  // Each row has the input, its hydrated form and its dehydrated form. For
  // {"deck":{"open":false}}, hydrating adds the length 10 and the outer fields, while dehydrating
  // removes "open" but keeps the empty deck.
  for (const Case& c : std::vector<Case>{
           {R"({})", R"({"a":3,"crew":[]})", R"({})"},
           {R"({"a":3,"x":"odd"})", R"({"a":3,"crew":[],"x":"odd"})", R"({"x":"odd"})"},
           {R"({"a":4,"crew":[]})", R"({"a":4,"crew":[]})", R"({"a":4,"crew":[]})"},
           {R"({"times":["1m","5m"]})", R"({"a":3,"crew":[],"times":["1m","5m"]})", R"({})"},
           {R"({"times":["1m"]})", R"({"a":3,"crew":[],"times":["1m"]})", R"({"times":["1m"]})"},
           {R"({"deck":{"open":false}})", R"({"a":3,"crew":[],"deck":{"length":10,"open":false}})", R"({"deck":{}})"},
           {R"({"decks":[{"type":"engine"},{"type":"sail","area":50}]})",
            R"({"a":3,"crew":[],"decks":[{"fuel":{},"power":900,"type":"engine"},{"area":50,"type":"sail"}]})",
            R"({"decks":[{"type":"engine"},{"type":"sail"}]})"},
       }) {
    const Instance instance = MUST(MUST(lineage->Schema({0, 0}))->Validate(lineages.Data(c.Data)));
    EXPECT_EQ(Text(instance.Hydrate()), c.Hydrated);
    EXPECT_EQ(Text(instance.Dehydrate()), c.Dehydrated);
    // Checked after both calls, to show that neither changed the source. Comparing parsed values
    // makes the key order of the input irrelevant.
    EXPECT_EQ(MUST(instance.UnwrapCUE().ToJSON()), MUST(json::Parse(c.Data))) << "It stays as it was.";
  }
}

TEST_F(InstanceTest, TranslationFollowsTheLenses) {
  // The versions are 0.0 and 0.1, then 1.0 and 1.1. The lens leads from 0.1 to 1.0: title comes
  // from c and n from a, while b has no counterpart and is reported as a lacuna.
  const auto lineage = MUST(lineages.Bind(R"(
    name: "ship"
    seqs: [
      {schemas: [{a: int | *3, b?: string}, {a: int | *3, b?: string, c: string | *"x"}]},
      {
        schemas: [{title: string, n: int}, {title: string, n: int, m: bool | *true}]
        lens: {
          ancestor:   seqs[0].schemas[1]
          descendant: seqs[1].schemas[0]
          forward: {
            from: _
            rel: {title: from.c, n: from.a}
            lacunas: [{
              sourceFields: [{path: "b", value: from.b}]
              message: "b is gone"
              type:    corvane.#LacunaTypes.DroppedField
            }]
          }
        }
      },
    ]
  )"));
  // This has no "c". The step to 0.1 supplies its default "x", which the lens then turns into the
  // title.
  const Instance first = MUST(MUST(lineage->Schema({0, 0}))->Validate(lineages.Data(R"({"a":5,"b":"q"})")));
  struct Case {
    SyntacticVersion Target;
    std::string_view Data;
    std::string_view Lacunas;
  };
  // The loss belongs to the step that reaches 1.0, so a translation on to 1.1 reports the same
  // single step.
  constexpr std::string_view gone =
      R"([{"v":[1,0],"lacunas":[{"sourceFields":[{"path":"b","value":"q"}],"type":2,"message":"b is gone"}]}])";
  for (const Case& c : std::vector<Case>{{{0, 0}, R"({"a":5,"b":"q"})", "[]"},
                                         {{0, 1}, R"({"a":5,"b":"q","c":"x"})", "[]"},
                                         {{1, 0}, R"({"n":5,"title":"x"})", gone},
                                         {{1, 1}, R"({"m":true,"n":5,"title":"x"})", gone}}) {
    const auto [instance, lacunas] = first.Translate(c.Target);
    EXPECT_EQ(instance.Schema().Version(), c.Target);
    EXPECT_EQ(Text(instance), c.Data);
    EXPECT_EQ(MUST(json::Marshal(lacunas.Steps)), c.Lacunas);
    // The counts agree because a reported step here has exactly one lacuna.
    EXPECT_EQ(lacunas.AsList().size(), lacunas.Steps.size());
  }
  const Instance second = first.AsSuccessor().first;
  EXPECT_EQ(second.Schema().Version(), (SyntacticVersion{0, 1}));
  const Instance last = second.Translate({1, 1}).first;
  // Version 1.1 is the last, so its successor is the instance itself.
  EXPECT_EQ(Text(last.AsSuccessor().first), Text(last));

  // Turns a thrown failure into its text. "none" marks a call that returned normally, so a missing
  // failure shows up as a mismatch.
  const auto failure = [](const auto& translate) -> std::string {
    try {
      translate();
      return "none";
    } catch (const errors::HardFailure& failure) {
      return std::string(failure.Cause().Text());
    }
  };
  EXPECT_EQ(
      failure([&] { second.Translate({0, 0}); }),
      "FIXME translation of instances from newer to older schema is not yet implemented - 0.1->0.0 was requested");
  // Version 2.0 is newer than 0.0, so it passes the check for older versions and fails at the
  // lookup.
  EXPECT_EQ(failure([&] { first.Translate({2, 0}); }), "no schema in lineage with version 2.0, cannot translate");
  EXPECT_EQ(failure([&] { last.AsPredecessor(); }),
            "TODO translation from newer to older schema is not yet implemented");
}

}  // namespace
}  // namespace lumeris::corvane
