/*
 * Tests the path from the editor's JSON to the finished InfluxQL statement, mostly through the
 * local Build, which parses a model and builds it for one fixed time range. Tables of cases pair
 * an input with the expected text or error. One test goes to NewQueryPart directly, to check that
 * the function types render alike.
 */
#include "pkg/tsdb/influxdb/query.h"

#include "base/testkit/expect.h"
#include "base/text/format.h"
#include "base/text/strings.h"

namespace lumeris::influxdb {
namespace {

using testing::HasSubstr;

// A parse error is passed on by TRY, so the same helper serves the test of refused models.
Result<std::string> Build(std::string_view model, Duration interval = 10s) {
  const Query query = TRY(InfluxdbQueryParser::Parse({.RefID = "A", .Interval = interval, .JSON = std::string(model)}));
  return query.Build({.From = Time::FromUnix(1000), .To = Time::FromUnix(2000)});
}

// The range used by Build in milliseconds: 1000 s and 2000 s after the epoch.
constexpr std::string_view TimeFilter = "time >= 1000000ms and time <= 2000000ms";

TEST(InfluxQL, TheEditorsModelBecomesAStatement) {
  // The second model switches the raw query on but leaves it empty, so the editor's parts are
  // used. The third has values of the wrong kind: the number 10 as limit is ignored, and {} as a
  // select gives one empty expression, hence the two spaces after SELECT.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"measurement": "cpu",
           "select": [[{"type": "field", "params": ["value"]}, {"type": "mean", "params": []}]],
           "tags": [{"key": "host", "value": "a"}],
           "groupBy": [{"type": "time", "params": ["auto"]}, {"type": "fill", "params": ["null"]}]})",
       R"(SELECT mean("value") FROM "cpu" WHERE "host" = 'a' AND {T} GROUP BY time(10s) fill(null))"},
      {R"({"measurement": "/^c.*/", "policy": "a year", "rawQuery": true, "query": "",
           "select": [[{"type": "field", "params": ["*"]}],
                      [{"type": "field", "params": ["a"]}, {"type": "percentile", "params": [95]},
                       {"type": "math", "params": ["* 100"]}, {"type": "alias", "params": ["p"]}]],
           "groupBy": [{"type": "time", "params": ["1m", "auto"]}, {"type": "tag", "params": ["host"]},
                       {"type": "tag", "params": ["*"]}, {"type": "fill", "params": ["none"]}],
           "orderByTime": "DESC", "limit": "5", "slimit": "6", "tz": "Europe/Berlin"})",
       R"(SELECT *, percentile("a", 95) * 100 AS "p" FROM "a year"./^c.*/ WHERE {T} )"
       R"(GROUP BY time(1m, 10s), "host", * fill(none) ORDER BY time DESC limit 5 slimit 6 tz('Europe/Berlin'))"},
      {R"({"measurement": "/a", "policy": "", "limit": 10, "alias": 1, "select": [{}], "tags": {}, "groupBy": null})",
       R"(SELECT  FROM "/a" WHERE {T})"},
      {R"([])", R"(SELECT  FROM "" WHERE {T})"},
  };
  for (const auto& [model, statement] : cases) {
    EXPECT_EQ(MUST(Build(model)), text::ReplaceAll(statement, "{T}", TimeFilter));
  }
}

