/*
 * Answers queries and health checks for InfluxDB data sources. QueryData and CheckHealth get a
 * DatasourceInfo from the instance manager, for which NewInstance turns settings into a client
 * with defaults, and then branch on its Version. Flux requests go to flux::Query; InfluxQL
 * statements are joined, sent through CreateRequest and split again by ResponseParser. The health
 * checks run one small query of their own, which JudgeAnswer and GetHealthCheckMessage turn into a
 * status.
 */
#include "pkg/tsdb/influxdb/influxdb.h"

#include "base/json/json.h"
#include "base/regex/regex.h"
#include "base/tasks/clock.h"
#include "base/text/path.h"
#include "base/time/time.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/setting/process.h"
#include "pkg/tsdb/influxdb/flux/flux.h"
#include "pkg/tsdb/influxdb/response_parser.h"
#include "plugin-sdk/backend/httpclient/options.h"

namespace lumeris::influxdb {
namespace {

using models::DatasourceInfo;

constexpr const char* HealthCheckRefID = "healthcheck";

Result<std::shared_ptr<DatasourceInfo>> NewInstance(const httpclient::Provider& clients, const Context& /*ctx*/,
                                                    const backend::DataSourceInstanceSettings& settings) {
  auto info = std::make_shared<DatasourceInfo>();
  info->HTTPClient = TRY(clients.New(TRY(settings.HTTPClientOptions())));
  // The JSON fills only the Settings part; the URL, database and token come from other members of
  // the instance settings below.
  models::Settings& model = *info;
  TRY_OR(json::Unmarshal(settings.JSONData, model), errors::Format("error reading settings: %w", error));
  // Only empty or zero values get a default. Others are not checked here: a wrong httpMode shows
  // up in CreateRequest, an unknown version in CheckHealth.
  if (info->Version.empty()) {
    info->Version = "InfluxQL";
  }
  if (info->HTTPMode.empty()) {
    info->HTTPMode = "GET";
  }
  if (info->MaxSeries == 0) {
    info->MaxSeries = 1000;
  }
  info->URL = settings.URL;
  info->Database = settings.Database;
  if (const auto token = settings.DecryptedSecureJSONData.find("token");
      token != settings.DecryptedSecureJSONData.end()) {
    info->Token = token->second;
  }
  return info;
}

/// Some users turn a query into a comment to switch it off.
bool HasStatement(std::string_view text) {
  static const auto nothing = regex::Regex::MustCompile(R"(([\s;]|--[^\n]*|/\*([^*]|\*+[^*/])*\*+/)*)");
  return !nothing.MatchesWhole(text);
}

}  // namespace

// Both arguments are kept by reference, the provider inside the factory for instances, so they
// must outlive the service.
Service::Service(const httpclient::Provider& clients, const tasks::Clock& clock)
    : clock(clock),
      glog(log::New("tsdb.influxdb")),
      im(backend::datasource::NewInstanceManager<DatasourceInfo>(std::bind_front(NewInstance, std::cref(clients)))) {}

Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  glog.Debug("Received a query request", "numQueries", request.Queries.size());
  // The shared pointer keeps this instance alive for the whole call, whatever the manager does
  // with it meanwhile.
  const std::shared_ptr<const DatasourceInfo> info = TRY(im.Get(ctx, request.PluginContext));
  // Any other version is treated as InfluxQL here; only CheckHealth refuses names it doesn't know.
  if (info->Version == "Flux") {
    return flux::Query(ctx, *info, request);
  }

  glog.Debug("Making a non-Flux type query");
  std::string text;
  std::vector<Query> queries;
  for (const backend::DataQuery& model : request.Queries) {
    Query query = TRY(InfluxdbQueryParser::Parse(model));
    query.RefID = model.RefID;
    // The built text replaces the query's own, so that what is sent and what the parser is given
    // agree. All statements use the time range of the first query.
    query.RawQuery = query.Build(request.Queries.front().TimeRange);
    if (!HasStatement(query.RawQuery)) {
      continue;  // It would get no result, and so be given the next query's.
    }
    // A comment must not reach over the next statement.
    text += query.RawQuery + (query.RawQuery.contains("--") ? "\n;" : ";");
    // Answers are matched to queries by position, so the text and this list must grow together,
    // one statement for one query.
    queries.push_back(std::move(query));
  }
  // With nothing but comments there is nothing to send, and the result is empty without being a
  // failure.
  if (queries.empty()) {
    return backend::QueryDataResponse();
  }
  if (setting::Process().Env == setting::Dev) {
    glog.Debug("Influxdb query", "raw query", text);
  }

  const http::Response response = TRY(info->HTTPClient.Do(TRY(CreateRequest(ctx, *info, text))));
  if (response.StatusCode / 100 != 2) {
    return errors::Format("InfluxDB returned error status: %s", response.Status);
  }
  return ResponseParser::Parse(*response.Body, queries);
}

