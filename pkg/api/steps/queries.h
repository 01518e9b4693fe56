#pragma once

#include "pkg/api/response/response.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::featuremgmt {
class FeatureToggles;
}

namespace lumeris::api {

/// The answers of data sources. If one is a failure the status says so, and the body has the others all the same.
response::Response QueryDataAnswer(const featuremgmt::FeatureToggles& features, backend::QueryDataResponse answer);

}  // namespace lumeris::api
