#pragma once

#include <string>
#include <string_view>

#include "base/tasks/clock.h"
#include "pkg/web/handler.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::middleware {

/// Writes "Request Completed" for each request that got as far as the context handler, unless its status is 200 or
/// 304 and router logging is off. It also starts the request's count of database calls. The arguments must outlive it.
web::Middleware Logger(const setting::Cfg& cfg, const tasks::Clock& clock = tasks::Clock::System());

/// A referer fit for the log: `WithoutSecrets`, or "" and a warning when it is no URL.
std::string SanitizeURL(const models::ReqContext& context, std::string_view referer);

/// A path or an address for logs and traces, whose readers must not get in by it: without login tokens and the codes of
/// mailed links, and with the keys of invitations, snapshots and public dashboards cut short.
std::string WithoutSecrets(std::string_view address);

}  // namespace lumeris::middleware
