#pragma once

#include <atomic>
#include <optional>

#include "pkg/infra/log/log.h"
#include "pkg/infra/tracing/tracingimpl/opentelemetry_config.h"
#include "pkg/infra/tracing/tracingimpl/propagation.h"
#include "pkg/infra/tracing/tracingimpl/sampler.h"

namespace lumeris::tracing::tracingimpl {

/// The tracer of the OpenTelemetry model. Without an exporter it makes no ids and records nothing, but still hands a
/// caller's trace on to the log and to outgoing requests.
class Opentelemetry final : public Tracer {
 public:
  /// With the exporter that `config` names.
  static Result<std::unique_ptr<Opentelemetry>> New(OpentelemetryConfig config, tasks::Clock& clock);

  /// `exporter` may be null.
  Opentelemetry(OpentelemetryConfig config, std::unique_ptr<Exporter> exporter, tasks::Clock& clock);

  using Tracer::Start;
  ScopedSpan Start(const Context& ctx, std::string_view name, const SpanOptions& options) override;
  Context Extract(const Context& ctx, const http::Header& header) override;
  void Inject(const Context& ctx, http::Header& header, Span& span) override;

  /// Failed exports are logged only once this has begun.
  Result<> Run(const Context& ctx) override;

 private:
  SpanContext NewSpanContext(const SpanContext* parent, std::string_view name) const;
  void HandleError(const Error& error) const;

  const log::Logger logger = log::New("tracing");
  const OpentelemetryConfig config;
  const tasks::Clock& clock;
  const std::unique_ptr<Propagator> propagator;
  const std::unique_ptr<Sampler> sampler;
  std::atomic<bool> logsErrors = false;
  std::optional<Batcher> batcher;
};

}  // namespace lumeris::tracing::tracingimpl
