#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace lumeris::data {
struct Frame;
}

/// What a Prometheus server takes when others write to it.
namespace lumeris::remotewrite {

struct Label {
  std::string Name;
  std::string Value;

  friend bool operator==(const Label&, const Label&) = default;
};

struct Sample {
  double Value = 0;
  int64_t Timestamp = 0;  ///< Milliseconds since 1970.
};

struct TimeSeries {
  std::vector<Label> Labels;  ///< The last is the metric's name, "__name__".
  std::vector<Sample> Samples;
};

/// Each numeric column is a metric, called by the names of its frame and its own. Its labels are those of the column,
/// or in each row those that a first column "labels" holds as text ("host=a, zone=x"). What has no time, no usable name
/// or no value of 64 bits is left out, and so are further series once their labels take 64 MiB.
std::vector<TimeSeries> TimeSeriesFromFramesLabelsColumn(std::span<const std::shared_ptr<const data::Frame>> frames);

/// The body of a request that writes the series.
std::string TimeSeriesToBytes(std::span<const TimeSeries> series);

}  // namespace lumeris::remotewrite
