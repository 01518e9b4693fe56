/*
 * Sends look-ups on to a Prometheus server and hands back its answer. `Execute` first has
 * `IsLookUp` judge the method and path, then drops the headers in `KeptHere`, sends the request
 * through the client, and copies status, body and headers into the response. `DetectVersion` goes
 * through `Execute` as well, with a request of its own.
 */
#include "pkg/tsdb/prometheus/resource/resource.h"

#include <algorithm>

#include "base/http/status.h"
#include "base/io/io.h"
#include "base/json/json.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/web/error_body.h"

namespace lumeris::prometheus::resource {
namespace {

/// Headers that speak of one connection only, or of the caller's session.
constexpr std::string_view KeptHere[] = {"Connection",          "Keep-Alive", "Proxy-Authenticate",
                                         "Proxy-Authorization", "Te",         "Trailers",
                                         "Transfer-Encoding",   "Upgrade",    "Cookie"};

/// Whoever may query gets here. The data source's credentials would also let him delete rules and series; for that,
/// the proxy asks for a role.
bool IsLookUp(std::string_view method, std::string_view path) {
  // An empty method passes like GET; `DetectVersion` relies on that, since it sets none.
  if (method != "POST") {
    return method.empty() || method == "GET" || method == "HEAD";
  }
  constexpr std::string_view Posted[] = {"/api/v1/query", "/api/v1/series", "/api/v1/labels", "/api/v1/format_query",
                                         "/api/v1/parse_query"};
  // Cleaned first, so that the prefixes are compared with the real target:
  // "/api/v1/query/../admin" becomes "/api/v1/admin", which matches none of them.
  const std::string target = path::Clean(text::Concat("/", path));
  // A prefix is enough, so "/api/v1/query" also lets "/api/v1/query_range" and
  // "/api/v1/query_exemplars" through.
  return std::ranges::any_of(Posted, [&](std::string_view prefix) { return target.starts_with(prefix); });
}

}  // namespace

Result<backend::CallResourceResponse> Resource::Execute(const Context& ctx,
                                                        backend::CallResourceRequest request) const {
  if (!IsLookUp(request.Method, request.Path)) {
    // The refusal is an ordinary response, not an error of the `Result`. The doubled "s" makes a
    // plural: "POSTs".
    const std::string reason =
        text::Format("non allow-listed %ss not allowed on proxied Prometheus datasource", request.Method);
    std::string body = TRY(json::Marshal(web::ErrorBody(http::StatusForbidden, reason, {})));
    return backend::CallResourceResponse{.Status = http::StatusForbidden, .Body = std::move(body)};
  }
  for (const std::string_view name : KeptHere) {
    request.Headers.erase(std::string(name));
  }
  logger.FromContext(ctx).Debug("Sending resource query", "URL", request.URL);
  const http::Response answer =
      TRY_OR(promClient.QueryResource(ctx, request), errors::Format("error querying resource: %w", error));

  backend::CallResourceResponse response{.Status = answer.StatusCode};
  response.Body = TRY(io::ReadAll(*answer.Body));
  for (const auto& [name, value] : answer.Header) {
    // Appended, so that a name that comes more than once keeps all its values.
    response.Headers[std::string(name)].emplace_back(value);
  }
  return response;
}

Result<backend::CallResourceResponse> Resource::DetectVersion(const Context& ctx,
                                                              const backend::CallResourceRequest& request) const {
  // Only the plugin context is taken over, so none of the caller's headers go along.
  backend::CallResourceResponse build =
      TRY(Execute(ctx, {.PluginContext = request.PluginContext, .Path = "/api/v1/status/buildinfo"}));
  return backend::CallResourceResponse{.Status = http::StatusOK, .Body = std::move(build.Body)};
}

}  // namespace lumeris::prometheus::resource
