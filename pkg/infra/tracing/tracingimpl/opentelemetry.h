#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/infra/tracing/tracingimpl/propagation.h"

namespace lumeris::tracing::tracingimpl {

class Opentelemetry final : public Tracer {
 public:
  explicit Opentelemetry(std::unique_ptr<Propagator> propagator) : propagator(std::move(propagator)) {}

  ScopedSpan Start(const Context& ctx, std::string_view name, const SpanOptions& options) override;
  Context Extract(const Context& ctx, const http::Header& header) override;
  void Inject(const Context& ctx, http::Header& header, Span& span) override;
  Result<> Run(const Context& ctx) override;

 private:
  const log::Logger logger = log::New("tracing");
  const std::unique_ptr<Propagator> propagator;
};

}  // namespace lumeris::tracing::tracingimpl
