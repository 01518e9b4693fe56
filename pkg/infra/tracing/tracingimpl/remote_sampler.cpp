/*
 * Fetches a sampling strategy as JSON, builds a sampler from it and puts that in place of the
 * current one. Refresh does the slow work, fetching and parsing, without the lock that Decide
 * takes, and holds it only for the swap. Whatever fails on the way leaves the old strategy and its
 * sampler in use.
 */
#include "pkg/infra/tracing/tracingimpl/remote_sampler.h"

#include <map>

#include "base/http/client.h"
#include "base/json/json.h"
#include "base/json/value.h"

namespace lumeris::tracing::tracingimpl {
namespace {

constexpr Duration FetchTimeout = 10s;
constexpr size_t MaxStrategySize = 4 << 20;
/// Names come from the paths of requests; none of a real operation is longer.
constexpr size_t MaxOperationLength = 1024;

/// Servers leave zeros out.
double NumberOf(const json::Value& value) {
  return value.AsDouble().value_or(0);
}

/// A probability for each operation, and a rate that each gets at least. Its owner calls it under a lock.
class PerOperationSampler final : public Sampler {
 public:
  PerOperationSampler(const json::Value& strategy, size_t maxOperations, const tasks::Clock& clock)
      : defaultProbability(NumberOf(strategy["defaultSamplingProbability"])),
        lowerBound(NumberOf(strategy["defaultLowerBoundTracesPerSecond"])),
        maxOperations(maxOperations),
        clock(clock),
        fallback(NewProbabilisticSampler(defaultProbability)) {
    // Add reads the lower bound and the clock, which are initialized by now.
    for (const json::Value& entry : strategy["perOperationStrategies"].Items()) {
      Add(entry["operation"].AsString().value_or(""), NumberOf(entry["probabilisticSampling"]["samplingRate"]));
    }
  }

  Decision Decide(const TraceID& trace, std::string_view name) override {
    auto found = operations.find(name);
    if (found == operations.end()) {
      // Names that the strategy does not list get samplers of their own until the map is full,
      // listed ones included. After that they share the fallback, which has no lower bound. This
      // keeps the map from growing with each new request path.
      if (operations.size() >= maxOperations || name.size() > MaxOperationLength) {
        return fallback->Decide(trace, name);
      }
      found = Add(name, defaultProbability);
    }
    const Decision byChance = found->second.ByChance->Decide(trace, name);
    // A trace that chance has picked counts towards the lower bound too.
    const bool isBelowBound = found->second.AtLeast->Decide(trace, name).IsSampled;
    return byChance.IsSampled ? byChance : Decision{isBelowBound, "lowerbound", byChance.Param};
  }

 private:
  struct Operation {
    std::unique_ptr<Sampler> ByChance;
    std::unique_ptr<Sampler> AtLeast;
  };
  using Operations = std::map<std::string, Operation, std::less<>>;

  Operations::iterator Add(std::string_view name, double probability) {
    Operation operation{NewProbabilisticSampler(probability), NewRateLimitingSampler(lowerBound, clock)};
    // When the strategy lists a name twice, the later entry wins.
    return operations.insert_or_assign(std::string(name), std::move(operation)).first;
  }

  const double defaultProbability;
  const double lowerBound;
  const size_t maxOperations;
  const tasks::Clock& clock;
  const std::unique_ptr<Sampler> fallback;
  Operations operations;
};

// The first form present decides, with the one per operation ahead of the others. An empty object
// counts as present: "probabilisticSampling": {} gives a probability of 0, so nothing is sampled.
Result<std::unique_ptr<Sampler>> ParseStrategy(std::string_view text, size_t maxOperations, const tasks::Clock& clock) {
  const auto strategy = TRY(json::Unmarshal<json::Value>(text));
  if (const json::Value& operations = strategy["operationSampling"]; operations.IsObject()) {
    return std::make_unique<PerOperationSampler>(operations, maxOperations, clock);
  }
  if (const json::Value& chance = strategy["probabilisticSampling"]; chance.IsObject()) {
    return NewProbabilisticSampler(NumberOf(chance["samplingRate"]));
  }
  if (const json::Value& rate = strategy["rateLimitingSampling"]; rate.IsObject()) {
    return NewRateLimitingSampler(NumberOf(rate["maxTracesPerSecond"]), clock);
  }
  return errors::New("unsupported sampling strategy");
}

}  // namespace

RemoteSampler::RemoteSampler(Options options, const tasks::Clock& clock)
    : options(std::move(options)), clock(clock), current(NewProbabilisticSampler(this->options.InitialProbability)) {}

Decision RemoteSampler::Decide(const TraceID& trace, std::string_view operation) {
  // Deciding changes the sampler, as it may add operations, so even readers need the lock.
  const std::lock_guard lock(mutex);
  return current->Decide(trace, operation);
}

Result<> RemoteSampler::Refresh(const Context& ctx) {
  std::string fetched = TRY(Fetch(ctx));
  // The stored text is used by Refresh alone and needs no lock. An empty answer is not taken for
  // the initial empty text; it goes on to the parser.
  if (!strategy.empty() && fetched == strategy) {
    // A new sampler would start with new credit.
    return {};
  }
  std::unique_ptr<Sampler> sampler = TRY(ParseStrategy(fetched, options.MaxOperations, clock));
  // Stored only after parsing has succeeded, so a bad answer is never taken for the current
  // strategy.
  strategy = std::move(fetched);
  const std::lock_guard lock(mutex);
  // The old sampler ends up in the local variable, which is destroyed after the lock is released.
  // Decide does not wait while its operations are freed.
  current.swap(sampler);
  return {};
}

Result<std::string> RemoteSampler::Fetch(const Context& ctx) const {
  http::Request request{.Context = ctx, .URL = options.Server};
  // Starts from the query that the configured URL already has, so its other parameters survive.
  url::Values query = request.URL.Query();
  query.Set("service", options.ServiceName);
  request.URL.RawQuery = query.Encode();

  const http::Client client{.Timeout = FetchTimeout};
  const http::Response response = TRY(client.Do(std::move(request)));
  if (response.StatusCode != http::StatusOK) {
    return errors::Format("the sampling server answered %s", response.Status);
  }
  return io::ReadAll(*response.Body, MaxStrategySize);
}

}  // namespace lumeris::tracing::tracingimpl
