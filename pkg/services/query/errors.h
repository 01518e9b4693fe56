/*
 * Defines the ways in which a query request can be malformed, as compile-time constants. Each
 * joins the bad-request status to an id that programs can compare and a message that may be shown
 * to people.
 */
#pragma once

#include "pkg/util/errutil/errutil.h"

namespace lumeris::query {

// What is wrong with a request, in words for API clients.
inline constexpr auto ErrNoQueriesFound =
    errutil::NewBase(errutil::StatusBadRequest, "query.noQueries", errutil::WithPublicMessage("No queries found"));
inline constexpr auto ErrInvalidDatasourceID =
    errutil::NewBase(errutil::StatusBadRequest, "query.invalidDatasourceId",
                     errutil::WithPublicMessage("Query does not contain a valid data source identifier"));
inline constexpr auto ErrMultipleDatasources =
    errutil::NewBase(errutil::StatusBadRequest, "query.differentDatasources",
                     errutil::WithPublicMessage("All queries must use the same datasource"));

}  // namespace lumeris::query
