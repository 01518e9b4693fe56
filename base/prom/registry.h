#pragma once

#include <functional>
#include <initializer_list>
#include <shared_mutex>
#include <span>

#include "base/errors/result.h"
#include "base/prom/metrics.h"

namespace lumeris::prom {

/// What a collector says about one of its families before it has any series.
struct Description {
  std::string Name;
  std::string Help;
  prom::Type Type = prom::Type::Gauge;
  Labels ConstLabels;
  std::vector<std::string> LabelNames;
};

/// A source of metrics. Both methods may be called from any thread.
class Collector {
 public:
  virtual ~Collector() = default;

  /// Returns the same at every call.
  virtual std::vector<Description> Describe() const = 0;

  /// Appends its families as they are now, with all their labels.
  virtual void Collect(std::vector<Family>& families) const = 0;
};

/// The metrics of one name, told apart by the values of their labels.
template <class Metric>
class Vec final : public Collector {
 public:
  Vec(Options options, std::vector<std::string> labelNames);

  /// The metric with these label values, given in the order of the names; it is made at zero if it is new.
  /// The reference stays valid as long as the vector.
  Metric& With(std::initializer_list<std::string_view> values) { return WithList(values); }
  Metric& WithList(std::span<const std::string_view> values);

  std::vector<Description> Describe() const override;
  void Collect(std::vector<Family>& families) const override;

 private:
  /// Compares texts with views, so that a look-up copies nothing.
  struct ByValues {
    using is_transparent = void;
    bool operator()(const auto& left, const auto& right) const;
  };

  const Options options;
  const std::vector<std::string> labelNames;
  mutable std::shared_mutex mutex;
  std::map<std::vector<std::string>, Metric, ByValues> children;
};

using CounterVec = Vec<Counter>;
using GaugeVec = Vec<Gauge>;
using HistogramVec = Vec<Histogram>;
using SummaryVec = Vec<Summary>;

/// A gauge that asks for its value whenever it is gathered.
class CallbackGauge final : public Collector {
 public:
  CallbackGauge(Options options, std::function<double()> read) : options(std::move(options)), read(std::move(read)) {}

  std::vector<Description> Describe() const override;
  void Collect(std::vector<Family>& families) const override;

 private:
  const Options options;
  const std::function<double()> read;
};

inline constexpr errors::Named ErrAlreadyRegistered{"duplicate metrics collector registration attempted"};

/// The metrics that are exposed together. Safe to use from any thread.
///
///   prom::CounterVec& requests = registry.AddVec<prom::Counter>({.Name = "requests_total", .Help = "..."}, {"code"});
///   requests.With({"200"}).Inc();
///
/// What the `Add` functions make lives as long as the registry. They throw where `Register` would fail.
class Registry {
 public:
  /// The process-wide registry, which starts with the metrics of the process itself. Services take a `Registry&`, so
  /// that each test can have one of its own.
  static Registry& Default();

  Registry();
  Registry(const Registry&) = delete;
  Registry& operator=(const Registry&) = delete;
  ~Registry() = default;

  /// A handle on this registry: the names of what is registered through it get the prefix.
  Registry WithPrefix(std::string_view added) const;

  template <class Metric>
  Metric& Add(Options options) {
    return AddVec<Metric>(std::move(options), {}).With({});
  }

  template <class Metric>
  Vec<Metric>& AddVec(Options options, std::vector<std::string> labelNames) {
    const auto vec = std::make_shared<Vec<Metric>>(std::move(options), std::move(labelNames));
    MUST(Register(vec));
    return *vec;
  }

  /// `read` is called from any thread until the gauge is unregistered. It must not use this registry.
  const CallbackGauge& AddCallbackGauge(Options options, std::function<double()> read) {
    const auto gauge = std::make_shared<CallbackGauge>(std::move(options), std::move(read));
    MUST(Register(gauge));
    return *gauge;
  }

  /// Refuses malformed names, a family that is there already with the same constant labels, and one that contradicts
  /// another of its name.
  Result<> Register(std::shared_ptr<const Collector> collector);

  /// When it returns, the collector is not being read and won't be again.
  void Unregister(const Collector& collector);

  /// The families that have series, by name; their series by labels.
  std::vector<Family> Gather() const;

 private:
  struct Shared;

  Registry(std::shared_ptr<Shared> shared, std::string prefix);

  const std::shared_ptr<Shared> shared;
  const std::string prefix;
};

}  // namespace lumeris::prom
