#pragma once

#include "pkg/api/response/response.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::featuremgmt {
class FeatureToggles;
}

namespace lumeris::api {

/// The answers of data sources. Once one of them is a failure the status tells, and the others are there all the same.
response::Response QueryDataAnswer(const featuremgmt::FeatureToggles& features, backend::QueryDataResponse answer);

}  // namespace lumeris::api
