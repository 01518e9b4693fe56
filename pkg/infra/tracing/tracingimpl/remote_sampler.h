#pragma once

#include <mutex>
#include <string>

#include "base/url/url.h"
#include "pkg/infra/tracing/tracingimpl/sampler.h"

namespace lumeris::tracing::tracingimpl {

/// Follows the strategy that a Jaeger sampling server names for the service: a probability, a rate, or a probability
/// for each operation.
class RemoteSampler final : public Sampler {
 public:
  struct Options {
    url::URL Server;
    std::string ServiceName;
    /// Holds until a strategy was fetched.
    double InitialProbability = 1;
    /// How many operations get a sampler of their own.
    size_t MaxOperations = 0;
  };

  RemoteSampler(Options options, const tasks::Clock& clock);

  Decision Decide(const TraceID& trace, std::string_view operation) override;

  /// Fetches the strategy; after a failure the one before stays. For one task at a time.
  Result<> Refresh(const Context& ctx);

 private:
  Result<std::string> Fetch(const Context& ctx) const;

  const Options options;
  const tasks::Clock& clock;
  std::string strategy;

  std::mutex mutex;
  std::unique_ptr<Sampler> current;
};

}  // namespace lumeris::tracing::tracingimpl
