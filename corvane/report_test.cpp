/*
 * Checks the text and the classification of validation failures. One test sends real data through
 * Schema::Validate and compares whole reports, positions included; the other hands ReportFailures
 * failures made by hand, for reasons that the first doesn't bring about.
 */
#include "corvane/report.h"

#include "base/testkit/expect.h"
#include "corvane/instance.h"
#include "corvane/testkit/lineages.h"

namespace lumeris::corvane {
namespace {

class ReportTest : public ::testing::Test {
 protected:
  // The order of these members matters: the lineage refers to the library in the first, and the
  // schema belongs to the lineage.
  const testkit::Lineages lineages;
  // The tests expect exact positions, so the layout of this source counts. Three lines are put
  // before it, which makes title's line the sixth of ships.cue.
  const std::unique_ptr<const Lineage> lineage = MUST(lineages.Bind(R"(name: "ship"
seqs: [{schemas: [{
  title?: string
  month?: uint8 & <13
  style?: "light" | "dark"
  decks?: [...{name: string}]
}]}])"));
  const Schema& schema = *MUST(lineage->Schema({0, 0}));
};

TEST_F(ReportTest, ItSaysWhereDataDoesNotFitAndWhy) {
  struct Case {
    std::string_view Data;
    std::string_view Report;
  };
  // Positions point at the part that failed: 7:19 is the bound <13 and not uint8, and 8:19 is the
  // bar between the two styles. For the unknown field, 2:25 is its label in the data and not its
  // value.
  for (const Case& c : std::vector<Case>{
           {R"({"title":5})", R"(<ship@v0.0>.title: validation failed, data is not an instance:
	schema expected `string`
		/harbour.test/ships/ships.cue:6:11
	but data contained `5`
		ship.json:1:10
)"},
           {R"({"month":13,
 "decks":[{"name":"a"},{"size":true}]})",
            R"(<ship@v0.0>.month: validation failed, data is not an instance:
	schema expected `<13`
		/harbour.test/ships/ships.cue:7:19
	but data contained `13`
		ship.json:1:10
<ship@v0.0>.decks.1.size: validation failed, data is not an instance:
	schema is closed and does not specify field
		/harbour.test/ships/ships.cue:9:15
	but field exists in data with value true
		ship.json:2:25
)"},
           {R"({"style":7})", R"(<ship@v0.0>.style: validation failed, data is not an instance:
	schema expected `"light" | "dark"`
		/harbour.test/ships/ships.cue:8:19
	but data contained `7`
		ship.json:1:10
)"},
       }) {
    const Result<Instance> refused = schema.Validate(lineages.Data(c.Data));
    EXPECT_FAILS(refused, std::string(c.Report));
    // The same error also matches the general sentinel, so callers needn't know the payload.
    EXPECT_FAILS(refused, ErrInvalidData);
  }
}

TEST_F(ReportTest, WhatTheEvaluatorSaysIsClassified) {
  using cue::Failure;
  // Two files, the schema's first, so that the report has to split them.
  const std::vector<cue::Position> positions{{"s.cue", 3, 4}, {"d.json", 1, 2}};
  const Error made = errors::Of(cue::Failures{{
      {.Why = Failure::Reason::Incomplete, .Path = {"#ship00", "a"}, .Schema = "int", .Positions = positions},
      {.Why = Failure::Reason::Other, .Path = {"#ship00", "b"}, .Message = "division by zero"},
  }});
  const Error reported = ReportFailures(made, schema);
  const auto& all = MUST(Result<const ValidationFailure*>(reported.As<ValidationFailure>()))->All;
  ASSERT_EQ(all.size(), 2);
  EXPECT_EQ(all[0].Text(), R"(<ship@v0.0>.a: validation failed, data is not an instance:
	schema specifies that field exists with type int
		s.cue:3:4
	but field was absent from data
		d.json:1:2)");
  EXPECT_EQ(all[0].As<FailureReport>()->Code, ValidationCode::MissingField);
  EXPECT_TRUE(all[0].Is(ErrInvalidData));
  // A failure without a handler keeps the evaluator's wording, and with it the schema's label that
  // reports leave out.
  EXPECT_EQ(all[1].Text(),
            "no Corvane handler for CUE error, please file an issue against zephrin.internal/corvane\n"
            "to improve this error output!\n\n#ship00.b: division by zero");
  EXPECT_NE(all[1].As<cue::Failures>(), nullptr);

  const Error other = errors::New("out of ink");
  EXPECT_EQ(ReportFailures(other, schema), other);
}

}  // namespace
}  // namespace lumeris::corvane
