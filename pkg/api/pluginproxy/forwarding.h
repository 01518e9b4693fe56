#pragma once

#include <string_view>

#include "pkg/infra/log/log.h"

// clang-format off
namespace lumeris {
namespace http { struct ReverseProxy; struct Request; }
namespace models { class ReqContext; }
namespace setting { struct Cfg; }
namespace tracing { class ScopedSpan; class Tracer; }
}  // namespace lumeris
// clang-format on

/// What the proxies of data sources and of apps have in common.
namespace lumeris::pluginproxy {

/// Names the caller and the request in each record.
log::Logger RequestLogger(const models::ReqContext& c);

/// Tells the upstream who is calling, where the settings want that. What the browser says about it never counts.
void ApplyUserHeader(const setting::Cfg& cfg, const models::ReqContext& c, http::Request& request);

/// Passes the caller's request on in the given span, of which the upstream is told.
void Forward(const http::ReverseProxy& proxy, const models::ReqContext& c, tracing::Tracer& tracer,
             const tracing::ScopedSpan& span);

/// Logs the request with its body, for which that is read into memory, if the settings say so. `kind` and `target` name
/// who will get it.
void LogRequest(const setting::Cfg& cfg, const models::ReqContext& c, std::string_view kind, std::string_view target);

}  // namespace lumeris::pluginproxy
