/*
 * Flattens a family into the samples of an exposition and checks the names of metrics and labels.
 * A counter or gauge gives one sample for each series; the other types give their quantiles,
 * buckets, sum and count, in this order.
 */
#include "base/prom/family.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/numbers.h"

namespace lumeris::prom {
namespace {

// A name must not be empty or start with a digit. The two callers differ only in the colon, which
// metric names may hold and label names may not.
bool IsName(std::string_view name, std::string_view punctuation) {
  return !name.empty() && !text::IsAsciiDigit(name.front()) && std::ranges::all_of(name, [&](char letter) {
    return text::IsAsciiAlphanumeric(letter) || punctuation.contains(letter);
  });
}

}  // namespace

std::vector<Sample> Samples(const Family& family) {
  std::vector<Sample> samples;
  for (const Series& series : family.Series) {
    // The reference holds only until the next call, which may move the samples.
    const auto add = [&](const char* suffix, double value) -> Sample& {
      return samples.emplace_back(Sample{family.Name + suffix, {series.Labels.begin(), series.Labels.end()}, value});
    };
    if (family.Type == Type::Counter || family.Type == Type::Gauge) {
      add("", series.Value);
      continue;
    }
    // A list that is empty adds nothing, so histograms and summaries share this path.
    for (const Quantile& quantile : series.Quantiles) {
      add("", quantile.Value)
          .Labels.emplace_back("quantile", text::FormatFloat(quantile.Rank, text::FloatLayout::General));
    }
    for (const Bucket& bucket : series.Buckets) {
      Sample& sample = add("_bucket", static_cast<double>(bucket.CumulativeCount));
      sample.Labels.emplace_back("le", text::FormatFloat(bucket.UpperBound, text::FloatLayout::General));
      sample.Exemplar = bucket.Exemplar;
    }
    add("_sum", series.Sum);
    add("_count", static_cast<double>(series.Count));
  }
  return samples;
}

bool IsMetricName(std::string_view name) {
  return IsName(name, "_:");
}

bool IsLabelName(std::string_view name) {
  return IsName(name, "_");
}

}  // namespace lumeris::prom
