/*
 * Answers queries and resource calls for the data source. QueryData parses the request, then asks
 * the log database query by query and has each frame adjusted before it goes into the response.
 * CallResource passes a few kinds of GET requests through and returns the body as JSON. Both begin
 * by fetching the data source's info, from which the HTTP client and address are taken.
 */
#include "pkg/tsdb/zephrinlog/zephrinlog.h"

#include <algorithm>

#include "base/http/transport.h"
#include "base/text/strings.h"
#include "pkg/infra/httpclient/instances.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/tsdb/zephrinlog/api.h"
#include "pkg/tsdb/zephrinlog/frame.h"

namespace lumeris::zephrinlog {
namespace {

// The frames are adjusted in place. If one of them is refused, the query fails as a whole and its
// other frames are dropped.
Result<data::Frames> RunQuery(const Context& ctx, const ZephrinLogAPI& api, const ZephrinlogQuery& query) {
  data::Frames frames = TRY(api.DataQuery(ctx, query));
  for (const data::FramePtr& frame : frames) {
    TRY(AdjustFrame(*frame, query));
  }
  return frames;
}

/// The headers by which the log database may tell who asks.
std::map<std::string, std::string> GetAuthHeadersForCallResource(
    const std::map<std::string, std::vector<std::string>>& headers) {
  std::map<std::string, std::string> chosen;
  for (const auto& [name, values] : headers) {
    // Names are compared in canonical form, so "cookie" and "Cookie" count as the same header. If
    // both are present, the later one in the map's order wins.
    const std::string canonical = http::CanonicalHeaderKey(name);
    const bool isWanted = canonical == "Cookie" || canonical == "X-Id-Token" || canonical == "Authorization";
    // Only the first value is used, and a header whose first value is empty is left out.
    if (isWanted && !values.empty() && !values.front().empty()) {
      chosen[canonical] = values.front();
    }
  }
  return chosen;
}

/// The path must stay below the one to which the data source's credentials are lent.
bool IsResource(std::string_view url, std::string_view decodedPath) {
  // The question mark or slash is part of the prefix, so a bare "labels" is refused, and so is
  // "labelsx?".
  const bool isKnown = url.starts_with("labels?") || url.starts_with("label/") || url.starts_with("series?");
  // Works on the decoded path, so that "label/%2e%2e/x" is seen as "label/../x" and refused. Dots
  // within a longer name, as in "a..b", are allowed.
  const std::vector<std::string> segments = text::Split(decodedPath, "/");
  return isKnown && std::ranges::none_of(segments, [](std::string_view name) { return name == "." || name == ".."; });
}

}  // namespace

// Makes a transport of its own for tails, apart from the clients that the instance manager builds
// from each data source's settings. It sets no time limit for the TLS handshake, as RunStream
// limits the dialling as a whole.
Service::Service(const httpclient::Provider& clients, const featuremgmt::FeatureToggles& features,
                 tracing::Tracer& tracer, tasks::Clock& clock)
    : im(httpclient::NewInstanceManager<DatasourceInfo>(clients)),
      features(features),
      plog(log::New("tsdb.zephrinlog")),
      tracer(tracer),
      clock(clock),
      tailTransport(http::NewTransport({.Dial = http::DialTCP({}), .TLSHandshakeTimeout = 0s})) {}

// A query that fails puts its error into its own entry, and the others still get their answers.
// Unknown data source info or a query that can't be parsed fails the whole request before anything
// is sent.
Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  const std::shared_ptr<DatasourceInfo> info = TRY(GetDSInfo(ctx, request.PluginContext));
  const ZephrinLogAPI api(info->HTTPClient, info->URL, request.Headers);
  const std::vector<ZephrinlogQuery> queries = TRY(ParseQuery(request));

  backend::QueryDataResponse response;
  // Holds the spans until the method returns, so each stays open past its own query.
  std::vector<tracing::ScopedSpan> spans;
  for (const ZephrinlogQuery& query : queries) {
    plog.Debug("Sending query", "start", query.Start, "end", query.End, "step", query.Step, "query", query.Expr);
    const tracing::ScopedSpan& span = spans.emplace_back(tracer.Start(ctx, "alerting.zephrinlog"));
    span->SetAttributes("expr", query.Expr);
    span->SetAttributes("start_unixnano", query.Start.UnixNano());
    span->SetAttributes("stop_unixnano", query.End.UnixNano());

    Result<data::Frames> frames = RunQuery(ctx, api, query);
    // Entries are keyed by RefID, so a second query with the same one replaces the first one's
    // answer.
    backend::DataResponse& entry = response.Responses[query.RefID] = {};
    if (frames) {
      entry.Frames = std::move(*frames);
    } else {
      entry.Error = frames.Err();
    }
  }
  return response;
}

// Accepts GET alone and just the resources that IsResource knows. A failed request to the log
// database is returned as an error, so a response that is sent has status 200.
Result<> Service::CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                               backend::CallResourceResponseSender& sender) {
  const std::shared_ptr<DatasourceInfo> info = TRY(GetDSInfo(ctx, request.PluginContext));
  if (request.Method != "GET") {
    return errors::Format("invalid resource method: %s", request.Method);
  }
  const std::string path = "/zephrinLog/api/v1/" + request.URL;
  // The prefix is checked on the URL as it came, the segments on the decoded path. A URL that
  // can't be parsed fails here as well.
  if (!IsResource(request.URL, TRY(url::Parse(path)).Path)) {
    return errors::Format("invalid resource URL: %s", request.URL);
  }
  // Passes on only the chosen headers, whereas QueryData hands over all of the request's.
  const ZephrinLogAPI api(info->HTTPClient, info->URL, GetAuthHeadersForCallResource(request.Headers));
  backend::CallResourceResponse response;
  response.Body = TRY(api.RawQuery(ctx, path));
  response.Status = http::StatusOK;
  response.Headers = {{"content-type", {"application/json"}}};
  return sender.Send(response);
}

}  // namespace lumeris::zephrinlog
