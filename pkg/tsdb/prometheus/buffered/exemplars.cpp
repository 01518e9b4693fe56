/*
 * Thins out the exemplars of a query and lays the rest out as a table with one row each. All
 * events are first gathered with the label names they use, then split by step, and each step's
 * bucket is sampled on its own. The yardstick for sampling is the standard deviation over all
 * events, so it has to be computed before the first bucket is sampled. The events only point into
 * the caller's series, which must therefore outlive them.
 */
#include "pkg/tsdb/prometheus/buffered/exemplars.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "base/text/numbers.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::buffered {
namespace {

struct ExemplarEvent {
  const Exemplar* Own;
  const data::Labels* SeriesLabels;

  std::string Label(const std::string& name) const {
    // The exemplar's own label hides one of the same name on its series.
    const data::Labels& labels = Own->Labels.contains(name) ? Own->Labels : *SeriesLabels;
    return std::string(labels.Get(name));
  }
};

/// NaN for fewer than two.
double StandardDeviation(const std::vector<ExemplarEvent>& events) {
  const auto count = static_cast<double>(events.size());
  double sum = 0;
  for (const ExemplarEvent& event : events) {
    sum += event.Own->Value;
  }
  double squares = 0;
  for (const ExemplarEvent& event : events) {
    squares += std::pow(event.Own->Value - sum / count, 2);
  }
  // This is the sample deviation, divided by one less than the count: values 1 and 3 have the mean
  // 2 and squares of 2 in total, so the result is the root of 2 / 1, about 1.41.
  return std::sqrt(squares / (count - 1));
}

void Sample(const std::vector<ExemplarEvent>& bucket, double deviation, std::vector<ExemplarEvent>& sampled) {
  if (bucket.size() == 1) {
    sampled.push_back(bucket.front());
    return;
  }
  std::vector<double> values;
  for (const ExemplarEvent& event : bucket) {
    values.push_back(event.Own->Value);
  }
  // NaN comes last: a comparison in which it equals everything is no order.
  std::ranges::sort(values,
                    [](double left, double right) { return left > right || (std::isnan(right) && !std::isnan(left)); });
  const auto take = [&](double value) {
    // Events that share the value are taken together. NaN equals nothing, not even itself, so
    // taking it adds no event.
    std::ranges::copy_if(bucket, std::back_inserter(sampled),
                         [&](const ExemplarEvent& event) { return event.Own->Value == value; });
    return value;
  };
  double last = take(values.front());
  for (const double value : values) {
    // Each value is measured against the last one taken, not its neighbour: with deviation 1, the
    // values 10, 9, 8, 7 yield 10 and 8. With deviation 0 the test would hold for equal values and
    // take them again. A NaN deviation fails the comparison, which leaves only the greatest.
    if (deviation != 0 && last - value >= 2 * deviation) {
      last = take(value);
    }
  }
}

}  // namespace

data::FramePtr ExemplarsToDataFrame(const prometheus::models::Query& query, const std::vector<ExemplarSeries>& series) {
  std::set<std::string> labelNames;
  std::vector<ExemplarEvent> events;
  const auto addNames = [&](const data::Labels& labels) {
    for (const auto& [name, value] : labels) {
      // Names are gathered before sampling, so a label gets its column even if no sampled exemplar
      // has it.
      labelNames.insert(name);
    }
  };
  for (const ExemplarSeries& one : series) {
    addNames(one.Labels);
    for (const Exemplar& exemplar : one.Exemplars) {
      addNames(exemplar.Labels);
      events.push_back({&exemplar, &one.Labels});
    }
  }

  const double step = std::chrono::duration<double>(query.Step).count();
  std::map<std::string, std::vector<ExemplarEvent>> buckets;
  for (const ExemplarEvent& event : events) {
    const auto seconds = static_cast<double>(event.Own->Timestamp.Unix());
    // The key is the start of the step as text: with a step of 15 s, second 1700000012 falls into
    // "1700000010".
    buckets[text::FormatFixed(std::floor(seconds / step) * step, 0)].push_back(event);
  }
  const double deviation = StandardDeviation(events);
  std::vector<ExemplarEvent> sampled;
  for (const auto& [start, bucket] : buckets) {
    Sample(bucket, deviation, sampled);
  }
  // The map orders its keys as text and Sample goes by value, so the order in time has to be
  // restored here.
  std::ranges::stable_sort(sampled, {}, [](const ExemplarEvent& event) { return event.Own->Timestamp; });

  const auto column = [&]<class Cell>(std::string name, Cell cellOf) {
    std::vector<std::invoke_result_t<Cell, const ExemplarEvent&>> cells;
    cells.reserve(sampled.size());
    std::ranges::transform(sampled, std::back_inserter(cells), cellOf);
    return data::NewField(std::move(name), {}, std::move(cells));
  };
  data::FramePtr frame =
      data::NewFrame("exemplar", {column("Time", [](const ExemplarEvent& event) { return event.Own->Timestamp; }),
                                  column("Value", [](const ExemplarEvent& event) { return event.Own->Value; })});
  for (const std::string& name : labelNames) {
    frame->Fields.push_back(column(name, [&](const ExemplarEvent& event) { return event.Label(name); }));
  }
  frame->EnsureMeta().Custom = json::Value::Object({{"resultType", "exemplar"}});
  return frame;
}

}  // namespace lumeris::buffered
