#include "pkg/api/pluginproxy/forwarding.h"

#include "base/http/proxy/reverse_proxy.h"
#include "pkg/infra/httpclient/httpclientprovider/middleware.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/middleware/logger.h"
#include "pkg/models/req_context.h"
#include "pkg/setting/cfg.h"

namespace lumeris::pluginproxy {

log::Logger RequestLogger(const models::ReqContext& c) {
  return log::New("data-proxy-log")
      .New("userId", c.UserID, "orgId", c.OrgID, "uname", c.Login, "path", c.Req().URL.Path, "remote_addr",
           c.RemoteAddr(), "referer", middleware::WithoutSecrets(c.Req().Header.Get("Referer")));
}

void ApplyUserHeader(const setting::Cfg& cfg, const models::ReqContext& c, http::Request& request) {
  request.Header.Del("X-Zephrin-User");
  if (cfg.SendUserHeader && !c.IsAnonymous) {
    request.Header.Set("X-Zephrin-User", c.Login);
  }
}

void Forward(const http::ReverseProxy& proxy, const models::ReqContext& c, tracing::Tracer& tracer,
             const tracing::ScopedSpan& span) {
  span->SetAttributes("user", c.Login);
  span->SetAttributes("org_id", c.OrgID);
  http::Request request = c.Req().WithContext(httpclientprovider::WithSecretQuery(span.Context()));
  tracer.Inject(request.Context, request.Header, *span);
  proxy.ServeHTTP(c.Resp(), request);
}

void LogRequest(const setting::Cfg& cfg, const models::ReqContext& c, std::string_view kind, std::string_view target) {
  if (!cfg.DataProxyLogging) {
    return;
  }
  http::Request& request = c.Req();
  std::string body;
  if (request.Body) {
    if (Result<std::string> read = io::ReadAll(*request.Body)) {
      body = std::move(*read);
      request.SetBody(body);
    }
  }
  log::New("data-proxy-log")
      .FromContext(request.Context)
      .Info("Proxying incoming request", "userid", c.UserID, "orgid", c.OrgID, "username", c.Login, kind, target, "uri",
            request.RequestURI, "method", request.Method, "body", body);
}

}  // namespace lumeris::pluginproxy
