/*
 * Takes in observations and reads them out as a Series. Counters and the counts of a histogram are
 * atomics that need no lock, while a mutex guards the exemplars and another the whole Summary. A
 * histogram counts each observation in one bucket and adds the buckets up only in Read. A Summary
 * with objectives also feeds its Window, whose sketches overlap in time so that old observations
 * drop out step by step.
 */
#include "base/prom/metrics.h"

#include <algorithm>
#include <cmath>

#include "base/errors/error.h"
#include "base/prom/rank_sketch.h"
#include "base/tasks/clock.h"
#include "base/time/time.h"

namespace lumeris::prom {
namespace {

std::vector<double> BoundsOf(const Options& options) {
  std::vector<double> bounds = options.Buckets;
  if (bounds.empty()) {
    bounds = {0.005, 0.01, 0.025, 0.05, 0.1, 0.25, 0.5, 1, 2.5, 5, 10};
  }
  // Finds equal neighbours too, so a bound given twice also fails.
  if (std::ranges::adjacent_find(bounds, std::greater_equal()) != bounds.end()) {
    errors::Fail("the buckets of %s are not in ascending order", options.FullName());
  }
  // With an infinite bound at the end, each value has a bucket: {1, 5} becomes {1, 5, infinity}.
  if (bounds.back() != INFINITY) {
    bounds.push_back(INFINITY);
  }
  return bounds;
}

}  // namespace

std::string Options::FullName() const {
  return (Namespace.empty() ? "" : Namespace + "_") + (Subsystem.empty() ? "" : Subsystem + "_") + Name;
}

std::vector<double> ExponentialBuckets(double start, double factor, int count) {
  std::vector<double> bounds;
  // A start of 1, a factor of 2 and a count of 4 give 1, 2, 4, 8. A count of 0 or less gives none.
  for (double bound = start; std::ssize(bounds) < count; bound *= factor) {
    bounds.push_back(bound);
  }
  return bounds;
}

void Counter::Add(double amount) {
  if (amount < 0) {
    errors::Fail("counter cannot decrease in value");
  }
  added.fetch_add(amount, std::memory_order_relaxed);
}

Histogram::Histogram(const Options& options) : bounds(BoundsOf(options)), counts(bounds.size()) {}

size_t Histogram::BucketOf(double value) const {
  // Bounds are inclusive: with {1, 5, infinity}, 1 goes to bucket 0, 1.5 to 1 and 7 to 2. NaN
  // compares false with every bound and would land in the first, so it is sent to the last.
  return std::isnan(value) ? bounds.size() - 1 : std::ranges::lower_bound(bounds, value) - bounds.begin();
}

void Histogram::Observe(double value) {
  counts[BucketOf(value)].fetch_add(1, std::memory_order_relaxed);
  sum.fetch_add(value, std::memory_order_relaxed);
}

void Histogram::ObserveWithExemplar(double value, Labels labels) {
  Observe(value);
  const double now = static_cast<double>(tasks::Clock::System().Now().UnixMilli()) / 1000;
  const std::lock_guard lock(exemplarMutex);
  // Makes room at the first exemplar and changes nothing later.
  exemplars.resize(bounds.size());
  exemplars[BucketOf(value)] = Exemplar{std::move(labels), value, now};
}

Series Histogram::Read() const {
  Series series{.Sum = sum.load()};
  const std::lock_guard lock(exemplarMutex);
  for (size_t i = 0; i < bounds.size(); ++i) {
    // Counts of 2, 3 and 1 read as 2, 5 and 6. The total comes from the same loads, so it equals
    // the last bucket even while others observe.
    series.Count += counts[i].load();
    series.Buckets.push_back({bounds[i], series.Count, exemplars.empty() ? std::nullopt : exemplars[i]});
  }
  return series;
}

/// Sketches begun one step apart. Each sees every observation; the oldest gives the quantiles until it is too old.
class Summary::Window {
 public:
  // Needs at least one objective, which Summary sees to. One sketch answers all ranks, so it is
  // made for the smallest error.
  explicit Window(const Options& options)
      : objectives(options.Objectives),
        clock(options.Clock != nullptr ? *options.Clock : tasks::Clock::System()),
        blank(std::ranges::min(objectives, {}, &Objective::Error).Error),
        sketches(Steps, blank),
        nextStep(clock.Monotonic() + Step) {
    std::ranges::sort(objectives, {}, &Objective::Rank);
  }

  void Add(double value) {
    Age();
    for (RankSketch& sketch : sketches) {
      sketch.Add(value);
    }
  }

  std::vector<Quantile> Quantiles() {
    Age();
    std::vector<Quantile> quantiles;
    for (const Objective& objective : objectives) {
      quantiles.push_back({objective.Rank, sketches[oldest].ValueAt(objective.Rank)});
    }
    return quantiles;
  }

 private:
  static constexpr size_t Steps = 5;
  static constexpr Duration Step = 2min;

  void Age() {
    // Catches up on all steps since the last call. A sketch blanked at minute 2 becomes the oldest
    // at minute 10, when it covers eight minutes, and is blanked again at minute 12.
    for (const Instant now = clock.Monotonic(); nextStep <= now; nextStep += Step) {
      sketches[oldest] = blank;
      oldest = (oldest + 1) % Steps;
    }
  }

  // Initialized in this order: `blank` needs the objectives, `sketches` needs `blank`, and
  // `nextStep` needs the clock.
  std::vector<Objective> objectives;
  const tasks::Clock& clock;
  const RankSketch blank;
  std::vector<RankSketch> sketches;
  size_t oldest = 0;
  Instant nextStep;
};

Summary::Summary(const Options& options)
    : window(options.Objectives.empty() ? nullptr : std::make_unique<Window>(options)) {}

// Defined here because deleting the Window needs its complete type.
Summary::~Summary() = default;

void Summary::Observe(double value) {
  const std::lock_guard lock(mutex);
  ++count;
  sum += value;
  // A NaN has no rank among the values, so only count and sum take it.
  if (window && !std::isnan(value)) {
    window->Add(value);
  }
}

Series Summary::Read() const {
  // Reading changes the window too, since Quantiles blanks sketches that are too old.
  const std::lock_guard lock(mutex);
  return {.Count = count, .Sum = sum, .Quantiles = window ? window->Quantiles() : std::vector<Quantile>()};
}

}  // namespace lumeris::prom
