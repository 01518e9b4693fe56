/*
 * Checks binding, lookup and validation of lineages on small CUE sources. Most tests share one
 * lineage of two sequences, bound anew in each; the others feed BindLineage values that it must
 * refuse. The refusals cover both stages: values that are no lineage at all, and schemas that
 * break the rule of compatibility between neighbours.
 */
#include "corvane/lineage.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "corvane/errors.h"
#include "corvane/instance.h"
#include "corvane/testkit/lineages.h"

namespace lumeris::corvane {
namespace {

using testing::HasSubstr;

/// Two sequences, 0.0 to 0.2 and 1.0.
constexpr std::string_view Ships = R"(
  name: "ship's log"
  seqs: [
    {schemas: [{a: int}, {a: int, b?: string}, {a: int | *3, b?: string, c?: int}]},
    {schemas: [{a: string}], lens: {ancestor: seqs[0].schemas[2], descendant: seqs[1].schemas[0]}},
  ])";

class LineageTest : public ::testing::Test {
 protected:
  const testkit::Lineages lineages;
};

TEST_F(LineageTest, SchemasAreFoundByTheirVersions) {
  const auto lineage = MUST(lineages.Bind(Ships));
  std::string walk;
  const Schema* last = nullptr;
  // Walks from the first schema to the last, so the step from 0.2 to 1.0 crosses into the next
  // sequence. Comparing addresses shows that a lookup returns the very schema that the walk
  // reaches.
  for (const Schema* schema = MUST(lineage->Schema({0, 0})); schema != nullptr; schema = schema->Successor()) {
    EXPECT_EQ(schema->Predecessor(), last);
    EXPECT_EQ(MUST(lineage->Schema(schema->Version())), schema);
    walk += text::Format("%s<=%s ", schema->Version(), schema->LatestVersionInSequence());
    last = schema;
  }
  EXPECT_EQ(walk, "0.0<=0.2 0.1<=0.2 0.2<=0.2 1.0<=1.0 ");
  EXPECT_FAILS(lineage->Schema({0, 3}),
               std::string(R"(lineage "ship's log" does not contain a schema with version 0.3)"));
  EXPECT_FAILS(lineage->LatestVersionInSequence(2), std::string("lineage does not contain a sequence with number 2"));
}

TEST_F(LineageTest, DataBelongsToTheOldestSchemaThatAcceptsIt) {
  const auto lineage = MUST(lineages.Bind(Ships));
  // Schemas are closed when data is held against them, so a field can decide the version: "b" is
  // first declared in 0.1 and "c" in 0.2. A string for "a" fits none before 1.0.
  for (const auto& [data, version] : std::vector<std::pair<std::string_view, SyntacticVersion>>{
           {R"({"a":1})", {0, 0}}, {R"({"a":1,"b":"x"})", {0, 1}}, {R"({"c":1})", {0, 2}}, {R"({"a":"x"})", {1, 0}}}) {
    const std::optional<Instance> instance = lineage->ValidateAny(lineages.Data(data));
    ASSERT_TRUE(instance) << data;
    EXPECT_EQ(instance->Schema().Version(), version) << data;
  }
  // Null is neither an int nor a string, so no schema of either sequence takes it.
  EXPECT_FALSE(lineage->ValidateAny(lineages.Data(R"({"a":null})")));
}

TEST_F(LineageTest, WhatIsNoLineageIsNotBound) {
  // The first value embeds #Lineage and so passes as one, but its name stays the bare type. The
  // second doesn't embed it, so that its empty list of sequences is met by BindLineage's own
  // check.
  const cue::Value ships = MUST(lineages.Build(R"(
    nameless: {corvane.#Lineage, seqs: [{schemas: [{a: int}]}]}
    empty: {name: "x", seqs: []}
  )"));
  // A default value has no path, so the message leaves it out; the failed lookup below still knows
  // its own.
  EXPECT_FAILS(BindLineage({}, lineages.Library), std::string("cue value does not exist"));
  EXPECT_FAILS(BindLineage(ships.Lookup("a.b"), lineages.Library),
               std::string(R"(cue value does not exist: path was "a.b")"));
  EXPECT_FAILS(BindLineage(ships.Lookup("nameless"), lineages.Library),
               std::string("invalid lineage (nameless): name field is not concrete"));
  EXPECT_FAILS(BindLineage(ships.Lookup("empty"), lineages.Library), HasSubstr("not a lineage (empty): "));
  EXPECT_FAILS(lineages.Bind("seqs: [{schemas: [{a: int}]}]"), ErrInvalidLineage);
}

TEST_F(LineageTest, SchemasBreakOnlyWithThoseOfEarlierSequences) {
  constexpr std::string_view breaks = R"(name: "x", seqs: [{schemas: [{a: int}, {a: string}]}])";
  // Every int is a number, so 1.0 accepts what 0.1 does and breaks nothing, which the start of a
  // sequence must.
  constexpr std::string_view doesNotBreak = R"(
    name: "x"
    seqs: [
      {schemas: [{a: int}, {a: int, b?: int}]},
      {schemas: [{a: number, b?: int}], lens: {ancestor: _, descendant: _}},
    ])";
  const auto refused = lineages.Bind(breaks);
  ASSERT_FALSE(refused.Ok());
  ASSERT_NE(refused.Err().As<CompatInvariantError>(), nullptr) << refused.Err().Text();
  EXPECT_EQ(refused.Err().As<CompatInvariantError>()->Later, (SyntacticVersion{0, 1}));
  EXPECT_THAT(std::string(refused.Err().Text()), HasSubstr("a"));
  EXPECT_FAILS(lineages.Bind(doesNotBreak), std::string("schema 1.0 must be backwards incompatible with schema 0.1"));
  // The same source binds once the comparison is skipped, so nothing else was wrong with it.
  EXPECT_OK(lineages.Bind(breaks, {.SkipCompatibilityChecks = true}));
}

}  // namespace
}  // namespace lumeris::corvane
