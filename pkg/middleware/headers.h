#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/web/handler.h"

namespace lumeris::setting {
struct Cfg;
}

// The settings must outlive what is made from them.
namespace lumeris::middleware {

/// Has the headers against caching, framing and sniffing set just before the status goes out, over whatever later
/// handlers set. Avatars, snapshots, the files of plug-ins and answers relayed from data sources keep their own caching
/// headers.
web::Handler AddDefaultResponseHeaders(const setting::Cfg& cfg);

/// Where it is switched on, sets "Content-Security-Policy" from its template with a fresh nonce, and
/// `ReqContext::RequestNonce` to that nonce. Runs after the context handler.
web::Middleware AddCSPHeader(const setting::Cfg& cfg, log::Logger logger);

/// Sets `ReqContext::SkipCache` from the request's "X-Zephrin-NoCache".
void HandleNoCacheHeader(models::ReqContext& context);

}  // namespace lumeris::middleware
