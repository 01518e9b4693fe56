#include "pkg/api/frontendlogging/endpoints.h"

#include "pkg/api/frontendlogging/event_log.h"
#include "pkg/api/frontendlogging/sentry_event.h"
#include "pkg/setting/cfg.h"
#include "pkg/web/binding.h"

namespace lumeris::frontendlogging {
namespace {

constexpr std::string_view SentryPath = "/log";
constexpr std::string_view AgentPath = "/log-zephrin-javascript-agent";

std::string_view ActivePath(const setting::Cfg& cfg) {
  return cfg.ZephrinJavascriptAgent.Enabled ? AgentPath : cfg.Sentry.Enabled ? SentryPath : "";
}

tasks::TokenBucket Limiter(const setting::Cfg& cfg, tasks::Clock& clock) {
  const auto bucketOf = [&clock](const auto& settings) {
    return tasks::TokenBucket(clock, static_cast<double>(settings.EndpointRPS),
                              static_cast<double>(settings.EndpointBurst));
  };
  return cfg.ZephrinJavascriptAgent.Enabled ? bucketOf(cfg.ZephrinJavascriptAgent) : bucketOf(cfg.Sentry);
}

}  // namespace

FrontendLogEndpoints::FrontendLogEndpoints(const setting::Cfg& cfg, tasks::Clock& clock,
                                           const plugins::StaticRouteResolver& plugins)
    : activePath(ActivePath(cfg)), limiter(Limiter(cfg, clock)), store(cfg, plugins) {}

void FrontendLogEndpoints::Handler(web::Context& context) {
  const http::Request& request = context.Req();
  const std::string& path = request.URL.Path;
  if (request.Method != "POST" || (path != SentryPath && path != AgentPath)) {
    return;
  }
  if (path != activePath) {
    Answer(context, http::StatusAccepted, "OK");
  } else if (!limiter.Take()) {
    context.Resp().WriteHeader(http::StatusTooManyRequests);
  } else if (path == AgentPath) {
    Log<FrontendZephrinJavascriptAgentEvent>(context);
  } else {
    Log<FrontendSentryEvent>(context);
  }
}

template <class Event>
void FrontendLogEndpoints::Log(web::Context& context) {
  Event event;
  if (!web::Bind(context.Req(), event)) {
    Answer(context, http::StatusBadRequest, "bad request data");
    return;
  }
  LogEvent(context.Ctx(), event, store, frontendLogger);
  Answer(context, http::StatusAccepted, "OK");
}

void FrontendLogEndpoints::Answer(web::Context& context, int status, std::string_view text) const {
  context.Resp().WriteHeader(status);
  if (const Result<> written = context.Resp().Write(text); !written) {
    logger.Error("could not write to response", "err", written.Err());
  }
}

}  // namespace lumeris::frontendlogging