TEST(InfluxQL, TagsAreCompared) {
  // Without an operator the slashes decide between =~ and =; a given operator wins, so != quotes
  // even /x/. The last case shows that tags are joined in their order, without regrouping, each by
  // its own condition.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"key": "a b", "value": "/^x$/"})", R"("a b" =~ /^x$/ AND )"},
      {R"({"key": "a", "value": "/x"})", R"("a" = '/x' AND )"},
      {R"({"key": "a", "value": "/x/", "operator": "!~"})", R"("a" !~ /x/ AND )"},
      {R"({"key": "a", "value": "/x/", "operator": "!="})", R"("a" != '/x/' AND )"},
      {R"({"key": "a", "value": "5", "operator": "<"})", R"("a" < 5 AND )"},
      {R"({"key": "a", "value": "5", "operator": ">="})", R"("a" >= '5' AND )"},
      {R"({"key": "a", "value": "C:\\d'x\\'", "operator": "=", "condition": "OR"})", R"("a" = 'C:\\d\'x\\\'' AND )"},
      {R"({"key": "a", "value": "1"}, {"key": "b", "value": "2", "condition": "OR"}, {"key": "c", "value": "3"})",
       R"(("a" = '1' OR "b" = '2' AND "c" = '3') AND )"},
  };
  for (const auto& [tags, condition] : cases) {
    // With tags alone, the select list and the measurement are empty, so only the condition
    // varies.
    EXPECT_EQ(MUST(Build(text::Format(R"({"tags": [%s]})", tags))),
              text::Concat(R"(SELECT  FROM "" WHERE )", condition, TimeFilter));
  }
}

TEST(InfluxQL, KnowsTheseFunctions) {
  constexpr std::string_view Names =
      "time fill derivative non_negative_derivative elapsed moving_average holt_winters holt_winters_with_fit bottom "
      "top percentile count distinct integral mean median mode sum spread stddev first last max min cumulative_sum "
      "difference non_negative_difference";
  for (const std::string& name : text::Fields(Names)) {
    // Neither the number nor the kind of a function's parameters is checked, so the same two suit
    // every name here, even count.
    const QueryPart part = MUST(NewQueryPart(name, {"1", "b"}));
    EXPECT_EQ(part.Render("x"), name + "(x, 1, b)");
  }
}

TEST(InfluxQL, VariablesAreReplaced) {
  // $timeFilter stands here twice to show that each occurrence is replaced; $other is unknown and
  // stays.
  constexpr std::string_view Model =
      R"({"rawQuery": true, "query": "$timeFilter $interval $__interval_ms $__interval $timeFilter $other"})";
  // 90s prints as 1m, without the rest, while the milliseconds keep all 90000. Below 1ms the
  // parser's minimum applies.
  const std::pair<Duration, std::string_view> cases[] = {
      {90s, "1m 90000 1m"}, {500us, "1ms 1 1ms"}, {-1s, "1ms 1 1ms"}, {1'500'000us, "1s 1500 1s"}};
  for (const auto& [interval, texts] : cases) {
    EXPECT_EQ(MUST(Build(Model, interval)), text::Format("%s %s %s $other", TimeFilter, texts, TimeFilter));
  }
}

TEST(InfluxQL, BadModelsAreRefused) {
  // An object or a text as params counts as an empty list, so those parts fail for want of a
  // parameter.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"tags": [)", "couldn't unmarshal query"},
      {R"({"tags": [{"key": "a", "value": 1}]})", "type assertion to string failed"},
      {R"({"tags": [null]})", "type assertion to string failed"},
      {R"({"groupBy": [{"params": []}]})", "type assertion to string failed"},
      {R"({"groupBy": [{"type": "a\"b"}]})", R"(missing query definition for "a\"b")"},
      {R"({"select": [[{"type": "top", "params": [1.5]}]]})", R"(parsing "1.5": invalid syntax)"},
      {R"({"select": [[{"type": "top", "params": [true]}]]})", "invalid value type"},
      {R"({"select": [[{"type": "field"}]]})", R"("field" needs a parameter)"},
      {R"({"select": [[{"type": "math", "params": []}]]})", R"("math" needs a parameter)"},
      {R"({"select": [[{"type": "alias", "params": {}}]]})", R"("alias" needs a parameter)"},
      {R"({"groupBy": [{"type": "tag", "params": "a"}]})", R"("tag" needs a parameter)"},
  };
  for (const auto& [model, error] : cases) {
    // Only a piece of the message is compared; the model is printed to tell which case failed.
    EXPECT_FAILS(Build(model), HasSubstr(std::string(error))) << model;
  }
}

}  // namespace
}  // namespace lumeris::influxdb
