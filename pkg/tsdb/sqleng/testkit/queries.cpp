#include "pkg/tsdb/sqleng/testkit/queries.h"

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::sqleng::testkit {

backend::DataResponse Ask(backend::QueryDataHandler& backEnd, const backend::DataSourceInstanceSettings& settings,
                          std::string_view sql, std::string_view format) {
  const auto model = json::Value::Object({{"rawSql", sql}, {"format", format}});
  const backend::DataQuery query{.RefID = "A",
                                 .Interval = 10s,
                                 .TimeRange = {Time::FromUnix(1600000000), Time::FromUnix(1600000020)},
                                 .JSON = MUST(json::Marshal(model))};
  const backend::PluginContext call{.DataSourceInstanceSettings = settings};
  return MUST(backEnd.QueryData({}, {.PluginContext = call, .Queries = {query}})).Responses.at("A");
}

std::string Outline(const backend::DataResponse& response) {
  if (response.Error) {
    return std::string(response.Error->Text());
  }
  return text::Join(response.Frames->at(0)->Fields, ", ", [](const data::FieldPtr& field) {
    return text::Format("%s %s", field->Name, data::testkit::CellsText(*field));
  });
}

void ExpectMacrosToRun(const std::function<std::string(std::string_view sql)>& answer) {
  constexpr std::string_view Two = "2020-09-13T12:26:41Z 2020-09-13T12:26:59Z";
  constexpr std::string_view Grid = "2020-09-13T12:26:40Z 2020-09-13T12:26:50Z 2020-09-13T12:27:00Z";
  const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
      {"SELECT $__time(at), value FROM m WHERE $__timeFilter(at) AND host = 'a' ORDER BY 1", Two, "value 1 19"},
      {"SELECT $__timeEpoch(at), value FROM m WHERE at BETWEEN $__timeFrom() AND $__timeTo() AND host = 'a' ORDER BY 1",
       Two, "value 1 19"},
      {"SELECT epoch AS time, value FROM m WHERE $__unixEpochFilter(epoch) AND host = 'a' ORDER BY 1", Two,
       "value 1 19"},
      {"SELECT nano AS time, value FROM m WHERE $__unixEpochNanoFilter(nano) AND host = 'a' "
       "AND nano BETWEEN $__unixEpochNanoFrom() AND $__unixEpochNanoTo() ORDER BY 1",
       Two, "value 1 19"},
      {"SELECT $__timeGroup(at, 10s, previous) AS time, avg(value) AS v FROM m WHERE $__timeFilter(at) "
       "GROUP BY 1 ORDER BY 1",
       Grid, "v 1.25 19.25 19.25"},
      {"SELECT $__timeGroupAlias(at, '10s', NULL), host AS metric, sum(value) AS v FROM m WHERE epoch = 1600000001 "
       "GROUP BY 1, 2 ORDER BY 1, 2",
       Grid, "a 1 null null, b 1.5 null null"},
      {"SELECT $__unixEpochGroupAlias(epoch, 10s, 7), $__unixEpochGroup(epoch, 10s) - 1600000000 AS v FROM m "
       "WHERE epoch = 1600000019 AND host = 'a'",
       Grid, "v 7 10 7"},
  };
  for (const auto& [sql, times, values] : cases) {
    EXPECT_EQ(answer(sql), text::Format("Time %s, %s", times, values)) << sql;
  }
}

}  // namespace lumeris::sqleng::testkit
