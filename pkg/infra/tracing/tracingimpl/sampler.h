#pragma once

#include <memory>
#include <string_view>

#include "pkg/infra/tracing/tracingimpl/span_context.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::tracing::tracingimpl {

struct Decision {
  bool IsSampled = false;
  /// The kind of sampler that decided and its parameter, from which a Jaeger collector works out the whole traffic.
  std::string_view Type;
  double Param = 0;
};

/// Decides which traces are recorded. Safe on any thread.
class Sampler {
 public:
  virtual ~Sampler() = default;

  /// `operation` is the name under which the span starts.
  virtual Decision Decide(const TraceID& trace, std::string_view operation) = 0;
};

constexpr bool IsProbability(double value) {
  return value >= 0 && value <= 1;
}

std::unique_ptr<Sampler> NewConstSampler(bool samples);

/// Goes by the trace id, so that all who use the same probability decide alike.
std::unique_ptr<Sampler> NewProbabilisticSampler(double probability);

/// Saves up no more than one second's traces, or one trace.
std::unique_ptr<Sampler> NewRateLimitingSampler(double tracesPerSecond, const tasks::Clock& clock);

}  // namespace lumeris::tracing::tracingimpl
