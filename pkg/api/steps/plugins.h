#pragma once

#include "pkg/api/response/response.h"

namespace lumeris::backend {
struct CheckHealthResult;
}

/// What handlers answer after a call to a plug-in's back end.
namespace lumeris::api {

response::NormalResponse TranslatePluginRequestErrorToAPIError(const Error& error);

/// 200 for good health; anything else has `statusWhenUnwell`, and the same body.
response::NormalResponse HealthResponse(const backend::CheckHealthResult& result, int statusWhenUnwell);

}  // namespace lumeris::api
