/*
 * Reduces label names to the characters allowed in them, and creates counters whose series exist
 * before anything is counted. NewCounterStartingAtZero is NewCounterVecStartingAtZero without
 * labels; neither registers the counter, which is left to the caller.
 */
#include "pkg/infra/metrics/metricutil/metricutil.h"

#include "base/text/ascii.h"

namespace lumeris::metricutil {

Result<std::string> SanitizeLabelName(std::string_view name) {
  if (name.empty()) {
    return errors::New("label name cannot be empty");
  }
  std::string kept;
  for (size_t i = 0; i < name.size(); ++i) {
    if (name[i] == ' ' || name[i] == '_') {
      kept += '_';
    } else if (text::IsAsciiLetter(name[i]) || (i > 0 && text::IsAsciiDigit(name[i]))) {
      kept += name[i];
    }
  }
  if (kept.empty()) {
    return errors::Format("label name only contains invalid chars: %q", name);
  }
  return kept;
}

std::shared_ptr<prom::CounterVec> NewCounterStartingAtZero(prom::Options options) {
  return NewCounterVecStartingAtZero(std::move(options), {}, {});
}

std::shared_ptr<prom::CounterVec> NewCounterVecStartingAtZero(
    prom::Options options, const std::vector<std::string>& labelNames,
    const std::map<std::string, std::vector<std::string>>& labelValues) {
  auto counters = std::make_shared<prom::CounterVec>(std::move(options), labelNames);

  // Starts with one empty combination, so that without labels the loop is skipped and a single
  // series is still made.
  std::vector<std::vector<std::string_view>> combinations(1);
  for (const std::string& name : labelNames) {
    const auto values = labelValues.find(name);
    // One label without listed values leaves every combination incomplete, so no series is
    // created.
    if (values == labelValues.end()) {
      return counters;
    }
    // Each round extends every combination by every value: 2 after `a`, then 2 × 3 = 6 after `b`.
    // An empty list leaves none.
    for (const std::vector<std::string_view>& begun : std::exchange(combinations, {})) {
      for (const std::string& value : values->second) {
        combinations.emplace_back(begun).push_back(value);
      }
    }
  }
  for (const std::vector<std::string_view>& combination : combinations) {
    counters->WithList(combination);
  }
  return counters;
}

}  // namespace lumeris::metricutil
