#include "pkg/expr/mathexp/expr.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/expr/mathexp/testkit/values.h"

namespace lumeris::mathexp {
namespace {

using testkit::NumberOf;
using testkit::SeriesOf;

Result<Results> Execute(std::string_view expression, const Vars& vars) {
  Budget budget;
  return MUST(Expr::New(expression)).Execute({}, "C", vars, budget);
}

std::string Compute(std::string_view expression, const Vars& vars = {}) {
  return testkit::Text(MUST(Execute(expression, vars)));
}

TEST(Expression, ComputesNumbers) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"1 + 2 * 3 - 4 / 8", "6.5"},
      {"1 - 2 - 3", "-4"},
      {"2 ** 3 ** 2", "64"},
      {"-2 ** 2", "4"},
      {"2 ** 0.5 == 2 ** .5", "1"},
      {"-7 % 3", "-1"},
      {"1 < 2 < 3 && 1 != 2 || 0", "1"},
      {"3 >= 3 == 1 <= 0", "0"},
      {"!3 == 0", "1"},
      {"017 + 08 + 0x1F + 1e3 + 1.", "1055"},
      {"18446744073709551616", "1.8446744073709552e+19"},
      {"1e-400", "0"},
      {"1 / 0", "+Inf"},
      {"5 % 0", "NaN"},
      {"!(-0) + !0.5", "1"},
      {"!inf()", "0"},
      {"!nan()", "NaN"},

      // Null is stronger than anything, NaN only than what it could change.
      {"null() * nan()", "null"},
      {"0 && null()", "null"},
      {"null() || 1", "null"},
      {"-null()", "null"},
      {"!null()", "null"},
      {"nan() || 0", "1"},
      {"0 || nan()", "NaN"},
      {"0 && nan()", "0"},
      {"nan() && 0", "NaN"},
      {"nan() == nan()", "NaN"},
      {"inf() - inf()", "NaN"},

      {"abs(infn())", "+Inf"},
      {"log(0)", "-Inf"},
      {"round(-2.5) * 10 + round(2.5)", "-27"},
      {"ceil(1.2) * 10 + floor(-1.2)", "18"},
      {"abs(null())", "NaN"},
      {"is_nan(nan()) + is_nan(1)", "1"},
      {"is_nan(null())", "NaN"},
      {"is_inf(infn()) + is_inf(nan())", "1"},
      {"is_inf(null())", "NaN"},
      {"is_null(null()) * 10 + is_null(nan())", "10"},
      {"is_number(inf()) + is_number(null()) + is_number(1)", "1"},
  };
  for (const auto& [expression, value] : cases) {
    EXPECT_EQ(Compute(expression), text::Concat("scalar C ", value)) << expression;
  }
}

TEST(Expression, PairsValuesByTheirLabels) {
  const auto hosts = [](std::vector<data::Labels> labels) {
    Results results;
    for (const data::Labels& one : labels) {
      results.Values.push_back(NumberOf(one, results.Values.size() + 1));
    }
    return results;
  };
  const data::Labels a{{"host", "a"}}, b{{"host", "b"}}, c{{"host", "c"}}, ax{{"host", "a"}, {"dc", "x"}},
      by{{"host", "b"}, {"dc", "y"}}, x{{"dc", "x"}}, ambiguous{{"host", ""}, {"dc", "a"}};
  struct Case {
    std::vector<data::Labels> Left, Right;
    std::string_view Result;
  };
  const Case cases[] = {
      {{a, b}, {a, c}, "number C{host=a} 11"},
      {{a}, {b}, "number C 11"},
      {{a, b}, {c}, ""},
      {{ax, by}, {a, b}, "number C{dc=x, host=a} 11\nnumber C{dc=y, host=b} 22"},
      {{a, b}, {by, ax}, "number C{dc=x, host=a} 21\nnumber C{dc=y, host=b} 12"},
      {{ax}, {by, x, a}, "number C{dc=x, host=a} 21\nnumber C{dc=x, host=a} 31"},
      {{x, ambiguous}, {a, ambiguous}, "number C{dc=a, host=} 22"},
      {{}, {a}, ""},
      // A value without labels meets all. The results are in the order of the left side, and then of the right one.
      {{{}, b},
       {b, {}, a},
       "number C{host=b} 11\nnumber C 21\nnumber C{host=a} 31\nnumber C{host=b} 12\nnumber C{host=b} 22"},
  };
  for (const auto& [left, right, result] : cases) {
    Results tens = hosts(right);
    Vars vars{{"A", hosts(left)}, {"B", hosts(right)}};
    EXPECT_EQ(Compute("$A + $B * 10", vars), result);
  }
}

