/*
 * Sends Flux scripts to the server's query endpoint one after another and turns each answer into
 * frames. Query checks the data source, builds a model for each query and passes it to
 * ExecuteQuery, which replaces the variables, posts the script through RunQuery and has ReadAnswer
 * parse the body. Errors travel inside the DataResponse from there on, so one failed script
 * doesn't keep the next from running.
 */
#include "pkg/tsdb/influxdb/flux/flux.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/tsdb/influxdb/flux/data_frames.h"
#include "pkg/tsdb/influxdb/flux/query_model.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::flux {
namespace {

using influxdb::models::DatasourceInfo;

const log::Logger& Glog() {
  // Made at the first call, so it doesn't depend on the order in which globals of other files are
  // initialised.
  static const log::Logger glog = log::New("tsdb.influx_flux");
  return glog;
}

/// What the request asks for and on whose behalf, without its headers and secrets.
std::string Describe(const backend::QueryDataRequest& request) {
  const backend::PluginContext& caller = request.PluginContext;
  return text::Format(
      "organisation %d, user %q, data source %q: %s", caller.OrgID, caller.User ? caller.User->Login : "",
      caller.DataSourceInstanceSettings ? caller.DataSourceInstanceSettings->UID : "",
      text::Join(request.Queries, ", ",
                 [](const backend::DataQuery& query) { return text::Format("%s %s", query.RefID, query.JSON); }));
}

/// What the server says about a script that it refuses.
Error FailureOf(const http::Response& response) {
  constexpr size_t MaxErrorSize = 1 << 20;
  const Result<std::string> body = io::ReadAll(*response.Body, MaxErrorSize);
  // A body that can't be read or parsed leaves an error in "answer" and so an empty message. The
  // status line then serves for both cases, and for JSON without a message.
  const Result<json::Value> answer = body ? json::Parse(*body) : body.Err();
  const std::string_view message = answer ? (*answer)["message"].AsString().value_or("") : "";
  if (message.empty()) {
    return errors::Format("unexpected status code %s", response.Status);
  }
  // Reading through "answer" is valid here, because a message that isn't empty can only come from
  // a parsed body.
  const std::string_view code = (*answer)["code"].AsString().value_or("");
  return errors::New(code.empty() ? std::string(message) : text::Concat(code, ": ", message));
}

/// The answer, whose body is annotated CSV.
Result<http::Response> RunQuery(const Context& ctx, const DatasourceInfo& info, std::string_view script) {
  // The reader depends on these annotations: datatype gives the columns their types, group tells
  // labels from values, and default fills empty cells.
  const json::Value dialect = json::Value::Object(
      {{"annotations", json::Value::Array({"datatype", "group", "default"})}, {"delimiter", ","}, {"header", true}});
  const std::string body =
      TRY(json::Marshal(json::Value::Object({{"dialect", dialect}, {"query", script}, {"type", "flux"}})));
  http::Request request = TRY(http::NewRequest(ctx, "POST", info.URL, body));
  const std::string path = request.URL.EscapedPath();
  // Adds a slash only where there is none: "/base" and "/base/" both give "/base/api/v2/query".
  // Working on the escaped form keeps percent-encoded characters of the configured path as they
  // are.
  TRY(request.URL.SetEscapedPath(text::Concat(path, path.ends_with('/') ? "" : "/", "api/v2/query")));
  // Replaces whatever parameters the configured URL had.
  request.URL.RawQuery = url::Values{{"org", info.Organization}}.Encode();
  request.Header.Set("Content-Type", "application/json");
  if (!info.Token.empty()) {
    request.Header.Set("Authorization", "Token " + info.Token);
  }
  http::Response response = TRY(info.HTTPClient.Do(std::move(request)));
  // Integer division accepts 200 to 299: 204 / 100 is 2, but 302 / 100 is 3.
  if (response.StatusCode / 100 != 2) {
    return FailureOf(response);
  }
  return response;
}

Error ExplainTruncation(const MaxPointsExceededError& failure, const QueryModel& query) {
  std::string text = text::Format(
      "A query returned too many datapoints and the results have been truncated at %d points to prevent memory issues. "
      "At the current graph size, Ardentix lumeris can only draw %d.",
      failure.Count, query.MaxDataPoints);
  if (!query.RawQuery.contains("aggregateWindow(")) {
    text += " Try using the aggregateWindow() function in your query to reduce the number of points returned.";
  }
  return errors::New(std::move(text));
}

backend::DataResponse ReadAnswer(io::Reader& answer, const QueryModel& query, int64_t maxSeries) {
  // Reading may go to ten times what the graph can draw: MaxDataPoints 1 gives a limit of 10. The
  // clamp comes before the multiplication, so that the product can't overflow and a negative
  // number counts as 0.
  const int64_t maxPoints = std::clamp<int64_t>(query.MaxDataPoints, 0, INT64_MAX / 10) * 10;
  Glog().Debug("Reading data frames from query result", "maxPoints", maxPoints, "maxSeries", maxSeries);
  backend::DataResponse response = ReadDataFrames(answer, maxPoints, maxSeries);
  // Only this error is reworded; others pass as they are. The frames read up to the limit stay in
  // the response either way.
  if (const auto* failure = response.Error ? response.Error->As<MaxPointsExceededError>() : nullptr) {
    response.Error = ExplainTruncation(*failure, query);
  }
  return response;
}

backend::DataResponse ExecuteQuery(const Context& ctx, const QueryModel& query, const DatasourceInfo& info) {
  const std::string script = Interpolate(query);
  Glog().Debug("Executing Flux query", "flux", script);
  backend::DataResponse response;
  if (const Result<http::Response> answer = RunQuery(ctx, info, script)) {
    response = ReadAnswer(*answer->Body, query, info.MaxSeries);
  } else {
    Glog().Warn("Flux query failed", "err", answer.Err(), "query", script);
    // Frames is set to an empty list, not left unset, because the lines below dereference it on
    // this path too.
    response = {.Frames = data::Frames(), .Error = answer.Err()};
  }
  // The script is recorded in the first frame's metadata, so a failure or an empty answer needs a
  // nameless frame to carry it.
  if (response.Frames->empty()) {
    response.Frames->push_back(data::NewFrame(""));
  }
  response.Frames->front()->EnsureMeta().ExecutedQueryString = script;
  return response;
}

}  // namespace

Result<backend::QueryDataResponse> Query(const Context& ctx, const DatasourceInfo& info,
                                         const backend::QueryDataRequest& request) {
  // Describe copies the JSON of all queries, so the text is built only when the debug log takes
  // it.
  if (Glog().Enabled(log::Level::Debug)) {
    Glog().Debug("Received a query", "query", Describe(request));
  }
  if (info.Organization.empty()) {
    return errors::New("missing organization in datasource configuration");
  }
  if (info.URL.empty()) {
    return errors::New("missing URL from datasource configuration");
  }
  backend::QueryDataResponse response;
  for (const backend::DataQuery& query : request.Queries) {
    const Result<QueryModel> model = GetQueryModel(query, request.Queries.front().TimeRange, info);
    // A query without a model gets an error and no Frames, unlike one that fails while it runs. A
    // repeated RefID overwrites the earlier answer.
    response.Responses[query.RefID] =
        model ? ExecuteQuery(ctx, *model, info) : backend::DataResponse{.Error = model.Err()};
  }
  return response;
}

}  // namespace lumeris::flux
