#include "pkg/tsdb/prometheus/resource/resource.h"

#include "base/io/io.h"

namespace lumeris::prometheus::resource {
namespace {

/// They speak of one connection only, or of the caller's session.
constexpr std::string_view KeptHere[] = {"Connection",          "Keep-Alive", "Proxy-Authenticate",
                                         "Proxy-Authorization", "Te",         "Trailers",
                                         "Transfer-Encoding",   "Upgrade",    "Cookie"};

}  // namespace

Result<backend::CallResourceResponse> Resource::Execute(const Context& ctx,
                                                        backend::CallResourceRequest request) const {
  for (const std::string_view name : KeptHere) {
    request.Headers.erase(std::string(name));
  }
  logger.FromContext(ctx).Debug("Sending resource query", "URL", request.URL);
  const http::Response answer =
      TRY_OR(promClient.QueryResource(ctx, request), errors::Format("error querying resource: %v", error));

  backend::CallResourceResponse response{.Status = answer.StatusCode};
  response.Body = TRY(io::ReadAll(*answer.Body));
  for (const auto& [name, value] : answer.Header) {
    response.Headers[std::string(name)].emplace_back(value);
  }
  return response;
}

Result<backend::CallResourceResponse> Resource::DetectVersion(const Context& ctx,
                                                              const backend::CallResourceRequest& request) const {
  backend::CallResourceResponse build =
      TRY(Execute(ctx, {.PluginContext = request.PluginContext, .Path = "/api/v1/status/buildinfo"}));
  return backend::CallResourceResponse{.Status = http::StatusOK, .Body = std::move(build.Body)};
}

}  // namespace lumeris::prometheus::resource