Result<http::Request> Service::CreateRequest(const Context& ctx, const DatasourceInfo& info,
                                             std::string_view query) const {
  const bool isPost = info.HTTPMode == "POST";
  if (!isPost && info.HTTPMode != "GET") {
    return errors::New("'httpMode' should be either 'GET' or 'POST'");
  }
  // The statement travels once: as the form body of a POST, or as the parameter "q" of a GET.
  const url::Values statement{{"q", query}};
  http::Request request = TRY(http::NewRequest(ctx, info.HTTPMode, info.URL, isPost ? statement.Encode() : ""));
  // Join also tidies the configured path: "/base//x/" becomes "/base/x/query".
  TRY(request.URL.SetEscapedPath(path::Join("/", request.URL.EscapedPath(), "query")));
  request.Header.Set("User-Agent", "Zephrin");

  // Starts from the parameters of the configured URL and sets its own over them. With
  // "?db=other&pretty=true", pretty stays and db becomes the configured database.
  url::Values parameters = request.URL.Query();
  parameters.Set("db", info.Database);
  parameters.Set("epoch", "ms");
  if (isPost) {
    request.Header.Set("Content-Type", "application/x-www-form-urlencoded");
  } else {
    parameters.Set("q", std::string(query));
  }
  request.URL.RawQuery = parameters.Encode();
  // The URL may hold a password, which Redacted masks. In GET mode the logged URL includes the
  // statement.
  glog.Debug("Influxdb request", "url", request.URL.Redacted());
  return request;
}

Result<backend::CheckHealthResult> Service::CheckHealth(const Context& ctx,
                                                        const backend::CheckHealthRequest& request) {
  const Result<std::shared_ptr<DatasourceInfo>> info = im.Get(ctx, request.PluginContext);
  if (!info) {
    // Failures become a result with an error status instead of a failed Result, so the caller gets
    // a message to show.
    return GetHealthCheckMessage("error getting datasource info", info.Err());
  }
  if ((*info)->Version == "Flux") {
    return CheckFluxHealth(ctx, **info, request);
  }
  if ((*info)->Version == "InfluxQL") {
    return CheckInfluxQLHealth(ctx, **info);
  }
  return GetHealthCheckMessage("", errors::New("unknown influx version"));
}

backend::CheckHealthResult Service::CheckFluxHealth(const Context& ctx, const DatasourceInfo& info,
                                                    const backend::CheckHealthRequest& request) const {
  const Time now = clock.Now();
  const backend::DataQuery query{.RefID = HealthCheckRefID,
                                 .MaxDataPoints = 423,
                                 .Interval = 60s,
                                 .TimeRange = {.From = now.AddDate(0, 0, -1), .To = now},
                                 .JSON = R"json({"query":"buckets()"})json"};
  // Takes this way out only when flux::Query fails as a whole, for lack of a URL or organisation.
  // A refused script comes back inside the response and is judged below.
  backend::QueryDataResponse response =
      TRY_OR(flux::Query(ctx, info, {.PluginContext = request.PluginContext, .Headers = {}, .Queries = {query}}),
             GetHealthCheckMessage("error performing flux query", error));
  return JudgeAnswer(std::move(response), "buckets", "error reading buckets", "error getting flux query buckets");
}

backend::CheckHealthResult Service::CheckInfluxQLHealth(const Context& ctx, const DatasourceInfo& info) const {
  // Filled by hand and sent directly, without passing through QueryData; the parser still needs
  // the RefID, under which JudgeAnswer looks for the answer.
  Query query;
  query.RefID = HealthCheckRefID;
  query.UseRawQuery = true;
  query.RawQuery = "SHOW measurements";
  http::Request request = TRY_OR(CreateRequest(ctx, info, query.RawQuery),
                                 GetHealthCheckMessage("error creating influxDB healthcheck request", error));
  const http::Response response =
      TRY_OR(info.HTTPClient.Do(std::move(request)), GetHealthCheckMessage("error performing influxQL query", error));
  if (response.StatusCode / 100 != 2) {
    return GetHealthCheckMessage("", errors::Format("error reading InfluxDB. Status Code: %d", response.StatusCode));
  }
  return JudgeAnswer(ResponseParser::Parse(*response.Body, {&query, 1}), "measurements", "error reading influxDB",
                     "error connecting influxDB influxQL");
}

backend::CheckHealthResult Service::JudgeAnswer(backend::QueryDataResponse response, std::string_view things,
                                                std::string_view ifFailed, std::string_view ifEmpty) const {
  // Looking up a missing entry inserts an empty one, for which the response is taken by value. An
  // answer without results then has no Frames and ends in the "empty" message below.
  const backend::DataResponse& answer = response.Responses[HealthCheckRefID];
  if (answer.Error) {
    return GetHealthCheckMessage(ifFailed, answer.Error);
  }
  // The order matters, as each test makes the next access valid. The last one also catches the
  // frame without fields that Flux adds to an empty answer.
  if (!answer.Frames || answer.Frames->empty() || answer.Frames->front()->Fields.empty()) {
    return GetHealthCheckMessage("", errors::New(std::string(ifEmpty)));
  }
  return GetHealthCheckMessage(text::Format("%d %s found", answer.Frames->front()->Rows(), things));
}

backend::CheckHealthResult Service::GetHealthCheckMessage(std::string_view message,
                                                          const std::optional<Error>& error) const {
  if (!error) {
    return {.Status = backend::HealthStatus::Ok, .Message = text::Format("datasource is working. %s", message)};
  }
  glog.Warn("error performing influxdb healthcheck", "err", *error);
  // The error comes before the message, so an empty message leaves a blank at the end.
  return {.Status = backend::HealthStatus::Error, .Message = text::Format("%s %s", *error, message)};
}

}  // namespace lumeris::influxdb
