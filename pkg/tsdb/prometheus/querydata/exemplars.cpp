/*
 * Thins out exemplars so that a panel can draw them. ProcessExemplars feeds the frames of
 * exemplars to an ExemplarSampler, which sorts the rows into buckets of one step and keeps a
 * running mean and deviation over all of them. Sampling may start only after the last frame is in,
 * because the deviation decides what counts as far below. The selected rows then become the
 * columns of one new frame. Until that is built, they point into the frames of the response, which
 * must stay alive.
 */
#include "pkg/tsdb/prometheus/querydata/exemplars.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace lumeris::querydata {
namespace {

using prometheus::models::AlignTimeRange;

/// The columns of a frame of exemplars: "Time", "Value" with the labels of the series, then the exemplars' own labels.
constexpr size_t FirstLabelField = 2;

// One row of a frame that it neither owns nor keeps alive.
struct Exemplar {
  const data::Frame* Series;
  int64_t Row;
  double Value;
  Time Timestamp;

  // The exemplar's own label wins over one of the same name on the series. A name found in neither
  // gives an empty cell. The columns from FirstLabelField on must hold strings.
  std::string Label(std::string_view name) const {
    for (size_t field = FirstLabelField; field < Series->Fields.size(); ++field) {
      if (Series->Fields[field]->Name == name) {
        return *Series->Fields[field]->Find<std::string>(Row);
      }
    }
    return std::string(Series->Fields[1]->LabelsOrEmpty().Get(name));
  }
};

class ExemplarSampler {
 public:
  explicit ExemplarSampler(Duration step) : step(step) {}

  /// The frame must outlive the sampler.
  void Update(const data::Frame& series) {
    // Leaves before the labels are collected, so a frame without rows adds no empty columns to the
    // output.
    if (series.Rows() == 0) {
      return;
    }
    for (const auto& [name, value] : series.Fields[1]->LabelsOrEmpty()) {
      labelNames.insert(name);
    }
    for (size_t field = FirstLabelField; field < series.Fields.size(); ++field) {
      labelNames.insert(series.Fields[field]->Name);
    }
    const std::span<const Time> times = std::as_const(*series.Fields[0]).Cells<Time>();
    const std::span<const double> values = std::as_const(*series.Fields[1]).Cells<double>();
    for (size_t row = 0; row < times.size(); ++row) {
      Add({&series, static_cast<int64_t>(row), values[row], times[row]});
    }
  }

  /// By time, and those of one time by value, the greatest first.
  std::vector<Exemplar> GetSampledExemplars() {
    // Zero if there are fewer than two values or all are equal. If a NaN is among the values it is
    // NaN, every comparison with it fails, and each bucket keeps only its first exemplar.
    const double threshold = 2 * StandardDeviation();
    std::vector<Exemplar> sampled;
    for (auto& [start, bucket] : buckets) {
      // NaN comes last: a comparison in which it equals everything is no order.
      std::ranges::stable_sort(bucket, [](const Exemplar& left, const Exemplar& right) {
        return left.Value > right.Value || (std::isnan(right.Value) && !std::isnan(left.Value));
      });
      sampled.push_back(bucket.front());
      for (const Exemplar& exemplar : bucket) {
        // Measures from the exemplar kept last, not from the greatest. With a threshold of 3, the
        // values 10, 8, 6 and 2 leave 10, 6 and 2.
        if (threshold != 0 && sampled.back().Value - exemplar.Value > threshold) {
          sampled.push_back(exemplar);
        }
      }
    }
    // Must be stable, or exemplars of one time would lose their order by value.
    std::ranges::stable_sort(sampled, {}, &Exemplar::Timestamp);
    return sampled;
  }

  const std::set<std::string>& GetLabelNames() const { return labelNames; }

 private:
  // Welford's method: one pass, without a second look at the values. For 1 and 3 the mean goes
  // from 1 to 2, and squares grows by 2 * (3 - 2) = 2. The second factor needs the mean already
  // updated.
  void Add(const Exemplar& exemplar) {
    ++count;
    const double distance = exemplar.Value - mean;
    mean += distance / count;
    squares += distance * (exemplar.Value - mean);
    buckets[AlignTimeRange(exemplar.Timestamp, step, 0)].push_back(exemplar);
  }

  /// Of all values, whatever their series and bucket.
  double StandardDeviation() const { return count >= 2 ? std::sqrt(squares / (count - 1)) : 0; }

  const Duration step;
  std::map<Time, std::vector<Exemplar>> buckets;
  // A set, so each label gets one column and the columns are in alphabetical order.
  std::set<std::string> labelNames;
  double count = 0;
  double mean = 0;
  double squares = 0;  // Of the distances from the mean, summed up.
};

}  // namespace

backend::DataResponse ProcessExemplars(const prometheus::models::Query& query, backend::DataResponse response) {
  if (!response.Frames) {
    return response;
  }
  // Cuts the step to whole milliseconds: 1.5 ms become 1 ms.
  ExemplarSampler sampler(query.Step / 1ms * 1ms);
  data::Frames frames;
  data::FramePtr last;
  for (const data::FramePtr& frame : *response.Frames) {
    if (prometheus::models::ResultTypeFromFrame(*frame) == "exemplar") {
      sampler.Update(*frame);
      last = frame;
    } else {
      frames.push_back(frame);
    }
  }
  const std::vector<Exemplar> sampled = sampler.GetSampledExemplars();
  // Without a single exemplar the response goes back untouched, empty frames included.
  if (sampled.empty()) {
    return response;
  }

  const auto column = [&]<class Cell>(std::string name, Cell cellOf) {
    std::vector<std::invoke_result_t<Cell, const Exemplar&>> cells;
    cells.reserve(sampled.size());
    std::ranges::transform(sampled, std::back_inserter(cells), cellOf);
    return data::NewField(std::move(name), {}, std::move(cells));
  };
  const data::FramePtr output =
      data::NewFrame("exemplar", {column("Time", [](const Exemplar& exemplar) { return exemplar.Timestamp; }),
                                  column("Value", [](const Exemplar& exemplar) { return exemplar.Value; })});
  for (const std::string& name : sampler.GetLabelNames()) {
    output->Fields.push_back(column(name, [&](const Exemplar& exemplar) { return exemplar.Label(name); }));
  }
  // Meta and RefID come from the last frame of exemplars, even if it has no rows.
  output->Meta = last->Meta;
  output->RefID = last->RefID;
  frames.push_back(output);
  return {.Frames = std::move(frames), .Error = std::move(response.Error)};
}

}  // namespace lumeris::querydata
