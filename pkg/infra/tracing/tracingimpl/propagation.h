#pragma once

#include <memory>
#include <optional>

#include "pkg/infra/tracing/tracingimpl/span_context.h"

namespace lumeris::tracing::tracingimpl {

/// One way to name a span in HTTP headers. Immutable.
class Propagator {
 public:
  virtual ~Propagator() = default;

  /// Nothing when the headers are missing or malformed.
  virtual std::optional<SpanContext> Extract(const http::Header& header) const = 0;
  virtual void Inject(const SpanContext& span, http::Header& header) const = 0;
};

/// `ctx` under the remote span that the headers name, or unchanged.
Context WithRemoteSpan(const Context& ctx, const Propagator& propagator, const http::Header& header);

/// W3C Trace Context: "traceparent" and "tracestate".
std::unique_ptr<Propagator> NewW3CPropagator();

/// Jaeger's header. The legacy form also names the span's parent, shortens 64-bit trace ids and carries baggage.
enum class JaegerForm { Current, Legacy };
std::unique_ptr<Propagator> NewJaegerPropagator(JaegerForm form);

/// Zipkin's "X-B3-" headers, with baggage under "baggage-".
std::unique_ptr<Propagator> NewB3Propagator();

}  // namespace lumeris::tracing::tracingimpl
