#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "pkg/api/response/response.h"

namespace lumeris::ngalert::metrics {

struct API;

/// A handler that calls `handler` and writes its answer, and measures how long both took.
std::function<void(lumeris::models::ReqContext&)> Instrument(
    std::string_view method, std::string_view path,
    std::function<response::Response(lumeris::models::ReqContext&)> handler, API& metrics);

/// A route's path as the value of a label: "api_v1_rules_namespace" for "/api/v1/rules/{Namespace}".
std::string MakeLabelValue(std::string_view path);

}  // namespace lumeris::ngalert::metrics
