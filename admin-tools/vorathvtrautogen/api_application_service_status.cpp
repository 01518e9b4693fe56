/*
 * Posts the versions and session behaviour of one application service to the server, as a JSON
 * body under the service's id.
 */
#include "admin-tools/vorathvtrautogen/api_application_service_status.h"

namespace lumeris::vorathvtrautogen {

// The two versions are written even when empty or 0, but unset session fields are dropped: a
// default record becomes {"displayVersion":"","internalVersion":0}.
DESCRIBE(ApplicationServiceUpdatedStatus, FIELD(DisplayVersion, .json = "displayVersion"),
         FIELD(InternalVersion, .json = "internalVersion"), FIELD(IdleTimeout, .json = "idleTimeout,omitempty"),
         FIELD(AutoRefreshWithoutTimeout, .json = "autoRefreshWithoutTimeout,omitempty"));

Result<http::Response> ApplicationServiceStatusApiService::UpdateStatusOfApplicationService(
    const Context& ctx, std::string_view id,
    const ApplicationServiceUpdatedStatus& applicationServiceUpdatedStatus) const {
  return client.Call(ctx, {"POST", "/app/v1/application-services/{id}/update-status"},
                     {.Path = {id}, .Body = applicationServiceUpdatedStatus});
}

}  // namespace lumeris::vorathvtrautogen
