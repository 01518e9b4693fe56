#pragma once

#include <memory>
#include <string_view>

#include "pkg/api/response/response.h"
#include "pkg/services/ngalert/definitions/backend.h"

namespace lumeris::datasources {
class CacheService;
struct DataSource;
using DataSourcePtr = std::shared_ptr<const DataSource>;
}  // namespace lumeris::datasources

// What several routes of alerting answer, and how they find the data source in their path.
namespace lumeris::ngalert::api {

inline constexpr errors::Named ErrUserNotAuthorized{"user is not authorized"};
inline constexpr errors::Named ErrTouchesProvisioned{"request affects resources created via provisioning API"};
inline constexpr errors::Named ErrWrongDatasourceType{"unexpected datasource type"};

/// 202 with {"message": ...}.
response::NormalResponse Accepted(std::string_view message);

/// The error's text is the message, after `prefix` and ": " if there is one.
response::NormalResponse ErrResp(int status, const Error& error, std::string_view prefix = {});

/// The error's text is the message. The status is that of the first pair whose error it is, or else 500.
response::NormalResponse Failed(const Error& error, std::initializer_list<std::pair<Error, int>> statuses = {});

/// 404 for a data source that doesn't exist, 400 for `ErrWrongDatasourceType`, 401 for `ErrUserNotAuthorized`, else
/// 500.
response::NormalResponse ErrorToResponse(const Error& error);

/// `payload` names what the payload is for.
Error BackendTypeDoesNotMatchPayloadTypeError(definitions::Backend backend, std::string_view payload);

/// The data source that the route's ":DatasourceUID" names. Fails like `datasources::CacheService`, and with
/// `ErrWrongDatasourceType` if its type isn't one of the back end's.
Result<datasources::DataSourcePtr> GetDatasourceByUID(const lumeris::models::ReqContext& c,
                                                      datasources::CacheService& cache, definitions::Backend expected);

}  // namespace lumeris::ngalert::api
