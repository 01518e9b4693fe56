/*
 * Builds the requests for the Prometheus HTTP API and sends them. A query first becomes a Call, a
 * path with its parameters, which is then joined to the base URL and handed to the HTTP client.
 * Resource requests skip the Call and bring their own method, path, query string, body and
 * headers. Both ways meet in the first NewRequest, which keeps the path below the base URL.
 */
#include "pkg/tsdb/prometheus/client/client.h"

#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::prometheus::client {
namespace {

std::string SecondsText(double seconds) {
  return text::FormatFloat(seconds, text::FloatLayout::Plain);
}

/// Seconds since 1970, such as "1700000000.25".
std::string TimeText(const Time& time) {
  // A double resolves present-day times to about a quarter of a microsecond, so finer digits are
  // lost.
  return SecondsText(static_cast<double>(time.Unix()) + static_cast<double>(time.Nanosecond()) / 1e9);
}

}  // namespace

Call RangeCall(const models::Query& query) {
  // This range is rounded to the step, unlike the query's own Start and End: with a step of 1.5 s,
  // a start of 1700000000.25 becomes 1699999999.5.
  const models::TimeRange range = query.TimeRange();
  return {.Path = "api/v1/query_range",
          .Parameters = {{"query", query.Expr},
                         {"start", TimeText(range.Start)},
                         {"end", TimeText(range.End)},
                         {"step", SecondsText(std::chrono::duration<double>(range.Step).count())}}};
}

Call InstantCall(const models::Query& query) {
  // An instant query has no range to round, so it takes End exactly as given.
  return {.Path = "api/v1/query", .Parameters = {{"query", query.Expr}, {"time", TimeText(query.End)}}};
}

Call ExemplarsCall(const models::Query& query) {
  const models::TimeRange range = query.TimeRange();
  return {.Path = "api/v1/query_exemplars",
          .Parameters = {{"query", query.Expr}, {"start", TimeText(range.Start)}, {"end", TimeText(range.End)}}};
}

Result<http::Request> NewRequest(const Context& ctx, std::string_view method, std::string_view baseUrl,
                                 std::string_view path, std::string body, http::Header header) {
  http::Request request = TRY(http::NewRequest(ctx, method.empty() ? "GET" : method, baseUrl, std::move(body)));
  // Rooted before it is joined, so that no ".." takes away from the base URL's path.
  request.URL.Path = path::Join("/", request.URL.Path, path::Clean(text::Concat("/", path)));
  // This drops any headers set so far, so the ones for POST have to follow it; they also win over
  // those of the caller.
  request.Header = std::move(header);
  if (text::AsciiEqualFold(method, "POST")) {
    request.Header.Set("Content-Type", "application/x-www-form-urlencoded");
    // Sending it twice does no harm, so the transport may repeat it on a fresh connection. An empty key isn't sent.
    request.Header.Set("Idempotency-Key", "");
  }
  return request;
}

Result<http::Request> NewRequest(const Context& ctx, std::string_view method, std::string_view baseUrl,
                                 const Call& call, http::Header header) {
  // The body stays empty, with POST too, because the parameters go into the URL.
  http::Request request = TRY(NewRequest(ctx, method, baseUrl, call.Path, "", std::move(header)));
  url::Values parameters = request.URL.Query();
  for (const auto& [name, values] : call.Parameters) {
    // Set replaces the base URL's value of that name and leaves its other parameters alone. Only
    // the first value of each parameter is sent, and there must be one.
    parameters.Set(name, values.front());
  }
  request.URL.RawQuery = parameters.Encode();
  return request;
}

Result<http::Response> Client::QueryRange(const Context& ctx, const models::Query& query, http::Header header) const {
  return Send(ctx, RangeCall(query), std::move(header));
}

Result<http::Response> Client::QueryInstant(const Context& ctx, const models::Query& query, http::Header header) const {
  return Send(ctx, InstantCall(query), std::move(header));
}

Result<http::Response> Client::QueryExemplars(const Context& ctx, const models::Query& query,
                                              http::Header header) const {
  return Send(ctx, ExemplarsCall(query), std::move(header));
}

Result<http::Response> Client::QueryResource(const Context& ctx, const backend::CallResourceRequest& request) const {
  // Only the query string of this URL is used; the path comes from the request's Path. A URL that
  // can't be parsed fails before anything is sent.
  const url::URL asked = TRY(url::Parse(request.URL));
  http::Header header;
  for (const auto& [name, values] : request.Headers) {
    for (const std::string& value : values) {
      header.AddVerbatim(name, value);
    }
  }
  http::Request outgoing = TRY(NewRequest(ctx, request.Method, baseUrl, request.Path, request.Body, std::move(header)));
  // The caller's query string goes out as written, without being encoded again. It replaces that
  // of the base URL, whose own parameters thus don't reach resource requests, unlike queries.
  outgoing.URL.RawQuery = asked.RawQuery;
  return doer.Do(std::move(outgoing));
}

Result<http::Response> Client::Send(const Context& ctx, const Call& call, http::Header header) const {
  // Queries use the configured method, whereas a resource request uses its own.
  return doer.Do(TRY(NewRequest(ctx, method, baseUrl, call, std::move(header))));
}

}  // namespace lumeris::prometheus::client
