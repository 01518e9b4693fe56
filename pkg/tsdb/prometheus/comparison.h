#pragma once

#include "base/json/value.h"
#include "pkg/infra/log/log.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::prometheus {

/// A request for the log: its secrets and the values of its headers are masked.
json::Value MaskedRequest(const backend::QueryDataRequest& request);

/// Logs whether two answers to one request are the same. If they aren't, prints on standard output what the second
/// would change in the first, which is given as JSON.
void ReportDiff(const log::Logger& logger, const std::string& buffered, const backend::QueryDataResponse& streaming);

}  // namespace lumeris::prometheus
