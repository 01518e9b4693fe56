/*
 * Decides whether a new trace is sampled: the same for each, by chance or up to a rate. A decision
 * carries the sampler's kind and parameter along with the answer. Only the rate limiter has
 * changing state, which it guards with its own mutex; the others can be asked from several threads
 * without one.
 */
#include "pkg/infra/tracing/tracingimpl/sampler.h"

#include <algorithm>
#include <cmath>

#include "base/tasks/clock.h"

namespace lumeris::tracing::tracingimpl {
namespace {

class ConstSampler final : public Sampler {
 public:
  explicit ConstSampler(bool samples) : samples(samples) {}

  Decision Decide(const TraceID&, std::string_view) override { return {samples, "const", samples ? 1.0 : 0.0}; }

 private:
  const bool samples;
};

class ProbabilisticSampler final : public Sampler {
 public:
  explicit ProbabilisticSampler(double given)
      : probability(given > 0 ? std::min(given, 1.0) : 0), bound(static_cast<uint64_t>(std::ldexp(probability, 63))) {}

  Decision Decide(const TraceID& trace, std::string_view) override {
    // Depends on the trace id alone, so equal probabilities agree on a trace everywhere. At 0.25
    // the bound is 2^61, a quarter of the 63-bit range; at 1 it lies above every value, at 0 below
    // none.
    return {trace.Low >> 1 < bound, "probabilistic", probability};
  }

 private:
  const double probability;
  const uint64_t bound;
};

class RateLimitingSampler final : public Sampler {
 public:
  RateLimitingSampler(double tracesPerSecond, const tasks::Clock& clock)
      : rate(tracesPerSecond),
        maxBalance(rate > 0 ? std::max(rate, 1.0) : 0),
        clock(clock),
        balance(maxBalance),
        lastCredited(clock.Monotonic()) {}

  Decision Decide(const TraceID&, std::string_view) override {
    const std::lock_guard lock(mutex);
    const Instant now = clock.Monotonic();
    const std::chrono::duration<double> elapsed = now - std::exchange(lastCredited, now);
    // At a rate of 2 the balance starts at 2: two traces pass at once, and each half second adds
    // credit for one more. Idle time saves up no more than the maximum.
    balance = std::min(maxBalance, balance + elapsed.count() * rate);
    const bool samples = balance >= 1;
    if (samples) {
      balance -= 1;
    }
    return {samples, "ratelimiting", rate};
  }

 private:
  const double rate;
  const double maxBalance;
  const tasks::Clock& clock;

  std::mutex mutex;
  double balance;
  Instant lastCredited;
};

}  // namespace

std::unique_ptr<Sampler> NewConstSampler(bool samples) {
  return std::make_unique<ConstSampler>(samples);
}

std::unique_ptr<Sampler> NewProbabilisticSampler(double probability) {
  return std::make_unique<ProbabilisticSampler>(probability);
}

std::unique_ptr<Sampler> NewRateLimitingSampler(double tracesPerSecond, const tasks::Clock& clock) {
  return std::make_unique<RateLimitingSampler>(tracesPerSecond, clock);
}

}  // namespace lumeris::tracing::tracingimpl
