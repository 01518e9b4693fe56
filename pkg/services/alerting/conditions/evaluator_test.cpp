/*
 * Reads evaluators from JSON as a rule would hold them, then checks which values fire and with
 * which message a wrong model is refused.
 */
#include "pkg/services/alerting/conditions/evaluator.h"

#include <cmath>

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/services/alerting/validation_error.h"

namespace lumeris::alerting::conditions {
namespace {

// JSON that can't be parsed fails the test at once, so an error returned here comes from the
// evaluator.
Result<AlertEvaluator> Read(std::string_view model) {
  return NewAlertEvaluator(simplejson::Json(MUST(json::Unmarshal<json::Value>(model))));
}

TEST(Evaluator, ComparesAValue) {
  using testing::ElementsAre;
  // The model, the values that fire and those that don't. The 6 for "lt" shows that its second
  // parameter is ignored, since 6 is below 9. The range given as 10 to 5 shows that the order
  // doesn't matter.
  const std::tuple<const char*, std::vector<double>, std::vector<double>> cases[] = {
      {R"({"type":"gt","params":[5]})", {5.1}, {5, 4}},
      {R"({"type":"lt","params":[5,9]})", {4.9}, {5, 6}},
      {R"({"type":"within_range","params":[10,5]})", {7}, {5, 10, 4, 11}},
      {R"({"type":"outside_range","params":[5,10]})", {4, 11}, {5, 10, 7}},
      {R"({"type":"no_value"})", {}, {0}},
  };
  for (const auto& [model, firing, quiet] : cases) {
    const AlertEvaluator evaluator = MUST(Read(model));
    for (const double value : firing) {
      EXPECT_TRUE(evaluator(null::FloatFrom(value))) << model << " " << value;
    }
    for (const double value : quiet) {
      EXPECT_FALSE(evaluator(null::FloatFrom(value))) << model << " " << value;
    }
    // Every comparison with NaN is false, and for "no_value" it is still a value.
    EXPECT_FALSE(evaluator(null::FloatFrom(std::nan("")))) << model;
    // A default Float is null, which fires for "no_value" alone.
    EXPECT_EQ(evaluator({}), std::string_view(model).find("no_value") != std::string_view::npos) << model;
  }
}

TEST(Evaluator, RefusesWhatItCannotCompareWith) {
  // A null threshold counts as missing, but a null at the start of a range as invalid. The text
  // "5" isn't taken for a number.
  const std::pair<const char*, const char*> cases[] = {
      {R"({})", "evaluator missing type property"},
      {R"({"type":"between"})", "evaluator invalid evaluator type: between"},
      {R"({"type":"gt"})", "evaluator 'IS ABOVE' is missing the threshold parameter"},
      {R"({"type":"lt","params":[null]})", "evaluator 'IS BELOW' is missing the threshold parameter"},
      {R"({"type":"lt","params":["5"]})", "evaluator has invalid parameter"},
      {R"({"type":"within_range","params":[]})", "alert validation error: Evaluator missing threshold parameter"},
      {R"({"type":"within_range","params":[null,1]})", "alert validation error: Evaluator has invalid parameter"},
      {R"({"type":"outside_range","params":[1]})", "alert validation error: Evaluator has invalid second parameter"},
  };
  for (const auto& [model, message] : cases) {
    EXPECT_FAILS(Read(model), message) << model;
  }
}

}  // namespace
}  // namespace lumeris::alerting::conditions
