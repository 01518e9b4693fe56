#pragma once

// Metrics as they are gathered: plain data, for the exposition formats and the bridges.

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace lumeris::prom {

enum class Type { Counter, Gauge, Histogram, Summary };

using Labels = std::map<std::string, std::string>;

/// One observation that stands for a bucket, usually labelled with its trace.
struct Exemplar {
  prom::Labels Labels;
  double Value = 0;
  double UnixSeconds = 0;
};

struct Bucket {
  double UpperBound = 0;
  uint64_t CumulativeCount = 0;
  std::optional<prom::Exemplar> Exemplar;
};

struct Quantile {
  double Rank = 0;
  double Value = 0;  ///< NaN when nothing was observed lately.
};

struct Series {
  prom::Labels Labels;
  double Value = 0;  ///< Of a counter or gauge.

  // Of a histogram or summary.
  uint64_t Count = 0;
  double Sum = 0;
  std::vector<Bucket> Buckets;  ///< Ascending, the infinite one last.
  std::vector<Quantile> Quantiles;
};

struct Family {
  std::string Name;
  std::string Help;
  prom::Type Type = prom::Type::Gauge;
  std::vector<prom::Series> Series;
};

/// One line of an exposition.
struct Sample {
  std::string Name;  ///< The family's, perhaps with "_bucket", "_sum" or "_count".
  std::vector<std::pair<std::string, std::string>> Labels;  ///< The series', then "le" or "quantile".
  double Value = 0;
  std::optional<prom::Exemplar> Exemplar;
};

std::vector<Sample> Samples(const Family& family);

bool IsMetricName(std::string_view name);
bool IsLabelName(std::string_view name);

}  // namespace lumeris::prom
