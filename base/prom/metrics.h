#pragma once

// The four kinds of metrics. Each is safe to update from any thread. See registry.h for how they are made.

#include <atomic>
#include <memory>
#include <mutex>

#include "base/prom/family.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::prom {

/// A quantile that a summary reports, and by how much its rank may be off.
struct Objective {
  double Rank = 0;
  double Error = 0;
};

struct Options {
  std::string Namespace;
  std::string Subsystem;
  std::string Name;
  std::string Help;
  Labels ConstLabels;
  std::vector<double> Buckets;        ///< Of a histogram: ascending upper bounds. None: 5 ms to 10 s.
  std::vector<Objective> Objectives;  ///< Of a summary. None: it reports only count and sum.
  tasks::Clock* Clock = nullptr;      ///< Ages a summary's observations. Null: the system's.

  /// Namespace, subsystem and name, as far as they are given, joined by "_".
  std::string FullName() const;
};

/// `count` bounds, the first `start` and each further one `factor` times the one before.
std::vector<double> ExponentialBuckets(double start, double factor, int count);

class Counter {
 public:
  static constexpr Type Kind = Type::Counter;

  explicit Counter(const Options&) {}

  void Inc() { whole.fetch_add(1, std::memory_order_relaxed); }

  /// `amount` must not be negative.
  void Add(double amount);

  double Value() const { return static_cast<double>(whole.load()) + added.load(); }
  Series Read() const { return {.Value = Value()}; }

 private:
  std::atomic<uint64_t> whole = 0;
  std::atomic<double> added = 0;
};

class Gauge {
 public:
  static constexpr Type Kind = Type::Gauge;

  explicit Gauge(const Options&) {}

  void Set(double to) { value.store(to, std::memory_order_relaxed); }
  void Add(double amount) { value.fetch_add(amount, std::memory_order_relaxed); }
  void Inc() { Add(1); }
  void Dec() { Add(-1); }

  double Value() const { return value.load(); }
  Series Read() const { return {.Value = Value()}; }

 private:
  std::atomic<double> value = 0;
};

class Histogram {
 public:
  static constexpr Type Kind = Type::Histogram;

  explicit Histogram(const Options& options);

  void Observe(double value);

  /// Also keeps this observation as the exemplar of its bucket.
  void ObserveWithExemplar(double value, Labels labels);

  Series Read() const;

 private:
  size_t BucketOf(double value) const;

  const std::vector<double> bounds;
  std::vector<std::atomic<uint64_t>> counts;
  std::atomic<double> sum = 0;

  mutable std::mutex exemplarMutex;
  std::vector<std::optional<Exemplar>> exemplars;  // Empty until there is one.
};

/// Count and sum of all observations, and quantiles of those of the last eight to ten minutes.
class Summary {
 public:
  static constexpr Type Kind = Type::Summary;

  explicit Summary(const Options& options);
  ~Summary();

  void Observe(double value);

  Series Read() const;

 private:
  class Window;

  mutable std::mutex mutex;
  uint64_t count = 0;
  double sum = 0;
  std::unique_ptr<Window> window;
};

}  // namespace lumeris::prom
