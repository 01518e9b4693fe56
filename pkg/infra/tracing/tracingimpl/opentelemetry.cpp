#include "pkg/infra/tracing/tracingimpl/opentelemetry.h"

#include "base/tasks/wait.h"

namespace lumeris::tracing::tracingimpl {

ScopedSpan Opentelemetry::Start(const Context& ctx, std::string_view, const SpanOptions&) {
  const SpanContext* parent = SpanContextFrom(ctx);
  return IdleSpan(parent != nullptr ? WithTraceID(ctx, parent->Trace.String(), parent->IsSampled) : ctx);
}

Context Opentelemetry::Extract(const Context& ctx, const http::Header& header) {
  return WithRemoteSpan(ctx, *propagator, header);
}

void Opentelemetry::Inject(const Context& ctx, http::Header& header, Span&) {
  if (const SpanContext* span = SpanContextFrom(ctx)) {
    propagator->Inject(*span, header);
  }
}

Result<> Opentelemetry::Run(const Context& ctx) {
  tasks::WaitForEnd(ctx);
  logger.Info("Closing tracing");
  return {};
}

}  // namespace lumeris::tracing::tracingimpl
