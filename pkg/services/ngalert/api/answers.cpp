/*
 * Builds the answers shared by the API handlers and looks up data sources for them. The response
 * builders turn an error into a status by checking which known error it wraps, so errors must be
 * wrapped with %w on the way here to keep their status. GetDatasourceByUID does so when the type
 * does not fit the expected backend, and ErrorToResponse maps that case to 400.
 */
#include "pkg/services/ngalert/api/answers.h"

#include <algorithm>

#include "pkg/api/request/request.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"

namespace lumeris::ngalert::api {
namespace {

using definitions::Backend;

// `Accepted` is what a data source's type is compared with, exactly and with case; `Shown` is only
// the wording for the error message.
struct DataSourceTypes {
  std::vector<std::string_view> Accepted;
  std::string_view Shown;
};

DataSourceTypes TypesOf(Backend backend) {
  switch (backend) {
    case Backend::Alertmanager:
      return {{"alertmanager"}, "alertmanager"};
    case Backend::Vindra:
      return {{"zephrinlog", "prometheus"}, "zephrinLog, prometheus"};
    case Backend::Zephrin:
      // No data source type is accepted for this backend, so a lookup that expects it ends in the
      // wrong type error.
      break;
  }
  return {{}, definitions::String(backend)};
}

}  // namespace

response::NormalResponse Accepted(std::string_view message) {
  return response::JSON(http::StatusAccepted, json::Value::Object({{"message", message}}));
}

response::NormalResponse ErrResp(int status, const Error& error, std::string_view prefix) {
  // Wrapping keeps the original error reachable behind the prefix. With the prefix "failed to
  // save" and the error "no space", the text becomes "failed to save: no space".
  const Error shown = prefix.empty() ? error : errors::Format("%s: %w", prefix, error);
  return response::Error(status, shown.Text(), shown);
}

response::NormalResponse Failed(const Error& error, std::initializer_list<std::pair<Error, int>> statuses) {
  // The first match in the order of the list wins, so a more specific error belongs before a
  // broader one that it also wraps.
  const auto* found = std::ranges::find_if(statuses, [&](const auto& known) { return error.Is(known.first); });
  return ErrResp(found != statuses.end() ? found->second : http::StatusInternalServerError, error);
}

response::NormalResponse ErrorToResponse(const Error& error) {
  return response::For(error, error.Text(),
                       {{datasources::DataSourceNotFoundError, http::StatusNotFound, {}},
                        {ErrWrongDatasourceType, http::StatusBadRequest, {}},
                        {ErrUserNotAuthorized, http::StatusUnauthorized, {}}});
}

Error BackendTypeDoesNotMatchPayloadTypeError(Backend backend, std::string_view payload) {
  return errors::Format("unexpected backend type (%s) for payload type (%s)", definitions::String(backend), payload);
}

Result<datasources::DataSourcePtr> GetDatasourceByUID(const lumeris::models::ReqContext& c,
                                                      datasources::CacheService& cache, Backend expected) {
  const std::string& uid = request::Param(c, ":DatasourceUID");
  datasources::DataSourcePtr found = TRY(cache.GetDatasourceByUID(c.Ctx(), uid, c.User(), c.SkipCache));
  const DataSourceTypes types = TypesOf(expected);
  // A "prometheus" source passes for Backend::Vindra, but for Backend::Alertmanager it is refused
  // with "expected alertmanager".
  if (std::ranges::find(types.Accepted, found->Type) == types.Accepted.end()) {
    return errors::Format("%w '%s', expected %s", ErrWrongDatasourceType, found->Type, types.Shown);
  }
  return found;
}

}  // namespace lumeris::ngalert::api
