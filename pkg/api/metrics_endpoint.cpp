/*
 * Serves the server's own metrics and those of single plug-ins from two middlewares, which share
 * the access check and the writing of the body. Each returns without touching the response when
 * the path, the method or the configuration switch doesn't fit. Otherwise it sends a bare error
 * status, or sets the headers and then writes the body.
 */
#include "pkg/api/metrics_endpoint.h"

#include "base/gzip/gzip.h"
#include "base/prom/exposition.h"
#include "base/prom/registry.h"
#include "base/text/path.h"
#include "pkg/api/basic_auth.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/plugins/client.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

// Credentials are asked for only when both the name and the password are configured; with either
// one empty, every request is let in.
bool IsAllowed(const http::Request& request, const setting::Cfg& cfg) {
  if (cfg.MetricsEndpointBasicAuthUsername.empty() || cfg.MetricsEndpointBasicAuthPassword.empty()) {
    return true;
  }
  return BasicAuthenticatedRequest(request, cfg.MetricsEndpointBasicAuthUsername, cfg.MetricsEndpointBasicAuthPassword);
}

void Send(web::ResponseWriter& writer, std::string_view body) {
  // By now the headers may be on their way, so a failed write can't become another status and is
  // only logged.
  if (const Result<> written = writer.Write(body); !written) {
    log::New("http.server").Error("Failed to write to response", "err", written.Err());
  }
}

}  // namespace

void MetricsEndpoint::operator()(web::Context& context) const {
  const http::Request& request = context.Req();
  if (request.URL.Path != "/metrics" || request.Method != "GET" || !cfg.MetricsEndpointEnabled) {
    return;
  }
  web::ResponseWriter& writer = context.Resp();
  if (!IsAllowed(request, cfg)) {
    writer.WriteHeader(http::StatusUnauthorized);
    return;
  }

  const prom::Format format = prom::Negotiate(request.Header.Get("Accept"));
  std::string body = prom::Expose(registry.Gather(), format);
  writer.Header().Set("Content-Type", prom::ContentType(format));
  if (request.Header.Get("Accept-Encoding").contains("gzip")) {
    // Content-Type keeps describing the text before compression, so it stays as set above.
    writer.Header().Set("Content-Encoding", "gzip");
    body = gzip::Compress(body);
  }
  Send(writer, body);
}

void PluginMetricsEndpoint::operator()(web::Context& context) const {
  const http::Request& request = context.Req();
  if (!request.URL.Path.starts_with("/metrics/plugins/") || request.Method != "GET" || !cfg.MetricsEndpointEnabled) {
    return;
  }
  web::ResponseWriter& writer = context.Resp();
  if (!IsAllowed(request, cfg)) {
    writer.WriteHeader(http::StatusUnauthorized);
    return;
  }
  // The plug-in's ID is the last segment of the path: "/metrics/plugins/abc" asks for "abc".
  const Result<backend::CollectMetricsResult> collected = client.CollectMetrics(
      context.Ctx(), {.PluginContext = {.PluginID = std::string(path::Split(request.URL.Path).File)}});
  if (!collected) {
    // Only an unregistered plug-in counts as not found; every other failure of the call is
    // reported as a server error.
    writer.WriteHeader(collected.Is(backendplugin::PluginNotRegisteredError) ? http::StatusNotFound
                                                                             : http::StatusInternalServerError);
    return;
  }
  writer.Header().Set("Content-Type", "text/plain");
  Send(writer, collected->PrometheusMetrics);
}

}  // namespace lumeris::api
