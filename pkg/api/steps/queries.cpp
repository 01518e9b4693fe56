/*
 * Picks the HTTP status for a set of query answers and streams them as JSON.
 */
#include "pkg/api/steps/queries.h"

#include <algorithm>

#include "pkg/services/featuremgmt/toggles.h"

namespace lumeris::api {

response::Response QueryDataAnswer(const featuremgmt::FeatureToggles& features, backend::QueryDataResponse answer) {
  int status = http::StatusOK;
  // One failed entry is enough to give 207 with the feature flag, or 400 without it; an empty set
  // stays 200.
  if (std::ranges::any_of(answer.Responses, [](const auto& entry) { return entry.second.Error.has_value(); })) {
    status = features.IsEnabled(featuremgmt::FlagDatasourceQueryMultiStatus) ? http::StatusMultiStatus
                                                                             : http::StatusBadRequest;
  }
  return response::JSONStreaming(status, std::move(answer));
}

}  // namespace lumeris::api
