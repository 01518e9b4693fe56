/*
 * Turns the outcome of a call to a plug-in's back end into an HTTP answer. Known errors get a
 * status and message of their own, and a health result becomes a JSON body with optional details.
 */
#include "pkg/api/steps/plugins.h"

#include "pkg/plugins/backendplugin/errors.h"
#include "plugin-sdk/backend/diagnostics.h"

namespace lumeris::api {
namespace {

struct HealthAnswer {
  std::string Status;
  std::string Message;
  std::optional<std::map<std::string, json::Value>> Details;
};
DESCRIBE(HealthAnswer, FIELD(Status, .json = "status"), FIELD(Message, .json = "message"),
         FIELD(Details, .json = "details,omitempty"));

}  // namespace

// "Plugin request failed" is the general message, for errors that match none of the pairs.
response::NormalResponse TranslatePluginRequestErrorToAPIError(const Error& error) {
  return response::For(
      error, "Plugin request failed",
      {{backendplugin::PluginNotRegisteredError, http::StatusNotFound, "Plugin not found"},
       {backendplugin::MethodNotImplementedError, http::StatusNotFound, "Not found"},
       {backendplugin::HealthCheckFailedError, http::StatusInternalServerError, "Plugin health check failed"},
       {backendplugin::PluginUnavailableError, http::StatusServiceUnavailable, "Plugin unavailable"}});
}

response::NormalResponse HealthResponse(const backend::CheckHealthResult& result, int statusWhenUnwell) {
  HealthAnswer answer{.Status = backend::String(result.Status), .Message = result.Message};
  // Without details the optional stays unset and omitempty drops the key. Details that cannot be
  // read turn the whole answer into an error, in place of the health status.
  if (!result.JSONDetails.empty()) {
    const Result<> read = json::Unmarshal(result.JSONDetails, answer.Details);
    if (!read) {
      return response::For(read.Err(), "Failed to unmarshal detailed response from backend plugin");
    }
  }
  return response::JSON(result.Status == backend::HealthStatus::Ok ? http::StatusOK : statusWhenUnwell, answer);
}

}  // namespace lumeris::api
