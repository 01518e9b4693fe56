#pragma once

#include <optional>

#include "pkg/infra/log/log.h"
#include "pkg/infra/tracing/tracingimpl/batcher.h"
#include "pkg/infra/tracing/tracingimpl/opentracing_config.h"
#include "pkg/infra/tracing/tracingimpl/propagation.h"
#include "pkg/infra/tracing/tracingimpl/sampler.h"

namespace lumeris::tracing::tracingimpl {

/// The legacy tracer, of the OpenTracing model, which reports to a Jaeger agent. It does not use the options of
/// `Start`.
class Opentracing final : public Tracer {
 public:
  /// With the exporter that `config` names.
  static Result<std::unique_ptr<Opentracing>> New(OpentracingConfig config, tasks::Clock& clock);
  static Result<std::unique_ptr<Opentracing>> New(OpentracingConfig config, std::unique_ptr<Exporter> exporter,
                                                  tasks::Clock& clock);

  using Tracer::Start;
  ScopedSpan Start(const Context& ctx, std::string_view name, const SpanOptions& options) override;
  Context Extract(const Context& ctx, const http::Header& header) override;
  void Inject(const Context& ctx, http::Header& header, Span& span) override;
  Result<> Run(const Context& ctx) override;

 private:
  class OpentracingSpan;

  Opentracing(OpentracingConfig config, tasks::Clock& clock);

  Result<> StartSampler();
  Result<> StartRemoteSampler();
  void StartReporter(std::unique_ptr<Exporter> exporter);

  /// Whether the span below `parent` is the server's half of its caller's span.
  bool SharesSpanOf(const SpanContext* parent) const;
  SpanContext NewSpanContext(const SpanContext* parent) const;

  const log::Logger logger = log::New("tracing");
  const log::Logger diagnostics = log::New("jaeger");
  const OpentracingConfig config;
  tasks::Clock& clock;
  const std::unique_ptr<Propagator> propagator;
  // A tracer that is disabled has neither.
  std::unique_ptr<Sampler> sampler;
  std::optional<Batcher> batcher;
  tasks::Group refresher;
};

}  // namespace lumeris::tracing::tracingimpl
