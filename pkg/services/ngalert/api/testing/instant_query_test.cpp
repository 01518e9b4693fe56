#include "pkg/services/ngalert/api/testing/instant_query.h"

#include "base/testkit/expect.h"
#include "base/text/format.h"

namespace lumeris::ngalert::api {
namespace {

Result<eval::Results> Read(std::string_view type, std::string_view result) {
  return InstantQueryResults(
      text::Format(R"({"status":"success","data":{"resultType":%q,"result":%s}})", type, result));
}

TEST(InstantQueries, BecomeEvaluationResults) {
  const eval::Results scalar = MUST(Read("scalar", R"([12.75,"1"])"));
  ASSERT_EQ(scalar.size(), 1U);
  EXPECT_EQ(scalar[0].EvaluatedAt.UnixMilli(), 12'000);
  EXPECT_EQ(scalar[0].EvaluationString, "[ labels={} value=1 ]");

  const eval::Results vector = MUST(Read("vector", R"([{"metric":{"b":"\"","a":"1"},"value":[1,"1000000"]},
                                                       {"metric":{},"value":[1,"NaN"]}])"));
  ASSERT_EQ(vector.size(), 2U);
  EXPECT_EQ(vector[0].State, eval::State::Alerting);
  EXPECT_EQ(vector[0].EvaluationString, R"([ labels={{a="1", b="\""}} value=1e+06 ])");
  EXPECT_EQ(vector[1].EvaluationString, "[ labels={} value=NaN ]");
  EXPECT_EQ(MUST(Read("vector", "[]")).size(), 0U);
}

TEST(InstantQueries, SayWhatIsWrong) {
  const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
      {"matrix", "[]", "unexpected response type: matrix"},
      {"scalar", R"([1,"1",1])", "unexpected number of scalar encoded values: 3"},
      {"scalar", R"(["1","1"])", "first value in scalar uncoercible to timestamp: 1"},
      {"scalar", R"([1e99,"1"])", "first value in scalar uncoercible to timestamp: 1e99"},
      {"scalar", "[1,2]", "second value in scalar not string encoded: 2"},
      {"scalar", R"([1,"x"])", R"(parsing "x": invalid syntax)"},
  };
  for (const auto& [type, result, failure] : cases) {
    EXPECT_FAILS(Read(type, result), testing::HasSubstr(failure)) << result;
  }
  EXPECT_FAILS(InstantQueryResults(R"({"status":"error","error":"too slow"})"), "too slow");
}

}  // namespace
}  // namespace lumeris::ngalert::api
