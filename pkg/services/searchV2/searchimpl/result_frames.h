#pragma once

#include "plugin-sdk/data/frame.h"

namespace lumeris::searchV2 {

struct DashboardQuery;
class OrgIndex;
class ResourceFilter;

/// The answer to a query: "Query results" with a row for each hit of the page, then a frame for each facet. Links begin
/// with `appSubURL`.
data::Frames DoSearchQuery(const OrgIndex& index, const ResourceFilter& filter, const DashboardQuery& query,
                           std::string_view appSubURL);

}  // namespace lumeris::searchV2
