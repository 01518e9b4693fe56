/*
 * Feeds JSON models to the commands "math", "reduce" and "resample" and checks the error messages,
 * the ids they read and the values they compute. `Unmarshal` makes a command of a type and a
 * model, always for a query named B, and the tests then run it on a few hand-made variables.
 * Results are compared as text, one line for each value. Runs within a test share a budget, as the
 * commands of a request do.
 */
#include "pkg/expr/commands.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/expr/mathexp/testkit/values.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::expr {
namespace {

using mathexp::testkit::NumberOf;
using mathexp::testkit::SeriesOf;

// Any type other than "math" and "reduce" means "resample". Its time range is the seconds 0 to 20,
// on which the expected grids depend. The model has to be valid JSON, since `MUST` covers the
// parsing and only errors of the command itself are returned.
Result<std::unique_ptr<Command>> Unmarshal(std::string_view type, std::string_view model) {
  const json::Value value = MUST(json::Parse(model));
  const TimeRange range{Time::FromUnix(0), Time::FromUnix(20)};
  return type == "math"     ? UnmarshalMathCommand("B", value)
         : type == "reduce" ? UnmarshalReduceCommand("B", value)
                            : UnmarshalResampleCommand("B", value, range);
}

TEST(Commands, SayWhatIsWrongWithTheirModel) {
  struct Case {
    std::string_view Type, Model, Message;
  };
  // Within a type the models mostly grow by one member at a time, which pins the order of the
  // checks. The window "1x" is no duration, yet the missing samplers are reported first. The
  // reducer "avg" is unknown too, but with wrong settings beside it the settings are what the
  // message names.
  const Case cases[] = {
      {"math", "null", "command is missing an expression"},
      {"math", R"({"expression": 1})", "math expression is expected to be a string, got float64"},
      {"math", R"({"expression": "1 +"})", "invalid math command type: expr: unexpected EOF in input: F()"},

      {"reduce", "{}",
       "no expression ID is specified to reduce. Must be a reference to an existing query or expression"},
      {"reduce", R"({"expression": null})", "expression ID is expected to be a string, got <nil>"},
      {"reduce", R"({"expression": "A"})", "no reducer specified"},
      {"reduce", R"({"expression": "A", "reducer": true})", "expected reducer to be a string, got bool"},
      {"reduce", R"({"expression": "A", "reducer": "avg"})", "reduction avg not implemented"},
      {"reduce", R"({"expression": "A", "reducer": "avg", "settings": []})",
       "field settings must be an object, got list for refId B"},
      {"reduce", R"({"expression": "A", "reducer": "sum", "settings": {"mode": "DropNN"}})",
       "reducer mode 'DropNN' is not supported. Supported only: [dropNN,replaceNN]"},
      {"reduce", R"({"expression": "A", "reducer": "sum", "settings": {"mode": 1}})",
       "reducer mode '1' is not supported. Supported only: [dropNN,replaceNN]"},
      {"reduce", R"({"expression": "A", "reducer": "sum", "settings": {"mode": "replaceNN"}})",
       "setting replaceWithValue must be specified when mode is 'replaceNN'"},
      {"reduce", R"({"expression": "A", "reducer": "sum", "settings": {"mode": "replaceNN", "replaceWithValue": "1"}})",
       "setting replaceWithValue must be a number, got string"},
      {"reduce",
       R"({"expression": "A", "reducer": "sum", "settings": {"mode": "replaceNN", "replaceWithValue": 1e999}})",
       "setting replaceWithValue: json: cannot read this number into float64"},

      {"resample", "{}", "no expression ID to resample. must be a reference to an existing query or expression"},
      {"resample", R"({"expression": {}})", "expected resample input variable to be type string, but got type map"},
      {"resample", R"({"expression": "A"})", "no time duration specified for the window in resample command"},
      {"resample", R"({"expression": "A", "window": 5})", "resample window is expected to be a string, got float64"},
      {"resample", R"({"expression": "A", "window": "1x"})", "no downsampler function specified in resample command"},
      {"resample", R"({"expression": "A", "window": "1x", "downsampler": 1})",
       "expected resample downsampler to be a string, got type float64"},
      {"resample", R"({"expression": "A", "window": "1x", "downsampler": "sum"})",
       "no upsampler specified in resample command"},
      {"resample", R"({"expression": "A", "window": "1x", "downsampler": "sum", "upsampler": 1})",
       "expected resample upsampler to be a string, got type float64"},
  };
  for (const auto& [type, model, message] : cases) {
    EXPECT_FAILS(Unmarshal(type, model), std::string(message)) << type << " " << model;
  }
  // The window is 1 followed by a quote, which the message shows escaped. Both samplers are empty
  // and still the duration is what fails, as their names aren't checked at this point.
  EXPECT_FAILS(Unmarshal("resample", R"({"expression": "A", "window": "1\"", "downsampler": "", "upsampler": ""})"),
               testing::StartsWith(R"(failed to parse resample "window" duration field "1\"": )"));
}

TEST(Commands, ComputeValuesOfTheirOwnName) {
  // "A" mixes a series that has a null, a number and a value without data, so one run of "reduce"
  // takes each of its branches. "$A" is a separate query whose name begins with the sign that
  // marks a reference.
  const mathexp::Vars vars{
      {"A",
       {{SeriesOf("a", {{"host", "a"}}, {{1, 1}, {6, {}}, {7, 5}}), NumberOf({{"host", "b"}}, 7), mathexp::NoData()}}},
      {"$A", {{SeriesOf("s", {}, {{1, 1}, {6, 2}})}}},
      {"S", {{mathexp::Scalar{"s", 1}}}},
  };
  struct Case {
    std::string_view Type, Model, Reads, Result;
  };
  // The series in "A" has 1, null and 5. Its sum is NaN by default, 1 + 5 = 6 when the null is
  // dropped and 1 - 1 + 5 = 5 when -1 replaces it. Resampling "$A" to 0, 10 and 20 finds nothing
  // up to 0, adds 1 + 2 = 3 up to 10, and pads 20 with 2, the last original value and not the sum.
  // An id without values gives an empty result and no error.
  const Case cases[] = {
      {"math", R"({"expression": "$S + ${S}"})", "S S", "scalar B 2"},
      {"reduce", R"({"expression": "$A", "reducer": "Sum"})", "A", "number B{host=a} NaN\nnumber B{host=b} 7\nno data"},
      {"reduce", R"({"expression": "A", "reducer": "sum", "settings": {"mode": "dropNN"}})", "A",
       "number B{host=a} 6\nnumber B{host=b} 7\nno data"},
      {"reduce", R"({"expression": "A", "reducer": "sum", "settings": {"mode": "replaceNN", "replaceWithValue": -1}})",
       "A", "number B{host=a} 5\nnumber B{host=b} 7\nno data"},
      {"reduce", R"({"expression": "$$A", "reducer": "last", "settings": {"mode": ""}})", "$A", "number B 2"},
      {"reduce", R"({"expression": "Other", "reducer": "last"})", "Other", ""},
      {"resample", R"({"expression": "$$A", "window": "10s", "downsampler": "sum", "upsampler": "pad"})", "$A",
       "series B 0:null 10:3 20:2"},
      {"resample", R"({"expression": "Other", "window": "1d", "downsampler": "sum", "upsampler": "pad"})", "Other", ""},
  };
  const Context ctx = Context::Background();
  mathexp::Budget budget;
  for (const auto& [type, model, reads, result] : cases) {
    const std::unique_ptr<Command> command = MUST(Unmarshal(type, model));
    EXPECT_EQ(text::Join(command->NeedsVars(), " "), reads);
    EXPECT_EQ(mathexp::testkit::Text(MUST(command->Execute(ctx, vars, budget))), result) << model;
  }

  // A failure to read the model ends in `MUST`, so an error returned from here comes from
  // `Execute`.
  const auto run = [&](std::string_view type, std::string_view model) {
    return MUST(Unmarshal(type, model))->Execute(ctx, vars, budget);
  };
  EXPECT_FAILS(run("reduce", R"({"expression": "S", "reducer": "sum"})"),
               "can only reduce type series, got type scalar");
  // The first value of "A" is a series and would pass. The number after it is what fails, and its
  // type is called "numberSet" in messages.
  EXPECT_FAILS(run("resample", R"({"expression": "A", "window": "5s", "downsampler": "sum", "upsampler": "pad"})"),
               "can only resample type series, got type numberSet");
  EXPECT_FAILS(run("resample", R"({"expression": "$$A", "window": "1d", "downsampler": "sum", "upsampler": "pad"})"),
               "the series cannot be sampled further; the time range is shorter than the interval");
  // Steps of 1ns over 20 seconds would make about 20000000000 points, far more than the budget
  // allows.
  EXPECT_FAILS(run("resample", R"({"expression": "$$A", "window": "1ns", "downsampler": "sum", "upsampler": "pad"})"),
               testing::HasSubstr("10000000 points"));
  // Fills the budget until at most 100 points are left, counting what the runs above took.
  // Reducing the three values of "A" then fails, so a value costs more than its single point.
  ASSERT_OK(budget.Take(9'999'900 - budget.Taken().Total()));
  EXPECT_FAILS(run("reduce", R"({"expression": "A", "reducer": "sum"})"),
               "reducing would make more than 10000000 points");
}

TEST(Commands, WarnAboutANumberThatIsReducedAgain) {
  const mathexp::Vars vars{{"A", {{NumberOf({}, 7)}}}};
  const auto command = MUST(Unmarshal("reduce", R"({"expression": "A", "reducer": "sum"})"));
  mathexp::Budget budget;
  // The warning travels in the metadata of the result and is read from the frame made of it. It
  // names the input A, not the command's own query B.
  const data::Frames frames = MUST(command->Execute(Context::Background(), vars, budget)).AsDataFrames("B");
  // `at` throws when there is no notice, where an index would read past the end.
  const data::Notice& notice = frames[0]->Meta->Notices.at(0);
  EXPECT_EQ(notice.Severity, data::NoticeSeverity::Warning);
  EXPECT_EQ(notice.Text, "Reduce operation is not needed. Input query or expression A is already reduced data.");
}

}  // namespace
}  // namespace lumeris::expr
