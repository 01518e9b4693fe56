/*
 * Maps errors from saving dashboards and from the folder API to HTTP answers. Both functions try
 * DashboardErr first, which brings its own status, then other known errors, and leave the rest to
 * response::For with a general message. As and Is look through wrapping, so callers may add
 * context to an error before it gets here.
 */
#include "pkg/api/apierrors/apierrors.h"

#include "pkg/plugins/store.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/dashboards/errors.h"

namespace lumeris::apierrors {
namespace {

using namespace dashboards;

// The answer carries no error, only these two fields.
response::NormalResponse WithStatusWord(int status, std::string_view word, std::string_view message) {
  return response::JSON(status, json::Value::Object({{"status", word}, {"message", message}}));
}

}  // namespace

response::Response ToDashboardErrorResponse(const Context& ctx, const plugins::Store& plugins, const Error& error) {
  if (const auto* refusal = error.As<DashboardErr>()) {
    if (const std::optional<json::Value> body = refusal->Body()) {
      return response::JSON(refusal->StatusCode, *body);
    }
    // Status 400 goes out without its error; others, such as the 403 for a denied save, keep it.
    const bool isBadRequest = refusal->StatusCode == http::StatusBadRequest;
    return response::Error(refusal->StatusCode, refusal->Text(), isBadRequest ? std::nullopt : std::optional(error));
  }
  // Here the folder is part of the request, hence 400 and not the 404 of the folder API. The
  // wrapper's words stay in the message.
  if (error.Is(ErrFolderNotFound) || error.Is(ErrInvalidFolderUid)) {
    return response::Error(http::StatusBadRequest, error.Text());
  }
  if (const auto* invalid = error.As<alerting::ValidationError>()) {
    return response::Error(http::StatusUnprocessableEntity, invalid->Text(), error);
  }
  if (const auto* owned = error.As<UpdatePluginDashboardError>()) {
    const plugins::PluginPtr plugin = plugins.Plugin(ctx, owned->PluginId);
    // An unknown plug-in gives null, and its id then stands in for the name.
    return WithStatusWord(http::StatusPreconditionFailed, "plugin-dashboard",
                          text::Format("The dashboard belongs to plugin %s.", plugin ? plugin->Name : owned->PluginId));
  }
  return response::For(error, "Failed to save dashboard");
}

response::NormalResponse ToFolderErrorResponse(const Error& error) {
  using response::Cause;
  if (const auto* refusal = error.As<DashboardErr>()) {
    // Unlike for dashboards, Body() is not asked and the error is kept at each status.
    return response::Error(refusal->StatusCode, error.Text(), error);
  }
  if (error.Is(ErrFolderNotFound)) {
    return WithStatusWord(http::StatusNotFound, "not-found", ErrFolderNotFound.Text);
  }
  if (error.Is(ErrFolderChangedElsewhere)) {
    return WithStatusWord(http::StatusPreconditionFailed, "version-mismatch", ErrFolderChangedElsewhere.Text);
  }
  // An empty message lets the error's own text through, wrapping included.
  return response::For(error, "Folder API error",
                       {{ErrEmptyFolderTitle, http::StatusBadRequest, "", Cause::Dropped},
                        {ErrInvalidFolderUid, http::StatusBadRequest, "", Cause::Dropped},
                        {ErrFolderHasAlertRules, http::StatusBadRequest, "", Cause::Dropped},
                        {ErrAccessDeniedToFolder, http::StatusForbidden, "Access denied"},
                        {ErrNameExistsInGeneralFolder, http::StatusConflict, "", Cause::Dropped},
                        {ErrFolderUidExists, http::StatusConflict, "", Cause::Dropped}});
}

}  // namespace lumeris::apierrors
