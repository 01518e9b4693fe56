/*
 * Runs a request's Prometheus queries and turns the answers into data frames.
 * ExecuteTimeSeriesQuery parses the whole batch with ParseQuery, then calls RunQuery for each
 * query; RunQuery fetches answers through the client and passes them to AppendFrames, which has
 * SeriesFrame build a frame per series. Errors take two ways: one inside a DataResponse belongs to
 * its query, while one returned as a failed Result ends the whole request.
 */
#include "pkg/tsdb/prometheus/buffered/buffered.h"

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "pkg/tsdb/from_alert.h"
#include "pkg/tsdb/prometheus/buffered/api_error.h"
#include "pkg/tsdb/prometheus/buffered/exemplars.h"
#include "pkg/tsdb/prometheus/middleware/middleware.h"
#include "pkg/tsdb/prometheus/utils/utils.h"
#include "plugin-sdk/backend/httpclient/middleware.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::buffered {
namespace {

using backend::DataResponse;
using prometheus::client::Call;
using prometheus::client::ExemplarsCall;
using prometheus::client::InstantCall;
using prometheus::client::RangeCall;
using prometheus::models::Query;

/// The value has the frame's name, by which panels show it.
data::FramePtr SeriesFrame(const Query& query, std::string_view resultType, Series series) {
  const bool isMatrix = resultType == "matrix";
  const bool isScalar = resultType == "scalar";
  // Must come before the moves below, which empty the labels and values. A scalar is named by its
  // number, so 1000000 gives "1e+06".
  std::string name =
      isScalar ? text::FormatFloat(series.Values.front(), text::FloatLayout::General) : query.SeriesName(series.Labels);
  const data::FieldPtr times = data::NewField("Time", {}, std::move(series.Times));
  const data::FieldPtr values = data::NewField("Value", {}, std::move(series.Values));
  if (!isScalar) {
    values->Labels = std::move(series.Labels);
  }
  if (isMatrix) {
    // In milliseconds: a step of 15s gives 15000.
    times->SetConfig({.Interval = static_cast<double>(query.Step / 1ms)});
  }
  // A matrix without a name gets no config at all, while other results get one even for an empty
  // name.
  if (!isMatrix || !name.empty()) {
    values->SetConfig({.DisplayNameFromDS = name});
  }
  data::FramePtr frame = data::NewFrame(std::move(name), {times, values});
  frame->EnsureMeta().Type = data::FrameTypeTimeSeriesMany;
  frame->Meta->Custom = json::Value::Object({{"resultType", resultType}});
  return frame;
}

Result<> AppendFrames(const Query& query, Answer answer, data::Frames& frames) {
  // An empty type is what a reply without data leaves behind.
  if (answer.ResultType.empty() || answer.ResultType == "string") {
    return errors::Format("unexpected result type: %s query: %s",
                          answer.ResultType.empty() ? "none" : text::Format("string %q", answer.Text), query.Expr);
  }
  std::vector<data::Notice> notices;
  for (std::string& warning : answer.Warnings) {
    notices.push_back({.Severity = data::NoticeSeverity::Warning, .Text = std::move(warning)});
  }
  for (Series& series : answer.Result) {
    frames.push_back(SeriesFrame(query, answer.ResultType, std::move(series)));
    // The warnings concern the whole answer, so each of its frames carries them.
    frames.back()->Meta->Notices = notices;
  }
  return {};
}

}  // namespace

Result<backend::QueryDataResponse> Buffered::ExecuteTimeSeriesQuery(const Context& ctx,
                                                                    const backend::QueryDataRequest& request) const {
  const bool fromAlert = tsdb::IsFromAlert(request);
  // Parsed in a loop of its own, so that a bad query stops the request before anything is sent.
  std::vector<Query> queries;
  for (const backend::DataQuery& query : request.Queries) {
    queries.push_back(
        TRY_OR(ParseQuery(query, fromAlert), errors::Format("error parsing time series query: %v", error)));
  }

  // The header travels by way of the context, so the client needs no knowledge of alerts.
  const Context marked = !fromAlert ? ctx
                                    : backend::httpclient::WithContextualMiddleware(
                                          ctx, {prometheus::middleware::ReqHeadersMiddleware({{"FromAlert", "true"}})});
  backend::QueryDataResponse response;
  for (const Query& query : queries) {
    // Of two queries with the same RefId, the later response stays.
    response.Responses.insert_or_assign(query.RefId, TRY(RunQuery(marked, query)));
  }
  return response;
}

Result<Query> Buffered::ParseQuery(const backend::DataQuery& query, bool fromAlert) const {
  const auto model = TRY_OR(json::Unmarshal<prometheus::models::QueryModel>(query.JSON),
                            errors::Format("error unmarshaling query model: %v", error));
  return TRY_OR(prometheus::models::Parse(query, model, timeInterval, fromAlert),
                errors::Format("error calculating interval: %v", error));
}

Result<DataResponse> Buffered::RunQuery(const Context& ctx, const Query& query) const {
  const log::Logger log = logger.FromContext(ctx);
  log.Debug("Sending query", "start", query.Start, "end", query.End, "step", query.Step, "query", query.Expr);
  // The query's requests, up to three, are made under this one span, which ends when the method
  // returns.
  const tracing::ScopedSpan span = prometheus::utils::StartTrace(ctx, tracer, query);
  const auto ask = [&](const Call& call, std::string_view failure) -> Result<Answer> {
    Result<Answer> answer = client.Query(span.Context(), call);
    // Whoever leaves a dashboard cancels its queries.
    if (answer || answer.Err().Is(ErrCanceled)) {
      return answer;
    }
    if (const auto* refusal = answer.Err().As<APIError>()) {
      log.Error(failure, "query", query.Expr, "error", answer.Err(), "detail", refusal->Detail);
      // Wrapping with %w keeps the APIError within reach of callers that look for it with As.
      return errors::Format("%w: details: %s", answer.Err(), refusal->Detail);
    }
    log.Error(failure, "query", query.Expr, "err", answer.Err());
    return answer;
  };

  Answer range;
  if (query.RangeQuery) {
    // Returned as a response, the error fails this query alone, and the instant query isn't sent.
    range = TRY_OR(ask(RangeCall(query), "Range query failed"), DataResponse{.Error = error});
  }
  data::Frames frames;
  if (query.InstantQuery) {
    Answer instant = TRY_OR(ask(InstantCall(query), "Instant query failed"), DataResponse{.Error = error});
    // Frames of the instant query come before those of the range query, though the range was asked
    // for first.
    TRY(AppendFrames(query, std::move(instant), frames));
  }
  if (query.RangeQuery) {
    TRY(AppendFrames(query, std::move(range), frames));
  }
  if (query.ExemplarQuery) {
    // Exemplars are an extra: without them the panel still shows its series.
    if (const auto exemplars = client.QueryExemplars(span.Context(), ExemplarsCall(query))) {
      frames.push_back(ExemplarsToDataFrame(query, *exemplars));
    } else if (!exemplars.Is(ErrCanceled)) {
      log.Error("Exemplar query failed", "query", query.Expr, "err", exemplars.Err());
    }
  }
  const std::string executed = query.ExecutedQueryString();
  // Runs last so that the exemplar frame gets the text as well.
  for (const data::FramePtr& frame : frames) {
    frame->EnsureMeta().ExecutedQueryString = executed;
  }
  return DataResponse{.Frames = std::move(frames)};
}

}  // namespace lumeris::buffered
