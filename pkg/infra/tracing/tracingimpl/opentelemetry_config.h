#pragma once

#include "pkg/infra/tracing/tracingimpl/batcher.h"
#include "pkg/infra/tracing/tracingimpl/recording.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::tracing::tracingimpl {

enum class ExporterKind : uint8_t { Noop, Jaeger, OTLP };

struct Sampling {
  /// Whether a span with a parent is sampled exactly when the parent is.
  bool FollowsParent = true;
  /// For all other spans.
  double Probability = 1;

  bool operator==(const Sampling&) const = default;
};

struct OpentelemetryConfig {
  ExporterKind Exporter = ExporterKind::Noop;
  std::string Address;
  bool UsesJaegerHeaders = false;
  Attributes Resource;
  tracingimpl::Sampling Sampling;
  BatchOptions Batching;
  SpanLimits Limits;
};

/// The [tracing.opentelemetry] sections on top of the OTEL_ variables. A variable that can't be read counts as not set.
Result<OpentelemetryConfig> ReadOpentelemetryConfig(const setting::Cfg& cfg);

}  // namespace lumeris::tracing::tracingimpl
