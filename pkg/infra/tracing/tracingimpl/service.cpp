#include "pkg/infra/tracing/tracingimpl/service.h"

#include <mutex>

#include "pkg/infra/log/log.h"
#include "pkg/infra/tracing/tracingimpl/opentelemetry.h"
#include "pkg/infra/tracing/tracingimpl/opentracing.h"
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

Result<std::unique_ptr<Tracer>> ProvideService(const setting::Cfg& cfg) {
  AddTraceIDToLogs();
  tasks::Clock& clock = tasks::Clock::System();

  tracingimpl::OpentracingConfig legacy = TRY(tracingimpl::ReadOpentracingConfig(cfg));
  if (!legacy.Address.empty()) {
    cfg.Logger.Warn(
        "[Deprecated] the configuration setting 'tracing.jaeger' is deprecated, please use "
        "'tracing.opentelemetry.jaeger' instead");
    TRY(tracingimpl::ApplyJaegerEnvironment(legacy));
    return TRY(tracingimpl::Opentracing::New(std::move(legacy), clock));
  }
  tracingimpl::OpentelemetryConfig config = TRY(tracingimpl::ReadOpentelemetryConfig(cfg));
  return TRY(tracingimpl::Opentelemetry::New(std::move(config), clock));
}

}  // namespace lumeris::tracing