TEST(Expression, JoinsSeriesOnTheirTimes) {
  const Vars vars{
      {"A", {{SeriesOf("a", {{"host", "a"}}, {{1, 1}, {2, {}}, {3, 3}, {4, 4}})}}},
      {"Same", {{SeriesOf("s", {}, {{1, 10}, {2, 20}, {3, {}}, {4, 40}})}}},
      {"Later", {{SeriesOf("l", {}, {{3, 30}, {4, 40}, {5, 50}})}}},
      {"Mixed", {{SeriesOf("m", {}, {{4, 40}, {1, 10}, {4, 41}, {3, 30}})}}},
      {"Twice", {{SeriesOf("t", {}, {{1, 1}, {1, 2}})}}},
      {"Empty", {{SeriesOf("e", {}, {})}}},
      {"Number", {{NumberOf({{"host", "a"}}, 100)}}},
      {"Null", {{NumberOf({}, {})}}},
      {"Two", {{NumberOf({{"host", "a"}, {"dc", "x"}}, 10), NumberOf({{"host", "a"}, {"dc", "y"}}, 20)}}},
  };
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"$A + $Same", "series C{host=a} 1:11 2:null 3:null 4:44"},
      {"$A + $Later", "series C{host=a} 3:33 4:44"},
      {"$A + $Mixed", "series C{host=a} 1:11 3:33 4:45"},
      {"$Mixed - $A", "series C{host=a} 4:36 1:9 4:37 3:27"},
      {"$Twice * 10 + $Twice", "series C 1:12 1:22"},
      {"$A + $Empty", "series C{host=a}"},
      {"$Number - $A", "series C{host=a} 1:99 2:null 3:97 4:96"},
      {"$A - 1", "series C{host=a} 1:0 2:null 3:2 4:3"},
      {"$A * $Null", "series C{host=a} 1:null 2:null 3:null 4:null"},
      {"abs(-$A)", "series C{host=a} 1:1 2:NaN 3:3 4:4"},
      {"is_null($A)", "series C{host=a} 1:0 2:1 3:0 4:0"},
      {"$Two + -$A", "series C{dc=x, host=a} 1:9 2:null 3:7 4:6\nseries C{dc=y, host=a} 1:19 2:null 3:17 4:16"},
      {"$Number + 1", "number C{host=a} 101"},
      {"$A", "series a{host=a} 1:1 2:null 3:3 4:4"},
      {"-$Unknown", ""},
  };
  for (const auto& [expression, result] : cases) {
    EXPECT_EQ(Compute(expression, vars), result) << expression;
  }
}

TEST(Expression, HasNothingToComputeWithoutData) {
  const Vars vars{
      {"None", {{NoData()}}}, {"Some", {{NoData(), NumberOf({}, 1)}}}, {"Two", {{NumberOf({}, 1), NumberOf({}, 2)}}}};
  EXPECT_EQ(Compute("$None + 1", vars), "");
  EXPECT_EQ(Compute("abs(-$None)", vars), "no data");
  EXPECT_FAILS(Execute("$Some + $Two", vars), "not implemented: binary + on mathexp.NoData and mathexp.Number");
}

TEST(Expression, KeepsThePointsOfItsVariables) {
  const data::FieldPtr times = data::NewField<Time>("t", {}, {Time::FromUnix(1), Time::FromUnix(2)});
  const data::FieldPtr values = data::NewField<double>("v", {}, {1, 2});
  const Vars vars{{"A", {{MUST(Series::FromFrame(*data::NewFrame("", {times, values})))}}}};
  const Results results = MUST(Execute("$A * 2 + $A", vars));
  const data::FramePtr frame = results.Values[0].AsDataFrame();
  EXPECT_EQ(frame->Fields[0]->Name, "Time");
  EXPECT_EQ(frame->Fields[0]->Cells<Time>().data(), times->Cells<Time>().data()) << "the times are not shared";
  EXPECT_EQ(times->Name, "t");
  EXPECT_EQ(testkit::Text(vars.at("A")), "series v 1:1 2:2");
}

TEST(Expression, ComputesASumOfAnyLength) {
  EXPECT_EQ(Compute("1" + text::Repeat(" + 1", 200'000)), "scalar C 200001");
}

TEST(Expression, IsNotComputedForNobody) {
  const CancelScope left = Context().WithCancel();
  left.Cancel();
  Budget budget;
  EXPECT_TRUE(MUST(Expr::New("1 + 1")).Execute(left, "C", {}, budget).Is(ErrCanceled));
}

TEST(Expression, RefusesToMakeTooManyPoints) {
  const auto varsOf = [](size_t values) { return Vars{{"A", {std::vector<Value>(values, NumberOf({}, 1))}}}; };
  const auto compute = [&](std::string_view expression, size_t values) { return Execute(expression, varsOf(values)); };
  EXPECT_EQ(MUST(compute("$A + $A", 316)).Values.size(), 316 * 316);
  EXPECT_FAILS(compute("$A + $A", 317), testing::HasSubstr("10000000 points"));
  EXPECT_FAILS(compute("$A + $A + $A", 47), testing::HasSubstr("10000000 points"));

  Budget budget;
  const Vars many = varsOf(100'001);
  budget.Raise(many.at("A"));
  EXPECT_EQ(MUST(MUST(Expr::New("$A + 1")).Execute({}, "C", many, budget)).Values.size(), 100'001)
      << "these are no more than there were";
}

TEST(Expression, CountsThePointsThatItHoldsAtOnce) {
  const Vars vars{{"A", {{NumberOf({}, 1)}}}};
  const auto compute = [&](std::string_view expression) {
    Budget budget;
    EXPECT_OK(budget.Take(9'999'750));  // Leaves room for two values.
    return MUST(Expr::New(expression)).Execute({}, "C", vars, budget);
  };
  EXPECT_EQ(testkit::Text(MUST(compute("-$A - -$A - -$A * 3"))), "number C 3");
  EXPECT_FAILS(compute("-$A - (-$A - -$A)"), "computing 1 values would make more than 10000000 points");
}

}  // namespace
}  // namespace lumeris::mathexp
