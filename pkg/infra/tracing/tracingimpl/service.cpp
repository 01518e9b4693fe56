#include "pkg/infra/tracing/tracingimpl/service.h"

#include <mutex>

#include "pkg/infra/log/log.h"
#include "pkg/infra/tracing/tracingimpl/opentelemetry.h"
#include "pkg/setting/cfg.h"

namespace lumeris::tracing {
namespace {

log::Pairs TracePairs(const Context& ctx) {
  const std::string id = TraceIDFromContext(ctx, false);
  return id.empty() ? log::Pairs() : log::Pairs::Of("traceID", id);
}

void AddTraceIDToLogs() {
  static std::once_flag once;
  std::call_once(once, [] { log::RegisterContextualLogProvider(TracePairs); });
}

}  // namespace

Result<std::unique_ptr<Tracer>> ProvideService(const setting::Cfg&) {
  AddTraceIDToLogs();
  return std::make_unique<tracingimpl::Opentelemetry>(tracingimpl::NewW3CPropagator());
}

}  // namespace lumeris::tracing
