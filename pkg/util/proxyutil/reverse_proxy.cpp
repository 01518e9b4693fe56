#include "pkg/util/proxyutil/reverse_proxy.h"

#include "base/http/client.h"
#include "base/http/transport.h"
#include "base/net/errors.h"
#include "base/text/strings.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/util/proxyutil/proxyutil.h"

namespace lumeris::proxyutil {
namespace {

using DirectorFunc = http::ReverseProxy::DirectorFunc;
using ModifyResponseFunc = http::ReverseProxy::ModifyResponseFunc;

constexpr Duration FlushInterval = 200ms;

DirectorFunc WithRequestRules(DirectorFunc director) {
  return [director = std::move(director)](http::Request& request) {
    if (const auto* credentials = contexthandler::AuthHTTPHeaderListFromContext(request.Context)) {
      for (const std::string& name : credentials->Items) {
        request.Header.Del(name);
      }
    }
    const http::Direction direction = director(request);
    PrepareProxyRequest(request);
    request.Header.Del("Origin");
    request.Header.Del("Referer");
    return direction;
  };
}

ModifyResponseFunc WithResponseRules(ModifyResponseFunc modify) {
  return [modify = std::move(modify)](http::Response& response) -> Result<> {
    if (modify) {
      TRY(modify(response));
    }
    response.Header.Del("Set-Cookie");
    SetProxyResponseHeaders(response.Header);
    return {};
  };
}

/// Only a failure of the network or of an HTTP exchange counts. What somebody has wrapped in a message of their own is
/// their failure, whatever its cause.
bool IsItselfTimeout(const Error& error) {
  const bool canTell = error.Causes().empty() || error.Payload<net::OpError>() != nullptr ||
                       error.Payload<http::TimeoutError>() != nullptr || error.Payload<http::RequestError>() != nullptr;
  return canTell && net::IsTimeout(error);
}

int ReportFailure(const log::Logger& logger, const Error& error) {
  if (error.Is(ErrCanceled)) {
    logger.Debug("Proxy request cancelled by client");
    return StatusClientClosedRequest;
  }
  if (IsItselfTimeout(error)) {
    logger.Error("Proxy request timed out", "err", error);
    return http::StatusGatewayTimeout;
  }
  logger.Error("Proxy request failed", "err", error);
  return http::StatusBadGateway;
}

}  // namespace

ReverseProxyOption WithTransport(http::Sender transport) {
  if (!transport) {
    errors::Fail("transport cannot be nil");
  }
  return [transport = std::move(transport)](http::ReverseProxy& proxy) { proxy.Transport = transport; };
}

ReverseProxyOption WithModifyResponse(ModifyResponseFunc modify) {
  if (!modify) {
    errors::Fail("fn cannot be nil");
  }
  return [modify = std::move(modify)](http::ReverseProxy& proxy) { proxy.ModifyResponse = modify; };
}

http::ReverseProxy NewReverseProxy(const log::Logger& logger, DirectorFunc director,
                                   std::initializer_list<ReverseProxyOption> options) {
  if (!director) {
    errors::Fail("director cannot be nil");
  }
  http::ReverseProxy proxy{.Director = std::move(director), .FlushInterval = FlushInterval};
  proxy.AppendsForwardedFor = false;  // PrepareProxyRequest does.
  proxy.ErrorHandler = [logger](http::ResponseWriter& writer, const http::Request& request, const Error& error) {
    writer.WriteHeader(ReportFailure(logger.FromContext(request.Context), error));
  };
  proxy.ErrorLog = [logger](std::string_view line) {
    logger.Error("Proxy request error", "error", text::TrimSuffix(line, "\n"));
  };
  for (const ReverseProxyOption& option : options) {
    option(proxy);
  }
  proxy.Director = WithRequestRules(std::move(proxy.Director));
  proxy.ModifyResponse = WithResponseRules(std::move(proxy.ModifyResponse));
  return proxy;
}

}  // namespace lumeris::proxyutil
