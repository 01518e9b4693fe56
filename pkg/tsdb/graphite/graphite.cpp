/*
 * Answers queries by posting one form per target to Graphite's render endpoint and turning the
 * JSON series that come back into data frames. QueryData collects the targets first, then renders
 * them one after another with the same form, in which only the target changes. The time range of
 * the first query holds for all of them. An error on the way fails the whole request, including
 * targets that were already answered.
 */
#include "pkg/tsdb/graphite/graphite.h"

#include "base/json/json.h"
#include "base/regex/regex.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/infra/httpclient/instances.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/setting/process.h"

namespace lumeris::graphite {
namespace {

/// Users write minutes and months as they do elsewhere; Graphite has longer names for them.
std::string FixIntervalFormat(std::string_view target) {
  // The quotes are part of the pattern, so only a whole quoted interval changes: '5m' becomes
  // '5min' and '2M' becomes '2mon'. An interval that is already '5min' doesn't match, because the
  // quote must follow the m directly. The braces in the replacement keep the group's number apart
  // from the letters after it.
  static const auto minutes = regex::Regex::MustCompile(R"('(\d+)m')");
  static const auto months = regex::Regex::MustCompile(R"('(\d+)M')");
  return months.ReplaceAll(minutes.ReplaceAll(target, "'${1}min'"), "'${1}mon'");
}

Result<http::Request> CreateRequest(const Context& ctx, const DatasourceInfo& info, const url::Values& form) {
  http::Request request = TRY(http::NewRequest(ctx, "POST", info.URL, form.Encode()));
  // Joining keeps a path that the data source's URL already has: /graphite/ becomes
  // /graphite/render, and an empty path /render. The escaped form is used on both sides, so
  // percent escapes in it survive.
  TRY(request.URL.SetEscapedPath(path::Join("/", request.URL.EscapedPath(), "render")));
  request.Header.Set("Content-Type", "application/x-www-form-urlencoded");
  // The request only reads, so the transport may repeat it when the server was just closing the connection. An empty
  // key isn't sent.
  request.Header.Set("Idempotency-Key", "");
  return request;
}

// Guards the debug logs of whole forms and of frames, so that outside development the form isn't
// even encoded for them.
bool IsDevelopment() {
  return setting::Process().Env == setting::Dev;
}

}  // namespace

Service::Service(const httpclient::Provider& clients, tracing::Tracer& tracer)
    : logger(log::New("tsdb.graphite")), im(httpclient::NewInstanceManager<DatasourceInfo>(clients)), tracer(tracer) {}

Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  // Must come before the range is taken from the first query, which an empty list doesn't have.
  if (request.Queries.empty()) {
    return errors::New("query contains no queries");
  }
  const std::shared_ptr<const DatasourceInfo> info = TRY(im.Get(ctx, request.PluginContext));
  const std::vector<Target> targets = TRY(GetTargets(request.Queries));

  const backend::TimeRange& range = request.Queries.front().TimeRange;
  // Graphite takes these as Unix seconds, so fractions of a second are lost. The 500 points are
  // fixed, whatever the queries ask for.
  url::Values form{{"from", text::ToString(range.From.Unix())},
                   {"until", text::ToString(range.To.Unix())},
                   {"format", "json"},
                   {"maxDataPoints", "500"}};
  backend::QueryDataResponse response;
  for (const Target& target : targets) {
    form.Set("target", target.Text);
    data::Frames frames = TRY(Render(ctx, *info, request.PluginContext, form));
    // Kept under the query's RefID. If two queries share one, the later frames replace the
    // earlier.
    response.Responses[target.RefID].Frames = std::move(frames);
  }
  return response;
}

// Prefers targetFull and falls back to target. A query with neither is skipped and gets no entry
// in the response; only if no query has a target does the call fail, with the skipped models in
// the log.
Result<std::vector<Service::Target>> Service::GetTargets(const std::vector<backend::DataQuery>& queries) const {
  std::vector<Target> targets;
  std::vector<std::string> empty;
  for (const backend::DataQuery& query : queries) {
    const simplejson::Json model = TRY(simplejson::NewJson(query.JSON));
    logger.Debug("graphite", "query", model);
    const std::string target = model.Get("targetFull").MustString(model.Get("target").MustString());
    if (target.empty()) {
      logger.Debug("graphite", "empty query target", model);
      empty.push_back(text::Format("Query: %v has no target", model));
    } else {
      targets.push_back({query.RefID, FixIntervalFormat(target)});
    }
  }
  if (targets.empty()) {
    logger.Error("No targets in query model", "models without targets", text::Join(empty, "\n"));
    return errors::New("no query target found for the alert rule");
  }
  return targets;
}

Result<data::Frames> Service::Render(const Context& ctx, const DatasourceInfo& info, const backend::PluginContext& call,
                                     const url::Values& form) const {
  if (IsDevelopment()) {
    logger.Debug("Graphite request", "params", form.Encode());
  }
  http::Request request = TRY(CreateRequest(ctx, info, form));
  const tracing::ScopedSpan span = tracer.Start(ctx, "graphite query");
  for (const std::string_view key : {"target", "from", "until"}) {
    span->SetAttributes(key, std::string(form.Get(key)));
  }
  span->SetAttributes("datasource_id", call.DataSourceInstanceSettings->ID);
  span->SetAttributes("org_id", call.OrgID);
  // The request was made with the caller's context, before the span existed. It has to get the
  // span's context and trace headers before it is sent, or the call wouldn't appear beneath this
  // span.
  request.Context = span.Context();
  tracer.Inject(span.Context(), request.Header, *span);

  const http::Response response = TRY(info.HTTPClient.Do(std::move(request)));
  // Recorded before the response is parsed, so that the span also has the code of a failed
  // request.
  span->SetAttributes("graphite.response.code", int64_t{response.StatusCode});
  data::Frames frames = TRY(ToDataFrames(TRY(ParseResponse(response))));
  if (IsDevelopment()) {
    for (const data::FramePtr& frame : frames) {
      logger.Debug("Graphite response", "target", frame->Name, "datapoints", frame->Rows());
    }
  }
  return frames;
}

// The body is read before the status is looked at, so that a failure can be logged with what the
// server said. Every status from 200 to 299 passes the division, while 302 gives 3 and fails.
Result<std::vector<TargetResponseDTO>> Service::ParseResponse(const http::Response& response) const {
  const std::string body = TRY(io::ReadAll(*response.Body));
  if (response.StatusCode / 100 != 2) {
    logger.Info("Request failed", "status", response.Status, "body", body);
    return errors::Format("request failed, status: %s", response.Status);
  }
  auto series = json::Unmarshal<std::vector<TargetResponseDTO>>(body);
  // Only logs; the parse error itself goes back to the caller in the returned result.
  if (!series) {
    logger.Info("Failed to unmarshal graphite response", "error", series.Err(), "status", response.Status, "body",
                body);
  }
  return series;
}

}  // namespace lumeris::graphite
