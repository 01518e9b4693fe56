#pragma once

#include "base/prom/registry.h"

namespace lumeris::metricutil {

/// Turns free text, such as a data source's name, into a label value of ASCII letters, digits and "_".
Result<std::string> SanitizeLabelName(std::string_view name);

/// A counter without labels that is exported at 0 before anything has happened. It is not registered yet.
std::shared_ptr<prom::CounterVec> NewCounterStartingAtZero(prom::Options options);

/// An unregistered counter, at 0 for every combination of the listed label values. A label without values leaves none.
std::shared_ptr<prom::CounterVec> NewCounterVecStartingAtZero(
    prom::Options options, const std::vector<std::string>& labelNames,
    const std::map<std::string, std::vector<std::string>>& labelValues);

}  // namespace lumeris::metricutil
