#pragma once

#include <string>
#include <string_view>

#include "plugin-sdk/data/labels.h"

/// Names of series that speak like Prometheus. Saved dashboards find series by them.
namespace lumeris::converter {

/// `{instance="a:1", job="api"}`, without the label `except`.
std::string LabelsText(const data::Labels& labels, std::string_view except = {});

/// The format with a label's value in place of each "{{label}}", and nothing in place of those that are missing.
std::string FillInLegend(std::string_view format, const data::Labels& labels);

}  // namespace lumeris::converter
