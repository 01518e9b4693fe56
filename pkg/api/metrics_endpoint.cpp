#include "pkg/api/metrics_endpoint.h"

#include "base/gzip/gzip.h"
#include "base/prom/exposition.h"
#include "base/prom/registry.h"
#include "pkg/api/basic_auth.h"
#include "pkg/infra/log/log.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {

void MetricsEndpoint::operator()(web::Context& context) const {
  const http::Request& request = context.Req();
  if (request.URL.Path != "/metrics" || request.Method != "GET" || !cfg.MetricsEndpointEnabled) {
    return;
  }
  web::ResponseWriter& writer = context.Resp();
  if (!IsAllowed(request)) {
    writer.WriteHeader(http::StatusUnauthorized);
    return;
  }

  const prom::Format format = prom::Negotiate(request.Header.Get("Accept"));
  std::string body = prom::Expose(registry.Gather(), format);
  writer.Header().Set("Content-Type", prom::ContentType(format));
  if (request.Header.Get("Accept-Encoding").contains("gzip")) {
    writer.Header().Set("Content-Encoding", "gzip");
    body = gzip::Compress(body);
  }
  if (const Result<> written = writer.Write(body); !written) {
    log::New("http.server").Error("Failed to write to response", "err", written.Err());
  }
}

bool MetricsEndpoint::IsAllowed(const http::Request& request) const {
  if (cfg.MetricsEndpointBasicAuthUsername.empty() || cfg.MetricsEndpointBasicAuthPassword.empty()) {
    return true;
  }
  return BasicAuthenticatedRequest(request, cfg.MetricsEndpointBasicAuthUsername, cfg.MetricsEndpointBasicAuthPassword);
}

}  // namespace lumeris::api
