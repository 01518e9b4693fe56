#pragma once

#include <functional>
#include <initializer_list>

#include "base/http/proxy/reverse_proxy.h"
#include "pkg/infra/log/log.h"

namespace lumeris::proxyutil {

/// Not a standard status: the client went away before there was an answer.
inline constexpr int StatusClientClosedRequest = 499;

using ReverseProxyOption = std::function<void(http::ReverseProxy&)>;

ReverseProxyOption WithTransport(http::Sender transport);
ReverseProxyOption WithModifyResponse(http::ReverseProxy::ModifyResponseFunc modify);

/// A reverse proxy with the server's safety rules around `director` and an option's modifier.
///
/// Before the director, the fields that carried the caller's credentials are removed, so those that it adds arrive.
/// After it come `PrepareProxyRequest` and the removal of "Origin" and "Referer". The response loses its cookies and is
/// sandboxed. A failure is logged and answered without a body: 499 when the client left, 504 after a time-out, else
/// 502.
http::ReverseProxy NewReverseProxy(const log::Logger& logger, http::ReverseProxy::DirectorFunc director,
                                   std::initializer_list<ReverseProxyOption> options = {});

}  // namespace lumeris::proxyutil
