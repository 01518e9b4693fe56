/*
 * Implements the condition that queries a data source and judges each series that comes back.
 * NewQueryCondition reads and checks the model once; after that the condition stays constant. Each
 * Eval finds the data source, works out the time range, sends one request and gathers the series
 * of the response, converting data frames where needed. It then reduces each series to one value
 * and asks the evaluator whether that fires. Test runs and debugging add entries to the
 * evaluation's logs on the way.
 */
#include "pkg/services/alerting/conditions/query.h"

#include "base/json/json.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/models/validations.h"
#include "pkg/services/alerting/conditions/evaluator.h"
#include "pkg/services/alerting/conditions/reducer.h"
#include "pkg/services/alerting/conditions/series.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/tsdb/intervalv2/intervalv2.h"
#include "pkg/tsdb/legacydata/interval/interval.h"
#include "pkg/tsdb/legacydata/request_handler.h"
#include "pkg/tsdb/prometheus/prometheus.h"

namespace lumeris::alerting::conditions {
namespace {

using legacydata::DataQuery;
using legacydata::DataQueryResult;
using legacydata::DataTimeSeries;
using SeriesSlice = std::vector<DataTimeSeries>;

constexpr std::string_view Before = "now-";

/// Takes "now-5m" or "5m".
Result<> CheckSpan(std::string_view text) {
  // Cuts out the first "now-", so "now-5m" and "5m" are both checked as "-5m". The duration is
  // thrown away: the range is worked out from the text at each evaluation.
  const size_t start = text.find(Before);
  const std::string span = start == std::string_view::npos
                               ? std::string(text)
                               : text::Concat(text.substr(0, start), text.substr(start + Before.size()));
  TRY(ParsePlainDuration("-" + span));
  return {};
}

Result<> ValidateFromValue(std::string_view from) {
  return CheckSpan(from);
}

Result<> ValidateToValue(std::string_view to) {
  if (to == "now") {
    return {};
  }
  // A failure here isn't returned yet. The whole text goes on to the parser below, whose error is
  // the one that the caller sees.
  if (to.starts_with(Before) && CheckSpan(to)) {
    return {};
  }
  TRY(ParsePlainDuration(to));
  return {};
}

/// What the users of the test button and of the log get to read.
Error ToCustomError(const Error& error) {
  // Comes first, so an error that is both a timeout and one of the Prometheus API is reported as a
  // timeout.
  if (error.Is(ErrDeadlineExceeded)) {
    return errors::New("alert execution exceeded the timeout", error);
  }
  if (prometheus::IsAPIError(error)) {
    return prometheus::ConvertAPIError(error);
  }
  return errors::Format("request handler error: %w", error);
}

// Read fills the fields once, before anyone else has the object. Eval is const and writes only to
// its locals and to the evaluation it is given, so several tasks can share one condition.
class QueryCondition final : public Condition {
 public:
  Result<> Read(const simplejson::Json& model, int64_t position);

  Result<ConditionResult> Eval(const Context& ctx, EvalContext& evaluation,
                               const ConditionServices& services) const override;

 private:
  /// The alert knows its data source by the id. One that was deleted and made again has a new id, and is found by the
  /// uid that the query names.
  Result<datasources::DataSource> FindDataSource(const Context& ctx, datasources::DataSourceService& dataSources,
                                                 int64_t orgID) const;
  Result<SeriesSlice> ExecuteQuery(const Context& ctx, EvalContext& evaluation,
                                   const ConditionServices& services) const;
  Result<DataQuery> GetRequestForAlertRule(std::shared_ptr<const datasources::DataSource> dataSource,
                                           const legacydata::DataTimeRange& range, bool isDebug) const;
  void LogQuery(EvalContext& evaluation, const DataQuery& query) const;
  Result<> LogResult(EvalContext& evaluation, const DataQueryResult& result, bool hasFrames,
                     const SeriesSlice& series) const;

  // Only tells conditions apart in messages and logs.
  int64_t index = 0;
  // Goes to the data source whole. The interval, the query type and the uid of the data source are
  // read from it at each evaluation.
  simplejson::Json query;
  int64_t dataSourceID = 0;
  // Kept as text, since both ends are relative to the time of each evaluation.
  std::string from;
  std::string to;
  // Not checked while reading: whatever the model says reaches Reduce as it is.
  std::string reducer;
  AlertEvaluator evaluator;
  std::string joinedBy;
};

// May leave the condition half filled when it fails, so the caller must then drop it.
Result<> QueryCondition::Read(const simplejson::Json& model, int64_t position) {
  index = position;
  const simplejson::Json queried = model.Get("query");
  query = queried.Get("model");
  const json::Value params = queried.Get("params");
  // With ["A", "5m", "now"] the range starts at "5m" and ends at "now". The name in the first
  // place isn't looked at. This check also makes it sound to dereference the two strings below.
  if (!params.At(1).IsString() || !params.At(2).IsString()) {
    return errors::Format("condition %d must name its query and the start and end of its time range", index);
  }
  from = *params.At(1).AsString();
  to = *params.At(2).AsString();
  // Checked now, so that a wrong range is refused with the rule and doesn't first show when the
  // rule is evaluated.
  TRY(ValidateFromValue(from));
  TRY(ValidateToValue(to));
  dataSourceID = queried.Get("datasourceId").MustInt64();
  reducer = model.Get("reducer").Get("type").MustString();
  evaluator =
      TRY_OR(NewAlertEvaluator(model.Get("evaluator")), errors::Format("error in condition %d: %v", index, error));
  joinedBy = model.Get("operator").Get("type").MustString("and");
  return {};
}

Result<ConditionResult> QueryCondition::Eval(const Context& ctx, EvalContext& evaluation,
                                             const ConditionServices& services) const {
  const SeriesSlice series = TRY(ExecuteQuery(ctx, evaluation, services));
  ConditionResult result{.Operator = joinedBy};
  size_t emptySeries = 0;
  for (const DataTimeSeries& one : series) {
    const null::Float value = Reduce(reducer, one.Points);
    const bool isFiring = evaluator(value);
    // Counts the series that reduce to null, for NoDataFound below.
    emptySeries += value.Valid ? 0 : 1;
    if (evaluation.IsTestRun) {
      evaluation.Logs.push_back(
          {text::Format("Condition[%d]: Eval: %t, Metric: %s, Value: %s", index, isFiring, one.Name, value.String())});
    }
    result.AllMatches.push_back({value, one.Name, one.Tags});
    if (isFiring) {
      result.EvalMatches.push_back(result.AllMatches.back());
    }
  }
  if (series.empty()) {
    // No series at all is judged like a null value, so only "no_value" fires. Its match is named
    // "NoData", as there is no series to name, and AllMatches stays empty.
    const bool isFiring = evaluator({});
    if (evaluation.IsTestRun) {
      evaluation.Logs.push_back(
          {text::Format("Condition: Eval: %t, Query Returned No Series (reduced to null/no value)", isFiring)});
    }
    if (isFiring) {
      result.EvalMatches.push_back({.Metric = "NoData"});
    }
  }
  result.Firing = !result.EvalMatches.empty();
  // True if no series has a value: for none (0 of 0) and for two that are both null (2 of 2), but
  // not if one of the two has a value (1 of 2). With "no_value" a result can be firing and without
  // data at once.
  result.NoDataFound = emptySeries == series.size();
  return result;
}

Result<datasources::DataSource> QueryCondition::FindDataSource(const Context& ctx,
                                                               datasources::DataSourceService& dataSources,
                                                               int64_t orgID) const {
  Result<datasources::DataSource> found = dataSources.GetDataSource(ctx, {.Id = dataSourceID, .OrgId = orgID});
  const std::string uid = query.Get("datasource").Get("uid").MustString();
  // Only "not found" leads on to the uid. A success is returned as it is, and so is any other
  // error, which says nothing about whether the data source exists.
  if (!found.Is(datasources::DataSourceNotFoundError) || uid.empty()) {
    return found;
  }
  // Stays within the organisation of the rule, so a uid can't lead to the data source of another.
  return dataSources.GetDataSource(ctx, {.Uid = uid, .OrgId = orgID});
}

Result<SeriesSlice> QueryCondition::ExecuteQuery(const Context& ctx, EvalContext& evaluation,
                                                 const ConditionServices& services) const {
  // Shared, because the query within the request holds on to it too.
  const auto dataSource = std::make_shared<const datasources::DataSource>(
      TRY_OR(FindDataSource(ctx, services.DataSources, evaluation.Rule.OrgID),
             errors::Format("could not find datasource: %w", error)));
  // Has to come before the request is sent, so that a refused URL is never queried.
  TRY_OR(services.RequestValidator.Validate(dataSource->Url, nullptr), errors::Format("access denied: %w", error));
  const DataQuery request = TRY_OR(
      GetRequestForAlertRule(dataSource, legacydata::NewDataTimeRange(from, to, services.Clock), evaluation.IsDebug),
      errors::Format("interval calculation failed: %w", error));
  // Logged before sending, so the query can still be read in the logs when the request fails.
  if (evaluation.IsDebug) {
    LogQuery(evaluation, request);
  }
  const legacydata::DataResponse response =
      TRY_OR(services.Requests.HandleRequest(ctx, *dataSource, request), ToCustomError(error));

  SeriesSlice series;
  // One failed result fails the whole evaluation, and the series gathered until then are dropped.
  for (const auto& [refID, result] : response.Results) {
    if (result.Error) {
      return errors::Format("request handler response error {%v %s %s}", *result.Error, result.ErrorString,
                            result.RefID);
    }
    // Series win over frames: frames are converted only if the result brings no series of its own.
    const bool hasFrames = result.Dataframes && result.Series.empty();
    if (hasFrames) {
      for (const data::FramePtr& frame : result.Dataframes->Decoded()) {
        SeriesSlice converted = TRY_OR(
            FrameToSeriesSlice(*frame),
            errors::Format("request handler failed to convert dataframe \"%s\" to plugins.DataTimeSeriesSlice: %w",
                           frame->Name, error));
        std::ranges::move(converted, std::back_inserter(series));
      }
    } else {
      series.insert(series.end(), result.Series.begin(), result.Series.end());
    }
    // `series` holds all that was gathered so far, including the series of earlier results in the
    // response.
    if (evaluation.IsTestRun || evaluation.IsDebug) {
      TRY(LogResult(evaluation, result, hasFrames, series));
    }
  }
  return series;
}

Result<DataQuery> QueryCondition::GetRequestForAlertRule(std::shared_ptr<const datasources::DataSource> dataSource,
                                                         const legacydata::DataTimeRange& range, bool isDebug) const {
  // Needs the data source before it is moved into the query below. The interval found here is the
  // lower limit for the one calculated from the range.
  const Duration minInterval = TRY(interval::GetIntervalFrom(dataSource.get(), query, 1ms));
  // One query, which is called "A" here whatever name the condition gave it.
  return DataQuery{.TimeRange = range,
                   .Queries = {{.RefID = "A",
                                .Model = query,
                                .DataSource = std::move(dataSource),
                                .MaxDataPoints = intervalv2::DefaultResolution,
                                .IntervalMS = interval::Calculate(range, minInterval).Milliseconds(),
                                .QueryType = query.Get("queryType").MustString()}},
                   .Headers = {{"FromAlert", "true"}, {"X-Cache-Skip", "true"}},
                   .Debug = isDebug};
}

void QueryCondition::LogQuery(EvalContext& evaluation, const DataQuery& request) const {
  json::Value queries = json::Value::Array();
  for (const legacydata::DataSubQuery& part : request.Queries) {
    // Of the data source only the id and the name are logged, which keeps its other settings out
    // of the logs.
    queries.Append(json::Value::Object(
        {{"refId", part.RefID},
         {"model", part.Model.Interface()},
         {"datasource", json::Value::Object({{"id", part.DataSource->Id}, {"name", part.DataSource->Name}})},
         {"maxDataPoints", part.MaxDataPoints},
         {"intervalMs", part.IntervalMS}}));
  }
  evaluation.Logs.push_back(
      {text::Format("Condition[%d]: Query", index), json::Value::Object({{"from", request.TimeRange.GetFromAsMsEpoch()},
                                                                         {"to", request.TimeRange.GetToAsMsEpoch()},
                                                                         {"queries", std::move(queries)}})});
}

Result<> QueryCondition::LogResult(EvalContext& evaluation, const DataQueryResult& result, bool hasFrames,
                                   const SeriesSlice& series) const {
  json::Value data = json::Value::Object();
  // Test runs get the series and debugging gets the metadata. A run that is both gets both.
  if (evaluation.IsTestRun) {
    // Series that can't be written as JSON make the evaluation fail, not just the log entry.
    data.Set("series", TRY(json::ToValue(series)));
  }
  if (evaluation.IsDebug && !result.Meta.IsZero()) {
    data.Set("meta", result.Meta);
  }
  if (hasFrames) {
    data.Set("fromDataframe", true);
  }
  evaluation.Logs.push_back({text::Format("Condition[%d]: Query Result", index), std::move(data)});
  return {};
}

}  // namespace

Result<std::unique_ptr<const Condition>> NewQueryCondition(const simplejson::Json& model, int64_t index) {
  auto condition = std::make_unique<QueryCondition>();
  // On an error the half-read condition is freed here, so callers only ever get one that was read
  // completely.
  TRY(condition->Read(model, index));
  return condition;
}

}  // namespace lumeris::alerting::conditions
